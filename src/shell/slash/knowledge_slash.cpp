// /memory and /skill.
#include <cerrno>
#include <cstring>
#include <string>

#include "base/arena.h"
#include "base/utf8.h"
#include "shell/repl_state.h"
#include "shell/repl_turn.h"
#include "shell/slash.h"
#include "state/context.h"
#include "state/memory.h"
#include "state/session.h"
#include "state/skill.h"
#include "term/output.h"
#include "term/text_layout.h"

namespace {

constexpr const char* white_space = " \t\r\n\v\f";

// A null index is an ordinary result and gets its own message; only a missing arena makes the
// command return -1.
int dovrik_slash_cmd_memory(const char*, void*) {
  const dovrik_arena_scope_t arena;
  if (!arena) return -1;
  if (const char* index = dovrik_memory_read_index(arena))
    dovrik_out_printf(stdout, "Memory index:\n%s\n", index);
  else
    dovrik_out_puts(stdout, "No memory index.\n");
  return 0;
}

// As many whole words as a skill takes.
std::string input_of(const char* text) {
  // One byte below the cap, so that text and a closing null byte fit together into
  // DOVRIK_SKILL_INPUT_CAP.
  constexpr size_t most = DOVRIK_SKILL_INPUT_CAP - 1;
  std::string input = text + strspn(text, white_space);
  if (input.size() <= most) return input;
  // The search starts at index most, one past the longest text allowed, so a word that ends
  // exactly there is kept whole. Leading blanks are gone already, so a blank found here is never
  // at index 0 and the result cannot become empty. One single overlong word is cut by bytes, but
  // not inside a UTF-8 character.
  const size_t blank = input.find_last_of(white_space, most);
  input.resize(blank != input.npos ? blank : dovrik_utf8_safe_len(input.c_str(), most));
  dovrik_out_printf(stdout, "Skill arguments exceeded %zu bytes and were truncated.\n",
                    DOVRIK_SKILL_INPUT_CAP);
  return input;
}

// Checks the skill before it looks at the input, and adds to the context last, so a bad name or a
// refusing hook leaves the conversation as it was. Such cases return 0, as the user has been told;
// -1 is for a missing arena or a failed addition.
int dovrik_slash_cmd_skill(const char* args, void*) {
  constexpr size_t max_name = 127;
  const dovrik_arena_scope_t arena;
  if (!arena) return -1;
  if (!*args) {
    const char* list = dovrik_skill_list_text(arena);
    // With a null list the chosen format has no conversion, and printf ignores the surplus
    // argument.
    dovrik_out_printf(stdout, list ? "Skills:\n%s\n" : "No skills registered.\n", list);
    return 0;
  }
  // Any white space ends the name, a line feed too, so the following lines of a multiline entry
  // become input.
  const size_t length = strcspn(args, white_space);
  if (length > max_name)
    dovrik_out_puts(stdout,
                    "Skill name too long; truncated to first 127 chars (max 64 are valid).\n");
  const std::string name(args, dovrik_utf8_safe_len_n(args, length, max_name));
  dovrik_skill_t skill;
  if (const int rc = dovrik_skill_load(name.c_str(), arena, &skill)) {
    dovrik_out_printf(stdout,
                      rc == -EINVAL ? "Skill name '%s' is invalid (allowed: [a-zA-Z0-9_-]{1,64}).\n"
                                    : "Skill '%s' not found.\n",
                      dovrik_text_line(stdout, name, false).c_str());
    return 0;
  }
  // Starts from the full length of the typed name, not the shortened one, so the cut end of an
  // overlong name does not slip into the input.
  std::string input = input_of(args + length);
  // The hook gets the string by address, and the skill receives what it leaves there. Without
  // input there is nothing to check, and the hook is not asked.
  if (!input.empty() && !dovrik_repl_submit_hook(&input)) return 0;
  if (dovrik_context_add_user(dovrik_repl_current->session->context,
                              dovrik_skill_prompt(skill, input).c_str()) != 0)
    return -1;
  dovrik_out_printf(stdout, "[skill '%s' activated]\nIt goes to the model with your next prompt.\n",
                    skill.name);
  return 0;
}

}  // namespace

DOVRIK_SLASH(skill) = {
    .name = "skill",
    .synopsis = "[name] [args]",
    .description = "Invoke/list skills",
    .help = R"(Run or list skills (markdown bodies discovered under .dovrik/skills/
and ~/.config/dovrik/skills/).

  /skill                List the skills
  /skill <name> [args]  Add the skill and your input to the conversation

No turn runs: the model sees the skill with your next prompt.
A skill is a folder <name> with a file SKILL.md.)",
    .handler = dovrik_slash_cmd_skill};

DOVRIK_SLASH(memory) = {.name = "memory",
                        .description = "Show memory index",
                        .help = R"(Show the auto-memory index.

  /memory               Print the global and the project's index

Memories are Markdown files in ~/.config/dovrik/memories/ and
./.dovrik/memories/.  Ask the model to remember or forget something,
or edit them yourself.)",
                        .handler = dovrik_slash_cmd_memory};

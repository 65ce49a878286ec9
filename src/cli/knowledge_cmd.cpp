// The subcommands that show what the agent knows: `memory` and `skill`.
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "config/subcmd_row.h"
#include "state/memory.h"
#include "state/skill.h"
#include "state/system_prompt.h"
#include "term/foreign_text.h"

namespace {

void print_skill_text(std::string_view text) {
  dovrik_text_filter_t filter = {};
  filter.verbatim = !isatty(STDOUT_FILENO);
  std::string shown;
  dovrik_text_filter(&filter, text, &shown);
  dovrik_cli_defuse_rule_lines(shown.data(), shown.size());
  puts(shown.c_str());
}

// The words from the third on, as many as fit.
std::string input_of(const dovrik_subcmd_call_t& call) {
  std::string input;
  for (int n = 3; call.word(n); n++) {
    const std::string word = std::string(n > 3 ? " " : "") + call.word(n);
    if (input.size() + word.size() >= DOVRIK_SKILL_INPUT_CAP) {
      fprintf(stderr, "dovrik skill: arguments exceeded %zu bytes and were truncated\n",
              DOVRIK_SKILL_INPUT_CAP);
      break;
    }
    input += word;
  }
  return input;
}

int run_skill(const dovrik_subcmd_call_t& call) {
  const std::string_view verb = call.word(1) ?: "list";
  const char* name = call.word(2);
  if (verb != "list" && !(name && (verb == "show" || verb == "run"))) return -1;
  const dovrik_arena_scope_t arena;
  if (!arena) return 70;
  if (verb == "list") {
    puts(dovrik_skill_list_text(arena) ?: "(no skills found)");
    return 0;
  }
  dovrik_skill_t skill;
  if (const int rc = dovrik_skill_load(name, arena, &skill)) {
    fprintf(stderr,
            rc == -EINVAL ? "dovrik skill: invalid name '%s' (allowed: [a-zA-Z0-9_-]{1,64})\n"
                          : "dovrik skill: '%s' not found\n",
            name);
    return 2;
  }
  if (verb == "run")
    print_skill_text(dovrik_skill_prompt(skill, input_of(call)));
  else if (*skill.body)
    print_skill_text(skill.body);
  return 0;
}

int run_memory(const dovrik_subcmd_call_t& call) {
  if (std::string_view(call.word(1) ?: "list") != "list") return -1;
  const dovrik_arena_scope_t arena;
  if (!arena) return 70;
  puts(dovrik_memory_read_index(arena) ?: "(no memory index)");
  return 0;
}

}  // namespace

DOVRIK_SUBCMD(memory) = {.name = "memory",
                         .help = R"(Usage: %s memory [list]
  Print the memory index (~/.config/dovrik/memories/MEMORY.md and
  ./.dovrik/memories/MEMORY.md).
)",
                         .run = run_memory,
                         .takes_args = true};

DOVRIK_SUBCMD(skill) = {.name = "skill",
                        .help = R"(Usage: %s skill [list|show|run] [name] [args]

Verbs:
  (none) | list           List discovered skills
  show <name>             Print the skill body to stdout
  run  <name> [args]      Print the prepared prompt (skill + args)

Put -- before args that begin with a dash.
)",
                        .run = run_skill,
                        .takes_args = true};

// /instructions: the standing instructions that go into the system prompt.
#include <span>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "shell/repl_state.h"
#include "shell/slash.h"
#include "state/instructions.h"
#include "term/output.h"
#include "term/text_layout.h"

namespace {

// Builds one line of the list. A non-empty apply_to wins over the mode, and the mode shows only if
// the file is not marked always: mode "plan" without that mark gives "[mode=plan]".
std::string describe(const dovrik_instruction_t& file) {
  std::string line = std::string("  ") + file.file;
  if (*file.apply_to)
    line.append("  [applyTo=").append(file.apply_to).append(" · Phase 2, deferred]");
  else if (!file.always && *file.mode)
    line.append("  [mode=").append(file.mode).append("]");
  else
    line += "  [always]";
  return *file.description ? line + " — " + file.description : line;
}

void print_scope(int scope, const char* label) {
  // Has to stay open until the loop below has printed the files, since the collector is given this
  // arena to work with.
  const dovrik_arena_scope_t arena;
  dovrik_instruction_t* files;
  size_t count;
  int truncated;
  // A failed collection leaves out even the heading, whereas a scope without files prints the
  // heading and "(none)".
  if (dovrik_instructions_collect(scope, arena, &files, &count, &truncated) != 0) return;
  dovrik_out_printf(stdout, "%s:\n", label);
  for (const dovrik_instruction_t& file : std::span(files, count))
    dovrik_out_printf(stdout, "%s\n", dovrik_text_line(stdout, describe(file), false).c_str());
  if (truncated) dovrik_out_puts(stdout, "  (list truncated — too many files)\n");
  if (count == 0) dovrik_out_puts(stdout, "  (none)\n");
}

int dovrik_slash_cmd_instructions(const char* args, void*) {
  // Compares the first word only: without a blank, find returns npos and substr keeps the whole
  // text. So "reload now" reloads, while "reloaded" falls through to the list, as any other word
  // does.
  if (const std::string_view words = args; words.substr(0, words.find(' ')) == "reload") {
    // Success is reported here; a failure adds no message of its own, and the command still
    // returns 0.
    if (dovrik_repl_rebuild_system_prompt("instructions") == 0)
      dovrik_out_puts(stdout, "Instructions reloaded into the system prompt.\n");
    return 0;
  }
  print_scope(DOVRIK_INSTRUCTIONS_USER, "User-global (~/.config/dovrik/instructions)");
  print_scope(DOVRIK_INSTRUCTIONS_PROJECT, "Project-local (./.dovrik/instructions)");
  dovrik_out_puts(stdout,
                  "\nDrop .md files in either directory to add instructions. README.md and "
                  "dotfiles are ignored.\n");
  return 0;
}

}  // namespace

DOVRIK_SLASH(instructions) = {
    .name = "instructions",
    .synopsis = "[reload]",
    .description = "Show or reload the project/user instruction directories",
    .help = R"(Show or reload the project/user instruction directories.

  /instructions         List the files and when each applies
  /instructions reload  Read them into the system prompt again

`dovrik init` makes the project's directory.)",
    .handler = dovrik_slash_cmd_instructions};

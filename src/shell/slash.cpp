/*
 * Keeps the table of slash commands and finds, replaces, runs and lists them. The COMMANDS list is
 * expanded three times, into declarations, section names and the table itself, so one index means
 * the same command in section_of and g_commands. Commands registered at run time follow behind
 * these rows. dovrik_slash_dispatch only reports an unknown name by its result; asking the user
 * about it is a separate call, dovrik_slash_unknown_command.
 */
#include "shell/slash.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/strutils.h"
#include "shell/repl_state.h"
#include "shell/repl_turn.h"
#include "term/output.h"
#include "term/picker.h"
#include "term/terminal.h"
#include "term/text_layout.h"

// In the order in which /help lists them, each with its section.
// clang-format off
#define COMMANDS(ROW) \
  ROW(help, Help) ROW(question, Help) ROW(exit, Quit) ROW(quit, Quit) ROW(clear, Session) \
  ROW(last, Session) ROW(undo, Session) ROW(context, Session) ROW(tools, Tools) \
  ROW(session, Session) ROW(sessions, Session) ROW(verbose, Debug) ROW(model, Config) \
  ROW(models, Config) ROW(compact, Session) ROW(skill, Knowledge) ROW(memory, Knowledge) \
  ROW(fork, Session) ROW(mcp, Tools) ROW(provider, Config) ROW(setup, Config) \
  ROW(api_base, Config) ROW(config, Config) ROW(usage, Debug) ROW(doctor, Debug) \
  ROW(history, Session) ROW(show, Session) ROW(instructions, Knowledge) ROW(start_web, Tools) \
  ROW(stop_web, Tools) ROW(clear_web, Tools) ROW(webmirror_status, Tools) ROW(plan, Session) \
  ROW(review, Session) ROW(agent_list, Session) ROW(agent_show, Session) ROW(agent_run, Session) \
  ROW(subagent_list, Session) ROW(subagent_resume, Session) ROW(subagent_purge, Session) \
  ROW(selftest, Other)
// clang-format on

#define ROW(id, section) extern const dovrik_slash_cmd_t dovrik_slash_row_##id;
// Stands outside the unnamed namespace, since the rows are defined in other source files. A name
// listed without a definition fails when the program is linked.
COMMANDS(ROW)
#undef ROW

namespace {

// The order in which the sections are printed. A section used in COMMANDS must be spelled the same
// here, or its commands are missing from the list.
constexpr std::string_view sections[] = {"Help",    "Config", "Tools", "Knowledge",
                                         "Session", "Debug",  "Quit",  "Other"};

#define ROW(id, section) #section,
constexpr std::string_view section_of[] = {COMMANDS(ROW)};
#undef ROW

// Those that are registered follow, and belong to "Other".
#define ROW(id, section) &dovrik_slash_row_##id,
const dovrik_slash_cmd_t* g_commands[64] = {COMMANDS(ROW)};
#undef ROW
// The number of filled places. Those behind it are null and must not be read.
size_t g_count = std::size(section_of);

// "/agent-show <name>" with a synopsis; without one, the bare name and no blank behind it.
std::string form_of(const dovrik_slash_cmd_t* command) {
  return std::string("/") + command->name + (*command->synopsis ? " " : "") + command->synopsis;
}

}  // namespace

std::span<const dovrik_slash_cmd_t* const> dovrik_slash_all() {
  return {g_commands, g_count};
}

// A command that replaces another keeps its place and so its help section. A new one goes behind
// the last, and this fails when 64 places are taken, though replacing still works then.
int dovrik_slash_register(const dovrik_slash_cmd_t* command) {
  if (!command || !command->name) return -1;
  size_t place = 0;
  while (place < g_count && strcmp(g_commands[place]->name, command->name) != 0) place++;
  if (place == std::size(g_commands)) return -1;
  g_commands[place] = command;
  g_count = std::max(g_count, place + 1);
  return 0;
}

const dovrik_slash_cmd_t* dovrik_slash_find(const char* name) {
  for (const dovrik_slash_cmd_t* command : dovrik_slash_all())
    if (strcmp(command->name, name) == 0) return command;
  return nullptr;
}

int dovrik_slash_dispatch(const char* line, void* user) {
  if (!line || *line != '/') return DOVRIK_ERR_SLASH_UNKNOWN;
  // For "/agent-run  tester fix it" the name is "agent-run" and the arguments are "tester fix it".
  const std::string name(line + 1, strcspn(line + 1, " "));
  const dovrik_slash_cmd_t* command = dovrik_slash_find(name.c_str());
  if (!command) return DOVRIK_ERR_SLASH_UNKNOWN;
  size_t length;
  const char* args = dovrik_trim_view(line + 1 + name.size(), &length);
  // Declared out here so that the watch lasts until the handler has returned. It stays empty for a
  // command that does not wait.
  std::optional<dovrik_repl_key_watch_t> keys;
  if (command->waits) keys.emplace(dovrik_repl_current, &dovrik_repl_current->turn_config);
  // The trimmed view is a pointer and a length, so it is copied to get a terminated string. The
  // copy is gone after the call, and a handler must not keep the pointer.
  return command->handler(std::string(args, length).c_str(), user);
}

// From "tester  fix it" it returns "tester" and leaves "fix it". At the end of the text it returns
// an empty word and moves nothing.
std::string dovrik_slash_take_word(const char** args) {
  constexpr char white_space[] = " \t\n";
  const std::string word(*args, strcspn(*args, white_space));
  *args += word.size() + strspn(*args + word.size(), white_space);
  return word;
}

void dovrik_slash_print_commands(FILE* stream) {
  constexpr size_t widest_column = 28;
  // Grows to the longest form but stops at 28: lengths of 10, 35 and 12 give 10, 28 and 28. A
  // longer form is printed whole and pushes its description to the right.
  size_t column = 0;
  for (const dovrik_slash_cmd_t* command : dovrik_slash_all())
    column = std::clamp(form_of(command).size(), column, widest_column);
  const bool styled = dovrik_term_stream_is_tty(stream);
  for (const std::string_view section : sections) {
    bool first = true;
    for (size_t i = 0; i < g_count; i++) {
      if (section != (i < std::size(section_of) ? section_of[i] : "Other")) continue;
      // The heading waits for the first command of its section, so an empty section prints
      // nothing.
      if (first)
        dovrik_out_printf(
            stream, "%s\n%s\n%s", styled ? dovrik_style_dim() : "",
            styled ? std::string(section).c_str() : ("[" + std::string(section) + "]").c_str(),
            styled ? dovrik_style_reset() : "");
      first = false;
      dovrik_out_printf(stream, "  %-*s  %s\n", static_cast<int>(column),
                        form_of(g_commands[i]).c_str(), g_commands[i]->description);
    }
  }
}

int dovrik_slash_unknown_command(const char* line) {
  const std::string shown = dovrik_text_fit(stdout, line, false, 200);
  const std::string header =
      std::string(dovrik_style_dim()) + "Unknown command:" + dovrik_style_reset() + "  " + shown;
  const char* const lines[] = {header.c_str()};
  const dovrik_picker_item_t items[] = {
      {"Cancel", "Discard and return to the prompt", nullptr, 'c', 0},
      {"Send as prompt", "Forward to the LLM as a prompt", nullptr, 's', 0}};
  dovrik_picker_spec_t spec = {};
  spec.title = "Unknown command. What would you like to do?";
  spec.header = lines;
  spec.header_count = 1;
  spec.hint = "↑↓ · c/s · Enter · q/Esc=Cancel";
  spec.items = items;
  spec.item_count = 2;
  // The cursor and the countdown both stand on row 1, "Send as prompt".
  spec.initial = spec.countdown_index = 1;
  spec.countdown_ms = 30000;
  spec.extra_fd = dovrik_repl_extra_fd();
  // Without a terminal on stderr the picker is not started. The plus turns the enumerator into a
  // plain int, like the other branch.
  const int answer =
      dovrik_term_is_tty(STDERR_FILENO) ? dovrik_picker_run(&spec) : +DOVRIK_PICKER_UNAVAILABLE;
  if (answer < DOVRIK_PICKER_CANCELLED)
    dovrik_out_printf(stderr, "Unknown command: %s  (use /help for list)\n", shown.c_str());
  // Cancelling, the first row and a picker that could not run all give 0, so the line is sent only
  // on an explicit row 1 from the picker.
  return answer == 1;
}

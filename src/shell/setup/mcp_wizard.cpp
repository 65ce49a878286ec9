/*
 * Asks the user for the parts of an MCP server entry and hands them to the mcp.json functions.
 * Adding starts from a preset, whose values serve as defaults, and goes through name, command,
 * secret and tool filter; editing asks only for a new command and one variable. Each question can
 * be cancelled, which ends the wizard with -1. The file is touched only after the last answer, so
 * a cancelled run leaves it as it was.
 */
#include "shell/setup/mcp_wizard.h"

#include <unistd.h>

#include <cerrno>
#include <string>
#include <vector>

#include "base/arena.h"
#include "base/shell_word.h"
#include "servers/mcp/mcp_presets.h"
#include "shell/setup/setup_input.h"
#include "term/foreign_text.h"
#include "term/output.h"

namespace {

constexpr size_t max_command = 1023;
constexpr size_t max_answer = 65536;  // tokens can be long

// False when the user cancels. An empty answer leaves *answer as it is.
struct ask_t {
  int extra_fd;

  bool operator()(const std::string& prompt, std::string* answer, bool echo = true) const {
    std::string line;
    if (!dovrik_setup_read_line(prompt, &line, max_answer, echo, extra_fd)) return false;
    if (!line.empty()) *answer = line;
    return true;
  }
};

const dovrik_mcp_preset_t* pick_preset(int extra_fd) {
  std::vector<dovrik_picker_item_t> items;
  for (const dovrik_mcp_preset_t& preset : dovrik_mcp_preset_table())
    items.push_back({preset.label, preset.description, nullptr, 0, 0});
  // The index that comes back is used on the preset table, so the items must stay in the table's
  // order, one for each preset. A negative index means that nothing was picked.
  const int index =
      dovrik_setup_pick("Pick an MCP server preset", DOVRIK_SETUP_HINT, items, 0, extra_fd);
  return index < 0 ? nullptr : &dovrik_mcp_preset_table()[size_t(index)];
}

// Builds the command from the preset's own or, if it has none, from a typed one, then appends one
// quoted argument if the preset asks for it. An empty answer to either question counts as
// cancelling. For example, "~/my docs" becomes ~/'my docs'.
bool ask_command(ask_t ask, const dovrik_mcp_preset_t& preset, std::string* command) {
  if (preset.command) *command = preset.command;
  if (!preset.command && (!ask("Command to run: ", command) || command->empty())) return false;
  if (!preset.arg_prompt) return true;
  std::string word;
  if (!ask(preset.arg_prompt + std::string(": "), &word) || word.empty()) return false;
  // One word for the shell, which may still make the home folder of "~/".
  const size_t home = word.starts_with("~/") ? 2 : 0;
  *command += " " + word.substr(0, home) + dovrik_shell_quote(word.substr(home));
  // Measured after quoting, since the quotes count towards the length too.
  if (command->size() <= max_command) return true;
  dovrik_out_puts(stderr, "dovrik: command + argument too long\n");
  return false;
}

// The value is typed without echo. Leaving it empty is no cancel: the server is still added, only
// without the variable.
bool ask_secret(ask_t ask, const dovrik_mcp_preset_t& preset, std::string* value) {
  if (!preset.env_key) return true;
  dovrik_out_printf(stdout, "  (%s)\n", preset.env_hint);
  if (!ask(preset.env_key + std::string(": "), value, false)) return false;
  if (value->empty())
    dovrik_out_printf(stdout, "  (skipped — %s left unset; set it in mcp.json later)\n",
                      preset.env_key);
  return true;
}

// The preset's patterns, joined as in "read_*,write_*", are both the default in the prompt and the
// starting value, so Enter alone keeps them and a typed list replaces them all.
bool ask_filter(ask_t ask, const dovrik_mcp_preset_t& preset, std::string* patterns) {
  for (const char* pattern : preset.includes)
    if (pattern) patterns->append(patterns->empty() ? "" : ",").append(pattern);
  return ask("Tool include filter [" + *patterns + "]: ", patterns);
}

int store(const dovrik_mcp_server_config_t& server) {
  if (dovrik_mcp_config_add(&server) == 0) {
    dovrik_out_printf(stdout,
                      "  Added MCP server '%s'. Changes take effect next turn (auto-reload).\n",
                      server.name);
    return 0;
  }
  if (errno == EEXIST)
    dovrik_out_printf(stdout, "  Server '%s' already exists in mcp.json.\n", server.name);
  else
    dovrik_out_printf(stderr, "dovrik: mcp add failed (%s)\n", dovrik_mcp_config_strerror(errno));
  return -1;
}

// Reads errno, so it must be called right after the call that failed, with nothing in between that
// could change it.
int fail_edit(const char* name) {
  dovrik_out_printf(stderr, "dovrik: mcp edit '%s' failed (%s)\n", name,
                    errno == ENOENT ? "server not found" : dovrik_mcp_config_strerror(errno));
  return -1;
}

}  // namespace

int dovrik_setup_mcp_add(int interactive, int extra_fd) {
  if (!interactive && extra_fd <= 0)
    dovrik_out_puts(
        stderr,
        "dovrik: MCP add wizard requires a terminal.\nFor scripted setup, use:\n"
        "  dovrik mcp add github && dovrik mcp env github GITHUB_PERSONAL_ACCESS_TOKEN=<token>\n"
        "  mcp.server.fs = npx -y @modelcontextprotocol/server-filesystem <folder>   (in "
        "~/.config/dovrik/config)\n");
  // The picker needs a terminal to draw on. Without one there is no preset, and the wizard ends as
  // if cancelled.
  const dovrik_mcp_preset_t* preset =
      interactive && isatty(STDOUT_FILENO) ? pick_preset(extra_fd) : nullptr;
  if (!preset) return -1;
  const ask_t ask = {extra_fd};
  std::string name = preset->key, command, secret, patterns;
  // The || chain asks in this order and stops at the first cancelled question.
  if (!ask("Server name [" + name + "]: ", &name) || !ask_command(ask, *preset, &command) ||
      !ask_secret(ask, *preset, &secret) || !ask_filter(ask, *preset, &patterns))
    return -1;
  // The arena holds the split patterns, and the entry below only points to them and to the local
  // strings, so all of these must live until store returns.
  const dovrik_arena_scope_t arena;
  const auto include = dovrik_mcp_config_split(arena, patterns);
  const char* value = secret.c_str();
  return store({.name = name.c_str(),
                .command = command.c_str(),
                .include = include.data(),
                .include_count = include.size(),
                .env_names = &preset->env_key,
                .env_values = &value,
                .env_count = !secret.empty()});
}

int dovrik_setup_mcp_edit(const char* name, int extra_fd) {
  const dovrik_arena_scope_t arena;
  dovrik_mcp_server_config_t old, changes;
  if (dovrik_mcp_config_find_loaded(arena, name, &old) != 0) return fail_edit(name);
  // The command may contain secrets and text from elsewhere, so it is masked and filtered before
  // it appears in the prompt.
  const std::string shown =
      dovrik_text_filtered(dovrik_mcp_config_masked(old.command ?: ""), false);
  const ask_t ask = {extra_fd};
  std::string command, variable;
  if (!ask("Command [" + shown + "]: ", &command) ||
      !ask("Env override (KEY=VAL, empty to keep existing): ", &variable, false))
    return -1;
  // Set only when something was typed, so that changes holds just what is new and the stored
  // command stays after an empty answer.
  if (!command.empty()) changes.command = command.c_str();
  dovrik_mcp_config_add_assignment(arena, variable.c_str(), &changes);
  if (dovrik_mcp_config_extend(arena, name, &changes, nullptr) != 0) return fail_edit(name);
  dovrik_out_printf(stdout, "  Updated MCP server '%s'. Changes take effect next turn.\n", name);
  return 0;
}

// /mcp: the running tool servers, and their entries in mcp.json.
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "base/arena.h"
#include "base/strutils.h"
#include "config/config.h"
#include "servers/mcp/mcp.h"
#include "servers/mcp/mcp_loader.h"
#include "servers/mcp/mcp_presets.h"
#include "shell/repl_state.h"
#include "shell/setup/mcp_wizard.h"
#include "shell/slash.h"
#include "term/foreign_text.h"
#include "term/output.h"
#include "tools/tool_registry.h"

namespace {

// For messages with values. A call with text alone picks the plain overload below, which C++
// prefers to a template that fits equally well, so a percent sign there is printed as it is. Both
// return void, which lets a command write "return say(...)" to report and stop.
template <class... Values>
void say(const char* format, Values... values) {
  dovrik_out_printf(stdout, format, values...);
}

void say(const char* text) {
  dovrik_out_puts(stdout, text);
}

// Reads errno, so it must follow the failed call directly; any library call in between could
// replace the reason.
void say_failure(const char* verb, const std::string& name) {
  say("%s '%s' failed (%s)\n", verb, name.c_str(),
      errno == ENOENT ? "server not found" : dovrik_mcp_config_strerror(errno));
}

void list(const char*) {
  const int count = dovrik_mcp_server_count();
  if (count == 0) return say("No MCP servers registered\n");
  say("MCP servers (%d):\n", count);
  // Server names are filtered before they reach the terminal.
  for (int i = 0; i < count; i++)
    say("  %s\n", dovrik_text_filtered(dovrik_mcp_server_name(i), false).c_str());
}

void refresh(const char*) {
  say("MCP refresh: %d tools re-registered\n", dovrik_mcp_refresh());
}

void healthcheck(const char*) {
  say("MCP healthcheck: %d servers restarted\n", dovrik_mcp_healthcheck());
}

void presets(const char*) {
  dovrik_mcp_presets_print(stdout);
}

// Takes all the remaining text as the server's name. An empty registry is told apart from a server
// without tools, so that a wrong name is not blamed when nothing is loaded at all.
void tools(const char* server) {
  if (!*server) return say("Usage: /mcp tools <server>\n");
  if (dovrik_tools_count() == 0) return say("No tools loaded.\n");
  const auto defs = dovrik_mcp_server_tools(server);
  for (const dovrik_tool_def_t* def : defs) say("%s\n", def->name);
  if (defs.empty()) say("No tools found for server '%s'.\n", server);
}

void add(const char*) {
  dovrik_setup_mcp_add(isatty(STDIN_FILENO), dovrik_repl_extra_fd());
}

void edit(const char* name) {
  if (!*name) return say("Usage: /mcp edit <name>\n");
  dovrik_setup_mcp_edit(name, dovrik_repl_extra_fd());
}

// dovrik_slash_take_word moves rest past the word it returns; text after the name is ignored here.
void remove_server(const char* rest) {
  const std::string name = dovrik_slash_take_word(&rest);
  if (name.empty()) return say("Usage: /mcp remove <name>\n");
  if (dovrik_mcp_config_remove(name.c_str()) != 0) return say_failure("remove", name);
  say("Removed MCP server '%s'. Changes take effect next turn.\n", name.c_str());
}

void env(const char* rest) {
  const std::string name = dovrik_slash_take_word(&rest);
  // Covers a missing name too, since nothing can follow a word that is not there.
  if (!*rest || *rest == '=') return say("Usage: /mcp env <name> KEY=VALUE\n");
  const dovrik_arena_scope_t arena;
  if (!arena) return say("oom\n");
  dovrik_mcp_server_config_t server;
  // The value is all the rest of the line and may hold blanks and further equal signs:
  // "MOCK_RESULT=a=b c" sets MOCK_RESULT to "a=b c".
  if (!dovrik_mcp_config_add_assignment(arena, rest, &server))
    return say("Usage: /mcp env <name> KEY=VALUE (missing '=')\n");
  // The same struct goes in with the new variable and comes back as the result, so env_count is
  // meaningful only after success. The arena has to stay open until it has been printed.
  if (dovrik_mcp_config_extend(arena, name.c_str(), &server, &server) != 0)
    return say_failure("env", name);
  say("Updated env for '%s' (%zu vars). Changes take effect next turn.\n", name.c_str(),
      server.env_count);
}

// Serves both /mcp include and /mcp exclude; the flag picks the list to extend and the word used
// in messages.
void filter(const char* rest, bool include) {
  const char* verb = include ? "include" : "exclude";
  const std::string name = dovrik_slash_take_word(&rest);
  if (!*rest) return say("Usage: /mcp %s <name> pat1,pat2\n", verb);
  const dovrik_arena_scope_t arena;
  if (!arena) return say("oom\n");
  const auto patterns = dovrik_mcp_config_split(arena, rest);
  // Text that is not empty can still yield no pattern, which the check of rest above does not
  // catch.
  if (patterns.empty()) return say("no patterns parsed\n");
  // Filled in by the call below and read only if that succeeds.
  size_t count;
  if (dovrik_mcp_config_extend_filter(name.c_str(), include, patterns, &count) != 0)
    return say_failure(verb, name);
  say("Updated %s filter for '%s' (%zu patterns). Changes take effect next turn.\n", verb,
      name.c_str(), count);
}

int dovrik_slash_cmd_mcp(const char* args, void*) {
  // The empty name makes a bare /mcp list the servers. A command that can write mcp.json has to
  // set changes_file, or it would stay available in PLAN mode.
  static constexpr struct verb_t {
    std::string_view name;
    void (*run)(const char* rest);
    bool changes_file = false;
  } verbs[] = {
      {"", list},
      {"list", list},
      {"refresh", refresh},
      {"healthcheck", healthcheck},
      {"presets", presets},
      {"tools", tools},
      {"add", add, true},
      {"edit", edit, true},
      {"remove", remove_server, true},
      {"env", env, true},
      {"include", [](const char* rest) { filter(rest, true); }, true},
      {"exclude", [](const char* rest) { filter(rest, false); }, true},
  };
  // Moves args on, so the chosen function receives only what follows its own name.
  const std::string word = dovrik_slash_take_word(&args);
  const verb_t* verb = nullptr;
  for (const verb_t& row : verbs)
    if (row.name == word) verb = &row;
  // An unknown word is refused in PLAN mode as well and gets this message, not the usage text.
  // Testing for a null verb first also guards the access to changes_file. Refreshing and
  // restarting servers remain possible, as they leave the file alone.
  if ((!verb || verb->changes_file) &&
      dovrik_repl_current->config->permission_mode == DOVRIK_PERMISSION_MODE_PLAN)
    say("MCP config changes are blocked in PLAN mode. Use /plan off or an exec/ask mode first.\n");
  else if (verb)
    verb->run(args);
  else
    say("Usage: /mcp [list|tools <server>|refresh|healthcheck|presets|add|edit <name>|remove "
        "<name>|env <name> KEY=VAL|include <name> ...|exclude <name> ...]\n");
  return 0;
}

}  // namespace

DOVRIK_SLASH(mcp) = {.name = "mcp",
                     .synopsis = "[list|refresh|healthcheck]",
                     .description = "Manage MCP servers",
                     .help = R"(Inspect and register MCP (Model Context Protocol) servers.

  /mcp [list]           The running servers
  /mcp tools <server>   The tools of one
  /mcp refresh          Ask the running servers for their tools again
  /mcp healthcheck      Restart those that don't answer
  /mcp presets          Well-known servers
  /mcp add              Add one, step by step
  /mcp edit <name>      Change its command or a variable
  /mcp remove <name>    Take it out
  /mcp env <name> K=V   Set a variable
  /mcp include <name> pat1,pat2
                        Admit only tools that match
  /mcp exclude <name> pat1,pat2
                        Leave out tools that match

Changes go to ~/.config/dovrik/mcp.json and take effect before the next turn.)",
                     .handler = dovrik_slash_cmd_mcp};

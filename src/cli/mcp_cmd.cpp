// `dovrik mcp`: lists the tool servers and changes their entries in mcp.json.
#include <cerrno>
#include <cstdio>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/strutils.h"
#include "cli/startup.h"
#include "config/subcmd_row.h"
#include "servers/mcp/mcp.h"
#include "servers/mcp/mcp_presets.h"
#include "term/foreign_text.h"
#include "tools/tool_registry.h"

namespace {

constexpr int refused = 2;
constexpr int no_memory = 70;
constexpr const char* takes_effect =
    "Changes take effect on next launch (or the next turn of a running REPL).";

constexpr const char* help =
    R"(Usage: %s mcp [list|tools <server>|presets|add <preset> [<name>]|remove <name>|env <name> KEY=VAL|include <name> pat1,pat2,...|exclude <name> pat1,pat2,...]

Verbs:
  list                    List registered MCP servers
  tools <server>          List the tools a server exposes
  presets                 Show built-in server preset catalogue
  add <preset> [<name>]   Add a preset server to mcp.json (non-interactive)
  remove <name>           Remove a server from mcp.json
  env <name> KEY=VAL      Set one env var on a server (merge — keeps existing)
  include <name> p,p,...  Set the tool include filter (comma globs, merge)
  exclude <name> p,p,...  Set the tool exclude filter (comma globs, merge)

Register MCP servers in ~/.config/dovrik/mcp.json or as
mcp.server.<name> = <command> lines in ~/.config/dovrik/config.
For interactive setup (env/arg/include prompts), run `dovrik` and
use `/mcp add`.  Changes take effect on next launch; a running
REPL notices a changed mcp.json before its next turn.
)";

template <class... Values>
int refuse(const char* format, Values... values) {
  fprintf(stderr, format, values...);
  return refused;
}

bool is_running(std::string_view name) {
  for (int i = 0; i < dovrik_mcp_server_count(); i++)
    if (name == dovrik_mcp_server_name(i)) return true;
  return false;
}

int list(const dovrik_subcmd_call_t& call, dovrik_arena_t* arena) {
  dovrik_startup_load_tools(call.options);  // which also tells of a file that can't be read
  dovrik_mcp_server_config_t servers[DOVRIK_MCP_CONFIG_MAX];
  size_t count = 0;
  dovrik_mcp_config_load_all(arena, servers, std::size(servers), &count);
  if (count > 0) {
    printf("MCP servers in mcp.json (%zu):\n", count);
    for (const auto& server : std::span(servers, count))
      printf("  %-16s %s%s\n", dovrik_text_filtered(server.name, false).c_str(),
             dovrik_text_filtered(dovrik_mcp_config_masked(server.command ?: server.url), false)
                 .c_str(),
             is_running(server.name) ? "  (running)" : "");
    return 0;
  }
  puts("No MCP servers in mcp.json.");
  const int running = dovrik_mcp_server_count();
  if (running == 0)
    puts("To register one, run `dovrik mcp add <preset>` or use `/mcp add` in the REPL.");
  else
    printf("Running servers (from INI config, %d):\n", running);
  for (int i = 0; i < running; i++) printf("  %s\n", dovrik_mcp_server_name(i));
  return 0;
}

int tools(const dovrik_subcmd_call_t& call, dovrik_arena_t* arena) {
  dovrik_startup_load_tools(call.options);
  if (!call.word(2)) {
    const char* schemas = dovrik_tools_schema_array(arena);
    return schemas ? (puts(schemas), 0) : no_memory;
  }
  for (const dovrik_tool_def_t* def : dovrik_mcp_server_tools(call.word(2))) {
    char name[DOVRIK_TOOL_API_NAME_CAP];
    dovrik_tools_api_name(def, name);
    puts(name);
  }
  return 0;
}

int presets(const dovrik_subcmd_call_t&, dovrik_arena_t*) {
  dovrik_mcp_presets_print(stdout);
  return 0;
}

int add(const dovrik_subcmd_call_t& call, dovrik_arena_t*) {
  const char* key = call.word(2);
  if (!dovrik_is_set(key))
    return refuse(
        "%s",
        "dovrik mcp add: <preset> is required.\n"
        "  Run `dovrik mcp presets` for the catalogue.\n"
        "  For interactive setup with env/arg prompts, run `dovrik` and use `/mcp add`.\n");
  dovrik_mcp_server_config_t server;
  if (dovrik_mcp_preset_apply(key, &server) != 0)
    return refuse(
        "dovrik mcp add: unknown preset '%s'.\n  Run `dovrik mcp presets` for the list.\n", key);
  if (dovrik_is_set(call.word(3))) server.name = call.word(3);
  if (dovrik_mcp_config_add(&server) != 0)
    return refuse("dovrik mcp add: failed (%s)\n", dovrik_mcp_config_strerror(errno));
  printf("Added MCP server '%s' (preset '%s') to mcp.json.\n%s\n", server.name, key, takes_effect);
  const dovrik_mcp_preset_t* preset = dovrik_mcp_preset_find(key);
  if (preset->arg_prompt)
    printf(
        "It still needs an argument: %s.\n  Append it to the command in %s, or use `/mcp edit "
        "%s`.\n",
        preset->arg_prompt, dovrik_mcp_config_path().c_str(), server.name);
  if (preset->env_key && !dovrik_is_set(getenv(preset->env_key)))
    printf("It still needs a variable: %s\n  dovrik mcp env %s %s=<value>\n", preset->env_hint,
           server.name, preset->env_key);
  return 0;
}

int remove_server(const dovrik_subcmd_call_t& call, dovrik_arena_t*) {
  const char* name = call.word(2);
  if (!dovrik_is_set(name)) return refuse("%s", "dovrik mcp remove: <name> is required.\n");
  if (dovrik_mcp_config_remove(name) != 0)
    return refuse("dovrik mcp remove: '%s' failed (%s)\n", name, dovrik_mcp_config_strerror(errno));
  printf("Removed MCP server '%s' from mcp.json.\n", name);
  return 0;
}

int refuse_change(const char* verb, const char* name) {
  if (errno == ENOENT)
    return refuse("dovrik mcp %s: server '%s' not found in mcp.json.\n", verb, name);
  return refuse("dovrik mcp %s: '%s' failed (%s)\n", verb, name, dovrik_mcp_config_strerror(errno));
}

int env(const dovrik_subcmd_call_t& call, dovrik_arena_t* arena) {
  constexpr const char* usage = "  Usage: dovrik mcp env <name> KEY=VALUE\n";
  const char *name = call.word(2), *pair = call.word(3);
  if (!dovrik_is_set(name) || !dovrik_is_set(pair) || *pair == '=')
    return refuse("dovrik mcp env: <name> and KEY=VALUE are required.\n%s", usage);
  dovrik_mcp_server_config_t server;
  if (!dovrik_mcp_config_add_assignment(arena, pair, &server))
    return refuse("dovrik mcp env: missing '=' in '%s'.\n%s", pair, usage);
  if (dovrik_mcp_config_extend(arena, name, &server, &server) != 0)
    return refuse_change("env", name);
  printf("Updated env for '%s' (%zu vars). %s\n", name, server.env_count, takes_effect);
  return 0;
}

int filter(const dovrik_subcmd_call_t& call, dovrik_arena_t* arena) {
  const char *verb = call.word(1), *name = call.word(2), *typed = call.word(3);
  if (!dovrik_is_set(name) || !dovrik_is_set(typed))
    return refuse(
        "dovrik mcp %s: <name> and patterns are required.\n"
        "  Usage: dovrik mcp %s <name> pat1,pat2,...\n",
        verb, verb);
  const auto patterns = dovrik_mcp_config_split(arena, typed);
  if (patterns.empty())
    return refuse("dovrik mcp %s: no patterns parsed from '%s'.\n", verb, typed);
  size_t count;
  if (dovrik_mcp_config_extend_filter(name, verb == std::string_view("include"), patterns, &count))
    return refuse_change(verb, name);
  printf("Updated %s filter for '%s' (%zu patterns). %s\n", verb, name, count, takes_effect);
  return 0;
}

int run_mcp(const dovrik_subcmd_call_t& call) {
  static constexpr struct {
    std::string_view name;
    int (*run)(const dovrik_subcmd_call_t&, dovrik_arena_t*);
  } verbs[] = {{"list", list},      {"tools", tools},          {"presets", presets},
               {"add", add},        {"remove", remove_server}, {"env", env},
               {"include", filter}, {"exclude", filter}};
  const dovrik_arena_scope_t arena;
  if (!arena) return no_memory;
  for (const auto& verb : verbs)
    if (verb.name == (call.word(1) ?: "list")) return verb.run(call, arena);
  return -1;
}

}  // namespace

DOVRIK_SUBCMD(mcp) = {.name = "mcp", .help = help, .run = run_mcp, .takes_args = true};

#include "cli/startup.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "base/io_interrupt.h"
#include "cli/options.h"
#include "config/config.h"
#include "config/config_check.h"
#include "config/runtime_config.h"
#include "net/http_cache.h"
#include "net/netpolicy.h"
#include "packs/builtins.h"
#include "packs/files/lsp_pack.h"
#include "packs/web/web_connect.h"
#include "servers/lsp/lsp_servers.h"
#include "servers/mcp/mcp.h"
#include "servers/mcp/mcp_loader.h"
#include "term/foreign_text.h"
#include "term/init_tracker.h"
#include "term/output.h"
#include "term/terminal.h"
#include "text/likeness.h"
#include "tools/permission/confinement.h"
#include "tools/permission/rule_book.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/way_out.h"
#include "tools/tool_registry.h"

namespace {

bool g_tools_loaded;
std::vector<std::string> g_rule_faults;

// "56/84 tools — auto-detected: git (16); not loaded: svn (12)"
std::string tools_summary() {
  char missing[96], present[128];
  const int count = dovrik_tools_count();
  const int total = count + dovrik_tools_optional_missing(missing, sizeof missing);
  dovrik_tools_optional_present(present, sizeof present);
  std::string text = std::to_string(count);
  if (total > count) text += "/" + std::to_string(total);
  text += total == 1 ? " tool" : " tools";
  const char* separator = " — ";
  if (*present) text.append(separator).append("auto-detected: ").append(present), separator = "; ";
  if (total > count) text.append(separator).append("not loaded: ").append(missing);
  return text;
}

bool ask(const char* question) {
  char answer[16];
  do {
    clearerr(stdin);
    fprintf(stderr, "%s [y/N] ", question);
    errno = 0;
    if (fgets(answer, sizeof(answer), stdin)) {
      // Who types the prompt already, "You see ...", has not said yes.
      answer[strcspn(answer, "\r\n")] = '\0';
      return strcasecmp(answer, "y") == 0 || strcasecmp(answer, "yes") == 0;
    }
  } while (errno == EINTR && !dovrik_is_interrupted());  // Ctrl-Z is no answer
  return false;
}

void load_lsp_tools(dovrik_init_tracker_t* tracker) {
  dovrik_init_tracker_begin(tracker, "LSP");
  dovrik_init_tracker_detail(tracker, "registering tools (lazy spawn)");
  dovrik_lsp_load_user_servers(nullptr);
  if (const std::string fault = dovrik_lsp_disabled_fault(); !fault.empty())
    g_rule_faults.push_back(dovrik_text_filtered(fault, false));
  if (dovrik_lsp_init() != 0)
    return dovrik_init_tracker_end(tracker, "LSP", DOVRIK_INIT_SKIPPED, "(not available)");
  if (const int rc = dovrik_lsp_tools_register(); rc < 0)
    dovrik_out_printf(stderr, "⚠  LSP tools registration failed (rc=%d); no tools registered\n",
                      rc);
  dovrik_init_tracker_end(tracker, "LSP", DOVRIK_INIT_DONE, nullptr);
}

// A rule for a tool that doesn't exist does nothing, and its author must hear of it.
void check_rules() {
  std::vector<const char*> known;
  for (const std::string_view group : dovrik_config_perm_groups()) known.push_back(group.data());
  const auto add = [](const dovrik_tool_def_t* def, void* user) {
    static_cast<std::vector<const char*>*>(user)->push_back(def->name);
  };
  dovrik_tools_foreach(add, &known);
  dovrik_tools_foreach_unavailable(add, &known);
  size_t count;
  const dovrik_perm_rule_t* rules = dovrik_startup_permissions(&count);
  std::set<std::string> told;
  for (const dovrik_perm_rule_t& rule : std::span(rules, count)) {
    const std::string tool = rule.tool;
    if (tool.find(':') != tool.npos) continue;  // tool servers come and go
    const int most = tool.size() < 4 ? 1 : 2;   // more is another word
    const auto* meant =
        dovrik_match_nearest(tool, known, most, [](const char* name) { return name; });
    if (meant && tool == *meant) continue;
    if (!told.insert(tool).second) continue;
    g_rule_faults.push_back("there is no tool for the rules permission." +
                            dovrik_text_filtered(tool, false) + ": they do nothing. " +
                            (meant ? std::string("Did you mean permission.") + *meant + "?"
                                   : "One for a command begins with permission.bash."));
  }
  for (size_t i = 1; i <= count; i++)
    if (const dovrik_perm_rule_t* first = dovrik_perm_forestalls({rules, i}))
      g_rule_faults.push_back(dovrik_text_filtered(
          dovrik_tools_rule_line(rules[i - 1]) + " does nothing behind " +
              dovrik_tools_rule_line(*first) + ": the first that matches decides. Move it up.",
          false));
}

}  // namespace

bool dovrik_startup_confirm_project(const dovrik_cli_options_t* options, dovrik_config_t* config) {
  dovrik_config_t fresh;
  dovrik_config_project_t held;
  const int rc = dovrik_startup_load_config(&fresh);
  if (!dovrik_startup_config_is_whole()) return false;
  for (const dovrik_origin_t origin :
       {DOVRIK_ORIGIN_PROVIDER, DOVRIK_ORIGIN_ENVIRONMENT, DOVRIK_ORIGIN_OPTION})
    fresh.said[origin] = config->said[origin];
  dovrik_config_decide(&fresh);
  if (rc != 0 || !dovrik_config_project_pending(&fresh, &held)) return true;
  // A general approval is for the calls of this run, not for what a stranger has written.
  fprintf(stderr, "dovrik: %s asks for more than a project may by itself:\n",
          dovrik_text_filtered(held.path, false).c_str());
  dovrik_config_project_print(stderr, &held);
  if (!isatty(STDIN_FILENO) || !isatty(STDERR_FILENO)) {
    fputs(
        "  Held back. Run dovrik here in a terminal to confirm it. Without one, say what you want "
        "by `dovrik config set`, options or the environment.\n",
        stderr);
    return true;
  }
  if (!ask("Let these settings act in this project?")) return true;
  if (dovrik_config_project_confirm(&held) != 0)
    fputs("dovrik: the answer could not be saved and holds for this run only.\n", stderr);
  dovrik_config_project_apply(&held, &fresh);
  *config = fresh;
  return dovrik_startup_settle(config, options);
}

void dovrik_startup_report_config(const dovrik_config_t& config) {
  std::vector<std::string> messages = dovrik_config_check(nullptr);
  dovrik_tool_ctx_t ctx = {};
  ctx.sandbox = config.sandbox;
  for (const std::string& complaint : dovrik_sandbox_now(&ctx).complaints)
    messages.push_back(dovrik_text_filtered(complaint, false));
  for (const std::string& message : messages)
    dovrik_out_printf(stderr, "dovrik: %s\n", message.c_str());
}

void dovrik_startup_report_rules() {
  for (const std::string& message : g_rule_faults)
    dovrik_out_printf(stderr, "dovrik: %s\n", message.c_str());
}

void dovrik_startup_set_network_policy(dovrik_cli_options_t* options) {
  const char* off = getenv("DOVRIK_NO_NETWORK");
  if (off && *off && *off != '0') options->no_network = 1;
  const char* max_bytes = getenv("DOVRIK_WEB_MAX_BYTES");
  const char* local = getenv("DOVRIK_WEB_ALLOW_LOCAL");
  dovrik_web_set_policy(options->no_network, getenv("DOVRIK_WEB_ALLOWED_HOSTS"),
                        max_bytes ? strtoull(max_bytes, nullptr, 10) : 0);
  dovrik_netpolicy_set_allow_local(options->allow_local ||
                                   (local && *local && strchr("tT1", *local)));
}

void dovrik_startup_load_tools(const dovrik_cli_options_t* options) {
  if (g_tools_loaded || (options && options->no_tools)) return;
  dovrik_init_tracker_t* tracker = dovrik_init_tracker_get();
  dovrik_init_tracker_begin(tracker, "Tools");
  dovrik_init_tracker_begin(tracker, "Built-in tools");
  dovrik_tools_register_builtins();
  dovrik_init_tracker_end(tracker, "Built-in tools", DOVRIK_INIT_DONE, nullptr);
  dovrik_init_tracker_begin(tracker, "MCP config");
  dovrik_init_tracker_step_aside(tracker, true);
  dovrik_mcp_loader_load_config();
  dovrik_init_tracker_step_aside(tracker, false);
  dovrik_init_tracker_end(tracker, "MCP config", DOVRIK_INIT_DONE, nullptr);
  load_lsp_tools(tracker);
  if (tracker) dovrik_init_tracker_end(tracker, "Tools", DOVRIK_INIT_DONE, tools_summary().c_str());
  g_tools_loaded = true;
  check_rules();
}

void dovrik_startup_shutdown() {
  dovrik_init_tracker_free(dovrik_init_tracker_get());
  dovrik_term_ticker_shutdown();
  dovrik_http_cache_global_cleanup();
  dovrik_lsp_shutdown();
  dovrik_mcp_shutdown();
  dovrik_mcp_loader_cleanup();
  dovrik_startup_forget_permissions();
  dovrik_tools_scratch_cleanup_self();
}

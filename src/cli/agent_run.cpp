/*
 * Carries a run from the checks on the configuration to the exit code. dovrik_agent_run first
 * makes sure there is an endpoint to talk to, then lets options and configuration complete each
 * other, clears away old state and allocates the session and the connection pool. It hands both to
 * run, which prepares tools, watcher and system prompt and then enters the conversation or the
 * single prompt. The order matters: the scratch folder is made before there are threads, and the
 * pool must outlive the session.
 */
#include "cli/agent_run.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/runtime.h"
#include "base/url_escape.h"
#include "cli/options.h"
#include "cli/startup.h"
#include "config/config.h"
#include "config/runtime_config.h"
#include "net/http_cache.h"
#include "net/http_pool.h"
#include "platform/fswatch.h"
#include "platform/shim.h"
#include "platform/signals.h"
#include "shell/oneshot.h"
#include "shell/repl.h"
#include "shell/repl_state.h"
#include "shell/setup/providers.h"
#include "shell/setup/wizard.h"
#include "state/instructions.h"
#include "state/rollout.h"
#include "state/run_config.h"
#include "state/session.h"
#include "state/transcript.h"
#include "term/init_tracker.h"
#include "term/output.h"
#include "term/terminal.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_results.h"

namespace {

// A switch that either side turns on is on; numbers and words of the command line win.
void merge(dovrik_cli_options_t* o, dovrik_config_t* c) {
  // These three go from the configuration into the options, the other way round from the rest of
  // this function. dovrik_agent_run reads no_color from the options, so it must merge before it
  // decides on colour.
  o->auto_approve |= c->auto_approve;
  o->no_color |= c->no_color;
  o->tool_prompt_compat |= c->tool_prompt_compat;
  if (o->tool_schema_mode)
    snprintf(c->tool_schema_mode, sizeof c->tool_schema_mode, "%s", o->tool_schema_mode);
  // Each of these options can only switch off. A setting that the configuration has already turned
  // off stays off, and an option that is not given leaves its setting alone.
  const struct {
    uint8_t off;
    bool* setting;
  } switches[] = {
      {o->no_auto_compact, &c->compact_enabled},
      {o->no_compact_auto_continue, &c->compact_auto_continue},
      {o->no_max_tokens_auto_continue, &c->max_tokens_auto_continue},
      {o->no_compact_essence_verify, &c->compact_essence_verify},
      {o->no_compact_preemptive, &c->compact_preemptive},
      {o->no_compact_double_buffer, &c->compact_double_buffer},
  };
  for (const auto& [off, setting] : switches)
    if (off) *setting = false;
  const struct {
    int32_t given;
    int32_t* setting;
  } numbers[] = {
      {o->compact_threshold, &c->compact_threshold},
      {o->compact_keep_tokens, &c->compact_keep_tokens},
      {o->compact_checkpoint_at, &c->compact_checkpoint_at},
      {o->compact_swap_at, &c->compact_swap_at},
  };
  // Zero or less counts as not given: compact_keep_tokens 0 keeps what the configuration says,
  // 5000 replaces it.
  for (const auto& [given, setting] : numbers)
    if (given > 0) *setting = given;
}

// What nobody has touched for a week. Other sessions may be running: theirs is younger.
// Returns what went, like "2 sessions, 1 rollout".
std::string collect_garbage(const dovrik_cli_options_t* options) {
  // The initializers do the cleaning, in the order in which they stand. A negative result of the
  // pruning is raised to 0 before the cast, as size_t would turn it into a huge count.
  const struct {
    size_t count;
    const char* what;
  } removed[] = {
      {dovrik_session_cleanup_old(nullptr, options->session_id), "session"},
      {dovrik_rollout_cleanup_old(options->session_id), "rollout"},
      {static_cast<size_t>(std::max(0L, dovrik_tools_results_prune(DOVRIK_SESSION_LIFETIME))),
       "tool_result"}};
  std::string list;
  // Counts of 2, 0 and 1 give "2 sessions, 1 tool_result"; if nothing went, the string stays empty
  // and run prints no line about it.
  for (const auto& [count, what] : removed)
    if (count > 0)
      list +=
          (list.empty() ? "" : ", ") + std::to_string(count) + " " + what + (count > 1 ? "s" : "");
  char scratch[DOVRIK_PATH_CAP];  // made before there are threads; the orphans lie beside it
  if (dovrik_tools_scratch_dir(scratch, sizeof scratch) == 0)
    dovrik_tools_scratch_cleanup_orphans();
  return list;
}

// True only at a terminal, with the built-in address, no usable key and no configuration file.
// errno is read right after access has failed, so a file that can't be reached for another reason,
// such as a forbidden folder, does not start the setup.
bool is_first_run(const dovrik_config_t* config) {
  return isatty(STDIN_FILENO) && isatty(STDOUT_FILENO) &&
         config->from.api_base == DOVRIK_ORIGIN_BUILT_IN &&
         (config->from.api_key == DOVRIK_ORIGIN_BUILT_IN || config->key_withheld) &&
         access(dovrik_config_path(), F_OK) != 0 && errno == ENOENT;
}

// False when the user has set nothing up.
bool welcome(dovrik_config_t* config) {
  dovrik_out_printf(stdout, "Welcome to dovrik. %s — entering setup.\n\n",
                    config->key_withheld ? "OPENAI_API_KEY is set, but no server for it"
                                         : "No API key is configured");
  dovrik_setup_run(config, true, true, -1);
  if (!*config->provider) puts("You can configure later with 'dovrik setup'.");
  // A provider name in the configuration is the sign that the setup led to something. An interrupt
  // counts as a no even then, and dovrik_agent_run ends there.
  return *config->provider && !dovrik_flag_get(&dovrik_interrupted);
}

// The address is then that of a plain setting or of the environment.
void warn_of_missing_provider(const dovrik_config_t* config) {
  // Silent if no provider is named, if an option gave the address anyway, or if the section
  // exists.
  if (!*config->provider || config->from.api_base == DOVRIK_ORIGIN_OPTION ||
      dovrik_providers_find(config->provider))
    return;
  dovrik_out_printf(stderr, "dovrik: there is no [provider %s]; using %s\n", config->provider,
                    dovrik_url_shown(config->api_base).c_str());
}

void make_config_folder() {
  const char* home = getenv("HOME");
  // Only a positive result means that something was created and is worth a line. Zero and failure
  // pass silently, and the run goes on without the folder.
  if (!home || !*home || dovrik_instructions_init_global(home) <= 0) return;
  if (isatty(STDERR_FILENO))
    fputs(
        "dovrik: created ~/.config/dovrik skeleton (instructions/, agents/, memories/, skills/ + "
        "README.md)\n",
        stderr);
}

// Watching a large tree takes time and kernel memory: only for a hook that wants to hear of it.
void watch_files(dovrik_session_t* session, const dovrik_config_t* config) {
  dovrik_fswatch_t* watcher = dovrik_session_fswatch(session);
  if (!watcher || !*config->hook_file_change) return;
  dovrik_fswatch_add_default_ignores(watcher);
  // A failure here is reported but does not end the run. The ignores are registered first, so that
  // they are in place when the tree is added.
  if (const int rc = dovrik_fswatch_add(watcher, ".", 1))
    fprintf(stderr,
            "dovrik: session watcher partial coverage on '.': rc=%d (check "
            "/proc/sys/fs/inotify/max_user_watches)\n",
            rc);
  const dovrik_arena_scope_t arena;
  uint64_t* token = dovrik_session_hook_token(session);
  dovrik_fswatch_scan(watcher, arena, 0, nullptr, nullptr, token);
}

// Settings of zero or less fall back to 4 connections, 60 seconds of idling and 3600000 ms, an
// hour, for connecting.
dovrik_http_pool_t* make_pool(const dovrik_config_t* config) {
  const auto positive = [](int value, int otherwise) { return value > 0 ? value : otherwise; };
  const dovrik_http_pool_config_t pool = {
      .pool_size = positive(config->connection_pool_size, 4),
      .idle_timeout_s = positive(config->connection_idle_timeout, 60),
      .use_tls = !config->no_tls,
      .insecure = config->insecure,
      .connect_timeout_ms = positive(config->timeout_ms, 3600000)};
  return dovrik_http_pool_alloc(&pool);
}

int run(dovrik_session_t* session, const dovrik_cli_options_t* options, dovrik_config_t* config,
        dovrik_http_pool_t* pool, const std::string& removed) {
  dovrik_init_tracker_t* tracker = dovrik_init_tracker_get();
  dovrik_session_run_config_init(session, 2, 8, 60000);
  dovrik_session_set_log_level(session, dovrik_runtime_verbose());
  // An interrupt that came before this binding is set once more on the next line, now that the
  // session's own flag is bound, so that the session hears of it too.
  const dovrik_interrupt_scope_t bound(&session->interrupt);
  if (dovrik_flag_get(&dovrik_interrupted)) dovrik_set_interrupted(1);  // pressed meanwhile
  dovrik_startup_load_tools(options);
  dovrik_platform_set_eintr_hook(dovrik_term_poll);
  dovrik_http_cache_global_init(16, 16 << 20);
  watch_files(session, config);
  dovrik_init_tracker_end(tracker, "Infrastructure", DOVRIK_INIT_DONE, nullptr);

  const dovrik_arena_scope_t arena;
  // The prompt is built in the arena declared above, which lives until this function returns and
  // so outlasts the conversation that uses the text.
  const char* system_prompt = dovrik_repl_system_prompt(arena, config, options, options->review);
  // A copy of the struct: a later change to *config does not reach the session by itself.
  session->config = *config;
  // The tracker writes to stderr, as do the lines below, so it has to finish before they are
  // printed.
  dovrik_init_tracker_finish(tracker);
  dovrik_startup_report_rules();
  if (options->interactive && !removed.empty())
    fprintf(stderr, "[gc: %s removed (>7d old)]\n", removed.c_str());
  return (options->interactive ? dovrik_repl_run : dovrik_oneshot_run)(session, options,
                                                                       system_prompt, config, pool);
}

}  // namespace

int dovrik_agent_run(dovrik_cli_options_t* options, dovrik_config_t* config) {
  // Leaving the setup is a normal end for someone who came to talk, hence 0, but a prompt that was
  // never run is a failure, hence 1.
  if (is_first_run(config) && !welcome(config)) return options->interactive ? 0 : 1;
  if (!dovrik_startup_confirm_project(options, config) ||
      !dovrik_startup_has_endpoint(config, options))
    return dovrik_oneshot_refuse(options);
  dovrik_startup_report_config(*config);
  warn_of_missing_provider(config);
  dovrik_settle_project_model(config);
  merge(options, config);
  if (options->no_color) dovrik_term_disable_color();

  make_config_folder();  // what it says must not fall into the tracker's lines

  const char* debug = getenv("DOVRIK_DEBUG_INIT");
  // A DOVRIK_DEBUG_INIT that begins with 1 forces the progress lines even without a terminal. If
  // neither condition holds, the tracker is null and the calls below are made with that.
  const bool tracked = (debug && *debug == '1') ||
                       (options->interactive && isatty(STDOUT_FILENO) && !dovrik_term_is_dumb());
  dovrik_init_tracker_t* tracker = tracked ? dovrik_init_tracker_alloc(stderr) : nullptr;
  dovrik_init_tracker_begin(tracker, "Config");
  dovrik_init_tracker_end(tracker, "Config", DOVRIK_INIT_DONE, nullptr);
  dovrik_init_tracker_begin(tracker, "Session");
  const std::string removed = collect_garbage(options);
  dovrik_init_tracker_end(tracker, "Session", DOVRIK_INIT_DONE, nullptr);
  dovrik_init_tracker_begin(tracker, "Infrastructure");

  dovrik_session_t* session = dovrik_session_alloc(nullptr);
  if (!session) {
    fputs("dovrik: out of memory\n", stderr);
    return 1;
  }
  dovrik_http_pool_t* pool = make_pool(config);
  // Signals may reach the session only while it exists: it is registered after the allocation and
  // taken back before the free, so that no handler meets freed memory.
  dovrik_signals_set_session(session);
  const int rc = run(session, options, config, pool, removed);
  dovrik_signals_set_session(nullptr);
  dovrik_session_free(session);  // its threads use the pool
  dovrik_http_pool_free(pool);
  return rc == 0 ? 0 : 1;
}

// agent/harness.h — runs one turn: asks the model, runs the tools that it calls, hands their
// results back, until it has answered.
#pragma once

#include <cstddef>
#include <cstdint>

#include "agent/attachments.h"
#include "config/config_permission.h"
#include "tools/tool.h"

struct dovrik_api_caps_t;
struct dovrik_api_config_t;
struct dovrik_fswatch_t;
struct dovrik_lr_t;
struct dovrik_presenter_t;
struct dovrik_session_t;

enum {
  DOVRIK_ERR_HARNESS_ROUNDS = -1420,    // the round limit
  DOVRIK_ERR_HARNESS_ABORTED = -1421,   // a callback asked to stop
  DOVRIK_ERR_HARNESS_REPEATED = -1422,  // the same call again and again
  DOVRIK_ERR_HARNESS_DEPTH = -1423,     // subagents too deep; never the result of a turn
};

// The compact_… keys of the configuration without their prefix.
struct dovrik_compact_opts_t {
  bool enabled;
  int threshold;
  int keep_tokens;
  bool essence_verify;
  bool preemptive;
  bool double_buffer;
  bool chose_double_buffer;  // else not where the endpoint is local
  int checkpoint_at;
  int swap_at;
  int tier1_pct, tier2_pct, tier3_pct, tier4_pct;
  bool tier4_essence;
  int summary_token_limit;
  int restore_file_count;
  int circuit_breaker;
  int recent_zone_turns;
  int middle_zone_turns;
  int medium_compression;
  int high_compression;
  bool locked;  // no compaction at all, and the task state stays as it is
};

// Everything that shapes a turn. The caller owns what the pointers name and may change it between
// the rounds of a running turn: `api` and `permission_mode` are read again each time.
struct dovrik_harness_config_t {
  dovrik_api_config_t* api;
  const char* system_prompt;  // used when the conversation has none
  // What holds for this run alone; null or "" for nothing. Goes with the last message of the user
  // where no message tells it: in a new conversation, after a resume and after a compaction.
  const char* run_facts;
  bool no_tools, no_network, no_stream;
  bool dry_run;                  // changing tools only preview
  const char* tool_schema_mode;  // "full" or "compact", see agent/tool_offer.h
  int verbosity;                 // 0 to 2
  int max_rounds;
  const char** whitelist;  // tools that may run; null: all
  int whitelist_count;
  bool offers_whitelist;  // it was chosen for the task: all of it is offered, in full

  bool auto_approve;
  bool interactive;  // a person can answer prompts
  int permission_mode;
  const dovrik_perm_rule_t* rules;
  size_t rule_count;
  dovrik_perm_table_t* session_rules;
  dovrik_config_gate_table_t gates;
  int sandbox;

  // Asks whether to leave review mode for a call that changes something; 0 blocks the call.
  int (*review_escape)(const char* tool, const char* arguments, void* user);
  void* review_escape_user;
  const char* review_prompt;  // review of changed files at the end of a turn; null for none
  bool review_inherit_safety;

  bool parallel;                                        // subagents may run side by side
  const char *hook_pre, *hook_post, *hook_file_change;  // shell commands or null
  const char* verify_command;
  dovrik_fswatch_t* fswatch;
  uint64_t* hook_token;     // fswatch was scanned for the file-change hook up to here
  const char* memory_path;  // the session memory file, null for none

  int map_tokens;
  double temperature;            // NaN: the server's own
  int max_tokens;                // 0: the server's own
  const char* reasoning_effort;  // null: the server's own

  dovrik_compact_opts_t compact;
  bool compact_auto_continue;
  bool max_tokens_auto_continue;
  bool stop_auto_continue;
  int stop_auto_continue_max;

  dovrik_read_paths_t* read_paths;
  dovrik_lr_t* lr;
  dovrik_presenter_t* presenter;  // shows the turn when there are no hooks
  int extra_fd;                   // second source of key input, -1 for none
};

// Zeroes the record and sets the defaults.
void dovrik_harness_config_init(dovrik_harness_config_t* config);

// Copies what a turn takes from the configuration: modes, limits, hooks, compaction, continuation.
// Strings point into `settings`. For turns of every kind, before each of them.
void dovrik_harness_config_apply(dovrik_harness_config_t* config, const dovrik_config_t* settings);

// What decides the calls of such a turn.
dovrik_perm_ctx_t dovrik_harness_permissions(const dovrik_harness_config_t* config);

// Called on the thread that runs the turn. Empty slots are skipped.
struct dovrik_harness_hooks_t {
  int (*on_content)(const char* text, void* user);  // negative: end the turn
  int (*on_reasoning)(const char* text, void* user);
  int (*on_tool_call)(const dovrik_tool_call_t* call, void* user);  // negative: skip the call
  void (*on_tool_result)(const dovrik_tool_call_t* call, const dovrik_tool_result_t* result,
                         void* user);
  void (*on_turn_end)(int rc, void* user);
  void (*on_tool_progress)(size_t sent, size_t total, void* user);  // of a request's upload
  void (*on_error)(int code, const char* message, void* user);
  int (*on_round_limit)(int rounds, void* user);                   // 1: go on
  int (*on_doom_loop)(const char* tool, int repeats, void* user);  // 1: go on
  void (*on_response)();
  void (*on_suggestion)(const char* text);
  // A request is repeated after part of its answer was handed out: the last `bytes` are void.
  void (*on_restart)(size_t bytes, void* user);
  void* user;
};

// Runs one turn on the session's conversation, whose last message is the user's. Returns 0; -1216
// when interrupted; one of the codes above; or a code of the model client or transport. Whatever
// the result, the conversation stays one that servers accept.
int dovrik_harness_run(dovrik_session_t* session, dovrik_harness_config_t* config,
                       const dovrik_harness_hooks_t* hooks);

// What the configured model can do, with the provider's own settings on top.
void dovrik_harness_model_caps(const dovrik_api_config_t* api, dovrik_api_caps_t* out);

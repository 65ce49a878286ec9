// shell/repl_state.h — the turns of one conversation as the shell sets them up: the same for the
// REPL and the one-shot run.
#pragma once

#include "agent/harness.h"
#include "api/api.h"

struct dovrik_arena_t;
struct dovrik_cli_options_t;
struct dovrik_config_t;
struct dovrik_context_t;
struct dovrik_http_pool_t;
struct dovrik_session_t;

// Points into itself and therefore must not move. The rest belongs to the caller.
struct dovrik_repl_state_t {
  dovrik_session_t* session;  // its conversation is the one that goes on
  const dovrik_config_t* config;
  const dovrik_cli_options_t* options;
  dovrik_api_config_t api;
  dovrik_harness_config_t turn_config;
  bool review;  // review mode is on
};

// Fills the record. `pool` may be null.
void dovrik_repl_state_init(dovrik_repl_state_t* state, dovrik_session_t* session,
                            const dovrik_cli_options_t* options, const char* system_prompt,
                            const dovrik_config_t* config, dovrik_http_pool_t* pool);

// The system prompt that options and configuration ask for, attached files included; null for none.
char* dovrik_repl_system_prompt(dovrik_arena_t* arena, const dovrik_config_t* config,
                                const dovrik_cli_options_t* options, bool review);

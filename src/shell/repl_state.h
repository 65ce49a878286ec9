// shell/repl_state.h — the turns of one conversation as the shell sets them up: the same for the
// REPL and the one-shot run.
#pragma once

#include <ctime>
#include <string>

#include "agent/harness.h"
#include "api/api.h"
#include "config/config.h"

struct dovrik_arena_t;
struct dovrik_cli_options_t;
struct dovrik_context_t;
struct dovrik_http_pool_t;
struct dovrik_presenter_terminal_t;
struct dovrik_readline_t;
struct dovrik_session_t;

// Points into itself and therefore must not move. The rest belongs to the caller.
struct dovrik_repl_state_t {
  dovrik_session_t* session;  // holds the conversation that goes on (`context`) and its `id`
  dovrik_config_t* config;
  dovrik_config_t acting;  // the same, but for changes that wait for the next start
  const dovrik_cli_options_t* options;
  dovrik_api_config_t api;
  dovrik_harness_config_t turn_config;
  timespec started;           // on the monotonic clock
  std::string system_prompt;  // that the turn configuration points to
  std::string run_facts;      // likewise
  std::string prompt_model;   // it was built for this model
  bool prompt_plans;          // and in plan mode

  // The REPL's alone.
  dovrik_presenter_terminal_t* presenter;
  dovrik_readline_t* editor;  // may be null
  bool turn_running;
  bool settings_refused;   // the last turn failed, and the file may have been mended since
  char memory_path[4096];  // of the session's notes
};

// The running REPL, else null. What can be done with it: repl_turn.h, repl_session.h,
// repl_endpoint.h, repl_callbacks.h.
extern dovrik_repl_state_t* dovrik_repl_current;

// Fills the record. `pool` may be null.
void dovrik_repl_state_init(dovrik_repl_state_t* state, dovrik_session_t* session,
                            const dovrik_cli_options_t* options, const char* system_prompt,
                            dovrik_config_t* config, dovrik_http_pool_t* pool);

// Brings the acting configuration up to date.
const dovrik_config_t* dovrik_repl_acting_config(dovrik_repl_state_t* state);

// The system prompt that options and configuration ask for, attached files included; null for none.
char* dovrik_repl_system_prompt(dovrik_arena_t* arena, const dovrik_config_t* config,
                                const dovrik_cli_options_t* options, bool review);

// What the model must know of this run, as it is now. Before each turn.
void dovrik_repl_state_refresh_facts(dovrik_repl_state_t* state);

// Adds what the user asks. The first prompt of a conversation brings a map of the repository along.
// 0 or the code of state/context.h.
int dovrik_repl_state_add_prompt(dovrik_repl_state_t* state, const char* text);

// Builds it again for the state's modes and gives it to the conversation.
void dovrik_repl_state_rebuild_prompt(dovrik_repl_state_t* state);

// The same for the running REPL, after a change of review mode or instruction files; plan mode is
// noticed at the next turn. 0, or -1 with a message that begins with `label`.
int dovrik_repl_rebuild_system_prompt(const char* label);

// A second source of keys beside the terminal, which prompt, turns, pickers and wizards all read;
// -1 for none.
int dovrik_repl_extra_fd();
void dovrik_repl_set_extra_fd(int fd);

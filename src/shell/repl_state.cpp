/*
 * Sets up and refreshes the state of an interactive run: the session, the API settings and the
 * turn configuration that the agent reads. The turn configuration points into the state's own
 * strings, so the state must stay at its address, and a string and its pointer are renewed
 * together. Two configurations stand side by side: `config` has the latest values, `acting` those
 * in force, and a rebuilt system prompt comes from the latter. dovrik_repl_state_init must run
 * before the other functions that take a state.
 */
#include "shell/repl_state.h"

#include <unistd.h>

#include <algorithm>

#include "base/arena.h"
#include "config/cli_options.h"
#include "config/config.h"
#include "config/runtime_config.h"
#include "platform/shim.h"
#include "shell/presenter_terminal.h"
#include "shell/repl_callbacks.h"
#include "state/context.h"
#include "state/run_args.h"
#include "state/run_config.h"
#include "state/session.h"
#include "state/system_prompt.h"
#include "term/terminal.h"
#include "tools/files/read_paths.h"

namespace {

// What the user granted holds for the whole run, whichever conversation goes on.
dovrik_perm_table_t g_session_rules;

// Emptied when another conversation begins.
dovrik_read_paths_t* read_paths() {
  // Allocated at the first call and kept for the whole process, so the pointer in the turn
  // configuration outlasts a change of conversation.
  static dovrik_read_paths_t* const registry = dovrik_read_paths_alloc();
  return registry;
}

void keep_prompt(dovrik_repl_state_t* state, const char* prompt) {
  state->system_prompt = prompt ? prompt : "";
  // Taken after the assignment, which may move the characters. Without a prompt the turn gets
  // null, not an empty string.
  state->turn_config.system_prompt = prompt ? state->system_prompt.c_str() : nullptr;
  state->prompt_model = state->config->model;
  state->prompt_plans = state->config->permission_mode == DOVRIK_PERMISSION_MODE_PLAN;
}

// True when the command line neither gives a system prompt nor turns it off. Only then do the run
// facts go into a note.
bool has_own_prompt(const dovrik_cli_options_t& options) {
  return !options.system_prompt && !options.no_system_prompt;
}

dovrik_run_args_t args_of(const dovrik_repl_state_t* state) {
  dovrik_run_args_t args;
  dovrik_cli_run_args_fill(&args, state->options);
  return args;
}

}  // namespace

// Null until it is assigned; the functions below that use it test for that.
dovrik_repl_state_t* dovrik_repl_current;

void dovrik_repl_state_init(dovrik_repl_state_t* state, dovrik_session_t* session,
                            const dovrik_cli_options_t* options, const char* system_prompt,
                            dovrik_config_t* config, dovrik_http_pool_t* pool) {
  dovrik_run_args_t args;
  dovrik_cli_run_args_fill(&args, options);
  *state = {};
  state->session = session;
  state->config = config;
  state->acting = *config;
  state->options = options;
  session->review_mode = options->review;
  dovrik_platform_monotonic_now(&state->started);
  dovrik_build_api_config_sess(&state->api, config, session);
  // Put in after the settings are built, in the same order as dovrik_slash_endpoint_refresh.
  state->api.http_pool = pool;

  dovrik_harness_config_t& turn = state->turn_config;
  // Defaults first, then the configuration, then the command line: what comes later overrides.
  dovrik_harness_config_init(&turn);
  dovrik_harness_config_apply(&turn, config);
  turn.api = &state->api;
  keep_prompt(state, system_prompt);
  turn.no_tools = options->no_tools;
  turn.no_network = options->no_network;
  turn.no_stream = options->no_stream;
  // Only the top is limited here: 5 becomes 2.
  turn.verbosity = std::min(options->verbose, 2);
  turn.max_rounds = dovrik_effective_max_rounds(config, &args);
  turn.auto_approve = options->auto_approve;
  turn.interactive = !options->auto_approve && dovrik_term_is_tty(STDOUT_FILENO);
  turn.rules = dovrik_startup_permissions(&turn.rule_count);
  turn.session_rules = &g_session_rules;
  turn.review_escape = dovrik_repl_review_approve;
  // dovrik_repl_review_approve casts this back to the state.
  turn.review_escape_user = state;
  turn.fswatch = dovrik_session_fswatch(session);
  turn.hook_token = dovrik_session_hook_token(session);
  turn.temperature = options->temperature;
  turn.max_tokens = options->max_tokens;
  turn.reasoning_effort = options->reasoning_effort;
  turn.read_paths = read_paths();
  // Needs state->options, which is set above.
  dovrik_repl_state_refresh_facts(state);
}

const dovrik_config_t* dovrik_repl_acting_config(dovrik_repl_state_t* state) {
  size_t count;
  const dovrik_config_key_t* keys = dovrik_config_keys(&count);
  // Copied before `acting` is overwritten. Keys that take effect at the next start get their old
  // values back from it, so they keep the starting value through any number of calls.
  const dovrik_config_t at_start = state->acting;
  state->acting = *state->config;
  for (size_t i = 0; i < count; i++)
    if (keys[i].scope == DOVRIK_CONFIG_NEXT_START)
      dovrik_config_copy_value(&keys[i], &state->acting, &at_start);
  return &state->acting;
}

char* dovrik_repl_system_prompt(dovrik_arena_t* arena, const dovrik_config_t* config,
                                const dovrik_cli_options_t* options, bool review) {
  dovrik_run_args_t args;
  dovrik_cli_run_args_fill(&args, options);
  // The caller's value replaces the one from the options, since review mode can end during the
  // run.
  args.review = review;
  if (has_own_prompt(*options)) return dovrik_sp_build(arena, config, &args);
  char* files = dovrik_sp_files(arena, &args);
  // A prompt that was turned off still lets the files through; the result may then be null. A
  // given prompt comes before the files, with a blank line between.
  if (!options->system_prompt) return files;
  return files ? dovrik_arena_sprintf(arena, "%s\n\n%s", options->system_prompt, files)
               : dovrik_arena_strdup(arena, options->system_prompt);
}

void dovrik_repl_state_refresh_facts(dovrik_repl_state_t* state) {
  const dovrik_run_args_t args = args_of(state);
  state->run_facts = dovrik_sp_run_facts(args, has_own_prompt(*state->options));
  state->turn_config.run_facts = state->run_facts.c_str();
}

int dovrik_repl_state_add_prompt(dovrik_repl_state_t* state, const char* text) {
  dovrik_context_t* context = state->session->context;
  std::string note;
  // The facts and the map go along once: as soon as the context has a note, later prompts are
  // added without one.
  if (has_own_prompt(*state->options) && !dovrik_context_has_note(context, nullptr)) {
    const std::string map = dovrik_sp_map(args_of(state));
    note = state->run_facts + (map.empty() ? "" : "\n\n" + map);
  }
  // Borrows `text` and `note`, so both must last until dovrik_context_add returns.
  const dovrik_api_message_t message = {
      .role = DOVRIK_API_ROLE_USER, .content = text, .note = note.empty() ? nullptr : note.c_str()};
  return dovrik_context_add(context, &message);
}

void dovrik_repl_state_rebuild_prompt(dovrik_repl_state_t* state) {
  const dovrik_arena_scope_t arena;
  // keep_prompt copies the text into the state, because the arena's memory ends with this
  // function.
  keep_prompt(state, dovrik_repl_system_prompt(arena, dovrik_repl_acting_config(state),
                                               state->options, state->session->review_mode));
  // Gives the context the same prompt that the turn configuration now holds.
  dovrik_context_set_system(state->session->context, state->turn_config.system_prompt);
}

int dovrik_repl_rebuild_system_prompt(const char* label) {
  dovrik_repl_state_t* state = dovrik_repl_current;
  // With anything missing, the label only says who asked; no prompt is changed.
  if (!state || !state->session || !state->config || !state->options) {
    fprintf(stderr, "%s: unavailable\n", label);
    return -1;
  }
  dovrik_repl_state_rebuild_prompt(state);
  return 0;
}

int dovrik_repl_extra_fd() {
  return dovrik_repl_current ? dovrik_repl_current->turn_config.extra_fd : -1;
}

void dovrik_repl_set_extra_fd(int fd) {
  if (!dovrik_repl_current) return;
  // The turn and the presenter each hold the descriptor, so both are told.
  dovrik_repl_current->turn_config.extra_fd = fd;
  dovrik_presenter_terminal_set_input_fd(dovrik_repl_current->presenter, fd);
}

#include "shell/repl_turn.h"

#include <algorithm>

#include "api/api.h"
#include "base/arena.h"
#include "config/config.h"
#include "servers/mcp/mcp_loader.h"
#include "shell/agent_error.h"
#include "shell/footer.h"
#include "shell/presenter_terminal.h"
#include "shell/repl_callbacks.h"
#include "shell/repl_endpoint.h"
#include "shell/repl_session.h"
#include "shell/repl_state.h"
#include "state/context.h"
#include "state/hook_payload.h"
#include "state/session.h"
#include "term/live_region.h"
#include "term/output.h"
#include "term/terminal.h"
#include "term/text_layout.h"
#include "tools/tools_hooks.h"

namespace {

constexpr size_t long_conversation = 40;  // messages

// Their hints name settings of the file.
bool may_be_settings(int rc) {
  return rc == DOVRIK_ERR_API_AUTH || rc == DOVRIK_ERR_API_AUTH_EXPIRED ||
         rc == DOVRIK_ERR_API_INVALID_REQUEST || rc == DOVRIK_ERR_API_MODEL_UNAVAIL ||
         rc == DOVRIK_ERR_API_REQUEST;
}

int show_turn(dovrik_repl_state_t* state, dovrik_harness_config_t* config) {
  const dovrik_harness_hooks_t hooks = dovrik_repl_turn_hooks(state->presenter);
  dovrik_context_mark_turn_start(state->session->context);
  dovrik_term_emit_prompt_mark(stdout, 'C');
  dovrik_out_flush(stdout);
  state->turn_running = true;
  dovrik_presenter_terminal_show_preparing(state->presenter);
  const int rc = dovrik_harness_run(state->session, config, &hooks);
  dovrik_presenter_terminal_turn_summary(state->presenter, state->session->context);
  state->turn_running = false;
  dovrik_lr_turn_begin(config->lr);  // what follows it on the screen is never drawn over
  return rc;
}

void close_turn(dovrik_repl_state_t* state, const std::string& prompt, int rc) {
  dovrik_session_t* session = state->session;
  state->settings_refused = may_be_settings(rc);
  dovrik_repl_clear_interrupts(session);
  if (rc == 0) {
    dovrik_out_putc(stdout, '\n');
  } else if (rc == DOVRIK_ERR_API_INTERRUPTED) {
    if (prompt == (dovrik_context_question(session->context) ?: ""))
      dovrik_out_puts(stderr, "Stopped. The model forgets this prompt; ↑ brings it back.\n");
    dovrik_context_drop_last_user(session->context);
    const dovrik_arena_scope_t arena;
    dovrik_repl_session_hook(state->config->hook_stop,
                             dovrik_hook_payload_stop(arena, session->id));
  } else if (rc > -1000) {  // the others were told while the turn ran
    dovrik_repl_print_error_line(rc, nullptr);
  }
  dovrik_term_emit_prompt_mark(stdout, 'D');
  dovrik_out_flush(stdout);
  dovrik_footer_set_state(DOVRIK_FOOTER_READY, nullptr);
  if (const size_t count = dovrik_context_message_count(session->context);
      count > long_conversation)
    dovrik_out_printf(stderr, "[hint: /compact to compact context (currently %zu messages)]\n",
                      count);
  dovrik_repl_save();
}

}  // namespace

dovrik_repl_key_watch_t::dovrik_repl_key_watch_t(dovrik_repl_state_t* state,
                                                 dovrik_harness_config_t* config)
    : mode_{&state->config->permission_mode, config} {
  const dovrik_term_keywatch_t watch = {&state->session->interrupt, dovrik_repl_perm_mode_cycle,
                                        &mode_, dovrik_repl_extra_fd()};
  if (dovrik_lr_is_active(config->lr)) dovrik_term_raw_enter(&watch);
}

dovrik_repl_key_watch_t::~dovrik_repl_key_watch_t() {
  dovrik_term_raw_leave();
}

dovrik_harness_config_t dovrik_repl_turn_config() {
  dovrik_repl_state_t* state = dovrik_repl_current;
  dovrik_harness_config_apply(&state->turn_config, dovrik_repl_acting_config(state));
  state->session->config = state->acting;
  dovrik_repl_state_refresh_facts(state);
  if (state->prompt_model != state->config->model ||
      state->prompt_plans != (state->config->permission_mode == DOVRIK_PERMISSION_MODE_PLAN))
    dovrik_repl_rebuild_system_prompt("prompt");
  return state->turn_config;
}

int dovrik_repl_run_turn(const char* prompt, dovrik_harness_config_t* config) {
  dovrik_repl_state_t* state = dovrik_repl_current;
  dovrik_mcp_loader_reload_if_changed();
  if (state->settings_refused) dovrik_slash_endpoint_reread();
  if (!config) {
    dovrik_repl_turn_config();
    config = &state->turn_config;
  }
  int rc;
  {
    const dovrik_repl_key_watch_t keys(state, config);
    std::string text = prompt;
    if (!dovrik_repl_submit_hook(&text)) return DOVRIK_ERR_HARNESS_ABORTED;
    // The same prompt again, after a failure, is still there.
    const char* unanswered = dovrik_context_question(state->session->context);
    const bool stands = unanswered && text == unanswered;
    if (!stands && (rc = dovrik_repl_state_add_prompt(state, text.c_str())) != 0) {
      dovrik_repl_print_error_line(rc, "out of memory");
      return rc;
    }
    dovrik_repl_save();
    rc = show_turn(state, config);
    close_turn(state, text, rc);
  }
  return rc;
}

bool dovrik_repl_submit_hook(std::string* prompt) {
  constexpr size_t room = 64 << 10;  // for what the hook adds
  const char* command = dovrik_repl_current->config->hook_user_prompt_submit;
  if (!*command) return true;
  const dovrik_arena_scope_t arena;
  const char* payload = dovrik_hook_payload_user_prompt(arena, prompt->c_str());
  std::string out(prompt->size() + room + 1, '\0');
  char err[1024] = "";
  int status = -1;
  if (payload)
    dovrik_tools_run_hook(command, payload, out.data(), out.size(), err, sizeof err, &status,
                          nullptr);
  if (status == 2 && out[0]) *prompt = out.c_str();
  if (status == 1) dovrik_out_puts(stderr, "UserPromptSubmit hook rejected the input.\n");
  if (status < 0)
    dovrik_out_printf(stderr, "UserPromptSubmit hook gave no answer; the input was not sent. %s\n",
                      dovrik_text_line(stderr, err, false).c_str());
  return status >= 0 && status != 1;
}

int dovrik_repl_session_hook(const char* command, const char* payload) {
  int status = 0;
  if (*command && payload)
    dovrik_tools_run_hook(command, payload, nullptr, 0, nullptr, 0, &status, nullptr);
  return status;
}

// /review and /plan: modes in which the model changes nothing, for good or for one turn.
#include <string_view>

#include "config/config.h"
#include "shell/footer.h"
#include "shell/repl_callbacks.h"
#include "shell/repl_state.h"
#include "shell/repl_turn.h"
#include "shell/slash.h"
#include "state/session.h"
#include "term/output.h"

namespace {

// Compares the whole argument, so "/plan on" switches the mode, while "/plan on paper" is a
// prompt.
bool means_on(std::string_view word) {
  return word == "on" || word == "enable";
}

bool means_off(std::string_view word) {
  return word == "off" || word == "disable";
}

// --- Review ---

constexpr char review_usage[] = R"(Usage: /review <command>
Commands:
  on        — Enable persistent review mode (all subsequent turns)
  off       — Disable review mode (return to coding mode)
  <prompt>  — One-shot review: execute the given prompt with review
              mode enabled for this turn only, then auto-revert
Examples:
  /review on
  /review off
  /review Check for RFC 8259 violations in json.c
When on, the system prompt activates the Review-Mode overlay (AGENTS.md review/thinking/design quality contract section) and auto-loads the DESIGN.md section index.  The model treats each turn as a review activity with grounding obligations and the A~N anti-pattern rejection list.  Use /review off to return to coding mode.
)";

enum review_t { REVIEW_OFF, REVIEW_ON, REVIEW_ONCE };  // as the footer counts them

// Sets the flag first, because the prompt is then rebuilt from the same state. A one-shot review
// sets it just as a lasting one does; only the footer is told the difference.
void set_review(dovrik_repl_state_t* state, review_t mode) {
  state->session->review_mode = mode != REVIEW_OFF;
  dovrik_repl_state_rebuild_prompt(state);
  dovrik_footer_set_review_mode(mode);
}

void review_once(dovrik_repl_state_t* state, const char* prompt) {
  // Must be saved before set_review overwrites it. Review stays on afterwards only if it was on
  // before and is still on after the turn; in the other cases it ends off.
  const bool was_on = state->session->review_mode;
  set_review(state, REVIEW_ONCE);
  dovrik_repl_run_turn(prompt, nullptr);
  // The user may have left review mode for a tool's sake.
  set_review(state, was_on && state->session->review_mode ? REVIEW_ON : REVIEW_OFF);
}

// The branches depend on their order: no argument prints the state, other text becomes a prompt,
// and from then on the argument can only mean on or off. That is why comparing one bool with the
// current state is enough: "/review off" while off compares false with false and reports "already
// off".
int dovrik_slash_cmd_review(const char* args, void*) {
  dovrik_repl_state_t* state = dovrik_repl_current;
  const bool on = means_on(args);
  // Read before anything changes, so the messages name the state as the user found it.
  const char* now = state->session->review_mode ? "on" : "off";
  if (!*args) {
    dovrik_out_printf(stdout, "Review mode: %s\n%s", now, review_usage);
  } else if (!on && !means_off(args)) {
    review_once(state, args);
  } else if (on == state->session->review_mode) {
    dovrik_out_printf(stdout, "Review mode: already %s\n", now);
  } else {
    set_review(state, on ? REVIEW_ON : REVIEW_OFF);
    dovrik_out_puts(stdout, on ? "Review mode ON: subsequent turns will be treated as reviews.\n"
                               : "Review mode OFF: returned to coding mode.\n");
  }
  return 0;
}

// --- Plan ---

constexpr char plan_usage[] = R"(Usage: /plan <command>
Commands:
  on        - Enable persistent PLAN permission mode and reload
              mode-scoped instructions
  off       - Leave PLAN mode, return to ASK, and reload
              mode-scoped instructions
  <prompt>  - One-shot plan: execute the prompt in PLAN mode,
              then restore the previous permission mode and prompt
Examples:
  /plan on
  /plan off
  /plan Design a refactor for the tool permission path
PLAN blocks every non-read-only tool, including writes and exec. Use the next normal turn after the plan to implement or verify.
)";

void set_mode(dovrik_repl_state_t* state, int mode) {
  // The mode is kept in two places, the configuration and the settings for a turn, and both have
  // to agree. Code that changes the mode here should go through this function, which also brings
  // the prompt and the footer up to date.
  state->config->permission_mode = state->turn_config.permission_mode = mode;
  dovrik_repl_state_rebuild_prompt(state);
  dovrik_footer_redraw();
}

void plan_once(dovrik_repl_state_t* state, const char* prompt) {
  // Needed to return to the earlier mode: from ALLOW the turn runs in PLAN and ends in ALLOW
  // again. If the user switches to ASK during the turn, ASK remains. Started in PLAN, it stays in
  // PLAN.
  const int before = state->config->permission_mode;
  set_mode(state, DOVRIK_PERMISSION_MODE_PLAN);
  dovrik_repl_run_turn(prompt, nullptr);
  // A mode that the user chose during the turn stays.
  const int after = state->config->permission_mode;
  set_mode(state, after == DOVRIK_PERMISSION_MODE_PLAN ? before : after);
}

// Unlike review, this has no flag of its own: the plan is on exactly when the permission mode is
// PLAN. Switching off while it is not on leaves the current mode untouched.
int dovrik_slash_cmd_plan(const char* args, void*) {
  dovrik_repl_state_t* state = dovrik_repl_current;
  const bool plans = state->config->permission_mode == DOVRIK_PERMISSION_MODE_PLAN;
  const char* mode = dovrik_permission_mode_name(state->config->permission_mode);
  if (!*args) {
    dovrik_out_printf(stdout, "Plan mode: %s (permission: %s)\n%s", plans ? "on" : "off", mode,
                      plan_usage);
  } else if (means_on(args) && plans) {
    dovrik_out_puts(stdout, "Plan mode: already on\n");
  } else if (means_on(args)) {
    set_mode(state, DOVRIK_PERMISSION_MODE_PLAN);
    dovrik_out_puts(stdout,
                    "Plan mode ON: subsequent turns are side-effect-free planning turns.\n");
  } else if (means_off(args) && !plans) {
    dovrik_out_printf(stdout, "Plan mode: already off (permission: %s)\n", mode);
  } else if (means_off(args)) {
    // The mode before "/plan on" is not remembered, so ALLOW followed by on and off ends in ASK.
    // Only the one-shot form restores it.
    set_mode(state, DOVRIK_PERMISSION_MODE_ASK);
    dovrik_out_puts(stdout, "Plan mode OFF: returned to ASK permission mode.\n");
  } else {
    plan_once(state, args);
  }
  return 0;
}

}  // namespace

DOVRIK_SLASH(review) = {.name = "review",
                        .synopsis = "<on|off|prompt>",
                        .description = "Toggle review-mode overlay (persistent or one-shot)",
                        .help = R"(Toggle the review-mode overlay or run a one-shot review prompt.

  /review on            Treat the following turns as reviews
  /review off           Return to coding mode
  /review <prompt>      Run one turn as a review

In a review only read-only tools run, unless you agree to leave it.)",
                        .handler = dovrik_slash_cmd_review};

DOVRIK_SLASH(plan) = {
    .name = "plan",
    .synopsis = "<on|off|prompt>",
    .description = "Run a side-effect-free planning turn (persistent or one-shot)",
    .help = R"(Run planning/design turns under PLAN permission mode.

  /plan on              Block every call that may change something
  /plan off             Return to ASK mode
  /plan <prompt>        Run one turn in PLAN mode)",
    .handler = dovrik_slash_cmd_plan};

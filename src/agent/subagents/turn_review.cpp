/*
 * Lets a subagent read the changes of a turn and decides whether the turn ends or goes on. The
 * request, the file list and the diffs become its prompt, and the configured review prompt takes
 * the place of its system prompt. A bare OK ends the turn, findings are added to the conversation,
 * and a review that fails is only reported.
 */
#include "agent/subagents/turn_review.h"

#include <string_view>

#include "agent/subagents/subagent.h"
#include "agent/turn_output.h"
#include "api/api.h"
#include "base/split.h"
#include "state/context.h"
#include "text/excerpt.h"

namespace {

// The section of a system prompt that holds the rules; "" when it has none.
std::string_view rules_of(std::string_view prompt) {
  const size_t start = prompt.find("=== RULES ===\n");
  if (start == prompt.npos) return "";
  // Without a later title the count is still larger than what is left, and substr stops at the
  // end.
  return prompt.substr(start, prompt.find("\n=== ", start) - start);
}

std::string question(const dovrik_turn_t* turn) {
  const dovrik_task_state_t* state = dovrik_context_task_state(turn->context);
  std::string files;
  for (const std::string& path : turn->work->files) files += path + "\n";
  return "Review these changes. Answer with the bare word OK when there is nothing to mend.\n\n"
         "They were made for this request:\n" +
         std::string(state->objective) + "\n\nChanged files:\n" + dovrik_excerpt(files, 8192) +
         "\nDiffs:\n" + turn->work->shown_diffs();
}

// Models dress even one word: "**OK**", "OK."
bool is_bare_ok(std::string_view answer) {
  // Only the ends are trimmed, so "OK, but" is a finding, and so is a lower-case "ok".
  return dovrik_trimmed(answer, " \t\r\n.*`\"") == "OK";
}

int fail(const dovrik_turn_t* turn, const std::string& why) {
  dovrik_turn_info(turn, 1, ("The review failed: " + why).c_str());
  return DOVRIK_TURN_ENDS;
}

}  // namespace

int dovrik_turn_review(dovrik_turn_t* turn) {
  const dovrik_harness_config_t* config = turn->config;
  if (!config->review_prompt || turn->reviewed || turn->work->files.empty())
    return DOVRIK_TURN_ENDS;
  // Set before anything can fail, so that neither a failed review nor the answer to findings
  // starts another one in this turn.
  turn->reviewed = true;
  dovrik_turn_info(turn, 0, "Reviewing the changes");

  dovrik_subagent_plan_t plan;
  std::string why;
  if (dovrik_subagent_plan(turn, {.prompt = question(turn), .explore = true}, &plan, &why) != 0)
    return fail(turn, why);
  // These fields are set after planning, because dovrik_subagent_plan overwrites the whole plan.
  plan.unattended = true;
  plan.system_prompt = config->review_prompt;
  // The review prompt has just replaced the caller's rules along with the rest, so they are added
  // again where the settings ask for it.
  if (config->review_inherit_safety)
    plan.system_prompt.append("\n\n").append(rules_of(dovrik_context_system(turn->context) ?: ""));
  const dovrik_subagent_result_t result = dovrik_subagents_run(turn, {&plan, 1}).front();

  // Asked before rc, so that an interrupt is passed on and not reported as a failed review.
  if (dovrik_turn_interrupted(turn)) return DOVRIK_ERR_API_INTERRUPTED;
  if (result.rc != 0) return fail(turn, "rc=" + std::to_string(result.rc) + " " + result.problem);
  if (result.output.empty()) return fail(turn, "the reviewer gave no answer");
  const bool clean = is_bare_ok(result.output);
  // An OK from a run that did not finish properly does not count. Findings from such a run are
  // still used.
  if (clean && !result.problem.empty()) return fail(turn, result.problem);
  dovrik_turn_info(turn, 0, clean ? "Review: OK" : "The review has findings");
  if (clean) return DOVRIK_TURN_ENDS;
  const int rc =
      dovrik_context_add_user(turn->context, ("[review findings]\n" + result.output).c_str());
  return rc != 0 ? rc : DOVRIK_TURN_GOES_ON;
}

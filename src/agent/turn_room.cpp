#include "agent/turn_room.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "agent/compact/checkpoint.h"
#include "agent/compact/compact_prune.h"
#include "agent/compact/compaction.h"
#include "agent/turn_error.h"
#include "agent/turn_output.h"
#include "agent/turn_request.h"
#include "api/api_exchange.h"
#include "api/api_models.h"
#include "state/context.h"
#include "state/session.h"
#include "term/view.h"

namespace {

bool has_no_room(const dovrik_turn_t* turn) {
  return dovrik_context_fill(turn->context).room < DOVRIK_CONTEXT_LEAST_ROOM;
}

// The conversation had room, and only what goes along with it is larger after a resume: an option
// was forgotten, say. Who is told can mend that; what is cut for it would be lost. What grows
// later, as when plan mode ends, is wanted.
bool is_crowded_out(const dovrik_turn_t* turn) {
  const dovrik_context_fill_t fill = dovrik_context_fill(turn->context);
  const size_t window = dovrik_context_window(turn->context);
  const size_t before = dovrik_context_upkeep(turn->context)->answered_fixed;
  if (dovrik_context_upkeep(turn->context)->answered_here || before == 0 ||
      fill.fixed < before + window / 20)
    return false;
  const auto threshold = static_cast<size_t>(dovrik_compact_threshold(&turn->config->compact));
  return fill.used * 100 >= fill.room * threshold &&
         fill.used * 100 < (window - std::min(before, window)) * threshold;
}

size_t body_limit() {
  const long long bytes = atoll(getenv("DOVRIK_REQUEST_BODY_LIMIT_BYTES") ?: "");
  return bytes > 0 ? static_cast<size_t>(bytes) : 24 << 20;
}

dovrik_compact_kind_t compact(dovrik_turn_t* turn, dovrik_compact_occasion_t occasion) {
  static constexpr const char* tiers[] = {"",           "prune",       "api-summary",
                                          "short-tail", "placeholder", "essence"};
  const size_t messages = dovrik_context_message_count(turn->context);
  const size_t tokens = dovrik_context_fill(turn->context).used;
  const dovrik_compact_outcome_t outcome = dovrik_compact_check(turn->compactor, occasion);
  char text[200];
  if (outcome.failure != 0 && !dovrik_turn_interrupted(turn)) {
    if (outcome.failure == DOVRIK_ERR_CONTEXT_SUMMARY)
      snprintf(text, sizeof text, "[Compaction: the model's summary was empty or cut off]");
    else
      snprintf(text, sizeof text, "[Compaction: summary API failed (rc=%d)]", outcome.failure);
    dovrik_turn_info(turn, 1, text);
  }
  if (outcome.kind == DOVRIK_COMPACT_NONE) return outcome.kind;
  snprintf(text, sizeof text,
           "[context compacted: %zu→%zu messages, ~%zu→~%zu tokens, tier=%s, path=auto]", messages,
           dovrik_context_message_count(turn->context), tokens,
           dovrik_context_fill(turn->context).used, tiers[outcome.kind]);
  dovrik_turn_info(turn, 0, text);
  if (outcome.kind >= DOVRIK_COMPACT_PLACEHOLDER)
    dovrik_turn_info(turn, 1,
                     "Older messages were dropped without a summary. What is left of them: your "
                     "requests, the open todo items and the names of the changed files.");
  if (outcome.cut_prompt)
    dovrik_turn_info(turn, 1,
                     "The prompt does not fit the model's context window: only its beginning and "
                     "end are sent.");
  if (!turn->session->parent) dovrik_view_footer_compact(turn->session, outcome.kind);
  return outcome.kind;
}

// After the server's refusal. False when there is no point in asking again.
bool shrink(dovrik_turn_t* turn, int* tries) {
  // Images may have been too many bytes rather than too many tokens.
  const dovrik_context_fill_t fill = dovrik_context_fill(turn->context);
  if (!turn->has_media) dovrik_compact_note_refusal(turn->compactor, fill.fixed + fill.used);
  while (*tries < 3 && !has_no_room(turn) && !dovrik_turn_interrupted(turn))
    if (compact(turn, (*tries)++ == 0 ? DOVRIK_COMPACT_REFUSED : DOVRIK_COMPACT_REFUSED_AGAIN))
      return true;
  return false;
}

bool may_mean_attachments(int rc) {
  return rc == DOVRIK_ERR_API_INVALID_REQUEST || rc == DOVRIK_ERR_API_MODALITY ||
         rc == DOVRIK_ERR_API_BODY_TOO_LARGE || rc == DOVRIK_ERR_API_CONTEXT_OVERFLOW;
}

// What the server refuses once it would refuse with every later question. It has taken those before
// its last answer, so they go only when that is not enough, and all stay when they were not the
// reason.
int ask_without_attachments(dovrik_turn_t* turn, int refusal, dovrik_arena_t* arena,
                            dovrik_api_response_t* response) {
  const std::string said = dovrik_api_last_failure();
  const std::string why = "The model's server refused the attachments, so they were left out: " +
                          (said.empty() ? dovrik_agent_strerror(refusal) : said);
  const auto caps = turn->caps;
  const std::string inbox = turn->inbox;
  size_t first = dovrik_context_message_count(turn->context);
  while (first > 0 &&
         dovrik_context_message(turn->context, first - 1)->role != DOVRIK_API_ROLE_ASSISTANT)
    first--;
  int rc = refusal;
  for (const bool all : {false, true}) {
    if (all) {
      turn->caps.supports_vision = turn->caps.supports_pdf = turn->caps.supports_audio_input = 0;
      first = 0;
    }
    turn->omits_new_media = !all;
    turn->inbox = inbox + "\n- " + why;
    rc = dovrik_turn_ask(turn, SIZE_MAX, arena, response);
    if (!turn->has_media || !may_mean_attachments(rc)) break;
  }
  turn->omits_new_media = false;
  // Where the rest is too long by itself it will be shortened, and go without them all the same.
  const bool still_too_long = rc == DOVRIK_ERR_API_CONTEXT_OVERFLOW && refusal != rc &&
                              refusal != DOVRIK_ERR_API_BODY_TOO_LARGE;
  if (rc != 0) {
    turn->caps = caps;
    turn->inbox = inbox;
    if (!still_too_long) return turn->aborted || dovrik_turn_interrupted(turn) ? rc : refusal;
  }
  dovrik_compact_drop_attachments(turn->context, why, first);
  dovrik_turn_info(turn, 1, why.c_str());
  return rc;
}

// Until the server has told the model's window a usual one counts, and who resumes before the
// network is up would lose what fits the real one.
void make_sure_of_window(const dovrik_turn_t* turn) {
  const dovrik_harness_config_t* config = turn->config;
  const bool is_full =
      dovrik_context_fill(turn->context).percent >= dovrik_compact_threshold(&config->compact);
  if (!is_full || config->api->context_tokens > 0) return;
  dovrik_api_prefetch_finish(config->api);
  dovrik_compact_measure(turn->context, config);
}

int make_room(dovrik_turn_t* turn) {
  make_sure_of_window(turn);
  // One refusal must not end all later turns unasked: the server may have a larger window by now.
  if (turn->requests == 0 && has_no_room(turn)) {
    dovrik_context_upkeep(turn->context)->window_bound = 0;
    dovrik_compact_measure(turn->context, turn->config);
  }
  if (has_no_room(turn) || is_crowded_out(turn)) return DOVRIK_ERR_API_CONTEXT_OVERFLOW;
  const dovrik_compact_kind_t kind = compact(turn, DOVRIK_COMPACT_BEFORE_REQUEST);
  if (dovrik_turn_interrupted(turn)) return DOVRIK_ERR_API_INTERRUPTED;
  if (kind < DOVRIK_COMPACT_SUMMARY || turn->config->compact_auto_continue || turn->requests == 0)
    return DOVRIK_TURN_GOES_ON;
  dovrik_turn_info(turn, 0, "Stopped after the compaction, since compact_auto_continue is off.");
  return DOVRIK_TURN_ENDS;
}

int ask(dovrik_turn_t* turn, dovrik_arena_t* arena, dovrik_api_response_t* response) {
  const size_t limit = turn->config->compact.locked ? SIZE_MAX : body_limit();
  int rc = dovrik_turn_ask(turn, limit, arena, response);
  if (rc == DOVRIK_ERR_API_BODY_TOO_LARGE && limit != SIZE_MAX) {
    if (!dovrik_compact_drop_attachments(turn->context)) compact(turn, DOVRIK_COMPACT_REFUSED);
    rc = dovrik_turn_ask(turn, SIZE_MAX, arena, response);
  }
  // Going on without them loses less than a shorter conversation.
  if (turn->has_media && may_mean_attachments(rc))
    rc = ask_without_attachments(turn, rc, arena, response);
  for (int tries = 0; rc == DOVRIK_ERR_API_CONTEXT_OVERFLOW;) {
    // The refusal may have named the real window.
    dovrik_compact_measure(turn->context, turn->config);
    if (!shrink(turn, &tries))
      return dovrik_turn_interrupted(turn) ? DOVRIK_ERR_API_INTERRUPTED : rc;
    rc = dovrik_turn_ask(turn, SIZE_MAX, arena, response);
  }
  return rc;
}

}  // namespace

int dovrik_turn_ask_fitting(dovrik_turn_t* turn, dovrik_arena_t* arena,
                            dovrik_api_response_t* response) {
  dovrik_context_t* context = turn->context;
  dovrik_context_upkeep_t* upkeep = dovrik_context_upkeep(context);
  const dovrik_context_upkeep_t before = *upkeep;
  const size_t prompt = turn->compactor->prompt, bytes = dovrik_context_byte_size(context);
  dovrik_context_hold(context);
  turn->compactor->replaced = 0;
  turn->compactor->summary.clear();
  turn->first_token_ms = -1;
  int rc = make_room(turn);
  if (rc == DOVRIK_TURN_GOES_ON) rc = ask(turn, arena, response) ?: +DOVRIK_TURN_GOES_ON;

  // Whoever answers nothing may have refused for another reason than the length.
  const bool in_vain = rc < 0 && turn->first_token_ms < 0;
  const bool was_cut = upkeep->compactions != before.compactions ||
                       dovrik_context_byte_size(context) < bytes;  // attachments went
  dovrik_context_let_go(context, in_vain && was_cut);
  turn->refused_tokens = upkeep->window_bound;
  if (!in_vain) return rc;
  dovrik_context_reset_compact_fails(context);  // nor has it refused the summaries
  if (was_cut) {
    turn->compactor->prompt = prompt;
    dovrik_checkpoint_keep(turn->compactor);
    upkeep->compactions = before.compactions;
    dovrik_turn_info(turn, 0, "No answer came, so the conversation is as long as before.");
  }
  if (upkeep->window_bound > 0 && upkeep->window_bound != before.window_bound) {
    upkeep->window_bound = before.window_bound;
    memcpy(upkeep->bound_model, before.bound_model, sizeof before.bound_model);
    dovrik_compact_measure(context, turn->config);
  }
  return rc;
}

void dovrik_turn_tidy_up(dovrik_turn_t* turn) {
  if (!turn->config->compact.preemptive || turn->session->parent) return;
  make_sure_of_window(turn);
  compact(turn, DOVRIK_COMPACT_AFTER_ANSWER);
}

std::string dovrik_turn_overflow_text(const dovrik_turn_t* turn) {
  if (is_crowded_out(turn)) {
    const size_t before = dovrik_context_upkeep(turn->context)->answered_fixed;
    return "The conversation no longer fits: system prompt, tool schemas and reply take " +
           std::to_string(dovrik_context_fill(turn->context).fixed) + " tokens, and took " +
           std::to_string(before) +
           " before. Nothing was cut. Start dovrik with the options of then, such as "
           "--tool-schema-mode compact, --minimal or a smaller --max-tokens, or shorten the "
           "conversation with /compact.";
  }
  std::string advice =
      "Smaller: --tool-schema-mode compact --minimal. Smallest: --no-tools --no-system-prompt. Or "
      "choose a model with more room";
  advice += turn->config->max_tokens > 0 ? ", or a smaller --max-tokens." : ".";
  // Then the window isn't known: the server may have a limit per minute.
  const size_t refused = turn->refused_tokens;
  const std::string words = dovrik_api_last_words();
  if (refused > 0 || (!words.empty() && !has_no_room(turn)))
    return "The server refused a request" +
           (refused > 0 ? " of some " + std::to_string(refused) + " tokens" : "") +
           (words.empty() ? " as too large." : ": " + words) + "\n" + advice;
  const std::string origin = turn->config->api->context_tokens > 0 ? " (context_limit)" : "";
  if (!has_no_room(turn))
    return "The conversation no longer fits the model's context window" + origin;
  return "System prompt, tool schemas and reply take " +
         std::to_string(dovrik_context_fill(turn->context).fixed) + " of the model's " +
         std::to_string(dovrik_context_window(turn->context)) + " tokens" + origin +
         " and leave no room. " + advice;
}

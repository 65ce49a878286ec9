/*
 * Decides when a conversation is too full for the model's window and how to make room, from the
 * mildest means to the harshest. The turn loop's way in is dovrik_compact_check, which hands over
 * to a climb_t; the dovrik_context_* functions do single steps on demand and find the compactor
 * through the context. Failed summaries, the checkpoint made ahead and a window learned from a
 * refusal are kept in the context's upkeep, which all of them share. The fill rests on the window
 * and overhead that dovrik_compact_measure sets, so that has to run before a check means anything.
 */
#include "agent/compact/compaction.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <set>
#include <span>
#include <string>
#include <string_view>

#include "agent/compact/checkpoint.h"
#include "agent/compact/compact_front.h"
#include "agent/compact/compact_prune.h"
#include "agent/compact/summary_call.h"
#include "agent/tool_offer.h"
#include "api/api.h"
#include "api/api_capability.h"
#include "api/api_peer.h"
#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "net/netpolicy.h"
#include "net/url.h"
#include "state/context.h"
#include "state/session.h"
#include "term/view.h"
#include "tools/files/read_paths.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

// Zero and negative settings both mean "not set", so 0 cannot be used to switch a limit off.
int or_default(int value, int fallback) {
  return value > 0 ? value : fallback;
}

dovrik_context_upkeep_t* upkeep(const dovrik_compactor_t* c) {
  return dovrik_context_upkeep(c->context);
}

// Asked anew each time, so every condition after a step sees what that step has freed.
dovrik_context_fill_t fill(const dovrik_compactor_t* c) {
  return dovrik_context_fill(c->context);
}

size_t bytes_of(const dovrik_compactor_t* c, size_t tokens) {
  return static_cast<size_t>(static_cast<double>(tokens) * fill(c).bytes_per_token);
}

bool is_too_full(const dovrik_compactor_t* c) {
  return fill(c).percent >= dovrik_compact_threshold(&c->config->compact);
}

int tier_mark(const dovrik_compact_opts_t& options, int tier) {
  return tier == 2   ? or_default(options.tier2_pct, 85)
         : tier == 3 ? or_default(options.tier3_pct, 90)
                     : or_default(options.tier4_pct, 95);
}

// Takes the highest tier whose mark is reached, with the default marks tier 3 at 92 percent. Below
// the mark of tier 2 the answer is 1, even for a conversation that is not too full; callers check
// that themselves.
int tier_reached(const dovrik_compactor_t* c) {
  int tier = 4;
  while (tier > 1 && fill(c).percent < tier_mark(c->config->compact, tier)) tier--;
  return tier;
}

// Counts failures in a row, as a success sets them back to 0. While it is open no summary is asked
// for in the climb or made ahead.
bool breaker_is_open(const dovrik_compactor_t* c) {
  return upkeep(c)->failed_summaries >= or_default(c->config->compact.circuit_breaker, 3);
}

size_t tail_start(const dovrik_compactor_t* c, int tokens, double share = 1) {
  const auto most = static_cast<double>(dovrik_compact_tail_tokens(c, tokens));
  return dovrik_compact_tail_start(c->context, bytes_of(c, static_cast<size_t>(most * share)));
}

// Every compaction voids what the server has computed, so it must make room for a good while. Where
// the threshold is low there is less to free.
size_t worthwhile_gain(const dovrik_compactor_t* c) {
  // With room for 100000 tokens and 80000 used, a quarter of the room, 25000, is the smaller. With
  // 45000 used it is a third of that, 15000.
  return bytes_of(c, std::min(fill(c).room / 4, fill(c).used / 3));
}

// There is hardly room for an answer: then any gain will do.
bool is_urgent(const dovrik_compactor_t* c) {
  return fill(c).percent >= tier_mark(c->config->compact, 4);
}

// Where the longest tail begins beside which a summary pays; 0 when there is none.
size_t summary_end(const dovrik_compactor_t* c, int tokens, double share, bool urgent) {
  // Tries shares in steps of an eighth, from 1 down in eight tries and from 0.25 in two. Eighths
  // are exact in binary, so the last step of 0.125 is not lost to rounding.
  for (constexpr double step = 0.125; share >= step; share -= step)
    if (const size_t end = tail_start(c, tokens, share);
        dovrik_compact_gain(c, end) >= worthwhile_gain(c))
      return end;
  // As a last try only the unanswered part stays. When it is urgent, a single byte of gain is
  // enough here, but not in the tries above.
  const size_t end = dovrik_compact_tail_start(c->context, 0);
  return dovrik_compact_gain(c, end) >= (urgent ? 1 : worthwhile_gain(c)) ? end : 0;
}

int counted(dovrik_context_t* context, int rc) {
  if (rc == 0) dovrik_context_upkeep(context)->compactions++;
  return rc;
}

// Null when the conversation must be left alone.
dovrik_compactor_t* compactor_of(dovrik_context_t* context) {
  dovrik_compactor_t* c = context ? dovrik_context_upkeep(context)->compactor : nullptr;
  return c && !c->config->compact.locked ? c : nullptr;
}

// --- Summaries ---

// Books what a finished call has cost and taught. Its result code.
int settle(dovrik_compactor_t* c, dovrik_summary_call_t* call) {
  // Comes before the result code is looked at, as a failed call may have used tokens too.
  dovrik_context_add_tokens(c->context, &call->usage);
  // A refusal of less than what was answered before is about something else than the window.
  const int answered = dovrik_api_peer_largest(dovrik_api_peer_name(c->config->api));
  // If the server has answered 50000 tokens before, a refusal of 30000 teaches nothing, while one
  // of 120000 may lower the window. A negative figure has to become 0, or the cast would turn it
  // into a huge number.
  if (call->refused_tokens > static_cast<size_t>(std::max(answered, 0)))
    dovrik_compact_note_refusal(c, call->refused_tokens);
  // The call of a checkpoint can be settled more than once, by the check and again by the swap.
  // Clearing these keeps its cost from being added twice.
  call->usage = {};
  call->refused_tokens = 0;
  if (call->rc == 0)
    upkeep(c)->failed_summaries = 0;
  else if (call->rc != DOVRIK_ERR_API_INTERRUPTED)
    upkeep(c)->failed_summaries++;
  return call->rc;
}

// Tells the user what takes so long. Subagents may run on threads, and have no say there.
class summary_sign_t {
 public:
  explicit summary_sign_t(const dovrik_compactor_t* c) : shown_(!c->session->parent) {
    if (shown_) dovrik_view_footer_state(2, "summary");
  }
  ~summary_sign_t() {
    if (shown_) dovrik_view_footer_state(1, nullptr);
  }
  // A copy would put the footer back a second time, and perhaps too early.
  summary_sign_t(const summary_sign_t&) = delete;
  summary_sign_t& operator=(const summary_sign_t&) = delete;

 private:
  bool shown_;
};

int summarize(dovrik_compactor_t* c, size_t end, bool automatic) {
  dovrik_summary_call_t call(c, end);
  {
    // The sign lives only as long as the call, so the footer is back to normal before the messages
    // are replaced.
    const summary_sign_t sign(c);
    call.run(dovrik_interrupt_current());
  }
  // On failure the conversation has not been touched.
  if (const int rc = settle(c, &call)) return rc;
  return dovrik_compact_replace_old(c, end,
                                    {.summary = call.summary.c_str(), .automatic = automatic});
}

// Is there a checkpoint that is ready for use?
bool collect_checkpoint(dovrik_compactor_t* c, bool wait) {
  dovrik_summary_call_t* call = dovrik_checkpoint_result(c->context, wait);
  // A good result stays in the checkpoint, so that this can be asked again before the swap takes
  // it. A failed one is dropped, which lets a new one start. No result without waiting just means
  // not yet, and the checkpoint is kept.
  if (call && settle(c, call) == 0) return true;
  if (call || wait) dovrik_context_drop_checkpoint(c->context);
  return false;
}

bool swap_checkpoint(dovrik_compactor_t* c, bool wait) {
  if (!upkeep(c)->checkpoint) return false;
  if (wait) {
    const summary_sign_t sign(c);
    collect_checkpoint(c, true);
  }
  if (!collect_checkpoint(c, false)) return false;
  // Summary and end are copied first, because they go with the checkpoint. It is dropped even if
  // the replacement then frees nothing.
  const std::string summary = dovrik_checkpoint_result(c->context, false)->summary;
  const size_t end = upkeep(c)->checkpoint_end;
  dovrik_context_drop_checkpoint(c->context);
  return dovrik_compact_replace_old(c, end, {.summary = summary.c_str(), .automatic = true}) == 0;
}

// A server of one's own mostly keeps what it has computed for one conversation only: a summary made
// ahead would cost the next request all of that.
bool may_summarise_ahead(const dovrik_compactor_t* c) {
  const dovrik_compact_opts_t& options = c->config->compact;
  dovrik_url_t url;
  // The user's own choice settles it. Otherwise the address must parse and its host must not sound
  // local; one that can't be read counts against.
  return options.double_buffer && (options.chose_double_buffer ||
                                   (dovrik_url_parse(c->config->api->api_base ?: "", &url) == 0 &&
                                    !dovrik_netpolicy_host_sounds_local(url.host)));
}

void start_checkpoint(dovrik_compactor_t* c) {
  // Only one checkpoint at a time, and by default none below 55 percent. That is under the usual
  // threshold of 75, so the summary has time to get ready while the conversation grows.
  if (upkeep(c)->checkpoint || breaker_is_open(c) ||
      fill(c).percent < or_default(c->config->compact.checkpoint_at, 55) || !may_summarise_ahead(c))
    return;
  // Not urgent yet, so without a worthwhile gain nothing is started.
  if (const size_t end = summary_end(c, 0, 1, false)) dovrik_checkpoint_start(c, end);
}

// --- The tiers ---

// Tier 1, unless it would free fewer than `least` bytes. The bytes that it freed.
size_t thin_out(dovrik_compactor_t* c, int tokens, size_t least) {
  const dovrik_compact_opts_t& options = c->config->compact;
  // Zones go by the age of messages, so `tokens` has no say when they are set.
  if (dovrik_compact_has_zones(&options)) return dovrik_compact_zones(c->context, options, least);
  return dovrik_compact_prune(c->context, tail_start(c, tokens), least);
}

// Files whose reading was moved to the result store are not known whole.
void note_cut_reads(const dovrik_compactor_t* c) {
  std::set<std::string> cut;  // ids of calls
  for (size_t i = dovrik_context_message_count(c->context); i-- > 0;) {
    const dovrik_api_message_t* message = dovrik_context_message(c->context, i);
    // Going backwards, the results come before the message that called for them, so the ids are
    // complete when its calls are looked at.
    if (std::string_view(message->content ?: "").starts_with("[dovrik-tool-result: id="))
      cut.insert(message->tool_call_id ?: "");
    for (const auto& call : std::span(message->tool_calls, message->tool_call_count)) {
      const dovrik_tool_def_t* def = dovrik_tools_find(call.name);
      const dovrik_arena_scope_t arena;
      dovrik_json_t* args = nullptr;
      if (def && def->shows_file && cut.count(call.id) &&
          dovrik_json_parse(call.arguments, arena, &args) == 0)
        dovrik_read_paths_note_cut(c->config->read_paths, dovrik_tools_arg_str(args, "file_path"));
    }
    // Only the newest calls have results that can just have been stored; older ones are not gone
    // through again.
    if (message->role == DOVRIK_API_ROLE_ASSISTANT) return;
  }
}

// One way up through the tiers, until the conversation has room for a good while.
class climb_t {
 public:
  // `refused`: the server has said that it is urgent.
  climb_t(dovrik_compactor_t* c, int tokens, dovrik_compact_outcome_t* outcome,
          bool refused = false)
      : c_(c), tokens_(tokens), outcome_(outcome), refused_(refused) {}

  // What loses least comes first.
  void from(int tier) {
    // What leaps beyond the room, as after a change to a smaller model, may fit with less of every
    // result.
    if ((tier == 1 || tier == 4) && prune(worthwhile_gain(c_)) && !is_too_full(c_)) return;
    // This summary is already paid for or under way, so it comes before a new one is asked for.
    if (swap(true) && !is_too_full(c_)) return;
    // Tiers 3 and 4 skip the summary with the full tail and go straight to the short one.
    if (tier <= 2 && ask_model(DOVRIK_COMPACT_SUMMARY, 1) && !is_too_full(c_)) return;
    if (may_come_later()) return;
    const bool summarised = ask_model(DOVRIK_COMPACT_SHORT_TAIL, 0.25);
    // A summary that leaves it merely too full ends the climb; the harsher steps are for when
    // there is hardly room to answer.
    if (dovrik_is_interrupted() || (summarised && !is_urgent(c_)) || may_come_later()) return;
    // Dropping without a summary is only for when none was made, not a further step after a good
    // one.
    if (!summarised) drop();
    if (is_urgent(c_)) cut_new();
  }

  bool prune(size_t least) {
    // note() is true whatever it is given, so the result says whether anything was freed.
    return thin_out(c_, tokens_, least) > 0 && note(DOVRIK_COMPACT_PRUNED);
  }

  bool swap(bool wait) { return swap_checkpoint(c_, wait) && note(DOVRIK_COMPACT_SUMMARY); }

  // Results that the model has not seen may not be dropped: it would ask for them again for ever.
  void store_new_results(size_t max_tokens) {
    if (!dovrik_compact_store_results(c_->context, bytes_of(c_, max_tokens))) return;
    note(DOVRIK_COMPACT_PRUNED);
    note_cut_reads(c_);
  }

 private:
  bool note(dovrik_compact_kind_t kind) {
    // Several steps may run in one climb; the highest kind is what gets reported.
    outcome_->kind = std::max(outcome_->kind, kind);
    return true;
  }

  bool ask_model(dovrik_compact_kind_t kind, double tail_share) {
    if (breaker_is_open(c_) || dovrik_is_interrupted()) return false;
    // Says where the tail begins before the model is asked, so no call is paid for that could not
    // free enough.
    const size_t end = summary_end(c_, tokens_, tail_share, urgent());
    if (end == 0) return false;
    const int rc = summarize(c_, end, true);
    // Finding nothing to replace is no failure of the server, and must not make may_come_later()
    // stop the climb.
    outcome_->failure = rc == DOVRIK_ERR_CONTEXT_NOTHING ? 0 : rc;
    return rc == 0 && note(kind);
  }

  // The server may only be away: then the request fails too, and nothing must be lost by it.
  bool may_come_later() const {
    // With the default of 3, the first two failures in a row end the climb and leave the old
    // messages for another try. The third opens the breaker, and the same climb goes on to drop().
    // An overflow does not wait, since the same request would fail again.
    return outcome_->failure != 0 && outcome_->failure != DOVRIK_ERR_API_CONTEXT_OVERFLOW &&
           !breaker_is_open(c_);
  }

  bool urgent() const { return refused_ || is_urgent(c_); }

  // Where no summary is to be had.
  void drop() {
    // Shortened results may free enough on their own, and the end is worked out afterwards on what
    // is left.
    if (urgent()) prune(1);
    const size_t end = summary_end(c_, tokens_, 0.25, urgent());
    const bool essence = c_->config->compact.tier4_essence;
    if (end > 0 &&
        dovrik_compact_replace_old(c_, end, {.task_state = essence, .automatic = true}) == 0)
      note(essence ? DOVRIK_COMPACT_ESSENCE : DOVRIK_COMPACT_PLACEHOLDER);
  }

  // Where the bulk is what the model has not seen.
  void cut_new() {
    store_new_results(fill(c_).room / 8);
    // Texts that are not results, the user's prompt among them, are touched only if the
    // conversation still doesn't fit at all.
    if (fill(c_).percent < 100) return;
    const size_t prompt_bytes = dovrik_context_message_bytes(c_->context, c_->prompt);
    if (dovrik_compact_squeeze(c_->context, bytes_of(c_, fill(c_).room / 5)))
      note(DOVRIK_COMPACT_PRUNED);
    // Compares the prompt's size before and after the squeeze, so that the caller learns when the
    // user's own words were shortened.
    outcome_->cut_prompt = dovrik_context_message_bytes(c_->context, c_->prompt) < prompt_bytes;
  }

  dovrik_compactor_t* c_;
  int tokens_;
  dovrik_compact_outcome_t* outcome_;
  bool refused_;
};

void check_fill(dovrik_compactor_t* c, bool may_wait, dovrik_compact_outcome_t* outcome) {
  const dovrik_compact_opts_t& options = c->config->compact;
  collect_checkpoint(c, false);
  // Large new results alone can fill the window, so they are held to half the room before older
  // messages pay for them.
  if (is_too_full(c)) climb_t(c, 0, outcome).store_new_results(fill(c).room / 2);
  // Takes a checkpoint only if it is ready. Here nobody waits, so this is open to checks that may
  // not call the model too.
  if (fill(c).percent >= or_default(options.swap_at, 80)) climb_t(c, 0, outcome).swap(false);
  if (!is_too_full(c)) {
    if (may_wait) start_checkpoint(c);
    return;
  }
  const int tier = tier_reached(c);
  // An unset tier1_pct gives 0 and holds nothing back; a higher one delays tier 1 beyond the
  // threshold.
  if (tier == 1 && fill(c).percent < or_default(options.tier1_pct, 0)) return;
  if (may_wait)
    climb_t(c, 0, outcome).from(tier);
  else
    climb_t(c, 0, outcome).prune(worthwhile_gain(c));
}

int replace_old(dovrik_compactor_t* c, size_t end, const char* summary) {
  // Asked first so that an empty replacement is neither made nor counted.
  if (dovrik_compact_old_bytes(c, end) == 0) return DOVRIK_ERR_CONTEXT_NOTHING;
  return counted(c->context, dovrik_compact_replace_old(c, end, {.summary = summary}));
}

}  // namespace

dovrik_compactor_t::dovrik_compactor_t(dovrik_session_t* its_session,
                                       const dovrik_harness_config_t* its_config)
    : session(its_session), config(its_config), context(its_session->context) {
  // The context is set by the initialisers above, which upkeep() needs. The context must outlive
  // the compactor, whose destructor writes to it again.
  upkeep(this)->compactor = this;
}

dovrik_compactor_t::~dovrik_compactor_t() {
  upkeep(this)->compactor = nullptr;
}

void dovrik_compact_measure(dovrik_context_t* context, const dovrik_harness_config_t* config) {
  dovrik_api_caps_t caps;
  dovrik_harness_model_caps(config->api, &caps);
  dovrik_compact_measure(context, config, &caps, dovrik_tool_offer_measure(config, &caps, context));
}

void dovrik_compact_measure(dovrik_context_t* context, const dovrik_harness_config_t* config,
                            const dovrik_api_caps_t* caps, size_t schema_bytes) {
  const dovrik_api_config_t* api = config->api;
  const dovrik_context_upkeep_t* kept = dovrik_context_upkeep(context);
  // A negative limit is taken as 0, since the cast would make it enormous.
  dovrik_context_set_window(context, static_cast<size_t>(std::max(caps->context_limit, 0)));
  // The bound holds only for the model that refused. The stored name may have been cut to fit its
  // array, so no more than that many characters are compared.
  if (kept->window_bound > 0 &&
      strncmp(kept->bound_model, api->model ?: "", sizeof kept->bound_model - 1) == 0)
    dovrik_context_set_window(context,
                              std::min(dovrik_context_window(context), kept->window_bound));
  if (api->context_bytes_per_token > 0)
    dovrik_context_set_bytes_per_token(context, api->context_bytes_per_token);
  dovrik_context_set_overhead(context, schema_bytes,
                              static_cast<size_t>(std::max(config->max_tokens, 0)));
}

void dovrik_compact_note_refusal(dovrik_compactor_t* c, size_t tokens) {
  // A refusal can only narrow the window: 0 means that no size is known, and a size at or above
  // the window tells nothing new.
  if (tokens == 0 || tokens >= dovrik_context_window(c->context)) return;
  upkeep(c)->window_bound = tokens;
  snprintf(upkeep(c)->bound_model, sizeof upkeep(c)->bound_model, "%s",
           c->config->api->model ?: "");
  dovrik_context_set_window(c->context, tokens);
}

dovrik_compact_outcome_t dovrik_compact_check(dovrik_compactor_t* c,
                                              dovrik_compact_occasion_t occasion) {
  dovrik_compact_outcome_t outcome = {};
  if (c->config->compact.locked) return outcome;
  // Relies on the two refusals being the last occasions in the enum. They are dealt with even when
  // automatic compaction is off, for the request can't go through otherwise; only a lock stops
  // them.
  if (occasion >= DOVRIK_COMPACT_REFUSED) {
    const bool again = occasion == DOVRIK_COMPACT_REFUSED_AGAIN;
    climb_t climb(c, 0, &outcome, true);
    // New results get half the room at the first refusal and an eighth when the shortened request
    // is refused again.
    climb.store_new_results(fill(c).room / (again ? 8 : 2));
    // Otherwise the climb would wait for it and might stop there, instead of going on to a summary
    // with a shorter tail.
    if (again) dovrik_context_drop_checkpoint(c->context);
    climb.from(4);
  } else if (c->config->compact.enabled) {
    check_fill(c, occasion == DOVRIK_COMPACT_BEFORE_REQUEST, &outcome);
  }
  // One check counts as one compaction, however many steps it took.
  if (outcome.kind != DOVRIK_COMPACT_NONE) upkeep(c)->compactions++;
  return outcome;
}

int dovrik_context_collapse(dovrik_context_t* context, const char* summary) {
  dovrik_compactor_t* c = compactor_of(context);
  if (!c) return DOVRIK_ERR_CONTEXT_NOTHING;
  // A tail of 0 bytes keeps just the unanswered part.
  return replace_old(c, dovrik_compact_tail_start(context, 0), summary);
}

int dovrik_context_compact_preserve_tail(dovrik_context_t* context, const char* summary,
                                         int tokens) {
  dovrik_compactor_t* c = compactor_of(context);
  return c ? replace_old(c, tail_start(c, tokens), summary) : DOVRIK_ERR_CONTEXT_NOTHING;
}

int dovrik_context_compact_summarize(dovrik_context_t* context, int tokens) {
  dovrik_compactor_t* c = compactor_of(context);
  // The null test has to come first here, as tail_start reads the compactor.
  const size_t end = c ? tail_start(c, tokens) : 0;
  if (!c || dovrik_compact_old_bytes(c, end) == 0) return DOVRIK_ERR_CONTEXT_NOTHING;
  return counted(context, summarize(c, end, false));
}

int dovrik_context_compact_staircase(dovrik_context_t* context, int tokens) {
  dovrik_compactor_t* c = compactor_of(context);
  if (!c) return DOVRIK_ERR_CONTEXT_NOTHING;
  // A tripped breaker is reported by its own code, so the caller can tell it from a conversation
  // with nothing to replace.
  if (breaker_is_open(c)) return DOVRIK_ERR_CONTEXT_BREAKER;
  if (const int rc = dovrik_context_compact_summarize(context, tokens)) return rc;
  dovrik_compact_outcome_t outcome = {};
  // Starts at tier 3 because the summary with the full tail has just been made. The outcome of the
  // further steps is not passed on: the call has done its main work by then.
  if (is_too_full(c)) climb_t(c, tokens, &outcome).from(3);
  return 0;
}

int dovrik_context_compact_3zone(dovrik_context_t* context, const dovrik_compact_opts_t* options,
                                 int tokens) {
  const dovrik_compactor_t* c = compactor_of(context);
  if (!c) return DOVRIK_ERR_CONTEXT_NOTHING;
  dovrik_compact_opts_t zones = options ? *options : c->config->compact;
  if (!dovrik_compact_has_zones(&zones)) {
    // Without zones the tail serves as the recent one. Of 40 messages with a tail from index 30,
    // the last 10 stay whole, those of age 11 to 20 are in the middle, and the rest are old.
    const size_t recent = dovrik_context_message_count(context) - tail_start(c, tokens);
    zones.recent_zone_turns = static_cast<int>(recent);
    zones.middle_zone_turns = 2 * zones.recent_zone_turns;
  }
  const bool freed = dovrik_compact_zones(context, zones, 1) > 0;
  return counted(context, freed ? 0 : DOVRIK_ERR_CONTEXT_NOTHING);
}

bool dovrik_compact_has_zones(const dovrik_compact_opts_t* options) {
  return options->recent_zone_turns > 0 || options->middle_zone_turns > 0;
}

size_t dovrik_compact_tail_tokens(const dovrik_compactor_t* c, int tokens) {
  const dovrik_context_fill_t now = fill(c);
  const int wanted = or_default(tokens, or_default(c->config->compact.keep_tokens, 40000));
  // A long prompt stays too, and the two must leave the summary and further work their room.
  const auto prompt =
      static_cast<size_t>(static_cast<double>(dovrik_context_message_bytes(c->context, c->prompt)) /
                          now.bytes_per_token);
  // With room for 60000 tokens, 48000 used and a prompt of 15000 the four limits are 40000, 20000,
  // 24000 and 15000, so the last one decides. The prompt counts for no more than a fifth of the
  // room, which leaves at least a quarter and keeps the subtraction from wrapping.
  return std::min({static_cast<size_t>(wanted), now.room / 3, now.used / 2,
                   now.room * 9 / 20 - std::min(prompt, now.room / 5)});
}

int dovrik_compact_threshold(const dovrik_compact_opts_t* options) {
  return or_default(options->threshold, 75);
}

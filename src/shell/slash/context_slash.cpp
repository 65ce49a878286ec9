// /context and /verbose: how large the conversation is, what it has cost, and how much is shown.
#include <algorithm>
#include <cinttypes>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "agent/compact/compaction.h"
#include "platform/shim.h"
#include "shell/footer_text.h"
#include "shell/repl_callbacks.h"
#include "shell/repl_state.h"
#include "shell/repl_turn.h"
#include "shell/slash.h"
#include "shell/usage_report.h"
#include "state/context.h"
#include "state/session.h"
#include "term/output.h"
#include "term/text_layout.h"

namespace {

// --- Tokens, cost and speed ---

struct totals_t {
  // Totals for the session. The reports treat reasoning as a part of out, and cached as a part of
  // in.
  int64_t in, out, reasoning, cached;
};

// A whole of zero or less gives 0, so there is no division by zero. The division drops the
// fraction towards zero, also for a negative part: -50 of 400 gives -12.
int64_t percent(int64_t part, int64_t whole) {
  return whole > 0 ? part * 100 / whole : 0;
}

// The divisor is the number of bytes counted as one token. A 4 is called the default only while
// the context is not calibrated; a calibration that ends at 4 is shown as calibrated.
void print_estimate(const dovrik_context_t* context) {
  const int divisor = dovrik_context_bytes_per_token(context);
  const size_t estimate = dovrik_context_token_estimate(context);
  dovrik_out_printf(stdout, "Calibration:     %d bytes/token (%s)\n", divisor,
                    divisor == 4 && !dovrik_context_calibrated(context) ? "default heuristic"
                                                                        : "session-calibrated");
  dovrik_out_printf(stdout, "Messages:        %zu\n", dovrik_context_message_count(context));
  dovrik_out_printf(stdout, "Rounds:          %d (api calls with usage report)\n",
                    dovrik_context_round_count(context));
  const char* unit = estimate < 1024 ? "tokens" : estimate < 1048576 ? "Ki" : "Mi";
  dovrik_out_printf(stdout, "Token estimate:  %zu (%s, %d-byte heuristic)\n", estimate, unit,
                    divisor);
  // Stays out of the report until it is above 0, so there is no comparison before a count is
  // known.
  const int64_t actual = dovrik_context_last_prompt_tokens(context);
  // The estimate is unsigned and may be the smaller one, so it is made signed before the
  // subtraction. An estimate of 900 against 1000 gives -100 and -10%.
  const int64_t off = static_cast<int64_t>(estimate) - actual;
  if (actual > 0)
    dovrik_out_printf(
        stdout, "vs API actual:   %" PRId64 " (last prompt_tokens) %+" PRId64 " (%+" PRId64 "%%)\n",
        actual, off, percent(off, actual));
}

// Lines without a figure are left out instead of showing zeros. The cost is optional too: it
// appears when dovrik_usage_cost returns a value for the model.
void print_tokens(const totals_t& t, const char* model) {
  dovrik_out_printf(stdout, "Tokens in:       %" PRId64 "\nTokens out:      %" PRId64 "\n", t.in,
                    t.out);
  if (t.reasoning > 0)
    dovrik_out_printf(stdout, "  of which reasoning: %" PRId64 " (%" PRId64 "%% of out)\n",
                      t.reasoning, percent(t.reasoning, t.out));
  if (t.cached > 0 && t.in > 0)
    dovrik_out_printf(stdout, "Cache hits:      %" PRId64 " / %" PRId64 " in (%" PRId64 "%%)\n",
                      t.cached, t.in, percent(t.cached, t.in));
  if (const auto dollars = dovrik_usage_cost(model, t.in, t.out, t.cached))
    dovrik_out_printf(stdout, "Cost (this sess):$%.4f (model %s, env-priced)\n", *dollars,
                      dovrik_text_line(stdout, model, false).c_str());
}

// False when there is nothing to tell.
bool print_speed(const dovrik_context_t* context) {
  dovrik_context_call_stats_t stats;
  // Returning false here is what lets print_performance fall back on its plain average.
  if (dovrik_context_compaction_stats(context, &stats) != 0 || stats.calls == 0) return false;
  // The percentiles p50, p90 and p99 are in slots 0, 1 and 3 of the array; slot 2 is not shown.
  // The conversion to int cuts fractions, so 12.9 ms prints as 12.
  const auto times = [](const char* label, const double* ms) {
    dovrik_out_printf(stdout, "  %-10s p50=%dms  p90=%dms  p99=%dms\n", label, int(ms[0]),
                      int(ms[1]), int(ms[3]));
  };
  dovrik_out_printf(stdout, "LLM Speed  (%d calls, streaming=%d, errors=%d):\n", stats.calls,
                    stats.streamed, stats.errors);
  // A median of 0 leaves the line out, here and for the next one. The TPS and E2E lines appear
  // whenever there was a call.
  if (stats.first_token_ms[0] > 0) times("TTFT:", stats.first_token_ms);
  if (stats.inter_token_ms[0] > 0) times("ITL:", stats.inter_token_ms);
  const double* speed = stats.tokens_per_second;
  dovrik_out_printf(stdout, "  TPS:       p50=%.1f  p90=%.1f  p99=%.1f\n", speed[0], speed[1],
                    speed[3]);
  times("E2E:", stats.total_ms);
  return true;
}

// The start time must come from the same monotonic clock as now, or the difference means nothing.
void print_performance(const totals_t& t, const timespec& started, bool has_speed) {
  timespec now;
  dovrik_platform_monotonic_now(&now);
  // The nanosecond part may be negative, and the sum evens it out: from 10.9 s to 12.1 s it is 2 -
  // 0.8 = 1.2.
  const double elapsed =
      double(now.tv_sec - started.tv_sec) + double(now.tv_nsec - started.tv_nsec) / 1e9;
  const int seconds = static_cast<int>(elapsed);
  dovrik_out_puts(stdout, "Performance:\n  Elapsed:       ");
  // Hours appear only from 3600 seconds on, minutes and seconds in every case. For 3725 this
  // prints "1h 2m 5s": 3725 / 60 is 62, and 62 % 60 is 2.
  if (seconds >= 3600) dovrik_out_printf(stdout, "%dh ", seconds / 3600);
  dovrik_out_printf(stdout, "%dm %ds\n", seconds / 60 % 60, seconds % 60);
  // Used when print_speed had nothing to show. It divides by all the time since the start, so
  // pauses between prompts lower it.
  if (!has_speed && t.out > 0 && elapsed > 0)
    dovrik_out_printf(stdout, "  Avg tok/s:     %.1f (%" PRId64 " out / %.1fs)\n",
                      double(t.out) / elapsed, t.out, elapsed);
  if (t.cached > 0 && t.in > 0)
    dovrik_out_printf(stdout, "  Cache hit:     %" PRId64 "%% (%" PRId64 "/%" PRId64 ")\n",
                      percent(t.cached, t.in), t.cached, t.in);
  if (t.reasoning > 0 && t.out > 0)
    dovrik_out_printf(stdout, "  Reasoning:     %" PRId64 "%% of out (%" PRId64 "/%" PRId64 ")\n",
                      percent(t.reasoning, t.out), t.reasoning, t.out);
}

// --- What fills the room ---

void print_gauge(const dovrik_context_t* context, const dovrik_compact_opts_t& options) {
  constexpr int cells = 24;
  const dovrik_context_fill_t fill = dovrik_context_fill(context);
  // Capped so that an overfull context shows as 100%; the sizes printed behind it are not capped.
  const int shown = std::min(fill.percent, 100);
  std::string bar;
  // The number of filled cells is rounded down: 50% fills 12 of 24, 4% fills none (96 / 100), and
  // 99% fills 23, so the last cell is kept for 100%.
  for (int i = 0; i < cells; i++) bar += i < shown * cells / 100 ? "█" : "░";
  // Below 80% the bar has no colour of its own. Colour 6 covers 80 to 89, colour 3 covers 90 to
  // 94, and colour 1 starts at 95.
  if (shown > 79) dovrik_style_put_fg(stdout, shown > 94 ? 1 : shown > 89 ? 3 : 6);
  dovrik_out_printf(stdout, "Budget gauge:    [%s]", bar.c_str());
  dovrik_style_put_reset(stdout);
  const std::string trigger =
      options.enabled ? "compact at " + std::to_string(dovrik_compact_threshold(&options)) + "%"
                      : "auto-compact off";
  dovrik_out_printf(stdout, " %d%% (%s / %s, %s)\n", shown,
                    dovrik_footer_format_size(fill.used).c_str(),
                    dovrik_footer_format_size(fill.room).c_str(), trigger.c_str());
}

// Bytes by role and by tool.
struct breakdown_t {
  // The first 16 different tool names get rows of their own. A new name after that goes into
  // other_tools, while names that already have a row keep adding to it.
  static constexpr size_t tools_max = 16;
  // Indexed by the role value, in the same order as DOVRIK_API_ROLES, from which print_breakdown
  // takes the labels.
  size_t roles[4] = {};
  std::vector<std::pair<std::string, size_t>> tools;
  size_t other_tools = 0;

  // A tool result carries only the id of its call, so the name is looked up among the calls of the
  // assistant message before it. With no such message, no matching id or an empty name, the bytes
  // count under "(unknown)".
  void add_result(const dovrik_api_message_t* asker, const char* id, size_t bytes) {
    std::string name = "(unknown)";
    if (asker)
      for (const auto& call : std::span(asker->tool_calls, asker->tool_call_count))
        if (strcmp(call.id, id) == 0 && *call.name) name = call.name;
    const auto row = std::find_if(tools.begin(), tools.end(),
                                  [&name](const auto& tool) { return tool.first == name; });
    if (row != tools.end())
      row->second += bytes;
    else if (tools.size() < tools_max)
      tools.emplace_back(name, bytes);
    else
      other_tools += bytes;
  }
};

// Walks the messages once, adding each to its role and the tool results to their tool as well. A
// tool result is therefore in both lists, and the two must not be added together.
breakdown_t break_down(const dovrik_context_t* context) {
  breakdown_t sums;
  // The system prompt is counted apart from the loop, which covers the messages only.
  sums.roles[DOVRIK_API_ROLE_SYSTEM] = strlen(dovrik_context_system(context) ?: "");
  const dovrik_api_message_t* asker = nullptr;
  // The null that comes back past the last message ends the loop, so no count is needed.
  for (size_t i = 0; const auto* message = dovrik_context_message(context, i); i++) {
    const size_t bytes = dovrik_context_message_bytes(context, i);
    // Developer messages are counted in slot 0, because the array has four slots and none for
    // them.
    sums.roles[message->role == DOVRIK_API_ROLE_DEVELOPER ? 0 : message->role] += bytes;
    // Remembers the latest assistant message, so that the results following it can find the calls
    // they answer.
    if (message->role == DOVRIK_API_ROLE_ASSISTANT) asker = message;
    if (message->role == DOVRIK_API_ROLE_TOOL)
      sums.add_result(asker, message->tool_call_id ?: "", bytes);
  }
  // Largest first; tools of equal size keep the order in which they first appeared. The sum in
  // other_tools takes no part and is printed last.
  std::stable_sort(sums.tools.begin(), sums.tools.end(),
                   [](const auto& a, const auto& b) { return a.second > b.second; });
  return sums;
}

void print_breakdown(const dovrik_context_t* context) {
  const breakdown_t sums = break_down(context);
  // The divisor becomes size_t so that the division is unsigned throughout. It drops the
  // remainder: 10 bytes at 4 per token count as 2.
  const auto tokens = [divisor = size_t(dovrik_context_bytes_per_token(context))](size_t bytes) {
    return dovrik_footer_format_size(bytes / divisor);
  };
  dovrik_out_puts(stdout, "By role (estimate tokens):\n");
  for (size_t i = 0; i < std::size(sums.roles); i++)
    if (sums.roles[i] > 0)
      dovrik_out_printf(stdout, "  %-10s %6s\n", DOVRIK_API_ROLES[i],
                        tokens(sums.roles[i]).c_str());
  if (!sums.tools.empty()) dovrik_out_puts(stdout, "By tool (estimate tokens):\n");
  for (const auto& [name, bytes] : sums.tools)
    dovrik_out_printf(stdout, "  %-16s %6s\n", dovrik_text_line(stdout, name, false).c_str(),
                      tokens(bytes).c_str());
  if (sums.other_tools > 0)
    dovrik_out_printf(stdout, "  %-16s %6s (truncated)\n", "(other)",
                      tokens(sums.other_tools).c_str());
}

int dovrik_slash_cmd_context(const char*, void*) {
  const dovrik_repl_state_t* state = dovrik_repl_current;
  dovrik_context_t* context = state->session->context;
  const dovrik_harness_config_t config = dovrik_repl_turn_config();
  // Must precede the reports, since the gauge reads the fill of this context.
  dovrik_compact_measure(context, &config);
  const totals_t totals = {
      dovrik_context_total_tokens_in(context), dovrik_context_total_tokens_out(context),
      dovrik_context_total_tokens_reasoning(context), dovrik_context_total_tokens_cached(context)};
  print_estimate(context);
  print_tokens(totals, state->api.model ?: "");
  // print_speed is called as an argument, so its block is printed before the "Performance:"
  // heading, and its result tells whether the average is still needed.
  print_performance(totals, state->started, print_speed(context));
  print_gauge(context, config.compact);
  print_breakdown(context);
  return 0;
}

int dovrik_slash_cmd_verbose(const char* args, void*) {
  const dovrik_repl_state_t* state = dovrik_repl_current;
  const std::string_view word = args;
  // Tested before the levels because it prints and leaves the level alone.
  if (word == "status") {
    dovrik_repl_print_status();
    return 0;
  }
  // Without a word the level moves on by one and wraps: 0 to 1, 1 to 2, 2 to 0. A word that is not
  // known gives -1, which leads to the usage text and leaves the level as it was.
  const int level = word.empty()                   ? (state->turn_config.verbosity + 1) % 3
                    : word == "off" || word == "0" ? 0
                    : word == "info" || word == "on" || word == "1" ? 1
                    : word == "debug" || word == "2"                ? 2
                                                                    : -1;
  if (level < 0) {
    dovrik_out_puts(stdout, "Usage: /verbose [off|info|debug|status]\n");
    return 0;
  }
  dovrik_repl_set_verbosity(level);
  // The name is asked of the session after the change, so it doesn't simply repeat the word typed.
  dovrik_out_printf(stdout, "verbose: %s\n", dovrik_session_log_level_name(state->session));
  return 0;
}

}  // namespace

DOVRIK_SLASH(context) = {.name = "context",
                         .description = "Show token diagnostics for the current session",
                         .help = R"(Show token diagnostics for the current session.

  /context              Tokens, cost, speed, and what fills the window

The gauge measures the messages against their room: the model's window
less system prompt, tool schemas and --max-tokens.)",
                         .handler = dovrik_slash_cmd_context};

DOVRIK_SLASH(verbose) = {.name = "verbose",
                         .synopsis = "[off|info|debug|status]",
                         .description = "Show/set verbose level; status prints context diagnostics",
                         .help = R"(Set or show the runtime log level.

  /verbose              Go to the next level: off, info, debug
  /verbose <level>      Set it: off, info or debug
  /verbose status       Show model, permissions, tools and tokens)",
                         .handler = dovrik_slash_cmd_verbose};

/*
 * Turns the footer's state into styled text and writes nothing to the screen itself. For the
 * footer, segments lists the pieces in order, each with its colour, and dovrik_footer_build_lines
 * packs them into as many lines as it is allowed; dovrik_footer_rule_text makes the rule above
 * them. Two more functions give summaries that say more on a wider terminal. Lines and summaries
 * share the small text helpers, so the model, for one, reads the same in all of them.
 */
#include "shell/footer_text.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "base/runtime.h"
#include "config/config.h"
#include "platform/shim.h"
#include "shell/footer.h"
#include "state/context.h"
#include "term/output.h"
#include "term/text_layout.h"

namespace {

// PLAIN lies outside the colours, and dovrik_footer_build_lines then sets no foreground at all.
enum { PLAIN = -1, RED = 1, GREEN, YELLOW, BLUE, MAGENTA, CYAN, WHITE };

// An entry of a constant table, whose text is a literal; segment_t owns its text, since that is
// put together at run time.
struct look_t {
  const char* text;
  int color;
  bool bold = false;
};

struct segment_t {
  std::string text;
  int color = PLAIN;
  bool bold = false;
};

// An index outside the table gets entry 0, so that entry must do as a fallback: a compaction of
// kind 9 reads "unknown". The result refers into the table, which therefore has to be static.
template <size_t N>
const look_t& look_of(const look_t (&table)[N], int index) {
  return table[index >= 0 && index < static_cast<int>(N) ? index : 0];
}

// Indexed by the DOVRIK_FOOTER_ states, from READY as 0 to AWAITING as 6: a new state needs its
// entry at the same place.
constexpr look_t states[] = {
    {"ready", GREEN, true}, {"preparing", YELLOW}, {"sending", YELLOW},        {"waiting", YELLOW},
    {"responding", YELLOW}, {"tool", CYAN},        {"awaiting", MAGENTA, true}};

// Only the detail is limited here. "tool:" with a detail of 24 columns makes 29, which
// state_segment cuts to 24 again, while the status text keeps them all.
std::string state_label(const dovrik_footer_state_t& f) {
  const std::string label = look_of(states, f.state).text;
  return *f.state_detail ? label + ":" + dovrik_text_fit(stdout, f.state_detail, false, 24) : label;
}

segment_t state_segment(const dovrik_footer_state_t& f) {
  const look_t& look = look_of(states, f.state);
  // Ready doesn't blink. When the dot is off, two blanks take its place, so that the text behind
  // it doesn't jump.
  const bool dot = f.state == DOVRIK_FOOTER_READY || f.blink_phase;
  return {(dot ? "● " : "  ") + dovrik_text_fit(stdout, state_label(f), false, 24), look.color,
          look.bold};
}

segment_t permission_segment(const dovrik_footer_state_t& f) {
  // Only colour and weight are used, by permission mode; the name comes from
  // dovrik_permission_mode_name.
  static constexpr look_t modes[] = {
      {"", PLAIN}, {"", YELLOW}, {"", RED}, {"", RED, true}, {"", BLUE}};
  const int mode = f.config ? f.config->permission_mode : 0;
  return {std::string("perm ") + dovrik_permission_mode_name(mode) + (f.auto_approve ? "!" : ""),
          look_of(modes, mode).color, look_of(modes, mode).bold};
}

std::string context_text(const dovrik_context_t* context) {
  const dovrik_context_fill_t fill = dovrik_context_fill(context);
  return dovrik_footer_format_ctx(std::min(fill.percent, 100), fill.used, fill.room,
                                  dovrik_context_compaction_count(context));
}

// Empty while nothing came from a cache.
std::string cache_text(const dovrik_context_t* context) {
  // The share is rounded down: 2 cached tokens of 3 give 66%, and 1 of 300 gives "cache 0%".
  // Testing the input for zero also keeps the division valid.
  const int64_t in = dovrik_context_total_tokens_in(context);
  const int64_t cached = dovrik_context_total_tokens_cached(context);
  return in > 0 && cached > 0 ? "cache " + std::to_string(cached * 100 / in) + "%" : "";
}

std::string model_text(const dovrik_config_t* config) {
  const std::string model = config && *config->model ? config->model : "(default)";
  return config && *config->provider ? std::string(config->provider) + " | " + model : model;
}

void add_indicators(const dovrik_footer_state_t& f, std::vector<segment_t>* out) {
  static constexpr look_t compactions[] = {{"unknown", WHITE}, {"prune", GREEN},
                                           {"llm", BLUE},      {"short-llm", CYAN},
                                           {"force", YELLOW},  {"essence", MAGENTA}};
  // Indexed by DOVRIK_FOOTER_API_ values, which start at 1. Entry 0, for no status yet, and entry
  // 1, for OK, are empty and so add no segment.
  static constexpr look_t troubles[] = {{"", PLAIN},         {"", PLAIN},
                                        {"✗ api:auth", RED}, {"⚠ api:429", YELLOW},
                                        {"✗ api:5xx", RED},  {"✗ api:net", RED}};
  if (f.review_mode == 1) out->push_back({"REVIEW", MAGENTA, true});
  if (f.review_mode == 2) out->push_back({"REVIEW ONCE", YELLOW, true});
  // The depth shows from 2 on: 3 subagents at depth 2 give "subagent d2 3", at depth 1 "subagent
  // 3".
  if (f.subagent_count > 0) {
    const std::string depth =
        f.subagent_depth < 2 ? "" : "d" + std::to_string(f.subagent_depth) + " ";
    out->push_back({"subagent " + depth + std::to_string(f.subagent_count), BLUE, true});
  }
  // Nothing clears a compaction; it vanishes from the first lines built after its time is up.
  if (dovrik_platform_monotonic_ms() < f.compaction_until_ms) {
    const look_t& look = look_of(compactions, f.compaction_kind);
    out->push_back({std::string("compacted ") + look.text, look.color, true});
  }
  // The footer builds its lines while it holds the lock for indicators, so these callbacks must
  // not set subagents or note a compaction: that would wait for the same lock.
  if (f.web.is_running && f.web.is_running(f.web.mirror)) {
    const std::string port = "🌐 :" + std::to_string(f.web.port(f.web.mirror));
    const unsigned viewers = f.web.viewers ? f.web.viewers(f.web.mirror) : 0;
    out->push_back(viewers ? segment_t{port + " ·" + std::to_string(viewers), CYAN, true}
                           : segment_t{port});
  }
  if (const look_t& look = look_of(troubles, f.api_status); *look.text)
    out->push_back({look.text, look.color, true});
}

// The order is also a ranking: when the lines are full, what comes late is the first to find no
// room. The state leads, so it is always shown.
std::vector<segment_t> segments(const dovrik_footer_state_t& f) {
  std::vector<segment_t> all = {state_segment(f)};
  if (const int level = dovrik_runtime_verbose(); level > 0)
    all.push_back({std::string("v:") + dovrik_runtime_verbose_name(level)});
  if (f.network_off) all.push_back({"net off", RED});
  if (*f.session_id) all.push_back({std::string("sid ") + f.session_id});
  all.push_back(permission_segment(f));
  all.push_back({context_text(f.context)});
  if (const std::string cache = cache_text(f.context); !cache.empty()) all.push_back({cache});
  if (f.output_limit > 0) all.push_back({"out " + std::to_string(f.output_limit)});
  all.push_back({model_text(f.config)});
  if (*f.cwd) all.push_back({f.cwd});
  add_indicators(f, &all);
  return all;
}

// Normal intensity ends bold but dim as well, so dim has to come last.
std::string base_style() {
  return std::string(dovrik_style_normal_intensity()) + dovrik_style_default_fg() +
         dovrik_style_dim();
}

// The width is 0 until the footer has been laid out for the first time; the summaries then assume
// 80 columns.
int summary_width(const dovrik_footer_state_t& f) {
  return f.cols < 1 ? 80 : f.cols;
}

}  // namespace

// Fills each line before it opens the next. The first line returned is the one the footer puts on
// the bottom row. There is always at least one, even for a max_lines of 0.
std::vector<std::string> dovrik_footer_build_lines(const dovrik_footer_state_t& footer,
                                                   size_t max_lines) {
  const int width = std::max(1, footer.cols);
  const std::string separator = dovrik_out_glyphs(stdout, " · ");
  const std::string base = base_style();
  std::vector<std::string> lines;
  int used = 0;
  for (const segment_t& segment : segments(footer)) {
    const std::string text = dovrik_text_fit(stdout, segment.text, false, width);
    const int columns = dovrik_text_columns(text), gap = dovrik_text_columns(separator);
    // With 40 columns, 30 of them used and a separator of 3, a segment of 7 still fits; one of 8
    // needs a new line.
    if (!lines.empty() && used + gap + columns <= width) {
      lines.back() += separator;
      used += gap + columns;
    } else if (lines.size() < std::max<size_t>(1, max_lines)) {
      lines.push_back(dovrik_style_dim());
      used = columns;
    } else {
      // Not the end of the loop: a shorter segment further on may still fit into the last line.
      continue;
    }
    std::string& line = lines.back();
    // Lifts the dim of the base style for the segment's own text. The base comes back behind it,
    // so separators stay dim.
    line += dovrik_style_normal_intensity();
    if (segment.color != PLAIN) line += dovrik_style_fg(segment.color);
    if (segment.bold) line += dovrik_style_bold();
    line += text + base;
  }
  return lines;
}

std::string dovrik_footer_status_text(const dovrik_footer_state_t& footer) {
  const int width = summary_width(footer);
  // Here an unknown state shows as "?", where look_of would pass it off as ready.
  const bool is_known = footer.state >= 0 && footer.state < static_cast<int>(std::size(states));
  std::string text = "state " + (is_known ? state_label(footer) : "?");
  // State, context and model are in the text at any width; permission joins at 40 columns, review
  // at 52 and the web mirror at 64. A mirror on port 8080 with 2 viewers reads "web:8080/2".
  if (width >= 40) text += " · " + permission_segment(footer).text;
  if (width >= 52)
    text += std::string(" · review ") + (footer.review_mode == 1   ? "review:on"
                                         : footer.review_mode == 2 ? "review:once"
                                                                   : "off");
  if (width >= 64) {
    const dovrik_footer_web_t& web = footer.web;
    const bool runs = web.is_running && web.is_running(web.mirror);
    text += " · web web:" + (runs ? std::to_string(web.port(web.mirror)) + "/" +
                                        std::to_string(web.viewers ? web.viewers(web.mirror) : 0)
                                  : "off");
  }
  const int percent = std::min(dovrik_context_fill(footer.context).percent, 100);
  text += " · ctx " + std::to_string(percent) + "%";
  if (const std::string cache = cache_text(footer.context); !cache.empty()) text += " · " + cache;
  text += " · " + model_text(footer.config);
  return dovrik_style_dim() + dovrik_text_line(stdout, text, false) + base_style();
}

// Below 56 columns only the context is told; from 56 the model joins it, in up to 34 columns, and
// from 72 the directory, in up to 36.
std::string dovrik_footer_context_text(const dovrik_footer_state_t& footer) {
  const int width = summary_width(footer);
  const bool reasons = dovrik_context_total_tokens_reasoning(footer.context) > 0;
  const bool caches = !cache_text(footer.context).empty();
  std::string text = dovrik_style_dim() + context_text(footer.context);
  if (width < 56) return text + base_style() + (caches && !reasons ? dovrik_style_reset() : "");
  if (caches || reasons) text += base_style();
  const std::string separator = dovrik_out_glyphs(stdout, " · ");
  text += separator + "model " + dovrik_text_fit(stdout, model_text(footer.config), false, 34);
  if (width >= 72) text += separator + "cwd " + dovrik_text_fit(stdout, footer.cwd, false, 36);
  return text + dovrik_style_reset();
}

std::string dovrik_footer_rule_text(const dovrik_footer_state_t& footer) {
  const int rounds = dovrik_context_round_count(footer.context);
  const std::string dash = dovrik_out_glyphs(stdout, "─");
  std::string rule = rounds > 0 ? dash + "[ r" + std::to_string(rounds) + " ]" : "";
  const int step = dovrik_text_columns(dash);
  // Dashes are added only while a whole one fits. In 40 columns, "─[ r3 ]" takes 7 and 33 dashes
  // follow.
  for (int used = dovrik_text_columns(rule); used + step <= footer.cols; used += step) rule += dash;
  return rule;
}

// Ki are rounded to whole numbers, Mi to one decimal: 200000 gives "195Ki" and 1048576 "1.0Mi".
// Just below that, 1048575 is rounded up to "1024Ki".
std::string dovrik_footer_format_size(size_t count) {
  if (count < 1024) return std::to_string(count);
  char text[32];
  const double kibi = static_cast<double>(count) / 1024;
  if (kibi < 1024)
    snprintf(text, sizeof text, "%.0fKi", kibi);
  else
    snprintf(text, sizeof text, "%.1fMi", kibi / 1024);
  return text;
}

// For 12, 24576, 204800 and 2 this gives "ctx 12% | 24Ki/200Ki | cpt 2"; without compactions the
// last part is left out.
std::string dovrik_footer_format_ctx(int percent, size_t tokens, size_t window,
                                     unsigned compactions) {
  return "ctx " + std::to_string(percent) + "% | " + dovrik_footer_format_size(tokens) + "/" +
         dovrik_footer_format_size(window) +
         (compactions ? " | cpt " + std::to_string(compactions) : "");
}

std::string dovrik_footer_tilde_path(std::string_view path) {
  const std::string_view home = getenv("HOME") ?: "";
  // The home directory must end where a path component does: with /home/me as home, /home/me/src
  // becomes ~/src, but /home/me2 stays as it is. An unset or empty HOME changes nothing.
  const bool below = !home.empty() && path.starts_with(home) &&
                     (path.size() == home.size() || path[home.size()] == '/');
  return below ? "~" + std::string(path.substr(home.size())) : std::string(path);
}

std::string dovrik_footer_cwd() {
  char path[4096];
  // getcwd fails when the directory has been removed or its path doesn't fit the buffer.
  return getcwd(path, sizeof path) ? dovrik_footer_tilde_path(path) : "?";
}

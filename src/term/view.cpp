/*
 * Passes what happens in a session on to one of two places: a live region on the terminal with an
 * optional footer, or, in capture mode, a text record with one tagged entry per event. A single
 * global view holds the options, the record and at most one open box. dovrik_view_init has to come
 * first, as boxes can't be opened without a view. Lines pushed into a box are held back until it
 * is finished or cancelled; then an excerpt is drawn and the box is deleted.
 */
#include "term/view.h"

#include <algorithm>
#include <cassert>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <new>
#include <string>
#include <string_view>
#include <vector>

#include "term/live_region.h"

struct dovrik_view_capture_t {
  std::string text;
};

struct dovrik_view_box_t {
  size_t pushed = 0;
  std::vector<std::string> lines;  // the first and the last ones
};

struct dovrik_view_t {
  dovrik_view_options_t options;
  dovrik_view_capture_t capture;
  dovrik_view_box_t* box;
};

namespace {

constexpr size_t max_line = 4000;

// How much of a long box is shown: all up to `whole` lines, else its two ends.
struct excerpt_t {
  // `whole` is one more than `head` and `tail` together, so a cut never hides just one line: 10
  // lines under the short excerpt show 5 and 3 and hide 2.
  size_t whole, head, tail;
};
constexpr excerpt_t short_excerpt = {9, 5, 3}, long_excerpt = {21, 12, 8};

dovrik_view_t* g_view;

bool captures() {
  return g_view && g_view->options.mode == DOVRIK_VIEW_CAPTURE;
}

// Null in capture mode even when the options name a region, so an event is either recorded or
// drawn.
dovrik_lr_t* region() {
  return g_view && !captures() ? g_view->options.lr : nullptr;
}

const dovrik_view_footer_t* footer() {
  return g_view && !captures() ? g_view->options.footer : nullptr;
}

// Needed wherever text goes into a %s, for which a null pointer is undefined.
const char* text_or_empty(const char* text) {
  return text ? text : "";
}

// Does nothing outside capture mode, so callers needn't ask first. An entry is cut at 1023 bytes,
// and one that can't be formatted is left out.
__attribute__((format(printf, 1, 2))) void capture(const char* format, ...) {
  if (!captures()) return;
  char line[1024];
  va_list args;
  va_start(args, format);
  const int length = vsnprintf(line, sizeof line, format, args);
  va_end(args);
  if (length > 0) g_view->capture.text.append(line) += '\n';
}

// A length of 0 means that the bytes end with a null character. Either way at most max_line bytes
// are taken, and null gives an empty line, which still counts as pushed.
std::string_view pushed_line(const char* bytes, size_t length) {
  if (!bytes) return {};
  return {bytes, length ? std::min(length, max_line) : strnlen(bytes, max_line)};
}

void put_line(std::string_view line, int stream) {
  dovrik_lr_box_line(region(), line.data(), line.size(), stream);
}

void put_lines(const dovrik_view_box_t* box) {
  const excerpt_t& excerpt = g_view->options.verbosity < 2 ? short_excerpt : long_excerpt;
  const bool whole = box->pushed <= excerpt.whole;
  // Holds because dovrik_view_box_push drops one line for each it adds once the store is full.
  assert(box->lines.size() == std::min(box->pushed, long_excerpt.whole));
  for (size_t i = 0; i < box->lines.size(); i++) {
    if (whole || i < excerpt.head || i + excerpt.tail >= box->lines.size())
      put_line(box->lines[i], 0);
    // The note about hidden lines takes the place of the first line behind the head. After 30
    // lines the long excerpt shows 1 to 12 and 23 to 30 and reports 10 more; the short one shows 1
    // to 5 and 28 to 30 and reports 22.
    if (whole || i != excerpt.head) continue;
    const size_t hidden = box->pushed - excerpt.head - excerpt.tail;
    put_line("… (" + std::to_string(hidden) + " more lines)", 1);
  }
}

// Compares the pointer without reading the box, so calls for a box that isn't the open one are
// ignored.
bool is_open(const dovrik_view_box_t* box) {
  return g_view && box && g_view->box == box;
}

// Callers check is_open first, as g_view is used without a test. The caller's pointer is dead
// afterwards.
void end_box(dovrik_view_box_t* box, int ok, long elapsed_ms, const char* summary) {
  if (region()) {
    put_lines(box);
    dovrik_lr_box_finish(region(), ok, std::max(0L, elapsed_ms), summary);
  }
  g_view->box = nullptr;
  delete box;
}

}  // namespace

// A second call returns the existing view and ignores its options. The options are copied, but the
// region and footer they point to are used until dovrik_view_fini.
dovrik_view_t* dovrik_view_init(const dovrik_view_options_t* options) {
  if (g_view) return g_view;
  g_view = dovrik_view_alloc();
  if (g_view && options) g_view->options = *options;
  if (g_view && g_view->options.level == 0) g_view->options.level = 1;
  return g_view;
}

void dovrik_view_fini() {
  if (!g_view) return;
  // Must run while g_view is still set, since ending a box draws through it. Without an open box
  // it does nothing.
  dovrik_view_box_cancel(g_view->box, 5, "view shutdown");
  delete g_view;
  g_view = nullptr;
}

dovrik_view_t* dovrik_view_alloc() {
  return new (std::nothrow) dovrik_view_t{};
}

void dovrik_view_free(dovrik_view_t* view) {
  // The global view is left alone here; dovrik_view_fini ends it and closes its box properly.
  if (!view || view == g_view) return;
  delete view->box;
  delete view;
}

// Points to the record itself, not to a copy: later events show up in it, and it is gone after
// dovrik_view_fini.
const dovrik_view_capture_t* dovrik_view_capture_snapshot() {
  return captures() ? &g_view->capture : nullptr;
}
const char* dovrik_view_capture_text(const dovrik_view_capture_t* capture) {
  return capture ? capture->text.c_str() : "";
}
size_t dovrik_view_capture_length(const dovrik_view_capture_t* capture) {
  return capture ? capture->text.size() : 0;
}
int dovrik_view_capture_count(const dovrik_view_capture_t* capture, const char* part) {
  int count = 0;
  // An empty part would match without moving on, so it is refused. Matches don't overlap: "aa"
  // occurs twice in "aaaa".
  if (!capture || !part || !*part) return 0;
  const char* at = capture->text.c_str();
  for (; (at = strstr(at, part)); at += strlen(part)) count++;
  return count;
}

// --- Boxes ---

dovrik_view_box_t* dovrik_view_box_begin(int max_lines, int tag, int kind, const char* name,
                                         const char* summary) {
  // Boxes don't nest: while one is open a second gets null, and the other box calls ignore null.
  if (!g_view || g_view->box) return nullptr;
  g_view->box = new (std::nothrow) dovrik_view_box_t{};
  if (!g_view->box) return nullptr;
  name = text_or_empty(name);
  capture("[BOX_BEGIN]%d|%d|%s|%s|%d", tag, kind, name, text_or_empty(summary), max_lines);
  if (region()) {
    dovrik_lr_box_begin(region(), name, summary, kind >= 1 && kind <= 3 ? kind : 0);
    if (footer()) footer()->set_state(2, name);
  }
  return g_view->box;
}

void dovrik_view_box_push(dovrik_view_box_t* box, const char* bytes, size_t length) {
  if (!is_open(box)) return;
  const std::string_view line = pushed_line(bytes, length);
  // The line has no terminator of its own, so its length goes along. The cast can't overflow, as
  // lines have at most 4000 bytes.
  capture("[BOX_PUSH]%.*s", static_cast<int>(line.size()), line.data());
  if (!region()) return;
  // No excerpt shows what lies in between.
  if (box->lines.size() == long_excerpt.whole)
    box->lines.erase(box->lines.begin() + long_excerpt.head);
  box->lines.emplace_back(line);
  box->pushed++;
}

int dovrik_view_box_ask(dovrik_view_box_t* box, const char* question, int value) {
  if (is_open(box)) capture("[BOX_ASK]%s|%d|%d", text_or_empty(question), value, 0);
  return 0;
}

void dovrik_view_box_finish(dovrik_view_box_t* box, int ok, long elapsed_ms, const char* summary) {
  if (!is_open(box)) return;
  capture("[BOX_FINISH]%d|%ld|%s", ok, elapsed_ms, text_or_empty(summary));
  end_box(box, ok, elapsed_ms, summary);
}

void dovrik_view_box_cancel(dovrik_view_box_t* box, int reason, const char* detail) {
  static constexpr const char* reasons[] = {"interrupted", "timeout",   "denied",
                                            "dry-run",     "hook-deny", "cancelled"};
  if (!is_open(box)) return;
  capture("[BOX_CANCEL]%d|%s", reason, text_or_empty(detail));
  // Reasons outside 0 to 4 read "cancelled". Reason 1 with detail "60 s" gives "timeout: 60 s",
  // while the record keeps the number itself.
  std::string summary = reasons[reason >= 0 && reason < 5 ? reason : 5];
  if (detail && *detail) summary.append(": ").append(detail);
  end_box(box, 0, 0, summary.c_str());
}

dovrik_view_box_t* dovrik_view_box_active() {
  return g_view ? g_view->box : nullptr;
}

// --- Text and footer ---

void dovrik_view_assistant_chunk(const char* text) {
  capture("[STREAM_ASSISTANT_CHUNK]%s", text_or_empty(text));
  // The text goes to the region as it came, null included; only the record gets "" in its place.
  // The calls for info, warnings and errors replace null for both.
  dovrik_lr_assistant_chunk(region(), text);
}
void dovrik_view_assistant_end() {
  capture("[STREAM_ASSISTANT_END]");
  dovrik_lr_assistant_end(region());
}
void dovrik_view_reasoning_chunk(const char* text) {
  capture("[STREAM_REASONING_CHUNK]%s", text_or_empty(text));
  dovrik_lr_reasoning_chunk(region(), text);
}
void dovrik_view_reasoning_end() {
  capture("[STREAM_REASONING_END]");
  dovrik_lr_reasoning_end(region());
}
void dovrik_view_user_prompt_done() {
  capture("[STREAM_USER_PROMPT_DONE]");
}
void dovrik_view_turn_separator() {
  capture("[STREAM_TURN_SEPARATOR]");
  dovrik_lr_separator(region());
}
void dovrik_view_turn_summary(int tokens_in, int tokens_out, int tokens_reasoning,
                              long elapsed_ms) {
  capture("[STREAM_TURN_SUMMARY]%d|%d|%d|%ld", tokens_in, tokens_out, tokens_reasoning, elapsed_ms);
  dovrik_lr_turn_summary(region(), tokens_in, tokens_out, tokens_reasoning, 0, 0);
}
void dovrik_view_info(const char* text) {
  capture("[STREAM_INFO]%s", text_or_empty(text));
  dovrik_lr_info(region(), text_or_empty(text));
}
void dovrik_view_warning(const char* text) {
  capture("[STREAM_WARNING]%s", text_or_empty(text));
  dovrik_lr_warning(region(), text_or_empty(text));
}
void dovrik_view_error(const char* text) {
  capture("[STREAM_ERROR]%s", text_or_empty(text));
  dovrik_lr_error(region(), text_or_empty(text));
}

// The footer gets `detail` unchanged, so its set_state may see null.
void dovrik_view_footer_state(int state, const char* detail) {
  capture("[FOOTER_STATE]%d|%s", state, text_or_empty(detail));
  if (footer()) footer()->set_state(state, detail);
}
void dovrik_view_footer_subagent(int depth, int count) {
  capture("[FOOTER_SUBAGENT]%d|%d", depth, count);
  if (footer()) footer()->set_subagents(depth, count);
}
void dovrik_view_footer_compact(dovrik_session_t* session, int kind) {
  capture("[FOOTER_COMPACT]%d", kind);
  if (footer()) footer()->note_compaction(session, kind);
}

/*
 * Keeps a tree of timed phases and draws it to a stream, on a live terminal over its last drawing.
 * Begin hangs a phase under the active one and makes it active, and end closes it and goes back to
 * its parent, so the calls have to nest. On a live terminal a tick or a render makes the first
 * drawing, and from then on changes are drawn at once. Finish draws the tree a last time with a
 * closing line and frees the tracker.
 */
#include "term/init_tracker.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "platform/shim.h"
#include "term/output.h"
#include "term/terminal.h"

namespace {

struct phase_t {
  // The pointer is kept, not the text, so a label has to live as long as the tracker.
  const char* label;
  phase_t* parent;
  int64_t start = dovrik_platform_monotonic_ms();
  int state = DOVRIK_INIT_RUNNING;
  int64_t duration = 0;
  std::string detail = {};
  // Phases are allocated one by one, so `parent` and `active` stay valid when the vector grows.
  std::vector<std::unique_ptr<phase_t>> children = {};

  void end(int new_state) {
    state = new_state;
    duration = dovrik_platform_monotonic_ms() - start;
  }
};

constexpr int max_lines = 64;

// The ticker draws on its own thread: held for every change and every drawing of the tracker.
std::mutex g_lock;
dovrik_init_tracker_t* g_current;

}  // namespace

struct dovrik_init_tracker_t {
  FILE* out;
  bool live;  // the stream can be drawn over
  phase_t root = {"dovrik init", nullptr};
  phase_t* active = &root;
  int lines = 0;  // on the screen now
  int frame = 0;

  // Holds back the ticks. Stepping aside also sets `lines` to 0, which keeps refresh() quiet.
  bool aside = false;

  // Most starts are over before the first tick, and are drawn only once.
  void refresh() {
    if (live && lines > 0) draw();
  }
  void draw(const std::string& last_words = "");

 private:
  struct frame_t {
    std::string text;
    int lines = 0, most;
    int columns;  // what is longer would wrap and spoil the count of lines
  };
  void add(phase_t* phase, int depth, frame_t* f) const;
  void add_line(int depth, const std::string& icon, const std::string& text, frame_t* f) const;
};

void dovrik_init_tracker_t::add_line(int depth, const std::string& icon, const std::string& text,
                                     frame_t* f) const {
  // Lines beyond the limit are left out, so `lines` stays the number of rows really written.
  if (f->lines == f->most) return;
  std::string cut(text.size() + 8, 0);
  // Indentation, icon and blank come off the width: at depth 1 of 80 columns, 76 are left for the
  // text.
  cut.resize(dovrik_term_str_summarize(cut.data(), cut.size(), text.c_str(),
                                       std::max(1, f->columns - 2 * depth - 2)));
  f->text += (live ? "\r\033[K" : "") + std::string(size_t(2 * depth), ' ') + icon + cut +
             dovrik_style_reset() + "\n";
  f->lines++;
}

void dovrik_init_tracker_t::add(phase_t* phase, int depth, frame_t* f) const {
  if (phase->state == DOVRIK_INIT_PENDING && phase->children.empty()) return;
  const bool running = phase->state == DOVRIK_INIT_RUNNING;
  // Measured anew at each drawing; end() sets the final value.
  if (running) phase->duration = dovrik_platform_monotonic_ms() - phase->start;
  char duration[32];
  dovrik_init_tracker_format_ms(duration, phase->duration);
  std::string text =
      (phase->label ? phase->label : "(unnamed)") + std::string(" (") + duration + ")";
  if (!running && !phase->detail.empty()) text += " — " + phase->detail;

  // Indexed by the state, so the order has to follow the state numbers. The clamp sends larger
  // ones to the "?" and negative ones to the first row.
  const struct {
    std::string style;
    const char* icon;
  } looks[] = {
      {dovrik_style_dim(), dovrik_term_glyph(16)},     {"", dovrik_term_spinner_frame(frame)},
      {dovrik_style_fg(2).text, dovrik_term_glyph(1)}, {dovrik_style_bold(), dovrik_term_glyph(2)},
      {dovrik_style_dim(), dovrik_term_glyph(37)},     {"", "?"},
  };
  const auto& look = looks[std::clamp(phase->state, 0, 5)];
  add_line(depth, look.style + look.icon + " " + dovrik_style_reset(), text, f);
  if (running && !phase->detail.empty())
    add_line(depth + 1, dovrik_style_dim(), "└─ " + phase->detail, f);
  for (const auto& child : phase->children) add(child.get(), depth + 1, f);
}

void dovrik_init_tracker_t::draw(const std::string& last_words) {
  const int columns = live ? dovrik_term_columns() : 0;
  frame_t f = {};
  // Every line ends with a line feed, so the cursor rests one row below the tree. A tree as tall
  // as the screen would scroll its top out of reach; of 24 rows it gets 23.
  f.most = live ? std::min(max_lines, std::max(1, dovrik_term_height() - 1)) : max_lines;
  f.columns = columns > 0 ? columns : 10'000;
  if (live && lines > 0) f.text = "\033[" + std::to_string(lines) + "A";
  add(&root, 0, &f);
  // A shorter tree leaves old rows below it, which go here.
  if (live && lines > f.lines) f.text += "\033[J";
  lines = f.lines;
  // The last words are not counted in `lines`, so a later drawing would start in the wrong row.
  // Finish passes them and then frees the tracker.
  dovrik_out_puts(out, (f.text + last_words).c_str());
  dovrik_out_flush(out);
}

dovrik_init_tracker_t* dovrik_init_tracker_alloc(FILE* out) {
  if (!out) out = stderr;
  const bool live = dovrik_term_stream_is_tty(out) && !dovrik_term_is_dumb();
  auto* t = new dovrik_init_tracker_t{out, live};
  {
    const std::lock_guard lock(g_lock);
    g_current = t;
  }
  dovrik_term_set_tick_callback(dovrik_init_tracker_tick);
  dovrik_term_ticker_acquire();
  return t;
}

dovrik_init_tracker_t* dovrik_init_tracker_get() {
  const std::lock_guard lock(g_lock);
  return g_current;
}

void dovrik_init_tracker_begin(dovrik_init_tracker_t* t, const char* label) {
  if (!t || !label) return;
  const std::lock_guard lock(g_lock);
  t->active->children.emplace_back(new phase_t{label, t->active});
  t->active = t->active->children.back().get();
  t->refresh();
}

void dovrik_init_tracker_end(dovrik_init_tracker_t* t, const char* label, int state,
                             const char* detail) {
  if (!t) return;
  const std::lock_guard lock(g_lock);
  phase_t* phase = t->active;
  // A wrong label is only reported; the active phase ends all the same.
  if (label && strcmp(label, phase->label) != 0)
    fprintf(stderr, "[init_tracker] end(\"%s\") but active is \"%s\"\n", label, phase->label);
  phase->end(state);
  if (detail && *detail) phase->detail += (phase->detail.empty() ? "" : " ") + std::string(detail);
  // The root has no parent and stays active.
  if (phase->parent) t->active = phase->parent;
  t->refresh();
}

void dovrik_init_tracker_detail(dovrik_init_tracker_t* t, const char* fmt, ...) {
  if (!t || !fmt) return;
  char text[512];
  va_list args;
  va_start(args, fmt);
  // Longer details are cut to 511 characters. The formatting is done before the lock is taken.
  vsnprintf(text, sizeof text, fmt, args);
  va_end(args);
  const std::lock_guard lock(g_lock);
  t->active->detail = text;
  t->refresh();
}

void dovrik_init_tracker_render(dovrik_init_tracker_t* t) {
  if (!t) return;
  const std::lock_guard lock(g_lock);
  t->draw();
}

void dovrik_init_tracker_tick() {
  const std::lock_guard lock(g_lock);
  if (!g_current) return;
  g_current->frame = (g_current->frame + 1) % 10;
  if (g_current->live && !g_current->aside) g_current->draw();
}

void dovrik_init_tracker_step_aside(dovrik_init_tracker_t* t, bool on) {
  if (!t) return;
  const std::lock_guard lock(g_lock);
  t->aside = on;
  if (!t->live || t->lines == 0) return;
  // With `lines` at 0 the next drawing starts where the cursor then is and doesn't go up over what
  // others wrote.
  dovrik_term_cursor_prev_line(t->out, std::exchange(t->lines, 0));
  dovrik_term_erase_below(t->out);
}

void dovrik_init_tracker_finish(dovrik_init_tracker_t* t) {
  {
    const std::lock_guard lock(g_lock);
    if (!t || t != g_current) return;
    t->root.end(DOVRIK_INIT_DONE);
    char duration[32];
    dovrik_init_tracker_format_ms(duration, t->root.duration);
    t->draw(dovrik_style_bold() + std::string(dovrik_style_fg(2)) + "✓ dovrik ready (" + duration +
            ")" + dovrik_style_reset() + "\n");
  }
  // Stands outside the block because free takes the lock again, and a std::mutex can't be locked
  // twice by one thread.
  dovrik_init_tracker_free(t);
}

void dovrik_init_tracker_free(dovrik_init_tracker_t* t) {
  if (!t) return;
  const std::lock_guard lock(g_lock);
  if (t == g_current) {
    dovrik_term_set_tick_callback(nullptr);
    // A tick that waited for the lock meanwhile finds null here and returns without touching the
    // deleted tracker.
    g_current = nullptr;
  }
  delete t;
}

int dovrik_init_tracker_format_ms(char buf[32], int64_t ms) {
  // Tenths are rounded, whole seconds are cut: 1250 gives 13 tenths and "1.3s", while 12900 gives
  // "12s".
  const long long value = ms, tenths = (value + 50) / 100;
  if (value < 1000) return snprintf(buf, 32, "%lldms", value);
  if (value < 10'000) return snprintf(buf, 32, "%lld.%llds", tenths / 10, tenths % 10);
  return snprintf(buf, 32, "%llds", value / 1000);
}

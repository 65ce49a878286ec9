/*
 * Draws a progress line that a 100 ms timer keeps moving, and clears it away for other output. A
 * tick enters through dovrik_term_ticker_fire, takes g_draw, advances the spinner in g_active and
 * then runs the callback. Wishes for the ticker are changed under g_ticker, which must not be
 * asked for while g_draw is held: its holder may be waiting for a tick that needs g_draw. Whoever
 * ends a spinner first detaches it from the ticks and only then clears or deletes it.
 */
#include "term/spinner.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>
#include <string>

#include "base/clock.h"
#include "base/io_interrupt.h"
#include "platform/shim.h"
#include "platform/timer.h"
#include "term/output.h"
#include "term/terminal.h"
#include "term/text_layout.h"

struct dovrik_spinner_t {
  FILE* stream;
  char label[96];
  int frame;
  bool draws;  // the stream is a terminal that understands backspaces over text
  timespec start;
  int width;  // columns on the screen now
};

namespace {

// --- Ticker ---

std::mutex g_ticker;  // guards the timer; never taken by a tick, so that stopping can wait for one
// The timer runs while g_requested or g_raw is set. They are separate so that the end of a spinner
// doesn't stop a ticker that raw mode still wants.
bool g_requested, g_raw, g_shutdown, g_running;
dovrik_platform_timer_t* g_timer;

std::atomic<void (*)()> g_callback;

int ensure_timer() {
  if (!g_timer) g_timer = dovrik_platform_timer_new();
  return g_timer ? 0 : -1;
}

// Call with g_ticker held. If the timer can't be started, g_running stays false and the next wish
// tries again.
void update_ticker() {
  const bool wanted = (g_requested || g_raw) && !g_shutdown;
  if (wanted && !g_running) {
    g_running = ensure_timer() == 0 &&
                dovrik_platform_timer_start(g_timer, 100, dovrik_term_ticker_fire, nullptr) == 0;
  } else if (!wanted && g_running) {
    dovrik_platform_timer_stop(g_timer);
    g_running = false;
  }
}

void set_ticker_wish(bool& wish, bool on) {
  const std::lock_guard lock(g_ticker);
  wish = on;
  update_ticker();
}

// --- Spinner ---

std::mutex g_draw;  // guards the spinners and what they have on the screen
// Changed only under g_draw; atomic because dovrik_spinner_pause takes a first look without the
// lock.
std::atomic<dovrik_spinner_t*> g_active;

// Both rows have ten entries because advance counts modulo 10 whichever is in use.
constexpr const char* frames[2][10] = {
    {"|", "/", "-", "\\", "|", "/", "-", "\\", "|", "/"},
    {"⠋", "⠙", "⠹", "⠸", "⠼", "⠴", "⠦", "⠧", "⠇", "⠏"},
};

void mark_midline(FILE* stream, int midline) {
  if (int* flag = dovrik_out_midline_flag(stream)) dovrik_flag_set(flag, midline);
}

bool is_midline(FILE* stream) {
  const int* flag = dovrik_out_midline_flag(stream);
  return flag && dovrik_flag_get(flag);
}

void copy_label(dovrik_spinner_t* spinner, const char* label) {
  const std::string text = dovrik_out_glyphs(spinner->stream, label ? label : "");
  dovrik_term_str_summarize(spinner->label, sizeof spinner->label, text.c_str(), 9999);
}

// One write a frame: output of other threads and processes must not come in between.
void put(FILE* stream, const std::string& bytes) {
  fwrite(bytes.data(), 1, bytes.size(), stream);
  fflush(stream);
}

// Takes it off the screen, with `text` in its place.
void erase(dovrik_spinner_t* spinner, std::string_view text = "") {
  // Back over the text, blanks across it, and back again, so that `text` begins where the spinner
  // did. With width 0 only `text` is written.
  const size_t n = static_cast<size_t>(spinner->width);
  std::string bytes = std::string(n, '\b') + std::string(n, ' ') + std::string(n, '\b');
  put(spinner->stream, bytes.append(text));
  spinner->width = 0;
  mark_midline(spinner->stream, 0);
}

void redraw(dovrik_spinner_t* spinner, const char* line, int width) {
  if (!spinner->draws) return;
  if (spinner->width == 0 && is_midline(spinner->stream)) return;  // somebody's line is still open
  // Going from 20 columns to 18 writes 20 backspaces, the new line, 2 blanks over the old tail and
  // 2 backspaces. The cursor then stands right behind the text, where the next frame counts from.
  std::string bytes(static_cast<size_t>(spinner->width), '\b');
  bytes += line;
  const size_t rest = static_cast<size_t>(std::max(0, spinner->width - width));
  bytes.append(rest, ' ').append(rest, '\b');
  put(spinner->stream, bytes);
  spinner->width = width;
  mark_midline(spinner->stream, 1);
}

void draw(dovrik_spinner_t* spinner) {
  char line[256];
  int width =
      dovrik_term_format_spinner_line(line, spinner->frame, spinner->label, &spinner->start);
  // Backspaces don't climb to the line above, so the spinner has to fit on one.
  const int columns = dovrik_term_columns();
  if (columns > 0 && width >= columns) {
    char label[sizeof spinner->label];
    const int label_width = dovrik_text_columns(spinner->label);
    // At 40 columns, a line of 45 with a label of 30 leaves the label 30 - 5 - 1 = 24, which makes
    // a line of 39: one column stays free.
    dovrik_term_str_summarize(label, sizeof label, spinner->label,
                              std::max(0, label_width - (width - columns) - 1));
    width = dovrik_term_format_spinner_line(line, spinner->frame, label, &spinner->start);
    // Sign and time alone are too wide; what is on the screen stays as it is.
    if (width >= columns) return;
  }
  redraw(spinner, line, width);
}

void advance(dovrik_spinner_t* spinner) {
  spinner->frame = (spinner->frame + 1) % 10;
  draw(spinner);
}

// Takes the spinner out of the ticker; no tick draws it any more afterwards.
void detach(dovrik_spinner_t* spinner) {
  g_draw.lock();
  const bool active = g_active == spinner;
  if (active) g_active = nullptr;
  g_draw.unlock();
  // Only after g_draw is free again: stopping the timer can wait for a tick, and that tick may be
  // waiting for g_draw. A spinner that is no longer the active one leaves the ticker to its
  // successor.
  if (active && spinner->draws) dovrik_term_ticker_release();
}

}  // namespace

// --- Ticker ---

void dovrik_term_ticker_acquire() {
  set_ticker_wish(g_requested, true);
}
void dovrik_term_ticker_release() {
  set_ticker_wish(g_requested, false);
}
void dovrik_term_ticker_set_raw(int on) {
  set_ticker_wish(g_raw, on);
}

void dovrik_term_ticker_wait_idle() {
  const std::lock_guard lock(g_ticker);
  if (g_running) dovrik_platform_timer_wait_idle(g_timer);
}

void dovrik_term_ticker_shutdown() {
  const std::lock_guard lock(g_ticker);
  // Never taken back, so later wishes are noted but start no timer.
  g_shutdown = true;
  g_requested = g_raw = false;
  update_ticker();
  dovrik_platform_timer_free(g_timer);
  g_timer = nullptr;
}

void dovrik_term_set_tick_callback(void (*fn)()) {
  g_callback = fn;
}

void dovrik_term_ticker_fire(void*) {
  dovrik_spinner_tick_active();
  // g_draw is free again here, so the callback may itself use functions that lock it.
  if (void (*callback)() = g_callback) callback();
}

// --- Spinner ---

dovrik_spinner_t* dovrik_spinner_alloc(FILE* stream, const char* label) {
  auto* spinner = new (std::nothrow) dovrik_spinner_t{};
  if (!spinner) return nullptr;
  spinner->stream = stream;
  copy_label(spinner, label);
  spinner->draws = dovrik_term_stream_is_tty(stream) && !dovrik_term_is_dumb();
  dovrik_clock_now(&spinner->start);
  {
    const std::lock_guard lock(g_draw);
    if (spinner->draws) {
      // On a line left open redraw would hold the spinner back, so that line is ended first.
      if (is_midline(stream)) fputc('\n', stream);
      mark_midline(stream, 0);
      draw(spinner);
    }
    g_active = spinner;
  }
  if (spinner->draws) dovrik_term_ticker_acquire();
  return spinner;
}

void dovrik_spinner_set_label(dovrik_spinner_t* spinner, const char* label) {
  if (!spinner) return;
  const std::lock_guard lock(g_draw);
  copy_label(spinner, label);
  draw(spinner);
}

void dovrik_spinner_tick(dovrik_spinner_t* spinner) {
  if (!spinner) return;
  const std::lock_guard lock(g_draw);
  advance(spinner);
}

void dovrik_spinner_tick_active() {
  const std::lock_guard lock(g_draw);
  if (g_active) advance(g_active);
}

// The spinner stays allocated and still has to be freed. With `draws` off, a later tick or new
// label shows nothing, and a second finish does nothing.
void dovrik_spinner_finish(dovrik_spinner_t* spinner, const char* final_text) {
  if (!spinner) return;
  detach(spinner);
  const std::lock_guard lock(g_draw);
  if (!spinner->draws) return;
  // Somebody else's text stands on the line, so the final text starts on the next one.
  std::string text = spinner->width == 0 && is_midline(spinner->stream) ? "\n" : "";
  if (final_text) text += dovrik_out_glyphs(spinner->stream, final_text);
  erase(spinner, text + "\n");
  spinner->draws = false;
}

// Unlike finish it writes no newline: the next output starts where the spinner stood.
void dovrik_spinner_remove(dovrik_spinner_t* spinner) {
  if (!spinner) return;
  detach(spinner);
  {
    const std::lock_guard lock(g_draw);
    if (spinner->width > 0) erase(spinner);
  }
  delete spinner;
}

void dovrik_spinner_free(dovrik_spinner_t* spinner) {
  if (!spinner) return;
  detach(spinner);
  delete spinner;
}

// Gives back the spinner that was active so that the caller can restore it; neither is freed. The
// new one appears with the next tick, not at once.
dovrik_spinner_t* dovrik_term_set_active_spinner(dovrik_spinner_t* spinner) {
  const std::lock_guard lock(g_draw);
  dovrik_spinner_t* old = g_active.exchange(spinner);
  if (old && old != spinner && old->width > 0) erase(old);
  return old;
}

const char* dovrik_term_spinner_frame(int index) {
  return frames[dovrik_term_utf8_enabled()][index >= 0 && index < 10 ? index : 0];
}

// `buf` must hold 256 bytes.
int dovrik_term_format_spinner_line(char* buf, int frame, const char* label,
                                    const timespec* start) {
  timespec now;
  dovrik_clock_now(&now);
  const long ms = (now.tv_sec - start->tv_sec) * 1000 + (now.tv_nsec - start->tv_nsec) / 1'000'000;
  // 59,960 ms become 600 tenths and show as "1:00m"; rounding only the seconds' fraction would
  // give "60.0s".
  const long tenths = (std::max(0L, ms) + 50) / 100;  // everything follows from the rounded time
  const long seconds = tenths / 10;
  char elapsed[32];
  if (seconds < 60)
    snprintf(elapsed, sizeof elapsed, "%ld.%lds", seconds, tenths % 10);
  else if (seconds < 3600)
    snprintf(elapsed, sizeof elapsed, "%ld:%02ldm", seconds / 60, seconds % 60);
  else
    snprintf(elapsed, sizeof elapsed, "%ld:%02ld:%02ldh", seconds / 3600, seconds / 60 % 60,
             seconds % 60);
  snprintf(buf, 256, "%s %s [%s]", dovrik_term_spinner_frame(frame), label, elapsed);
  return dovrik_text_columns(buf);
}

// --- Text beside a spinner ---

dovrik_spinner_pause::dovrik_spinner_pause(FILE* stream) : locked_(false) {
  const dovrik_spinner_t* active = g_active;
  if (!active) return;
  g_draw.lock();
  // Read again, since the spinner may have been replaced or deleted before the lock was had.
  dovrik_spinner_t* spinner = g_active;
  if (!spinner || spinner->stream != stream || !spinner->draws) {
    g_draw.unlock();
    return;
  }
  // The lock is kept until the destructor, so no tick draws into the text meanwhile. The same
  // thread must not call a spinner function that takes g_draw during that time, as it would wait
  // for itself.
  locked_ = true;
  if (spinner->width > 0) erase(spinner);
}

dovrik_spinner_pause::~dovrik_spinner_pause() {
  if (locked_) g_draw.unlock();
}

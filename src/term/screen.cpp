/*
 * Passes changes of the window size on to the registered widgets. The signal handler only sets a
 * flag; dovrik_term_drain_resize, called from ordinary code, clears it, reads the new size, puts
 * the cursor right and calls the widgets. Starting and stopping the watch leaves the list of
 * widgets alone. The rows at the bottom belong to one owner at a time, and without one text passes
 * through unchanged.
 */
#include "term/screen.h"

#include <algorithm>
#include <array>
#include <csignal>
#include <cstdlib>
#include <iterator>
#include <string_view>

#include "base/io_interrupt.h"
#include "term/output.h"
#include "term/term_state.h"
#include "term/terminal.h"

namespace {

// The pair is the identity: the same operations may be registered again for another user.
struct widget_t {
  const dovrik_screen_widget_ops_t* ops;
  void* user;
  bool operator==(const widget_t&) const = default;
};
widget_t g_widgets[16];
int g_count;

widget_t* find(const widget_t& widget) {
  return std::find(g_widgets, g_widgets + g_count, widget);
}

const dovrik_screen_bottom_t* g_bottom;

int g_line;  // columns before the cursor in its line

// rxvt leaves the cursor in the first row of its line, however many that takes.
void find_cursor() {
  const std::string_view term = getenv("TERM") ?: "";
  const int columns = dovrik_term_columns();
  if (columns <= 0 || g_line <= 0 || !term.starts_with("rxvt")) return;
  // With 170 columns written and 80 to a row, the cursor goes 2 rows down and to column 11. With
  // 160 it goes 1 row down, then to the start of the row below.
  const int rows = (g_line - 1) / columns, column = g_line % columns;
  // Resetting the scroll region moves the cursor home, so its place is saved before and restored
  // after.
  dovrik_out_frame("\x1b\x37\x1b[r\x1b\x38" + (rows ? "\x1b[" + std::to_string(rows) + "B" : "") +
                   (column ? "\x1b[" + std::to_string(column + 1) + "G" : "\r\x1b\x44"));
}

int g_watching;
struct sigaction g_previous;

void on_window_change(int) {
  dovrik_flag_set(&dovrik_term_resize_pending, 1);
}

}  // namespace

void dovrik_screen_init() {
  if (g_watching) return;
  // Without SA_RESTART: a reader that waits for a key learns of the new size through EINTR.
  struct sigaction action = {};
  action.sa_handler = on_window_change;
  if (sigaction(SIGWINCH, &action, &g_previous) != 0) return;
  g_watching = 1;
  dovrik_term_watch_size(1);
}

void dovrik_screen_fini() {
  if (!g_watching) return;
  sigaction(SIGWINCH, &g_previous, nullptr);
  g_watching = 0;
  dovrik_term_watch_size(0);
}

int dovrik_screen_register(const dovrik_screen_widget_ops_t* ops, void* user) {
  if (!ops) return -1;
  const widget_t widget = {ops, user};
  if (find(widget) != g_widgets + g_count) return 0;
  if (g_count == static_cast<int>(std::size(g_widgets))) return -1;
  g_widgets[g_count++] = widget;
  return 0;
}

void dovrik_screen_unregister(const dovrik_screen_widget_ops_t* ops, void* user) {
  widget_t* end = std::remove(g_widgets, g_widgets + g_count, widget_t{ops, user});
  g_count = static_cast<int>(end - g_widgets);
}

bool dovrik_screen_rewraps() {
  const std::string_view term = getenv("TERM") ?: "";
  return term != "linux" && !(term.starts_with("xterm") && getenv("XTERM_VERSION"));
}

void dovrik_screen_note_line(int columns) {
  g_line = columns;
}

void dovrik_screen_set_bottom(const dovrik_screen_bottom_t* bottom) {
  g_bottom = bottom;
}

void dovrik_screen_repaint_bottom() {
  if (g_bottom) g_bottom->repaint();
}

std::string dovrik_screen_carry_bottom(std::string_view text) {
  return g_bottom ? g_bottom->carry(text) : std::string(text);
}

void dovrik_term_drain_resize() {
  if (dovrik_term_state_given_back()) {
    dovrik_term_signal_resume();  // the process may be back from the background without a signal
    if (!dovrik_term_state_given_back()) dovrik_flag_set(&dovrik_term_resize_pending, 1);
  }
  if (!dovrik_flag_get(&dovrik_term_resize_pending)) return;
  // Cleared before the size is read: a signal that comes in between sets it again for the next
  // call.
  dovrik_flag_set(&dovrik_term_resize_pending, 0);
  dovrik_term_refresh_size();
  find_cursor();
  const auto told = std::to_array(g_widgets);  // widgets may come and go meanwhile
  // Widgets registered during the round wait for the next one, and those unregistered meanwhile
  // are skipped.
  for (int i = 0, count = g_count; i < count; i++)
    if (told[i].ops->resize && find(told[i]) != g_widgets + g_count)
      told[i].ops->resize(told[i].user);
}

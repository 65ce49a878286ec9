/*
 * Records each terminal mode and the input settings, so that one pass can undo them all and
 * another can redo them. Changes are noted first; g_given_back then decides whether they reach the
 * terminal at once. dovrik_term_signal_restore sets that flag and writes the `off` sequences, at
 * exit, as the crash hook or from a signal handler. dovrik_term_signal_resume writes the `on`
 * sequences and clears it. Both act only in the process that g_owner names.
 */
#include "term/term_state.h"

#include <termios.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "platform/signals.h"
#include "term/keys.h"

namespace {

std::atomic<int> g_state[DOVRIK_TERM_STATE_COUNT];
std::atomic<int> g_holds;
std::atomic<int> g_given_back, g_stops;
std::atomic<int> g_owner;  // the process that changed the terminal; forked children leave it alone

std::atomic<int> g_have_original;
termios g_original;

// Two records, so that a handler always finds a complete one.
std::atomic<int> g_wanted_slot;
termios g_wanted[2];

struct sequence_t {
  std::string_view on, off;
};
// Indexed by the DOVRIK_TERM_STATE_ constants, so the rows must keep their order.
constexpr sequence_t sequences[DOVRIK_TERM_STATE_COUNT] = {
    {"\x1b[>1u\x1b[>4;2m", "\x1b[<1u\x1b[>4;0m"},
    {"\x1b[?2004h", "\x1b[?2004l"},
    {"\x1b[?25l", "\x1b[?25h"},
    {"", "\x1b\x37\x1b[r\x1b\x38"},  // the cursor is kept: resetting a region moves it
    {"", "\x1b[0m"},
    {"", "\x1b[0m\x1b[J\x1b]0;dovrik\a"},
};

void write_sequences(std::string_view sequence_t::*direction) {
  // Built on the stack and sent with write, because this may run in a signal handler, where stdio
  // must not be used.
  char bytes[256];
  size_t length = 0;
  for (int what = 0; what < DOVRIK_TERM_STATE_COUNT; what++) {
    const std::string_view text = sequences[what].*direction;
    // A keyboard depth of 2 puts its sequence in twice, so that each push gets its pop.
    for (int n = g_state[what]; n > 0 && length + text.size() <= sizeof bytes; n--) {
      memcpy(bytes + length, text.data(), text.size());
      length += text.size();
    }
  }
  if (length == 0 || !isatty(STDOUT_FILENO)) return;
  while (write(STDOUT_FILENO, bytes, length) < 0 && errno == EINTR) {
  }
}

int apply_retrying(const termios* settings) {
  int result;
  while ((result = tcsetattr(STDIN_FILENO, TCSANOW, settings)) != 0 && errno == EINTR) {
  }
  return result;
}

bool in_foreground() {
  const pid_t group = tcgetpgrp(STDIN_FILENO);
  return group == -1 || group == getpgrp();  // -1: not the terminal that controls this process
}

void restore_at_exit() {
  if (g_owner != getpid()) return;
  fflush(stdout);  // what is still buffered must not switch anything on again afterwards
  dovrik_term_signal_restore();
}

void own_terminal() {
  static std::atomic<int> registered;
  if (!registered.exchange(1)) {
    atexit(restore_at_exit);
    dovrik_signals_set_crash_hook(dovrik_term_signal_restore);
  }
  // A forked child inherits the registrations but has another pid; it becomes an owner only when
  // it changes the terminal itself.
  g_owner = getpid();
}

}  // namespace

const char* dovrik_term_state_keyboard_on() {
  static std::atomic<int> begun;
  return begun.exchange(1) ? "\x1b[>1u\x1b[>4;2m" : "\x1b[=0u\x1b[>1u\x1b[>4;2m";
}

int dovrik_term_state_set(int what, int value) {
  if (value) own_terminal();
  g_state[what] = value;
  return !g_given_back;
}

int dovrik_term_state_add(int what, int difference) {
  const int value = g_state[what] + difference;
  return dovrik_term_state_set(what, value > 0 ? value : 0);
}

void dovrik_term_state_hold_settings() {
  // Only the outermost hold reads the settings. A nested one would take this program's own changes
  // for the original.
  if (g_holds++ > 0) return;
  own_terminal();
  g_have_original = tcgetattr(STDIN_FILENO, &g_original) == 0;
  if ((g_original.c_lflag & ICANON) || g_original.c_cc[VMIN] > 0) return;
  g_original.c_lflag |= ICANON | ECHO;  // another run of this program reads keys there
  g_original.c_cc[VMIN] = 1;
}

void dovrik_term_state_release_settings(const termios* back) {
  if (g_holds == 0) return;
  const bool last = g_holds == 1;
  // The last release ignores `back`: NULL makes dovrik_term_state_apply use g_original.
  if (last && g_have_original) back = nullptr;
  if (back || (last && g_have_original)) dovrik_term_state_apply(back, 0);
  if (last) g_have_original = 0;
  g_holds--;
}

int dovrik_term_state_apply(const termios* settings, int now) {
  // The idle record is filled first and the index switched afterwards, so a handler that
  // interrupts the copy still reads the old one.
  const int slot = 1 - g_wanted_slot;
  g_wanted[slot] = settings ? *settings : g_original;
  g_wanted_slot = slot;
  if (!now) {
    // In the background tcsetattr would normally stop the process with SIGTTOU. The settings stay
    // in g_wanted, and dovrik_term_signal_resume applies them later.
    if (!g_given_back && !in_foreground()) g_given_back = 1;
    if (g_given_back) return 0;
  }
  return apply_retrying(&g_wanted[slot]);
}

int dovrik_term_state_given_back() {
  return g_given_back;
}

int dovrik_term_state_stops() {
  return g_stops;
}

void dovrik_term_signal_restore() {
  // The exchange makes a second call do nothing, such as the one at exit after a signal has
  // already restored the terminal.
  if (g_owner != getpid() || g_given_back.exchange(1)) return;
  g_stops++;
  // A handler may interrupt code that is about to read errno.
  const int saved_errno = errno;
  if (in_foreground()) {
    if (g_have_original) apply_retrying(&g_original);
    write_sequences(&sequence_t::off);
  }
  errno = saved_errno;
}

void dovrik_term_signal_resume() {
  if (!g_given_back || g_owner != getpid()) return;
  const int saved_errno = errno;
  // A job continued in the background gets SIGCONT too. It leaves g_given_back set, and a later
  // resume in the foreground does the work.
  if (in_foreground()) {
    // The shell may have changed its mind about the normal settings meanwhile.
    if (g_have_original && tcgetattr(STDIN_FILENO, &g_original) == 0)
      apply_retrying(&g_wanted[g_wanted_slot]);
    write_sequences(&sequence_t::on);
    g_given_back = 0;
  }
  errno = saved_errno;
}

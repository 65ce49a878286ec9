/*
 * Starts the picker in a child process behind a pseudo-terminal, types keys at it and compares the
 * answer it prints. The ask functions run in the child, and most of them print the result as an
 * index and a text in angle brackets, which the test functions wait for. Waiting for the hint
 * tells a test that the list is up, so the order of expect and type decides whether a key comes
 * before or after it. The countdown reaches the child through g_countdown_ms, which has to be set
 * before the terminal is made.
 */
#include "term/picker.h"

#include <poll.h>

#include <csignal>
#include <cstring>
#include <string>

#include "base/io_interrupt.h"
#include "selftest/pty.h"
#include "selftest/tap.h"
#include "term/keys.h"
#include "term/output.h"
#include "term/screen.h"

namespace {

// The shortcuts differ in case so that the lookup is tried both ways: 'E' has to find 'e', and 'n'
// has to find 'N'.
constexpr dovrik_picker_item_t some_items[] = {
    {"Yes", "allow once", nullptr, 'y', 0},
    {"Edit me", nullptr, nullptr, 'e', DOVRIK_PICKER_EDITABLE},
    {"No", nullptr, nullptr, 'N', 0},
};

// Keeps its value from one test to the next: test_unknown_size sets none and relies on the 0 left
// by test_screen_afterwards.
int g_countdown_ms;

// Asks, says what came back and where the next output stands.
int ask() {
  // Room for seven bytes and the final zero. "Edit me" just fits; of the typed "ab가나다", "ab가"
  // takes 2 + 3 = 5 bytes, and the next syllable would make it 8.
  char text[8] = "";
  dovrik_picker_spec_t spec = {};
  // The \a ends the sequence that sets a window title, so "build" is plain text again.
  // test_screen_afterwards checks that "evil" is not passed on to the terminal.
  spec.title = "Run it?\n\x1b[31mrm\x1b[0m -r \x1b]0;evil\abuild";
  spec.hint = "hint";
  spec.items = some_items;
  spec.item_count = 3;
  spec.countdown_ms = g_countdown_ms;
  spec.countdown_index = 2;
  spec.edit_buf = text;
  spec.edit_cap = sizeof text;
  // The line is left open on purpose: the answer is expected on a line of its own, so the picker
  // has to deal with the cursor standing behind "before".
  dovrik_out_puts(stdout, "before");
  const int result = dovrik_picker_run(&spec);
  dovrik_out_printf(stdout, "<%d %s>\n", result, text);
  return 0;
}

void test_answers() {
  static constexpr struct {
    const char* name;
    // In the editing case j goes to "Edit me", Tab opens it, Ctrl-U empties it, Ctrl-W takes back
    // "go " and the \x7f takes back the "a". In the countdown case Down, End and k lead to 1, 2
    // and 1 again.
    const char* keys;
    int countdown_ms;
    const char* answer;
  } cases[] = {
      {"Down and Enter", "\x1b[B\r", 0, "<1 Edit me>"},
      {"Up wraps round", "\x1b[A\n", 0, "<2 No>"},
      {"a digit", "3", 0, "<2 No>"},
      {"a shortcut in the other case", "n", 0, "<2 No>"},
      {"Esc", "\x1b", 0, "<-1 >"},
      {"Esc with a shortcut on its heels", "\x1by", 0, "<-1 >"},
      {"Esc of the extended protocol", "\x1b[27u", 0, "<-1 >"},
      {"Ctrl-D", "\x04", 0, "<-1 >"},
      {"Ctrl-C of the extended protocol", "\x1b[99;5u", 0, "<-1 >"},
      {"the countdown", "", 50, "<2 No>"},
      {"a key ends the countdown", "\x1b[B\x1b[Fk\r", 1000, "<1 Edit me>"},
      {"an edited label, cut at a character",
       "j\t\x15go \x17"
       "a\x7f"
       "ab가나다\r",
       0, "<1 ab가>"},
      {"Esc leaves the editing", "j\t\x1b[27uy", 0, "<0 Yes>"},
      {"pasted text never chooses", "\x1b[200~yes\r\x1b[201~q", 0, "<-1 >"},
  };
  for (const auto& c : cases) {
    g_countdown_ms = c.countdown_ms;
    dovrik_test_pty terminal(24, 80, ask);
    // The keys are held back until the list is drawn; test_unread covers those that come earlier.
    bool right = terminal.expect("before") && terminal.expect("hint");
    terminal.type(c.keys);
    right &= terminal.expect(c.answer) && terminal.finish() == 0;
    dovrik_test_ok(right, c.name);
  }
}

// The keys are there when the list comes up, as those that were meant for the one before.
int ask_during_turn() {
  // Without raw mode the terminal would keep a lone letter back until Enter, and the poll below
  // would not see it.
  dovrik_term_raw_enter(nullptr);
  dovrik_out_puts(stdout, "working\n");
  pollfd input = {STDIN_FILENO, POLLIN, 0};
  // Waits for the first key but doesn't read it, so it is still in the queue when the picker
  // opens.
  poll(&input, 1, 5000);
  dovrik_term_raw_suspend();
  return ask();
}

void test_unread() {
  static constexpr struct {
    const char* name;
    const char* keys;
    // pause_ms runs from the first hint to the later keys. In the countdown case it is 700 against
    // 500, so the list has to choose by itself although nothing more is typed.
    int countdown_ms, pause_ms;
    const char *later, *answer;
  } cases[] = {
      {"letters and Enter don't answer a question that nobody has read", "y\r", 0, 1600, "e",
       "<1 Edit me>"},
      {"nor behind an arrow", "\x1b[B\r", 0, 400, "e", "<1 Edit me>"},
      {"nor end its countdown", "y\r", 500, 700, "", "<2 No>"},
      {"who goes on with the same letter means the question", "y", 0, 400, "y", "<0 Yes>"},
      {"who goes on with another one is typing", "no", 0, 600, "ooe\x1b", "<-1 >"},
      {"so is who begins with one that means nothing here", "\x1b[A", 0, 400, "me\x1b", "<-1 >"},
      {"Enter behind a paste", "\x1b[A", 0, 400, "\x1b[200~x\x1b[201~\r\x1b", "<-1 >"},
      {"who moves in the list types no more", "no\x1b[A", 0, 400, "\r", "<2 No>"},
      {"Esc answers at once", "y\x1b", 0, 0, "", "<-1 >"},
  };
  for (const auto& c : cases) {
    g_countdown_ms = c.countdown_ms;
    bool right = false;
    // Each try gets a new terminal, and one success is enough; a case fails only when three tries
    // in a row do.
    for (int tries = 0; tries < 3 && !right; tries++) {  // a busy machine may miss 0.3 s
      dovrik_test_pty terminal(24, 80, ask_during_turn);
      terminal.expect("working");
      terminal.type(c.keys);
      terminal.expect("hint");
      usleep(c.pause_ms * 1000);
      terminal.type(c.later);
      right = terminal.expect(c.answer) && terminal.finish() == 0;
    }
    dovrik_test_ok(right, c.name);
  }
}

int ask_twice() {
  dovrik_term_raw_enter(nullptr);
  return ask() + ask();
}

// The y answers the first list, and the Enter arrives 450 ms later at the second. Taken as an
// answer it would give "<0 Yes>", and if it ended the countdown no answer would come; only the
// countdown gives "<2 No>".
void test_late_enter() {
  g_countdown_ms = 1500;
  dovrik_test_pty terminal(24, 80, ask_twice);
  bool right = terminal.expect("hint");
  for (const char* keys : {"y", "\r"}) {
    usleep(450'000);
    terminal.type(keys);
    right &= terminal.expect(*keys == 'y' ? "<0 Yes>" : "<2 No>");
  }
  dovrik_test_ok(right && terminal.finish() == 0,
                 "the Enter of an answer is none to the next, nor ends its countdown");
}

void test_other_letter() {
  g_countdown_ms = 0;
  dovrik_test_pty terminal(24, 80, ask_during_turn);
  terminal.type("\x1b[A");
  bool right = terminal.expect("hint") && terminal.expect("hint");  // the arrow draws it again
  usleep(450'000);
  terminal.type("x");
  // This third hint has to come from a drawing after the x, as the first two were used up above.
  right &= terminal.expect("hint");
  terminal.type("\x1b");
  dovrik_test_ok(right && terminal.finish() == 0, "a letter that means nothing leaves the hint");
}

void test_stopped() {
  g_countdown_ms = 500;
  dovrik_test_pty terminal(24, 80, ask);
  terminal.expect("hint");
  kill(terminal.child, SIGSTOP);
  // Longer than twice the countdown. Were this time counted, the list would choose "No" in the 100
  // ms after the program goes on, before the y is typed.
  usleep(1'200'000);
  kill(terminal.child, SIGCONT);
  usleep(100'000);
  terminal.type("y");
  dovrik_test_ok(terminal.expect("<0 Yes>") && terminal.finish() == 0,
                 "the countdown stands still while the program is stopped");
}

int ask_about_wide_letters() {
  dovrik_screen_init();
  dovrik_picker_spec_t spec = {};
  // A letter two columns wide is not split at the edge, so at an odd width a row of them ends one
  // column early. The 30 digits alone need one row at 31 columns, two at 24 and three at 13.
  spec.title =
      "한한한한한한한한한한한한한한한한 "
      "x한한한한한한한한한한한한한\n\n012345678901234567890123456789";
  spec.hint = "hint";
  spec.items = some_items;
  spec.item_count = 3;
  dovrik_out_puts(stdout, "before");
  dovrik_out_printf(stdout, "<%d>\n", dovrik_picker_run(&spec));
  return 0;
}

void test_screen_afterwards() {
  g_countdown_ms = 0;
  dovrik_test_pty terminal(24, 30, ask);
  terminal.expect("hint");
  terminal.type("j");
  terminal.expect("hint");
  terminal.type("\r");
  terminal.finish();
  dovrik_test_ok(terminal.screen() == "before\n<1 Edit me>\n" &&
                     terminal.output.find("evil") == std::string::npos,
                 "the list is gone afterwards and the next line stands in its place");

  dovrik_test_pty resized(24, 40, ask_about_wide_letters);
  bool right = resized.expect("hint");
  // Narrower and wider by turns, with odd and even widths. Waiting for the hint after each step
  // makes sure that the list was drawn at that width before the next one comes.
  for (const int columns : {31, 24, 39, 13, 60, 25}) {
    resized.resize(24, columns);
    right &= resized.expect("hint");
  }
  resized.type("y");
  right &= resized.finish() == 0;
  dovrik_test_ok(right && resized.screen() == "before\n<0>\n",
                 "also where the window's width changed");
}

void test_unknown_size() {
  // Taken literally, no rows would be fewer than the 7 that a list needs, and the picker would
  // refuse.
  dovrik_test_pty terminal(0, 0, ask);
  const bool whole = terminal.expect("Run it?") && terminal.expect("Edit me");
  terminal.type("y");
  dovrik_test_ok(whole && terminal.finish() == 0, "a terminal that doesn't tell its size");
}

int ask_in_little_room() {
  dovrik_picker_spec_t spec = {};
  spec.items = some_items;
  spec.item_count = 3;
  return dovrik_picker_run(&spec) == DOVRIK_PICKER_NO_ROOM ? 0 : 1;
}

}  // namespace

int test_picker() {
  // 14 cases in test_answers, 9 in test_unread and 9 single checks; a new case in a table raises
  // this number too.
  dovrik_test_plan(32);
  dovrik_test_ok(dovrik_picker_find_shortcut(some_items, 3, 'E') == 1 &&
                     dovrik_picker_find_shortcut(some_items, 3, 'n') == 2 &&
                     dovrik_picker_find_shortcut(some_items, 3, 'x') == -1 &&
                     dovrik_picker_find_shortcut(some_items, 3, 0) == -1,
                 "shortcuts are found in either case");
  dovrik_picker_spec_t spec = {};
  // Expected to be DOVRIK_PICKER_NO_ROOM even where there is no terminal, so the empty list has to
  // be noticed first.
  const int empty = dovrik_picker_run(&spec);
  spec.items = some_items;
  spec.item_count = 3;
  // The runner gives tests no terminal; a person at one is not asked.
  const int blind = isatty(0) && isatty(1) ? -2 : dovrik_picker_run(&spec);
  // At a real terminal blind is simply set to -2, the value of DOVRIK_PICKER_UNAVAILABLE, and that
  // half passes unasked.
  dovrik_test_ok(empty == DOVRIK_PICKER_NO_ROOM && blind == DOVRIK_PICKER_UNAVAILABLE,
                 "nothing to choose from, nobody to ask");
  dovrik_test_ok(dovrik_test_pty(6, 80, ask_in_little_room).finish() == 0, "six rows are too few");
  test_answers();
  test_unread();
  test_late_enter();
  test_other_letter();
  test_stopped();
  test_screen_afterwards();
  test_unknown_size();
  return dovrik_test_done();
}

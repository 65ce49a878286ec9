/*
 * Checks the terminal layer against tables of inputs and expected results: widths and wrapping of
 * text, decoding of key bytes, the stack of modes, and what the environment decides. Two parts
 * need a real terminal, so they run a function in a child on a pseudo-terminal and look at what it
 * prints. In the raw mode test the parent types keys while the child loops until the key watch
 * sets g_cancel, and the child reports a failed step through its exit status.
 */
#include "term/terminal.h"

#include <termios.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <iterator>
#include <string>

#include "base/io_interrupt.h"
#include "selftest/pty.h"
#include "selftest/tap.h"
#include "term/output.h"
#include "term/screen.h"

namespace {

// Ambiguous characters such as 0x2026 are expected to take 1 column, so this needs an environment
// where DOVRIK_AMBIGUOUS_WIDTH doesn't ask for 2.
void test_widths() {
  bool right = true;
  constexpr struct {
    uint32_t codepoint;
    int columns;
  } widths[] = {{'a', 1},    {0xAC00, 2}, {0x301, 0},  {0x200D, 0}, {0x1F600, 2}, {0x2026, 1},
                {0x1160, 0}, {0x2501, 1}, {0xFF21, 2}, {0xAD, 1},   {0x1F1, 1},   {0x20000, 2},
                {7, 0},      {0x85, 0},   {127, 0},    {0xFE0F, 0}, {0x10FFFF, 1}};
  for (const auto& w : widths) right &= dovrik_term_codepoint_width(w.codepoint) == w.columns;
  dovrik_test_ok(right, "wide, combining and control characters have their widths");

  // A wide character that doesn't fit moves down whole, so "abcd가" at width 5 ends in row 1 at
  // column 2. In "\t\tx" at width 12 the second tab stops at 11 and x then fills the row.
  constexpr struct {
    const char* text;
    int width, start, rows, col;
  } metrics[] = {
      {nullptr, 80, 3, 0, 3},
      {"hello", 80, 0, 0, 5},
      {"ab\ncd", 80, 0, 1, 2},
      {"0123456789", 5, 0, 1, 5},
      {"\t", 80, 0, 0, 8},
      {"\t\tx", 12, 0, 0, 12},
      {"\x1b[31mA\x1b]0;title\aB\x1b]8;;u\x1b\\C\x1b[3", 80, 0, 0, 3},
      {"가", 80, 0, 0, 2},
      {"가", 1, 0, 1, 2},
      {"abcd가", 5, 0, 1, 2},
      {"\xff", 80, 0, 0, 1},
  };
  right = true;
  for (const auto& m : metrics) {
    int rows = -1, col = -1;
    dovrik_term_text_metrics(m.text, m.text ? strlen(m.text) : 0, m.width, m.start, &rows, &col);
    right &= rows == m.rows && col == m.col;
  }
  dovrik_test_ok(right, "printed text is measured as terminals wrap it");

  // The column limit is exclusive: "abcd" in 4 columns becomes "abc…". A cap of 8 holds 4 letters,
  // the 3 bytes of "…" and the terminator; a cap of 3 can't even hold "…", so the result is empty.
  constexpr struct {
    const char* text;
    size_t cap;
    int columns;
    const char* summary;
  } summaries[] = {
      {"hi", 64, 10, "hi"},        {"abcdefgh", 64, 4, "abc…"}, {"abcd", 64, 4, "abc…"},
      {"a\tb\x1b", 64, 9, "a b "}, {"가나", 64, 4, "가…"},      {"abcdefgh", 8, 20, "abcd…"},
      {nullptr, 64, 4, ""},        {"abc", 3, 9, ""},
  };
  right = true;
  for (const auto& s : summaries) {
    // Starts as "?" so that a call which writes nothing fails even where an empty summary is
    // expected.
    char out[64] = "?";
    const size_t n = dovrik_term_str_summarize(out, s.cap, s.text, s.columns);
    right &= strcmp(out, s.summary) == 0 && n == strlen(s.summary);
  }
  dovrik_test_ok(right, "a summary keeps to its columns and bytes and never splits a character");
}

void test_keys() {
  // 0 bytes taken means that the sequence may still go on, as with a lone Esc or half a UTF-8
  // character; code and mods are not compared then. Modifiers arrive as 1 plus their bits: 5 is
  // Ctrl (4), 133 is Ctrl with Num Lock (4 + 128), and both turn 99, the letter c, into 3.
  constexpr struct {
    const char* bytes;
    size_t taken;
    uint32_t code;
    int mods;
  } keys[] = {
      {"a", 1, 'a', 0},
      {"\x1b", 0, 0, 0},
      {"\x1b[", 0, 0, 0},
      {"\x1b[1;5", 0, 0, 0},
      {"\xea\xb0", 0, 0, 0},
      {"가", 3, 0xAC00, 0},
      {"\x1b[A", 3, DOVRIK_KEY_UP, 0},
      {"\x1bOA", 3, DOVRIK_KEY_UP, 0},
      {"\x1b[1;5Cx", 6, DOVRIK_KEY_RIGHT, DOVRIK_MOD_CTRL},
      {"\x1b[3~", 4, DOVRIK_KEY_DELETE, 0},
      {"\x1b[200~", 6, DOVRIK_KEY_PASTE_BEGIN, 0},
      {"\x1b[Z", 3, DOVRIK_KEY_SHIFT_TAB, 0},
      {"\x1b[9;2u", 6, DOVRIK_KEY_SHIFT_TAB, 0},
      {"\x1b[27u", 5, 27, 0},
      {"\x1b[99;5u", 7, 3, 0},
      {"\x1b[99;133u", 9, 3, 0},  // with Num Lock on
      {"\x1b[27;5;99~", 10, 3, 0},
      {"\x1b[13;3u", 7, 13, DOVRIK_MOD_ALT},
      {"\x1b\r", 2, 13, DOVRIK_MOD_ALT},
      {"\x1b[57414u", 8, 13, 0},
      {"\x1b\x1b", 1, 27, 0},
      {"\x1b[?1;2c", 7, DOVRIK_KEY_UNKNOWN, 0},
      {"\x1b[M", 3, DOVRIK_KEY_UNKNOWN, 0},
      {"\x1b[27;2;97~", 10, 'A', 0},
      {"\x1b[[A", 4, DOVRIK_KEY_UNKNOWN, 0},
  };
  for (const auto& k : keys) {
    dovrik_term_key_t key = {};
    const size_t taken = dovrik_term_key_decode(k.bytes, strlen(k.bytes), &key);
    // Rows that pass report nothing, so a wrong row adds a failed test beyond the plan. The label
    // skips the first byte, which is an unprintable Esc in most rows.
    if (taken != k.taken || (taken && (key.code != k.code || key.mods != k.mods)))
      dovrik_test_ok(0, k.bytes + 1);
  }

  constexpr struct {
    const char* bytes;
    int cancel, toggled;
  } watched[] = {{"\x1b", 1, 0},          {"\x03", 1, 0},       {"\x1b[27u", 1, 0},
                 {"\x1b[99;5u", 1, 0},    {"\x1b[67;6u", 1, 0}, {"\x1bx", 1, 0},
                 {"\x1b[27;5;99~", 1, 0}, {"\x1b[Z", 0, 1},     {"\x1b[9;2u", 0, 1},
                 {"\x1b[A", 0, 0},        {"\x1b[", 0, 0},      {"yes\r", 0, 0},
                 {"\x1bOB", 0, 0},        {"\x1b[98;3u", 0, 0}};
  bool right = true;
  for (const auto& w : watched) {
    int cancel = 0, toggled = 0;
    // The callback counts its calls, so a key that toggles twice fails as well.
    const dovrik_term_keywatch_t watch = {&cancel, [](void* n) { ++*static_cast<int*>(n); },
                                          &toggled, 0};
    right &= dovrik_term_keywatch_feed(&watch, w.bytes, strlen(w.bytes)) == 0 &&
             cancel == w.cancel && toggled == w.toggled;
  }
  const dovrik_term_keywatch_t nothing = {};
  // A watch without flag and callback has to take Ctrl-C and Shift-Tab quietly. An input of no
  // bytes gives 1 where the others give 0.
  right &= dovrik_term_keywatch_feed(&nothing, "\x03\x1b[Z", 4) == 0 &&
           dovrik_term_keywatch_feed(&nothing, "", 0) == 1;
  dovrik_test_ok(right, "Esc and Ctrl-C interrupt in all their forms, other keys don't");
}

void test_modes() {
  // Not a terminal: nothing can be applied, but the depth still counts.
  int pushed = 0;
  while (pushed < 20 && dovrik_term_mode_push(nullptr) == 0) pushed++;
  // The limit of 20 ends the loop even if pushing never fails. The ninth pop below meets an empty
  // stack and must leave the depth at 0.
  const bool full = pushed == 8 && dovrik_term_mode_depth() == 8;
  for (int i = 0; i < 9; i++) dovrik_term_mode_pop();
  dovrik_test_ok(full && dovrik_term_mode_depth() == 0, "eight modes fit on the stack");
}

// Prints one line for each environment; TERM and the locale are those of the fixture otherwise.
int print_decisions() {
  constexpr struct {
    const char* name;
    const char* value;
  } settings[] = {
      {"TERM", "xterm"},       {"COLORTERM", "truecolor"},      {"DOVRIK_COLOR_DEPTH", "256"},
      {"DOVRIK_ASCII", "yes"}, {"DOVRIK_AMBIGUOUS_WIDTH", "2"}, {"LC_ALL", "C"},
      {"TERM", "xterm-kitty"}, {"TMUX", "/tmp/tmux"},           {"TERM", "dumb"},
  };
  for (const auto& s : settings) {
    // A variable that is unset and one that is empty look the same here; both end up unset.
    const std::string before = getenv(s.name) ? getenv(s.name) : "";
    setenv(s.name, s.value, 1);
    // Decisions are kept between calls, so a changed variable counts only after this.
    dovrik_term_forget_decisions();
    const auto* caps = dovrik_term_caps();
    printf("%s=%s: %d %d %s %d %d%d%d\n", s.name, s.value, dovrik_term_has_color(),
           dovrik_term_detect_color_depth(), dovrik_term_glyph(1),
           dovrik_term_codepoint_width(0x2026), caps->kitty_keyboard, caps->sync_output,
           caps->title_utf8_safe);
    if (strcmp(s.value, "xterm-kitty") == 0) continue;  // the next line adds a multiplexer
    before.empty() ? unsetenv(s.name) : setenv(s.name, before.c_str(), 1);
  }
  // Being set is enough: an empty NO_COLOR turns colours off too.
  setenv("NO_COLOR", "", 1);
  dovrik_term_forget_decisions();
  printf("NO_COLOR: %d, %d columns of %d\n", dovrik_term_has_color(), dovrik_term_content_width(),
         dovrik_term_columns());
  return 0;
}

void test_decisions() {
  dovrik_test_pty terminal(30, 90, print_decisions);
  const int status = terminal.finish();
  // The last three digits are kitty_keyboard, sync_output and title_utf8_safe: 111 for xterm-kitty
  // becomes 011 once TMUX is set as well. Lines end in \r\n because the terminal puts a carriage
  // return before the child's line feeds.
  const char* expected =
      "TERM=xterm: 1 16 ✓ 1 011\r\n"
      "COLORTERM=truecolor: 1 16777216 ✓ 1 011\r\n"
      "DOVRIK_COLOR_DEPTH=256: 1 256 ✓ 1 011\r\n"
      "DOVRIK_ASCII=yes: 1 256 + 1 010\r\n"
      "DOVRIK_AMBIGUOUS_WIDTH=2: 1 256 ✓ 2 011\r\n"
      "LC_ALL=C: 1 256 + 1 010\r\n"
      "TERM=xterm-kitty: 1 16 ✓ 1 111\r\n"
      "TMUX=/tmp/tmux: 1 16 ✓ 1 011\r\n"
      "TERM=dumb: 0 0 + 1 000\r\n"
      "NO_COLOR: 0, 89 columns of 90\r\n";
  dovrik_test_ok(status == 0 && terminal.output == expected, "the environment decides");
  if (terminal.output != expected) fprintf(stderr, "%s", terminal.output.c_str());
}

int g_cancel;

// Tells normal mode from raw mode, which doesn't echo typed keys. Also false when the settings
// can't be read.
bool echoes() {
  termios settings;
  return tcgetattr(STDIN_FILENO, &settings) == 0 && (settings.c_lflag & ECHO);
}

// Works until a key interrupts it, then stops and crashes like a process that knows its signals.
int work_on_terminal() {
  setenv("TERM", "xterm-kitty", 1);
  dovrik_term_forget_decisions();
  const dovrik_term_keywatch_t watch = {
      &g_cancel, [](void*) { dovrik_out_puts(stdout, "toggled\n"); }, nullptr, 0};
  // The checks in this function return 1 to 5, so the exit status names the step that failed.
  if (dovrik_term_raw_enter(&watch) != 0 || echoes()) return 1;
  // Replaces the default action, so Ctrl-Z prints a word and the child runs on.
  signal(SIGTSTP, [](int) { dovrik_out_puts(stdout, "stopped\n"); });
  dovrik_term_bracketed_paste_on(stdout);
  dovrik_out_puts(stdout, "working\n");
  while (!dovrik_flag_get(&g_cancel)) {
    dovrik_term_poll();
    usleep(1000);
  }
  dovrik_out_puts(stdout, "cancelled\n");
  dovrik_term_raw_suspend();
  if (!echoes()) return 2;
  dovrik_term_raw_resume();
  if (echoes()) return 3;
  dovrik_out_puts(stdout, "stopping\n");
  // Unlike for the suspend and resume above, the test also waits here for bracketed paste to go
  // off and on again.
  dovrik_term_signal_restore();
  if (!echoes()) return 4;
  dovrik_term_signal_resume();
  if (echoes()) return 5;
  dovrik_out_puts(stdout, "ending\n");
  exit(0);  // without leaving raw mode
}

void test_raw_mode() {
  // The first half belongs to the kitty keyboard protocol, where > pushes and < pops, the second
  // to xterm's modifyOtherKeys, set to 2 and back to 0.
  constexpr const char* push = "\x1b[>1u\x1b[>4;2m";
  constexpr const char* pop = "\x1b[<1u\x1b[>4;0m";
  dovrik_test_pty terminal(24, 80, work_on_terminal);
  bool right = terminal.expect("\x1b[=0u") && terminal.expect(push) &&
               terminal.expect("\x1b[?2004h") && terminal.expect("working");
  terminal.type("\x1b[A\x1b[B\x1b[Z");
  right &= terminal.expect("toggled");
  // Ctrl-Z in the kitty protocol: 122 is z, and 5 is 1 plus 4 for Ctrl.
  terminal.type("\x1b[122;5u");
  right &= terminal.expect("stopped");
  terminal.type("\x1b");  // the rest of the arrow key comes late
  // An Esc has to be held back for longer than this pause before it may count as a key of its own.
  usleep(20'000);
  terminal.type("[A");
  usleep(150'000);
  right &= terminal.output.find("cancelled") == std::string::npos;
  terminal.type("\x1b");
  right &= terminal.expect("cancelled") && terminal.expect(pop) && terminal.expect(push);
  dovrik_test_ok(right, "Ctrl-Z stops, one Esc interrupts, arrow keys in two pieces don't");
  right = terminal.expect("stopping") && terminal.expect(pop) && terminal.expect("\x1b[?2004l") &&
          terminal.expect(push) && terminal.expect("\x1b[?2004h") && terminal.expect("ending") &&
          terminal.expect(pop) && terminal.expect("\x1b[?2004l") && terminal.finish() == 0;
  dovrik_test_ok(right, "stopping and ending give the terminal back, continuing takes it again");
}

}  // namespace

int test_terminal() {
  // Three tests come from test_widths, one each from test_keys, test_modes and test_decisions, and
  // two from test_raw_mode. The number has to follow when tests are added.
  dovrik_test_plan(8);
  test_widths();
  test_keys();
  test_modes();
  test_decisions();
  test_raw_mode();
  return dovrik_test_done();
}

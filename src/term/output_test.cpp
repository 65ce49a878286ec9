/*
 * Tests the text writers, styles, spinner, ticker and fan-out by comparing the bytes they produce.
 * Output for a stream that is no terminal is collected in memory by written(); what needs a
 * terminal runs as a function on a pseudo-terminal, whose return value and output are both
 * checked. The terminal code remembers what it found in the environment, so a changed variable
 * counts only after dovrik_term_forget_decisions.
 */
#include "term/output.h"

#include <unistd.h>

#include <atomic>
#include <cstring>
#include <string>

#include "selftest/pty.h"
#include "selftest/tap.h"
#include "term/cell_output.h"
#include "term/terminal.h"

namespace {

// What `write` puts into a stream that is no terminal.
template <class Write>
std::string written(Write write) {
  // open_memstream sets both when the stream is flushed or closed, so they are read after fclose.
  // The buffer is then ours to free.
  char* bytes = nullptr;
  size_t length = 0;
  FILE* stream = open_memstream(&bytes, &length);
  write(stream);
  fclose(stream);
  const std::string text(bytes, length);
  free(bytes);
  return text;
}

void test_text() {
  const std::string unknown = "x — y 가 ╯\n";
  // The C locale alone must not bring the ASCII forms into a stream that is no terminal;
  // DOVRIK_ASCII below does. 가 has no such form and stays in both cases.
  setenv("LC_ALL", "C", 1);
  dovrik_term_forget_decisions();
  const auto puts = [&](FILE* stream) { dovrik_out_puts(stream, unknown.c_str()); };
  const bool kept = written(puts) == unknown;
  setenv("DOVRIK_ASCII", "1", 1);
  dovrik_term_forget_decisions();
  const bool replaced = written(puts) == "x -- y 가 +\n";
  unsetenv("DOVRIK_ASCII");
  unsetenv("LC_ALL");
  dovrik_term_forget_decisions();
  dovrik_test_ok(kept && replaced, "a pipe gets ASCII forms only when the user asks for them");

  const std::string big(10'000, 'b');
  int length = 0;
  // Everything after the first call is either null, styling or cursor movement, so just "plain"
  // may be added. The length is 10,000 letters and the two characters of "|7".
  const std::string text = written([&](FILE* stream) {
    length = dovrik_out_printf(stream, "%s|%d", big.c_str(), 7);
    dovrik_out_puts(stream, nullptr);
    dovrik_style_puts(stream, DOVRIK_STYLE_BOLD_RED, "plain");
    dovrik_style_put_fg(stream, 2);
    dovrik_out_clear_line(stream);
    dovrik_term_cursor_prev_line(stream, 3);
    dovrik_term_set_title(stream, "title");
    dovrik_term_emit_prompt_mark(stream, 'A');
  });
  dovrik_test_ok(length == 10'002 && text == big + "|7plain",
                 "long text is whole, and without a terminal nothing is styled");

  // Writes to /dev/full fail for lack of space. Without a buffer the failure shows in the printf
  // itself and not as late as fclose.
  FILE* full = fopen("/dev/full", "w");
  setvbuf(full, nullptr, _IONBF, 0);
  dovrik_test_ok(dovrik_out_printf(full, "lost %d", 1) == -1, "a failed write is reported");
  fclose(full);
}

int print_styles() {
  for (const char* depth : {"16", "256"}) {
    setenv("DOVRIK_COLOR_DEPTH", depth, 1);
    dovrik_term_forget_decisions();
    std::string all;
    // Copied into strings at once, because the `.text` of a returned style dies with the temporary
    // at the end of the expression.
    const std::string styles[] = {dovrik_style_theme_added(),     dovrik_style_theme_error(),
                                  dovrik_style_bright_fg(9).text, dovrik_style_bg(2).text,
                                  dovrik_style_bg_plain(2).text,  dovrik_style_reset()};
    // Dropping the escape character makes the sequences come out as readable text. It needs colour
    // to be on: substr(1) throws on an empty string.
    for (const std::string& style : styles) all += style.substr(1);
    printf("%s: %s\n", depth, all.c_str());
  }
  dovrik_style_puts(stdout, DOVRIK_STYLE_BOLD_CYAN, "t");
  // 10 is one past DOVRIK_STYLE_BOLD, the last style, and must write nothing.
  dovrik_style_put(stdout, 10);
  dovrik_term_disable_color();
  dovrik_style_puts(stdout, DOVRIK_STYLE_BOLD_CYAN, "p");
  // 0, for success, needs both styles empty and a colour depth of 0 once colour is off.
  return dovrik_style_bold()[0] || dovrik_style_fg(1).text[0] || dovrik_term_detect_color_depth();
}

void test_styles() {
  dovrik_test_pty terminal(24, 80, print_styles);
  // bright_fg(9) gives colour 1, as 1;31 with 16 colours and as 91 with 256. Only bg(2) brightens
  // from 42 to 102; bg_plain(2) stays at 42. The terminal turns \n into \r\n.
  dovrik_test_ok(terminal.finish() == 0 && terminal.output ==
                                               "16: [42;30m[1;31m[1;31m[42m[42m[0m\r\n"
                                               "256: [102;30m[1;91m[91m[102m[42m[0m\r\n"
                                               "\x1b[1;36mt\x1b[0mp",
                 "styles follow the terminal's colours");
}

// Returns 0 if the flag of standard error was 1 after the open line and is 0 again after the
// spinner's last line.
int spin() {
  const int* midline = dovrik_out_midline_flag(stderr);
  dovrik_out_puts(stderr, "open line");
  if (!*midline) return 1;
  dovrik_spinner_t* spinner = dovrik_spinner_alloc(stderr, "Wait");
  dovrik_spinner_tick(spinner);
  dovrik_out_puts(stderr, "message");
  dovrik_spinner_tick(spinner);  // must not touch the open line
  dovrik_out_puts(stderr, " ends\n");
  dovrik_spinner_set_label(spinner, "a label that is far too long for this screen");
  dovrik_spinner_finish(spinner, "done");
  dovrik_spinner_free(spinner);
  return *midline;
}

void test_spinner() {
  dovrik_test_pty terminal(24, 30, spin);
  // The drawn spinner takes 13 columns: its sign, a blank, "Wait", a blank and six for a time like
  // [0.0s]. The message steps back over them, blanks them and steps back again. "message ends" in
  // one piece shows that the tick in between drew nothing.
  const std::string back(13, '\b'), blank(13, ' ');
  const bool right = terminal.finish() == 0 && terminal.expect("open line\r\n") &&
                     terminal.expect(" Wait [0.") &&
                     terminal.expect((back + blank + back + "message ends\r\n").c_str()) &&
                     terminal.expect(" a label that is far… [0.") && terminal.expect("\bdone\r\n");
  dovrik_test_ok(right, "a message takes the place of a drawn spinner");

  const std::string silent = written([](FILE* stream) {
    dovrik_spinner_t* spinner = dovrik_spinner_alloc(stream, "Wait");
    dovrik_spinner_tick(spinner);
    dovrik_spinner_tick_active();
    dovrik_spinner_finish(spinner, "done");
    dovrik_spinner_free(spinner);
    dovrik_spinner_finish(nullptr, nullptr);
  });
  dovrik_test_ok(silent.empty(), "without a terminal a spinner is silent");

  // Static, so that the callback can use them without a capture and still convert to a plain
  // function pointer.
  static std::atomic<int> begun, ended;
  dovrik_term_set_tick_callback([] {
    begun++;
    usleep(50'000);
    ended++;
  });
  dovrik_term_ticker_acquire();
  while (begun == ended) usleep(1000);
  // The counts differ while a callback sleeps, so this is taken during a tick. Further ticks may
  // end before the check, hence >= and not ==.
  const int tick = begun;
  dovrik_term_ticker_wait_idle();
  dovrik_test_ok(ended >= tick, "a tick that runs is waited for");
  dovrik_term_ticker_release();
  dovrik_term_set_tick_callback(nullptr);

  constexpr struct {
    long ms;
    const char* shown;
  } times[] = {{140, "0.1s"},     {160, "0.2s"},      {12'300, "12.3s"},      {59'940, "59.9s"},
               {59'960, "1:00m"}, {245'000, "4:05m"}, {3'723'000, "1:02:03h"}};
  bool exact = true;
  for (const auto& t : times) {
    timespec start;
    clock_gettime(CLOCK_MONOTONIC, &start);
    // One count of nanoseconds lets the subtraction borrow from the seconds: 100.05 s less 140 ms
    // is 99,910,000,000, which splits into 99 s and 910,000,000 ns. The clock runs on until the
    // line is formatted; 140 leaves 10 ms before it would round to 0.2s.
    const int64_t ns = start.tv_sec * 1'000'000'000LL + start.tv_nsec - t.ms * 1'000'000LL;
    start = {ns / 1'000'000'000, ns % 1'000'000'000};
    char line[256];
    dovrik_term_format_spinner_line(line, 0, "x", &start);
    exact &= strstr(line, (std::string("x [") + t.shown + "]").c_str()) != nullptr;
  }
  dovrik_test_ok(exact, "elapsed time is rounded to tenths, then to minutes");
}

// Hooks that a test doesn't set stay null through `= {}`, which is how a child that doesn't listen
// looks to the fan-out.
struct recorder_t : dovrik_output_t {
  std::string calls;
};

void test_fanout() {
  recorder_t a = {}, b = {};
  a.query_size = [](dovrik_output_t*, int* rows, int* cols) { *rows = 7, *cols = 9; };
  a.set_cursor = b.set_cursor = [](dovrik_output_t* out, int row, int col, int visible) {
    static_cast<recorder_t*>(out)->calls +=
        std::to_string(row) + std::to_string(col) + std::to_string(visible);
  };
  b.write_raw = [](dovrik_output_t* out, const char* bytes, size_t length) {
    static_cast<recorder_t*>(out)->calls.append(bytes, length);
  };
  // Neither expected text contains "destroyed", so destroying the fan-out must leave its children
  // alone. The null output is therefore destroyed by hand below.
  a.destroy =
      b.destroy = [](dovrik_output_t* out) { static_cast<recorder_t*>(out)->calls += "destroyed"; };
  dovrik_output_t* children[] = {&a, &b, dovrik_output_null_new()};
  dovrik_output_t* all = dovrik_output_fanout_new(children, 3);
  int rows = 0, cols = 0, null_rows = 0, null_cols = 0;
  all->query_size(all, &rows, &cols);
  children[2]->query_size(children[2], &null_rows, &null_cols);
  all->set_cursor(all, 1, 2, 0);
  all->write_raw(all, "raw", 3);
  // Null in both recorders: the fan-out has to pass over it.
  all->frame_end(all);
  all->destroy(all);
  children[2]->destroy(children[2]);
  dovrik_test_ok(rows == 7 && cols == 9 && null_rows == 24 && null_cols == 80 && a.calls == "120" &&
                     b.calls == "120raw" && !dovrik_output_fanout_new(children, 0),
                 "a fan-out reaches every child that listens and destroys none");
}

}  // namespace

int test_output() {
  // Three checks in test_text, one in test_styles, four in test_spinner and one in test_fanout.
  dovrik_test_plan(9);
  test_text();
  test_styles();
  test_spinner();
  test_fanout();
  return dovrik_test_done();
}

/*
 * Checks line reading with a real pipe in place of standard input and with child functions run on
 * a pseudo-terminal. The children print each result as text on standard error, and the parent
 * types keys and waits for that text on the screen. Both sides walk through the same table, so
 * their order must stay the same.
 */
#include "term/line_input.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>

#include "base/io_interrupt.h"
#include "selftest/pty.h"
#include "selftest/tap.h"
#include "term/keys.h"

namespace {

// The result as text: "<0:line>".
std::string read_line(const char* fallback, int timeout_ms = 0, int extra_fd = -1) {
  dovrik_line_buf_t line = {};
  const int rc = dovrik_tools_read_line_stdin_ex(&line, timeout_ms, fallback, extra_fd);
  // An empty line may leave data NULL, which a std::string must not be built from.
  const std::string text =
      "<" + std::to_string(rc) + ":" + (line.data ? std::string(line.data, line.len) : "") + ">";
  free(line.data);
  return text;
}

void test_pipe() {
  int ends[2];
  const int input = dup(STDIN_FILENO);
  if (pipe(ends) != 0) return;
  dup2(ends[0], STDIN_FILENO);
  close(ends[0]);
  // The 5000 bytes exceed the first 4096 of the buffer and make it grow. The two bare line ends
  // give an empty line with a fallback and one without; "abc" stays unfinished.
  const std::string text = "hello world\r\n" + std::string(5000, 'x') + "\n\n\nabc";
  dovrik_test_ok(read_line("later", 50) == "<0:later>" && read_line(nullptr, 50) == "<-2:>",
                 "silence stands for the default");
  if (write(ends[1], text.data(), text.size()) < 0) return;
  dovrik_test_ok(read_line(nullptr) == "<0:hello world>" &&
                     read_line(nullptr) == "<0:" + std::string(5000, 'x') + ">" &&
                     read_line("empty") == "<0:empty>" && read_line(nullptr) == "<0:>",
                 "each call takes one line of a pipe");
  int flag = 1;
  {
    // The scope ends before the next read, which would otherwise be cancelled as well. "abc" is
    // still in the pipe at this point.
    const dovrik_interrupt_scope_t scope(&flag);
    dovrik_test_ok(read_line("x") == "<-3:>" && flag == 1, "an interrupted thread reads nothing");
  }
  // Without this the next read would wait for ever, as a begun line has no time limit.
  close(ends[1]);
  dovrik_test_ok(read_line("x") == "<-1:abc>", "half a line is no answer");
  dup2(input, STDIN_FILENO);
  close(input);
}

// Control keys are in octal: \25 is 21, Ctrl-U, which empties "bad" before "good" is typed. In the
// third row the cursor goes left over 나, \177 erases 가 and 다 takes its place.
constexpr struct {
  const char *keys, *result, *fallback;
} typed[] = {
    {"bad\25good\r", "<0:good>", nullptr},
    {"ac\33[Db\r", "<0:abc>", nullptr},
    {"가나\33[D\177다\r", "<0:다나>", nullptr},
    {"abc\4\r", "<0:abc>", nullptr},
    {"one two  three\27\33b\33dx\1\4\r", "<0:ne x  >", nullptr},
    {"a b c\33[1;5D\33[1;5DX\13\5!\r", "<0:a X!>", nullptr},
    {"ab\1\33[3~\33OCc\2\33[H\6d\r", "<0:bdc>", nullptr},
    {"x\33[97;5uy\33[101;5u\33[127u\33[27;2;65~\r", "<0:yA>", nullptr},
    {"a\33[Ab\7\33xc\r", "<0:abc>", nullptr},
    {"\r", "<0:fallback>", "fallback"},
    {"\r", "<0:>", nullptr},
    {"\33", "<-3:>", "fallback"},
    {"\4", "<-3:>", nullptr},
    {"no\33[99;5u", "<-3:no>", nullptr},
};

int read_typed() {
  for (const auto& c : typed) fprintf(stderr, "%s\n", read_line(c.fallback).c_str());
  fprintf(stderr, "%s\n", read_line("late", 250).c_str());
  // The write end stays open and nothing is typed meanwhile, so the answer can come from the
  // second input alone.
  int web[2];
  if (pipe(web) != 0 || write(web[1], "web answer\n", 11) != 11) return 1;
  fprintf(stderr, "%s\n", read_line(nullptr, 0, web[0]).c_str());
  return 0;
}

void test_terminal() {
  dovrik_test_pty screen(24, 80, read_typed);
  for (const auto& c : typed) {
    screen.reads_keys();
    screen.type(c.keys);
    dovrik_test_ok(screen.expect(c.result), c.result);
  }
  screen.reads_keys();
  // No Enter follows, so the 250 ms run out with this text in the buffer.
  screen.type("partial");
  dovrik_test_ok(screen.expect("<0:late>"), "the default replaces half a line when time is up");
  dovrik_test_ok(screen.expect("<0:web answer>") && screen.finish() == 0,
                 "the other input answers too");
}

int read_during_turn() {
  dovrik_term_raw_enter(nullptr);
  // Stands for a key that was pressed before the question, so the Enter that comes later counts as
  // the end of that input.
  dovrik_term_dropped('o');
  fprintf(stderr, "%s\n", read_line(nullptr).c_str());
  return 0;
}

void test_typed_on() {
  dovrik_test_pty screen(24, 80, read_during_turn);
  screen.reads_keys();
  // The Enter behind "now" must be swallowed and the Esc then cancels with the text kept. Were the
  // Enter taken as an answer, the result would be "<0:now>".
  for (const char* keys : {"n", "ow\r\33"}) {
    usleep(900'000);
    screen.type(keys);
  }
  dovrik_test_ok(screen.expect("<-3:now>") && screen.finish() == 0,
                 "the end of what was begun before the question is no answer");
}

}  // namespace

int test_line_input() {
  // Besides one check for each row there are four on the pipe, two more on the terminal and one
  // for text typed on.
  dovrik_test_plan(std::size(typed) + 7);
  test_pipe();
  test_terminal();
  test_typed_on();
  return dovrik_test_done();
}

/*
 * Checks the region by the screen that results. Small bodies run in a child process on a pseudo
 * terminal of a given size, between a "before" and an "after" row, and a screen model turns their
 * output into rows to compare. The resize cases take turns with the child: it prints "|", the
 * parent changes the size and types a character, and the child goes on. Where no terminal is
 * needed, captured_t collects both output streams as strings, and tool boxes are compared as
 * drawn.
 */
#include "term/live_region.h"

#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>

#include "selftest/pty.h"
#include "selftest/screen_model.h"
#include "selftest/tap.h"
#include "term/cell_output.h"
#include "term/output.h"
#include "term/screen.h"
#include "term/terminal.h"
#include "term/tool_box.h"

namespace {

constexpr const char* table_text = "| Name | **What** |\n|---|---|\n| snake_case | x |\n";
// The first column is 12 wide, 10 for snake_case and a space on each side. The second is 6, as
// What counts without its asterisks.
constexpr const char* drawn_table =
    "┌────────────┬──────┐\n│    Name    │ What │\n├────────────┼──────┤\n"
    "│ snake_case │ x    │\n└────────────┴──────┘\n";

// A text row that is as wide as the terminal only with its markers, or wraps only without a margin.
std::string wide_lines(int count) {
  std::string text;
  // Row 0 shows 32 columns and has 38 with its markers; from row 10 on it is 33 and 39. On a
  // terminal of 32 columns the first ten rows fit exactly, and the others wrap by one character.
  for (int i = 0; i < count; i++)
    text += std::to_string(i) + " **0123456789** `0123456789` 01234567\n";
  return text;
}

// Feeds four bytes at a time, so that markers, table rows, escape sequences and UTF-8 characters
// are cut in the middle. The colour in test_plain_text, for one, arrives as "t\x1b[3" and "1m i".
void answer(dovrik_lr_t* lr, const std::string& text) {
  for (size_t i = 0; i < text.size(); i += 4)
    dovrik_lr_assistant_chunk(lr, text.substr(i, 4).c_str());
}

// The row written first is not the region's own: a redraw that goes up too far would damage it,
// and the expected screen would differ.
dovrik_lr_t* begin() {
  dovrik_out_puts(stdout, "before\n");
  dovrik_lr_t* lr = dovrik_lr_alloc();
  dovrik_lr_set_active(lr, 1);
  dovrik_lr_turn_begin(lr);
  return lr;
}

// The region is freed before the last row is written, so "after" shows where the region left the
// cursor.
int end(dovrik_lr_t* lr) {
  dovrik_lr_free(lr);
  dovrik_out_puts(stdout, "after\n");
  return 0;
}

int table_on_screen() {
  dovrik_lr_t* lr = begin();
  answer(lr, wide_lines(4) + table_text + "end");
  dovrik_lr_assistant_end(lr);
  return end(lr);
}

int table_below_long_answer() {
  dovrik_lr_t* lr = begin();
  answer(lr, wide_lines(30) + "\n" + table_text);
  dovrik_lr_assistant_end(lr);
  return end(lr);
}

// The table has to be drawn while its source is still on the screen, as the 30 rows after it push
// it off. The closing "**end**" has no newline, so its markers and its row are completed by
// dovrik_lr_assistant_end.
int table_above_long_answer() {
  dovrik_lr_t* lr = begin();
  answer(lr, table_text + ("\n" + wide_lines(30)) + "**end**");
  dovrik_lr_assistant_end(lr);
  return end(lr);
}

int table_too_tall() {
  dovrik_lr_t* lr = begin();
  std::string text = "| a | b |\n|---|---|\n";
  for (int i = 0; i < 9; i++) text += "| 1 | 2 |\n";
  answer(lr, text);
  dovrik_lr_assistant_end(lr);
  return end(lr);
}

int taken_back() {
  dovrik_lr_t* lr = begin();
  answer(lr, "text");
  dovrik_lr_box_begin(lr, "tool", "", 0);
  const size_t mark = dovrik_lr_block_count(lr);
  // The first text has 41 characters on a terminal of 30 columns. Taking it back must therefore go
  // up by rows drawn, not by lines passed in.
  for (const char* line : {"a line that takes two rows, as it is long", "b"})
    dovrik_lr_box_line(lr, line, strlen(line), 0);
  dovrik_lr_truncate(lr, mark);
  dovrik_lr_box_line(lr, "kept", 4, 0);
  const size_t late = dovrik_lr_block_count(lr);
  {
    // The scope has to close before the truncation below, for the last gathered lines appear only
    // at its end.
    const dovrik_lr_gather_t gather(lr);
    for (int i = 0; i < 12; i++) dovrik_lr_box_line(lr, "x", 1, 0);
  }
  // Twelve box rows on a screen of twelve have begun to scroll off, so they are expected to stay,
  // here without the message that begun_again gets.
  dovrik_lr_truncate(lr, late);
  return end(lr);
}

int begun_again() {
  dovrik_lr_t* lr = begin();
  // Three rows and the unfinished "bro" still fit on the screen and vanish without a trace. Twelve
  // do not, so they stay and the message about the broken answer follows on a new row.
  for (const int lines : {3, 12}) {
    const size_t mark = dovrik_lr_block_count(lr);
    answer(lr, wide_lines(lines) + "bro");
    dovrik_lr_truncate(lr, mark);
  }
  answer(lr, "whole");
  dovrik_lr_assistant_end(lr);
  return end(lr);
}

// The test resizes the terminal at "|" and then types a character, "s" when the process is to have
// been stopped meanwhile.
void wait_for_resize(dovrik_lr_t* lr) {
  usleep(350'000);  // or the size might have changed before the text
  dovrik_out_puts(stdout, "|");
  dovrik_out_flush(stdout);
  char c;
  // A signal such as the one for a resize can interrupt the read, which is then tried again.
  while (read(STDIN_FILENO, &c, 1) < 0) {
  }
  if (c == 's') dovrik_term_signal_restore();
  dovrik_term_drain_resize();
  usleep(350'000);
  // The result goes to the terminal in angle brackets, where test_resize can wait for it: "<1>"
  // means that the region stayed as it was.
  dovrik_out_printf(stdout, "<%d>", dovrik_lr_handle_resize(lr));
}

int resized() {
  dovrik_screen_init();
  dovrik_lr_t* lr = begin();
  dovrik_lr_box_begin(lr, "tool", "", 0);
  dovrik_lr_box_finish(lr, 1, 0, "");
  // The tab takes 3 columns here, would take 4 on the wider terminal, and stays as it is.
  answer(lr, std::string(36, 'a') + "\t" + std::string(21, 'b') + "\ntwo");
  wait_for_resize(lr);
  return end(lr);
}

void test_screens() {
  const std::string wide =
      "0 0123456789 0123456789 01234567\n1 0123456789 0123456789 01234567\n"
      "2 0123456789 0123456789 01234567\n3 0123456789 0123456789 01234567\n";
  std::string raw = "before\n| a | b |\n|---|---|\n", wrapped = "before\n", broken = "before\n";
  for (int i = 0; i < 12; i++) broken += std::to_string(i) + " 0123456789 0123456789 01234567\n";
  for (int i = 0; i < 9; i++) raw += "| 1 | 2 |\n";
  // Spells out the wrapping at 32 columns: rows 0 to 9 end in "67" on one row, later ones carry
  // their "7" over to the next. It starts with the 7 bytes of "before\n", which a case below cuts
  // off with substr(7).
  for (int i = 0; i < 30; i++)
    wrapped += std::to_string(i) + " 0123456789 0123456789 012345" + (i < 10 ? "67\n" : "6\n7\n");
  static struct {
    const char* name;
    int rows, cols;
    int (*body)();
    std::string screen;
  } cases[] = {
      {"a table takes the place of its source and nothing else's", 24, 40, table_on_screen,
       "before\n" + wide + drawn_table + "end\nafter\n"},
      {"also below an answer that has scrolled off", 12, 32, table_below_long_answer,
       wrapped + "\n" + drawn_table + "after\n"},
      {"and above one that will scroll it off", 12, 32, table_above_long_answer,
       std::string("before\n") + drawn_table + "\n" + wrapped.substr(7) + "end\nafter\n"},
      {"a table that is taller than the screen stays as it came", 20, 40, table_too_tall,
       raw + "after\n"},
      {"a preview is taken back, unless it has scrolled off", 12, 30, taken_back,
       "before\ntext\n╭─■ tool ■──────────────────╮\n│ kept                      │\n" +
           [] {
             std::string x;
             for (int i = 0; i < 12; i++) x += "│ x                         │\n";
             return x;
           }() +
           "after\n"},
      {"an answer that begins again is taken back or marked as void", 12, 40, begun_again,
       broken + "bro\n[The answer broke off and starts again:]\nwhole\nafter\n"},
  };
  for (const auto& c : cases) {
    dovrik_test_pty terminal(c.rows, c.cols, c.body);
    const bool ended = terminal.finish() == 0;
    const std::string screen = dovrik_test_screen(terminal.output, c.rows, c.cols);
    if (screen != c.screen) printf("# got\n%s# expected\n%s", screen.c_str(), c.screen.c_str());
    dovrik_test_ok(ended && screen == c.screen, c.name);
  }
}

void test_resize() {
  // \x37 is the digit 7. Written plainly after \x1b it would become part of that escape, since a
  // hexadecimal escape takes all hexadecimal digits that follow.
  static constexpr struct {
    const char* name;
    int cols;
    const char* tail;  // what is written after the resize
  } cases[] = {
      {"a wider terminal: drawn again over its own rows", 60,
       "\x1b[0m\x1b[4F\x1b\x37\x1b[K\x1b[C\x1b[J"},
      {"a narrower one, where boxes have wrapped: left alone", 20, "<1>"},
      {"the same size, after a stop: left alone", 40, "\x1b[1m<1>"},
  };
  for (const auto& c : cases) {
    dovrik_test_pty terminal(24, 40, resized);
    // Waiting for the "|" makes sure that the child has laid out its text at 40 columns before the
    // size changes.
    bool right = terminal.expect("two|");
    terminal.resize(24, c.cols);
    // Setting the size that a terminal already has raises no SIGWINCH on Linux, so this case sends
    // the signal itself.
    if (c.cols == 40) kill(terminal.child, SIGWINCH);
    terminal.type(c.cols == 40 ? "s\n" : "x\n");
    right &= terminal.expect(c.tail) && terminal.finish() == 0;
    dovrik_test_ok(right, c.name);
  }
}

// --- Without a terminal ---

struct capture_t : dovrik_output_t {
  std::string out, err;
};

// An inactive region whose answer lands in capture.out and everything else in capture.err. The
// region writes to capture, so the object must stay in place; a copy would also free the same
// region twice.
struct captured_t {
  capture_t capture = {};
  dovrik_lr_t* lr = dovrik_lr_alloc();

  captured_t() {
    capture.write_raw = [](dovrik_output_t* to, const char* bytes, size_t length) {
      static_cast<capture_t*>(to)->out.append(bytes, length);
    };
    capture.write_err = [](dovrik_output_t* to, const char* bytes, size_t length) {
      static_cast<capture_t*>(to)->err.append(bytes, length);
    };
    dovrik_lr_set_output(lr, &capture);
    dovrik_lr_turn_begin(lr);
  }
  ~captured_t() { dovrik_lr_free(lr); }
};

void test_plain_text() {
  static const struct {
    const char* name;
    std::string text;
    std::string out;
  } cases[] = {
      {"text and a table", std::string("**as** it\x1b[31m is\n\n") + table_text + "\x1b]0;t\aend",
       std::string("**as** it is\n\n") + drawn_table + "end\n"},
      {"a table whose first cell was written already", std::string("prefix ") + table_text,
       std::string("prefix ") + table_text},
      {"a table in fenced code", std::string("```\ncode\n") + table_text + "```\n",
       std::string("```\ncode\n") + table_text + "```\n"},
  };
  for (const auto& c : cases) {
    captured_t region;
    answer(region.lr, c.text);
    dovrik_lr_assistant_end(region.lr);
    dovrik_test_ok(region.capture.out == c.out, c.name);
  }

  // Many terminals show the family in two columns; counted one by one its members take eight.
  captured_t family;
  dovrik_lr_set_active(family.lr, 1);
  std::string text;
  for (int i = 0; i < 15; i++) text += "👨‍👩‍👧‍👦";
  answer(family.lr, text + "\n");
  // At two columns each, fifteen families take 30 columns, at eight 120. Counting low matters
  // because the region moves up over its rows: one too many would reach text that is not its own.
  dovrik_test_ok(dovrik_lr_total_rows(family.lr) == 1, "rows are rather counted too low");

  // Each region has a row still open when something else follows: a pending resize, a last row of
  // spaces only, and reasoning taken back. An inactive region cannot erase, so the reasoning stays
  // and the message comes below it.
  captured_t resized, blank, dropped;
  dovrik_lr_assistant_chunk(resized.lr, "open");
  dovrik_lr_mark_resize(resized.lr);
  dovrik_lr_assistant_end(resized.lr);
  dovrik_lr_set_active(blank.lr, 1);
  dovrik_lr_assistant_chunk(blank.lr, "list\n  ");
  dovrik_lr_assistant_end(blank.lr);
  dovrik_lr_reasoning_chunk(dropped.lr, "why");
  dovrik_lr_truncate(dropped.lr, 0);
  dovrik_test_ok(resized.capture.out == "open\n" && blank.capture.out == "list\n  \n" &&
                     dropped.capture.err == "why\n[The answer broke off and starts again:]\n",
                 "what follows open text begins on a line of its own");

  captured_t region;
  dovrik_lr_set_interactive(region.lr, 1);
  dovrik_lr_reasoning_chunk(region.lr, "why");
  dovrik_lr_assistant_chunk(region.lr, "because");
  // Looked at before anything closes the row: the answer has to appear as it arrives, not when its
  // line is complete.
  const bool at_once = region.capture.out == "because";
  dovrik_lr_current = region.lr;
  // Sent first but expected after "note": a message from another thread waits while "because" is
  // an open row, even through the next dovrik_lr_handle_resize. One from the main thread is
  // written without waiting.
  std::thread([] { dovrik_lr_notice("from afar\n"); }).join();
  dovrik_lr_handle_resize(region.lr);
  dovrik_lr_notice("note\n");
  dovrik_lr_handle_resize(region.lr);
  // Cleared while the region still exists; the pointer would otherwise outlive it at the end of
  // this function.
  dovrik_lr_current = nullptr;
  dovrik_lr_box_begin(region.lr, "sh", "ls", 0);
  // The length counts the escape sequences too: 5 bytes of colour, 2 of text and 4 of screen
  // clearing.
  dovrik_lr_diff_line(region.lr, "\x1b[31m+x\x1b[2J", 11, 1);
  dovrik_lr_box_finish(region.lr, 1, 0, "3ms");
  dovrik_lr_error(region.lr, "bad\x1b[2J");
  dovrik_lr_turn_summary(region.lr, 1, 2, 42, 0, 0);
  const std::string& err = region.capture.err;
  dovrik_test_ok(at_once && region.capture.out == "because\n" &&
                     err.starts_with("◆ r: why\nnote\nfrom afar\n") &&
                     err.find("│ +x ") != std::string::npos &&
                     err.find("bad\n\n◇ [↑1 ↓2 r:42 +") != std::string::npos &&
                     err.find('\x1b') == std::string::npos,
                 "everything but the answer goes to standard error, without escape sequences");
}

void test_boxes() {
  static constexpr struct {
    const char* name;
    dovrik_tool_box_t box;
    const char* drawn;
  } cases[] = {
      {"full",
       {40, false, false, 0},
       "╭─■ some_tool_name  its argument is… ■─╮\n"
       "│    1  { 가나다 }                     │\n"
       "│ aaaaaaaaaaaaaaaaaabbbbbbbbbbbbbbbbbb │\n"
       "│ b                                    │\n"
       "╰─▶ ✗ failed · 12ms · no such file … ◀─╯\n"
       "╭─■ x ■────────────────────────────────╮\n"
       "╰─▶ ✓ done ◀───────────────────────────╯\n"},
      {"compact",
       {40, false, true, 0},
       "╭─■ some_tool_name  its argument is long\n"
       "│    1  { 가나다 }\n"
       "│ aaaaaaaaaaaaaaaaaabbbbbbbbbbbbbbbbbbb\n"
       "╰─▶ ✗ failed · 12ms · no such file or d…\n"
       "╭─■ x\n"
       "╰─▶ ✓ done\n"},
      {"narrow",
       {20, false, false, 0},
       "  ■ some_tool_name\n"
       "│    1  { 가나다 }\n"
       "│ aaaaaaaaaaaaaaaaaa\n"
       "│ bbbbbbbbbbbbbbbbbb\n"
       "│ b\n"
       "  ✗ failed · 12ms ·…\n"
       "  ■ x\n"
       "  ✓ done\n"},
  };
  for (const auto& c : cases) {
    // The long line shows 37 characters, 18 and 19, once its control characters are gone. The full
    // box has room for 36 and wraps one "b", the compact one holds them all without its right
    // border, and the narrow one breaks after every 18. The tab comes after six columns, border
    // included, and becomes two spaces up to column 8.
    const std::string drawn =
        dovrik_tool_box_header(c.box, "some_tool_name", "its argument is long") +
        dovrik_tool_box_line(c.box, "   1\t{ 가나다 }", false) +
        dovrik_tool_box_line(c.box, std::string(18, 'a') + "\x1b=\x7f" + std::string(19, 'b'),
                             false) +
        dovrik_tool_box_footer(c.box, false, "12ms · no such file or directory") +
        dovrik_tool_box_header(c.box, "x", "") + dovrik_tool_box_footer(c.box, true, "");
    if (drawn != c.drawn) printf("# got\n%s# expected\n%s", drawn.c_str(), c.drawn);
    dovrik_test_ok(drawn == c.drawn, c.name);
  }
}

}  // namespace

int test_live_region() {
  // The sum of 6 screens, 3 resizes, 6 checks of plain text and 3 boxes; a new case has to raise
  // it.
  dovrik_test_plan(18);
  // Set before the first child starts, as children inherit the environment. The box characters
  // need UTF-8, a "dumb" terminal would keep the region inactive, and a set DOVRIK_BOX_WIDTH would
  // change the expected widths.
  setenv("LC_ALL", "C.UTF-8", 1);
  setenv("TERM", "xterm", 1);
  unsetenv("DOVRIK_ASCII");
  unsetenv("DOVRIK_BOX_WIDTH");
  dovrik_term_forget_decisions();
  test_screens();
  test_resize();
  test_plain_text();
  test_boxes();
  return dovrik_test_done();
}

// term/live_region.h — the part of the terminal that one turn of the agent writes into: the answer
// as it streams, the reasoning, tool boxes, messages and the statistics line.
//
// The region remembers what it wrote, so that it can draw it again: after a resize, when an answer
// holds a table, and when a preview is taken back. It goes up only over rows that it knows to be
// its own; what stood on the screen before it is never touched.
//
// Answers go to standard output, everything else to standard error; reasoning goes to standard
// output on a terminal only. Text from outside loses what could drive a terminal: colours are all
// that an active region lets through, an inactive one writes no escape sequence at all.
//
// All operations belong to the main thread and accept a null region.
#pragma once

#include <cstddef>

struct dovrik_lr_t;
struct dovrik_output_t;

enum {
  DOVRIK_ERR_LR_INACTIVE = -1511,
  DOVRIK_ERR_LR_EMPTY = -1512,
};

// The region of this process, null when there is none. Its owner sets and clears it.
extern dovrik_lr_t* dovrik_lr_current;

// Null when memory runs out.
dovrik_lr_t* dovrik_lr_alloc();
void dovrik_lr_free(dovrik_lr_t* lr);

// Active: drawing with styles and cursor movement. For when standard output and standard error are
// both terminals; stays off on a "dumb" one.
void dovrik_lr_set_active(dovrik_lr_t* lr, int on);
int dovrik_lr_is_active(const dovrik_lr_t* lr);
// Interactive: marks reasoning and shows statistics.
void dovrik_lr_set_interactive(dovrik_lr_t* lr, int on);
int dovrik_lr_is_interactive(const dovrik_lr_t* lr);
// Compact: tool boxes without a right border.
void dovrik_lr_set_compact(dovrik_lr_t* lr, int on);

// Sends all bytes to this output instead of the standard streams; it stays the caller's.
void dovrik_lr_set_output(dovrik_lr_t* lr, dovrik_output_t* output);
// Rows kept free at the bottom of the screen, at least 3.
void dovrik_lr_set_min_rows(dovrik_lr_t* lr, int rows);

// Forgets the last turn; what it wrote stays on the screen.
void dovrik_lr_turn_begin(dovrik_lr_t* lr);

// Pieces of text as they arrive. Null and empty text is ignored.
void dovrik_lr_assistant_chunk(dovrik_lr_t* lr, const char* text);
void dovrik_lr_assistant_end(dovrik_lr_t* lr);
void dovrik_lr_reasoning_chunk(dovrik_lr_t* lr, const char* text);
void dovrik_lr_reasoning_end(dovrik_lr_t* lr);

// A tool's box. Kinds: 0 tool, 1 info, 2 warning, 3 error. `stream` non-zero marks lines of a
// second stream. Diff lines have the kinds of dovrik_presenter_t::tool_diff_line; empty ones are
// ignored.
void dovrik_lr_box_begin(dovrik_lr_t* lr, const char* name, const char* summary, int kind);
void dovrik_lr_box_line(dovrik_lr_t* lr, const char* text, size_t length, int stream);
void dovrik_lr_diff_line(dovrik_lr_t* lr, const char* text, size_t length, int kind);
void dovrik_lr_box_input_prompt(dovrik_lr_t* lr, int seconds_left);
void dovrik_lr_box_finish(dovrik_lr_t* lr, int ok, long elapsed_ms, const char* summary);

// Many lines of a box appear together, the last ones at the end of this scope: what stands at the
// bottom of the screen is then drawn once behind some hundred of them, and not behind each.
class dovrik_lr_gather_t {
 public:
  explicit dovrik_lr_gather_t(dovrik_lr_t* lr);
  ~dovrik_lr_gather_t();
  dovrik_lr_gather_t(const dovrik_lr_gather_t&) = delete;
  dovrik_lr_gather_t& operator=(const dovrik_lr_gather_t&) = delete;

 private:
  dovrik_lr_t* lr_;
};

// Messages of one or more lines.
void dovrik_lr_info(dovrik_lr_t* lr, const char* text);
void dovrik_lr_warning(dovrik_lr_t* lr, const char* text);
void dovrik_lr_error(dovrik_lr_t* lr, const char* text);
void dovrik_lr_separator(dovrik_lr_t* lr);  // an empty row

// An info message from anywhere, on any thread: in the process's region, once text and boxes there
// are complete when it comes from another thread; without a region on standard error. Written past
// the region, it would stand in the middle of a line, or between rows that the region counts.
void dovrik_lr_notice(const char* text);

// What the turn took. Nothing without tokens or in a region that is not interactive.
void dovrik_lr_turn_summary(dovrik_lr_t* lr, int tokens_in, int tokens_out, int tokens_reasoning,
                            int rounds, int tokens_cached);

// Positions for taking drawn blocks back: the count before they were drawn. Those that have
// scrolled off the screen, or went to a file, stay there; a line tells that such text is void.
size_t dovrik_lr_block_count(const dovrik_lr_t* lr);
void dovrik_lr_truncate(dovrik_lr_t* lr, size_t count);

// Rows that the region moved down and can still reach.
int dovrik_lr_total_rows(const dovrik_lr_t* lr);

// Whether the cursor waits behind a full row for the next character.
bool dovrik_lr_row_is_full(const dovrik_lr_t* lr);

// Asks the next dovrik_lr_handle_resize to look at the terminal. Resizes do so themselves. For
// after another program had the terminal: what it left there is never drawn over.
void dovrik_lr_mark_resize(dovrik_lr_t* lr);

// Fits the region to a changed terminal. For moments when the cursor stands where the region left
// it. Returns 0 when it was drawn again, 1 when it had to stay as it was, 2 when there was nothing
// to do, else one of the codes above.
int dovrik_lr_handle_resize(dovrik_lr_t* lr);

// Columns that boxes and tables take: 40 to 120 by DOVRIK_BOX_WIDTH, else up to 120 by the
// terminal.
int dovrik_lr_box_width();

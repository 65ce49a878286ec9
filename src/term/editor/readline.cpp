#include "term/editor/readline.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/io_interrupt.h"
#include "base/utf8.h"
#include "platform/shim.h"
#include "term/editor/readline_keys.h"
#include "term/line_input.h"
#include "term/output.h"
#include "term/screen.h"
#include "term/term_state.h"
#include "term/terminal.h"

namespace {

using result_t = dovrik_readline_result_t;

constexpr result_t goes_on = DOVRIK_READLINE_GOES_ON;
constexpr int idle_ms = 250;      // between two poll steps
constexpr int answer_ms = 1000;   // for a question to the terminal
constexpr int least_columns = 4;  // of the widest character

// The terminal for the time of one read.
class reading_t {
 public:
  explicit reading_t(dovrik_readline_t* editor) : e_(editor), extra_fd_(editor->extra_fd) {
    termios settings;
    if (tcgetattr(STDIN_FILENO, &settings) == 0) {
      settings.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO | IEXTEN);
      settings.c_iflag &= ~static_cast<tcflag_t>(ICRNL);  // or a pasted CR LF were two lines
      settings.c_cc[VMIN] = 1;
      settings.c_cc[VTIME] = 0;
      raw_ = dovrik_term_mode_push(&settings) == 0;
    }
    if (raw_) dovrik_term_kitty_keyboard_push(stdout);
    dovrik_term_drain_resize();
    dovrik_term_run_poll_hook();
    e_->redraw_pending = false;  // nothing is drawn yet
    dovrik_screen_register(&widget, this);
  }
  ~reading_t() {
    dovrik_screen_unregister(&widget, this);
    if (!raw_) return;
    dovrik_term_kitty_keyboard_pop(stdout);
    dovrik_out_flush(stdout);
    dovrik_term_mode_pop();
  }
  reading_t(const reading_t&) = delete;
  reading_t& operator=(const reading_t&) = delete;

  result_t run() {
    take_size();
    result_t result;
    while ((result = step()) == goes_on) {
    }
    if (result == DOVRIK_READLINE_SHORTCUT) {
      e_->out += e_->picture.draw({"", "", 0, "", e_->columns, e_->rows});
      flush();
    } else {
      e_->searching = false;
      draw(true);
      if (result == DOVRIK_READLINE_ACCEPTED) dovrik_readline_unroll(e_);
      flush();
      dovrik_flag_set(dovrik_out_midline_flag(stdout), 1);
      if (result != DOVRIK_READLINE_INTERRUPTED) dovrik_out_putc(stdout, '\n');
    }
    dovrik_screen_note_line(0);
    dovrik_out_flush(stdout);
    return result;
  }

 private:
  static void on_resize(void* reading) { static_cast<reading_t*>(reading)->resized_ = true; }
  static constexpr dovrik_screen_widget_ops_t widget = {on_resize};

  void take_size() {
    e_->columns = std::max(least_columns, dovrik_term_columns() ?: 80);
    e_->rows = dovrik_term_usable_rows();
  }

  void flush() {
    dovrik_out_frame(e_->out);
    e_->out.clear();
    if (std::exchange(e_->erased, false) && e_->redraw_hook) e_->redraw_hook();
  }

  // Where the terminal has put the cursor, from 1. 0 when it doesn't say. Keys are left for later.
  int ask_column() {
    std::string& bytes = e_->inputs[0].bytes;
    const int64_t deadline = dovrik_platform_monotonic_ms() + answer_ms;
    dovrik_out_frame("\x1b[6n");
    for (int64_t left; answers_ && (left = deadline - dovrik_platform_monotonic_ms()) > 0;) {
      pollfd input = {STDIN_FILENO, POLLIN, 0};
      if (poll(&input, 1, static_cast<int>(left)) <= 0) continue;
      if (!take_bytes(STDIN_FILENO, &e_->inputs[0])) return 0;
      for (size_t at = 0; (at = bytes.find("\x1b[", at)) != bytes.npos; at++) {
        int column = 0, length = 0;
        if (sscanf(&bytes[at], "\x1b[%*d;%dR%n", &column, &length) != 1 || length == 0) continue;
        bytes.erase(at, static_cast<size_t>(length));
        answered_ = true;
        return column;
      }
    }
    answers_ = answered_;  // one that has answered before is only busy
    return 0;
  }

  // The cursor's row in the picture now. -1 when the terminal has lost the cursor's place while it
  // wrapped the lines anew.
  int find_row(int old_columns) {
    const int columns = e_->columns;
    const dovrik_readline_place_t before = e_->picture.cursor();
    if (!dovrik_screen_rewraps()) return before.row;
    const dovrik_readline_place_t at = e_->picture.cursor_at(columns);
    if (columns == old_columns || !answers_ ||
        (at.row == before.row && e_->picture.line_columns() <= std::min(columns, old_columns)))
      return at.row;
    const int unmoved = std::min(before.col, columns - 1);
    for (int tries = 0; tries < 3; tries++) {  // it may still be at work on the new size
      const int column = ask_column() - 1;
      if (column < 0) return answers_ ? -1 : at.row;
      // Behind a full row the cursor may stand on the last column or in the next row.
      if (column == std::min(at.col, columns - 1) || (column == 0 && at.col == columns))
        return at.row;
      // Kitty erases a prompt instead, and leaves the cursor at the start of its old row.
      if (column == 0) return before.row;
      // Not all count the columns alike that wide letters leave free at the edge.
      if (column != unmoved && abs(column - at.col) <= at.row + 1) return at.row;
      usleep(50'000);
    }
    return -1;
  }

  void draw(bool last) {
    if (dovrik_term_state_given_back()) return;
    const int stops = dovrik_term_state_stops();
    const bool stopped = std::exchange(stops_, stops) != stops;
    if (stopped) e_->picture.forget();
    const bool resized = std::exchange(resized_, false);
    if (std::exchange(e_->redraw_pending, false) || resized || stopped) {
      const int old_columns = e_->columns, old_rows = e_->rows;
      take_size();
      const int row = find_row(old_columns);
      if (row < 0 && dovrik_flag_get(&dovrik_term_resize_pending)) {  // or it moved once more
        e_->columns = old_columns;
        resized_ = true;
        return;
      }
      // What stands above is left alone where it can be: a terminal may have wrapped it anew
      // already and tell so later. With the news of a new size, kitty has erased the whole line.
      if (!resized && e_->picture.rows() > 0 && e_->picture.rows() < std::min(old_rows, e_->rows)) {
        e_->picture.forget_rest();
      } else {
        e_->out += e_->picture.start_over(row);
        e_->erased = true;
      }
      stale_ = true;
    }
    if (stale_ || last || !e_->badge.empty()) dovrik_readline_draw(e_, last);
    stale_ = false;
    flush();
    dovrik_screen_note_line(e_->picture.line_columns());
  }

  result_t feed() {
    for (auto& input : e_->inputs) {
      if (input.bytes.empty()) continue;
      const size_t before = input.bytes.size();
      const bool quiet = dovrik_platform_monotonic_ms() - input.touched_ms >= DOVRIK_KEY_WAIT_MS;
      const result_t result = dovrik_readline_feed(e_, &input, quiet && !arrived_);
      stale_ |= input.bytes.size() != before;
      e_->from_extra = &input == &e_->inputs[1];
      if (result != DOVRIK_READLINE_SUSPENDED && result != goes_on) return result;
      // Who types elsewhere has no shell that could bring the process back.
      if (result == DOVRIK_READLINE_SUSPENDED && !e_->from_extra) kill(0, SIGTSTP);
    }
    return goes_on;
  }

  // False at the end of that input.
  bool take_bytes(int fd, dovrik_readline_t::input_t* input) {
    char block[16384];
    const ssize_t n = read(fd, block, sizeof block);
    if (n <= 0) return n < 0 && (errno == EINTR || errno == EAGAIN);
    input->bytes.append(block, static_cast<size_t>(n));
    input->touched_ms = dovrik_platform_monotonic_ms();
    return arrived_ = true;
  }

  result_t step() {
    if (e_->interrupt_flag && dovrik_flag_get(e_->interrupt_flag))
      return DOVRIK_READLINE_INTERRUPTED;
    if (const result_t result = feed(); result != goes_on) return result;
    arrived_ = false;
    pollfd inputs[] = {{STDIN_FILENO, POLLIN, 0}, {extra_fd_, POLLIN, 0}};
    int ready = poll(inputs, 2, 0);
    if (ready == 0) {  // a picture that the next key would change at once is not worth drawing
      dovrik_term_drain_resize();
      dovrik_term_run_poll_hook();
      draw(false);
      const bool unfinished = !e_->inputs[0].bytes.empty() || !e_->inputs[1].bytes.empty();
      ready = poll(inputs, 2, unfinished ? DOVRIK_KEY_WAIT_MS : idle_ms);
    }
    if (ready <= 0) return ready == 0 || errno == EINTR ? goes_on : DOVRIK_READLINE_ENDED;
    if (inputs[1].revents && !take_bytes(extra_fd_, &e_->inputs[1])) extra_fd_ = -1;
    if (inputs[0].revents && !take_bytes(STDIN_FILENO, &e_->inputs[0]))
      return DOVRIK_READLINE_ENDED;
    return goes_on;
  }

  dovrik_readline_t* e_;
  int extra_fd_;
  int stops_ = dovrik_term_state_stops();
  bool raw_ = false;
  bool stale_ = true;     // the record differs from the picture
  bool resized_ = false;  // since the last drawing
  bool arrived_ = false;  // the last step read something
  bool answers_ = true;   // the terminal tells where its cursor is
  bool answered_ = false;
};

bool read_plainly(const dovrik_readline_t* editor, std::string_view prompt, std::string* line) {
  dovrik_out_write(stdout, prompt.data(), prompt.size());
  dovrik_out_flush(stdout);
  dovrik_line_buf_t buf = {};
  const int rc = dovrik_tools_read_plain_line(&buf, 0);
  const bool got = rc == 0 || (rc == DOVRIK_LINE_FAILED && buf.len > 0);
  if (got && buf.data) dovrik_utf8_mask(buf.data);
  if (got) *line = buf.data ? buf.data : "";
  free(buf.data);
  const bool interrupted = editor->interrupt_flag && dovrik_flag_get(editor->interrupt_flag);
  if (!got && !interrupted) dovrik_out_putc(stdout, '\n');
  dovrik_flag_set(dovrik_out_midline_flag(stdout), interrupted);
  return got;
}

}  // namespace

bool dovrik_readline_edits() {
  return dovrik_term_is_tty(STDIN_FILENO) && dovrik_term_stream_is_tty(stdout) &&
         !dovrik_term_is_dumb();
}

bool dovrik_readline_read(dovrik_readline_t* editor, std::string_view prompt, std::string* line) {
  dovrik_readline_reset(editor, prompt);
  if (!dovrik_readline_edits()) return read_plainly(editor, prompt, line);
  const result_t result = reading_t(editor).run();
  editor->suggestion.clear();
  if (result == DOVRIK_READLINE_INTERRUPTED) {
    for (auto& input : editor->inputs) input = {};
    if (editor->interrupt_flag) dovrik_flag_set(editor->interrupt_flag, 1);
  }
  if (result != DOVRIK_READLINE_ACCEPTED && result != DOVRIK_READLINE_SHORTCUT) return false;
  *line = editor->text;
  return true;
}

void dovrik_readline_highlight(const dovrik_readline_t* editor) {
  const int width = editor->columns, drawn = editor->picture.rows();
  if (!dovrik_term_has_color() || drawn == 0 || drawn >= editor->rows) return;
  const std::string bar = dovrik_style_bar();
  std::string block = "\r\x1b[" + std::to_string(drawn) + "A" + bar;
  int col = 0;
  const auto end_line = [&] {
    if (std::exchange(col, 0) < width)
      block += "\x1b[K";  // it would take a full row's last character
    block.append(dovrik_style_reset()).append("\r\n");
  };
  const auto put = [&](size_t, const dovrik_readline_cell_t& cell, dovrik_readline_place_t at) {
    if (cell.shown.starts_with('\x1b'))
      return;  // the prompt's colours suit the screen, not the bar
    if (at.col < col) block.append(static_cast<size_t>(width - col), ' ');
    block += cell.shown;
    col = at.col + cell.width;
    if (cell.shown.empty()) end_line();
    if (cell.shown.empty()) block += bar;
  };
  const auto start = dovrik_readline_walk(editor->prompt, true, width, {0, 0}, put);
  dovrik_readline_walk(editor->text, false, width, start, put);
  end_line();
  dovrik_out_frame(block + "\x1b[K");  // the editor may have taken one row more
}

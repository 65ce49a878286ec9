/*
 * Replays what a program wrote to a terminal and gives back the resulting text or the cursor's
 * position. The bytes are cut into escape sequences, control characters and printable characters,
 * whose handlers change one shared state: the cursor, the scroll region and a list of lines whose
 * last part is the visible screen. Lines that scroll off stay in front of that part. Both entry
 * points start with an empty terminal, so the bytes must reach back to the program's start.
 */
#include "selftest/screen_model.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "base/utf8.h"
#include "term/text_width.h"

namespace {

class screen_t {
 public:
  screen_t(int rows, int cols) : rows_(rows), cols_(cols), lines_(static_cast<size_t>(rows)) {}

  // Rows and columns count from 1 here. Behind a full row of 80 columns col_ is 80, and the report
  // names column 80, the last one.
  std::string cursor_report() const {
    return "\x1b[" + std::to_string(row_ + 1) + ";" +
           std::to_string(std::min(col_, cols_ - 1) + 1) + "R";
  }

  void put(std::string_view bytes) {
    for (size_t i = 0; i < bytes.size();) {
      const char c = bytes[i];
      if (c == '\x1b') {
        const size_t n = dovrik_term_escape_length(&bytes[i], bytes.size() - i);
        escape(bytes.substr(i, n));
        i += n;
      } else if (static_cast<unsigned char>(c) < ' ') {
        control(c);
        i++;
      } else {
        uint32_t cp = 0;
        const size_t n = dovrik_utf8_decode(&bytes[i], bytes.size() - i, &cp);
        print(bytes.substr(i, n), dovrik_term_codepoint_width(cp));
        i += n;
      }
    }
  }

  std::string text() const {
    std::string all;
    for (const auto& line : lines_) {
      std::string row;
      for (const std::string& cell : line) row += cell;
      all.append(row, 0, row.find_last_not_of(' ') + 1) += '\n';
    }
    return all.substr(0, all.find_last_not_of('\n') + 1) + '\n';
  }

 private:
  // A cell holds the bytes of one character; a wide one is followed by an empty cell. A line can
  // be shorter than the screen is wide.
  struct line_t : std::vector<std::string> {
    bool wraps = false;  // it goes on in the next row
  };

  line_t& line() { return lines_[top_ + static_cast<size_t>(row_)]; }

  void move_to(int row, int col) {
    row_ = std::clamp(row, 0, rows_ - 1);
    col_ = std::clamp(col, 0, cols_ - 1);
  }

  // On the region's last row a new line goes in below the cursor and top_ moves on by one, so the
  // rows beneath the region keep their place. With region_end_ 22 and top_ 0 the new line is
  // lines_[22], which is then row 21 of the screen.
  void line_feed() {
    if (row_ + 1 == region_end_)
      lines_.emplace(lines_.begin() + static_cast<ptrdiff_t>(top_++) + region_end_);
    else if (row_ + 1 < rows_)
      row_++;
  }

  // What tmux does with a screen that is erased from its first cell on.
  void keep_screen() {
    const auto shown = lines_.begin() + static_cast<ptrdiff_t>(top_);
    const auto last = std::find_if(lines_.rbegin(), std::make_reverse_iterator(shown),
                                   [](const line_t& l) { return !l.empty(); });
    // The copy is needed because insert() may not take a range of the vector it changes. On an
    // empty screen last.base() equals shown, and nothing is added.
    const std::vector<line_t> kept(shown, last.base());
    lines_.insert(shown, kept.begin(), kept.end());
    top_ += kept.size();
  }

  // Wraps the lines anew. The cursor stays with its character, or behind the last one.
  void resize(int rows, int cols) {
    // Rows joined by wraps first become whole lines again. A cursor in column 5 behind a wrapped
    // row of 80 cells gets offset 85, and at 50 columns it lands in the second row, column 35.
    std::vector<line_t> old(1);
    size_t line = 0, offset = 0;  // of the cursor
    for (size_t i = 0; i < lines_.size(); i++) {
      if (i == top_ + static_cast<size_t>(row_)) {
        line = old.size() - 1;
        offset = old.back().size() + static_cast<size_t>(col_);
        lines_[i].resize(std::max(lines_[i].size(), static_cast<size_t>(col_)), " ");
      }
      old.back().insert(old.back().end(), lines_[i].begin(), lines_[i].end());
      if (!lines_[i].wraps) old.emplace_back();
    }
    while (old.size() > line + 1 && old.back().empty()) old.pop_back();

    lines_.clear();
    size_t row = 0;
    for (const line_t& cells : old) {
      lines_.emplace_back();
      for (size_t i = 0; i <= cells.size(); i++) {
        // The round behind the last cell has width 0 and finds a cursor that stands there. A wide
        // character asks for 2, so that it isn't parted from its empty cell.
        const size_t width = i == cells.size()                              ? 0
                             : i + 1 < cells.size() && cells[i + 1].empty() ? 2
                                                                            : 1;
        if (lines_.back().size() + width > static_cast<size_t>(cols)) {
          lines_.back().wraps = true;
          lines_.emplace_back();
        }
        if (&cells == &old[line] && i == offset) {
          row = lines_.size() - 1;
          col_ = static_cast<int>(lines_.back().size());
        }
        if (width > 0) lines_.back().push_back(cells[i]);
      }
    }
    rows_ = region_end_ = rows;
    cols_ = cols;
    // The last lines become the screen: 30 lines in 24 rows give top_ 6. When there are fewer than
    // rows, top_ is 0 and empty lines are added below.
    top_ = lines_.size() - std::min(lines_.size(), static_cast<size_t>(rows));
    row_ = std::max(0, static_cast<int>(row) - static_cast<int>(top_));
    lines_.resize(top_ + static_cast<size_t>(rows));
  }

  void control(char c) {
    if (c == '\n') line_feed();
    if (c == '\r') col_ = 0;
    if (c == '\b') move_to(row_, col_ - 1);
    if (c == '\t') move_to(row_, col_ / 8 * 8 + 8);
  }

  // A full row wraps when the next character comes.
  void print(std::string_view bytes, int width) {
    if (width == 0) return;
    if (col_ + width > cols_ && !wraps_) move_to(row_, cols_ - width);
    if (col_ + width > cols_) {
      // Set before line_feed(), since line() may name another row afterwards. resize() joins rows
      // by this mark.
      line().wraps = true;
      line_feed();
      col_ = 0;
    }
    const auto end = static_cast<size_t>(col_ + width);
    if (line().size() < end) line().resize(end, " ");
    line()[static_cast<size_t>(col_)] = bytes;
    if (width == 2) line()[end - 1] = "";
    col_ += width;
  }

  void escape(std::string_view sequence) {
    if (sequence == "\x1b\x37") saved_row_ = row_, saved_col_ = col_;
    if (sequence == "\x1b\x38") move_to(saved_row_, saved_col_);
    if (sequence == "\033D") line_feed();
    if (sequence.size() < 3 || sequence[1] != '[') return;
    // "\x1b[12;5H" leaves "12;5" here, which moves the cursor to row_ 11 and col_ 4. For the moves
    // a missing number or 0 counts as 1.
    const std::string parameters(sequence.substr(2, sequence.size() - 3));
    const int number = atoi(parameters.c_str()), n = std::max(1, number);
    const size_t second = parameters.find(';');
    const auto cut = [&](line_t& l) {
      l.resize(std::min(l.size(), static_cast<size_t>(col_)));
      l.wraps = false;
    };
    switch (sequence.back()) {
      case 'A':
        return move_to(row_ - n, col_);
      case 'B':
        return move_to(row_ + n, col_);
      case 'C':
        return move_to(row_, col_ + n);
      case 'F':
        return move_to(row_ - n, 0);
      case 'G':
        return move_to(row_, n - 1);
      case 'H':
        return move_to(n - 1, second == std::string::npos ? 0 : atoi(&parameters[second + 1]) - 1);
      case 'r':
        region_end_ = second == std::string::npos ? rows_ : atoi(&parameters[second + 1]);
        region_end_ = std::min(region_end_, rows_);
        return move_to(0, 0);
      case 'h':
      case 'l':
        if (parameters == "?7") wraps_ = sequence.back() == 'h';
        return;
      case 'J':
        // The copy must be made before cut() and the loop empty the rows.
        if (row_ == 0 && col_ == 0) keep_screen();
        cut(line());
        for (size_t i = top_ + static_cast<size_t>(row_) + 1; i < lines_.size(); i++)
          lines_[i] = {};
        return;
      case 'K':
        if (number != 2) return cut(line());
        line().assign(static_cast<size_t>(cols_), " ");  // some take such a row for full
        return;
      case 't':
        // "8;30;100" gives 30 rows and 100 columns.
        if (number == 8) resize(atoi(&parameters[2]), atoi(&parameters[parameters.rfind(';') + 1]));
        return;
    }
  }

  int rows_, cols_;
  int region_end_ = rows_;  // the rows below it don't scroll
  bool wraps_ = true;
  std::vector<line_t> lines_;  // those that scrolled off, then the screen
  // lines_.size() stays top_ + rows_, which line() relies on; what adds lines must move top_
  // along.
  size_t top_ = 0;             // the screen's first line
  int row_ = 0, col_ = 0, saved_row_ = 0, saved_col_ = 0;
};

}  // namespace

std::string dovrik_test_screen(std::string_view bytes, int rows, int cols) {
  screen_t screen(rows, cols);
  screen.put(bytes);
  return screen.text();
}

std::string dovrik_test_cursor_report(std::string_view bytes, int rows, int cols) {
  screen_t screen(rows, cols);
  screen.put(bytes);
  return screen.cursor_report();
}

// term/editor/readline_picture.h — what the line editor has on the screen, and the bytes that turn
// that into the next picture.
//
// Only what differs is written. Long lines are left to the terminal to wrap, so that they are
// copied as one and follow a resize.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "term/editor/readline_layout.h"

struct dovrik_readline_view_t {
  std::string_view prompt;  // may hold styles
  std::string_view text;
  size_t cursor;
  std::string_view ghost;  // dim, behind the text
  int columns, rows;       // room on the screen; a longer text shows the part with the cursor
};

class dovrik_readline_picture_t {
 public:
  std::string draw(const dovrik_readline_view_t& view);

  // Of a text that is taller than the room: all of it, from the picture's start on, so that what
  // has no room goes to the scrollback. Empty for any other. Nothing can be drawn over that.
  std::string unroll(const dovrik_readline_view_t& view);

  // Nothing of it is on the screen any more; the next one starts in the cursor's row.
  void forget() { *this = {}; }

  // What stood behind the cursor isn't there any more. The next drawing writes it again.
  void forget_rest();

  // Columns before the cursor in its line, wrapped or not.
  int line_columns() const;

  // Where the cursor goes, from the picture's start, when a terminal of that width wraps all anew:
  // it stays with its character, or behind the last one, then perhaps in column `columns`.
  dovrik_readline_place_t cursor_at(int columns) const;

  // The terminal has another size now, and the cursor is in this row of what it made of the
  // picture. Returns the way to its start, or none when the row isn't known (-1): what is above
  // could be another's. The next drawing is whole and erases all below it.
  std::string start_over(int row);

  dovrik_readline_place_t cursor() const { return cursor_; }
  int rows() const { return static_cast<int>(rows_.size()); }

 private:
  struct row_t {
    std::string bytes;
    int width = 0;
    bool wraps = false;                   // it is full and the line goes on
    size_t plain_from = 0, plain_to = 0;  // the text's share of the bytes, where no style holds
  };

  static std::vector<row_t> rows_of(const dovrik_readline_view_t& view, int first);
  static size_t common_start(const row_t& a, const row_t& b, int columns);
  void move(dovrik_readline_place_t to, std::string* out);
  void write_rows(const std::vector<row_t>& rows, size_t first, size_t skipped, int columns,
                  std::string* out);

  std::vector<row_t> rows_;
  dovrik_readline_place_t cursor_ = {0, -1};  // within them; a column of -1 is unknown
  bool erase_below_ = false;
};

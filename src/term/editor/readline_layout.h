// term/editor/readline_layout.h — where the characters of an edited text stand on the screen.
//
// Rows and columns count from 0. The text is valid UTF-8; whatever would steer the terminal is
// shown as something that doesn't: a tab as blanks, other control characters as "^X".
#pragma once

#include <cstddef>
#include <string_view>

struct dovrik_readline_place_t {
  int row, col;
  bool operator==(const dovrik_readline_place_t&) const = default;
};

// One character as it is drawn. A line feed shows nothing.
struct dovrik_readline_cell_t {
  size_t length;  // of its bytes in the text
  std::string_view shown;
  int width;
};

// The character that `text` starts with. `styled`: escape sequences pass, without width.
dovrik_readline_cell_t dovrik_readline_cell(std::string_view text, bool styled);

// Calls visit(offset, cell, place) for every character of a text that starts at `at`. Returns the
// place behind the last, whose column is `width` when that has filled its row.
template <class Visit>
dovrik_readline_place_t dovrik_readline_walk(std::string_view text, bool styled, int width,
                                             dovrik_readline_place_t at, Visit visit) {
  for (size_t i = 0; i < text.size();) {
    const char c = text[i];
    const dovrik_readline_cell_t cell = c >= ' ' && c < 127
                                            ? dovrik_readline_cell_t{1, {&text[i], 1}, 1}
                                            : dovrik_readline_cell(text.substr(i), styled);
    if (at.col > 0 && at.col + cell.width > width) at = {at.row + 1, 0};
    visit(i, cell, at);
    at = c == '\n' ? dovrik_readline_place_t{at.row + 1, 0}
                   : dovrik_readline_place_t{at.row, at.col + cell.width};
    i += cell.length;
  }
  return at;
}

// Where the cursor shows when it stands at a byte of the text.
dovrik_readline_place_t dovrik_readline_layout(std::string_view prompt, std::string_view text,
                                               size_t cursor, int width);

// The byte whose place is nearest to `place` in its row; npos when the text has no such row.
size_t dovrik_readline_pos_at_visual(std::string_view prompt, std::string_view text, int width,
                                     dovrik_readline_place_t place);

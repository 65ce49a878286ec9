// term/text_layout.h — brings text into rows of a given width.
#pragma once

#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

// Columns of one line. Colours take none.
int dovrik_text_columns(std::string_view text);

// Text from outside as one line for `stream`: filtered, with blanks for tabs and line feeds.
std::string dovrik_text_line(FILE* stream, std::string_view text, bool colors);

// The same in at most `columns` columns. A line that is too long loses its colours and ends in "…".
std::string dovrik_text_fit(FILE* stream, std::string_view text, bool colors, int columns);

// Breaks a line without colours into rows of at most `width` columns, at blanks where it can.
// Blanks around a break are dropped. An empty line has no row.
std::vector<std::string_view> dovrik_text_wrap(std::string_view line, int width);

// Length of a name such as __init__, __FILE__ or __int128 that `text` starts with, 0 when there is
// none: "__Note__" and "__see below__" are marked text.
size_t dovrik_text_special_name(std::string_view text);

// Whether two "*", "~" or "_" between `previous` and `rest` may begin a style. They stand for
// themselves before a blank, in powers and in file patterns: "a ** b", "2**8", "src/**/x".
bool dovrik_text_opens_style(char previous, std::string_view rest);

// Letters and digits; characters outside ASCII count as letters.
inline bool dovrik_text_is_word(char c) {
  return (c >= '0' && c <= '9') || ((c | 32) >= 'a' && (c | 32) <= 'z') || (c & 0x80);
}

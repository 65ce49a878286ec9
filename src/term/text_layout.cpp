/*
 * Measures, cuts and wraps single lines for the terminal, and tells names and operators from marks
 * of style. Foreign text is filtered, then its glyphs are adapted to the stream, and only then is
 * it measured, so the width is that of the printed text. Cutting and wrapping share
 * bytes_that_fit, which counts escape sequences as text and therefore needs lines without colours.
 */
#include "term/text_layout.h"

#include <algorithm>
#include <cctype>
#include <climits>

#include "base/utf8.h"
#include "term/foreign_text.h"
#include "term/output.h"
#include "term/terminal.h"

namespace {

constexpr size_t longest_name = 64;  // keeps "__a__a__a…" linear

// Bytes of the longest beginning that fits into `columns`.
size_t bytes_that_fit(std::string_view line, int columns) {
  size_t end = 0;
  while (end < line.size()) {
    uint32_t cp = 0;
    const size_t n = dovrik_utf8_decode(&line[end], line.size() - end, &cp);
    // A single byte takes one column, whether it is ASCII or not valid UTF-8. Characters of no
    // width still join a full row, as the count stays at 0.
    columns -= n == 1 ? 1 : dovrik_term_codepoint_width(cp);
    if (columns < 0) break;
    end += n;
  }
  return end;
}

bool is_ascii_word(char c) {
  return !(c & 0x80) && dovrik_text_is_word(c);
}

}  // namespace

int dovrik_text_columns(std::string_view text) {
  int columns = 0;
  // INT_MAX keeps the line from wrapping. A line feed in it would start the count again at 0.
  dovrik_term_text_metrics(text.data(), text.size(), INT_MAX, 0, nullptr, &columns);
  return columns;
}

std::string dovrik_text_line(FILE* stream, std::string_view text, bool colors) {
  std::string line = dovrik_out_glyphs(stream, dovrik_text_filtered(text, colors));
  std::replace_if(
      line.begin(), line.end(), [](char c) { return c == '\n' || c == '\t'; }, ' ');
  return line;
}

std::string dovrik_text_fit(FILE* stream, std::string_view text, bool colors, int columns) {
  std::string line = dovrik_text_line(stream, text, colors);
  if (dovrik_text_columns(line) <= columns) return line;
  const std::string dots = dovrik_out_glyphs(stream, "…");
  // Measured after the glyphs are adapted. If the dots take 1 column, "abcdef" in 4 columns
  // becomes "abc" and the dots.
  const int room = columns - dovrik_text_columns(dots);
  if (room < 0) return "";
  if (colors) line = dovrik_text_line(stream, text, false);
  return line.substr(0, bytes_that_fit(line, room)) + dots;
}

std::vector<std::string_view> dovrik_text_wrap(std::string_view line, int width) {
  std::vector<std::string_view> rows;
  while (!line.empty()) {
    // Takes at least one character, even one wider than the row, or the loop would never end.
    size_t end = std::max(bytes_that_fit(line, width),
                          dovrik_utf8_decode(line.data(), line.size(), nullptr));
    // "hello world" at width 7 first ends behind "hello w"; the blank at 5 moves the end back to
    // "hello". A blank at 0 is no break, as it would give an empty row.
    if (end < line.size() && line[end] != ' ') {
      const size_t blank = line.rfind(' ', end);
      if (blank != std::string_view::npos && blank > 0) end = blank;
    }
    const std::string_view row = line.substr(0, end);
    rows.push_back(row.substr(0, row.find_last_not_of(' ') + 1));
    line.remove_prefix(end);
    line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
  }
  return rows;
}

size_t dovrik_text_special_name(std::string_view text) {
  const std::string_view start = text.substr(0, longest_name);
  const auto end = std::find_if_not(start.begin(), start.end(),
                                    [](char c) { return c == '_' || is_ascii_word(c); });
  const std::string_view name(start.begin(), end);
  if (name.size() < 5 || !name.starts_with("__")) return 0;
  // A name that fills the limit while the text goes on may be incomplete, so it counts as none.
  if (name.size() == longest_name && name.size() < text.size()) return 0;
  const auto has = [&](int (*kind)(int)) { return std::any_of(name.begin(), name.end(), kind); };
  // A closed name passes unless it mixes cases, an open one needs a digit or a further underscore:
  // "__int128" gives 8, "__see" gives 0.
  const bool special = name.ends_with("__") ? !has(islower) || !has(isupper)
                                            : has(isdigit) || name.find('_', 2) != name.npos;
  return special ? name.size() : 0;
}

bool dovrik_text_opens_style(char previous, std::string_view rest) {
  if (rest.empty() || isspace(static_cast<unsigned char>(rest[0]))) return false;
  if (previous == '/' || rest.starts_with("/*")) return false;
  // Letters outside ASCII don't count as word characters here, so a style may open right behind
  // them.
  return !is_ascii_word(previous) || !is_ascii_word(rest[0]);
}

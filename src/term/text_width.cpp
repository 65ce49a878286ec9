/*
 * Finds how many columns characters and whole texts take, looking code points up in a sorted table
 * of ranges. dovrik_term_text_metrics follows the cursor through wraps, tabs and line ends and
 * steps over escape sequences, while dovrik_term_str_summarize builds a short copy within limits
 * of both columns and bytes.
 */
#include "term/text_width.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "base/utf8.h"
#include "term/terminal.h"

namespace {

// Marks ranges whose width is the user's choice. dovrik_term_wcwidth puts that width in its place,
// so callers never get 255.
constexpr uint8_t ambiguous_width = 255;
struct range_t {
  uint32_t first, last;
  uint8_t columns;
};
// Sorted; what isn't listed takes one column.
constexpr range_t ranges[] = {
#include "term/text_width_table.inc"
};

bool is_control(uint32_t cp) {
  return cp < 32 || (cp >= 127 && cp < 160);
}

}  // namespace

int dovrik_term_wcwidth(uint32_t codepoint) {
  const int ambiguous = dovrik_term_ambiguous_width();
  if (codepoint < 0x300 && (codepoint < 0xA0 || ambiguous == 1)) return 1;
  // The first range that ends at or after the code point may still begin behind it: with ranges
  // 10–20 and 30–40, 25 finds the second one and takes one column.
  const range_t* range =
      std::lower_bound(std::begin(ranges), std::end(ranges), codepoint,
                       [](const range_t& r, uint32_t value) { return r.last < value; });
  if (range == std::end(ranges) || codepoint < range->first) return 1;
  return range->columns == ambiguous_width ? ambiguous : range->columns;
}

int dovrik_term_codepoint_width(uint32_t codepoint) {
  return is_control(codepoint) ? 0 : dovrik_term_wcwidth(codepoint);
}

// The first byte is taken to be Esc without a look. "\x1b[31mA" gives 5, since m is the first byte
// from 0x40 to 0x7E. What follows "]" ends with BEL or with Esc and a backslash; other sequences
// count as 2 bytes.
size_t dovrik_term_escape_length(const char* text, size_t length) {
  if (length < 2) return length;
  if (text[1] == '[') {
    for (size_t i = 2; i < length; i++)
      if (text[i] >= 0x40 && text[i] <= 0x7E) return i + 1;
    return length;
  }
  if (text[1] == ']') {
    for (size_t i = 2; i < length; i++) {
      if (text[i] == '\a') return i + 1;
      if (text[i] == '\x1b' && i + 1 < length && text[i + 1] == '\\') return i + 2;
    }
    return length;
  }
  return 2;
}

void dovrik_term_text_metrics(const char* text, size_t length, int width, int start_column,
                              int* rows, int* col) {
  if (width < 1) width = 80;
  int row = 0, column = start_column < 0 ? 0 : start_column;
  for (size_t i = 0; text && i < length;) {
    const unsigned char c = static_cast<unsigned char>(text[i]);
    if (c == 0x1b) {
      i += dovrik_term_escape_length(text + i, length - i);
      continue;
    }
    if (c < 32 || c == 127) {
      i++;
      if (c == '\n') row++;
      if (c == '\n' || c == '\r') column = 0;
      // A tab stops at the last column and never wraps.
      if (c == '\t') column = std::max(column, std::min(column / 8 * 8 + 8, width - 1));
      continue;
    }
    int columns = 1;
    if (c < 0x80) {
      i++;
    } else {
      uint32_t cp = 0;
      const size_t n = dovrik_utf8_decode(text + i, length - i, &cp);
      if (n > 1) columns = dovrik_term_codepoint_width(cp);
      i += n;
    }
    // A character of no width stays in a full row, as adding 0 doesn't pass the width.
    if (column + columns > width) {
      row++;
      column = 0;
    }
    column += columns;
  }
  if (rows) *rows = row;
  if (col) *col = column;
}

size_t dovrik_term_str_summarize(char* dst, size_t cap, const char* src, int max_columns) {
  if (!dst || cap == 0) return 0;
  size_t out = 0;
  const size_t length = src && max_columns > 0 ? strlen(src) : 0;
  int columns = 0;
  for (size_t i = 0; i < length;) {
    uint32_t cp = 0;
    const size_t n = dovrik_utf8_decode(src + i, length - i, &cp);
    const bool control = is_control(cp);
    // Combining characters count as one column here, so the copy may be cut early but never too
    // late.
    columns += control ? 1 : std::max(1, dovrik_term_wcwidth(cp));
    const size_t bytes = control ? 1 : n;
    // Keeps room for the 3 bytes of "…" and the terminator: with a cap of 8 a fifth letter would
    // need 4 + 1 + 4 = 9 bytes, so the copy ends behind the fourth.
    if (columns >= max_columns || out + bytes + 4 > cap) {
      if (out + 4 <= cap) {
        memcpy(dst + out, "…", 3);
        out += 3;
      }
      break;
    }
    if (control)
      dst[out] = ' ';
    else
      memcpy(dst + out, src + i, n);
    out += bytes;
    // A control character from 0x80 to 0x9F has two bytes in `src` but becomes one blank in `dst`.
    i += n;
  }
  dst[out] = '\0';
  return out;
}

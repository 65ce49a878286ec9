/*
 * Finds the screen place of a byte offset, and the offset for a place, by walking the prompt and
 * then the text. Both searches go through each_stop, so they agree on every wrap. Nothing is kept
 * between calls.
 */
#include "term/editor/readline_layout.h"

#include <algorithm>

#include "base/utf8.h"
#include "term/text_width.h"

namespace {

using place_t = dovrik_readline_place_t;

// Calls visit(offset, place) for every place of the cursor, the end of the text included.
template <class Visit>
void each_stop(std::string_view prompt, std::string_view text, int width, Visit visit) {
  const place_t start = dovrik_readline_walk(prompt, true, width, {0, 0}, [](auto&&...) {});
  const place_t end =
      dovrik_readline_walk(text, false, width, start, [&](size_t offset, const auto&, place_t at) {
        // A line feed or combining mark behind a full row comes at column `width`, where no cursor
        // can stand.
        visit(offset, place_t{at.row, std::min(at.col, width - 1)});
      });
  // With 10 columns and no prompt, ten letters end at column 10, so the cursor shows at row 1,
  // column 0.
  visit(text.size(), end.col >= width ? place_t{end.row + 1, 0} : end);
}

}  // namespace

dovrik_readline_cell_t dovrik_readline_cell(std::string_view text, bool styled) {
  static constexpr std::string_view carets =
      "^@^A^B^C^D^E^F^G^H^I^J^K^L^M^N^O^P^Q^R^S^T^U^V^W^X^Y^Z^[^\\^]^^^_";
  if (styled && text[0] == '\x1b') {
    const size_t length = dovrik_term_escape_length(text.data(), text.size());
    return {length, text.substr(0, length), 0};
  }
  uint32_t cp = 0;
  const size_t length = dovrik_utf8_decode(text.data(), text.size(), &cp);
  if (cp == '\n') return {1, "", 0};
  if (cp == '\t') return {1, "    ", 4};
  if (cp < ' ') return {1, carets.substr(2 * cp, 2), 2};
  if (cp >= 127 && (cp < 160 || length == 1)) return {length, "^?", 2};
  return {length, text.substr(0, length), std::max(0, dovrik_term_codepoint_width(cp))};
}

place_t dovrik_readline_layout(std::string_view prompt, std::string_view text, size_t cursor,
                               int width) {
  place_t found = {};
  each_stop(prompt, text, width, [&](size_t offset, place_t at) {
    if (offset == cursor) found = at;
  });
  return found;
}

size_t dovrik_readline_pos_at_visual(std::string_view prompt, std::string_view text, int width,
                                     place_t place) {
  size_t found = text.npos;
  each_stop(prompt, text, width, [&](size_t offset, place_t at) {
    // Places in a row come from left to right, so the last one not beyond the column wins. The
    // row's first is taken even if beyond: after a prompt "> ", column 0 gives offset 0.
    if (at.row == place.row && (at.col <= place.col || found == text.npos)) found = offset;
  });
  return found;
}

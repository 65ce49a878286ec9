/*
 * Keeps a copy of the rows on the screen and writes the bytes that turn them into the next
 * picture. draw lays the view out with rows_of, finds the first row that differs and lets
 * write_rows write from there. rows_ holds the old picture until that is done, since it tells what
 * must be erased. cursor_ follows what is written, and later moves are relative to it, so other
 * output in between puts them wrong unless the picture is told.
 */
#include "term/editor/readline_picture.h"

#include <algorithm>
#include <cassert>
#include <climits>
#include <cstdlib>
#include <utility>

#include "term/output.h"
#include "term/screen.h"
#include "term/text_layout.h"

namespace {

using place_t = dovrik_readline_place_t;
using picture_t = dovrik_readline_picture_t;

std::string csi(int n, char letter) {
  return "\x1b[" + std::to_string(n) + letter;
}

// True where writing may begin: not inside a UTF-8 character, nor before a combining mark, which
// would lose the letter it belongs to.
bool starts_cell(std::string_view bytes, size_t at) {
  return at == bytes.size() ||
         ((bytes[at] & 0xC0) != 0x80 && dovrik_readline_cell(bytes.substr(at), true).width > 0);
}

}  // namespace

std::vector<picture_t::row_t> picture_t::rows_of(const dovrik_readline_view_t& view, int first) {
  std::vector<row_t> rows;
  const auto row_at = [&](int row) -> row_t* {
    if (row < first || row >= first + view.rows) return nullptr;
    rows.resize(std::max(rows.size(), static_cast<size_t>(row - first + 1)));
    return &rows[static_cast<size_t>(row - first)];
  };
  enum { PROMPT, TEXT, GHOST } part = PROMPT;
  const auto put = [&](size_t, const dovrik_readline_cell_t& cell, place_t at) {
    row_t* row = row_at(at.row);
    if (!row) return;
    row->bytes += cell.shown;
    row->width += cell.width;
    // The row's last cell decides: a line feed shows nothing and ends the line, anything else
    // means that the next row continues it.
    row->wraps = !cell.shown.empty();
    if (part == PROMPT) row->plain_from = row->bytes.size();
    if (part != GHOST) row->plain_to = row->bytes.size();
  };
  place_t end = dovrik_readline_walk(view.prompt, true, view.columns, {0, 0}, put);
  part = TEXT;
  end = dovrik_readline_walk(view.text, false, view.columns, end, put);
  part = GHOST;
  end = dovrik_readline_walk(view.ghost, false, view.columns, end, put);
  // The end needs a row of its own even when nothing is drawn in it, as after a line feed or a row
  // that is just full.
  row_at(end.row + (end.col >= view.columns));
  rows.back().wraps = false;
  for (row_t& row : rows) {
    if (row.plain_to < row.bytes.size())
      row.bytes.insert(row.plain_to, dovrik_style_dim()).append(dovrik_style_reset());
    // A wide character that finds one column left goes to the next row. The gap is filled so that
    // the terminal wraps there too.
    for (; row.wraps && row.width < view.columns; row.width++) row.bytes += ' ';
  }
  return rows;
}

// The bytes at the start of two rows that need not be written again.
size_t picture_t::common_start(const row_t& a, const row_t& b, int columns) {
  const auto differ = std::mismatch(a.bytes.begin(), a.bytes.end(), b.bytes.begin(), b.bytes.end());
  // For "> cat" and "> car" this is 4, and only the "r" is written.
  size_t same =
      std::min({static_cast<size_t>(differ.first - a.bytes.begin()), a.plain_to, b.plain_to});
  while (same > 0 && !(starts_cell(a.bytes, same) && starts_cell(b.bytes, same))) same--;
  // Starting inside the prompt would lose its styles, and behind a full row there is no column to
  // move to.
  const bool usable = same >= std::max(a.plain_from, b.plain_from) &&
                      dovrik_text_columns(std::string_view(a.bytes).substr(0, same)) < columns;
  return usable ? same : 0;
}

void picture_t::move(place_t to, std::string* out) {
  if (to.row != cursor_.row)
    *out += csi(abs(to.row - cursor_.row), to.row < cursor_.row ? 'A' : 'B');
  // An unknown column (-1) equals no target, so a move from there always writes one. The column in
  // "G" counts from 1.
  if (to.col != cursor_.col)
    *out += to.col == 0 ? "\r" : to.col == cursor_.col - 1 ? "\b" : csi(to.col + 1, 'G');
  cursor_ = to;
}

void picture_t::write_rows(const std::vector<row_t>& rows, size_t first, size_t skipped,
                           int columns, std::string* out) {
  const std::string_view kept = std::string_view(rows[first].bytes).substr(0, skipped);
  move({static_cast<int>(first), dovrik_text_columns(kept)}, out);
  // Some terminals end a line for good that wraps where the scrolling ends.
  if (const size_t below = rows.size() - 1 - first; below > 0 && rows.size() > rows_.size()) {
    // Makes room for all rows first, scrolling if need be, then goes back up. With two rows below
    // that is two line downs and "\x1b[2A".
    for (size_t i = 0; i < below; i++) *out += "\x1b\x44";
    *out += csi(static_cast<int>(below), 'A');
  }
  for (size_t i = first; i < rows.size(); i++) {
    const row_t& row = rows[i];
    // The terminal goes on to the next row only when a character comes.
    const bool blank = i > first && rows[i - 1].wraps && row.width == 0;
    *out += blank ? " " : std::string_view(row.bytes).substr(i == first ? skipped : 0);
    const bool full = row.width >= columns;
    // Behind a full row the cursor still stands on the last character, and erasing would take it.
    if (!full && (i >= rows_.size() || rows_[i].width > row.width)) *out += "\x1b[K";
    if (i + 1 < rows.size() && !row.wraps) *out += "\r\n";
    // After a full row, terminals hold the cursor at the edge until the next character, so its
    // column is taken as unknown.
    cursor_ = {static_cast<int>(i), full || blank ? -1 : row.width};
  }
  if (erase_below_ && rows.back().width < columns) *out += "\x1b[J";
  for (size_t i = rows.size(); i < rows_.size(); i++) {
    move({static_cast<int>(i), 0}, out);
    *out += "\x1b[K";
  }
}

std::string picture_t::draw(const dovrik_readline_view_t& view) {
  place_t cursor = dovrik_readline_layout(view.prompt, view.text, view.cursor, view.columns);
  // With room for 5 rows and the cursor in row 7, the top 3 are hidden and the cursor shows in row
  // 4.
  const int hidden = std::max(0, cursor.row - view.rows + 1);
  cursor.row -= hidden;
  std::vector<row_t> rows = rows_of(view, hidden);

  // Rows that come or go are reached from the last one that both have.
  const size_t both = std::min(rows.size(), rows_.size());
  size_t first = 0;
  // Equal bytes aren't enough: a row that now wraps must not be followed by a line break. The last
  // common row is never passed, so there is always one to start from.
  while (first + 1 < both && rows[first].bytes == rows_[first].bytes &&
         rows[first].wraps == rows_[first].wraps)
    first++;
  std::string out;
  if (both == 0)
    write_rows(rows, 0, 0, view.columns, &out);
  else if (rows.size() != rows_.size() || first + 1 < both ||
           rows[first].bytes != rows_[first].bytes)
    write_rows(rows, first, common_start(rows[first], rows_[first], view.columns), view.columns,
               &out);
  rows_ = std::move(rows);
  erase_below_ = false;
  assert(cursor.row < this->rows() && this->rows() <= view.rows);
  move(cursor, &out);
  return out;
}

std::string picture_t::unroll(const dovrik_readline_view_t& view) {
  dovrik_readline_view_t whole = view;
  whole.rows = INT_MAX;
  const std::vector<row_t> rows = rows_of(whole, 0);
  std::string out;
  if (rows.size() <= static_cast<size_t>(view.rows)) return out;
  // The writing starts over the old picture, but rows_ isn't brought up to date with it.
  move({0, 0}, &out);
  for (const row_t& row : rows) {
    out += row.bytes;
    if (row.width < view.columns) out += "\x1b[K";
    if (&row != &rows.back() && !row.wraps) out += "\r\n";
  }
  return out;
}

void picture_t::forget_rest() {
  if (rows_.empty()) return;
  rows_.resize(static_cast<size_t>(cursor_.row) + 1);
  row_t& row = rows_.back();
  size_t end = 0;
  for (int column = 0; end < row.bytes.size();) {
    const auto cell = dovrik_readline_cell(std::string_view(row.bytes).substr(end), true);
    // Marks without width at the cursor's column belong to the character before it and stay.
    if (column == cursor_.col && cell.width > 0) break;
    column += cell.width;
    end += cell.length;
  }
  row.bytes.resize(end);
  row.width = std::min(row.width, cursor_.col);
  row.plain_to = std::min(row.plain_to, end);
  row.wraps = false;
}

int picture_t::line_columns() const {
  int line = std::max(0, cursor_.col);
  // In 80 columns, column 5 of a row that continues a full one gives 85.
  for (int i = cursor_.row - 1; i >= 0 && rows_[static_cast<size_t>(i)].wraps; i--)
    line += rows_[static_cast<size_t>(i)].width;
  return line;
}

place_t picture_t::cursor_at(int columns) const {
  place_t at = {0, 0}, found = {-1, 0};
  for (int i = 0; i <= cursor_.row && i < rows(); i++) {
    const row_t& row = rows_[static_cast<size_t>(i)];
    int column = 0;
    const auto find = [&](size_t, const dovrik_readline_cell_t& cell, place_t place) {
      if (i == cursor_.row && column == cursor_.col && cell.width > 0) found = place;
      column += cell.width;
    };
    // The stored rows are laid out anew in the other width. An empty row stands for one blank, as
    // write_rows puts one behind a wrapped row. With the cursor before the 46th of 50 letters, 40
    // columns give row 1, column 5.
    at = dovrik_readline_walk(row.width > 0 ? row.bytes : " ", true, columns, at, find);
    if (!row.wraps && i < cursor_.row) at = {at.row + 1, 0};
  }
  return found.row < 0 ? at : found;
}

std::string picture_t::start_over(int row) {
  // This also clears erase_below_, so the flag has to be set after it. With no rows left, the next
  // draw writes everything.
  forget();
  erase_below_ = true;
  return row > 0 ? csi(row, 'A') : "";
}

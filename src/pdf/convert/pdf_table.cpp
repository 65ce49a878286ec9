#include "pdf/convert/pdf_table.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "pdf/convert/pdf_classify.h"
#include "pdf/text/pdf_glyphs.h"

namespace {

using line_t = dovrik_pdf_text_line_t;
using lines_t = std::span<const line_t>;

// In font sizes.
constexpr double wide_gap = 1, least_gutter = 0.15, edge_tolerance = 0.1;
constexpr double longest_step = 3, wrap_step = 1.5;

// Shares of the usual step between rows: below the one, a line goes on with the row above; beyond
// the other, a line with one cell is a paragraph of its own.
constexpr double close_step = 0.85, loose_step = 1.25;

constexpr size_t unsure_limit = 16;  // strips that only a later one can make part of the table

struct extent_t {
  double left, right;
};

struct cell_t : extent_t {
  std::string_view text;
  bool is_sure;  // the gap before it is wider than those between words
};

// What stands on one baseline. A row of the table has one or more of them.
struct strip_t {
  std::vector<cell_t> cells;
  size_t end;  // the line after it
  double y, size;
  bool is_fixed = true;
  bool has_leaders = false;  // dots that lead to a page number

  bool is_full() const { return cells.size() > 1; }
};

struct column_t : extent_t {
  uint64_t ids;     // a bit for each column that it grew from
  uint64_t beside;  // the ids of those that have shared a strip with it
  extent_t latest;  // its last cell
};

using columns_t = std::vector<column_t>;

std::vector<cell_t> cells_of(const line_t& line) {
  const std::string_view text = line.text;
  const cell_t whole = {{line.x, line.x + line.width}, text, true};
  if (line.span_count == 0 || line.spans->dx < 0.99) return {whole};
  std::vector<cell_t> cells;
  size_t at = 0, cell_at = 0;
  for (const dovrik_pdf_span_t& span : std::span(line.spans, line.span_count)) {
    const size_t start = text.find(span.text, at);
    if (start == text.npos) break;
    at = start + strlen(span.text);
    for (size_t i = 0; i <= span.cut_count; i++) {
      const auto *before = i ? &span.cuts[i - 1] : nullptr,
                 *after = i < span.cut_count ? &span.cuts[i] : nullptr;
      const double left = span.x + (before ? before->right : 0),
                   right = span.x + (after ? after->left : span.width),
                   least = before || span.is_apart ? dovrik_pdf_word_gap : wide_gap;
      const double gap = cells.empty() ? HUGE_VAL : (left - cells.back().right) / line.font_size;
      if (gap > least) {
        cells.push_back({{left, left}, "", gap > span.page_word_gap});
        cell_at = start + (before ? before->text_at : 0);
      }
      cells.back().right = std::max(cells.back().right, right);
      cells.back().text = text.substr(cell_at, (after ? start + after->text_at - 1 : at) - cell_at);
    }
  }
  return cells.empty() ? std::vector{whole} : cells;
}

bool has_leaders(std::string_view text) {
  return text.find(". . .") != text.npos || text.find("....") != text.npos;
}

void add_line(const line_t& line, strip_t* strip) {
  const std::string_view text = line.text;
  std::vector<cell_t> cells = cells_of(line);
  // The gap after the marker of a list item parts no cells.
  if (cells.size() == 2 && dovrik_pdf_list_marker(text).label == cells[0].text)
    cells = {{{cells[0].left, cells[1].right}, text, true}};
  strip->cells.insert(strip->cells.end(), cells.begin(), cells.end());
  strip->has_leaders |= has_leaders(text);
  for (size_t i = 0; i < line.span_count; i++)
    strip->is_fixed &= (line.spans[i].flags & DOVRIK_PDF_FONT_FIXED) != 0;
  strip->is_fixed &= line.span_count > 0;
}

strip_t read_strip(lines_t lines, size_t begin) {
  strip_t strip = {{}, begin, lines[begin].y, lines[begin].font_size};
  do add_line(lines[strip.end++], &strip);
  while (strip.end < lines.size() && std::abs(lines[strip.end].y - strip.y) < 3 &&
         lines[strip.end].x > strip.cells.back().right);
  return strip;
}

// Widens the columns to hold the strip. Those that one cell touches become one, as a heading is
// often centred over cells that begin at the left. False, and no change, where two columns that
// have stood side by side would meet: there the table ends. Two cells with a mere word gap between
// them prove nothing: they may be words of one.
bool fit(const strip_t& strip, columns_t* columns) {
  columns_t fitted = *columns;
  const double gutter = least_gutter * strip.size;
  uint64_t known = 0, taken = 0;
  std::vector<uint64_t> groups;  // the ids of cells between two sure gaps
  for (const column_t& column : fitted) known |= column.ids;
  for (const cell_t& cell : strip.cells) {
    if (cell.is_sure || groups.empty()) {
      if (!groups.empty()) taken |= groups.back();
      groups.push_back(0);
    }
    const auto first = std::find_if(fitted.begin(), fitted.end(), [&](const column_t& column) {
      return column.right + gutter > cell.left;
    });
    const auto last = std::find_if(first, fitted.end(), [&](const column_t& column) {
      return column.left - gutter >= cell.right;
    });
    column_t joined = {cell, 0, taken, cell};
    for (auto column = first; column != last; ++column) {
      if (column->ids & joined.beside) return false;
      joined.left = std::min(joined.left, column->left);
      joined.right = std::max(joined.right, column->right);
      joined.ids |= column->ids;
      joined.beside |= column->beside;
    }
    if (first == last) {
      if (!~known) return false;
      known |= joined.ids = ~known & (known + 1);
    }
    groups.back() |= joined.ids;
    fitted.insert(fitted.erase(first, last), joined);
  }
  taken |= groups.back();
  for (column_t& column : fitted)
    for (const uint64_t group : groups)
      if (column.ids & group) column.beside |= taken & ~group & ~column.ids;
  *columns = std::move(fitted);
  return true;
}

// The column that a cell stands in, or before which it stands.
size_t column_of(const cell_t& cell, const columns_t& columns) {
  return std::count_if(columns.begin(), columns.end(),
                       [&](const column_t& column) { return column.right < cell.left; });
}

bool is_aligned(const extent_t& a, const extent_t& b, double tolerance) {
  return std::abs(a.left - b.left) < tolerance || std::abs(a.right - b.right) < tolerance ||
         std::abs(a.left + a.right - b.left - b.right) < 2 * tolerance;
}

struct pace_t {
  double usual = 0;     // the least step from row to row, as far as it is known
  bool is_even = true;  // no strips are closer than that

  bool is_close(double step, double size) const {
    return step < std::max(size, close_step * usual);
  }
  // Whether a strip goes on with the row above it. Where all steps are the same, a cell alone does
  // that unless it is in the first column.
  bool wraps(const strip_t& above, const strip_t& strip, const columns_t& columns) const {
    const double step = above.y - strip.y;
    return is_close(step, strip.size) ||
           (is_even && !strip.is_full() && column_of(strip.cells[0], columns) > 0 &&
            step < (usual > 0 ? loose_step * usual : wrap_step * strip.size));
  }
};

// Between two strips with at least so many cells, a row ends at the largest step. Returns the least
// of these, 0 without any.
double least_row_step(const std::vector<strip_t>& strips, size_t cells) {
  double least = 0, largest = 0;
  bool started = false;
  for (size_t i = 0; i < strips.size(); i++) {
    if (i > 0) largest = std::max(largest, strips[i - 1].y - strips[i].y);
    if (strips[i].cells.size() < cells) continue;
    if (started) least = least > 0 ? std::min(least, largest) : largest;
    started = true;
    largest = 0;
  }
  return least;
}

pace_t pace_of(const std::vector<strip_t>& strips, size_t column_count) {
  pace_t pace = {least_row_step(strips, column_count)};
  if (pace.usual == 0) pace.usual = least_row_step(strips, 2);
  for (size_t i = 1; i < strips.size(); i++)
    pace.is_even &= !pace.is_close(strips[i - 1].y - strips[i].y, strips[i].size);
  return pace;
}

// Adds the strips that follow the first. One with a single cell belongs to the table when it goes
// on with a row, or when a full strip comes after it.
void extend(lines_t lines, std::vector<strip_t>* strips, columns_t* columns) {
  size_t certain = 1;
  pace_t pace;
  for (columns_t tried = *columns;
       strips->back().end < lines.size() && strips->size() < certain + unsure_limit;) {
    strip_t strip = read_strip(lines, strips->back().end);
    const strip_t& above = strips->back();
    const double step = above.y - strip.y;
    if (step <= 0 || step > std::max(longest_step * strip.size, loose_step * pace.usual)) break;
    const bool goes_on = pace.wraps(above, strip, tried);
    if (!strip.is_full() && !goes_on) {
      // A short paragraph may fit into the first column, but is set apart.
      const size_t column = column_of(strip.cells[0], tried);
      if (column == tried.size() || (pace.usual > 0 && step > loose_step * pace.usual) ||
          (column == 0 &&
           !is_aligned(tried[0].latest, strip.cells[0], edge_tolerance * strip.size)))
        break;
    }
    // A cell beside others may be the first of its column. Alone it is none.
    const size_t count = tried.size();
    if (!fit(strip, &tried) || (tried.size() > count && !strip.is_full() && step >= strip.size))
      break;
    if (strip.is_full() && above.is_full())
      pace.usual = pace.usual > 0 ? std::min(pace.usual, step) : step;
    const bool sure = strip.is_full() || (goes_on && certain == strips->size());
    strips->push_back(std::move(strip));
    if (sure) std::tie(certain, *columns) = std::pair(strips->size(), tried);
  }
  strips->erase(strips->begin() + certain, strips->end());
}

// Whether the cell is aligned with the uppermost one that shares its column, if there is any.
bool continues_down(const cell_t& cell, double size, const std::vector<strip_t>& strips,
                    const columns_t& columns) {
  const size_t column = column_of(cell, columns);
  for (const strip_t& strip : strips)
    for (const cell_t& other : strip.cells)
      if (column_of(other, columns) == column)
        return is_aligned(cell, other, edge_tolerance * size);
  return true;
}

// The first row may begin with the upper lines of a cell that is taller than those beside it.
// Returns where the table begins.
size_t extend_upward(lines_t lines, size_t begin, const pace_t& pace, std::vector<strip_t>* strips,
                     columns_t* columns) {
  for (const size_t count = columns->size(); begin > 0;) {
    strip_t strip = read_strip(lines.first(begin), begin - 1);
    const double step = strip.y - strips->front().y;
    columns_t tried = *columns;
    if (strip.is_full() || step <= 0 || !pace.is_close(step, strip.size) || !fit(strip, &tried) ||
        tried.size() > count || !continues_down(strip.cells[0], strip.size, *strips, tried))
      break;
    *columns = std::move(tried);
    strips->insert(strips->begin(), std::move(strip));
    begin--;
  }
  return begin;
}

// Neighbours that never stand side by side are one column whose cells are aligned in two ways.
void join_exclusive(columns_t* columns) {
  for (size_t i = 1; i < columns->size();) {
    column_t &left = (*columns)[i - 1], &right = (*columns)[i];
    if (left.beside & right.ids) {
      i++;
      continue;
    }
    left.right = right.right;
    left.ids |= right.ids;
    left.beside |= right.beside;
    columns->erase(columns->begin() + i);
  }
}

// Options and terms with a text behind each look like two columns, until a long one has its text on
// the next line. Such a list goes on around the rows that were found: a line next to them has text
// where the second column begins, or the one after that starts there.
bool is_part_of_list(lines_t lines, const dovrik_pdf_table_t& table, const columns_t& columns) {
  if (columns.size() != 2) return false;
  const auto reaches = [&](size_t index, size_t span_limit = SIZE_MAX) {
    if (index >= lines.size()) return false;
    const line_t& line = lines[index];
    const auto spans = std::span(line.spans, std::min(line.span_count, span_limit));
    return std::any_of(spans.begin(), spans.end(), [&](const dovrik_pdf_span_t& span) {
      return std::abs(span.x - columns[1].left) < edge_tolerance * line.font_size;
    });
  };
  return reaches(table.begin - 1) || reaches(table.begin - 2, 1) || reaches(table.end) ||
         reaches(table.end + 1, 1);
}

void fill(const std::vector<strip_t>& strips, const columns_t& columns, const pace_t& pace,
          dovrik_pdf_table_t* table) {
  for (size_t i = 0; i < strips.size(); i++) {
    if (i == 0 || !pace.wraps(strips[i - 1], strips[i], columns))
      table->cells.resize(++table->nrows * columns.size());
    for (const cell_t& cell : strips[i].cells) {
      std::string& slot =
          table->cells[(table->nrows - 1) * columns.size() + column_of(cell, columns)];
      slot.append(slot.empty() ? "" : " ").append(cell.text);
    }
  }
  const strip_t &top = strips.front(), &bottom = strips.back();
  table->end = bottom.end;
  table->ncols = static_cast<int32_t>(columns.size());
  table->x = columns.front().left;
  table->y = bottom.y;
  table->width = columns.back().right - table->x;
  table->height = top.y + 1.2 * top.size - table->y;
}

}  // namespace

bool dovrik_pdf_converter_table_detect(lines_t lines, dovrik_pdf_table_t* out) {
  std::vector<strip_t> strips;
  for (size_t begin = 0; begin < lines.size(); begin = strips.back().end) {
    strips = {read_strip(lines, begin)};
    columns_t columns;
    if (!strips[0].is_full() || !fit(strips[0], &columns)) continue;
    extend(lines, &strips, &columns);
    // Code is aligned too, and so is a table of contents.
    const auto count = [&](bool strip_t::*trait) {
      return std::count_if(strips.begin(), strips.end(), [&](auto& s) { return s.*trait; });
    };
    if (count(&strip_t::is_fixed) == std::ssize(strips) ||
        2 * count(&strip_t::has_leaders) > std::ssize(strips))
      continue;
    join_exclusive(&columns);
    const pace_t pace = pace_of(strips, columns.size());
    dovrik_pdf_table_t table = {};
    table.begin = extend_upward(lines, begin, pace, &strips, &columns);
    fill(strips, columns, pace, &table);
    if (table.nrows < 2 || table.ncols < 2 || is_part_of_list(lines, table, columns)) continue;
    *out = std::move(table);
    return true;
  }
  return false;
}

dovrik_pdf_block_t* dovrik_pdf_converter_table_to_block(const dovrik_pdf_table_t& table,
                                                        int32_t page_id, dovrik_arena_t* arena) {
  dovrik_pdf_block_t* block = dovrik_pdf_block_new(arena, dovrik_pdf_block_type_t::TABLE, page_id);
  if (!block || !(block->cells = dovrik_arena_array<const char*>(arena, table.cells.size())))
    return nullptr;
  for (size_t i = 0; i < table.cells.size(); i++)
    if (!table.cells[i].empty() &&
        !(block->cells[i] = dovrik_arena_strdup(arena, table.cells[i].c_str())))
      return nullptr;
  std::tie(block->x, block->y, block->width, block->height, block->nrows, block->ncols) =
      std::tie(table.x, table.y, table.width, table.height, table.nrows, table.ncols);
  block->has_header = true;
  block->confidence = 0.7;
  return block;
}

#include "pdf/convert/pdf_table.h"

#include <algorithm>
#include <cmath>

#include "pdf/convert/pdf_classify.h"

namespace {

using line_t = dovrik_pdf_text_line_t;
using lines_t = std::span<const line_t>;

// In font sizes.
constexpr double wide_gap = 1, least_gutter = 0.5, row_step = 3, wrap_step = 1.5;

constexpr size_t column_limit = 64;

struct extent_t {
  double left, right;
};

struct cell_t : extent_t {
  std::string_view text;
};

struct row_t {
  std::vector<cell_t> cells;
  size_t end;  // the line after it
  double y, size;
  bool is_fixed = true;
  bool wraps = false;  // only goes on with a cell of the row above
};

void add_cells(const line_t& line, row_t* row) {
  const std::string_view text = line.text;
  if (line.span_count == 0 || line.spans->dx < 0.99) {
    row->cells.push_back({{line.x, line.x + line.width}, text});
    row->is_fixed = false;
    return;
  }
  size_t at = 0, cell_at = 0;
  for (const dovrik_pdf_span_t& span : std::span(line.spans, line.span_count)) {
    const std::string_view own = span.text;
    const size_t start = std::min(text.size(), text.find(own, at));
    at = start + own.size();
    if (&span == line.spans || span.x - row->cells.back().right > wide_gap * line.font_size) {
      row->cells.push_back({{span.x, span.x}, ""});
      cell_at = start;
    }
    cell_t& cell = row->cells.back();
    cell.right = std::max(cell.right, span.x + span.width);
    cell.text = text.substr(cell_at, at - cell_at);
    row->is_fixed &= (span.flags & DOVRIK_PDF_FONT_FIXED) != 0;
  }
  // The gap after the marker of a list item parts no cells.
  if (cell_t& first = row->cells[0];
      row->cells.size() == 2 && dovrik_pdf_list_marker(text).label == first.text) {
    first = {{first.left, row->cells[1].right}, text};
    row->cells.pop_back();
  }
}

row_t read_row(lines_t lines, size_t begin) {
  row_t row = {{}, begin, lines[begin].y, lines[begin].font_size};
  do add_cells(lines[row.end++], &row);
  while (row.end < lines.size() && std::abs(lines[row.end].y - row.y) < 3 &&
         lines[row.end].x > row.cells.back().right);
  return row;
}

// Widens the columns to hold the row. False, and no change, when it would close a gutter.
bool fit_row(const row_t& row, std::vector<extent_t>* columns) {
  std::vector<extent_t> widened = *columns;
  const double gutter = least_gutter * row.size;
  for (const cell_t& cell : row.cells) {
    const auto first = std::find_if(widened.begin(), widened.end(), [&](const extent_t& c) {
      return c.right + gutter > cell.left;
    });
    const auto last = std::find_if(first, widened.end(),
                                   [&](const extent_t& c) { return c.left - gutter > cell.right; });
    if (last - first > 1 || (first == last && widened.size() == column_limit)) return false;
    if (first == last)
      widened.insert(first, cell);
    else
      *first = {std::min(first->left, cell.left), std::max(first->right, cell.right)};
  }
  if (row.cells.size() == 1 && widened.size() > columns->size()) return false;
  *columns = std::move(widened);
  return true;
}

size_t column_of(const cell_t& cell, const std::vector<extent_t>& columns) {
  return std::count_if(columns.begin() + 1, columns.end(),
                       [&](const extent_t& column) { return column.left <= cell.left; });
}

bool spans_columns(const row_t& row, const std::vector<extent_t>& columns) {
  return column_of(row.cells.front(), columns) != column_of(row.cells.back(), columns);
}

// Adds the rows that follow the first. A line with one cell belongs to the table when it goes on
// with a cell beyond the first column, or when a full row comes after it.
void extend(lines_t lines, std::vector<row_t>* rows, std::vector<extent_t>* columns) {
  size_t certain = 1;
  for (std::vector<extent_t> tried = *columns; rows->back().end < lines.size();) {
    row_t row = read_row(lines, rows->back().end);
    const double step = rows->back().y - row.y;
    const std::vector<extent_t> before = tried;
    if (step <= 0 || step > row_step * row.size || !fit_row(row, &tried)) break;
    const bool full = spans_columns(row, before);
    if (!full && tried.size() > before.size()) break;
    row.wraps = !full && step < wrap_step * row.size && column_of(row.cells[0], tried) > 0;
    const bool sure = full || (row.wraps && certain == rows->size());
    rows->push_back(std::move(row));
    if (sure) std::tie(certain, *columns) = std::pair(rows->size(), tried);
    if (rows->size() > certain + 2) break;
  }
  rows->resize(certain);
}

void fill(const std::vector<row_t>& rows, const std::vector<extent_t>& columns,
          dovrik_pdf_table_t* table) {
  for (const row_t& row : rows) {
    if (!row.wraps) table->cells.resize(++table->nrows * columns.size());
    for (const cell_t& cell : row.cells) {
      std::string& slot =
          table->cells[(table->nrows - 1) * columns.size() + column_of(cell, columns)];
      slot.append(slot.empty() ? "" : " ").append(cell.text);
    }
  }
  table->end = rows.back().end;
  table->ncols = static_cast<int32_t>(columns.size());
  table->x = columns.front().left;
  table->y = rows.back().y;
  table->width = columns.back().right - table->x;
  table->height = rows.front().y + 1.2 * rows.front().size - table->y;
}

}  // namespace

bool dovrik_pdf_converter_table_detect(lines_t lines, dovrik_pdf_table_t* out) {
  std::vector<row_t> rows;
  for (size_t begin = 0; begin < lines.size(); begin = rows.back().end) {
    rows = {read_row(lines, begin)};
    std::vector<extent_t> columns;
    if (rows[0].cells.size() < 2 || !fit_row(rows[0], &columns) || columns.size() < 2) continue;
    extend(lines, &rows, &columns);
    // Code is aligned too.
    if (std::all_of(rows.begin(), rows.end(), [](const row_t& row) { return row.is_fixed; }) ||
        std::count_if(rows.begin(), rows.end(), [](const row_t& row) { return !row.wraps; }) < 2)
      continue;
    *out = {};
    out->begin = begin;
    fill(rows, columns, out);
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

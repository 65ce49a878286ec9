/*
 * Finds the reading order by sorting spans into rows, searching for gutters, and reading what
 * stands at each side of a gutter by itself. The spans become boxes in one vector, grouped by
 * direction. Rows are slices of that vector, which reader_t rearranges in place, so a row's place
 * in it is also its place in the result. At the end each box's index says which span goes to its
 * place.
 */
#include "pdf/text/pdf_columns.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "pdf/text/pdf_glyphs.h"

namespace {

// In font sizes.
constexpr double least_gutter = 0.8, least_column = 10, apart_step = 1.9;

constexpr size_t least_rows = 3, tried_gutters = 6;
constexpr int depth_limit = 3;

// A span, turned so that it runs from left to right.
struct box_t {
  double left, right, baseline, size;
  size_t index;  // in the order of the file
};

using boxes_t = std::span<box_t>;
using rows_t = std::vector<boxes_t>;

rows_t sort_into_rows(boxes_t boxes) {
  std::stable_sort(boxes.begin(), boxes.end(),
                   [](const box_t& a, const box_t& b) { return a.baseline > b.baseline; });
  rows_t rows;
  for (size_t begin = 0, end; begin < boxes.size(); begin = end) {
    // A raised footnote mark comes first, but the row is where its larger text is.
    const box_t* anchor = &boxes[begin];
    // A mark of size 6 at 104 and text of size 10 at 100 are 4 apart, less than 5, so they share a
    // row and the text becomes the anchor. A box at 98 still joins, though it is 6 below the mark.
    for (end = begin + 1; end < boxes.size(); end++) {
      if (anchor->baseline - boxes[end].baseline >= std::max(anchor->size, boxes[end].size) / 2)
        break;
      if (boxes[end].size > anchor->size) anchor = &boxes[end];
    }
    rows.push_back(boxes.subspan(begin, end - begin));
    std::stable_sort(rows.back().begin(), rows.back().end(),
                     [](const box_t& a, const box_t& b) { return a.left < b.left; });
  }
  return rows;
}

// The rows must be neighbours in one vector, and there must be at least one.
boxes_t joined(std::span<const boxes_t> rows) {
  return {rows.front().data(), rows.back().data() + rows.back().size()};
}

// Where many rows begin anew after a gap: the likely left edges of further columns.
std::vector<double> column_edges(const rows_t& rows) {
  double margin = HUGE_VAL;
  for (const boxes_t row : rows) margin = std::min(margin, row[0].left);
  std::map<double, size_t> votes;
  for (const boxes_t row : rows) {
    // The first box of a row passes the test for a gap, so a row that holds only the right column
    // votes too.
    double reach = -HUGE_VAL;
    for (const box_t& box : row) {
      // Lefts of 300.2 and 300.9 both vote for 299, which keeps the edge at least one unit left of
      // the boxes that chose it.
      if (box.left - reach > least_gutter * box.size && box.left - margin > least_column * box.size)
        votes[std::floor(box.left) - 1]++;
      reach = std::max(reach, box.right);
    }
  }
  std::vector<std::pair<double, size_t>> ranked(votes.begin(), votes.end());
  std::stable_sort(ranked.begin(), ranked.end(),
                   [](auto& a, auto& b) { return a.second > b.second; });
  std::vector<double> edges;
  for (const auto& [edge, count] : ranked)
    if (count >= least_rows && edges.size() < tried_gutters) edges.push_back(edge);
  return edges;
}

// At size 10 and edge 299, a box from the left must end by 295. A row with text at one side only
// passes as well.
bool leaves_gutter(boxes_t row, double edge) {
  return std::none_of(row.begin(), row.end(), [&](const box_t& box) {
    return box.left < edge && box.right > edge - least_gutter * box.size / 2;
  });
}

struct side_t {
  size_t rows = 0, prose_rows = 0;

  void add(boxes_t part) {
    if (part.empty()) return;
    rows++;
    bool unbroken = true;
    for (size_t i = 1; i < part.size(); i++)
      unbroken &= part[i].left - part[i - 1].right < 1.5 * part[i].size;
    prose_rows += unbroken && part.back().right - part[0].left > least_column * part[0].size;
  }
  bool is_prose() const { return prose_rows * 4 >= rows * 3; }
};

// Columns are drawn one after the other, or are full of prose. The cells of a table are short, and
// drawn row by row.
bool are_columns(std::span<const boxes_t> rows, double edge) {
  side_t left, right;
  std::vector<std::pair<size_t, bool>> drawn;
  for (const boxes_t row : rows) {
    const size_t split =
        std::count_if(row.begin(), row.end(), [&](auto& b) { return b.left < edge; });
    left.add(row.first(split));
    right.add(row.subspan(split));
    for (const box_t& box : row) drawn.emplace_back(box.index, box.left < edge);
  }
  const size_t fewer = std::min(left.rows, right.rows);
  if (fewer < least_rows) return false;
  std::sort(drawn.begin(), drawn.end());
  size_t crossings = 0;
  // Ten rows of two cells drawn row by row cross 19 times, where 2 are allowed; two columns drawn
  // in turn cross once.
  for (size_t i = 1; i < drawn.size(); i++) crossings += drawn[i].second != drawn[i - 1].second;
  return crossings <= 1 + fewer / 8 || (left.is_prose() && right.is_prose());
}

struct band_t {
  size_t begin, end;  // rows
};

// The runs of rows that stand in columns at the sides of a gutter.
std::vector<band_t> column_bands(const rows_t& rows, double edge) {
  const auto apart_from_next = [&](size_t row) {
    const box_t &upper = rows[row][0], &lower = rows[row + 1][0];
    return upper.baseline - lower.baseline > apart_step * std::min(upper.size, lower.size);
  };
  std::vector<band_t> bands;
  for (size_t next = 0; next < rows.size(); next++) {
    // If the row at `next` blocks the gutter, the band ends before it and the loop's own step
    // passes over it.
    band_t band = {next, next};
    while (next < rows.size() && leaves_gutter(rows[next], edge)) band.end = ++next;
    if (band.end - band.begin < least_rows) continue;
    // A running head or a page number belongs to no column.
    if (band.end - band.begin > 2 * least_rows) {
      // At least seven rows stand here, so five or more remain after both cuts.
      if (band.begin == 0 && apart_from_next(0)) band.begin++;
      if (band.end == rows.size() && apart_from_next(band.end - 2)) band.end--;
    }
    if (are_columns(std::span(rows).subspan(band.begin, band.end - band.begin), edge))
      bands.push_back(band);
  }
  return bands;
}

struct reader_t {
  const box_t* base;
  std::vector<dovrik_pdf_row_t> rows = {};

  void emit(std::span<const boxes_t> part) {
    for (const boxes_t& row : part) {
      const size_t begin = row.data() - base;
      rows.push_back({begin, begin + row.size(), &row == part.data()});
    }
  }

  void read(boxes_t boxes, int depth) {
    const rows_t own = sort_into_rows(boxes);
    std::vector<band_t> bands;
    double edge = 0;
    size_t best = 0;
    // At the depth limit no edge is tried, and the rows go out as they are.
    for (const double tried : depth < depth_limit ? column_edges(own) : std::vector<double>()) {
      const std::vector<band_t> found = column_bands(own, tried);
      size_t covered = 0;
      for (const band_t& band : found) covered += band.end - band.begin;
      // Only a greater cover replaces the best, so among equals the edge that was tried first
      // stays.
      if (covered > best) std::tie(best, bands, edge) = std::tie(covered, found, tried);
    }
    size_t done = 0;
    for (const band_t& band : bands) {
      emit(std::span(own).subspan(done, band.begin - done));
      const boxes_t both = joined(std::span(own).subspan(band.begin, band.end - band.begin));
      // This reorders the boxes under the band's rows in `own`, which are not to be used after it.
      // Other rows lie elsewhere in the vector and stay valid for the next emit.
      const auto split = std::stable_partition(both.begin(), both.end(),
                                               [&](const box_t& box) { return box.left < edge; });
      read({both.begin(), split}, depth + 1);
      read({split, both.end()}, depth + 1);
      done = band.end;
    }
    emit(std::span(own).subspan(done));
  }
};

// The nearest of the four directions, counted from upright against the clock.
int quarter_of(const dovrik_pdf_span_t& span) {
  if (std::abs(span.dx) >= std::abs(span.dy)) return span.dx >= 0 ? 0 : 2;
  return span.dy > 0 ? 1 : 3;
}

}  // namespace

std::vector<dovrik_pdf_row_t> dovrik_pdf_reading_order(std::span<dovrik_pdf_span_t> spans) {
  std::vector<box_t> by_quarter[4];
  for (size_t i = 0; i < spans.size(); i++) {
    const dovrik_pdf_span_t& span = spans[i];
    const int quarter = quarter_of(span);
    // The sine is the cosine one quarter back: for quarter 1 that is entry (1 + 3) % 4 = 0, which
    // is 1.
    static constexpr double cosine[] = {1, 0, -1, 0};
    const auto at =
        dovrik_pdf_offset(0, 0, cosine[quarter], cosine[(quarter + 3) % 4], span.x, span.y);
    by_quarter[quarter].push_back({at.along, at.along + span.width, at.across, span.font_size, i});
  }
  std::stable_sort(by_quarter, by_quarter + 4,
                   [](auto& a, auto& b) { return a.size() > b.size(); });
  std::vector<box_t> boxes(spans.size());
  reader_t reader = {boxes.data()};
  size_t filled = 0;
  for (const std::vector<box_t>& group : by_quarter) {
    std::copy(group.begin(), group.end(), boxes.begin() + filled);
    reader.read(boxes_t(boxes).subspan(filled, group.size()), 0);
    filled += group.size();
  }
  // A copy, because spans are overwritten while others are still to be taken from their old
  // places.
  const std::vector<dovrik_pdf_span_t> drawn(spans.begin(), spans.end());
  for (size_t i = 0; i < boxes.size(); i++) spans[i] = drawn[boxes[i].index];
  return std::move(reader.rows);
}

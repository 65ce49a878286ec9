/*
 * Builds a document of text regions straight from the spans of each page, without looking for
 * tables or lists. The spans are sorted into rows, then cut wherever two neighbours lie too far
 * apart, and each run becomes one TEXT block with its box. The cutting relies on the sorting, as
 * it compares only spans next to each other.
 */
#include "pdf/convert/pdf_regions.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <string>

#include "pdf/text/pdf_spans.h"

namespace {

using span_t = dovrik_pdf_span_t;
using spans_t = std::span<span_t>;

// In points.
constexpr double same_row = 3, other_column = 50, header_above = 720, footer_below = 100;

// Sorts from the top down, as y grows upwards, then each row from left to right. The first span of
// a row sets its height: with y at 700, 698 and 696 the last starts a new row, being 4 below the
// first. A single sort with this tolerance would not be a consistent order.
void sort_in_rows(spans_t spans) {
  std::ranges::stable_sort(spans, std::greater(), &span_t::y);
  for (auto row = spans.begin(), end = row; row != spans.end(); row = end) {
    end = std::find_if(row, spans.end(), [&](const span_t& s) { return row->y - s.y > same_row; });
    std::ranges::stable_sort(row, end, std::less(), &span_t::x);
  }
}

int add_region(spans_t spans, dovrik_pdf_block_t* page) {
  double left = INFINITY, right = -INFINITY, bottom = INFINITY, top = -INFINITY;
  std::string text;
  for (const span_t& span : spans) {
    left = std::min(left, span.x), right = std::max(right, span.x + span.width);
    // y is taken as the baseline, so 1.2 font sizes above it stand for the top: y 716 at 10 points
    // gives 728, which is over header_above.
    bottom = std::min(bottom, span.y), top = std::max(top, span.y + 1.2 * span.font_size);
    text.append(text.empty() ? "" : " ").append(span.text);
  }
  auto* region = dovrik_pdf_block_new(page->arena, dovrik_pdf_block_type_t::TEXT, page->page_id);
  if (!region || !(region->text = dovrik_arena_strdup(page->arena, text.c_str()))) return -ENOMEM;
  region->x = left, region->y = bottom, region->width = right - left, region->height = top - bottom;
  region->font_size = spans[0].font_size;
  region->is_page_header = top > header_above, region->is_page_footer = bottom < footer_below;
  return dovrik_pdf_block_add_child(page, region);
}

int add_regions(spans_t spans, dovrik_pdf_block_t* page) {
  sort_in_rows(spans);
  // Runs one step past the last span so that the final region is closed too. Without spans the
  // loop doesn't start and the page stays empty.
  for (size_t first = 0, i = 1; i <= spans.size(); i++) {
    // The size of the topmost span sets the allowed drop for the whole page: at 10 points a drop
    // of 14 joins and 16 splits.
    if (i < spans.size() && std::abs(spans[i].x - spans[i - 1].x) <= other_column &&
        spans[i - 1].y - spans[i].y <= 1.5 * spans[0].font_size)
      continue;
    if (const int rc = add_region(spans.subspan(first, i - first), page)) return rc;
    first = i;
  }
  return 0;
}

}  // namespace

int dovrik_pdf_converter_layout_analyze(dovrik_pdf_doc_t* doc, dovrik_arena_t* arena,
                                        dovrik_pdf_converter_document_t** out) {
  if (!doc || !arena || !out) return -EINVAL;
  *out = nullptr;
  dovrik_pdf_converter_document_t* document = dovrik_pdf_document_new(arena);
  if (!document) return -ENOMEM;
  for (size_t i = 0; i < dovrik_pdf_page_count(doc); i++) {
    const dovrik_arena_scope_t scratch;
    auto* page = dovrik_pdf_block_new(arena, dovrik_pdf_block_type_t::PAGE, int32_t(i + 1));
    span_t* spans = nullptr;
    size_t count = 0;
    int rc = page && scratch ? dovrik_pdf_page_spans(doc, i, scratch, &spans, &count) : -ENOMEM;
    if (!rc) rc = add_regions({spans, count}, page);
    free(spans);
    if (!rc) rc = dovrik_pdf_document_add_page(document, page);
    if (rc) return rc;
  }
  // A file without pages returns 0 but leaves *out NULL, so callers must check both.
  if (document->page_count) *out = document;
  return 0;
}

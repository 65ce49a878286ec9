#include "pdf/text/pdf_lines.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstring>

#include "base/utf8.h"
#include "pdf/text/pdf_accent.h"
#include "pdf/text/pdf_columns.h"
#include "pdf/text/pdf_glyphs.h"

namespace {

using span_t = dovrik_pdf_span_t;
using line_t = dovrik_pdf_text_line_t;

// A step this many times the usual one parts two paragraphs.
constexpr double paragraph_step = 1.18;

dovrik_pdf_offset_t offset_from(const span_t& from, const span_t& to) {
  return dovrik_pdf_offset(from.x, from.y, from.dx, from.dy, to.x, to.y);
}

// `anchor` is the largest span of the line so far: raised and lowered text is measured from it.
bool continues_line(const span_t& anchor, const span_t& last, const span_t& next) {
  const double size = std::max(anchor.font_size, next.font_size);
  return last.dx * next.dx + last.dy * next.dy > 0.95 &&
         std::abs(offset_from(anchor, next).across) <= size / 2 &&
         offset_from(last, next).along - last.width >= -2 * size;
}

std::vector<dovrik_pdf_row_t> rows_as_drawn(std::span<const span_t> spans) {
  std::vector<dovrik_pdf_row_t> rows;
  for (size_t i = 0, anchor = 0; i < spans.size(); i++) {
    if (i == 0 || !continues_line(spans[anchor], spans[i - 1], spans[i])) {
      rows.push_back({i, i, i == 0});
      anchor = i;
    }
    if (spans[i].font_size > spans[anchor].font_size) anchor = i;
    rows.back().end++;
  }
  return rows;
}

bool digits_meet(const span_t& left, const span_t& right) {
  return dovrik_pdf_digits_meet(left.text, right.text);
}

// Do they belong together where one stands over the other: an accent and the letter below it, a
// footnote's sign and a comma?
bool are_joined(const span_t& left, const span_t& right) {
  uint32_t first;
  dovrik_utf8_decode(left.text, strlen(left.text), &first);
  return dovrik_pdf_accent(left.text) || dovrik_utf8_is_combining(first) || right.text[0] == ',';
}

// Is one written over the other, as in a fraction? The letters of a logo overlap too, but each
// starts further right; what is printed twice for bold stays at its height.
bool are_stacked(const span_t& left, const span_t& right) {
  const double size = std::max(left.font_size, right.font_size);
  const auto offset = offset_from(left, right);
  return std::abs(offset.across) > size / 5 && offset.along - left.width < -size / 10 &&
         (offset.along < size / 20 || digits_meet(left, right)) && !are_joined(left, right);
}

// `next` is what follows them in the line, or NULL.
size_t spaces_between(const span_t& left, const span_t& right, const span_t* next) {
  const double size = std::max(left.font_size, right.font_size);
  const double gap = offset_from(left, right).along - left.width;
  if (right.spaces_before && gap > size * dovrik_pdf_least_space) return right.spaces_before;
  return gap > std::min(left.font_size, right.font_size) * dovrik_pdf_word_gap ||
         gap < (digits_meet(left, right) ? -0.3 : -1.2) * size || are_stacked(left, right) ||
         (next && digits_meet(left, right) && are_stacked(right, *next));
}

line_t make_line(std::span<const span_t> spans, std::string* text) {
  const span_t* longest = &spans[0];
  double width = 0;
  text->clear();
  for (const span_t& span : spans) {
    const span_t* next = &span == &spans.back() ? nullptr : &span + 1;
    if (&span != spans.data()) text->append(spaces_between((&span)[-1], span, next), ' ');
    *text += span.text;
    width = std::max(width, offset_from(spans[0], span).along + span.width);
    if (span.width > longest->width) longest = &span;
  }
  const double lift = offset_from(spans[0], *longest).across;
  return {.text = nullptr,
          .x = spans[0].x - lift * spans[0].dy,
          .y = spans[0].y + lift * spans[0].dx,
          .width = width,
          .height = 1.2 * longest->font_size,
          .page = 0,
          .font_name = longest->font_name,
          .font_size = longest->font_size,
          .flags = longest->flags,
          .spans = spans.data(),
          .span_count = spans.size(),
          .starts_paragraph = false};
}

double step_down(const line_t& from, const line_t& to) {
  return -dovrik_pdf_offset(from.x, from.y, from.spans->dx, from.spans->dy, to.x, to.y).across;
}

double smaller_size(const line_t& a, const line_t& b) {
  return std::min(a.font_size, b.font_size);
}

// Many steps of a page may be between paragraphs, so the usual one is looked for among the small.
double lower_quartile(std::vector<double> values) {
  const auto quartile = values.begin() + values.size() / 4;
  std::nth_element(values.begin(), quartile, values.end());
  return *quartile;
}

void mark_paragraphs(std::span<line_t> lines) {
  std::vector<double> steps, spacings;  // in points, and in font sizes
  for (size_t i = 1; i < lines.size(); i++) {
    const double step = step_down(lines[i - 1], lines[i]),
                 size = smaller_size(lines[i - 1], lines[i]);
    if (step < 0.9 * size || step > 2.6 * size) continue;
    steps.push_back(step);
    spacings.push_back(step / size);
  }
  const double spacing = steps.empty() ? 1.2 : lower_quartile(spacings);
  const double step = steps.empty() ? 0 : lower_quartile(steps);
  for (size_t i = 1; i < lines.size(); i++) {
    const double own = spacing * smaller_size(lines[i - 1], lines[i]);
    // Somewhat smaller type, code say, often keeps the step of the text around it.
    const double usual = std::clamp(step, own, 1.3 * own);
    lines[i].starts_paragraph |=
        std::abs(step_down(lines[i - 1], lines[i])) > paragraph_step * usual;
  }
}

int spans_in_arena(dovrik_pdf_doc_t* doc, size_t page_index, dovrik_arena_t* arena,
                   std::span<span_t>* out) {
  span_t* drawn;
  size_t count;
  if (const int rc = dovrik_pdf_page_spans(doc, page_index, arena, &drawn, &count)) return rc;
  span_t* copy = dovrik_arena_array<span_t>(arena, count);
  if (copy) *out = {copy, std::copy_n(drawn, count, copy)};
  free(drawn);
  return copy || !count ? 0 : -ENOMEM;
}

}  // namespace

int dovrik_pdf_page_lines(dovrik_pdf_doc_t* doc, size_t page_index, dovrik_arena_t* arena,
                          line_t** out_lines, size_t* out_count, dovrik_pdf_order_t order) {
  std::span<span_t> spans;
  if (const int rc =
          out_lines && out_count ? spans_in_arena(doc, page_index, arena, &spans) : -EINVAL)
    return rc;
  const auto rows =
      order == dovrik_pdf_order_t::file ? rows_as_drawn(spans) : dovrik_pdf_reading_order(spans);
  line_t* lines = dovrik_arena_array<line_t>(arena, rows.size());
  if (!lines && !rows.empty()) return -ENOMEM;
  std::string text;
  for (size_t i = 0; i < rows.size(); i++) {
    lines[i] = make_line(spans.subspan(rows[i].begin, rows[i].end - rows[i].begin), &text);
    lines[i].page = static_cast<int32_t>(page_index + 1);
    lines[i].starts_paragraph = rows[i].starts_column;
    if (!(lines[i].text = dovrik_arena_strndup(arena, text.data(), text.size()))) return -ENOMEM;
  }
  mark_paragraphs({lines, rows.size()});
  *out_lines = lines;
  *out_count = rows.size();
  return 0;
}

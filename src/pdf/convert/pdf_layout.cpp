/*
 * Builds the block tree of one page from its text lines. The lines are cut into runs at each
 * detected table; add_paragraphs splits a run where starts_block sees a new paragraph, and
 * make_paragraph measures and joins the lines of each. A block is added to the page before it is
 * classified, and list items are grouped last, once all blocks stand in order. Lines are loaded
 * into a scratch arena, while blocks and their strings are made in the caller's.
 */
#include "pdf/convert/pdf_layout.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstring>

#include "base/utf8.h"
#include "pdf/convert/pdf_classify.h"
#include "pdf/convert/pdf_table.h"
#include "pdf/file/pdf_page.h"

namespace {

using block_t = dovrik_pdf_block_t;
using line_t = dovrik_pdf_text_line_t;
using lines_t = std::span<const line_t>;

// Starts with all bits set and clears them span by span, so a flag is left only if no span lacks
// it: one plain word makes a bold line not bold.
int32_t shared_flags(lines_t lines) {
  int32_t flags = ~0;
  for (const line_t& line : lines)
    for (size_t i = 0; i < line.span_count; i++) flags &= line.spans[i].flags;
  return flags;
}

bool is_fixed(const line_t& line) {
  return shared_flags({&line, 1}) & DOVRIK_PDF_FONT_FIXED;
}

bool starts_block(const line_t& above, const line_t& line) {
  const auto [smaller, larger] = std::minmax(above.font_size, line.font_size);
  // The ratio works both ways, for a step up or down in size: 10 and 12 points stay together, 10
  // and 14 don't.
  if (line.starts_paragraph || larger > 1.3 * smaller) return true;
  // Code often has lines that start with '*' or '-', so between two fixed-width lines a list
  // marker doesn't split.
  return dovrik_pdf_list_marker(line.text).kind && !(is_fixed(above) && is_fixed(line));
}

// The name that all spans have in common, or NULL as soon as one differs. Needs at least one line.
const char* shared_font(lines_t lines) {
  const char* name = lines[0].font_name;
  for (const line_t& line : lines)
    for (size_t i = 0; i < line.span_count; i++)
      if (strcmp(line.spans[i].font_name, name) != 0) return nullptr;
  return name;
}

// Most lines but the last reach the right edge.
bool is_filled(lines_t lines, const block_t& block) {
  // The last line of a paragraph may be short, so it isn't counted.
  const size_t full = std::count_if(lines.begin(), lines.end() - 1, [&](const line_t& line) {
    return line.x + line.width > block.x + 0.85 * block.width;
  });
  return block.width > 15 * block.font_size && full > 0 && 3 * full >= 2 * (lines.size() - 1);
}

// Code keeps its indentation, which a file has as places.
size_t indentation(const line_t& line, const block_t& block) {
  const dovrik_pdf_span_t& first = line.spans[0];
  if (!block.is_fixed || first.width <= 0 || first.dx < 0.99) return 0;
  const double columns = (line.x - block.x) * dovrik_utf8_strlen(first.text) / first.width;
  return columns < 100 ? std::lround(columns) : 0;
}

block_t* make_paragraph(lines_t lines, dovrik_arena_t* arena) {
  block_t* block = dovrik_pdf_block_new(arena, dovrik_pdf_block_type_t::TEXT, lines[0].page);
  if (!block) return nullptr;
  const line_t* widest = &lines[0];
  double right = block->x = widest->x;
  for (const line_t& line : lines) {
    block->x = std::min(block->x, line.x);
    right = std::max(right, line.x + line.width);
    if (line.width > widest->width) widest = &line;
  }
  block->y = lines[0].y;
  block->width = right - block->x;
  block->height = std::abs(block->y - lines.back().y) + lines.back().height;
  block->font_size = widest->font_size;
  block->font_name = dovrik_arena_strdup(arena, shared_font(lines));
  const int32_t flags = shared_flags(lines);
  block->is_bold = flags & DOVRIK_PDF_FONT_BOLD;
  block->is_italic = flags & DOVRIK_PDF_FONT_ITALIC;
  block->is_fixed = flags & DOVRIK_PDF_FONT_FIXED;
  // Must come after the box, font size and is_fixed are set, since is_filled reads the first two.
  // The same holds for the indentation below, which needs x and is_fixed.
  block->is_prose = !block->is_fixed && is_filled(lines, *block);

  std::string text;
  // Every line ends with a line feed, the last one too, so the text of a single line has one as
  // well.
  for (const line_t& line : lines)
    text.append(indentation(line, *block), ' ').append(line.text).append("\n");
  block->text = dovrik_arena_strdup(arena, text.c_str());
  return block->text ? block : nullptr;
}

int add_paragraphs(lines_t lines, bool structure, block_t* page, const dovrik_pdf_page_t& size) {
  for (size_t begin = 0, end; begin < lines.size(); begin = end) {
    // end starts one past begin, so each block has at least one line and the outer loop moves on.
    for (end = begin + 1; end < lines.size() && !starts_block(lines[end - 1], lines[end]);) end++;
    block_t* block = make_paragraph(lines.subspan(begin, end - begin), page->arena);
    if (const int rc = dovrik_pdf_block_add_child(page, block)) return rc;
    dovrik_pdf_converter_classify_block(block, size.width());
    if (structure) dovrik_pdf_converter_classify_equation_block(block, size.width(), size.height());
  }
  return 0;
}

}  // namespace

int dovrik_pdf_converter_text_blocks(dovrik_pdf_doc_t* doc, size_t page_index, bool structure,
                                     dovrik_arena_t* arena, block_t** out) {
  const dovrik_arena_scope_t scratch;
  // Page numbers count from 1, the index from 0.
  block_t* page = dovrik_pdf_block_new(arena, dovrik_pdf_block_type_t::PAGE, page_index + 1);
  if (!page || !scratch) return -ENOMEM;
  dovrik_pdf_page_t size;
  line_t* first;
  size_t count;
  int rc = dovrik_pdf_page_load(doc, page_index, &size);
  if (rc || (rc = dovrik_pdf_page_lines(doc, page_index, scratch, &first, &count))) return rc;
  page->width = size.width();
  page->height = size.height();

  lines_t lines(first, count);
  for (dovrik_pdf_table_t table; structure && dovrik_pdf_converter_table_detect(lines, &table);) {
    if ((rc = add_paragraphs(lines.first(table.begin), structure, page, size))) return rc;
    block_t* block = dovrik_pdf_converter_table_to_block(table, page->page_id, arena);
    if ((rc = dovrik_pdf_block_add_child(page, block))) return rc;
    lines = lines.subspan(table.end);
  }
  if ((rc = add_paragraphs(lines, structure, page, size))) return rc;
  // out is set only when everything worked; after an error it keeps its old value.
  if ((rc = dovrik_pdf_converter_group_list_items(page, arena)) == 0) *out = page;
  return rc;
}

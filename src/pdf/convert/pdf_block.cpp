/*
 * Builds the tree of blocks that stands for a PDF document, searches it and tidies its pages.
 * Blocks, child arrays and texts live in an arena, so nothing here is freed one by one. Pages are
 * the children of the document's root, and the document keeps its own copy of that array's address
 * and count. Functions that return int give 0 or a negative errno code.
 */
#include "pdf/convert/pdf_block.h"

#include <algorithm>
#include <cerrno>

namespace {

using block_t = dovrik_pdf_block_t;
using document_t = dovrik_pdf_converter_document_t;
using enum dovrik_pdf_block_type_t;

constexpr const char* type_names[] = {
    "Unknown",       "Document",    "Page",       "Text",         "TextInlineMath",
    "SectionHeader", "Blockquote",  "ListGroup",  "ListItem",     "Table",
    "TableGroup",    "TableCell",   "Equation",   "Code",         "ChemicalBlock",
    "Figure",        "FigureGroup", "Picture",    "PictureGroup", "Diagram",
    "Caption",       "Footnote",    "Reference",  "Bibliography", "TableOfContents",
    "Form",          "PageHeader",  "PageFooter", "Marginalia",   "LineNumber",
    "BlankPage",     "Line",        "Span",       "Char",         "ComplexRegion",
    "Handwriting"};
// This checks only the number of names; their order has to follow the enum, as the type is the
// index.
static_assert(std::size(type_names) == static_cast<size_t>(HANDWRITING) + 1);

// Goes depth first, a block before its kids, so the matches come in the order of the tree. The
// parent itself isn't tested, and the blocks stay where they are: `found` only gathers pointers.
int collect(const block_t& parent, dovrik_pdf_block_type_t type, block_t* found) {
  for (block_t* block : parent.kids()) {
    int rc = block->type == type ? dovrik_pdf_block_add_child(found, block) : 0;
    if (rc || (rc = collect(*block, type, found))) return rc;
  }
  return 0;
}

}  // namespace

bool block_t::is_furniture() const {
  return is_page_header || is_page_footer || type == PAGE_HEADER || type == PAGE_FOOTER;
}

block_t* dovrik_pdf_block_new(dovrik_arena_t* arena, dovrik_pdf_block_type_t type,
                              int32_t page_id) {
  block_t* block = dovrik_arena_array<block_t>(arena, 1);
  if (!block) return nullptr;
  block->type = type;
  block->page_id = page_id;
  block->confidence = 1;
  block->arena = arena;
  return block;
}

document_t* dovrik_pdf_document_new(dovrik_arena_t* arena) {
  document_t* document = dovrik_arena_array<document_t>(arena, 1);
  if (document) document->root = dovrik_pdf_block_new(arena, DOCUMENT, 0);
  return document && document->root ? document : nullptr;
}

int dovrik_pdf_block_add_child(block_t* block, block_t* child) {
  // A null child counts as lack of memory, so the result of dovrik_pdf_block_new can be passed in
  // unchecked.
  if (!block || !child) return -ENOMEM;
  if (block->child_count == block->child_capacity) {
    // The capacity goes 16, 32, 64 and so on; the old array is left to the arena.
    const size_t capacity = std::max<size_t>(16, 2 * block->child_count);
    block_t** grown = dovrik_arena_array<block_t*>(block->arena, capacity);
    if (!grown) return -ENOMEM;
    std::copy_n(block->children, block->child_count, grown);
    block->children = grown;
    block->child_capacity = capacity;
  }
  block->children[block->child_count++] = child;
  return 0;
}

int dovrik_pdf_document_add_page(document_t* document, block_t* page) {
  const int rc = dovrik_pdf_block_add_child(document->root, page);
  // Growth can move the root's array, so the copy is refreshed after each page. A page added to
  // the root directly would be missing from it.
  document->pages = document->root->children;
  document->page_count = document->root->child_count;
  return rc;
}

const char* dovrik_pdf_converter_block_type_name(dovrik_pdf_block_type_t type) {
  // A negative value becomes a huge index here, and so gets "Unknown" like one past the end.
  const auto index = static_cast<size_t>(type);
  return type_names[index < std::size(type_names) ? index : 0];
}

int dovrik_pdf_converter_get_block_path(const block_t* block, dovrik_arena_t* arena, char** out) {
  if (!block || !arena || !out) return -EINVAL;
  *out = dovrik_arena_sprintf(arena, "Page%d/%s", block->page_id,
                              dovrik_pdf_converter_block_type_name(block->type));
  return *out ? 0 : -ENOMEM;
}

int dovrik_pdf_converter_find_blocks(const document_t* document, dovrik_pdf_block_type_t type,
                                     dovrik_arena_t* arena, block_t*** out_blocks,
                                     size_t* out_count) {
  if (!document || !arena || !out_blocks || !out_count) return -EINVAL;
  // A block on the stack serves as the growing list; its array comes from the caller's arena and
  // outlives it.
  block_t found = {};
  found.arena = arena;
  if (const int rc = document->root ? collect(*document->root, type, &found) : 0) return rc;
  *out_blocks = found.children;
  *out_count = found.child_count;
  return 0;
}

int dovrik_pdf_converter_merge_text_blocks(document_t* document, dovrik_arena_t* arena) {
  if (!document || !arena) return -EINVAL;
  for (block_t* page : std::span(document->pages, document->page_count)) {
    size_t kept = 0;
    for (block_t* block : page->kids()) {
      // `kept` never passes the block being read, so the array can be rewritten in place. Texts
      // "a" and "b", a table and text "c", all of one font size, leave "a b", the table and "c".
      block_t* last = kept ? page->children[kept - 1] : nullptr;
      if (!last || last->type != TEXT || block->type != TEXT ||
          last->font_size != block->font_size) {
        page->children[kept++] = block;
        continue;
      }
      last->text = dovrik_arena_sprintf(arena, "%s %s", last->text ? last->text : "",
                                        block->text ? block->text : "");
      if (!last->text) return -ENOMEM;
    }
    page->child_count = kept;
  }
  return 0;
}

int dovrik_pdf_converter_detect_headers_footers(document_t* document) {
  if (!document) return -EINVAL;
  for (const block_t* page : std::span(document->pages, document->page_count)) {
    // A page without a height is measured by the upper edge of its highest block.
    double top = page->height;
    for (const block_t* block : page->kids())
      if (page->height <= 0) top = std::max(top, block->y + block->height);
    if (top <= 0) continue;
    for (block_t* block : page->kids()) {
      // y grows upwards: on a page 800 high, a block that starts above 720 is a header and one
      // below 80 a footer.
      block->is_page_header = block->y > 0.9 * top;
      block->is_page_footer = block->y < top / 10;
      if (block->is_page_header) block->type = PAGE_HEADER;
      if (block->is_page_footer) block->type = PAGE_FOOTER;
    }
  }
  return 0;
}

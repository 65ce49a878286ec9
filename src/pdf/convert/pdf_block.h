// pdf/convert/pdf_block.h — a converted document: a tree of typed blocks, and ways to walk it.
//
// The root holds the pages, a page its paragraphs, lists and tables in reading order. All of it
// lives in one arena. Results are 0, -22 for a NULL argument, or -12.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "base/arena.h"

enum class dovrik_pdf_block_type_t : int32_t {
  UNKNOWN,
  DOCUMENT,
  PAGE,
  TEXT,
  TEXT_INLINE_MATH,
  SECTION_HEADER,
  BLOCKQUOTE,
  LIST_GROUP,
  LIST_ITEM,
  TABLE,
  TABLE_GROUP,
  TABLE_CELL,
  EQUATION,
  CODE,
  CHEMICAL_BLOCK,
  FIGURE,
  FIGURE_GROUP,
  PICTURE,
  PICTURE_GROUP,
  DIAGRAM,
  CAPTION,
  FOOTNOTE,
  REFERENCE,
  BIBLIOGRAPHY,
  TOC,
  FORM,
  PAGE_HEADER,
  PAGE_FOOTER,
  MARGINALIA,
  LINE_NUMBER,
  BLANK_PAGE,
  LINE,
  SPAN,
  CHAR,
  COMPLEX_REGION,
  HANDWRITING,
};

struct dovrik_pdf_block_t {
  dovrik_pdf_block_type_t type;
  int32_t page_id;  // from 1; 0 for the root
  double x, y;      // in points: the left edge, and the baseline of the first line
  double width, height;
  // Its lines, each with its end. LaTeX for an equation, the path for a picture; a list item's
  // begins with its marker. May be NULL, as all other strings.
  const char* text;

  const char* font_name;  // where all of it is set in one font
  double font_size;
  bool is_bold, is_italic, is_fixed;  // all of it
  bool is_prose;                      // its lines are filled, in a proportional font

  const char* lang;    // CODE
  int32_t list_level;  // LIST_ITEM
  char list_marker;    // LIST_ITEM, LIST_GROUP: "-", "*", "+", "1" or a letter
  bool is_inline;      // EQUATION
  const char** cells;  // TABLE: row by row; NULL for an empty one
  int32_t nrows, ncols;
  bool has_header;
  const char *caption, *alt_text;      // FIGURE, PICTURE
  int32_t toc_page, toc_level;         // TOC
  const char *form_type, *form_value;  // FORM

  dovrik_pdf_block_t** children;
  size_t child_count, child_capacity;
  bool is_page_header, is_page_footer;
  double confidence;
  dovrik_arena_t* arena;

  std::span<dovrik_pdf_block_t*> kids() const { return {children, child_count}; }
  bool has_cells() const { return cells && nrows > 0 && ncols > 0; }
  const char* cell(size_t row, size_t column) const { return cells[row * ncols + column]; }
  // Running heads and feet are left out of exports.
  bool is_furniture() const;
  int heading_level() const { return font_size > 18 ? 1 : font_size > 14 ? 2 : 3; }
};

struct dovrik_pdf_converter_document_t {
  dovrik_pdf_block_t* root;
  dovrik_pdf_block_t** pages;  // the children of the root
  size_t page_count;
  const char *title, *author;  // for the exports; conversion leaves them NULL
  const char* source_path;
  double processing_ms;  // processor time
  int32_t total_blocks;
  const char* note;  // what the user should be told about the result; NULL when all is well
};

// With confidence 1. These two return NULL when memory runs out.
dovrik_pdf_block_t* dovrik_pdf_block_new(dovrik_arena_t* arena, dovrik_pdf_block_type_t type,
                                         int32_t page_id);
dovrik_pdf_converter_document_t* dovrik_pdf_document_new(dovrik_arena_t* arena);

// A NULL child is -12, so that the result of dovrik_pdf_block_new needs no test of its own.
int dovrik_pdf_block_add_child(dovrik_pdf_block_t* block, dovrik_pdf_block_t* child);
int dovrik_pdf_document_add_page(dovrik_pdf_converter_document_t* document,
                                 dovrik_pdf_block_t* page);

// "SectionHeader"; "Unknown" for what is no type.
const char* dovrik_pdf_converter_block_type_name(dovrik_pdf_block_type_t type);

// "Page3/Table".
int dovrik_pdf_converter_get_block_path(const dovrik_pdf_block_t* block, dovrik_arena_t* arena,
                                        char** out);

// The blocks of a type below the root, parents before their children.
int dovrik_pdf_converter_find_blocks(const dovrik_pdf_converter_document_t* document,
                                     dovrik_pdf_block_type_t type, dovrik_arena_t* arena,
                                     dovrik_pdf_block_t*** out_blocks, size_t* out_count);

// Joins neighbouring TEXT blocks of one font size.
int dovrik_pdf_converter_merge_text_blocks(dovrik_pdf_converter_document_t* document,
                                           dovrik_arena_t* arena);

// Marks what starts in the top or bottom tenth of its page.
int dovrik_pdf_converter_detect_headers_footers(dovrik_pdf_converter_document_t* document);

// pdf/text/pdf_lines.h — joins the spans of a page to lines, and finds paragraphs and columns.
#pragma once

#include <span>

#include "pdf/text/pdf_spans.h"

struct dovrik_pdf_text_line_t {
  char* text;   // its spans, with a space at each gap; never empty, no white space at its ends
  double x, y;  // where the baseline starts
  double width;
  double height;          // 1.2 times the font size
  int32_t page;           // from 1
  const char* font_name;  // name, size and flags are those of most of its text
  double font_size;
  int32_t flags;
  const dovrik_pdf_span_t* spans;  // in the order of `text`
  size_t span_count;
  // The first line of the page or of a column, or after a step clearly above the usual one.
  bool starts_paragraph;
};

enum class dovrik_pdf_order_t {
  file,    // as the file draws them
  layout,  // from top to bottom; column by column where an empty gutter runs between columns of
           // text
};

// The lines of a page, with all they point to, in `arena`; NULL and 0 for a page without text.
// Errors as dovrik_pdf_page_spans.
int dovrik_pdf_page_lines(dovrik_pdf_doc_t* doc, size_t page_index, dovrik_arena_t* arena,
                          dovrik_pdf_text_line_t** out_lines, size_t* out_count,
                          dovrik_pdf_order_t order = dovrik_pdf_order_t::layout);

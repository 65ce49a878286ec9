// pdf/text/pdf_columns.h — puts the spans of a page in the order in which people read them.
//
// Rows go from top to bottom. Where neighbouring rows leave a gutter empty, and what stands at its
// sides is columns of text and no table, the left side is read before the right. A title across the
// gutter stays where it is. Text that runs in another direction than most comes last.
#pragma once

#include <span>
#include <vector>

#include "pdf/text/pdf_spans.h"

struct dovrik_pdf_row_t {
  size_t begin, end;  // its spans
  bool starts_column;
};

// Takes the spans in the order of the file, reorders them, and returns the rows that they form.
std::vector<dovrik_pdf_row_t> dovrik_pdf_reading_order(std::span<dovrik_pdf_span_t> spans);

// pdf/convert/pdf_table.h — finds tables among the lines of a page.
//
// A table is a run of neighbouring lines whose cells stand in the same columns. Cells are parted by
// a wide gap, or by any that the file leaves without a space where it writes those between words. A
// row may have several lines: they are closer than rows are. Rules that are drawn play no part.
// Code, lists of options or terms, and tables of contents are aligned too, but are none.
#pragma once

#include <string>
#include <vector>

#include "pdf/convert/pdf_block.h"
#include "pdf/text/pdf_lines.h"

struct dovrik_pdf_table_t {
  size_t begin, end;  // the lines that it is made of; it holds all their text
  int32_t nrows, ncols;
  std::vector<std::string> cells;  // row by row, from the left
  double x, y, width, height;      // from its lower left corner
};

// Finds the first table of lines in reading order; false when there is none. A line without spans
// is one cell.
bool dovrik_pdf_converter_table_detect(std::span<const dovrik_pdf_text_line_t> lines,
                                       dovrik_pdf_table_t* out);

// A TABLE whose first row is its header. NULL when memory runs out.
dovrik_pdf_block_t* dovrik_pdf_converter_table_to_block(const dovrik_pdf_table_t& table,
                                                        int32_t page_id, dovrik_arena_t* arena);

// pdf/convert/pdf_classify.h — guesses what a block of text is: heading, code, list item, quotation
// or mathematics.
#pragma once

#include "pdf/convert/pdf_block.h"
#include "pdf/text/pdf_lines.h"

// How a list item begins: "•", "- ", "12. ", "b) ".
struct dovrik_pdf_marker_t {
  char kind = 0;           // "-", "*", "+", "1" or the letter; 0: the text has no marker
  std::string_view label;  // as written
  std::string_view rest;   // the text after it, without white space at its ends
};

dovrik_pdf_marker_t dovrik_pdf_list_marker(std::string_view text);

// Gives a TEXT block another type and returns 1, or leaves it and returns 0. -22 for NULL.
int dovrik_pdf_converter_classify_block(dovrik_pdf_block_t* block, double page_width,
                                        double left_margin = 50);

// The same for the children of every page. 0 or -22.
int dovrik_pdf_converter_classify_document(dovrik_pdf_converter_document_t* document,
                                           double page_width);

// Puts each run of list items among the children into a LIST_GROUP. 0, -22 or -12.
int dovrik_pdf_converter_group_list_items(dovrik_pdf_block_t* parent, dovrik_arena_t* arena);

// 0: no mathematics, 1: text with some, 2: an equation on its own. The block becomes
// TEXT_INLINE_MATH or an EQUATION in LaTeX.
int dovrik_pdf_converter_equation_detect(const dovrik_pdf_text_line_t* line, double page_width,
                                         double page_height);
int dovrik_pdf_converter_classify_equation_block(dovrik_pdf_block_t* block, double page_width,
                                                 double page_height);

// The text with commands in place of the symbols that have one. NULL when memory runs out.
char* dovrik_pdf_latex_from_text(std::string_view text, dovrik_arena_t* arena);

// pdf/text/pdf_text.h — the text of a page in the forms that commands and tools offer.
#pragma once

#include <string_view>

#include "pdf/text/pdf_spans.h"

// The text of a page, as a string of `arena` ("" when it shows none). `format` is one of
//
//   "text" or NULL  lines in the order of the file, an empty line between paragraphs
//   "raw"           a line break only where the file ends a text object or says "next line"
//   "layout"        lines from top to bottom, column by column
//   "markdown"      paragraphs, lists and headings, guessed from "text"
//   "html"          each line of "text" in <p>, without a document around them
//
// -22 for any other format or an index beyond the pages, DOVRIK_ERR_PDF_ENCRYPTED for a locked
// document, else as dovrik_pdf_page_spans. After the last page, ask dovrik_pdf_text_note.
int dovrik_pdf_page_text(dovrik_pdf_doc_t* doc, size_t page_index, const char* format,
                         dovrik_arena_t* arena, char** out);

// The bytes of the bullet character ("•", "◦", "▪", ...) that `line` starts with; 0 for none.
size_t dovrik_pdf_bullet_length(std::string_view line);

// pdf/text/pdf_spans.h — the text of a page as runs with their places.
//
// Places are in points on the page as it is shown: after its rotation, from the lower left corner
// of its MediaBox, y upward.
#pragma once

#include "pdf/file/pdf_doc.h"

// What the name and the descriptor of a font tell.
enum : int32_t {
  DOVRIK_PDF_FONT_BOLD = 1,
  DOVRIK_PDF_FONT_ITALIC = 2,
  DOVRIK_PDF_FONT_FIXED = 4,
};

// A gap within a span that the file leaves without a space, though it writes the spaces between
// words. The cells of a narrow table are parted so.
struct dovrik_pdf_cut_t {
  size_t text_at;      // the text after it
  double left, right;  // its ends, from the start of the span
};

// Glyphs that follow one another in one font and size on one baseline. The gap between two words
// is a space in `text`; a gap wider than the font size ends the span, so the cells of a table are
// spans of their own.
struct dovrik_pdf_span_t {
  char* text;             // valid UTF-8 on one line, never empty
  double x, y;            // where the baseline starts
  double font_size;       // as displayed
  double width;           // along the baseline
  double dx, dy;          // the direction of writing, of length 1: (1, 0) for upright text
  const char* font_name;  // without a subset's prefix; "" when unknown
  int32_t flags;          // DOVRIK_PDF_FONT_...
  int32_t spaces_before;  // space characters that the file shows right before it
  bool is_apart;          // a gap before it is like a cut
  double page_word_gap;   // the widest that is usual between words, in font sizes; 0 if unknown
  const dovrik_pdf_cut_t* cuts;
  size_t cut_count;
};

// The spans in the order of the file, those of forms included. The array is the caller's to free
// (NULL for a page without text); its strings live in `arena`. A page, form or font map that can't
// be read is an error, and so is a page that asks for absurdly much work.
int dovrik_pdf_page_spans(dovrik_pdf_doc_t* doc, size_t page_index, dovrik_arena_t* arena,
                          dovrik_pdf_span_t** out_spans, size_t* out_count);

// What the user should be told, once, about all pages whose text was asked for so far: that they
// hold no text at all, that characters without a known meaning were written as U+FFFD, that people
// have written on them what is not in the text. A line without its end; "" when all is well.
std::string dovrik_pdf_text_note(const dovrik_pdf_doc_t* doc);

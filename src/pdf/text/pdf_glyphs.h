// pdf/text/pdf_glyphs.h — runs the content of a page, and tells where each glyph lands.
//
// Only what moves or shows text is followed: the text operators, the matrix with q and Q, and
// forms, down to 16 deep. Places are those of pdf_spans.h. An accent that is drawn over a letter
// becomes part of it.
#pragma once

#include "pdf/text/pdf_text_font.h"

struct dovrik_pdf_glyph_t {
  const dovrik_pdf_char_t* character;  // during the call
  const dovrik_pdf_font_t* font;       // during the run
  double x, y;
  double dx, dy;  // the direction of writing, of length 1
  double width;   // without the spacing after it
  double size;    // above 0
  bool is_hidden;
};

class dovrik_pdf_glyph_sink_t {
 public:
  // A space, or a glyph with text.
  virtual void show(const dovrik_pdf_glyph_t& glyph) = 0;
  // The last glyph gets an accent: see dovrik_pdf_add_accent.
  virtual bool add_accent(char32_t mark) = 0;
  // The file has put the pen somewhere else.
  virtual void moved() {}
  // The file has ended a text object or asked for the next line.
  virtual void ended_line() {}

 protected:
  ~dovrik_pdf_glyph_sink_t() = default;
};

// Errors as dovrik_pdf_page_spans; the sink may have seen part of the page by then.
int dovrik_pdf_page_glyphs(dovrik_pdf_doc_t* doc, size_t page_index, dovrik_pdf_glyph_sink_t* sink);

// A gap wider than this share of the font size parts two words.
inline constexpr double dovrik_pdf_word_gap = 0.15;

// Writers also kern with space characters that they narrow to almost nothing, so one counts only
// where it leaves a gap of at least this share of the font size.
inline constexpr double dovrik_pdf_least_space = 0.1;

inline bool dovrik_pdf_digits_meet(std::string_view left, std::string_view right) {
  const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
  return !left.empty() && !right.empty() && is_digit(left.back()) && is_digit(right.front());
}

// Where a point lies as seen from (x, y) in the direction (dx, dy): how far ahead, how far above.
struct dovrik_pdf_offset_t {
  double along, across;
};

inline dovrik_pdf_offset_t dovrik_pdf_offset(double x, double y, double dx, double dy, double to_x,
                                             double to_y) {
  return {(to_x - x) * dx + (to_y - y) * dy, (to_y - y) * dx - (to_x - x) * dy};
}

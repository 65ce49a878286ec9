// pdf/write/pdf_subset.h — makes a TrueType file that holds only some glyphs of another.
#pragma once

#include <span>
#include <string>

#include "pdf/pdf_font.h"

struct dovrik_ttf_subset_t {
  std::string file;
  std::vector<uint16_t> new_ids;  // by the old id; 0 for a glyph that was left out
};

// Whether the font has all that a subset needs: 0, DOVRIK_ERR_FONT_TABLE or DOVRIK_ERR_FONT_CFF.
int dovrik_pdf_font_check_outlines(const dovrik_ttf_font_t& font);

// Keeps glyph 0, the given ones and those that they are composed of, numbered anew in their old
// order, with their hinting and a character map. Ids that the font lacks are ignored. Errors as
// above, and -4.
int dovrik_pdf_font_subset(const dovrik_ttf_font_t& font, std::span<const uint32_t> glyphs,
                           dovrik_ttf_subset_t* out);

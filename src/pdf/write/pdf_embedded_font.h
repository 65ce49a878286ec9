// pdf/write/pdf_embedded_font.h — the TrueType font of a document that is being written.
//
// Pages are gone before it is known which glyphs the subset will hold. So each character gets a
// code of its own when it is first used, and at the end two maps lead from the codes to the glyphs
// of the subset and back to the characters. Text thus stays readable for programs even where
// characters share a glyph or have none.
#pragma once

#include <unordered_map>

#include "pdf/pdf_font.h"
#include "pdf/write/pdf_writer_state.h"

struct dovrik_pdf_code_t {
  uint16_t code;
  int width;                   // in thousandths of the font size
  bool is_substitute = false;  // the font lacks the character
};

class dovrik_pdf_embedded_font_t {
 public:
  // Fails as pdf_font.h and pdf_subset.h say. `font` must outlive this.
  int load(const dovrik_ttf_font_t* font, dovrik_pdf_writer_t* writer);

  dovrik_pdf_code_t encode(uint32_t code_point);

  // The subset and the objects around it; a step of finalizing.
  int write(dovrik_pdf_writer_t* writer) const;

  const dovrik_ttf_font_t* font() const { return font_; }
  uint32_t object() const { return object_; }

 private:
  struct used_t {
    uint32_t code_point, glyph;
    int width;
  };

  int scaled(int units) const;
  std::string descriptor(uint32_t file) const;
  std::string to_unicode() const;

  const dovrik_ttf_font_t* font_ = nullptr;
  dovrik_ttf_cmap_t cmap_;
  dovrik_ttf_metrics_t metrics_ = {};
  uint32_t object_ = 0;
  std::vector<used_t> used_;  // by code
  std::unordered_map<uint32_t, uint16_t> codes_;
};

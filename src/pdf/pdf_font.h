// pdf/pdf_font.h — reads a TrueType file: which glyph a character has, and how wide it is.
//
// A font is a set of views into bytes that must outlive it. Nothing is read past the end of a
// table: what lies there counts as 0. Failures leave their reason as pdf/pdf_error.h says.
#pragma once

#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

#include "base/byte_order.h"

enum : int {
  DOVRIK_ERR_FONT_FORMAT = -1166,  // no TrueType or OpenType file
  DOVRIK_ERR_FONT_TABLE = -1167,   // a table is missing or too short
  DOVRIK_ERR_FONT_CMAP = -1168,    // no usable character map
  DOVRIK_ERR_FONT_CFF = -1169,     // its outlines are CFF
};

inline constexpr size_t dovrik_ttf_size_limit = size_t{256} << 20;  // for those who read the file

struct dovrik_ttf_font_t {
  std::string_view version;
  std::vector<std::pair<std::string_view, std::string_view>> records;  // tag and data

  std::string_view table(std::string_view tag) const;  // empty when absent
};

inline uint16_t dovrik_ttf_u16(std::string_view data, size_t at) {
  return at + 2 <= data.size() ? dovrik_load_be16(&data[at]) : 0;
}
inline uint32_t dovrik_ttf_u32(std::string_view data, size_t at) {
  return at + 4 <= data.size() ? dovrik_load_be32(&data[at]) : 0;
}

// 0 or DOVRIK_ERR_FONT_FORMAT.
int dovrik_ttf_parse_directory(std::string_view bytes, dovrik_ttf_font_t* out);

// The best subtable of each format; empty where there is none.
struct dovrik_ttf_cmap_t {
  std::string_view format4, format12, format6, format0;
};

int dovrik_ttf_select_cmap(const dovrik_ttf_font_t& font, dovrik_ttf_cmap_t* out);

// 0 for a character that the font lacks.
uint32_t dovrik_ttf_cmap_lookup(const dovrik_ttf_cmap_t& cmap, uint32_t code_point);

// One glyph for each character of a UTF-8 text; and the same sorted, each once and without 0.
std::vector<uint32_t> dovrik_pdf_font_text_to_glyphs(const dovrik_ttf_cmap_t& cmap,
                                                     std::string_view text);
std::vector<uint32_t> dovrik_pdf_font_glyph_ids(const dovrik_ttf_cmap_t& cmap,
                                                std::string_view text);

// In font units, as the next.
struct dovrik_ttf_advance_t {
  uint16_t width, left_bearing;
};

dovrik_ttf_advance_t dovrik_ttf_advance(const dovrik_ttf_font_t& font, uint32_t glyph);

struct dovrik_ttf_metrics_t {
  int32_t units_per_em;  // above 0
  int32_t ascent, descent, cap_height, stem_v;
  int32_t box[4];
};

// 0 or DOVRIK_ERR_FONT_TABLE.
int dovrik_pdf_font_metrics(const dovrik_ttf_font_t& font, dovrik_ttf_metrics_t* out);

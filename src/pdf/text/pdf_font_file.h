// pdf/text/pdf_font_file.h — the encoding that an embedded font brings along.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

struct dovrik_pdf_font_encoding_t {
  std::unordered_map<uint8_t, std::string> names;  // of the glyphs, by code
  bool is_standard = false;  // StandardEncoding serves where `names` has nothing
};

// Reads a Type 1 program or a CFF table, the latter also inside an OpenType file. Of a damaged file
// it gives what can be read.
dovrik_pdf_font_encoding_t dovrik_pdf_read_font_encoding(std::string_view file);

// pdf/text/pdf_collection.h — what the glyph numbers of Chinese, Japanese and Korean fonts mean.
//
// Many such fonts number their glyphs as one of four published collections does, and then the file
// needs no Unicode map. Glyphs that are variants of one character all give that character.
#pragma once

#include <cstdint>
#include <string_view>

struct dovrik_pdf_collection_t;

// The collection that a font's /Ordering names; NULL for any other.
const dovrik_pdf_collection_t* dovrik_pdf_collection(std::string_view ordering);

// 0 for a number without a character.
char32_t dovrik_pdf_collection_character(const dovrik_pdf_collection_t& collection, uint32_t cid);

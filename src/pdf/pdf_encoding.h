// pdf/pdf_encoding.h — the fixed tables of PDF's text: encodings, glyph names, and the widths
// of the 14 standard fonts.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

enum dovrik_pdf_encoding_t {
  DOVRIK_PDF_ENC_WINANSI,
  DOVRIK_PDF_ENC_MACROMAN,
  DOVRIK_PDF_ENC_STANDARD,
  DOVRIK_PDF_ENC_SYMBOL,
  DOVRIK_PDF_ENC_ZAPFDINGBATS,
  DOVRIK_PDF_ENC_PDFDOC,  // of text strings, not of fonts
};

// The code point of a byte; 0 when the encoding has none for it.
uint32_t dovrik_pdf_decode_byte(dovrik_pdf_encoding_t encoding, uint8_t byte);

// The WinAnsi byte of a printable code point; -1 when there is none.
int dovrik_pdf_encode_winansi(uint32_t code_point);

// The code points of a glyph name: from the Adobe Glyph List, of TeX's fonts, or of the forms
// "uni00E9", "u1F600", "f_i" and "a.sc". Empty for a name that says nothing, such as "g17".
std::u32string dovrik_pdf_glyph_to_unicode(std::string_view name);

// The code point of a glyph of ZapfDingbats, whose names are "a1", "a2", ...; 0 for other names.
uint32_t dovrik_pdf_dingbat_to_unicode(std::string_view name);

// Appends a code point as UTF-8. Control characters but tab and line feed add nothing; what is no
// character becomes U+FFFD.
void dovrik_pdf_utf8_append(uint32_t code_point, std::string* out);

// The code points of UTF-16BE, with surrogate pairs joined; an odd last byte is left out.
std::u32string dovrik_pdf_utf16_decode(std::string_view bytes);

// A text string, name or URI as clean UTF-8, with "\n" for its line ends. It is UTF-16 when marked
// so, UTF-8 when it is valid as that, else PDFDocEncoding.
std::string dovrik_pdf_bytes_to_text(std::string bytes);

struct dovrik_pdf_standard_font_t;

// The metrics of "Helvetica", "Times-Bold", "Courier", "Symbol" and so on, also under their common
// other names ("Arial,Bold"). NULL for any other font.
const dovrik_pdf_standard_font_t* dovrik_pdf_standard_font(std::string_view base_font);

// How far a character moves the pen, in thousandths of the font size; 0 when the font lacks it.
int dovrik_pdf_standard_width(const dovrik_pdf_standard_font_t* font, uint32_t code_point);

/*
 * Turns bytes, glyph names and text strings into code points by fixed tables, and gives character
 * widths of the standard fonts. Decoding indexes a table and encoding searches the same one. Text
 * strings become code points first, then pass one by one through dovrik_pdf_utf8_append, which
 * filters them. The binary searches rely on the included tables being sorted.
 */
#include "pdf/pdf_encoding.h"

#include <algorithm>
#include <charconv>
#include <span>

#include "base/utf8.h"

struct dovrik_pdf_standard_font_t {
  enum { latin, fixed, symbol, dingbats } kind;
  int column;  // in latin_widths
};

namespace {

// `widths` follows the columns that dovrik_pdf_standard_font picks: Helvetica, its bold, then
// Times regular, bold, italic and bold italic.
struct latin_width_t {
  char16_t code_point;
  uint16_t widths[6];
};

// Unused places in `code_points` are 0; a name with four has no end mark.
struct glyph_name_t {
  const char* name;
  char16_t code_points[4];
};

#include "pdf/pdf_encoding_tables.inc"
#include "pdf/pdf_glyph_names.inc"
#include "pdf/pdf_tex_glyph_names.inc"

// 0 marks a byte without a character, so searching for it would find a gap. A byte equal to its
// code point is preferred, else the lowest match.
int find_byte(dovrik_pdf_encoding_t encoding, uint32_t code_point) {
  const char16_t* table = encodings[encoding];
  if (code_point == 0) return -1;
  if (code_point < 256 && table[code_point] == code_point) return static_cast<int>(code_point);
  const char16_t* found = std::find(table, table + 256, code_point);
  return found == table + 256 ? -1 : static_cast<int>(found - table);
}

// All of `digits` as a number; 0 when it isn't one.
uint32_t whole_number(std::string_view digits, int base) {
  // from_chars leaves `value` at 0 when the number overflows, and a stray character stops it
  // before the end, so both give 0.
  uint32_t value = 0;
  const auto result = std::from_chars(digits.begin(), digits.end(), value, base);
  return result.ptr == digits.end() ? value : 0;
}

std::u32string find_glyph(std::span<const glyph_name_t> table, std::string_view name) {
  const auto row = std::lower_bound(table.begin(), table.end(), name,
                                    [](auto& a, std::string_view b) { return a.name < b; });
  if (row == table.end() || row->name != name) return {};
  return {row->code_points, std::find(row->code_points, row->code_points + 4, 0)};
}

// The lists go first, so a listed name that ends in "text" or "big" keeps its own meaning. Each
// cut shortens the name, which ends the recursion.
std::u32string component_to_unicode(std::string_view name) {
  std::u32string text = find_glyph(glyph_names, name);
  if (text.empty()) text = find_glyph(tex_glyph_names, name);
  if (!text.empty()) return text;
  // TeX has large forms of its symbols: "parenleftBigg", "summationdisplay".
  for (const std::string_view size :
       {"big", "Big", "bigg", "Bigg", "text", "display", "wide", "wider", "widest"})
    if (name.size() > size.size() && name.ends_with(size))
      return component_to_unicode(name.substr(0, name.size() - size.size()));

  // "uni00E9" has 7 characters, and 7 % 4 is 3. The units are read as UTF-16, so "uniD83DDE00" is
  // the single U+1F600; one bad or zero group discards the whole name.
  if (name.starts_with("uni") && name.size() % 4 == 3) {
    std::string units;
    for (size_t at = 3; at < name.size(); at += 4) {
      const uint32_t unit = whole_number(name.substr(at, 4), 16);
      if (!unit) return {};
      units += {static_cast<char>(unit >> 8), static_cast<char>(unit)};
    }
    return dovrik_pdf_utf16_decode(units);
  }
  if (name.starts_with('u') && name.size() >= 5 && name.size() <= 7)
    if (const char32_t code_point = whole_number(name.substr(1), 16)) return {code_point};
  return {};
}

std::u32string text_code_points(std::string bytes) {
  // Swapping also turns the mark into FE FF, so the check after it takes over.
  if (bytes.starts_with("\xff\xfe"))  // little-endian: not allowed, but written
    for (size_t at = 0; at + 1 < bytes.size(); at += 2) std::swap(bytes[at], bytes[at + 1]);
  if (bytes.starts_with("\xfe\xff")) return dovrik_pdf_utf16_decode(bytes).substr(1);
  std::u32string text;
  // Plain ASCII goes this way too, since PDFDocEncoding has accents at some bytes below 0x20 that
  // UTF-8 would read as controls.
  if (dovrik_utf8_is_ascii(bytes) || !dovrik_utf8_valid(bytes)) {
    for (const char byte : bytes) text += dovrik_pdf_decode_byte(DOVRIK_PDF_ENC_PDFDOC, byte);
    return text;
  }
  for (size_t at = bytes.starts_with("\xef\xbb\xbf") ? 3 : 0; at < bytes.size();) {
    uint32_t code_point;
    at += dovrik_utf8_decode(&bytes[at], bytes.size() - at, &code_point);
    text += code_point;
  }
  return text;
}

}  // namespace

uint32_t dovrik_pdf_decode_byte(dovrik_pdf_encoding_t encoding, uint8_t byte) {
  // The rows of `encodings` must keep the order of dovrik_pdf_encoding_t.
  return encodings[encoding][byte];
}

int dovrik_pdf_encode_winansi(uint32_t code_point) {
  return find_byte(DOVRIK_PDF_ENC_WINANSI, code_point);
}

std::u32string dovrik_pdf_glyph_to_unicode(std::string_view name) {
  std::u32string text;
  name = name.substr(0, name.find('.'));
  // "f_f_i.alt" is "f_f_i" by now and yields f, f and i. The last component has no "_" after it,
  // hence the minimum.
  while (!name.empty()) {
    const std::string_view component = name.substr(0, name.find('_'));
    text += component_to_unicode(component);
    name.remove_prefix(std::min(name.size(), component.size() + 1));
  }
  return text;
}

uint32_t dovrik_pdf_dingbat_to_unicode(std::string_view name) {
  // 0 stands for an unusable number, so entry 0 of `dingbat_names` must stay 0.
  const uint32_t number = name.starts_with('a') ? whole_number(name.substr(1), 10) : 0;
  return number < std::size(dingbat_names) ? dingbat_names[number] : 0;
}

void dovrik_pdf_utf8_append(uint32_t code_point, std::string* out) {
  const bool control = code_point < 0x20 || (code_point >= 0x7f && code_point < 0xa0);
  if (control && code_point != '\t' && code_point != '\n') return;
  if (code_point == 0xfffe || code_point == 0xffff) code_point = 0xfffd;
  char bytes[4];
  out->append(bytes, dovrik_utf8_encode(code_point, bytes));
}

std::u32string dovrik_pdf_utf16_decode(std::string_view bytes) {
  std::u32string text;
  for (size_t at = 0; at + 1 < bytes.size(); at += 2) {
    const char32_t unit = uint8_t(bytes[at]) << 8 | uint8_t(bytes[at + 1]);
    // D83D then DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600. A half without its partner stays in
    // the text as it is.
    if (unit >> 10 == 0xdc00 >> 10 && !text.empty() && text.back() >> 10 == 0xd800 >> 10)
      text.back() = 0x10000 + ((text.back() - 0xd800) << 10) + (unit - 0xdc00);
    else
      text += unit;
  }
  return text;
}

std::string dovrik_pdf_bytes_to_text(std::string bytes) {
  const std::u32string code_points = text_code_points(std::move(bytes));
  std::string text;
  for (size_t i = 0; i < code_points.size(); i++) {
    // After the last character the index equals the size, where a string reads as 0. The "\r" of
    // "\r\n" is dropped by dovrik_pdf_utf8_append, which leaves one line end.
    const bool lone_return = code_points[i] == '\r' && code_points[i + 1] != '\n';
    dovrik_pdf_utf8_append(lone_return ? '\n' : code_points[i], &text);
  }
  return text;
}

const dovrik_pdf_standard_font_t* dovrik_pdf_standard_font(std::string_view name) {
  using font_t = dovrik_pdf_standard_font_t;
  static constexpr font_t latin[] = {{font_t::latin, 0}, {font_t::latin, 1}, {font_t::latin, 2},
                                     {font_t::latin, 3}, {font_t::latin, 4}, {font_t::latin, 5}};
  static constexpr font_t fixed = {font_t::fixed, 0}, symbol = {font_t::symbol, 0},
                          dingbats = {font_t::dingbats, 0};
  const bool bold = name.find("Bold") != name.npos, italic = name.find("Italic") != name.npos;
  // "TimesNewRomanPSMT" loses "MT" and then "PS", so the order of the suffixes matters. For
  // "Times-BoldItalic" the column is 2 + 1 + 2 = 5.
  std::string_view family = name.substr(0, name.find_first_of("-,"));
  for (const std::string_view suffix : {"MT", "PS"})
    if (family.ends_with(suffix)) family.remove_suffix(suffix.size());
  if (family == "Helvetica" || family == "Arial") return &latin[bold];
  if (family == "Times" || family == "TimesNewRoman") return &latin[2 + bold + 2 * italic];
  if (family == "Courier" || family == "CourierNew") return &fixed;
  if (family == "Symbol") return &symbol;
  return family == "ZapfDingbats" ? &dingbats : nullptr;
}

// `font` must not be NULL, which dovrik_pdf_standard_font returns for other fonts.
int dovrik_pdf_standard_width(const dovrik_pdf_standard_font_t* font, uint32_t code_point) {
  if (font->kind == font->symbol || font->kind == font->dingbats) {
    const bool symbol = font->kind == font->symbol;
    const int byte =
        find_byte(symbol ? DOVRIK_PDF_ENC_SYMBOL : DOVRIK_PDF_ENC_ZAPFDINGBATS, code_point);
    return byte < 0 ? 0 : (symbol ? symbol_widths : dingbat_widths)[byte];
  }
  // The table begins with all of printable ASCII.
  const auto* row =
      code_point >= ' ' && code_point <= '~'
          ? &latin_widths[code_point - ' ']
          : std::lower_bound(std::begin(latin_widths), std::end(latin_widths), code_point,
                             [](const latin_width_t& a, uint32_t b) { return a.code_point < b; });
  // The search stops at the next larger code point when this one is absent. A fixed font, too, has
  // a width only for listed characters.
  if (row == std::end(latin_widths) || row->code_point != code_point) return 0;
  return font->kind == font->fixed ? 600 : row->widths[font->column];
}

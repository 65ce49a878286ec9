/*
 * Reads CMaps and answers lookups in them. Parsing goes through the values of the text and hands
 * each known block to a helper, which stores code spaces, texts and glyph numbers as ranges. To
 * use the map, a string is first cut by code_length(), the piece is made a number by
 * dovrik_pdf_code(), and that number is looked up as text or as a glyph.
 */
#include "pdf/text/pdf_cmap.h"

#include "pdf/file/pdf_lexer.h"
#include "pdf/pdf_encoding.h"
#include "pdf/pdf_error.h"

namespace {

// The first two make parsing fail once exceeded; code spaces beyond their limit are just ignored.
constexpr size_t entry_limit = 1 << 19, pool_limit = 1 << 22, code_space_limit = 32;
constexpr size_t target_limit = 512;  // bytes, as in the standard

std::string bytes_of(const dovrik_pdf_value_t& value) {
  std::string bytes;
  dovrik_pdf_parse_string(value, &bytes);
  return bytes;
}

bool parse_code(const dovrik_pdf_value_t& value, uint32_t* code) {
  const std::string bytes = bytes_of(value);
  *code = dovrik_pdf_code(bytes);
  return !bytes.empty() && bytes.size() <= 4;
}

}  // namespace

// A block "begin..." to "end..." holds entries of two or three values each.
struct dovrik_pdf_cmap_parser_t {
  using value_t = dovrik_pdf_value_t;

  dovrik_pdf_cmap_t& map;

  bool full() const { return map.size() > entry_limit || map.pool_.size() > pool_limit; }

  void add_text(uint32_t first, uint32_t last, const value_t& target) {
    std::string bytes = bytes_of(target).substr(0, target_limit);
    // A single byte is widened to one UTF-16 unit: <41> becomes 00 41, "A".
    if (bytes.size() == 1) bytes.insert(0, 1, '\0');
    const std::u32string text = target.is_name()
                                    ? dovrik_pdf_glyph_to_unicode(dovrik_pdf_name(target))
                                    : dovrik_pdf_utf16_decode(bytes);
    // An unknown glyph name adds no entry, but an empty string does: its codes then have a text,
    // which is empty.
    if (text.empty() && !target.is_string()) return;
    // The start is the pool's size before the text is appended, so this comes first.
    map.texts_.set(first, last, {map.pool_.size(), std::min(text.size(), target_limit)});
    map.pool_ += text;
  }

  void add(uint32_t first, uint32_t last, const value_t& target) {
    if (target.is_number()) return map.cids_.set(first, last, dovrik_pdf_integer(target));
    if (!target.is_array()) return add_text(first, last, target);
    value_t element;
    dovrik_pdf_items_t items(target);
    // A 64-bit counter, since a 32-bit one would wrap and never pass a `last` of UINT32_MAX.
    for (uint64_t code = first; code <= last && !full() && items.next(&element); code++)
      add_text(code, code, element);
  }

  void add_code_space(const value_t& low, const value_t& high) {
    const dovrik_pdf_cmap_t::code_space_t space = {bytes_of(low), bytes_of(high)};
    if (!space.low.empty() && space.low.size() <= 4 && space.low.size() == space.high.size() &&
        map.code_spaces_.size() < code_space_limit)
      map.code_spaces_.push_back(space);
  }

  void read_block(std::string_view kind, std::string_view* rest) {
    const bool is_space = kind == "codespacerange";
    const size_t arity = !is_space && kind.ends_with("range") ? 3 : 2;
    value_t entry[3];
    for (size_t have = 0; !full() && dovrik_pdf_parse_value(rest, &entry[have], false);) {
      if (entry[have].text.starts_with("end")) return;
      // An entry must begin with a string; anything else is dropped and the next value tried in
      // its place.
      if (!entry[0].is_string() || ++have < arity) continue;
      have = 0;
      uint32_t first, last;
      if (is_space)
        add_code_space(entry[0], entry[1]);
      else if (parse_code(entry[0], &first) && parse_code(entry[arity - 2], &last))
        add(first, last, entry[arity - 1]);
    }
  }
};

uint32_t dovrik_pdf_code(std::string_view bytes) {
  uint32_t code = 0;
  for (const char byte : bytes) code = code << 8 | static_cast<uint8_t>(byte);
  return code;
}

int dovrik_pdf_cmap_t::parse(std::string_view text) {
  dovrik_pdf_cmap_parser_t parser = {*this};
  for (dovrik_pdf_value_t value, before; dovrik_pdf_parse_value(&text, &value, false);
       before = value) {
    // Looks one value back: at the 1 of "/WMode 1", `before` is the name.
    if (before.is_name("WMode")) vertical_ = dovrik_pdf_integer(value) == 1;
    if (!value.text.starts_with("begin")) continue;
    for (const std::string_view kind :
         {"codespacerange", "bfchar", "bfrange", "cidchar", "cidrange"})
      if (value.text.substr(5) == kind) parser.read_block(kind, &text);
    if (parser.full())
      return dovrik_pdf_fail(DOVRIK_ERR_PDF_UNSUPPORTED, "a font's map has too many entries");
  }
  return 0;
}

// Each byte is held against its own bounds, not the code as a number: in a space from 8140 to
// 9FFC, the bytes 81 30 don't fit, as 30 is below 40. The first space that fits wins.
size_t dovrik_pdf_cmap_t::code_length(std::string_view bytes, size_t fallback) const {
  for (const code_space_t& space : code_spaces_) {
    size_t fit = 0;
    while (fit < space.low.size() && fit < bytes.size() &&
           uint8_t(bytes[fit]) >= uint8_t(space.low[fit]) &&
           uint8_t(bytes[fit]) <= uint8_t(space.high[fit]))
      fit++;
    if (fit == space.low.size()) return fit;
  }
  return fallback;
}

bool dovrik_pdf_cmap_t::to_unicode(uint32_t code, std::u32string* out) const {
  const auto* range = texts_.find(code);
  if (!range) return false;
  *out = pool_.substr(range->value.start, range->value.length);
  // Only the last character counts up. The distance is from `origin`, not from where the range now
  // starts: if 10 to 20 begin at "a" and a later entry replaces 12, code 13 still gives "d".
  if (!out->empty()) out->back() += code - range->origin;
  return true;
}

uint32_t dovrik_pdf_cmap_t::to_cid(uint32_t code) const {
  const auto* range = cids_.find(code);
  return range ? range->value + (code - range->origin) : code;
}

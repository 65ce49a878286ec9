/*
 * Reads a font dictionary and tells the text, width and kind of each code in a string. load() runs
 * first and gathers maps, widths, encoding and style, through load_composite() for Type0 fonts and
 * load_simple() for the others. take() then cuts one code off the string and answers from a cache
 * that work_out() fills. Text comes from ToUnicode where that helps, else from the encoding or the
 * character collection. The embedded font program is opened only when a code needs it, so decoding
 * can still change the state of the font.
 */
#include "pdf/text/pdf_text_font.h"

#include <algorithm>
#include <cmath>

#include "pdf/file/pdf_doc_state.h"
#include "pdf/file/pdf_stream.h"
#include "pdf/text/pdf_accent.h"
#include "pdf/text/pdf_font_file.h"
#include "pdf/text/pdf_spans.h"

namespace {

using value_t = dovrik_pdf_value_t;

constexpr size_t name_limit = 127, known_code_limit = 65536, width_limit = 1 << 17;
constexpr size_t entry_cost = 64;  // bytes of memory for an entry of a map

// Leaves `out` alone when the name is unknown, so load_simple() keeps the encoding it chose for
// Symbol or ZapfDingbats.
bool named_encoding(const value_t& name, dovrik_pdf_encoding_t* out) {
  static constexpr std::pair<std::string_view, dovrik_pdf_encoding_t> known[] = {
      {"WinAnsiEncoding", DOVRIK_PDF_ENC_WINANSI},
      {"MacRomanEncoding", DOVRIK_PDF_ENC_MACROMAN},
      {"StandardEncoding", DOVRIK_PDF_ENC_STANDARD}};
  for (const auto& [word, encoding] : known)
    if (name.is_name(word)) return *out = encoding, true;
  return false;
}

bool is_space(char32_t c) {
  return c == ' ' || (c >= '\t' && c <= '\r') || c == 0xa0 || (c >= 0x2000 && c <= 0x200a) ||
         c == 0x2028 || c == 0x2029;
}

#include "pdf/text/pdf_radicals.inc"

// Browsers give the letters of Chinese and Japanese pages as the radicals that look like them, and
// nobody who searches types those.
char32_t as_letter(char32_t c) {
  constexpr char32_t first = 0x2e80, count = std::size(radicals_as_letters) - 1;
  // The subtraction wraps around for characters below `first`, so one comparison rules out both
  // sides of the table. A space in the table means that the character stays as it is.
  const char32_t letter = c - first < count ? radicals_as_letters[c - first] : ' ';
  return letter == ' ' ? c : letter;
}

// True for "Delta", false for "g65" and ".notdef": with a digit or a dot in it, a name is no
// evidence against the letter of the code.
bool is_word(std::string_view glyph_name) {
  return !glyph_name.empty() && glyph_name.find_first_of(".0123456789") == glyph_name.npos;
}

}  // namespace

// The order matters: the name and `composite_` decide how the rest is read, and read_style() needs
// the descriptor that load_composite() or load_simple() finds.
int dovrik_pdf_font_t::load(dovrik_pdf_doc_t* doc, const value_t& dict) {
  if (dict.error) return dict.error;
  if (!dict.is_dict()) return dovrik_pdf_fail(DOVRIK_ERR_PDF_OBJECT, "a font is no dictionary");
  doc_ = doc;
  name_ = dovrik_pdf_bytes_to_text(
      dovrik_pdf_dict_get_name(doc, dict, "BaseFont").substr(0, name_limit));
  // The name of a subset starts with six letters and a plus: "ABCDEF+Courier" becomes "Courier",
  // so that the lookup of standard fonts can match it.
  if (name_.size() > 7 && name_[6] == '+') name_.erase(0, 7);
  composite_ = dovrik_pdf_dict_get(doc, dict, "Subtype").is_name("Type0");
  const auto map = dovrik_pdf_dict_get(doc, dict, "ToUnicode");
  // Here ToUnicode is a name instead of a stream, and the codes themselves are read as UTF-16.
  codes_are_utf16_ = composite_ && map.is_name("Identity-H");
  int rc = map.is_dict() || map.error ? load_map(map, &to_unicode_) : 0;
  if (rc || (rc = composite_ ? load_composite(dict) : load_simple(dict))) return rc;
  read_style();
  return dovrik_pdf_spend(doc, dict.text.size() + descriptor_.text.size() + sizeof *this);
}

int dovrik_pdf_font_t::load_map(const value_t& stream, dovrik_pdf_cmap_t* map) {
  std::string text;
  int rc = dovrik_pdf_get_stream(doc_, stream, &text);
  if (rc || (rc = map->parse(text))) return rc;
  // Charges the larger of the text and the entries, as a short stream may still fill a big map.
  return dovrik_pdf_spend(doc_, std::max(text.size(), map->size() * entry_cost));
}

int dovrik_pdf_font_t::load_composite(const value_t& dict) {
  const auto encoding = dovrik_pdf_dict_get(doc_, dict, "Encoding");
  if (encoding.is_dict() || encoding.error)
    if (const int rc = load_map(encoding, &to_cid_)) return rc;
  const std::string name = dovrik_pdf_name(encoding);
  // An encoding is a name such as "Identity-V" or a stream with a map of its own; either may ask
  // for vertical writing.
  vertical_ = name.ends_with("-V") || to_cid_.vertical();
  const bool unicode = name.find("UCS2") != name.npos || name.find("UTF16") != name.npos;
  two_bytes_ = name.starts_with("Identity");
  // The codes of encodings like "UniJIS-UTF16-H" are text already. What load() found in ToUnicode
  // must stay, hence `|=`.
  codes_are_utf16_ |= unicode;

  const auto descendants = dovrik_pdf_dict_get(doc_, dict, "DescendantFonts");
  const auto glyphs =
      descendants.is_dict() ? descendants : dovrik_pdf_array_get(doc_, descendants, 0);
  if (glyphs.error) return glyphs.error;
  // Other encodings have their way to the glyphs outside the file.
  if (two_bytes_ || encoding.is_dict())
    collection_ = dovrik_pdf_collection(dovrik_pdf_string(
        doc_,
        dovrik_pdf_dict_get(doc_, dovrik_pdf_dict_get(doc_, glyphs, "CIDSystemInfo"), "Ordering")));
  descriptor_ = dovrik_pdf_dict_get(doc_, glyphs, "FontDescriptor");
  if (vertical_) {
    const auto step = dovrik_pdf_array_get(doc_, dovrik_pdf_dict_get(doc_, glyphs, "DW2"), 1);
    // The second number of DW2 is the step down the page, negative by convention; turned round,
    // the default of -1000 gives a width of 1. The widths in W are for horizontal writing, so they
    // are not read here.
    default_width_ = -dovrik_pdf_number(step, -1000) / 1000;
    return 0;
  }
  default_width_ = dovrik_pdf_number(dovrik_pdf_dict_get(doc_, glyphs, "DW"), 1000) / 1000;
  if (!unicode) return load_cid_widths(dovrik_pdf_dict_get(doc_, glyphs, "W"));
  // The way from these codes to CIDs is not in the file; in such fonts ASCII is half as wide.
  widths_.set(0, 0x7f, 0.5);
  return 0;
}

// "first [width ...]" or "first last width", again and again.
int dovrik_pdf_font_t::load_cid_widths(const value_t& array) {
  // Widths in the file are in thousandths of the font size; here 1 is the full size.
  const auto width_of = [&](const value_t& value) {
    return dovrik_pdf_number(dovrik_pdf_resolve(doc_, value)) / 1000;
  };
  size_t count = 0;
  value_t first, second, width;
  // "10 [500 600] 20 25 700" gives 0.5 to CID 10, 0.6 to 11 and 0.7 to 20 through 25. Both loops
  // share `count`, so nested lists can't get round the limit.
  for (dovrik_pdf_items_t items(array);
       count++ < width_limit && items.next(&first) && items.next(&second);) {
    auto cid = static_cast<uint32_t>(dovrik_pdf_integer(dovrik_pdf_resolve(doc_, first)));
    second = dovrik_pdf_resolve(doc_, second);
    if (!second.is_array() && items.next(&width))
      widths_.set(cid, static_cast<uint32_t>(dovrik_pdf_integer(second)), width_of(width));
    for (dovrik_pdf_items_t list(second); count++ < width_limit && list.next(&width); cid++)
      widths_.set(cid, cid, width_of(width));
  }
  return dovrik_pdf_spend(doc_, array.text.size() + widths_.size() * entry_cost);
}

int dovrik_pdf_font_t::load_simple(const value_t& dict) {
  descriptor_ = dovrik_pdf_dict_get(doc_, dict, "FontDescriptor");
  if (const auto* standard = dovrik_pdf_standard_font(name_)) metrics_ = standard;
  if (name_ == "Symbol") encoding_ = DOVRIK_PDF_ENC_SYMBOL;
  if (name_ == "ZapfDingbats") encoding_ = DOVRIK_PDF_ENC_ZAPFDINGBATS;
  const auto encoding = dovrik_pdf_dict_get(doc_, dict, "Encoding");
  if (encoding.error) return encoding.error;
  const auto base =
      encoding.is_dict() ? dovrik_pdf_dict_get(doc_, encoding, "BaseEncoding") : encoding;
  // True also when there is no encoding at all. The font program isn't read yet: encoded_text()
  // asks for it once Differences has no answer.
  ask_font_file_ = !named_encoding(base, &encoding_);
  names_winansi_ = !ask_font_file_ && encoding_ == DOVRIK_PDF_ENC_WINANSI;
  const auto kind = dovrik_pdf_dict_get(doc_, dict, "Subtype");
  is_type1_ = kind.is_name("Type1");
  is_drawn_ = kind.is_name("Type3");

  const auto differences = dovrik_pdf_dict_get(doc_, encoding, "Differences");
  int64_t code = -1;
  value_t element;
  // A number sets the code, and each name after it takes the next one: "65 /A /B 97 /a" names 65,
  // 66 and 97. A name that is too long is skipped but still uses up its code.
  for (dovrik_pdf_items_t items(differences); items.next(&element);) {
    element = dovrik_pdf_resolve(doc_, element);
    if (element.is_number()) code = dovrik_pdf_integer(element);
    if (!element.is_name() && !element.is_string()) continue;
    if (code >= 0 && code < 256 && element.text.size() <= name_limit)
      differences_[code] =
          element.is_name() ? dovrik_pdf_name(element) : dovrik_pdf_string(doc_, element);
    code++;
  }
  // Needs `descriptor_` and `is_drawn_`, so it comes after both are set.
  load_simple_widths(dict);
  return dovrik_pdf_spend(doc_, differences.text.size());
}

void dovrik_pdf_font_t::load_simple_widths(const value_t& dict) {
  double matrix[1] = {0.001};
  // Only a Type 3 font has a scale of its own, the first number of FontMatrix; for the others a
  // width unit is a thousandth.
  const bool drawn = is_drawn_ && dovrik_pdf_array_numbers(
                                      doc_, dovrik_pdf_dict_get(doc_, dict, "FontMatrix"), matrix);
  int64_t code = std::max<int64_t>(0, dovrik_pdf_dict_get_int(doc_, dict, "FirstChar"));
  double sum = 0;
  int count = 0;
  value_t element;
  for (dovrik_pdf_items_t items(dovrik_pdf_dict_get(doc_, dict, "Widths"));
       code < 256 && items.next(&element); code++) {
    const double width = dovrik_pdf_number(dovrik_pdf_resolve(doc_, element)) * matrix[0];
    widths_.set(code, code, width);
    sum += std::abs(width);
    count += width != 0;
  }
  // Without a Widths array the default stays unset, and work_out() turns to the metrics of the
  // standard fonts.
  if (widths_.size())
    default_width_ =
        dovrik_pdf_number(dovrik_pdf_dict_get(doc_, descriptor_, "MissingWidth")) * matrix[0];
  // A Type 3 font may draw at any scale, but a letter is about half an em wide.
  const double em = count ? 2 * sum / count : 1;
  // Widths that average 8 after scaling give an em of 16, which is kept; an average of 0.5 gives
  // 1, which needs no correction.
  if (drawn && (em < 0.4 || em > 2.5)) em_ = em;
}

// Asks the font itself, where the file names no encoding for it.
void dovrik_pdf_font_t::load_own_encoding() {
  // Cleared before anything can fail, so the font program is tried only once. A failure isn't
  // reported: the encoding known so far stays in use.
  ask_font_file_ = false;
  auto file = dovrik_pdf_dict_get(doc_, descriptor_, "FontFile");
  if (!file.is_dict()) file = dovrik_pdf_dict_get(doc_, descriptor_, "FontFile3");
  // A Type 1 font that is not embedded and has no named encoding is read by StandardEncoding
  // first; decode() falls back to WinAnsi for codes that it lacks.
  implies_standard_ = is_type1_ && !file.is_dict() && encoding_ == DOVRIK_PDF_ENC_WINANSI;
  std::string program;
  if (!file.is_dict() || dovrik_pdf_get_stream(doc_, file, &program) ||
      dovrik_pdf_spend(doc_, program.size()))
    return;
  dovrik_pdf_font_encoding_t own = dovrik_pdf_read_font_encoding(program);
  own_names_ = std::move(own.names);
  if (own.is_standard) encoding_ = DOVRIK_PDF_ENC_STANDARD;
}

void dovrik_pdf_font_t::read_style() {
  enum { fixed_pitch = 1, italic = 1 << 6, force_bold = 1 << 18 };
  const int64_t bits = dovrik_pdf_dict_get_int(doc_, descriptor_, "Flags", 0);
  const auto named = [&](std::initializer_list<const char*> parts) {
    // Matches parts of names, so "onsola" finds both Consolas and Inconsolata.
    return std::any_of(parts.begin(), parts.end(),
                       [&](const char* part) { return name_.find(part) != name_.npos; });
  };
  if (bits & force_bold || named({"Bold", "Black", "Demi", "-Medi", "CMB", "SFBX"}) ||
      dovrik_pdf_dict_get_int(doc_, descriptor_, "FontWeight") >= 600)
    flags_ |= DOVRIK_PDF_FONT_BOLD;
  if (bits & italic || named({"Ital", "Obli", "CMTI", "CMSL"})) flags_ |= DOVRIK_PDF_FONT_ITALIC;
  if (named({"Mono", "Courier", "MonL", "onsola", "CMTT", "SLTT", "SFTT"}))
    flags_ |= DOVRIK_PDF_FONT_FIXED;
  // Copied before the descriptor's bit for fixed pitch is looked at, so for hidden text only the
  // name can make a font fixed.
  hidden_flags_ = flags_;
  if (bits & fixed_pitch) flags_ |= DOVRIK_PDF_FONT_FIXED;
}

std::u32string dovrik_pdf_font_t::named_text(const glyph_names_t& names, uint8_t code) const {
  const auto name = names.find(code);
  if (name == names.end()) return {};
  // Names of dingbats are tried first in such fonts; one that isn't known there goes on to the
  // common list.
  if (name_.find("Dingbats") != name_.npos)
    if (const char32_t dingbat = dovrik_pdf_dingbat_to_unicode(name->second)) return {dingbat};
  return dovrik_pdf_glyph_to_unicode(name->second);
}

char32_t dovrik_pdf_font_t::decode(uint8_t code) const {
  if (implies_standard_)
    if (const char32_t c = dovrik_pdf_decode_byte(DOVRIK_PDF_ENC_STANDARD, code)) return c;
  const char32_t c = dovrik_pdf_decode_byte(encoding_, code);
  // WinAnsi has a second hyphen, and a bullet wherever it has nothing else.
  if (names_winansi_ && code > ' ') return code == 0xad ? U'-' : c ? c : U'•';
  return c;
}

// Tries the name in Differences, then the name in the font program, then the code by itself. An
// empty result makes work_out() treat the code as unmapped, while "?" counts as text.
std::u32string dovrik_pdf_font_t::encoded_text(uint8_t code) {
  std::u32string text = named_text(differences_, code);
  if (text.empty() && ask_font_file_) load_own_encoding();
  if (text.empty()) text = named_text(own_names_, code);
  if (!text.empty()) return text;
  // A glyph with a name of its own is not the letter of its code, though "g65" may well be. The
  // names of a Type 3 font mean nothing.
  for (const glyph_names_t* names : {&differences_, &own_names_})
    if (const auto name = names->find(code);
        !is_drawn_ && name != names->end() && is_word(name->second))
      return {};
  if (const char32_t c = decode(code)) return {c};
  const bool has_glyph = differences_.contains(code) || own_names_.contains(code);
  if (is_space(code) && !has_glyph) return U" ";
  return code < ' ' ? U"" : U"?";
}

std::u32string dovrik_pdf_font_t::composite_text(std::string_view code_bytes) const {
  if (codes_are_utf16_) return dovrik_pdf_utf16_decode(code_bytes);
  if (!collection_) return {};
  const uint32_t cid = to_cid_.to_cid(dovrik_pdf_code(code_bytes));
  const char32_t character = dovrik_pdf_collection_character(*collection_, cid);
  // The comparison serves as the length: one character, or an empty string where the collection
  // has none for this CID.
  return std::u32string(character != 0, character);
}

dovrik_pdf_char_t dovrik_pdf_font_t::work_out(std::string_view code_bytes) {
  const uint32_t code = dovrik_pdf_code(code_bytes);
  std::u32string text;
  // Some writers map what they don't know to nothing, or to 0.
  bool mapped = to_unicode_.to_unicode(code, &text) && text != std::u32string(1, 0) &&
                (composite_ || !text.empty());
  if (!mapped) {
    text = composite_ ? composite_text(code_bytes) : encoded_text(code);
    mapped = !text.empty();
  }
  dovrik_pdf_char_t result;
  // Composite fonts list widths by CID, simple ones by code, so the code goes through the map
  // first.
  if (const auto* range = widths_.find(composite_ ? to_cid_.to_cid(code) : code)) {
    result.width = range->value;
  } else if (default_width_) {
    result.width = *default_width_;
  } else {
    // Only simple fonts get here, as load_composite() always sets a default. The metrics go by the
    // letter of the encoding, not by ToUnicode; a letter without a width counts as 0.5.
    const std::u32string shown = encoded_text(code);
    const int width = shown.empty() ? 0 : dovrik_pdf_standard_width(metrics_, shown[0]);
    result.width = (width ? width : 500) / 1000.0;
  }
  result.is_space = !text.empty() && std::all_of(text.begin(), text.end(), is_space);
  // White space at the start is dropped and inside becomes a plain space, so a character that is
  // only a space ends up with empty text and `is_space` set.
  for (const char32_t c : text)
    if (!is_space(c) || !result.text.empty())
      dovrik_pdf_utf8_append(is_space(c) ? ' ' : as_letter(c), &result.text);
  while (result.text.ends_with(' ')) result.text.pop_back();
  result.unmapped = !mapped;
  if (!mapped) dovrik_pdf_utf8_append(0xfffd, &result.text);
  result.accent = dovrik_pdf_accent(result.text);
  return result;
}

size_t dovrik_pdf_font_t::code_length(std::string_view bytes) const {
  if (two_bytes_) return 2;
  // A first byte from 0xd8 to 0xdb starts a surrogate pair, which takes four bytes; `bytes` must
  // not be empty.
  if (codes_are_utf16_) return (bytes[0] & 0xfc) == 0xd8 ? 4 : 2;
  const size_t length = to_cid_.code_length(bytes, 0);
  return length ? length : to_unicode_.code_length(bytes, 2);
}

// Takes one code off the front of `bytes`, which must not be empty. For codes of several bytes the
// reference holds only until a later call, since that may clear the cache.
const dovrik_pdf_char_t& dovrik_pdf_font_t::take(std::string_view* bytes) {
  const size_t length = composite_ ? code_length(*bytes) : 1;
  const std::string_view code_bytes = bytes->substr(0, length);
  bytes->remove_prefix(code_bytes.size());
  if (length == 1) {
    auto& known = by_byte_[static_cast<uint8_t>(code_bytes[0])];
    if (!known) known = std::make_unique<dovrik_pdf_char_t>(work_out(code_bytes));
    return *known;
  }
  static const dovrik_pdf_char_t nothing;
  // The string ends within a code. Its rest has been taken off already, so a caller that loops
  // until the string is empty comes to an end.
  if (code_bytes.size() < length) return nothing;
  // Cleared before the new entry goes in, so the one returned below survives; codes that come
  // again are simply worked out anew.
  if (by_long_code_.size() == known_code_limit) by_long_code_.clear();
  const auto [known, is_new] = by_long_code_.try_emplace(dovrik_pdf_code(code_bytes));
  if (is_new) known->second = work_out(code_bytes);
  return known->second;
}

// pdf/text/pdf_text_font.h — a font of a document as far as text needs it: what each code means and
// how far it moves the pen. Shapes are never read.
//
// A code means what the font's ToUnicode map says; failing that, in a simple font, what its
// /Differences name, then what its encoding holds, which the file names or the embedded font brings
// along; in a composite font, what its collection has. Each code is worked out when first shown.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <unordered_map>

#include "pdf/file/pdf_object.h"
#include "pdf/pdf_encoding.h"
#include "pdf/text/pdf_cmap.h"
#include "pdf/text/pdf_collection.h"

struct dovrik_pdf_char_t {
  std::string text;  // UTF-8 on one line; may be empty
  double width = 0;  // for a font size of 1
  bool is_space = false;
  bool unmapped = false;  // its meaning is unknown, and `text` is U+FFFD
  char32_t accent = 0;    // the combining mark, where `text` is an accent alone
};

class dovrik_pdf_font_t {
 public:
  // Without a load it is Helvetica in WinAnsi, which serves where a page names no font.
  dovrik_pdf_font_t() = default;

  // Fails when the font or one of its maps can't be read. The document must outlive the font.
  int load(dovrik_pdf_doc_t* doc, const dovrik_pdf_value_t& dict);

  // Takes the first code off a string that isn't empty. Valid until the next call.
  const dovrik_pdf_char_t& take(std::string_view* bytes);

  const std::string& name() const { return name_; }
  // DOVRIK_PDF_FONT_... The hidden text under a scan often has a font without shapes, which is
  // marked as fixed whatever the text is: there only a name tells that.
  int32_t flags(bool is_hidden) const { return is_hidden ? hidden_flags_ : flags_; }
  bool vertical() const { return vertical_; }
  double em() const { return em_; }  // the size of its letters for a font size of 1

 private:
  using glyph_names_t = std::unordered_map<uint8_t, std::string>;

  int load_map(const dovrik_pdf_value_t& stream, dovrik_pdf_cmap_t* map);
  int load_composite(const dovrik_pdf_value_t& dict);
  int load_cid_widths(const dovrik_pdf_value_t& array);
  int load_simple(const dovrik_pdf_value_t& dict);
  void load_simple_widths(const dovrik_pdf_value_t& dict);
  void load_own_encoding();
  void read_style();
  size_t code_length(std::string_view bytes) const;
  std::u32string named_text(const glyph_names_t& names, uint8_t code) const;
  char32_t decode(uint8_t code) const;
  std::u32string encoded_text(uint8_t code);
  std::u32string composite_text(std::string_view code_bytes) const;
  dovrik_pdf_char_t work_out(std::string_view code_bytes);

  dovrik_pdf_doc_t* doc_ = nullptr;
  dovrik_pdf_value_t descriptor_;
  std::string name_;
  int32_t flags_ = 0, hidden_flags_ = 0;
  double em_ = 1;
  dovrik_pdf_cmap_t to_unicode_;
  dovrik_pdf_ranges_t<double> widths_;  // by code, or by CID
  std::optional<double> default_width_;

  // Simple fonts
  dovrik_pdf_encoding_t encoding_ = DOVRIK_PDF_ENC_WINANSI;
  glyph_names_t differences_, own_names_;
  bool is_type1_ = false, is_drawn_ = false;  // Type 1, Type 3
  bool names_winansi_ = false;
  bool ask_font_file_ = false;     // for its encoding, when a code first needs it
  bool implies_standard_ = false;  // StandardEncoding, before `encoding_`
  const dovrik_pdf_standard_font_t* metrics_ = dovrik_pdf_standard_font("Helvetica");

  // Composite fonts
  bool composite_ = false, vertical_ = false;
  bool two_bytes_ = false, codes_are_utf16_ = false;
  dovrik_pdf_cmap_t to_cid_;
  const dovrik_pdf_collection_t* collection_ = nullptr;

  std::array<std::unique_ptr<dovrik_pdf_char_t>, 256> by_byte_;
  std::unordered_map<uint32_t, dovrik_pdf_char_t> by_long_code_;
};

// pdf/text/pdf_cmap.h — CMaps: how a font's strings are cut into codes, and what the codes mean.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// Values for ranges of codes, kept as ranges. Where two overlap, the later one holds.
template <class T>
class dovrik_pdf_ranges_t {
 public:
  struct range_t {
    uint32_t origin;  // the first code as it was given, whatever was cut off since
    uint32_t last;
    T value;
  };

  void set(uint32_t first, uint32_t last, const T& value) {
    if (last < first) return;
    if (last != UINT32_MAX) cut_before(last + 1);
    cut_before(first);
    ranges_.erase(ranges_.lower_bound(first), ranges_.upper_bound(last));
    ranges_.emplace(first, range_t{first, last, value});
  }
  const range_t* find(uint32_t code) const {
    auto after = ranges_.upper_bound(code);
    return after != ranges_.begin() && (--after)->second.last >= code ? &after->second : nullptr;
  }
  size_t size() const { return ranges_.size(); }

 private:
  void cut_before(uint32_t code) {
    auto range = ranges_.lower_bound(code);
    if (range == ranges_.begin() || (--range)->second.last < code) return;
    ranges_.emplace(code, range->second);
    range->second.last = code - 1;
  }

  std::map<uint32_t, range_t> ranges_;  // by their first code
};

class dovrik_pdf_cmap_t {
 public:
  // Reads the text of a CMap stream and passes over what it doesn't understand. Fails only with
  // DOVRIK_ERR_PDF_UNSUPPORTED, for more entries than any font has.
  int parse(std::string_view text);

  // The length of the code that `bytes` start with; `fallback` when no code space has it.
  size_t code_length(std::string_view bytes, size_t fallback) const;

  // What a ToUnicode map says for a code; false when it says nothing.
  bool to_unicode(uint32_t code, std::u32string* out) const;

  // The glyph that the CMap of an /Encoding gives a code; the code itself when it gives none.
  uint32_t to_cid(uint32_t code) const;

  bool vertical() const { return vertical_; }
  size_t size() const { return texts_.size() + cids_.size(); }

 private:
  friend struct dovrik_pdf_cmap_parser_t;

  struct code_space_t {
    std::string low, high;  // bounds for each byte
  };
  struct text_t {
    size_t start, length;  // in pool_
  };

  std::vector<code_space_t> code_spaces_;
  dovrik_pdf_ranges_t<text_t> texts_;
  dovrik_pdf_ranges_t<uint32_t> cids_;
  std::u32string pool_;
  bool vertical_ = false;
};

// Up to four bytes as the code that they spell.
uint32_t dovrik_pdf_code(std::string_view bytes);

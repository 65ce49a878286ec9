// A Type 1 program begins with clear text, where its encoding is lines of "dup 123 /endash put".
//
// CFF says the same in binary. Lists of strings come first, among them the names of glyphs and a
// dictionary with the places of all else. The charset gives each glyph its name, the encoding gives
// codes to the glyphs in their order.
#include "pdf/text/pdf_font_file.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "pdf/file/pdf_lexer.h"
#include "pdf/pdf_font.h"

namespace {

#include "pdf/text/pdf_cff_names.inc"

using encoding_t = dovrik_pdf_font_encoding_t;

constexpr size_t name_limit = 127;

// A big-endian number of up to four bytes; those beyond the end are 0.
size_t number(std::string_view data, size_t at, size_t size) {
  uint32_t value = 0;
  for (const size_t end = at + size; at < end; at++)
    value = value << 8 | (at < data.size() ? static_cast<uint8_t>(data[at]) : 0);
  return value;
}

std::string_view from(std::string_view data, size_t at) {
  return data.substr(std::min(data.size(), at));
}

// Their count, the size of an offset, the offsets, the strings.
struct cff_list_t {
  std::string_view data;

  size_t count() const { return number(data, 0, 2); }
  size_t begin(size_t i) const {
    const size_t size = std::min<size_t>(number(data, 2, 1), 4);
    return count() ? 2 + size * (count() + 1) + number(data, 3 + size * i, size) : 2;
  }
  std::string_view get(size_t i) const {
    return i < count() ? from(data.substr(0, begin(i + 1)), begin(i)) : "";
  }
  std::string_view after() const { return from(data, begin(count())); }
};

struct cff_t {
  std::string_view file;
  cff_list_t strings;
  size_t charset = 0, encoding = 0, glyphs = 0;  // their places

  explicit cff_t(std::string_view bytes) : file(bytes) {
    const cff_list_t fonts = {cff_list_t{from(file, number(file, 2, 1))}.after()};
    strings = {fonts.after()};
    read_places(fonts.get(0));
  }

  // Numbers stand before their operator. No place is negative or a fraction.
  void read_places(std::string_view dictionary) {
    size_t value = 0;
    for (size_t at = 0; at < dictionary.size();) {
      const size_t byte = number(dictionary, at++, 1);
      if (byte == 28 || byte == 29) {
        const size_t size = byte == 28 ? 2 : 4;
        value = number(dictionary, at, size);
        at += size;
      } else if (byte == 30) {
        while (at < dictionary.size() && (dictionary[at++] & 15) != 15) continue;
      } else if (byte >= 247) {
        value = (byte - 247) * 256 + number(dictionary, at++, 1) + 108;
      } else if (byte >= 32) {
        value = byte - 139;
      } else if (byte == 12) {
        at++;
      } else {
        if (byte == 15) charset = value;
        if (byte == 16) encoding = value;
        if (byte == 17) glyphs = value;
      }
    }
  }

  // The ids of the glyphs' names. Charset 0 is the first 228 shared names; 1 and 2 are expert sets,
  // which are left out.
  std::vector<size_t> name_ids() const {
    const size_t count = cff_list_t{from(file, glyphs)}.count();
    std::vector<size_t> ids = {0};
    while (charset == 0 && ids.size() < std::min<size_t>(count, 229)) ids.push_back(ids.size());
    const size_t format = number(file, charset, 1);
    if (charset <= 2 || format > 2) return ids;
    for (size_t at = charset + 1; ids.size() < count && at < file.size(); at += 2 + format) {
      const size_t first = number(file, at, 2), last = first + number(file, at + 2, format);
      for (size_t id = first; id <= last && ids.size() < count; id++) ids.push_back(id);
    }
    return ids;
  }

  std::string name(size_t id) const {
    constexpr size_t shared = std::size(shared_names);
    return std::string(id < shared ? shared_names[id]
                                   : strings.get(id - shared).substr(0, name_limit));
  }

  void read_encoding(encoding_t* out) const {
    out->is_standard = encoding == 0;
    if (encoding <= 1) return;  // 1 is that of expert sets
    const std::vector<size_t> ids = name_ids();
    const size_t format = number(file, encoding, 1), count = number(file, encoding + 1, 1);
    size_t at = encoding + 2, glyph = 1;
    for (size_t i = 0; i < count; i++) {
      const size_t first = number(file, at++, 1),
                   last = first + (format & 1 ? number(file, at++, 1) : 0);
      for (size_t code = first; code <= last && glyph < ids.size(); code++)
        out->names[code] = name(ids[glyph++]);
    }
    // Further codes for glyphs that have one.
    for (size_t more = format & 0x80 ? number(file, at++, 1) : 0; more > 0; more--, at += 3)
      out->names[number(file, at, 1)] = name(number(file, at + 1, 2));
  }
};

void read_type1(std::string_view program, encoding_t* out) {
  std::string_view rest = program.substr(0, program.find("eexec"));
  rest = from(rest, rest.find("/Encoding"));
  dovrik_pdf_value_t code, name, word;
  for (; dovrik_pdf_parse_value(&rest, &word, false) && !word.is_keyword("def");
       code = name, name = word) {
    out->is_standard |= word.is_keyword("StandardEncoding");
    const int64_t byte = word.is_keyword("put") && name.is_name() ? dovrik_pdf_integer(code) : -1;
    if (byte >= 0 && byte < 256) out->names[byte] = dovrik_pdf_name(name).substr(0, name_limit);
  }
}

}  // namespace

encoding_t dovrik_pdf_read_font_encoding(std::string_view file) {
  encoding_t encoding;
  dovrik_ttf_font_t open_type;
  if (file.starts_with("OTTO") && !dovrik_ttf_parse_directory(file, &open_type))
    file = open_type.table("CFF ");
  if (file.starts_with('\1'))
    cff_t(file).read_encoding(&encoding);
  else
    read_type1(file, &encoding);
  return encoding;
}

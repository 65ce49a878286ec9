/*
 * Finds glyphs, widths and metrics in a TrueType file without copying its tables.
 * dovrik_ttf_parse_directory comes first and makes a view for each table; dovrik_ttf_select_cmap
 * then picks the character maps, which the lookup and the text functions use. Numbers are read
 * through dovrik_ttf_u16 and dovrik_ttf_u32, whose 0 past the end makes short tables give missing
 * glyphs or zero widths.
 */
#include "pdf/pdf_font.h"

#include <algorithm>

#include "base/utf8.h"
#include "pdf/pdf_error.h"

namespace {

using namespace std::literals;

const auto u16 = dovrik_ttf_u16;
const auto u32 = dovrik_ttf_u32;

int32_t i16(std::string_view data, size_t at) {
  return static_cast<int16_t>(u16(data, at));
}

// The first index below `count` that is `reached`, else `count`. Maps are sorted by character.
template <class F>
size_t first_reaching(size_t count, F reached) {
  size_t low = 0;
  while (low < count) {
    const size_t middle = low + (count - low) / 2;
    if (reached(middle))
      count = middle;
    else
      low = middle + 1;
  }
  return low;
}

// Four arrays of `count` numbers follow each other: segment ends, starts, deltas and offsets, with
// two bytes between the first two. The first segment whose end is not below `c` is the only one
// that can hold it.
uint32_t lookup_segments(std::string_view map, uint32_t c) {
  const size_t count = u16(map, 6) / 2;
  if (map.size() < 16 + 8 * count) return 0;
  const size_t i = first_reaching(count, [&](size_t n) { return u16(map, 14 + 2 * n) >= c; });
  // When `i` equals `count` these read outside their arrays, and the next check throws the values
  // away.
  const uint32_t start = u16(map, 16 + 2 * count + 2 * i), delta = u16(map, 16 + 4 * count + 2 * i);
  if (i == count || start > c) return 0;
  const size_t offset_at = 16 + 6 * count + 2 * i, offset = u16(map, offset_at);
  // The sum wraps at 16 bits: 0x41 with delta 0xffc0 is glyph 1.
  if (offset == 0) return (c + delta) & 0xffff;
  // The offset counts from its own place in the map. A 0 found there means no glyph, so the delta
  // must not be added to it.
  const uint32_t glyph = u16(map, offset_at + offset + 2 * (c - start));
  return glyph ? (glyph + delta) & 0xffff : 0;
}

uint32_t lookup_groups(std::string_view map, uint32_t c) {
  if (map.size() < 16) return 0;
  // A count larger than the map can hold is cut to what fits. A group is 12 bytes: first
  // character, last character, first glyph.
  const size_t count = std::min<size_t>(u32(map, 12), (map.size() - 16) / 12);
  const size_t i = first_reaching(count, [&](size_t n) { return u32(map, 20 + 12 * n) >= c; });
  const uint32_t start = u32(map, 16 + 12 * i);
  return i == count || start > c ? 0 : u32(map, 24 + 12 * i) + (c - start);
}

void accept_subtable(std::string_view rest, dovrik_ttf_cmap_t* cmap) {
  const auto keep = [&](std::string_view* slot, size_t length) {
    // The first subtable of a format stays, so the order of calls is the order of preference. One
    // whose stated length runs past the table is passed over.
    if (slot->empty() && length <= rest.size()) *slot = rest.substr(0, length);
  };
  const int format = u16(rest, 0);
  if (format == 4) keep(&cmap->format4, u16(rest, 2));
  if (format == 12) keep(&cmap->format12, u32(rest, 4));
  if (format == 6) keep(&cmap->format6, u16(rest, 2));
  if (format == 0) keep(&cmap->format0, 262);
}

}  // namespace

std::string_view dovrik_ttf_font_t::table(std::string_view tag) const {
  // Searched from the back, so the last of several records with the same tag counts.
  const auto found = std::find_if(records.rbegin(), records.rend(),
                                  [&](const auto& record) { return record.first == tag; });
  return found == records.rend() ? ""sv : found->second;
}

int dovrik_ttf_parse_directory(std::string_view bytes, dovrik_ttf_font_t* out) {
  // Filled apart from `*out`, which keeps its old value on failure.
  dovrik_ttf_font_t font = {bytes.substr(0, 4), {}};
  const size_t count = u16(bytes, 4);
  if ((font.version != "\0\1\0\0"sv && font.version != "true" && font.version != "OTTO") ||
      count < 1 || count > 64 || bytes.size() < 12 + 16 * count)
    return dovrik_pdf_fail(DOVRIK_ERR_FONT_FORMAT, "the font is no TrueType file");
  for (size_t at = 12; at < 12 + 16 * count; at += 16) {
    const size_t offset = u32(bytes, at + 8), length = u32(bytes, at + 12);
    if (offset + length > bytes.size())
      return dovrik_pdf_fail(DOVRIK_ERR_FONT_FORMAT, "the font file ends early");
    font.records.emplace_back(bytes.substr(at, 4), bytes.substr(offset, length));
  }
  *out = std::move(font);
  return 0;
}

int dovrik_ttf_select_cmap(const dovrik_ttf_font_t& font, dovrik_ttf_cmap_t* out) {
  const std::string_view table = font.table("cmap");
  if (table.empty()) return dovrik_pdf_fail(DOVRIK_ERR_FONT_TABLE, "the font has no table cmap");
  const size_t end = 4 + 8 * size_t{u16(table, 2)};
  dovrik_ttf_cmap_t cmap;
  const auto scan = [&](auto wanted) {
    for (size_t at = 4; at < end; at += 8)
      if (const size_t offset = u32(table, at + 4); offset < table.size() && wanted(u32(table, at)))
        accept_subtable(table.substr(offset), &cmap);
  };
  if (u16(table, 0) == 0 && end <= table.size()) {
    // Platform in the upper half, encoding in the lower.
    for (const uint32_t unicode : {0x30001, 0x3, 0x3000a, 0x4, 0x6})
      scan([&](uint32_t id) { return id == unicode; });
    // Other platforms only fill formats that are still empty. Platform 3 with encoding 0 is in
    // neither scan, so a font with just that map is refused.
    scan([](uint32_t id) { return id >> 16 != 0 && id >> 16 != 3; });
  }
  if (cmap.format4.empty() && cmap.format12.empty() && cmap.format6.empty() && cmap.format0.empty())
    return dovrik_pdf_fail(DOVRIK_ERR_FONT_CMAP, "the font has no usable character map");
  *out = cmap;
  return 0;
}

// A format 4 map has the last word for characters up to 0xffff, even when it answers 0; the other
// formats are tried only without it.
uint32_t dovrik_ttf_cmap_lookup(const dovrik_ttf_cmap_t& cmap, uint32_t c) {
  if (c > 0xffff) return lookup_groups(cmap.format12, c);
  if (!cmap.format4.empty()) return lookup_segments(cmap.format4, c);
  if (const uint32_t glyph = lookup_groups(cmap.format12, c)) return glyph;
  // A character below the first one wraps to a huge index and fails the test. Without format 6 the
  // count reads as 0, and the test fails too.
  if (const size_t index = c - u16(cmap.format6, 6); index < u16(cmap.format6, 8))
    return u16(cmap.format6, 10 + 2 * index);
  return c < 256 && !cmap.format0.empty() ? static_cast<uint8_t>(cmap.format0[6 + c]) : 0;
}

std::vector<uint32_t> dovrik_pdf_font_text_to_glyphs(const dovrik_ttf_cmap_t& cmap,
                                                     std::string_view text) {
  std::vector<uint32_t> glyphs;
  for (uint32_t c; !text.empty();) {
    const size_t length = dovrik_utf8_decode(text.data(), text.size(), &c);
    // A length of 1 with a value from 0x80 up is a broken byte; it is looked up as U+FFFD and
    // still adds one glyph.
    glyphs.push_back(dovrik_ttf_cmap_lookup(cmap, length == 1 && c >= 0x80 ? 0xfffd : c));
    text.remove_prefix(length);
  }
  return glyphs;
}

std::vector<uint32_t> dovrik_pdf_font_glyph_ids(const dovrik_ttf_cmap_t& cmap,
                                                std::string_view text) {
  std::vector<uint32_t> glyphs = dovrik_pdf_font_text_to_glyphs(cmap, text);
  std::erase(glyphs, 0);
  std::sort(glyphs.begin(), glyphs.end());
  glyphs.erase(std::unique(glyphs.begin(), glyphs.end()), glyphs.end());
  return glyphs;
}

dovrik_ttf_advance_t dovrik_ttf_advance(const dovrik_ttf_font_t& font, uint32_t glyph) {
  const std::string_view hmtx = font.table("hmtx");
  const size_t full = u16(font.table("hhea"), 34), id = glyph;
  if (full == 0) return {};
  if (id < full) return {u16(hmtx, 4 * id), u16(hmtx, 4 * id + 2)};
  // The glyphs after the last full entry share its width.
  return {u16(hmtx, 4 * (full - 1)), u16(hmtx, 4 * full + 2 * (id - full))};
}

int dovrik_pdf_font_metrics(const dovrik_ttf_font_t& font, dovrik_ttf_metrics_t* out) {
  const std::string_view head = font.table("head"), hhea = font.table("hhea");
  if (head.size() < 54 || hhea.size() < 36 || u16(head, 18) == 0)
    return dovrik_pdf_fail(DOVRIK_ERR_FONT_TABLE, "the font's table head or hhea is unusable");
  *out = {.units_per_em = u16(head, 18),
          .ascent = i16(hhea, 4),
          .descent = i16(hhea, 6),
          .cap_height = i16(hhea, 4) * 7 / 10,
          .stem_v = 80,
          .box = {i16(head, 36), i16(head, 38), i16(head, 40), i16(head, 42)}};
  const std::string_view os2 = font.table("OS/2");
  // Without a long enough OS/2 the cap height stays an estimate, seven tenths of the ascent in
  // hhea: 800 gives 560.
  if (os2.size() < 96) return 0;
  if (i16(os2, 88)) out->cap_height = i16(os2, 88);
  // One read covers ascent and descent, so the pair is replaced unless both are 0.
  if (u32(os2, 68)) {
    out->ascent = i16(os2, 68);
    out->descent = i16(os2, 70);
  }
  return 0;
}

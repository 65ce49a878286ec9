/*
 * Builds a new TrueType file from chosen glyphs of a font. The subset function checks the tables,
 * marks the wanted glyphs and their components, numbers the marked ones without gaps and builds
 * the new tables as strings in a sorted map. The map of new ids ties the steps together: composite
 * glyphs and the character map are rewritten by it, and the result carries it. assemble comes
 * last, since offsets and checksums need the final bytes.
 */
#include "pdf/write/pdf_subset.h"

#include <bit>
#include <cerrno>
#include <map>

#include "base/io_interrupt.h"
#include "pdf/pdf_error.h"

namespace {

const auto u16 = dovrik_ttf_u16;
const auto u32 = dovrik_ttf_u32;

using tables_t = std::map<std::string_view, std::string>;  // a font's directory is sorted by tag

// Big-endian. Bits above the low 16 fall away, which put32 and the deltas in make_cmap rely on.
void put16(std::string* out, std::initializer_list<size_t> values) {
  for (const size_t value : values) out->append({char(value >> 8), char(value)});
}

void put32(std::string* out, std::initializer_list<size_t> values) {
  for (const size_t value : values) put16(out, {value >> 16, value});
}

// The three numbers that prepare a binary search over `count` entries of `size` bytes.
void put_search_hints(std::string* out, size_t count, size_t size) {
  // `count` must not be 0. For 13 tables of 16 bytes the power is 8, which gives 128, 3 and 80.
  const size_t power = std::bit_floor(count);
  put16(out, {power * size, size_t(std::countr_zero(power)), (count - power) * size});
}

void pad(std::string* data) {
  // The unsigned negation wraps, so the remainder is what is missing to a multiple of four: 3 for
  // a size of 5, 0 for 8.
  data->append(-data->size() % 4, 0);
}

// Adds big-endian words modulo 2^32; the length must be a multiple of four, hence pad.
uint32_t checksum(std::string_view padded) {
  uint32_t sum = 0;
  for (size_t at = 0; at < padded.size(); at += 4) sum += u32(padded, at);
  return sum;
}

struct outlines_t {
  std::string_view glyf, loca;
  bool long_offsets;

  // A glyph ends where the next one begins, so the index has one entry more than there are glyphs.
  // Short entries hold half the offset: 50 means byte 100. A pair that is reversed or reaches
  // beyond the table gives an empty glyph.
  std::string_view of(size_t glyph) const {
    const auto offset = [&](size_t i) -> size_t {
      return long_offsets ? u32(loca, 4 * i) : 2 * u16(loca, 2 * i);
    };
    const size_t begin = offset(glyph), end = offset(glyph + 1);
    return begin < end && end <= glyf.size() ? glyf.substr(begin, end - begin) : "";
  }
};

// Tells where in a composite glyph the id of each component stands.
template <class F>
void for_each_component(std::string_view glyph, F visit) {
  enum { word_arguments = 1, scale = 8, more = 0x20, two_scales = 0x40, matrix = 0x80 };
  // A contour count of 0 or more marks a simple glyph, which has no components.
  if (static_cast<int16_t>(u16(glyph, 0)) >= 0) return;
  // Components start after the 10-byte header. `flags` starts as `more` to enter the loop, and the
  // size is tested before the flags and the id are read.
  for (size_t at = 10, flags = more; flags & more && at + 4 <= glyph.size();) {
    flags = u16(glyph, at);
    visit(at + 2);
    // Flags, id and two arguments take 6 bytes, or 8 with word arguments; a scale may follow. With
    // flags 0x21 at 10, the id stands at 12 and the next component at 18.
    at += flags & word_arguments ? 8 : 6;
    at += flags & scale ? 2 : flags & two_scales ? 4 : flags & matrix ? 8 : 0;
  }
}

// Glyphs that overlap in the file could make a subset far larger than its font.
int close_over_components(const outlines_t& outlines, std::span<const uint32_t> glyphs,
                          std::vector<bool>* kept) {
  std::vector<size_t> pending;
  const auto keep = [&](size_t glyph) {
    // Marking before queuing puts a glyph in the list at most once, so components that refer to
    // each other in a circle still come to an end.
    if (glyph >= kept->size() || (*kept)[glyph]) return;
    (*kept)[glyph] = true;
    pending.push_back(glyph);
  };
  // Glyph 0 stands for missing characters. As the lowest id it stays 0, so a 0 in the new ids can
  // mean "left out" for the others.
  keep(0);
  for (const uint32_t glyph : glyphs) keep(glyph);
  for (size_t total = 0; !pending.empty();) {
    const std::string_view glyph = outlines.of(pending.back());
    pending.pop_back();
    // Glyphs that share no bytes add up to no more than the table, so twice its size leaves ample
    // slack.
    if ((total += glyph.size()) > 2 * outlines.glyf.size())
      return dovrik_pdf_fail(DOVRIK_ERR_FONT_TABLE, "the glyphs of the font overlap");
    for_each_component(glyph, [&](size_t at) { keep(u16(glyph, at)); });
  }
  return 0;
}

struct run_t {
  size_t first, last, glyph;  // characters whose glyphs follow one another
};

// Walks the characters upwards, so the runs come out sorted and apart, as both map formats need.
// Characters 65 to 67 with new ids 5, 6, 7 make one run {65, 67, 5}. A font without a usable
// character map gives no runs.
std::vector<run_t> mapped_runs(const dovrik_ttf_font_t& font, std::span<const uint16_t> new_ids) {
  std::vector<run_t> runs;
  dovrik_ttf_cmap_t cmap;
  if (dovrik_ttf_select_cmap(font, &cmap)) return runs;
  // 0xffff is left out because make_cmap needs it for its closing segment.
  for (uint32_t c = 0; c < (cmap.format12.empty() ? 0xffff : 0x110000); c++) {
    const uint32_t old = dovrik_ttf_cmap_lookup(cmap, c);
    if (old >= new_ids.size() || !new_ids[old] || c == 0xffff) continue;
    if (run_t* run = runs.empty() ? nullptr : &runs.back();
        run && run->last + 1 == c && run->glyph + c - run->first == new_ids[old])
      run->last = c;
    else
      runs.push_back({c, c, new_ids[old]});
  }
  return runs;
}

std::string make_cmap(std::vector<run_t> runs) {
  // The short format has a 16-bit length and 16-bit characters. With its closing segment it takes
  // 24 + 8 bytes per run, so 8188 runs still fit (65528) and 8189 do not.
  const bool wide = !runs.empty() && (runs.back().last > 0xffff || 24 + 8 * runs.size() > 0xffff);
  std::string map;
  // The last two values form one 32-bit offset: the map follows these 12 bytes.
  put16(&map, {0, 1, 3, wide ? 10u : 1u, 0, 12});
  if (wide) {
    put32(&map, {12 << 16, 16 + 12 * runs.size(), 0, runs.size()});
    for (const run_t& run : runs) put32(&map, {run.first, run.last, run.glyph});
    return map;
  }
  // The short format must end with a segment for 0xffff. Its delta is 0 - 0xffff, which is 1 in 16
  // bits, and 0xffff + 1 wraps to glyph 0.
  runs.push_back({0xffff, 0xffff, 0});
  put16(&map, {4, 16 + 8 * runs.size(), 0, 2 * runs.size()});
  put_search_hints(&map, runs.size(), 2);
  for (const run_t& run : runs) put16(&map, {run.last});
  put16(&map, {0});
  for (const run_t& run : runs) put16(&map, {run.first});
  // Readers add the delta modulo 65536: for character 65 and glyph 5 it is 65476, and 65 + 65476
  // wraps to 5.
  for (const run_t& run : runs) put16(&map, {run.glyph - run.first});
  // Zero range offsets say that the delta alone gives the glyph.
  return map.append(2 * runs.size(), 0);
}

void copy_glyph(std::string_view glyph, std::span<const uint16_t> new_ids, std::string* glyf) {
  const size_t start = glyf->size();
  *glyf += glyph;
  // The ids are read from the source and replaced in the copy, at the same place after `start`.
  // Components that the font lacks become glyph 0.
  for_each_component(glyph, [&](size_t at) {
    const size_t old = u16(glyph, at);
    dovrik_store_be16(&(*glyf)[start + at], old < new_ids.size() ? new_ids[old] : 0);
  });
  pad(glyf);
}

void copy_shared_tables(const dovrik_ttf_font_t& font, uint16_t glyph_count, tables_t* tables) {
  // The instructions of the glyphs call on the first three.
  for (const std::string_view tag : {"cvt ", "fpgm", "prep", "name", "OS/2"})
    if (!font.table(tag).empty()) (*tables)[tag] = font.table(tag);
  std::string& head = (*tables)["head"] = font.table("head").substr(0, 54);
  dovrik_store_be32(&head[8], 0);   // the checksum's adjustment
  dovrik_store_be16(&head[50], 1);  // long offsets
  // hmtx gets a full pair per glyph, so the number of metrics equals the number of glyphs.
  dovrik_store_be16(&((*tables)["hhea"] = font.table("hhea").substr(0, 36))[34], glyph_count);
  dovrik_store_be16(&((*tables)["maxp"] = font.table("maxp"))[4], glyph_count);
  // Format 3 has no names, which would go by the old ids.
  std::string& post = (*tables)["post"] = font.table("post").substr(0, 16);
  // Keeps the angle, underline and pitch fields; the memory hints after them become 0, as does the
  // whole header if the font has no such table.
  post.resize(32);
  dovrik_store_be32(&post[0], 0x30000);
}

std::string assemble(tables_t tables) {
  std::string file;
  put16(&file, {1, 0, tables.size()});
  put_search_hints(&file, tables.size(), 16);
  size_t offset = 12 + 16 * tables.size(), head_at = 0;
  for (auto& [tag, data] : tables) {
    const size_t length = data.size();
    pad(&data);
    // The checksum covers the padding but the length does not: a head of 54 bytes is listed as 54
    // and moves the next offset by 56.
    put32(&file.append(tag), {checksum(data), offset, length});
    if (tag == "head") head_at = offset;
    offset += data.size();
  }
  for (const auto& table : tables) file += table.second;
  // Taken while the field is still 0; storing the difference brings the sum over the whole file to
  // this constant.
  dovrik_store_be32(&file[head_at + 8], 0xb1b0afba - checksum(file));
  return file;
}

}  // namespace

int dovrik_pdf_font_check_outlines(const dovrik_ttf_font_t& font) {
  static constexpr struct {
    const char* tag;
    size_t least;
  } needed[] = {{"head", 54}, {"hhea", 36}, {"maxp", 6}, {"hmtx", 1}, {"glyf", 1}, {"loca", 1}};
  // Comes before the table loop, which would report such a font as lacking glyf.
  if (font.version == "OTTO" && font.table("glyf").empty())
    return dovrik_pdf_fail(DOVRIK_ERR_FONT_CFF, "fonts with CFF outlines are not supported");
  for (const auto& table : needed)
    if (font.table(table.tag).size() < table.least)
      return dovrik_pdf_fail(DOVRIK_ERR_FONT_TABLE, "the font's table %s is missing or too short",
                             table.tag);
  if (u16(font.table("head"), 50) > 1 || u16(font.table("maxp"), 4) == 0)
    return dovrik_pdf_fail(DOVRIK_ERR_FONT_TABLE, "the font's index of glyphs is unusable");
  return 0;
}

int dovrik_pdf_font_subset(const dovrik_ttf_font_t& font, std::span<const uint32_t> glyphs,
                           dovrik_ttf_subset_t* out) {
  if (const int rc = dovrik_pdf_font_check_outlines(font)) return rc;
  const outlines_t outlines = {font.table("glyf"), font.table("loca"),
                               u16(font.table("head"), 50) == 1};
  std::vector<bool> kept(u16(font.table("maxp"), 4));
  if (const int rc = close_over_components(outlines, glyphs, &kept)) return rc;
  std::vector<uint16_t> new_ids(kept.size());
  uint16_t count = 0;
  // Numbers by rising old id: if 0, 5 and 9 are kept, they become 0, 1 and 2.
  for (size_t old = 0; old < kept.size(); old++)
    if (kept[old]) new_ids[old] = count++;

  tables_t tables;
  // References into a map stay valid while further tables are added.
  std::string &glyf = tables["glyf"], &loca = tables["loca"];
  // The leading 0 and the end of each kept glyph make count + 1 entries. An empty glyph adds no
  // bytes and so repeats the offset before it.
  put32(&loca, {0});
  for (size_t old = 0; old < kept.size(); old++) {
    if (!kept[old]) continue;
    copy_glyph(outlines.of(old), new_ids, &glyf);
    put32(&loca, {glyf.size()});
    const dovrik_ttf_advance_t advance = dovrik_ttf_advance(font, old);
    put16(&tables["hmtx"], {advance.width, advance.left_bearing});
  }
  if (glyf.empty()) glyf.assign(4, 0);  // an empty table counts as missing
  tables["cmap"] = make_cmap(mapped_runs(font, new_ids));
  copy_shared_tables(font, count, &tables);
  if (dovrik_is_interrupted()) return -EINTR;
  *out = {assemble(std::move(tables)), std::move(new_ids)};
  return 0;
}

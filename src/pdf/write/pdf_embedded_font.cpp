/*
 * Collects the characters shown in one TrueType font and writes them as a composite font with
 * two-byte codes and a subset of the glyphs. load() comes first, encode() then gives each
 * character its code while text is laid out, and write() comes last, when no more codes will be
 * added. A code is an index into `used_`, and the glyph map, the widths and the ToUnicode map all
 * follow that order, so its entries must stay where they are.
 */
#include "pdf/write/pdf_embedded_font.h"

#include <algorithm>
#include <cmath>

#include "pdf/pdf_append.h"
#include "pdf/write/pdf_subset.h"

int dovrik_pdf_embedded_font_t::load(const dovrik_ttf_font_t* font, dovrik_pdf_writer_t* writer) {
  int rc = dovrik_ttf_select_cmap(*font, &cmap_);
  if (rc || (rc = dovrik_pdf_font_check_outlines(*font))) return rc;
  if ((rc = dovrik_pdf_font_metrics(*font, &metrics_))) return rc;
  font_ = font;
  // Reserved now, so that pages can refer to the font before write() fills the object.
  object_ = dovrik_pdf_writer_new_object(writer);
  // Code 0 goes to glyph 0, so real characters start at 1 and a 0 in `codes_` can mean "none yet".
  // scaled() needs the metrics read above.
  used_ = {{0, 0, scaled(dovrik_ttf_advance(*font, 0).width)}};
  return 0;
}

int dovrik_pdf_embedded_font_t::scaled(int units) const {
  // From font units to thousandths of an em: 1229 of 2048 becomes 600.
  return static_cast<int>(std::lround(units * 1000.0 / metrics_.units_per_em));
}

dovrik_pdf_code_t dovrik_pdf_embedded_font_t::encode(uint32_t code_point) {
  // A new character gets a 0 here. Codes go by character and not by glyph, so two characters that
  // share a glyph keep their own text in the ToUnicode map.
  uint16_t& code = codes_[code_point];
  if (code == 0 && used_.size() < 0xffff) {  // after that, the glyph for what is missing
    const uint32_t glyph = dovrik_ttf_cmap_lookup(cmap_, code_point);
    code = used_.size();
    used_.push_back({code_point, glyph, scaled(dovrik_ttf_advance(*font_, glyph).width)});
  }
  return {code, used_[code].width, used_[code].glyph == 0};
}

std::string dovrik_pdf_embedded_font_t::descriptor(uint32_t file) const {
  std::string text;
  const int32_t* box = metrics_.box;
  dovrik_pdf_buf_appendf(
      &text,
      "<< /Type /FontDescriptor /FontName /DovrikSubset /Flags 4 /FontBBox [%d %d %d %d] "
      "/ItalicAngle 0 /Ascent %d /Descent %d /CapHeight %d /StemV %d /FontFile2 %u 0 R >>",
      scaled(box[0]), scaled(box[1]), scaled(box[2]), scaled(box[3]), scaled(metrics_.ascent),
      scaled(metrics_.descent), scaled(metrics_.cap_height), metrics_.stem_v, file);
  return text;
}

std::string dovrik_pdf_embedded_font_t::to_unicode() const {
  // A CMap allows no more than 100 entries in a block; 250 characters make blocks of 100, 100 and
  // 50.
  constexpr size_t block_limit = 100;
  std::string map =
      "/CIDInit /ProcSet findresource begin\n12 dict begin\nbegincmap\n"
      "/CIDSystemInfo << /Registry (Adobe) /Ordering (UCS) /Supplement 0 >> def\n"
      "/CMapName /Adobe-Identity-UCS def\n/CMapType 2 def\n"
      "1 begincodespacerange\n<0000> <FFFF>\nendcodespacerange\n";
  // Starts at 1, since code 0 stands for no character.
  for (size_t code = 1; code < used_.size();) {
    const size_t end = std::min(code + block_limit, used_.size());
    dovrik_pdf_buf_appendf(&map, "%zu beginbfchar\n", end - code);
    for (; code < end; code++) {
      dovrik_pdf_buf_appendf(&map, "<%04zX> <", code);
      dovrik_pdf_append_utf16(&map, used_[code].code_point);
      map += ">\n";
    }
    map += "endbfchar\n";
  }
  return map + "endcmap\nCMapName currentdict /CMap defineresource pop\nend\nend\n";
}

int dovrik_pdf_embedded_font_t::write(dovrik_pdf_writer_t* w) const {
  std::vector<uint32_t> glyphs;
  for (const used_t& used : used_) glyphs.push_back(used.glyph);
  dovrik_ttf_subset_t subset;
  if (const int rc = dovrik_pdf_font_subset(*font_, glyphs, &subset)) return rc;
  std::string to_glyph, widths;
  for (const used_t& used : used_) {
    // The subset numbers its glyphs anew, so the map needs the new number, as two bytes with the
    // high one first.
    const uint16_t id = used.glyph < subset.new_ids.size() ? subset.new_ids[used.glyph] : 0;
    to_glyph.append({char(id >> 8), char(id)});
    // Two bytes a code, so the line breaks after every 16 widths.
    dovrik_pdf_buf_appendf(&widths, "%d%c", used.width, to_glyph.size() % 32 ? ' ' : '\n');
  }

  const auto add_stream = [&](std::string_view entries, std::string_view data, bool compress) {
    const uint32_t number = dovrik_pdf_writer_new_object(w);
    dovrik_pdf_writer_write_stream(w, number, entries, data, compress);
    return number;
  };
  const uint32_t file =
      add_stream(" /Length1 " + std::to_string(subset.file.size()), subset.file, true);
  const uint32_t glyph_map = add_stream("", to_glyph, true);
  const uint32_t text_map = add_stream("", to_unicode(), false);
  const uint32_t described = dovrik_pdf_writer_new_object(w);
  const uint32_t descendant = dovrik_pdf_writer_new_object(w);
  dovrik_pdf_writer_write_object(w, described, descriptor(file));
  dovrik_pdf_writer_write_object(
      w, descendant,
      "<< /Type /Font /Subtype /CIDFontType2 /BaseFont /DovrikSubset /CIDSystemInfo "
      "<< /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> /FontDescriptor " +
          dovrik_pdf_ref_text(described) + " /CIDToGIDMap " + dovrik_pdf_ref_text(glyph_map) +
          " /W [0 [" + widths + "]] >>");
  dovrik_pdf_writer_write_object(
      w, object_,
      "<< /Type /Font /Subtype /Type0 /BaseFont /DovrikSubset /Encoding /Identity-H "
      "/DescendantFonts [" +
          dovrik_pdf_ref_text(descendant) + "] /ToUnicode " + dovrik_pdf_ref_text(text_map) +
          " >>");
  // The writer keeps its error, which is why the calls above go unchecked.
  return w->error;
}

// A TrueType file through the subsetter, whose result must be a font again.
#include "fuzz.h"
#include "pdf/write/pdf_subset.h"

DOVRIK_FUZZ(input) {
  dovrik_ttf_font_t font, again;
  dovrik_ttf_cmap_t cmap;
  dovrik_ttf_metrics_t metrics;
  if (dovrik_ttf_parse_directory(input, &font)) return;
  dovrik_pdf_font_metrics(font, &metrics);
  dovrik_ttf_select_cmap(font, &cmap);
  std::vector<uint32_t> glyphs = dovrik_pdf_font_glyph_ids(cmap, "ABD éЖ😀");
  // Glyph ids that no character led to; a small font doesn't have the higher ones.
  glyphs.insert(glyphs.end(), {4, 200, 65534});
  dovrik_ttf_subset_t subset;
  if (dovrik_pdf_font_subset(font, glyphs, &subset)) return;
  // Must be looked up now: the check below selects the subset's cmap into the same variable.
  const uint32_t old = dovrik_ttf_cmap_lookup(cmap, 'A');
  dovrik_fuzz_require(!dovrik_ttf_parse_directory(subset.file, &again) &&
                      !dovrik_pdf_font_check_outlines(again) &&
                      !dovrik_ttf_select_cmap(again, &cmap));
  // The letter must lead to the new id of its old glyph, or to 0, the missing glyph, when the old
  // id lies outside the table.
  dovrik_fuzz_require(dovrik_ttf_cmap_lookup(cmap, 'A') ==
                      (old < subset.new_ids.size() ? subset.new_ids[old] : 0));
}

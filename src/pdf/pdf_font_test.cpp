/*
 * Runs the font reader and the subset writer on one test font and compares glyph ids, widths,
 * metrics and error codes with known values. Each subset is parsed again by the same reader, so
 * the checks look at what a reader would find in it.
 */
#include <algorithm>

#include "pdf/pdf_font_testing.h"
#include "pdf/write/pdf_subset.h"
#include "selftest/tap.h"

namespace {

using ids_t = std::vector<uint32_t>;

int subset_of(const std::string& bytes) {
  dovrik_ttf_font_t font;
  dovrik_ttf_subset_t subset;
  const int rc = dovrik_ttf_parse_directory(bytes, &font);
  return rc ? rc : dovrik_pdf_font_subset(font, {}, &subset);
}

void check_subset(const dovrik_ttf_font_t& whole) {
  dovrik_ttf_subset_t subset;
  dovrik_ttf_font_t font;
  dovrik_ttf_cmap_t cmap;
  // `font` holds views into `subset.file`, so each call replaces what the checks after it read.
  const auto make = [&](const ids_t& glyphs) {
    return !dovrik_pdf_font_subset(whole, glyphs, &subset) &&
           !dovrik_ttf_parse_directory(subset.file, &font) && !dovrik_ttf_select_cmap(font, &cmap);
  };
  // Glyph 4 is D and is built from glyph 2, B. Only 4 is asked for, yet 0, 2 and 4 come out as 0,
  // 1 and 2; glyph 99 doesn't exist and adds nothing.
  dovrik_test_ok(make({4, 99}) && dovrik_ttf_u16(font.table("maxp"), 4) == 3 &&
                     dovrik_pdf_font_text_to_glyphs(cmap, "ABCD") == ids_t{0, 1, 0, 2} &&
                     dovrik_ttf_u16(font.table("glyf"), 24 + 12) == 1,
                 "a composite glyph brings its components, under their new ids");
  const dovrik_ttf_advance_t advance = dovrik_ttf_advance(font, 2);
  dovrik_test_ok(advance.width == 1000 && advance.left_bearing == 4, "shared widths are kept");
  uint32_t sum = 0;
  // A checksum field in head is set so that the whole file, added up as 32-bit words with
  // wrapping, gives 0xb1b0afba.
  for (size_t at = 0; at < subset.file.size(); at += 4) sum += dovrik_ttf_u32(subset.file, at);
  dovrik_test_ok(sum == 0xb1b0afba && std::is_sorted(font.records.begin(), font.records.end()) &&
                     font.table("fpgm") == "hint" && font.table("post").size() == 32 &&
                     dovrik_ttf_u32(font.table("post"), 0) == 0x30000,
                 "the file is sorted and summed, with hinting and without names");
  // C and the emoji share glyph 3, which becomes 1, while A is left out.
  dovrik_test_ok(make({3}) && dovrik_pdf_font_text_to_glyphs(cmap, "AC😀") == ids_t{0, 1, 1},
                 "a character beyond 16 bits widens the map");
}

}  // namespace

int test_pdf_font() {
  // Four of the seven checks are in check_subset.
  dovrik_test_plan(7);
  const std::string bytes = dovrik_ttf_test_font();
  dovrik_ttf_font_t font;
  dovrik_ttf_cmap_t cmap;
  dovrik_test_ok(!dovrik_ttf_parse_directory(bytes, &font) &&
                     !dovrik_ttf_select_cmap(font, &cmap) &&
                     dovrik_pdf_font_text_to_glyphs(cmap, "B\nA😀\xff") == ids_t{2, 0, 1, 3, 0} &&
                     dovrik_pdf_font_glyph_ids(cmap, "BAB?") == ids_t{1, 2},
                 "characters lead to glyphs");
  dovrik_ttf_metrics_t metrics;
  dovrik_test_ok(!dovrik_pdf_font_metrics(font, &metrics) && metrics.descent == -200 &&
                     metrics.cap_height == 560 && metrics.box[3] == 700,
                 "metrics");
  check_subset(font);

  std::string without_outlines = bytes;
  // Spoils the tag in the directory, so the font still parses but has no table glyf.
  without_outlines[bytes.find("glyf")] = 'x';
  // The last case lacks glyf as well, so the version has to decide before the missing table does.
  dovrik_test_ok(subset_of("NOT A FONT FILE") == DOVRIK_ERR_FONT_FORMAT &&
                     subset_of(bytes.substr(0, bytes.size() - 1)) == DOVRIK_ERR_FONT_FORMAT &&
                     subset_of(without_outlines) == DOVRIK_ERR_FONT_TABLE &&
                     subset_of("OTTO" + without_outlines.substr(4)) == DOVRIK_ERR_FONT_CFF,
                 "what can't be embedded is refused");
  return dovrik_test_done();
}

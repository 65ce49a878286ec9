/*
 * Checks the operations that work on pixels in memory against small worked tables, then the
 * lookups by first bytes, extension and name. run() makes a one-row picture of the samples, lets
 * an operation replace it and returns the new samples; reduce() and resize() wrap it for palettes
 * and sizes. A refusal shows as an empty vector, so the tables can expect one like any other
 * result.
 */
#include <cmath>
#include <vector>

#include "image/image_channels.h"
#include "image/image_colorspace.h"
#include "image/image_filter.h"
#include "image/image_testing.h"

namespace {

using samples_t = std::vector<uint8_t>;
using image_t = dovrik_image_t;

// What an operation makes of one row; nothing when it fails.
template <class F>
samples_t run(int channels, const samples_t& samples, F operation) {
  const dovrik_arena_scope_t arena;
  image_t image = dovrik_image_view(samples.size() / channels, 1, channels, samples.data());
  // The record is input and output at once, so an operation must have taken what it needs from it
  // before it writes the result.
  if (operation(&image, arena, &image)) return {};
  // The copy is made while the arena that holds the new pixels is still alive.
  return {image.pixels, image.pixels + image.size()};
}

// The way back starts from rounded bytes, so it need not end at 128, 64, 192. In HSV the hue of
// 270 degrees is kept as 270 * 255 / 360 = 191, and red comes back as 126.
const struct {
  dovrik_image_conversion_t *there, *back;
  samples_t converted, again;
} spaces[] = {
    {dovrik_image_rgb_to_ycbcr, dovrik_image_ycbcr_to_rgb, {98, 181, 150}, {129, 64, 192}},
    {dovrik_image_rgb_to_hsv, dovrik_image_hsv_to_rgb, {191, 170, 192}, {126, 64, 192}},
    {dovrik_image_rgb_to_hsl, dovrik_image_hsl_to_rgb, {191, 128, 128}, {126, 64, 192}},
    {dovrik_image_rgb_to_lab, dovrik_image_lab_to_rgb, {105, 180, 71}, {128, 63, 192}},
    {dovrik_image_rgb_to_cmyk, dovrik_image_cmyk_to_rgb, {84, 169, 0, 63}, {128, 64, 192}},
};

// The lengths give the channels before and after. {9, 9, 9, 0} is wholly transparent, so its gray
// is that of blue, 0.114 * 255 = 29. Gray with alpha loses it unblended: 80 stays 80.
const std::pair<samples_t, samples_t> channel_changes[] = {
    // over blue
    {{50}, {50, 50, 50, 255}},      {{80, 128}, {80}},
    {{80, 0}, {0, 0, 255}},         {{255, 0, 0}, {76, 255}},
    {{0, 255, 0, 128}, {150, 128}}, {{0, 255, 0, 128}, {0, 128, 127}},
    {{9, 9, 9, 0}, {29}},
};

// Alpha must stay 7. The luma of 255, 128, 0 is 151, so a threshold of 151 gives white and 152
// black.
const struct {
  const char* name;
  double parameter;
  samples_t result;  // of 255, 128, 0, 7
} filters[] = {
    {"invert", 0, {0, 127, 255, 7}},
    {"grayscale", 1, {146, 146, 146, 7}},
    {"grayscale", 2, {128, 128, 128, 7}},
    {"Sepia", 0, {198, 176, 137, 7}},
    {"gamma", 2, {255, 64, 0, 7}},
    {"brightness", 50, {255, 178, 50, 7}},
    {"contrast", -255, {128, 128, 128, 7}},
    {"threshold", 151, {255, 255, 255, 7}},
    {"threshold", 152, {0, 0, 0, 7}},
    {"gamma", 0.05, {}},
    {"gamma", NAN, {}},
    {"blur", 0, {}},
};

samples_t reduce(int colours, bool dither, const samples_t& rgb) {
  return run(3, rgb, [&](image_t* image, dovrik_arena_t* arena, image_t* out) {
    return dovrik_image_quantize(image, colours, dither, arena, out) ||
           dovrik_image_deindex(out, arena, out);
  });
}

samples_t resize(uint32_t width, uint32_t height, int method) {
  return run(1, {0, 100}, [&](image_t* image, dovrik_arena_t* arena, image_t* out) {
    return dovrik_image_resize(image, width, height, method, arena, out);
  });
}

}  // namespace

int test_image_common() {
  // The 11 are the single checks after the loops; a new row in a table counts itself, a new single
  // check does not.
  dovrik_test_plan(std::size(spaces) + std::size(channel_changes) + std::size(filters) + 11);
  for (const auto& c : spaces)
    dovrik_test_ok(run(3, {128, 64, 192}, c.there) == c.converted &&
                       run(c.converted.size(), c.converted, c.back) == c.again,
                   "a colour space");
  for (const auto& c : channel_changes)
    dovrik_test_ok(run(c.first.size(), c.first,
                       [&](image_t* image, dovrik_arena_t* arena, image_t* out) {
                         return dovrik_image_convert_channels(image, c.second.size(), 0, 0, 255,
                                                              arena, out);
                       }) == c.second,
                   "a change of channels");
  const auto add_alpha = [](image_t* image, dovrik_arena_t* arena, image_t* out) {
    return dovrik_image_add_alpha(image, 9, arena, out);
  };
  dovrik_test_ok(run(1, {1}, add_alpha) == samples_t{1, 9} &&
                     run(3, {1, 2, 3}, add_alpha) == samples_t{1, 2, 3, 9} &&
                     run(4, {1, 2, 3, 4}, add_alpha) == samples_t{1, 2, 3, 4},
                 "alpha is added where there is none");
  for (const auto& c : filters)
    dovrik_test_ok(run(4, {255, 128, 0, 7},
                       [&](image_t* image, dovrik_arena_t* arena, image_t* out) {
                         return dovrik_image_filter_apply(
                             image, dovrik_image_filter_from_name(c.name), arena, out, c.parameter);
                       }) == c.result,
                   c.name);
  dovrik_test_ok(reduce(256, false, {0, 100, 255}) == samples_t{21, 105, 231}, "a cube");
  dovrik_test_ok(reduce(3, false, {9, 9, 9, 0, 255, 0}) == samples_t{0, 0, 0, 128, 128, 128},
                 "a few grays");
  // Both pixels are 100 and would come out alike without dithering.
  dovrik_test_ok(reduce(2, true, samples_t(6, 100)) == samples_t{0, 0, 0, 255, 255, 255},
                 "dithering");
  dovrik_test_ok(
      resize(4, 1, 1) == samples_t{0, 0, 100, 100} && resize(4, 1, 2) == samples_t{0, 33, 67, 100},
      "resizing");
  // Column 4500 lies beyond the first band of 4096 that the resizing works in. Its place is 1 *
  // 4500 / 5000 = 0.9 of the way from 0 to 100.
  dovrik_test_ok(resize(5001, 1, 2).at(4500) == 90, "a very wide picture");
  // An unknown method passes when the size stays the same, since that is a plain copy. 2^15 by
  // 2^14 is 2^29 pixels, twice the limit.
  dovrik_test_ok(resize(3, 1, 99).empty() && resize(2, 1, 99).size() == 2 &&
                     resize(1 << 15, 1 << 14, 1).empty(),
                 "bad methods and sizes");
  const auto probe = [](const std::string& head) {
    return dovrik_image_probe(head.data(), head.size());
  };
  // After 252 spaces the tag ends at byte 256, the last one looked at; one more space pushes it
  // out. UNKNOWN is 0, hence the plain negations.
  dovrik_test_ok(probe(std::string(252, ' ') + "<svg") == DOVRIK_IMAGE_FORMAT_SVG &&
                     !probe(std::string(253, ' ') + "<svg") && !probe("RIFF....WAVE") &&
                     !probe("GIF"),
                 "probing");
  dovrik_test_ok(dovrik_image_format_from_ext("a.b.JPG") == DOVRIK_IMAGE_FORMAT_JPEG &&
                     !dovrik_image_format_from_ext("dir.png/file") &&
                     !dovrik_image_format_from_ext("a.pngx"),
                 "extensions");
  dovrik_test_ok(
      dovrik_image_cs_from_name(dovrik_image_cs_name(DOVRIK_IMAGE_CS_INDEXED)) ==
              DOVRIK_IMAGE_CS_INDEXED &&
          dovrik_image_cs_name(DOVRIK_IMAGE_CS_INDEXED + 1) == std::string_view("unknown"),
      "names of colour spaces");
  std::string with_alpha;
  for (int space = -1; space <= DOVRIK_IMAGE_CS_INDEXED + 1; space++)
    if (dovrik_image_cs_has_alpha(space)) with_alpha += dovrik_image_cs_name(space);
  dovrik_test_ok(with_alpha == "gray_alphargba", "CMYK has four channels and no alpha");
  return dovrik_test_done();
}

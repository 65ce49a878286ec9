/*
 * Converts pictures between 1 and 4 channels, and to and from a palette. The channel functions
 * choose a target count and go through change_to, which picks one instance of a template from a
 * table by source and target count. Quantizing builds the levels and the palette first, then maps
 * each pixel to an index, carrying rounding errors along when dithering. The resulting picture and
 * its palette live in the caller's arena, the error rows in a scratch one.
 */
#include "image/image_channels.h"

#include <array>

#include "image/image_pixels.h"

namespace {

using rgba_t = std::array<int, 4>;

// `alpha` is that of a source without any.
template <int from_count, int to_count>
int change(const dovrik_image_t* image, rgba_t ground, int alpha, dovrik_arena_t* arena,
           dovrik_image_t* out) {
  // The target count also serves as the colour space, whose codes 1 to 4 equal their channel
  // counts.
  return dovrik_image_map(image, to_count, arena, out, [=](const uint8_t* from, uint8_t* to) {
    // Even counts are those with alpha, and it comes last.
    const int a = from_count % 2 ? alpha : from[from_count - 1];
    const auto channel = [&](int c) {
      const int value = from[from_count < 3 ? 0 : c];
      // Blends only when alpha is lost. The background is cut to its low byte, and 127 rounds to
      // nearest: 200 at alpha 128 over 0 gives (25600 + 127) / 255 = 100.
      return from_count % 2 == 0 && to_count % 2
                 ? (value * a + (ground[c] & 255) * (255 - a) + 127) / 255
                 : value;
    };
    const int r = channel(0), g = channel(1), b = channel(2);
    // Luma is taken after the blend, so a coloured background counts with all three of its
    // channels even for a gray source.
    if constexpr (to_count < 3)
      to[0] = dovrik_image_luma(r, g, b);
    else
      to[0] = r, to[1] = g, to[2] = b;
    if constexpr (to_count % 2 == 0) to[to_count - 1] = a;
  });
}

template <int from>
constexpr std::array changes_from = {change<from, 1>, change<from, 2>, change<from, 3>,
                                     change<from, 4>};

int change_to(int channels, const dovrik_image_t* image, rgba_t ground, int alpha,
              dovrik_arena_t* arena, dovrik_image_t* out) {
  static constexpr std::array changes = {changes_from<1>, changes_from<2>, changes_from<3>,
                                         changes_from<4>};
  // Must come before the lookup, which reads image->channels and uses both counts less 1 as
  // indexes.
  if (!dovrik_image_is_sound(image) || channels < 1 || channels > 4) return -EINVAL;
  return changes[image->channels - 1][channels - 1](image, ground, alpha, arena, out);
}

// The levels that each axis of a palette has: three axes for a cube, one for grays.
struct axis_t {
  // With three axes, count is the levels per axis, at most 6; with one it is the number of grays,
  // 2 to 7. So 8 values are enough.
  int axes, count;
  uint8_t values[8], level_of[256];

  // The smallest cube has 2 levels per axis and thus 8 colours, so fewer colours become grays. The
  // argument must be at least 2, or last would be 0 and divide.
  explicit axis_t(int max_colors) : axes(max_colors < 8 ? 1 : 3), count(max_colors) {
    // Starts at 6 because 7 cubed is 343, beyond 256. For 100 colours it stops at 4, as 4 cubed is
    // 64.
    if (axes == 3)
      for (count = 6; count * count * count > max_colors;) count--;
    // Cube levels sit in the middle of equal steps: 6 levels have a step of 42 and values 21, 63
    // and so on to 231. As 255 / 42 is 6, level_of needs the limit to last. Grays instead reach
    // both ends: 4 of them are 0, 85, 170 and 255.
    const int step = 256 / count, last = count - 1;
    for (int i = 0; i < count; i++)
      values[i] = axes == 3 ? step / 2 + i * step : (i * 255 + last / 2) / last;
    for (int v = 0; v < 256; v++)
      level_of[v] = axes == 3 ? std::min(v / step, last) : (v * last + 127) / 255;
  }

  int colours() const { return axes == 3 ? count * count * count : count; }
  int value(const uint8_t* pixel, int axis) const {
    return axes == 3 ? pixel[axis] : dovrik_image_luma(pixel[0], pixel[1], pixel[2]);
  }
  // Red is the highest digit of the index in base count, the order in which dovrik_image_quantize
  // builds it. With 6 levels, colour 100 has levels 2, 4 and 4.
  void fill(uint8_t* palette) const {
    for (int i = 0; i < colours(); i++)
      for (const int level : {i / count / count, i / count % count, i % count})
        *palette++ = values[axes == 3 ? level : i];
  }
};

// The errors that wait for this row and the next, with a spare pixel at either end.
struct errors_t {
  // Each row holds 3 * (width + 2) values. Pixel x starts at 3 * (x + 1), so spreading from the
  // first or last pixel stays inside the row.
  int16_t *here, *below;
  size_t width, x = 0;

  int16_t waiting(int axis) const { return here[3 * (x + 1) + axis]; }
  // Each share is cut towards zero, so a little error is lost: 10 passes on 4, 1, 3 and 0.
  void spread(int axis, int error) {
    const size_t at = 3 * (x + 1) + axis;
    here[at + 3] += error * 7 / 16;
    below[at - 3] += error * 3 / 16;
    below[at] += error * 5 / 16;
    below[at + 3] += error / 16;
  }
  // Call once per pixel, after all its axes, with pixels in row order. The used row is cleared to
  // collect errors for the row after next.
  void advance() {
    if (++x < width) return;
    x = 0;
    std::swap(here, below);
    std::fill_n(below, 3 * (width + 2), 0);
  }
};

}  // namespace

int dovrik_image_composite_alpha(const dovrik_image_t* image, int r, int g, int b,
                                 dovrik_arena_t* arena, dovrik_image_t* out) {
  return change_to(3, image, {r, g, b}, 255, arena, out);
}

int dovrik_image_drop_alpha(const dovrik_image_t* image, int r, int g, int b, dovrik_arena_t* arena,
                            dovrik_image_t* out) {
  // A null image is let through with 3, for change_to to refuse.
  return change_to(image && image->channels < 3 ? 1 : 3, image, {r, g, b}, 255, arena, out);
}

int dovrik_image_to_luminance(const dovrik_image_t* image, int r, int g, int b,
                              dovrik_arena_t* arena, dovrik_image_t* out) {
  // Gray with alpha skips the blend and keeps its gray byte as it is.
  if (!image || image->channels != 2) return change_to(1, image, {r, g, b}, 255, arena, out);
  return dovrik_image_map(image, DOVRIK_IMAGE_CS_GRAY, arena, out,
                          [](const uint8_t* from, uint8_t* to) { *to = *from; });
}

int dovrik_image_add_alpha(const dovrik_image_t* image, int alpha, dovrik_arena_t* arena,
                           dovrik_image_t* out) {
  // The background can stay empty, since nothing is blended when the target has alpha.
  return change_to(image && image->channels < 3 ? 2 : 4, image, {}, alpha, arena, out);
}

int dovrik_image_convert_channels(const dovrik_image_t* image, int channels, int r, int g, int b,
                                  dovrik_arena_t* arena, dovrik_image_t* out) {
  if (channels == 1) return dovrik_image_to_luminance(image, r, g, b, arena, out);
  if (channels == 3) return dovrik_image_composite_alpha(image, r, g, b, arena, out);
  return change_to(channels, image, {r, g, b}, 255, arena, out);
}

int dovrik_image_quantize(const dovrik_image_t* image, int max_colors, bool dither,
                          dovrik_arena_t* arena, dovrik_image_t* out) {
  if (!image || !image->pixels || !arena || !out) return -EINVAL;
  // Tested before the general check, so that a gray picture gets the channel error.
  if (image->channels != 3 && image->channels != 4) return DOVRIK_ERR_IMAGE_CHANNELS;
  if (!dovrik_image_is_sound(image)) return -EINVAL;
  if (max_colors < 2 || max_colors > 256) return DOVRIK_ERR_IMAGE_PALETTE;
  const axis_t axis(max_colors);
  const dovrik_arena_scope_t scratch;
  // Without dithering the rows go unused, and one value each keeps the allocation check below
  // uniform.
  const size_t span = dither ? 3 * (size_t{image->width} + 2) : 1;
  int16_t* rows = scratch ? dovrik_arena_array<int16_t>(scratch, 2 * span) : nullptr;
  uint8_t* palette = dovrik_arena_array<uint8_t>(arena, 3 * axis.colours());
  if (!rows || !palette) return DOVRIK_ERR_IMAGE_NOMEM;
  axis.fill(palette);
  errors_t errors = {rows, rows + span, image->width};
  const int rc = dovrik_image_map(
      image, DOVRIK_IMAGE_CS_INDEXED, arena, out, [&](const uint8_t* from, uint8_t* to) {
        int index = 0;
        for (int a = 0; a < axis.axes; a++) {
          // Clamping comes before the lookup, as value indexes level_of, and before the new error
          // is measured.
          const int value =
              dovrik_image_clamp(axis.value(from, a) + (dither ? errors.waiting(a) : 0));
          index = index * axis.count + axis.level_of[value];
          if (dither) errors.spread(a, value - axis.values[axis.level_of[value]]);
        }
        *to = index;
        if (dither) errors.advance();
      });
  if (rc) return rc;
  out->palette = palette;
  out->palette_size = axis.colours();
  return 0;
}

int dovrik_image_deindex(const dovrik_image_t* image, dovrik_arena_t* arena, dovrik_image_t* out) {
  if (!image || !image->pixels || !arena || !out) return -EINVAL;
  const uint8_t* palette = image->palette;
  const int size = image->palette_size;
  if (image->channels != 1 || image->colorspace != DOVRIK_IMAGE_CS_INDEXED || !palette || size <= 0)
    return DOVRIK_ERR_IMAGE_PALETTE;
  return dovrik_image_map(image, DOVRIK_IMAGE_CS_RGB, arena, out,
                          [=](const uint8_t* from, uint8_t* to) {
                            // The index is tested against the palette size because a byte can
                            // exceed it.
                            memcpy(to, palette + 3 * (*from < size ? *from : 0), 3);
                          });
}

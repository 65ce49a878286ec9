// image/image_pixels.h — for whoever writes an operation on pixels: the shared formulas, and the
// loop that makes a new picture from an old one.
#pragma once

#include <algorithm>
#include <cerrno>

#include "base/io_interrupt.h"
#include "image/image_common.h"

inline int dovrik_image_clamp(int value) {
  return std::clamp(value, 0, 255);
}

inline int dovrik_image_luma(int red, int green, int blue) {
  return (299 * red + 587 * green + 114 * blue + 500) / 1000;
}

// Makes a picture of the source's size and calls `map(from, to)` for every pixel, row by row. -22
// for an unsound source; *out is written only on success and may be the source.
template <class F>
int dovrik_image_map(const dovrik_image_t* source, int colorspace, dovrik_arena_t* arena,
                     dovrik_image_t* out, F map) {
  if (!dovrik_image_is_sound(source) || !out) return -EINVAL;
  const size_t width = source->width, from_step = source->channels,
               to_step = dovrik_image_cs_channels(colorspace);
  dovrik_image_t image;
  if (const int rc = dovrik_image_create(width, source->height, to_step, arena, &image)) return rc;
  image.colorspace = colorspace;
  const uint8_t* from = source->pixels;
  uint8_t* to = image.pixels;
  for (uint32_t y = 0; y < image.height; y++) {
    if (dovrik_is_interrupted()) return -EINTR;
    for (size_t x = 0; x < width; x++, from += from_step, to += to_step) map(from, to);
  }
  *out = image;
  return 0;
}

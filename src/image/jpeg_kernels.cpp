/*
 * Computes the JPEG kernels in plain C++, one block or pixel at a time, and chooses the set that
 * callers get. Each block transform makes two passes of the shared eight-point routine, scaling
 * down in between; decoding ends in clamped samples, encoding in rounded quantiser steps. The
 * vector set hands its leftover pixels to the portable table here, so the two must agree exactly.
 */
#include "image/jpeg_kernels.h"

#include <algorithm>
#include <cstdlib>

namespace {

namespace math = dovrik_jpeg_math;

// The cast must precede the shift, so that the sign is carried along: 0xFFFFFFF0 by 3 gives -2.
int32_t scale_down(uint32_t value, int shift) {
  return static_cast<int32_t>(value) >> shift;
}

uint8_t to_sample(uint32_t value, int shift) {
  return static_cast<uint8_t>(std::clamp(scale_down(value, shift), 0, 255));
}

void inverse(uint32_t* block, uint8_t* samples, size_t stride) {
  uint32_t columns[8][8], v[8];
  for (int y = 0; y < 8; y++) {
    for (int x = 0; x < 8; x++) v[x] = block[x * 8 + y];
    math::inverse(v, math::half(math::first_shift));
    for (int x = 0; x < 8; x++) columns[x][y] = scale_down(v[x], math::first_shift);
  }
  for (int x = 0; x < 8; x++) {
    math::inverse(columns[x], math::inverse_bias);
    for (int y = 0; y < 8; y++)
      samples[y * stride + x] = to_sample(columns[x][y], math::inverse_shift);
  }
  std::fill_n(block, 64, 0);
}

uint64_t forward(const uint8_t* samples, size_t stride, const uint32_t* reciprocals, int32_t* out) {
  uint32_t rows[8][8], v[8];
  for (int x = 0; x < 8; x++) {
    for (int y = 0; y < 8; y++) v[y] = samples[y * stride + x] - 128;
    math::forward(v, math::half(math::first_shift));
    for (int y = 0; y < 8; y++) rows[y][x] = scale_down(v[y], math::first_shift);
  }
  for (uint32_t* row : rows) math::forward(row, math::half(math::forward_shift));
  uint64_t used = 0;
  for (int k = 0; k < 64; k++) {
    const int place = dovrik_jpeg_zigzag[k];
    const int32_t value = scale_down(rows[place % 8][place / 8], math::forward_shift);
    // The shift of 20 removes the reciprocal's 16 bits and the value's 4 of fraction. With a step
    // of 16, 400 (25.0) gives (400 * 4096 + 2^19) >> 20 = 2. Working on the magnitude rounds
    // halves away from zero for both signs.
    const int32_t steps = scale_down(
        abs(value) * reciprocals[place] + math::half(math::quantise_shift), math::quantise_shift);
    out[k] = value < 0 ? -steps : steps;
    used |= uint64_t{steps != 0} << k;
  }
  return used;
}

void to_rgb(const uint8_t* y, const uint8_t* cb, const uint8_t* cr, uint8_t* rgb, size_t count) {
  for (size_t i = 0; i < count; i++) {
    uint32_t v[3] = {y[i], cb[i], cr[i]};
    math::to_rgb(v);
    for (const uint32_t value : v) *rgb++ = to_sample(value, 16);
  }
}

void from_rgb(const uint8_t* rgb, uint8_t* y, uint8_t* cb, uint8_t* cr, size_t count) {
  for (size_t i = 0; i < count; i++, rgb += 3) {
    uint32_t v[3] = {rgb[0], rgb[1], rgb[2]};
    math::from_rgb(v);
    // No clamp is needed: pure blue gives 255 * 2^15 + 2^23 + 32767 = 2^24 - 1, which is cut to
    // 255.
    y[i] = v[0] >> 16, cb[i] = v[1] >> 16, cr[i] = v[2] >> 16;
  }
}

}  // namespace

const dovrik_jpeg_kernels_t dovrik_jpeg_kernels_portable = {inverse, forward, to_rgb, from_rgb};

const dovrik_jpeg_kernels_t& dovrik_jpeg_kernels() {
  const dovrik_jpeg_kernels_t* vectors = dovrik_jpeg_kernels_avx2();
  return vectors ? *vectors : dovrik_jpeg_kernels_portable;
}

// image/jpeg_kernels.h — the arithmetic of JPEG in fixed point: cosine transforms and colours.
//
// Every result is within 1 of the exact one, and all sets of kernels give the same. Sums are
// unsigned, so that a hostile file makes them wrap and nothing worse.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// A block of coefficients is stored column by column, which saves each transform a transposition.
// This is the place of the k-th one in the file's zig-zag order.
inline constexpr std::array<int32_t, 64> dovrik_jpeg_zigzag = [] {
  std::array<int32_t, 64> places = {};
  int k = 0;
  for (int diagonal = 0; diagonal < 15; diagonal++) {
    for (int i = 0; i <= diagonal; i++) {
      const int row = diagonal % 2 ? i : diagonal - i, column = diagonal - row;
      if (row < 8 && column < 8) places[k++] = column * 8 + row;
    }
  }
  return places;
}();

struct dovrik_jpeg_kernels_t {
  // Turns 64 coefficients into 8 × 8 samples and leaves the block zeroed.
  void (*inverse)(uint32_t* block, uint8_t* samples, size_t stride);
  // Transforms and quantises; a reciprocal is 2^16 over its step. Writes in zig-zag order and
  // returns a bit for each coefficient that is not zero.
  uint64_t (*forward)(const uint8_t* samples, size_t stride, const uint32_t* reciprocals,
                      int32_t* out);
  void (*to_rgb)(const uint8_t* y, const uint8_t* cb, const uint8_t* cr, uint8_t* rgb,
                 size_t count);
  void (*from_rgb)(const uint8_t* rgb, uint8_t* y, uint8_t* cb, uint8_t* cr, size_t count);
};

extern const dovrik_jpeg_kernels_t dovrik_jpeg_kernels_portable;
const dovrik_jpeg_kernels_t* dovrik_jpeg_kernels_avx2();  // NULL where the processor lacks it
const dovrik_jpeg_kernels_t& dovrik_jpeg_kernels();       // the fastest one here

// The markers that both directions know.
enum : uint8_t {
  DOVRIK_JPEG_SOF0 = 0xC0,
  DOVRIK_JPEG_DHT = 0xC4,
  DOVRIK_JPEG_SOS = 0xDA,
  DOVRIK_JPEG_DQT = 0xDB,
  DOVRIK_JPEG_APP0 = 0xE0,
};

// ---- For the kernels; T is uint32_t or a vector of them

namespace dovrik_jpeg_math {

// cos(k π / 16) / 2, times 2^15.
constexpr uint32_t c1 = 16069, c2 = 15137, c3 = 13623, c4 = 11585, c5 = 9102, c6 = 6270, c7 = 3196;

// Four bits of fraction are kept between the two passes, and by the forward transform at its end.
constexpr int first_shift = 11, inverse_shift = 19, forward_shift = 15, quantise_shift = 20;

// The odd half is the same symmetric matrix in both directions.
template <class T>
[[gnu::always_inline]] inline void odd_half(const T& a, const T& b, const T& c, const T& d,
                                            T* out) {
  out[0] = a * c1 + b * c3 + c * c5 + d * c7;
  out[1] = a * c3 - b * c7 - c * c1 - d * c5;
  out[2] = a * c5 - b * c1 + c * c7 + d * c3;
  out[3] = a * c7 - b * c5 + c * c3 - d * c1;
}

// Both transform eight values in place, scale them by 2^15 and add `bias`.
template <class T>
[[gnu::always_inline]] inline void inverse(T* v, uint32_t bias) {
  const T sum = (v[0] + v[4]) * c4 + bias, difference = (v[0] - v[4]) * c4 + bias;
  const T outer = v[2] * c2 + v[6] * c6, inner = v[2] * c6 - v[6] * c2;
  const T even[4] = {sum + outer, difference + inner, difference - inner, sum - outer};
  T odd[4];
  odd_half(v[1], v[3], v[5], v[7], odd);
#pragma GCC unroll 4
  for (int i = 0; i < 4; i++) v[i] = even[i] + odd[i], v[7 - i] = even[i] - odd[i];
}

template <class T>
[[gnu::always_inline]] inline void forward(T* v, uint32_t bias) {
  const T s0 = v[0] + v[7], s1 = v[1] + v[6], s2 = v[2] + v[5], s3 = v[3] + v[4];
  T odd[4];
  odd_half<T>(v[0] - v[7], v[1] - v[6], v[2] - v[5], v[3] - v[4], odd);
  v[0] = (s0 + s3 + s1 + s2) * c4 + bias;
  v[4] = (s0 + s3 - s1 - s2) * c4 + bias;
  v[2] = (s0 - s3) * c2 + (s1 - s2) * c6 + bias;
  v[6] = (s0 - s3) * c6 - (s1 - s2) * c2 + bias;
#pragma GCC unroll 4
  for (int i = 0; i < 4; i++) v[2 * i + 1] = odd[i] + bias;
}

// Both convert three values in place and scale them by 2^16, ready to be cut off.
template <class T>
[[gnu::always_inline]] inline void to_rgb(T* v) {
  const T y = (v[0] << 16) + 32768, cb = v[1] - 128, cr = v[2] - 128;
  v[0] = y + cr * 91881;
  v[1] = y - cb * 22553 - cr * 46802;
  v[2] = y + cb * 116130;
}

template <class T>
[[gnu::always_inline]] inline void from_rgb(T* v) {
  constexpr uint32_t centre = (128 << 16) + 32767;  // just short of a half, so that 255 is the most
  const T r = v[0], g = v[1], b = v[2];
  v[0] = r * 19595 + g * 38470 + b * 7471 + 32768;
  v[1] = (b << 15) - r * 11058 - g * 21710 + centre;
  v[2] = (r << 15) - g * 27439 - b * 5329 + centre;
}

constexpr uint32_t half(int shift) {
  return 1u << (shift - 1);
}
constexpr uint32_t inverse_bias = (128 << inverse_shift) + half(inverse_shift);

}  // namespace dovrik_jpeg_math

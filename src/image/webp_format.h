// image/webp_format.h — what reading and writing lossless WebP share: the stream's constants and
// the arithmetic of its transforms, on pixels of 32 bits with alpha highest, then red, green and
// blue.
#pragma once

#include <array>
#include <cstdint>
#include <cstdlib>
#include <utility>

namespace dovrik_webp {

constexpr uint32_t signature = 0x2F, size_bits = 14, opaque_black = 0xFF000000;
constexpr uint32_t length_symbols = 24, distance_symbols = 40;
enum transform_kind_t : uint32_t { PREDICTOR, COLOUR, SUBTRACT_GREEN, INDEXING };

constexpr uint8_t length_order[19] = {17, 18, 0, 1,  2,  3,  4,  5,  16, 6,
                                      7,  8,  9, 10, 11, 12, 13, 14, 15};

// How many tiles of 2^bits cover `size`.
constexpr uint32_t tiles(uint32_t size, uint32_t bits) {
  return (size + (1u << bits) - 1) >> bits;
}

// 2^result indexes into a palette share one pixel.
constexpr uint32_t packing_bits(size_t colours) {
  return colours <= 2 ? 3 : colours <= 4 ? 2 : colours <= 16 ? 1 : 0;
}

// All of these work on each channel by itself.
constexpr uint32_t add(uint32_t a, uint32_t b) {
  return ((a & 0x7F7F7F7F) + (b & 0x7F7F7F7F)) ^ ((a ^ b) & 0x80808080);
}
constexpr uint32_t subtract(uint32_t a, uint32_t b) {
  return ((a | 0x80808080) - (b & 0x7F7F7F7F)) ^ ((a ^ ~b) & 0x80808080);
}
constexpr uint32_t average(uint32_t a, uint32_t b) {
  return (a & b) + ((a ^ b) >> 1 & 0x7F7F7F7F);
}
constexpr uint32_t green_in_red_and_blue(uint32_t pixel) {
  return (pixel >> 8 & 255) * 0x10001;
}

// Where channels may overflow, each gets 16 bits.
constexpr uint64_t lanes = 0x0001000100010001;
constexpr uint64_t widen(uint64_t pixel) {
  return (pixel | pixel << 24) & 255 * lanes;
}
// Each lane holds 256 more than its value.
constexpr uint32_t clamp_and_narrow(uint64_t wide) {
  const uint64_t clamped = (wide & (wide >> 8 & lanes) * 255) | (wide >> 9 & lanes) * 255;
  return static_cast<uint32_t>(clamped | clamped >> 24);
}
constexpr uint32_t distance(uint32_t a, uint32_t b) {
  const uint64_t difference = widen(a) + 256 * lanes - widen(b),
                 negative = ~difference >> 8 & lanes;
  return (((difference & 255 * lanes) ^ negative * 255) + negative) * lanes >> 48;
}

// `top` points at the pixel above.
template <int mode>
[[gnu::always_inline]] inline uint32_t predict(uint32_t left, const uint32_t* top) {
  switch (mode) {
    case 1:
      return left;
    case 2:
      return top[0];
    case 3:
      return top[1];
    case 4:
      return top[-1];
    case 5:
      return average(average(left, top[1]), top[0]);
    case 6:
      return average(left, top[-1]);
    case 7:
      return average(left, top[0]);
    case 8:
      return average(top[-1], top[0]);
    case 9:
      return average(top[0], top[1]);
    case 10:
      return average(average(left, top[-1]), average(top[0], top[1]));
    case 11:
      return distance(top[0], top[-1]) < distance(left, top[-1]) ? left : top[0];
    case 12:
      return clamp_and_narrow(widen(left) + (widen(top[0]) + 256 * lanes - widen(top[-1])));
    case 13: {
      const uint64_t mean = widen(average(left, top[0])),
                     step = mean + 512 * lanes - widen(top[-1]);
      return clamp_and_narrow(mean + ((step + (~step >> 9 & lanes)) >> 1 & 511 * lanes));
    }
  }
  return opaque_black;
}

// Both work in place on pixels that have a left neighbour. Residuals are made from right to left,
// so that every prediction still sees true pixels.
using run_t = void (*)(uint32_t* pixels, const uint32_t* top, size_t count);

template <int mode>
void restore_run(uint32_t* pixels, const uint32_t* top, size_t count) {
  uint32_t left = pixels[-1];
  for (size_t i = 0; i < count; i++)
    pixels[i] = left = add(pixels[i], predict<mode>(left, top + i));
}

template <int mode>
void residual_run(uint32_t* pixels, const uint32_t* top, size_t count) {
  for (size_t i = count; i-- > 0;)
    pixels[i] = subtract(pixels[i], predict<mode>((pixels + i)[-1], top + i));
}

template <int... modes>
constexpr std::array<run_t, 16> runs_by_mode(bool restore, std::integer_sequence<int, modes...>) {
  return {(restore ? restore_run<modes> : residual_run<modes>)...};
}
constexpr auto restore_runs = runs_by_mode(true, std::make_integer_sequence<int, 16>());
constexpr auto residual_runs = runs_by_mode(false, std::make_integer_sequence<int, 16>());

// The share of one channel in another; both are the signed lowest bytes.
constexpr uint32_t colour_share(uint32_t factor, uint32_t channel) {
  return static_cast<int8_t>(factor) * static_cast<int8_t>(channel) >> 5;
}
constexpr uint32_t with_red_and_blue(uint32_t pixel, uint32_t red, uint32_t blue) {
  return (pixel & 0xFF00FF00) | (red & 255) << 16 | (blue & 255);
}

}  // namespace dovrik_webp

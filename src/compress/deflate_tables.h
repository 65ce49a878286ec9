// compress/deflate_tables.h — the constants of RFC 1951, for its decoder and its encoder.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace dovrik_deflate {

inline constexpr size_t window_size = 32768;
inline constexpr size_t max_match = 258;
inline constexpr int end_of_block = 256;

inline constexpr uint16_t length_base[29] = {3,  4,  5,  6,   7,   8,   9,   10,  11, 13,
                                             15, 17, 19, 23,  27,  31,  35,  43,  51, 59,
                                             67, 83, 99, 115, 131, 163, 195, 227, 258};
// Codes count from 0, which is symbol 257. Code 27 starts at 227 and its 5 extra bits would reach
// 258, but 258 has code 28 to itself, without extra bits.
constexpr int length_extra(int code) {
  return code < 4 || code == 28 ? 0 : code / 4 - 1;
}

constexpr int distance_extra(int code) {
  return code < 2 ? 0 : code / 2 - 1;
}
// Code 29 has 13 extra bits and starts at (3 << 13) + 1 = 24577, so the last distance it reaches
// is 32768, the window size.
constexpr uint32_t distance_base(int code) {
  return code < 2 ? code + 1 : ((2 + (code & 1)) << distance_extra(code)) + 1;
}

inline constexpr uint8_t code_length_order[19] = {16, 17, 18, 0, 8,  7, 9,  6, 10, 5,
                                                  11, 4,  12, 3, 13, 2, 14, 1, 15};

// Of the fixed code: 288 literals and lengths, then 32 distances.
inline constexpr auto fixed_lengths = [] {
  std::array<uint8_t, 288 + 32> lengths{};
  // Symbols 286 and 287 and distances 30 and 31 stand for nothing, but their lengths make both
  // codes complete.
  for (int i = 0; i < 320; i++)
    lengths[i] = i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : i < 288 ? 8 : 5;
  return lengths;
}();

}  // namespace dovrik_deflate

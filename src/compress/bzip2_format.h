// compress/bzip2_format.h — what the decoder and the encoder of bzip2 agree on.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

namespace dovrik_bzip2 {

inline constexpr uint64_t block_magic = 0x314159265359, end_magic = 0x177245385090;
inline constexpr uint32_t level_size = 100000, max_block = 9 * level_size;
inline constexpr int max_tables = 6, max_symbols = 258;
inline constexpr uint32_t group_size = 50;  // symbols that share a table
inline constexpr int run_a = 0, run_b = 1;  // the digits 1 and 2 of a run's length

constexpr uint32_t combine_crc(uint32_t combined, uint32_t block) {
  return std::rotl(combined, 1) ^ block;
}

// Moves list[index] to the front and returns it. The list has at least 16 bytes.
[[gnu::always_inline]] inline uint8_t move_to_front(uint8_t* list, unsigned index) {
  using lanes_t = int8_t __attribute__((vector_size(16)));
  const uint8_t value = list[index];
  if (index >= 16) [[unlikely]] {
    memmove(list + 1, list, index);
    list[0] = value;
    return value;
  }
  lanes_t old;
  memcpy(&old, list, 16);
  const lanes_t moved = lanes_t{static_cast<int8_t>(value)} |
                        __builtin_shufflevector(lanes_t{}, old, 15, 16, 17, 18, 19, 20, 21, 22, 23,
                                                24, 25, 26, 27, 28, 29, 30);
  const lanes_t stays =
      lanes_t{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15} > static_cast<int8_t>(index);
  const lanes_t now = (old & stays) | (moved & ~stays);
  memcpy(list, &now, 16);
  return value;
}

// Where the first zero byte of a little-endian word is; 8 without one.
constexpr unsigned first_zero_byte(uint64_t word) {
  return std::countr_zero((word - 0x0101010101010101) & ~word & 0x8080808080808080) / 8;
}

}  // namespace dovrik_bzip2

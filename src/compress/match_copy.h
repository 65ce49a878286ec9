// compress/match_copy.h — repeats earlier output, the inner step of every LZ77 decoder.
#pragma once

#include <cassert>
#include <cstddef>
#include <cstdint>
#include <cstring>

// How far beyond its end dovrik_match_copy may write.
inline constexpr size_t dovrik_match_slack = 32;

// Appends `len` bytes at `out` from `distance` bytes back; a match may overlap its own
// output. Whole words are copied, and most matches are done before the length is looked at.
[[gnu::always_inline]] inline void dovrik_match_copy(uint8_t* out, size_t distance, size_t len) {
  assert(distance > 0);
  const uint8_t* from = out - distance;
  const uint8_t* const end = out + len;
  if (distance >= 16) [[likely]] {
    do {
      memcpy(out, from, 16);
      memcpy(out + 16, from + 16, 16);
      out += 32, from += 32;
    } while (out < end);
  } else if (distance == 1) {
    const uint8_t byte = *from;
    do {
      memset(out, byte, 32);
      out += 32;
    } while (out < end);
  } else if (distance >= 8) {
    do {
      memcpy(out, from, 8);
      memcpy(out + 8, from + 8, 8);
      out += 16, from += 16;
    } while (out < end);
  } else {
    // One word of the pattern, stored again wherever the pattern begins anew.
    for (int i = 0; i < 8; i++) out[i] = from[i];
    uint64_t pattern;
    memcpy(&pattern, out, 8);
    const size_t step = 0x0706050806080000 >> (8 * distance) & 0xFF;  // 8 - 8 % distance
    for (out += step; out < end; out += step) memcpy(out, &pattern, 8);
  }
}

// The same for the end of a buffer: writes not one byte more.
inline void dovrik_match_copy_exact(uint8_t* out, size_t distance, size_t len) {
  assert(distance > 0);
  for (const uint8_t* from = out - distance; len > 0; len--) *out++ = *from++;
}

// base/byte_count.h — counts a byte, the line ends of a text for example, sixteen places at a time.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string_view>

// Sixteen bytes that the compiler keeps in a vector of whatever processor it builds for. Comparing
// them gives 255 where it holds and 0 elsewhere.
using dovrik_bytes16_t = uint8_t __attribute__((vector_size(16)));

inline dovrik_bytes16_t dovrik_bytes16_load(const char* at) {
  dovrik_bytes16_t bytes;
  memcpy(&bytes, at, sizeof bytes);
  return bytes;
}

// How many of the first 16 * `groups` places are marked by marks(place of a group).
template <class Marks>
size_t dovrik_bytes16_count(size_t groups, Marks marks) {
  size_t count = 0;
  for (size_t group = 0; group < groups;) {
    dovrik_bytes16_t sums = {};
#pragma GCC unroll 4
    for (const size_t end = std::min(groups, group + 252); group < end; group++)
      sums -= dovrik_bytes16_t(marks(16 * group));
    for (int i = 0; i < 16; i++) count += sums[i];
  }
  return count;
}

inline size_t dovrik_byte_count(std::string_view text, char byte) {
  const auto marks = [&](size_t at) { return dovrik_bytes16_load(&text[at]) == uint8_t(byte); };
  return dovrik_bytes16_count(text.size() / 16, marks) +
         std::count(text.end() - text.size() % 16, text.end(), byte);
}

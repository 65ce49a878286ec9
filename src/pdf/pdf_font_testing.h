// pdf/pdf_font_testing.h — a small TrueType file for tests.
#pragma once

#include <string>
#include <vector>

// 2000 units to the em. "A" to "D" are the glyphs 1 to 4, 1000 wide, and U+1F600 is glyph 3 too.
// Glyph 4 is composed of glyph 2 and of itself.
inline std::string dovrik_ttf_test_font() {
  const auto words = [](std::initializer_list<int> values) {
    std::string bytes;
    for (const int value : values) bytes.append({char(value >> 8), char(value)});
    return bytes;
  };
  const std::string simple = words({0, 0, 0, 500, 700, 0});
  const std::vector<std::pair<std::string, std::string>> tables = {
      {"head", words({1, 0, 0, 0, 0, 0, 0x5f0f, 0x3cf5, 0, 2000}) + std::string(16, 0) +
                   words({0, 0, 500, 700, 0, 0, 0, 0, 0})},
      {"hhea", words({1, 0, 800, -200}) + std::string(26, 0) + words({2})},
      {"maxp", words({0, 0x5000, 5})},
      {"hmtx", words({600, 0, 1000, 1, 2, 3, 4})},
      {"cmap", words({0, 2, 3, 1, 0, 20, 3, 10, 0, 52}) +
                   words({4, 32, 0, 4, 4, 1, 0, 'D', -1, 0, 'A', -1, 1 - 'A', 1, 0, 0}) +
                   words({12, 0, 0, 28, 0, 0, 0, 1, 1, 0xf600, 1, 0xf600, 0, 3})},
      {"loca", words({0, 6, 12, 18, 24, 35})},
      {"glyf", simple + simple + simple + simple + words({-1, 0, 0, 9, 9, 0x20, 2, 0, 0, 4, 0})},
      {"fpgm", "hint"},
      {"post", words({2, 0}) + std::string(40, 1)}};
  std::string directory = words({1, 0, int(tables.size()), 0, 0, 0}), data;
  for (const auto& [tag, bytes] : tables) {
    directory +=
        tag + words({0, 0, 0, int(12 + 16 * tables.size() + data.size()), 0, int(bytes.size())});
    data += bytes;
  }
  return directory + data;
}

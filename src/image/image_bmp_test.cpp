/*
 * Checks the BMP decoder on small files built in memory, then the encoder by decoding what it
 * wrote. A table row pairs a file with the start of the text expected from it, which is either the
 * samples or a negative error code. The round trips use generated pixels of 7 by 5, an odd width
 * that needs row padding at 1 and 3 channels.
 */
#include "image/image_bmp.h"

#include "base/byte_order.h"
#include "image/image_testing.h"

using namespace std::string_literals;

namespace {

// With a palette of the two colours "abc" and "xyz".
std::string bmp(int width, int height, int depth, int compression, const std::string& data) {
  // Headers of 54 bytes and a palette of 8 put the data at 62, the value stored at offset 10.
  // Entries are blue, green, red and a spare byte.
  std::string file = "BM" + std::string(52, 0) + "cba.zyx." + data;
  // The value at 26 fills two 16-bit fields: 1 below, the depth above.
  const std::pair<int, int> fields[] = {
      {10, 62},          {14, 40}, {18, width}, {22, height}, {26, depth << 16 | 1},
      {30, compression}, {46, 2}};
  for (const auto& [at, value] : fields) dovrik_store_le32(&file[at], value);
  return file;
}

}  // namespace

int test_image_bmp() {
  const struct {
    const char* what;
    std::string file, result;
  } cases[] = {
      {"bottom up", bmp(1, 2, 24, 0, "123.456."), "654321"},
      {"top down", bmp(1, -2, 24, 0, "123.456."), "321654"},
      {"alpha", bmp(2, 1, 32, 0, "123\000456a"s), "321\000654a"s},
      {"an unused fourth byte", bmp(1, 1, 32, 0, "123\0"s), "321\xff"},
      {"beyond the palette is black", bmp(2, 1, 8, 0, "\1\2.."), "xyz\0\0\0"s},
      {"runs, literals and jumps", bmp(3, 2, 8, 1, "\0\3\1\0\1\0\0\0\0\2\2\0\1\1\0\1"s),
       "abcabcxyzxyzabcxyz"},
      {"a run into the padding", bmp(1, 1, 8, 1, "\4\1"), "xyz"},
      {"a run beyond it", bmp(1, 1, 8, 1, "\5\1"), "-1180"},
      {"a cut literal", bmp(4, 1, 8, 1, "\0\4\1"s), "-1180"},
      {"cut rows", bmp(1, 2, 24, 0, "123."), "-1178"},
      {"bit fields", bmp(1, 1, 32, 3, "1234"), "-1177 BMP with bit fields"},
      {"the lowest height", bmp(1, INT32_MIN, 24, 0, ""), "-1177 pictures of more than"},
  };
  // The 3 are the round trips below, one for each channel count.
  dovrik_test_plan(std::size(cases) + 3);
  for (const auto& c : cases)
    dovrik_test_ok(dovrik_test_decode(dovrik_image_bmp_decode_memory, c.file).starts_with(c.result),
                   c.what);
  for (const int channels : {1, 3, 4}) {
    const std::string pixels = dovrik_test_pixels(7, 5, channels, 99);
    std::string expected;
    // Gray comes back as 3 equal channels, so its samples are expected three times.
    for (const char sample : pixels) expected.append(channels == 1 ? 3 : 1, sample);
    const std::string file = dovrik_test_encode(dovrik_image_bmp_encode_memory,
                                                dovrik_test_image(7, 5, channels, pixels));
    dovrik_test_ok(dovrik_test_decode(dovrik_image_bmp_decode_memory, file) == expected,
                   "there and back");
  }
  return dovrik_test_done();
}

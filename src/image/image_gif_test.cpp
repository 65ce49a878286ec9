// needs: giflib-tools
#include "image/image_gif.h"

#include "image/image_testing.h"

using namespace std::string_literals;

namespace {

// A screen of `width` × 1 with the colours "abc" and "xyz", and a frame of one row.
std::string gif(char width, char left, char frame_width, const std::string& codes,
                const std::string& before = "") {
  // Flag 0x80 announces a table of two colours. The 2 before the codes is the minimum code size,
  // so codes start with 3 bits, 4 clears and 5 ends.
  return "GIF89a"s + width + "\0\1\0\x80\0\0"s + "abcxyz" + before + ',' + left + "\0\0\0"s +
         frame_width + "\0\1\0\0\2"s + static_cast<char>(codes.size()) + codes + "\0;"s;
}

std::string decode(const std::string& file) {
  return dovrik_test_decode(dovrik_image_gif_decode_memory, file);
}

// Noise of the palette's own colours.
std::string exact_pixels(uint32_t width, uint32_t height) {
  // These levels survive the encoder's rounding, so a round trip can be compared byte by byte.
  std::string pixels;
  for (const uint8_t i : dovrik_test_pixels(width, height, 1, 256))
    for (const int level : {(i >> 5) * 36, (i >> 2 & 7) * 36, (i & 3) * 85})
      pixels += static_cast<char>(level);
  return pixels;
}

std::string encode(uint32_t width, uint32_t height, const std::string& pixels) {
  return dovrik_test_encode(dovrik_image_gif_encode_memory,
                            dovrik_test_image(width, height, 3, pixels));
}

}  // namespace

int test_image_gif() {
  // Codes are read from the lowest bit: 8C 01 is 4, 1, 6, where 6 is being defined; CC 01 is 4, 1,
  // 7, where 7 is one too far; 4C 01 is 4, 1, 5, which gives a single index.
  const struct {
    const char* what;
    std::string file, result;
  } cases[] = {
      {"a code that defines itself, and no end code", gif(3, 0, 3, "\x8c\1"), "xyzxyzxyz"},
      {"a code from the future", gif(3, 0, 3, "\xcc\1"), "-1190"},
      {"an early end", gif(2, 0, 2, "\x4c\1"), "-1190"},
      {"a frame on a larger screen", gif(3, 1, 1, "\x4c\1"), "\0\0\0\0xyz\xff\0\0\0\0"s},
      {"a frame beyond the screen", gif(1, 1, 1, "\x4c\1"), "\0\0\0\0xyz\xff"s},
      {"a transparent colour", gif(1, 0, 1, "\x4c\1", "!\xfe\1c\0!\xf9\4\1\0\0\1\0"s), "xyz\0"s},
      {"no frame", gif(1, 0, 1, "", ";"), "-1187"},
  };
  // Five more: the round trip, the width, the end code and two beside giflib.
  dovrik_test_plan(std::size(cases) + 5);
  for (const auto& c : cases) dovrik_test_ok(decode(c.file).starts_with(c.result), c.what);
  const std::string pixels = exact_pixels(131, 101), file = encode(131, 101, pixels);
  dovrik_test_ok(decode(file) == pixels, "there and back, through full tables");
  // One more than the 16 bits of a GIF width can hold.
  dovrik_test_ok(encode(65536, 1, pixels) == "-22", "too wide");

  // 255 different indexes: the 255th code is the last of nine bits, the end code has ten.
  uint8_t indexes[255], codes[800];
  size_t len = 0;
  for (int i = 0; i < 255; i++) indexes[i] = i;
  dovrik_image_gif_lzw_encode(indexes, 255, codes, sizeof codes, &len);
  // The clear code and 255 indexes take 256 × 9 bits, or 288 bytes. The end code 257 in ten bits
  // adds the bytes 1 and 1; in nine bits the second would be the same, but the decoder expects
  // ten. A capacity of 289 is one short.
  dovrik_test_ok(
      len == 290 && codes[288] == 1 && codes[289] == 1 &&
          dovrik_image_gif_lzw_encode(indexes, 255, codes, 289, &len) == DOVRIK_ERR_GIF_WRITE,
      "the end code and the capacity");
  if (dovrik_test_has_peer("gif2rgb")) {
    dovrik_test_ok(dovrik_test_peer("gif2rgb -1 -o out in && cat out", file) == pixels,
                   "gif2rgb reads ours");
    // The file must differ, or the tool's output would not test the row order.
    const std::string interlaced = dovrik_test_peer("giftool -i on < in", file);
    dovrik_test_ok(interlaced != file && decode(interlaced) == pixels, "giftool's interlaced file");
  } else {
    // Two skips keep the count planned above.
    for (int i = 0; i < 2; i++) dovrik_test_skip("beside giflib", "gif2rgb is missing");
  }
  return dovrik_test_done();
}

#include "image/image_png.h"

#include "base/byte_order.h"
#include "base/crc.h"
#include "compress/compress_zlib.h"
#include "image/image_testing.h"

using namespace std::string_literals;

namespace {

std::string chunk(const char* type, const std::string& data) {
  std::string all = "size" + (type + data) + "sum.";
  dovrik_store_be32(&all[0], data.size());
  dovrik_store_be32(&all[all.size() - 4], dovrik_crc32(~0u, &all[4], data.size() + 4));
  return all;
}

std::string head(uint32_t width, uint32_t height, char type, char depth = 8, char interlace = 0) {
  std::string fields = "wwwwhhhh"s + depth + type + "\0\0"s + interlace;
  dovrik_store_be32(&fields[0], width);
  dovrik_store_be32(&fields[4], height);
  return "\x89PNG\r\n\x1a\n" + chunk("IHDR", fields);
}

// A chunk for every byte of the stream.
std::string body(const std::string& rows) {
  const dovrik_arena_scope_t arena;
  uint8_t* packed;
  size_t len = 0;
  dovrik_compress_zlib_compress(rows.data(), rows.size(), arena, &packed, &len);
  std::string all;
  for (size_t i = 0; i < len; i++) all += chunk("IDAT", std::string(1, packed[i]));
  return all + chunk("IEND", "");
}

}  // namespace

int test_image_png() {
  const struct {
    const char* what;
    std::string file, result;
  } cases[] = {
      {"every filter", head(2, 4, 0) + chunk("tEXt", "a") + body("\1\2\3\2\1\1\3\1\1\4\1\1"),
       "\2\5\3\6\2\5\3\6"},
      {"a transparent gray", head(2, 1, 0) + chunk("tRNS", "\0a"s) + body("\0ab"s), "a\0b\xff"s},
      {"a transparent colour", head(2, 1, 2) + chunk("tRNS", "\0a\0b\0c"s) + body("\0abdabc"s),
       "abd\377abc\0"s},
      {"a palette", head(1, 1, 3), "-1162 PNG with a palette"},
      {"16 bits", head(1, 1, 0, 16), "-1162 PNG of other than 8 bits"},
      {"interlacing", head(1, 1, 0, 8, 1), "-1162 interlaced"},
      {"a huge size", head(~0u, ~0u, 6), "-1162 pictures of more than"},
      {"a wrong checksum", head(1, 1, 0).replace(19, 1, "\2"), "-1163"},
      {"no data", head(1, 1, 0) + chunk("IEND", ""), "-1164"},
      {"too little data", head(2, 1, 0) + body("\0a"s), "-1164"},
      {"too much data", head(1, 1, 0) + body("\0ab"s), "-1164"},
      {"an unknown filter", head(1, 1, 0) + body("\5a"), "-1164"},
      {"no PNG", "NOT A PNG FILE", "-1160"},
  };
  dovrik_test_plan(std::size(cases) + 4);
  for (const auto& c : cases)
    dovrik_test_ok(dovrik_test_decode(dovrik_image_png_decode_memory, c.file).starts_with(c.result),
                   c.what);
  for (uint32_t channels = 1; channels <= 4; channels++) {
    const std::string pixels = dovrik_test_pixels(33, 21, channels, 9);
    const dovrik_arena_scope_t arena;
    uint32_t w, h, c;
    uint8_t* back;
    dovrik_test_ok(
        dovrik_image_png_encode("a.png", 33, 21, channels,
                                dovrik_test_image(33, 21, channels, pixels).pixels) == 0 &&
            dovrik_image_png_decode("a.png", arena, &w, &h, &c, &back) == 0 && w == 33 &&
            dovrik_test_pixels_of(dovrik_image_view(w, h, c, back)) == pixels,
        "to a file and back");
  }
  return dovrik_test_done();
}

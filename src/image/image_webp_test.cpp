// needs: webp
#include "image/image_webp.h"

#include "base/byte_order.h"
#include "compress/bit_io.h"
#include "image/image_testing.h"

using namespace std::string_literals;

namespace {

std::string decode(const std::string& file) {
  return dovrik_test_decode(dovrik_image_webp_decode_memory, file);
}

// The digits are the bits that follow the header of a picture of 1 × `height`.
std::string webp(int height, const std::string& digits) {
  uint8_t stream[128] = {};
  dovrik_bit_writer_t<dovrik_bit_order_t::low_first> bits = {stream};
  // The fields go in low bits first: 8 of signature, 14 of width - 1 (0 here), 14 of height - 1
  // from bit 22, and 4 left at 0, which makes 40.
  bits.write(0x2F | (height - 1) << 22, 40);
  for (const char digit : digits)
    if (digit != ' ') bits.write(digit == '1', 1);
  // The unknown chunk says 1 byte but takes 2, since RIFF pads to even lengths; a decoder that
  // forgets this misses the VP8L chunk after it.
  return "RIFF....WEBPodd \1\0\0\0..VP8L\x70\0\0\0"s + std::string(stream, stream + 0x70);
}

// A code with a single word takes no bits per pixel, so after one 0 flag and these five codes the
// picture is complete at any size.
const std::string zero = "1000 ", black = "0 " + zero + zero + zero + zero + zero;

// Green has the words 0 for black and 1 for a copy of one pixel; the only distance is the neighbour
// above to the right, which in one column is 0 pixels back.
const std::string copying = "000  0 0000 000 100 000 100  1 000 01  0 1 1111111 1 0101011 0 " +
                            zero + zero + zero + "101 11000000 ";

}  // namespace

int test_image_webp() {
  const struct {
    const char* what;
    std::string file, result;
  } cases[] = {
      {"four transforms",
       webp(1, "101 100 000" + black + "110 000" + black + "111 00000000" + black + "0 0" + black),
       "\0\0\0"s},
      {"a repeated transform", webp(1, "101 101 0 0" + black), "-1197"},
      {"a distance below 1", webp(2, copying + "0 1"), std::string(6, 0)},
      {"a copy before the start", webp(2, copying + "1 0"), "-1199"},
      {"lossy", "RIFF....WEBPVP8 \0\0\0\0"s, "-1198 lossy"},
      {"animated", "RIFF....WEBPANMF\0\0\0\0"s, "-1197 animated"},
  };
  static constexpr struct {
    int channels, mask;
  } kinds[] = {{1, 0}, {1, 1}, {1, 3}, {1, 15}, {1, 255}, {2, 255}, {3, 0xE0}, {3, 255}, {4, 255}};
  // 6 cases, 2 results for each of 9 kinds, and the width: 25.
  dovrik_test_plan(std::size(cases) + 2 * std::size(kinds) + 1);
  for (const auto& c : cases) dovrik_test_ok(decode(c.file).starts_with(c.result), c.what);
  const bool peer = dovrik_test_has_peer("cwebp");
  for (const auto& kind : kinds) {
    std::string pixels = dovrik_test_pixels(131, 67, kind.channels, 5), expected;
    // Decoding yields at least three channels, so a grey sample is expected three times and its
    // alpha once. The masking also changes `pixels` itself, which must happen before they are
    // encoded below.
    for (size_t i = 0; i < pixels.size(); i++)
      expected.append(kind.channels < 3 && i % kind.channels == 0 ? 3 : 1, pixels[i] &= kind.mask);
    const std::string file = dovrik_test_encode(dovrik_image_webp_encode_memory,
                                                dovrik_test_image(131, 67, kind.channels, pixels));
    // In RIFF the last byte may be mere padding, so two are cut to reach the data itself.
    dovrik_test_ok(
        decode(file) == expected && decode(file.substr(0, file.size() - 2)).starts_with("-1197"),
        "there and back");
    // Both branches report one result, which keeps the plan true without the peer.
    if (peer)
      dovrik_test_ok(
          decode(dovrik_test_peer("cwebp -quiet -lossless -exact in -o -", file)) == expected,
          "through cwebp and back");
    else
      dovrik_test_skip("through cwebp and back", "cwebp is missing");
  }
  // One more than 2^14, the most that 14 bits of width - 1 can express.
  dovrik_test_ok(dovrik_test_encode(dovrik_image_webp_encode_memory,
                                    dovrik_test_image(16385, 1, 1, black)) == "-22",
                 "too wide");
  return dovrik_test_done();
}

/*
 * Checks the zlib container against streams spelled out in bytes, by round trips, and with one
 * decoder used repeatedly. The table covers header, trailer and data errors of the one-shot
 * decoder. The last part fills a small buffer several times, with a failure in between.
 */
#include "compress/compress_zlib.h"

#include "compress/codec_checks_testing.h"

using namespace dovrik_codec_testing;

int test_compress_zlib() {
  // 78 9D is 30877, 1 more than a multiple of 31, while 78 20 passes that test and fails for its
  // dictionary bit. In the damaged data, 03 02 opens a last block with fixed codes whose first
  // symbol copies 3 bytes from 1 back, before there is any output.
  static constexpr case_t cases[] = {
      {"a stream, and bytes behind it", "78 9C CB 48 CD C9 C9 07 00 06 2C 02 15 0A", 0, "hello"},
      {"no block at all is empty, not NULL", "78 9C 00 00 00 01", 0},
      {"another method", "73 00 03 00", DOVRIK_ERR_ZLIB_HEADER},
      {"a wrong check value", "78 9D 03 00 00 00 00 01", DOVRIK_ERR_ZLIB_HEADER},
      {"a preset dictionary", "78 20 00 00 00 00 03 00", DOVRIK_ERR_ZLIB_DICT},
      {"no trailer", "78 9C CB 48 CD C9 C9 07 00", DOVRIK_ERR_ZLIB_TRUNCATED},
      {"a wrong checksum", "78 9C CB 48 CD C9 C9 07 00 06 2C 02 EA", DOVRIK_ERR_ZLIB_CHECKSUM},
      {"damaged data", "78 9C 03 02 00 00 00 00 01", DOVRIK_ERR_ZLIB_DATA},
  };
  for (const case_t& c : cases)
    dovrik_test_ok(
        one_shot(dovrik_compress_zlib_decompress, bytes(c.input)) == result_t{c.rc, c.output},
        c.name);
  // 01 is a last, stored block, 00 00 its length, FF FF the complement, and 1 the Adler-32 of
  // nothing.
  dovrik_test_ok(one_shot(dovrik_compress_zlib_compress, {}).bytes ==
                     bytes("78 9C 01 00 00 FF FF 00 00 00 01"),
                 "the stream of nothing");
  check_round_trips(
      [](auto* arena, auto* out) { return dovrik_compress_zlib_writer(arena, out, 6); },
      dovrik_compress_zlib_reader);

  dovrik_arena_scope_t arena;
  dovrik_compress_zlib_decoder_t* decoder;
  dovrik_compress_zlib_decoder_alloc(arena, &decoder);
  const auto into_seven = [&](const char* text) {
    const std::string packed = one_shot(dovrik_compress_zlib_compress, text).bytes;
    char out[7];
    size_t len = 0;
    const int rc = dovrik_compress_zlib_decode(decoder, packed.data(), packed.size(), out, 7, &len);
    return result_t{rc, {out, len}};
  };
  // The eight characters of "too long" miss the room by one; "second!" fills it exactly.
  dovrik_test_ok(into_seven("first") == result_t{0, "first"} &&
                     into_seven("too long").rc == DOVRIK_ERR_COMPRESS_FULL &&
                     into_seven("second!") == result_t{0, "second!"},
                 "one decoder serves stream after stream, also after an error");
  return dovrik_test_done();
}

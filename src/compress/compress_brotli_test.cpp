// needs: brotli
#include "compress/compress_brotli.h"

#include "compress/codec_checks_testing.h"

using namespace dovrik_codec_testing;

int test_compress_brotli() {
  constexpr auto reader = dovrik_compress_brotli_reader;
  // Bytes in hex with text in quotes, the expected result, then the output. Where both forms fail,
  // the standard one's error is expected: 91 01 has a bad window size, though read as the old form
  // it would be truncated.
  static constexpr case_t cases[] = {
      {"a window of one bit", "10 00 10 'hi' 03", 0, "hi"},
      {"a window of four bits", "8B 00 80 'hi' 03", 0, "hi"},
      {"a window of seven bits", "21 04 00 04 'hi' 03", 0, "hi"},
      {"a window that doesn't exist", "91 01", DOVRIK_ERR_BROTLI_WINDOW},
      {"metadata is passed over", "AC 00 'xy' 08 00 08 'hi' 03", 0, "hi"},
      {"the old form", "08 00 08 'hi' 03", 0, "hi"},
      {"the old form of nothing", "03", 0},
      {"the old form, beginning like the standard one", "08 00 08 1F 'i' 03", 0, "\x1Fi"},
      {"a compressed meta-block", "00 00 00 00 00 00 00 00", DOVRIK_ERR_BROTLI_COMPRESSED},
      {"a fill bit", "0E", DOVRIK_ERR_BROTLI_RESERVED},
      {"a length with a needless nibble", "14 00 00 01 'hi' 03", DOVRIK_ERR_BROTLI_LENGTH},
      {"bytes behind the stream", "10 00 10 'hi' 03 00", DOVRIK_ERR_COMPRESS_TRAILING},
  };
  check_cases(reader, cases);
  check_room(dovrik_compress_brotli_decoder_alloc, dovrik_compress_brotli_decode,
             bytes(cases[0].input), cases[0].output);
  check_cuts(reader, encode(dovrik_compress_brotli_writer, "hello brotli"));
  check_round_trips(dovrik_compress_brotli_writer, reader);
  check_peer_reads("brotli -d", dovrik_compress_brotli_writer);

  const std::string mebibyte = noise(1 << 20), old_block = bytes("FA FF FF") + mebibyte;
  // FA FF FF is an old header: not the last, five nibbles, length FFFFF + 1, uncompressed. The
  // second block reaches beyond the head that the reader peeks at, so the old form must be
  // accepted although the head ends inside that block.
  dovrik_test_ok(decodes_to(reader, old_block + old_block + '\3', mebibyte + mebibyte),
                 "a large file in the old form");
  return dovrik_test_done();
}

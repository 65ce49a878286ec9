/*
 * Checks the Snappy codec against streams spelled out byte by byte, then against itself. The table
 * runs through the one-shot decoder, and two valid streams also go to the decoder that fills a
 * caller's buffer. Packed samples come back through the streaming reader.
 */
#include "compress/compress_snappy.h"

#include "compress/codec_checks_testing.h"

using namespace dovrik_codec_testing;

#define START "FF 06 00 00 'sNaPpY' "
#define CRC "E5 B0 8A C7 "  // of the digits 1 to 9

int test_compress_snappy() {
  // In the near copy, tag 10 is a literal of 0x10 / 4 + 1 = 5 bytes and tag 01 copies 4 bytes from
  // 2 back, so "lo" is repeated as "lolo".
  static constexpr case_t cases[] = {
      {"a near copy", "09 10 'Hello' 01 02", 0, "Hellololo"},
      {"a long literal, far copies", "07 F0 01 'ab' 0A 02 00 07 05 00 00 00", 0, "ababaab"},
      {"a distance of 0", "01 00 61 01 00", DOVRIK_ERR_SNAPPY_OFFSET},
      {"a length that is only claimed", "FF FF FF FF 07 00 41", DOVRIK_ERR_SNAPPY_LENGTH},
      {"a length of six bytes", "80 80 80 80 80 00", DOVRIK_ERR_SNAPPY_TRUNCATED},
      {"a literal that is cut", "05 10 'Hel'", DOVRIK_ERR_SNAPPY_TRUNCATED},
      {"padding and a stored chunk", START "FE 01 00 00 00 01 0D 00 00" CRC "'123456789'", 0,
       "123456789"},
      {"a wrong checksum", START "01 0D 00 00" CRC "'123456780'", DOVRIK_ERR_SNAPPY_CRC},
      {"a second identifier", START START, DOVRIK_ERR_SNAPPY_TRUNCATED},
  };
  for (const case_t& c : cases)
    dovrik_test_ok(
        one_shot(dovrik_compress_snappy_decompress, bytes(c.input)) == result_t{c.rc, c.output},
        c.name);
  for (const char* packed : {START "01 0D 00 00" CRC "'123456789'", "09 20 '123456789'"})
    check_room(dovrik_compress_snappy_decoder_alloc, dovrik_compress_snappy_decode_framed,
               bytes(packed), "123456789");

  bool back = true;
  for (const std::string& plain : samples())
    back &= decodes_to(dovrik_compress_snappy_reader,
                       one_shot(dovrik_compress_snappy_compress, plain).bytes, plain);
  dovrik_test_ok(back, "what is written is read back, in pieces of any size");
  // The zeros alone stay below 2^24 = 16777216; what is added around them exceeds it.
  dovrik_test_ok(one_shot(dovrik_compress_snappy_compress, std::string(16600000, 0)).rc == -EINVAL,
                 "a chunk beyond 24 bits is refused");
  return dovrik_test_done();
}

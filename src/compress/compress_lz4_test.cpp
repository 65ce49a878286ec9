// needs: lz4
#include "compress/compress_lz4.h"

#include "compress/codec_checks_testing.h"

using namespace dovrik_codec_testing;

#define MAGIC "04 22 4D 18 "
// A whole frame: flags and block size, their checksum 73, a block of 5 bytes whose top bit 80 says
// stored, and the end mark.
#define HELLO MAGIC "60 70 73 05 00 00 80 'hello' 00 00 00 00"

namespace {

void check_blocks() {
  // Distance 9 is one more than the dictionary's 8 bytes with nothing written yet. In the last
  // case one literal and a match of 15 + 0 + 4 make 20 bytes, more than the 16 of `out`.
  static constexpr case_t cases[] = {
      {"a match that overlaps itself", "20 'ab' 02 00", 0, "ababab"},
      {"a match from the dictionary into the output", "01 03 00 10 'X'", 0, "FGHFGX"},
      {"a match before the dictionary", "00 09 00 10 'Q'", DOVRIK_ERR_LZ4_OFFSET},
      {"a distance of 0", "10 'x' 00 00", DOVRIK_ERR_LZ4_OFFSET},
      {"a length without an end", "FF FF FF", DOVRIK_ERR_LZ4_TRUNCATED},
      {"too little room", "1F 'x' 01 00 00", DOVRIK_ERR_COMPRESS_FULL},
  };
  for (const case_t& c : cases) {
    const std::string block = bytes(c.input);
    char out[16];
    size_t len = 0;
    const int rc = dovrik_compress_lz4_decode_block(nullptr, block.data(), block.size(), "ABCDEFGH",
                                                    8, out, sizeof out, &len);
    // On an error `len` keeps its 0, so the output compares as empty.
    dovrik_test_ok(rc == c.rc && std::string(out, len) == c.output, c.name);
  }
  // The match has 15 + 255 + 255 + 0 + 4 = 529 bytes, and the literal before it makes 530.
  dovrik_test_ok(one_shot(dovrik_compress_lz4_decompress, bytes("1F 'x' 01 00 FF FF 00")).bytes ==
                     std::string(530, 'x'),
                 "a bare block of any yield");
}

}  // namespace

int test_compress_lz4() {
  constexpr auto reader = dovrik_compress_lz4_reader;
  // Flags 40 are version 1 without the bit for independent blocks. The size 01 00 40 00 is
  // 0x400001, one byte above 4 MiB.
  static constexpr case_t cases[] = {
      {"all frames are decoded", HELLO HELLO, 0, "hellohello"},
      {"bytes behind a frame", HELLO "00", DOVRIK_ERR_COMPRESS_TRAILING},
      {"a stream must have the magic", "50 'Hello'", DOVRIK_ERR_LZ4_MAGIC},
      {"linked blocks", MAGIC "40 70 DF 00 00 00 00", DOVRIK_ERR_LZ4_FLAGS},
      {"a wrong checksum of the header", MAGIC "60 70 74 00 00 00 00", DOVRIK_ERR_LZ4_CHECKSUM},
      {"a block above 4 MiB", MAGIC "60 70 73 01 00 40 00", DOVRIK_ERR_LZ4_BLOCK},
  };
  check_cases(reader, cases);
  check_blocks();
  // The second input is a bare block: token 50 means five literals, and the block ends without a
  // match.
  for (const char* packed : {HELLO, "50 'hello'"})
    check_room(dovrik_compress_lz4_decoder_alloc, dovrik_compress_lz4_decode_frame, bytes(packed),
               "hello");
  check_round_trips(dovrik_compress_lz4_writer, reader);

  // Flags 74 ask for checksums of both block and content. The 16 packed bytes hold "hello ", a
  // match of 24 at distance 6 and a last "hello".
  const std::string checked = bytes(
      "04 22 4D 18 74 40 BD 10 00 00 00 6F 68 65 6C 6C 6F 20 06 00 05 50 68 65 6C 6C 6F 72 "
      "20 B5 28 00 00 00 00 BD 9C D6 74 ");
  check_cuts(reader, checked);
  bool verified = decode(reader, checked).rc == 0;
  // The last byte belongs to the content's checksum. The ninth from the end belongs to the
  // block's, as 4 bytes of end mark and 4 of content checksum follow it.
  for (const size_t back : {1, 9})
    verified &= decode(reader, std::string(checked).replace(checked.size() - back, 1, "?")).rc ==
                DOVRIK_ERR_LZ4_CHECKSUM;
  dovrik_test_ok(verified, "the checksums of content and block are verified");
  // Flag 8 adds a size, here 10. The header's checksum is computed over the 10 bytes behind the
  // magic, then the blocks of HELLO follow without its 7 header bytes and yield only 5.
  std::string sized = bytes(MAGIC "68 70 0A 00 00 00 00 00 00 00");
  sized += static_cast<char>(dovrik_compress_lz4_xxh32(&sized[4], 10) >> 8);
  dovrik_test_ok(decode(reader, sized + bytes(HELLO).substr(7)).rc == DOVRIK_ERR_LZ4_CONTENT_SIZE,
                 "so is a size");

  check_peer_writes("lz4 -q -9 -B4 -BX", reader);
  check_peer_reads("lz4 -d", dovrik_compress_lz4_writer);
  // 5 MiB don't fit in one block, so the writer has to split them.
  if (const std::string large(5 << 20, 'x'); have_peer("lz4"))
    dovrik_test_ok(
        filter("lz4 -d", one_shot(dovrik_compress_lz4_compress, large).bytes).bytes == large,
        "blocks are cut at 4 MiB");
  return dovrik_test_done();
}

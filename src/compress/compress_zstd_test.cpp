// needs: zstd
#include "compress/compress_zstd.h"

#include "compress/codec_checks_testing.h"

using namespace dovrik_codec_testing;

// A frame opens with these four bytes; a descriptor, a window or size byte and the blocks follow.
#define MAGIC "28 B5 2F FD "
// A block header is three bytes, lowest first: bit 0 marks the last block, bits 1 and 2 are the
// type and the rest is the size. 29 00 00 is 41 = 5 << 3 | 1, so a last block, raw, of 5 bytes.
#define HELLO MAGIC "00 00 29 00 00 'Hello'"
#define SUMMED MAGIC "24 05 29 00 00 'Hello' 44 7D B2 75"

int test_compress_zstd() {
  constexpr auto reader = dovrik_compress_zstd_reader;
  // In the window case, 0B 20 00 is 0x200B, a run of 0x200B >> 3 = 1025 bytes, one more than the
  // 1024 that a window byte of 00 allows.
  static constexpr case_t cases[] = {
      {"all frames, raw and run", HELLO MAGIC "00 00 1B 00 00 'X'", 0, "HelloXXX"},
      {"a size, and a checksum for each frame", SUMMED SUMMED, 0, "HelloHello"},
      {"a wrong checksum", MAGIC "24 05 29 00 00 'Hallo' 44 7D B2 75", DOVRIK_ERR_ZSTD_CHECKSUM},
      {"bytes behind a frame", HELLO "00", DOVRIK_ERR_COMPRESS_TRAILING},
      {"no last block", MAGIC "00 00 28 00 00 'Hello'", DOVRIK_ERR_ZSTD_TRUNCATED},
      {"a wrong magic", "00 00 00 00 00", DOVRIK_ERR_ZSTD_MAGIC},
      {"the reserved bit", MAGIC "08 00 01 00 00", DOVRIK_ERR_ZSTD_RESERVED},
      {"a compressed block", MAGIC "00 00 15 00 00 00 00", DOVRIK_ERR_ZSTD_UNSUPPORTED},
      {"a block above its window", MAGIC "00 00 0B 20 00 'X'", DOVRIK_ERR_ZSTD_UNSUPPORTED},
  };
  check_cases(reader, cases);
  dovrik_test_ok(one_shot(dovrik_compress_zstd_decompress, bytes(cases[0].input)) ==
                     result_t{0, cases[0].output},
                 "all frames in one call");
  check_cuts(reader, bytes(SUMMED));
  check_round_trips(dovrik_compress_zstd_writer, reader);
  check_peer_reads("zstd -d", dovrik_compress_zstd_writer);
  if (have_peer("zstd")) {
    bool read = true;
    // The checksum takes in 32 bytes at a time, then 8, 4 and single ones: 31 and 32 lie on either
    // side of the first full step, and 47 leaves 15 = 8 + 4 + 3.
    for (const size_t len : {0, 31, 32, 47, 300001})  // the peer stores noise, under a checksum
      read &= decodes_to(reader, filter("zstd --check", noise(len)).bytes, noise(len));
    dovrik_test_ok(read, "we agree with zstd on checksums");
  }

  bool exact = dovrik_compress_zstd_max_compressed_size(SIZE_MAX) == 0;
  // 131072 bytes just fill one block; one byte more needs a second block with its own header.
  for (const size_t len : {0, 131072, 131073})
    exact &= one_shot(dovrik_compress_zstd_compress, noise(len)).bytes.size() ==
             dovrik_compress_zstd_max_compressed_size(len);
  dovrik_test_ok(exact, "the size is known beforehand");

  dovrik_arena_scope_t arena;
  dovrik_compress_zstd_decoder_t* decoder;
  dovrik_compress_zstd_encoder_t* encoder;
  dovrik_compress_zstd_decoder_alloc(arena, &decoder);
  dovrik_compress_zstd_encoder_alloc(3, arena, &encoder);
  // The block buffer has room for the 3 bytes of a block header and the 5 of the data, and no
  // more.
  char block[8], out[8];
  size_t len;
  dovrik_test_ok(
      dovrik_compress_zstd_decode(decoder, bytes(MAGIC "00 00").data(), 6, out, 8, &len) == 0 &&
          dovrik_compress_zstd_encode_block(encoder, arena, "Hello", 5, block, 8, &len) == 0 &&
          dovrik_compress_zstd_decode(decoder, block, len, out, 8, &len) == 0 &&
          std::string(out, len) == "Hello",
      "a frame goes on from call to call");
  dovrik_compress_zstd_decoder_reset(decoder);
  dovrik_test_ok(
      into_buffer(dovrik_compress_zstd_decode, decoder, bytes(SUMMED), 5) == result_t{0, "Hello"},
      "a reset makes way for the next");
  return dovrik_test_done();
}

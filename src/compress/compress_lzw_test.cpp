// needs: gzip ncompress
#include "compress/compress_lzw.h"

#include "compress/codec_checks_testing.h"

using namespace dovrik_codec_testing;

// Decodes codes written out by hand, takes data both ways, and compares with compress and gzip.
// The one-shot calls are held against bytes of the same table. The last part uses one encoder and
// one decoder for several calls, to show that nothing of an earlier stream stays in them.
int test_compress_lzw() {
  constexpr auto reader = dovrik_compress_lzw_reader;
  // Codes are nine bits, lowest bit first: 61 02 02 holds 97 and 257. In 61 04 02 the second is
  // 258, while 257 is the next entry.
  static constexpr case_t cases[] = {
      {"a header alone", "1F 9D 90", 0},
      {"a code that names the entry being made", "1F 9D 90 61 02 02", 0, "aaa"},
      {"a wrong magic", "1F 00 90 00", DOVRIK_ERR_LZW_MAGIC},
      {"codes of twelve bits", "1F 9D 8C 00 00", DOVRIK_ERR_LZW_FLAGS},
      {"no block mode", "1F 9D 10", DOVRIK_ERR_LZW_FLAGS},
      {"a first code that is no byte", "1F 9D 90 00 01", DOVRIK_ERR_LZW_CODE},
      {"a code not made yet", "1F 9D 90 61 04 02", DOVRIK_ERR_LZW_CODE},
      {"a clear code at the end", "1F 9D 90 61 00 02", DOVRIK_ERR_LZW_CODE},
  };
  check_cases(reader, cases);
  check_round_trips(dovrik_compress_lzw_writer, reader);
  check_peer_writes("compress -cf", reader);  // it clears its dictionary on the way
  check_peer_reads("gzip -d", dovrik_compress_lzw_writer);
  dovrik_test_ok(
      one_shot(dovrik_compress_lzw_compress, "aaa").bytes == bytes(cases[1].input) &&
          one_shot(dovrik_compress_lzw_decompress, bytes(cases[1].input)).bytes == "aaa" &&
          one_shot(dovrik_compress_lzw_decompress, bytes("1F 9D")).rc == -EINVAL,
      "both ways in one call");

  dovrik_arena_scope_t arena;
  dovrik_compress_lzw_encoder_t* encoder;
  dovrik_compress_lzw_decoder_t* decoder;
  dovrik_compress_lzw_encoder_alloc(arena, &encoder);
  dovrik_compress_lzw_decoder_alloc(arena, &decoder);
  char codes[16], back[2];
  size_t len, got;
  dovrik_compress_lzw_encode(encoder, "ABAB", 4, codes, sizeof codes, &len);
  // Had the entry 257 for "AB" outlived the first call, this would write that code, which a fresh
  // decoder refuses.
  dovrik_compress_lzw_encode(encoder, "AB", 2, codes, sizeof codes, &len);
  dovrik_test_ok(dovrik_compress_lzw_decode(decoder, codes, len, back, 1, &got) == -ENOSPC &&
                     got == 1 &&
                     dovrik_compress_lzw_decode(decoder, codes, len, back, 2, &got) == 0 &&
                     std::string(back, got) == "AB",
                 "encoder and decoder begin anew with every call");
  return dovrik_test_done();
}

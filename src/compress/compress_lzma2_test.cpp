// needs: xz-utils
#include "compress/compress_lzma2.h"

#include "compress/codec_checks_testing.h"
#include "compress/compress_xz.h"

using namespace dovrik_codec_testing;

namespace {

// Checks the chunk reader on chunks written out by hand, and the .xz reader on whole files.
// `check_chunks` also takes the buffer decoder through setting and losing its properties, and
// `check_container` starts from one fixed file, so neither has to run xz for its input. The
// comparisons with xz come after both, and the checks that build on its output come last, behind
// `have_peer`.
constexpr auto reader = dovrik_compress_xz_reader;

void check_chunks() {
  static constexpr case_t cases[] = {
      {"stored chunks", "01 00 04 'Hello' 02 00 00 '!' 00", 0, "Hello!"},
      {"a coded chunk", "E0 00 00 00 05 5D 00 30 7F FC 00 00 00", 0, "a"},
      {"no end mark", "01 00 01 'Hi'", DOVRIK_ERR_XZ_FORMAT},
      {"no reset at the start", "02 00 01 'Hi' 00", DOVRIK_ERR_XZ_FORMAT},
      {"no properties after a reset", "01 00 00 'a' A0 00 00 00 05 00 30 7F FC 00 00 00",
       DOVRIK_ERR_XZ_FORMAT},
      {"a chunk longer than its data", "E0 00 00 00 06 5D 00 30 7F FC 00 00 00 00",
       DOVRIK_ERR_LZMA_DATA},
      {"an unknown kind of chunk", "03 00 00 'a' 00", DOVRIK_ERR_LZMA2_BLOCK},
  };
  // Property 0 stands for a dictionary of 2 << 11 = 4096 bytes.
  check_cases([](auto* arena, auto* in) { return dovrik_compress_lzma2_reader(arena, in, 0); },
              cases);

  // The bare chunks follow the magic directly, with no block header to tell a dictionary's size.
  const std::string coded = bytes("FD '7zXZ' 00") + bytes(cases[1].input);
  dovrik_arena_scope_t arena;
  dovrik_compress_lzma2_decoder_t* decoder;
  dovrik_compress_lzma2_decoder_alloc(arena, &decoder);
  dovrik_test_ok(
      one_shot(dovrik_compress_lzma2_decompress, coded).rc == DOVRIK_ERR_XZ_FORMAT &&
          dovrik_compress_lzma2_set_props(decoder, 0) == 0 &&
          into_buffer(dovrik_compress_lzma2_decode, decoder, coded, 1) == result_t{0, "a"},
      "coded chunks behind the magic need the dictionary's size");
  dovrik_compress_lzma2_decoder_reset(decoder);
  dovrik_test_ok(
      into_buffer(dovrik_compress_lzma2_decode, decoder, coded, 1).rc == DOVRIK_ERR_XZ_FORMAT,
      "a reset forgets it");
}

void check_container() {
  const std::string plain = "hello hello hello hello hello hello";
  const std::string file = bytes(
      "FD 37 7A 58 5A 00 00 04 E6 D6 B4 46 02 00 21 01 0C 00 00 00 8F 98 41 9C E0 00 22 00 "
      "0C 5D 00 34 19 49 DB 85 5C 67 F5 7B 73 08 00 00 C6 06 DB F1 78 DB 4A F4 00 01 28 23 "
      "F3 6A BC DF 1F B6 F3 7D 01 00 00 00 00 04 59 5A ");
  dovrik_test_ok(decodes_to(reader, file + std::string(4, 0) + file + '\0', plain + plain),
                 "all streams are decoded, and zeros may follow");
  dovrik_test_ok(decode(reader, file + "x").rc == DOVRIK_ERR_COMPRESS_TRAILING, "nothing else may");
  check_cuts(reader, file);
  // The flips reach headers, index and footer as well as data, so the error differs by place and
  // only its sign is compared.
  bool noticed = true;
  for (size_t i = 0; i < file.size(); i++) {
    std::string damaged = file;
    damaged[i] ^= 4;
    noticed &= one_shot(dovrik_compress_lzma2_decompress, damaged).rc < 0;
  }
  dovrik_test_ok(noticed, "a wrong bit in any byte is noticed");
}

}  // namespace

int test_compress_lzma2() {
  check_chunks();
  check_container();
  check_peer_writes("xz -0", reader);
  check_peer_writes("xz -1 -T2 --block-size=100000 --check=crc32", reader);
  check_peer_writes("xz --lzma2=dict=4KiB,lc=0,lp=2,pb=0 --check=sha256", reader);
  if (!have_peer("xz")) return dovrik_test_done();

  // Noise does not shrink, so the first half is stored, and the second becomes matches 100000
  // bytes back. This rests on `noise` giving the same bytes for the same length.
  const std::string twice = noise(100000) + noise(100000);
  dovrik_test_ok(decodes_to(reader, filter("xz -1", twice).bytes, twice),
                 "matches reach into stored chunks");
  for (const std::string check : {"crc32", "crc64", "sha256"}) {
    // 999 bytes of noise are stored as they are, so byte 500 lies in plain data: the chunks still
    // parse, and the check alone can tell.
    std::string packed = filter("xz -0 --check=" + check, noise(999)).bytes;
    packed[500] ^= 1;
    dovrik_test_ok(decode(reader, packed).rc == DOVRIK_ERR_XZ_CRC,
                   (check + " is verified").c_str());
  }
  dovrik_test_ok(
      decode(reader, filter("xz --x86 --lzma2=preset=0", "a").bytes).rc == DOVRIK_ERR_XZ_FILTER,
      "a filter is refused as such");
  return dovrik_test_done();
}

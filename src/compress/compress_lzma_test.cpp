// needs: xz-utils
#include "compress/compress_lzma.h"

#include "compress/codec_checks_testing.h"

using namespace dovrik_codec_testing;

// Feeds the .lzma reader small files put together from these pieces: five bytes of properties,
// eight of size, then coded data. The same coded data, without a header, then goes through the raw
// reader and the buffer decoder. Files from xz add settings at the edge of what is allowed.
#define PROPS "5D 00 00 01 00 "
#define UNKNOWN "FF FF FF FF FF FF FF FF "
#define HELLO "00 24 19 49 98 6F 10 11 C8 5F E6 D5 8A 67 02 FD 7A FF FE E2 80 00"

int test_compress_lzma() {
  constexpr auto reader = dovrik_compress_lzma_reader;
  // In the last three cases, 0D is 13 = 9 * 1 + 4, so lc + lp is 5; the dictionaries are 255 bytes
  // and 64 MiB plus one.
  static constexpr case_t cases[] = {
      {"an unknown size ends at the marker", PROPS UNKNOWN HELLO, 0, "Hello World!"},
      {"a size and a marker", PROPS "0C 00 00 00 00 00 00 00" HELLO, 0, "Hello World!"},
      {"a size and no marker", PROPS "01 00 00 00 00 00 00 00 00 30 7F FC 00 00", 0, "a"},
      {"a size of 0 needs no data", PROPS "00 00 00 00 00 00 00 00", 0},
      {"a marker before the size", PROPS "0D 00 00 00 00 00 00 00" HELLO, DOVRIK_ERR_LZMA_DATA},
      {"data beyond the size", PROPS "05 00 00 00 00 00 00 00" HELLO, DOVRIK_ERR_LZMA_DATA},
      {"bytes behind the marker", PROPS UNKNOWN HELLO "00", DOVRIK_ERR_COMPRESS_TRAILING},
      {"a match before the start", PROPS UNKNOWN "00 C0 00 00 00 00 00 00",
       DOVRIK_ERR_LZMA_DISTANCE},
      {"too many context bits", "0D 00 00 01 00" UNKNOWN HELLO, DOVRIK_ERR_LZMA_PROPS},
      {"a dictionary too small", "5D FF 00 00 00" UNKNOWN HELLO, DOVRIK_ERR_LZMA_PROPS},
      {"a dictionary too large", "5D 01 00 00 04" UNKNOWN HELLO, DOVRIK_ERR_LZMA_PROPS},
  };
  check_cases(reader, cases);
  dovrik_test_ok(one_shot(dovrik_compress_lzma_decompress, bytes(cases[0].input)) ==
                     result_t{0, cases[0].output},
                 "a file in one call");
  check_cuts(reader, bytes(PROPS UNKNOWN HELLO));
  check_peer_writes("xz -Flzma -0", reader);
  // lc + lp and pb both sit at their limit of 4.
  check_peer_writes("xz -Flzma --lzma1=preset=1,dict=4KiB,lc=1,lp=3,pb=4", reader);

  // Four bytes follow the marker, and they may neither show up in the output nor count as used.
  const std::string data = bytes(HELLO "'more'");
  const auto bare = [](dovrik_arena_t* arena, dovrik_source_t* in) {
    return dovrik_compress_lzma_raw_reader(arena, in, {3, 0, 2, 4096}, 12);
  };
  dovrik_test_ok(decodes_to(bare, data, "Hello World!"), "bare data");

  dovrik_arena_scope_t arena;
  const dovrik_compress_lzma_props_t props = {3, 0, 2, 4096};
  dovrik_compress_lzma_decoder_t* decoder;
  dovrik_compress_lzma_decoder_alloc(arena, &props, &decoder);
  char out[64];
  size_t len, used;
  // The first call stops after 5 bytes for lack of room; the second starts over from the first
  // byte, runs to the marker and leaves the four bytes behind it.
  dovrik_test_ok(
      dovrik_compress_lzma_decode(decoder, data.data(), data.size(), out, 5, &len, &used, 1) == 0 &&
          len == 5 &&
          dovrik_compress_lzma_decode(decoder, data.data(), data.size(), out, 64, &len, &used, 1) ==
              0 &&
          std::string(out, len) == "Hello World!" && used == data.size() - 4,
      "a segment ends with the room or at its marker");
  return dovrik_test_done();
}

// .xz, .lzma, and bare LZMA2, which no checksum shields.
#include "codec_fuzz.h"
#include "compress/compress_lzma.h"
#include "compress/compress_lzma2.h"
#include "compress/compress_xz.h"

DOVRIK_FUZZ(input) {
  dovrik_fuzz_decoder(dovrik_compress_xz_reader, input);
  dovrik_fuzz_decoder(dovrik_compress_lzma_reader, input);
  dovrik_fuzz_decoder(
      [](auto* arena, auto* in) { return dovrik_compress_lzma2_reader(arena, in, 0); }, input);
}

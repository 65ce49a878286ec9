// DEFLATE, bare and in its two containers.
#include "codec_fuzz.h"
#include "compress/compress_deflate.h"
#include "compress/compress_gzip.h"
#include "compress/compress_zlib.h"

// Each of the three readers gets the input as packed data. Then the bare DEFLATE writer packs it
// as plain data, and its own reader must restore it.
DOVRIK_FUZZ(input) {
  dovrik_fuzz_decoder(dovrik_compress_deflate_reader, input);
  dovrik_fuzz_decoder(dovrik_compress_gzip_reader, input);
  dovrik_fuzz_decoder(dovrik_compress_zlib_reader, input);
  dovrik_fuzz_round_trip(
      [](auto* arena, auto* out) { return dovrik_compress_deflate_writer(arena, out, 6); },
      dovrik_compress_deflate_reader, input);
}

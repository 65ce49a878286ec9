// bzip2, both ways.
#include "codec_fuzz.h"
#include "compress/compress_bzip2.h"

// Arbitrary bytes go to the reader first; then the same bytes are packed and must come back
// unchanged.
DOVRIK_FUZZ(input) {
  dovrik_fuzz_decoder(dovrik_compress_bzip2_reader, input);
  dovrik_fuzz_round_trip(
      [](auto* arena, auto* out) { return dovrik_compress_bzip2_writer(arena, out, 1); },
      dovrik_compress_bzip2_reader, input);
}

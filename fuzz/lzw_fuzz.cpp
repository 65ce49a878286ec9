// .Z, both ways.
#include "codec_fuzz.h"
#include "compress/compress_lzw.h"

// Decodes the raw input, then packs the same bytes and requires them back.
DOVRIK_FUZZ(input) {
  dovrik_fuzz_decoder(dovrik_compress_lzw_reader, input);
  dovrik_fuzz_round_trip(dovrik_compress_lzw_writer, dovrik_compress_lzw_reader, input);
}

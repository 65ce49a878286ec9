// Zstandard, LZ4, Snappy and Brotli; the bare blocks of LZ4 and Snappy too.
#include "codec_fuzz.h"
#include "compress/compress_brotli.h"
#include "compress/compress_lz4.h"
#include "compress/compress_snappy.h"
#include "compress/compress_zstd.h"

DOVRIK_FUZZ(input) {
  // Each reader gets the same bytes, whatever format they resemble, so the paths that refuse
  // foreign data run too.
  for (const auto reader : {dovrik_compress_zstd_reader, dovrik_compress_lz4_reader,
                            dovrik_compress_snappy_reader, dovrik_compress_brotli_reader})
    dovrik_fuzz_decoder(reader, input);
  // The room stays at 1000 bytes whatever the input claims. Return codes and `len` are not looked
  // at: the calls just have to come back.
  std::vector<char> out(1000);
  size_t len;
  dovrik_compress_lz4_decode_block(nullptr, input.data(), input.size(), "before", 6, out.data(),
                                   out.size(), &len);
  dovrik_compress_snappy_decode_block(nullptr, input.data(), input.size(), out.data(), out.size(),
                                      &len);
}

/*
 * Fills a row per codec with its names and entry points. Each row points at an error function
 * below, which passes the codec's own range of codes to the common text function and turns the
 * others away.
 */
#include "compress/codec_desc.h"

#include "compress/compress_brotli.h"
#include "compress/compress_lz4.h"

// `const` alone would make this local to the file; the `extern` declaration in the header gives it
// external linkage.
const dovrik_codec_desc_t dovrik_codec_brotli = {
    .name = "brotli",
    .suffix = ".br",
    .tar_suffix = ".tbr",
    .compress_command = "brotli",
    .decompress_command = "unbrotli",
    .cat_command = "brotlicat",
    .compress = dovrik_compress_brotli_compress,
    .decompress = dovrik_compress_brotli_decompress,
    .error_text = dovrik_brotli_error_text,
    .writer = dovrik_compress_brotli_writer,
    .reader = dovrik_compress_brotli_reader,
};

const dovrik_codec_desc_t dovrik_codec_lz4 = {
    .name = "lz4",
    .suffix = ".lz4",
    .tar_suffix = ".tlz4",
    .compress_command = "lz4",
    .decompress_command = "unlz4",
    .cat_command = "lz4cat",
    .compress = dovrik_compress_lz4_compress,
    .decompress = dovrik_compress_lz4_decompress,
    .error_text = dovrik_lz4_error_text,
    .writer = dovrik_compress_lz4_writer,
    .reader = dovrik_compress_lz4_reader,
};

const char* dovrik_brotli_error_text(int code) {
  // The codes run downwards, so the first bound is the upper one. A new code has to lie between
  // the two to get a text here.
  const bool own = code <= DOVRIK_ERR_BROTLI_TRUNCATED && code >= DOVRIK_ERR_BROTLI_WINDOW;
  return own ? dovrik_compress_error_text(code) : nullptr;
}

const char* dovrik_lz4_error_text(int code) {
  const bool own = code <= DOVRIK_ERR_LZ4_MAGIC && code >= DOVRIK_ERR_LZ4_CONTENT_SIZE;
  return own ? dovrik_compress_error_text(code) : nullptr;
}

// compress/codec_desc.h — the codecs whose commands differ in nothing but these rows.
#pragma once

#include "compress/compress.h"

struct dovrik_codec_desc_t {
  using one_shot_fn = int (*)(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                              size_t* out_len);

  const char* name;
  const char* suffix;
  const char* tar_suffix;
  const char* compress_command;
  const char* decompress_command;
  const char* cat_command;
  one_shot_fn compress;
  one_shot_fn decompress;
  const char* (*error_text)(int code);
  dovrik_sink_t* (*writer)(dovrik_arena_t* arena, dovrik_sink_t* out);
  dovrik_source_t* (*reader)(dovrik_arena_t* arena, dovrik_source_t* in);
};

extern const dovrik_codec_desc_t dovrik_codec_brotli, dovrik_codec_lz4;

// NULL for a code that is not the codec's own.
const char* dovrik_brotli_error_text(int code);
const char* dovrik_lz4_error_text(int code);

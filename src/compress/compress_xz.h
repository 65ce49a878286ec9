// compress/compress_xz.h — decodes .xz files. There is no encoder.
//
// A file is one stream or several, each of any number of blocks; all are decoded as one, and every
// checksum is verified. Zeros may follow a stream, anything else is DOVRIK_ERR_COMPRESS_TRAILING.
// Filters besides LZMA2 and dictionaries above 64 MiB are refused.
#pragma once

#include "compress/compress.h"

inline constexpr uint8_t dovrik_compress_xz_magic[6] = {0xFD, '7', 'z', 'X', 'Z', 0};

dovrik_source_t* dovrik_compress_xz_reader(dovrik_arena_t* arena, dovrik_source_t* in);

// ---- Whole inputs in memory: an .xz file, or its six bytes of magic followed by bare chunks.
// Without a dictionary's size from set_props, only stored chunks are read in the second form.

int dovrik_compress_lzma2_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                     uint8_t** out, size_t* out_len);

struct dovrik_compress_lzma2_decoder_t {
  uint32_t dict_size = 0;
};

int dovrik_compress_lzma2_decoder_alloc(dovrik_arena_t* arena,
                                        dovrik_compress_lzma2_decoder_t** out);
void dovrik_compress_lzma2_decoder_reset(dovrik_compress_lzma2_decoder_t* decoder);
int dovrik_compress_lzma2_set_props(dovrik_compress_lzma2_decoder_t* decoder, uint8_t property);

// Too little room is DOVRIK_ERR_XZ_FORMAT.
int dovrik_compress_lzma2_decode(dovrik_compress_lzma2_decoder_t* decoder, const void* in,
                                 size_t in_len, void* out, size_t out_cap, size_t* out_len);

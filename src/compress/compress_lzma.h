// compress/compress_lzma.h — decodes LZMA: .lzma files, and the bare data of ZIP and 7z members.
// There is no encoder. Memory is the dictionary's size, at most 64 MiB, as far as it gets filled.
#pragma once

#include "compress/compress.h"

inline constexpr uint32_t dovrik_compress_lzma_max_dict = 64 << 20;

struct dovrik_compress_lzma_props_t {
  uint32_t lc;  // bits of the byte before that choose a literal's model; lc + lp is at most 4
  uint32_t lp;  // bits of the position that do
  uint32_t pb;  // bits of the position that choose the other models, at most 4
  uint32_t dict_size;
};

// From the packed byte; or from five bytes, that and a dictionary size of at least 4096.
// DOVRIK_ERR_LZMA_PROPS for what is out of range.
int dovrik_compress_lzma_props_decode_byte(dovrik_compress_lzma_props_t* props, uint8_t byte,
                                           uint32_t dict_size);
int dovrik_compress_lzma_props_decode_5(dovrik_compress_lzma_props_t* props, const uint8_t* bytes);

// A .lzma file. Nothing may follow it.
dovrik_source_t* dovrik_compress_lzma_reader(dovrik_arena_t* arena, dovrik_source_t* in);

// Bare data that yields exactly `size` bytes, with or without an end marker; or, for
// dovrik_compress_unlimited, as many as come before the marker. It reads ahead, so `in`
// should end with the data.
dovrik_source_t* dovrik_compress_lzma_raw_reader(dovrik_arena_t* arena, dovrik_source_t* in,
                                                 const dovrik_compress_lzma_props_t& props,
                                                 uint64_t size);

// One-shot, for a .lzma file.
int dovrik_compress_lzma_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                    uint8_t** out, size_t* out_len);

// ---- Bare data, a whole segment a call, into a buffer of the caller

struct dovrik_compress_lzma_decoder_t;

int dovrik_compress_lzma_decoder_alloc(dovrik_arena_t* arena,
                                       const dovrik_compress_lzma_props_t* props,
                                       dovrik_compress_lzma_decoder_t** out);
// Forgets the models and the history.
void dovrik_compress_lzma_decoder_reset(dovrik_compress_lzma_decoder_t* decoder);

// Decodes with fresh models until `out` is full or the end marker comes. The history of earlier
// calls stays unless `reset_window` is set.
int dovrik_compress_lzma_decode(dovrik_compress_lzma_decoder_t* decoder, const void* in,
                                size_t in_len, void* out, size_t out_cap, size_t* out_len,
                                size_t* in_consumed, int reset_window);

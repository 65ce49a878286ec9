// compress/compress_lz4.h — LZ4 frames of independent blocks, and bare LZ4 blocks. What is written
// is stored, not compressed.
#pragma once

#include "compress/compress.h"

// Decodes all frames and verifies their checksums; anything else behind them is
// DOVRIK_ERR_COMPRESS_TRAILING.
dovrik_source_t* dovrik_compress_lz4_reader(dovrik_arena_t* arena, dovrik_source_t* in);
dovrik_sink_t* dovrik_compress_lz4_writer(dovrik_arena_t* arena, dovrik_sink_t* out);

// One-shot. An input without the magic of a frame is decoded as one bare block.
int dovrik_compress_lz4_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                   uint8_t** out, size_t* out_len);
int dovrik_compress_lz4_compress(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                                 size_t* out_len);

// XXH32 with seed 0, the format's checksum.
uint32_t dovrik_compress_lz4_xxh32(const void* data, size_t len);

// ---- Into a buffer of the caller. Nothing lasts from one call to the next.

struct dovrik_compress_lz4_decoder_t {};

int dovrik_compress_lz4_decoder_alloc(dovrik_arena_t* arena, dovrik_compress_lz4_decoder_t** out);

// `dict`, at most 64 KiB, counts as the bytes before the output.
int dovrik_compress_lz4_decode_block(dovrik_compress_lz4_decoder_t* decoder, const void* src,
                                     size_t src_len, const void* dict, size_t dict_len, void* out,
                                     size_t out_cap, size_t* out_len);
// Takes what decompress takes.
int dovrik_compress_lz4_decode_frame(dovrik_compress_lz4_decoder_t* decoder, const void* src,
                                     size_t src_len, void* out, size_t out_cap, size_t* out_len);

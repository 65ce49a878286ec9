// compress/compress_zstd.h — Zstandard frames (RFC 8878) of raw and run-length blocks. Compressed
// blocks are DOVRIK_ERR_ZSTD_UNSUPPORTED and never written.
#pragma once

#include "compress/compress.h"

// Decodes all frames and verifies their checksums; anything else behind them is
// DOVRIK_ERR_COMPRESS_TRAILING.
dovrik_source_t* dovrik_compress_zstd_reader(dovrik_arena_t* arena, dovrik_source_t* in);

// Writes one frame of raw blocks.
dovrik_sink_t* dovrik_compress_zstd_writer(dovrik_arena_t* arena, dovrik_sink_t* out);

// One-shot; a NULL input is -22. max_compressed_size is the length that compress will yield, 0 when
// that is beyond a size_t.
int dovrik_compress_zstd_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                    uint8_t** out, size_t* out_len);
int dovrik_compress_zstd_compress(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                                  size_t* out_len);
size_t dovrik_compress_zstd_max_compressed_size(size_t len);

// ---- Block by block, with buffers of the caller

struct dovrik_compress_zstd_decoder_t;

int dovrik_compress_zstd_decoder_alloc(dovrik_arena_t* arena, dovrik_compress_zstd_decoder_t** out);
void dovrik_compress_zstd_decoder_reset(dovrik_compress_zstd_decoder_t* decoder);

// Goes on with one frame. The input must end where a block does; 0 does not say that the frame has
// ended. Too little room is DOVRIK_ERR_ZSTD_TRUNCATED.
int dovrik_compress_zstd_decode(dovrik_compress_zstd_decoder_t* decoder, const void* in,
                                size_t in_len, void* out, size_t out_cap, size_t* out_len);

struct dovrik_compress_zstd_encoder_t {
  int level;  // 0 to 9, else 3; raw blocks are the same at any
};

int dovrik_compress_zstd_encoder_alloc(int level, dovrik_arena_t* arena,
                                       dovrik_compress_zstd_encoder_t** out);

// Writes up to 128 KiB as the last block of a frame; nothing for no data.
int dovrik_compress_zstd_encode_block(dovrik_compress_zstd_encoder_t* encoder, dovrik_arena_t*,
                                      const void* src, size_t len, void* out, size_t out_cap,
                                      size_t* out_len);

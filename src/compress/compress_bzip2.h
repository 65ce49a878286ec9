// compress/compress_bzip2.h — the bzip2 format. A file is one stream or several; all are decoded as
// one. Zeros may follow them, anything else is DOVRIK_ERR_COMPRESS_TRAILING. Randomised blocks,
// which nothing has written since 1999, are refused.
#pragma once

#include "compress/compress.h"

dovrik_source_t* dovrik_compress_bzip2_reader(dovrik_arena_t* arena, dovrik_source_t* in);

// Blocks hold 100,000 bytes for each level; a level outside 1 to 9 is 6.
dovrik_sink_t* dovrik_compress_bzip2_writer(dovrik_arena_t* arena, dovrik_sink_t* out, int level);

// One-shot. compress_block is level 9 for at most 900,000 bytes (else -22); its result is never
// longer than compress_bound.
int dovrik_compress_bzip2_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                     uint8_t** out, size_t* out_len);
int dovrik_compress_bzip2_compress(const void* src, size_t len, int level, dovrik_arena_t* arena,
                                   uint8_t** out, size_t* out_len);
int dovrik_compress_bzip2_compress_block(const void* src, size_t len, dovrik_arena_t* arena,
                                         uint8_t** out, size_t* out_len);
constexpr size_t dovrik_compress_bzip2_compress_bound(size_t len) {
  return len + len / 10 + 4096;
}

// ---- Block by block, with buffers of the caller

struct dovrik_compress_bzip2_decoder_t;

int dovrik_compress_bzip2_decoder_alloc(dovrik_arena_t* arena,
                                        dovrik_compress_bzip2_decoder_t** out);
void dovrik_compress_bzip2_decoder_reset(dovrik_compress_bzip2_decoder_t* decoder);

// Goes on with one stream. The input must end where a block does; 0 does not say that the stream
// has ended. Too little room is DOVRIK_ERR_BZIP2_DATA.
int dovrik_compress_bzip2_decode(dovrik_compress_bzip2_decoder_t* decoder, const void* in,
                                 size_t in_len, void* out, size_t out_cap, size_t* produced);

struct dovrik_compress_bzip2_encoder_t {
  int level;
  uint32_t block_crc;  // of the block written last
};

int dovrik_compress_bzip2_encoder_alloc(int level, dovrik_arena_t* arena,
                                        dovrik_compress_bzip2_encoder_t** out);

// Writes one block without a stream around it, padded to whole bytes; nothing for no data. -22 when
// the data doesn't fit into a block, -12 when the block doesn't fit into `out`.
int dovrik_compress_bzip2_encode_block(dovrik_compress_bzip2_encoder_t* encoder,
                                       dovrik_arena_t* scratch, const void* data, size_t len,
                                       void* out, size_t out_cap, size_t* written);

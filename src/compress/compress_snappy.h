// compress/compress_snappy.h — the Snappy framing format and bare Snappy blocks. What is written is
// one chunk of literals.
#pragma once

#include "compress/compress.h"

// A framed stream, chunk by chunk; their checksums are verified.
dovrik_source_t* dovrik_compress_snappy_reader(dovrik_arena_t* arena, dovrik_source_t* in);

// One-shot. An input that doesn't begin like a framed stream is decoded as one bare block. To
// compress, the chunk's length must fit into 24 bits, else -22.
int dovrik_compress_snappy_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                      uint8_t** out, size_t* out_len);
int dovrik_compress_snappy_compress(const void* src, size_t len, dovrik_arena_t* arena,
                                    uint8_t** out, size_t* out_len);

// ---- Into a buffer of the caller. Nothing lasts from one call to the next.

struct dovrik_compress_snappy_decoder_t {};

int dovrik_compress_snappy_decoder_alloc(dovrik_arena_t* arena,
                                         dovrik_compress_snappy_decoder_t** out);

int dovrik_compress_snappy_decode_block(dovrik_compress_snappy_decoder_t* decoder, const void* src,
                                        size_t src_len, void* out, size_t out_cap, size_t* out_len);
// Takes what decompress takes.
int dovrik_compress_snappy_decode_framed(dovrik_compress_snappy_decoder_t* decoder, const void* src,
                                         size_t src_len, void* out, size_t out_cap,
                                         size_t* out_len);

// compress/compress_lzw.h — the .Z files of compress(1), in block mode with codes of up to 16 bits.
// The format has neither an end mark nor a checksum, so a cut file just yields less.
#pragma once

#include "compress/compress.h"

dovrik_source_t* dovrik_compress_lzw_reader(dovrik_arena_t* arena, dovrik_source_t* in);

// Keeps its dictionary once that is full.
dovrik_sink_t* dovrik_compress_lzw_writer(dovrik_arena_t* arena, dovrik_sink_t* out);

// One-shot. A NULL input is -22, and so is one of less than three bytes to decompress.
int dovrik_compress_lzw_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                   uint8_t** out, size_t* out_len);
int dovrik_compress_lzw_compress(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                                 size_t* out_len);

// ---- The codes without the header, a whole stream a call. With too little room the result is -28,
// and *out_len tells what did fit.

struct dovrik_compress_lzw_decoder_t;
struct dovrik_compress_lzw_encoder_t;

int dovrik_compress_lzw_decoder_alloc(dovrik_arena_t* arena, dovrik_compress_lzw_decoder_t** out);
void dovrik_compress_lzw_decoder_reset(dovrik_compress_lzw_decoder_t* decoder);
int dovrik_compress_lzw_decode(dovrik_compress_lzw_decoder_t* decoder, const void* in,
                               size_t in_len, void* out, size_t out_cap, size_t* out_len);

int dovrik_compress_lzw_encoder_alloc(dovrik_arena_t* arena, dovrik_compress_lzw_encoder_t** out);
void dovrik_compress_lzw_encoder_reset(dovrik_compress_lzw_encoder_t* encoder);
int dovrik_compress_lzw_encode(dovrik_compress_lzw_encoder_t* encoder, const void* src, size_t len,
                               void* out, size_t out_cap, size_t* out_len);

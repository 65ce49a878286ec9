// compress/compress_brotli.h — Brotli streams (RFC 7932) of uncompressed and metadata meta-blocks.
// Compressed ones are DOVRIK_ERR_BROTLI_COMPRESSED and never written. Nothing may follow a stream.
//
// Older files of this program lack the window size with which a stream begins. They are read too,
// where the standard reading fails before it yields anything.
#pragma once

#include "compress/bit_io.h"
#include "compress/compress.h"

dovrik_source_t* dovrik_compress_brotli_reader(dovrik_arena_t* arena, dovrik_source_t* in);
dovrik_sink_t* dovrik_compress_brotli_writer(dovrik_arena_t* arena, dovrik_sink_t* out);

// One-shot.
int dovrik_compress_brotli_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                      uint8_t** out, size_t* out_len);
int dovrik_compress_brotli_compress(const void* src, size_t len, dovrik_arena_t* arena,
                                    uint8_t** out, size_t* out_len);

// Takes 0 to 32 bits; DOVRIK_ERR_BROTLI_TRUNCATED when there are fewer.
int dovrik_compress_brotli_read_bits(dovrik_bit_reader_t<dovrik_bit_order_t::low_first>* reader,
                                     int n, uint32_t* value);

// ---- Into a buffer of the caller. Nothing lasts from one call to the next.

struct dovrik_compress_brotli_decoder_t {};

int dovrik_compress_brotli_decoder_alloc(dovrik_arena_t* arena,
                                         dovrik_compress_brotli_decoder_t** out);

int dovrik_compress_brotli_decode(dovrik_compress_brotli_decoder_t* decoder, const void* src,
                                  size_t src_len, void* out, size_t out_cap, size_t* out_len);

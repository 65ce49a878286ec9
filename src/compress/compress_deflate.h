// compress/compress_deflate.h — raw DEFLATE (RFC 1951). Reads every kind of block; writes stored
// blocks and the fixed code.
#pragma once

#include "compress/compress.h"

// Decodes one stream and takes not one byte of `in` beyond it. A stream that is cut is
// DOVRIK_ERR_DEFLATE_DATA, with the status of `in` at 0. What came before an error is delivered.
dovrik_source_t* dovrik_compress_deflate_reader(dovrik_arena_t* arena, dovrik_source_t* in);

// Makes such a reader ready for a further stream from `in`.
void dovrik_compress_deflate_reader_restart(dovrik_source_t* reader, dovrik_source_t* in);

// A container's checksum of the data, which follows the stream.
struct dovrik_compress_deflate_check_t {
  uint32_t start;
  uint32_t (*add)(uint32_t sum, const void* data, size_t len);
  int (*write)(dovrik_sink_t* out, uint32_t sum, uint64_t data_len);
};

// Level 0 and below stores, 1 is fastest, 9 and above smallest. What would grow is stored too.
// `check` must outlive the writer.
dovrik_sink_t* dovrik_compress_deflate_writer(
    dovrik_arena_t* arena, dovrik_sink_t* out, int level,
    const dovrik_compress_deflate_check_t* check = nullptr);

// One-shot. `consumed`, if given, gets the stream's length: what follows it is ignored. An empty
// input to decompress, and a NULL one to any of them, is -22.
int dovrik_compress_deflate_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                       uint8_t** out, size_t* out_len, size_t* consumed);
int dovrik_compress_deflate_compress_level(const void* src, size_t len, dovrik_arena_t* arena,
                                           uint8_t** out, size_t* out_len, int level);
int dovrik_compress_deflate_compress(const void* src, size_t len, dovrik_arena_t* arena,
                                     uint8_t** out, size_t* out_len);  // level 6

// ---- For a caller that is handed its input and owns the output buffer

struct dovrik_compress_deflate_decoder_t;

int dovrik_compress_deflate_decoder_alloc(dovrik_arena_t* arena,
                                          dovrik_compress_deflate_decoder_t** out);
void dovrik_compress_deflate_decoder_reset(dovrik_compress_deflate_decoder_t* decoder);

// Decodes from in[*position] on, moves *position and sets *produced. 0: the stream has ended.
// DOVRIK_ERR_COMPRESS_FULL: call again with room. DOVRIK_ERR_DEFLATE_DATA: call again with more
// input, if there is any; damage gives this code too, but stays until a reset, like the others.
int dovrik_compress_deflate_decode(dovrik_compress_deflate_decoder_t* decoder, const void* in,
                                   size_t in_len, void* out, size_t out_cap, size_t* produced,
                                   size_t* position);

// The bits taken from the input and not used yet, the next one lowest: at most 32. Set them after a
// reset for a stream that begins within a byte.
void dovrik_compress_deflate_decoder_get_bits(const dovrik_compress_deflate_decoder_t* decoder,
                                              uint32_t* bits, int* count);
void dovrik_compress_deflate_decoder_set_bits(dovrik_compress_deflate_decoder_t* decoder,
                                              uint32_t bits, int count);

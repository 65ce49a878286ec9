// compress/compress_zlib.h — the zlib container (RFC 1950), as in PNG and PDF: two bytes of header,
// DEFLATE, an Adler-32. Preset dictionaries are not supported. What follows a stream is ignored.
#pragma once

#include "compress/compress.h"

// Decodes one stream and takes nothing of `in` beyond it. Errors of the DEFLATE data keep their own
// codes. What came before an error is delivered.
dovrik_source_t* dovrik_compress_zlib_reader(dovrik_arena_t* arena, dovrik_source_t* in);

// Levels as for DEFLATE.
dovrik_sink_t* dovrik_compress_zlib_writer(dovrik_arena_t* arena, dovrik_sink_t* out, int level);

// 0 and the header's length, or DOVRIK_ERR_ZLIB_HEADER, _DICT or _TRUNCATED.
int dovrik_compress_zlib_check_header(const void* src, size_t len, size_t* header_len);

// One-shot; any error of the DEFLATE data is DOVRIK_ERR_ZLIB_DATA. A stream may grow a
// thousandfold: for foreign data, collect the reader with a limit instead.
int dovrik_compress_zlib_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                    uint8_t** out, size_t* out_len);
int dovrik_compress_zlib_compress_level(const void* src, size_t len, dovrik_arena_t* arena,
                                        uint8_t** out, size_t* out_len, int level);
int dovrik_compress_zlib_compress(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                                  size_t* out_len);  // level 6

// ---- Whole streams, one after another, into buffers of the caller

struct dovrik_compress_zlib_decoder_t;

int dovrik_compress_zlib_decoder_alloc(dovrik_arena_t* arena, dovrik_compress_zlib_decoder_t** out);
void dovrik_compress_zlib_decoder_reset(dovrik_compress_zlib_decoder_t* decoder);

// Errors as the reader's, and DOVRIK_ERR_COMPRESS_FULL.
int dovrik_compress_zlib_decode(dovrik_compress_zlib_decoder_t* decoder, const void* in,
                                size_t in_len, void* out, size_t out_cap, size_t* out_len);

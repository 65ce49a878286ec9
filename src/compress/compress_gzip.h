// compress/compress_gzip.h — the gzip format (RFC 1952). A file is one member or several; all are
// decoded as one. Zeros may follow them, anything else is DOVRIK_ERR_COMPRESS_TRAILING.
#pragma once

#include <cstdio>

#include "compress/compress.h"

struct dovrik_compress_gzip_header_t {  // what a member lacks is 0 or NULL
  uint8_t flags;                        // bit 0: probably text
  uint32_t mtime;
  uint8_t xfl;
  uint8_t os;
  const char* name;      // of a stream: its first 256 bytes
  const char* comment;   // of a stream: its first 512 bytes
  const uint8_t* extra;  // from the one-shot function only
  uint16_t extra_len;
  uint16_t header_crc;
};

// What a reader has seen so far.
struct dovrik_compress_gzip_info_t {
  bool header_read;
  dovrik_compress_gzip_header_t header;  // of the first member; its texts live in the arena
  uint64_t trailer;                      // of the last verified one: CRC-32 low, size high
};

// DOVRIK_ERR_GZIP_FORMAT is a wrong magic before `header_read`, and a wrong size after.
dovrik_source_t* dovrik_compress_gzip_reader(dovrik_arena_t* arena, dovrik_source_t* in);
const dovrik_compress_gzip_info_t& dovrik_compress_gzip_info(const dovrik_source_t* reader);

// Writes one member, with `name` unless that is NULL and with `mtime` as it is. Levels as for
// DEFLATE.
dovrik_sink_t* dovrik_compress_gzip_writer(dovrik_arena_t* arena, dovrik_sink_t* out,
                                           const char* name, uint32_t mtime, int level);

uint32_t dovrik_compress_gzip_crc32(const void* data, size_t len);

// One-shot. `header` and `trailer` may be NULL; the header points into `src`. To compress, an
// mtime of 0 means now.
int dovrik_compress_gzip_decompress(const void* src, size_t len, dovrik_arena_t* arena,
                                    uint8_t** out, size_t* out_len,
                                    dovrik_compress_gzip_header_t* header, uint64_t* trailer);
int dovrik_compress_gzip_compress(const void* src, size_t len, dovrik_arena_t* arena, uint8_t** out,
                                  size_t* out_len, const char* name, uint32_t mtime, int level);

// ---- On stdio streams, which stay the caller's. Whatever was opened must be closed.

struct dovrik_compress_gzip_encoder_t;

// An empty name is none, one above 255 bytes is -36; an mtime of 0 means now.
int dovrik_compress_gzip_encoder_open(FILE* file, const char* name, uint32_t mtime, int level,
                                      dovrik_compress_gzip_encoder_t** out);
int dovrik_compress_gzip_encoder_open_default(FILE* file, const char* name, uint32_t mtime,
                                              dovrik_compress_gzip_encoder_t** out);
int dovrik_compress_gzip_encoder_feed(dovrik_compress_gzip_encoder_t* encoder, const void* data,
                                      size_t len);
// Ends the member, flushes the stream and frees the encoder, also when it fails.
int dovrik_compress_gzip_encoder_close(dovrik_compress_gzip_encoder_t* encoder,
                                       uint64_t* deflate_size);

struct dovrik_compress_gzip_decoder_t;
using dovrik_compress_gzip_sink_fn = int (*)(const uint8_t* data, size_t len, void* user);
inline constexpr int dovrik_compress_gzip_done = 256;

// Reads the first header; its texts live until the close.
int dovrik_compress_gzip_decoder_open(FILE* file, dovrik_compress_gzip_header_t* header,
                                      dovrik_compress_gzip_decoder_t** out);
// Hands everything to `sink`, whose negative result ends the call. dovrik_compress_gzip_done when
// all is decoded and verified.
int dovrik_compress_gzip_decoder_read(dovrik_compress_gzip_decoder_t* decoder, size_t chunk_size,
                                      dovrik_compress_gzip_sink_fn sink, void* user);
// `trailer`, if given, gets that of the last verified member, 0 without one.
int dovrik_compress_gzip_decoder_close(dovrik_compress_gzip_decoder_t* decoder, uint64_t* trailer);

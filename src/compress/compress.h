// compress/compress.h — what all codecs share: error codes, sources, sinks.
//
// A decoder is a source that reads another source; an encoder is a sink that writes to another
// sink. So codecs stack, work in pieces, and need the same memory for any size of data:
//
//   dovrik_source_t* file = dovrik_source_from_fd(arena, fd);
//   dovrik_source_t* plain = dovrik_compress_gzip_reader(arena, file);
//   int rc = dovrik_source_pump(plain, dovrik_sink_to_fd(arena, 1));
//
// Whatever is made from an arena dies with it and needs no closing. Such a maker returns NULL when
// memory runs out or the source or sink it was given is NULL, and pump, collect and finish answer
// a NULL with -12: one check serves a whole stack.
//
// Results are 0, a code below, or a negative errno (-22 bad argument, -12 no memory, -4 the thread
// was interrupted). The one-shot functions of the codecs take (input, length, arena, out, out_len);
// their result is a block of the arena, never NULL, and is handed back only on success.
#pragma once

#include <cassert>
#include <cstddef>
#include <cstdint>

#include "base/arena.h"

enum : int {
  DOVRIK_ERR_COMPRESS_FULL = -105,       // the caller's buffer is too small
  DOVRIK_ERR_COMPRESS_LIMIT = -27,       // more came out than the caller allows
  DOVRIK_ERR_COMPRESS_TRAILING = -1049,  // foreign bytes follow the compressed data

  DOVRIK_ERR_LZW_MAGIC = -1050,
  DOVRIK_ERR_LZW_FLAGS = -1051,
  DOVRIK_ERR_LZW_CODE = -1052,

  DOVRIK_ERR_DEFLATE_DATA = -1055,
  DOVRIK_ERR_DEFLATE_HUFFMAN = -1056,
  DOVRIK_ERR_DEFLATE_DISTANCE = -1057,
  DOVRIK_ERR_DEFLATE_LENGTH = -1058,

  DOVRIK_ERR_BZIP2_MAGIC = -1060,
  DOVRIK_ERR_BZIP2_BLOCKSIZE = -1061,
  DOVRIK_ERR_BZIP2_DATA = -1062,
  DOVRIK_ERR_BZIP2_CRC = -1063,
  DOVRIK_ERR_BZIP2_HUFFMAN = -1064,
  DOVRIK_ERR_BZIP2_BWT = -1065,

  DOVRIK_ERR_GZIP_FORMAT = -1070,
  DOVRIK_ERR_GZIP_CRC = -1071,
  DOVRIK_ERR_GZIP_METHOD = -1072,
  DOVRIK_ERR_GZIP_FLAGS = -1073,
  DOVRIK_ERR_GZIP_TRUNCATED = -1074,

  DOVRIK_ERR_ZSTD_MAGIC = -1080,
  DOVRIK_ERR_ZSTD_RESERVED = -1081,
  DOVRIK_ERR_ZSTD_UNSUPPORTED = -1082,
  DOVRIK_ERR_ZSTD_CHECKSUM = -1085,
  DOVRIK_ERR_ZSTD_TRUNCATED = -1086,

  DOVRIK_ERR_XZ_MAGIC = -1090,
  DOVRIK_ERR_XZ_FORMAT = -1091,
  DOVRIK_ERR_LZMA2_BLOCK = -1092,
  DOVRIK_ERR_LZMA_PROPS = -1093,
  DOVRIK_ERR_XZ_FILTER = -1094,
  DOVRIK_ERR_LZMA_DISTANCE = -1095,
  DOVRIK_ERR_XZ_CRC = -1096,
  DOVRIK_ERR_LZMA_DATA = -1097,
  DOVRIK_ERR_XZ_DICTIONARY = -1098,

  DOVRIK_ERR_ZLIB_HEADER = -1110,
  DOVRIK_ERR_ZLIB_DICT = -1111,
  DOVRIK_ERR_ZLIB_CHECKSUM = -1112,
  DOVRIK_ERR_ZLIB_DATA = -1113,
  DOVRIK_ERR_ZLIB_TRUNCATED = -1114,

  DOVRIK_ERR_LZ4_MAGIC = -1120,
  DOVRIK_ERR_LZ4_FLAGS = -1121,
  DOVRIK_ERR_LZ4_BLOCK = -1122,
  DOVRIK_ERR_LZ4_OFFSET = -1123,
  DOVRIK_ERR_LZ4_TRUNCATED = -1124,
  DOVRIK_ERR_LZ4_CHECKSUM = -1125,
  DOVRIK_ERR_LZ4_DICT = -1126,
  DOVRIK_ERR_LZ4_CONTENT_SIZE = -1127,

  DOVRIK_ERR_SNAPPY_TRUNCATED = -1130,
  DOVRIK_ERR_SNAPPY_OFFSET = -1132,
  DOVRIK_ERR_SNAPPY_LENGTH = -1133,
  DOVRIK_ERR_SNAPPY_CRC = -1134,

  DOVRIK_ERR_BROTLI_TRUNCATED = -1140,
  DOVRIK_ERR_BROTLI_COMPRESSED = -1141,
  DOVRIK_ERR_BROTLI_LENGTH = -1142,
  DOVRIK_ERR_BROTLI_RESERVED = -1143,
  DOVRIK_ERR_BROTLI_WINDOW = -1144,
};

// Words for any code above or negative errno; never NULL.
const char* dovrik_compress_error_text(int code);

inline constexpr uint64_t dovrik_compress_unlimited = UINT64_MAX;

// ---- Sources

// Bytes that arrive piece by piece. A reader calls dovrik_source_fill, looks at [next, end) and
// moves `next` over what it has used; nothing is copied on the way. A piece is valid until the next
// one is fetched.
struct dovrik_source_t {
  const uint8_t* next = nullptr;
  const uint8_t* end = nullptr;
  // Sets next and end to a further piece and returns 1 (an empty piece is allowed), or returns 0 at
  // the end of the data, or an error. Not called again after either.
  int (*refill)(dovrik_source_t* self) = nullptr;
  int status = 1;      // what refill returned last: in a stack, it tells which layer failed
  uint64_t count = 0;  // bytes in all pieces so far

  size_t at_hand() const {
    assert(next <= end);
    return static_cast<size_t>(end - next);
  }
  uint64_t position() const { return count - at_hand(); }
};

// 1 when bytes are at hand, 0 at the end of the data, else an error, which stays. A decoder ends
// only after its checksums were right, so read it to its end.
int dovrik_source_fill(dovrik_source_t* source);

// Copies up to `len` bytes; *got is less only at the end of the data.
int dovrik_source_read(dovrik_source_t* source, void* buf, size_t len, size_t* got);

// Copy, drop or hand on exactly `len` bytes; the result is `cut` when the data ends before.
int dovrik_source_read_exact(dovrik_source_t* source, void* buf, size_t len, int cut);
int dovrik_source_skip(dovrik_source_t* source, uint64_t len, int cut);
struct dovrik_sink_t;
int dovrik_source_copy(dovrik_source_t* source, dovrik_sink_t* sink, uint64_t len, int cut);

// Hands all that is left to the sink, without finishing it. Stops with DOVRIK_ERR_COMPRESS_LIMIT
// rather than write more than `limit` bytes.
int dovrik_source_pump(dovrik_source_t* source, dovrik_sink_t* sink,
                       uint64_t limit = dovrik_compress_unlimited);

// All that is left, as one block of the arena; `limit` as above.
int dovrik_source_collect(dovrik_source_t* source, dovrik_arena_t* arena, uint8_t** out,
                          size_t* out_len, uint64_t limit = dovrik_compress_unlimited);

// Bytes in memory, which must outlive the source.
dovrik_source_t dovrik_source_from_memory(const void* data, size_t len);

// Reads a file or pipe from where it stands. The descriptor stays the caller's.
dovrik_source_t* dovrik_source_from_fd(dovrik_arena_t* arena, int fd);

// The same bytes as `in`, but the first piece holds at least `len` of them unless there are fewer:
// fill it once and look, to tell a format by its magic even in a pipe.
dovrik_source_t* dovrik_source_peek(dovrik_arena_t* arena, dovrik_source_t* in, size_t len);

// ---- Sinks

struct dovrik_sink_t {
  int (*write)(dovrik_sink_t* self, const uint8_t* data, size_t len) = nullptr;  // all, or an error
  int (*finish)(dovrik_sink_t* self) = nullptr;                                  // may stay NULL
  int status = 0;      // the first error: in a stack, it tells which layer failed
  uint64_t count = 0;  // bytes taken
};

// An error stays: every later write and the finish return it.
int dovrik_sink_write(dovrik_sink_t* sink, const void* data, size_t len);

// Ends the data: an encoder writes what it holds back and its trailer. Call it once. The sink below
// an encoder is not finished with it, so that more may follow there.
int dovrik_sink_finish(dovrik_sink_t* sink);

// Writes every piece at once. The descriptor stays the caller's.
dovrik_sink_t* dovrik_sink_to_fd(dovrik_arena_t* arena, int fd);

// Only counts.
dovrik_sink_t dovrik_sink_to_nowhere();

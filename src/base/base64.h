// base/base64.h — Base64 (RFC 4648) with padding, in the standard and the URL-safe alphabet.
//
// Decoders take both alphabets, skip line breaks, stop at the first "=" and accept missing padding.
#pragma once

#include <cstddef>
#include <string_view>

#include "base/arena.h"

// Returns the NUL-terminated text in the arena, "" for no data, NULL when memory runs out.
char* dovrik_base64_encode(dovrik_arena_t* arena, const void* data, size_t len, bool url_safe);

// Returns the decoded bytes, followed by a NUL, in the arena, and their number in *out_len (may be
// NULL). NULL for malformed text (with *out_len = (size_t)-1), without an arena and when memory
// runs out (with *out_len = 0).
void* dovrik_base64_decode(dovrik_arena_t* arena, std::string_view text, size_t* out_len);

// Decodes into a file, which is created or replaced. Returns 0 with the bytes written in *out_len
// (may be NULL); -22 for malformed text (with *out_len = (size_t)-1) or without a path, or the
// negated errno of the file operation that failed.
int dovrik_base64_decode_to_file(std::string_view text, const char* path, size_t* out_len);

// Encoder for data that arrives in pieces. Every initialised stream must be finished once.
struct dovrik_base64_stream_t {
  unsigned char pending[2];  // input that does not yet fill a group of three
  size_t pending_count;
  bool url_safe;
  bool failed;   // memory ran out; sticks
  char* buffer;  // heap, the text so far
  size_t length;
  size_t capacity;
};

// 0, -22 for NULL, -12 when memory runs out.
int dovrik_base64_stream_init(dovrik_base64_stream_t* stream, bool url_safe);

// 0, -22 for a NULL or failed stream or NULL data with a length, -12 when memory runs out.
int dovrik_base64_stream_update(dovrik_base64_stream_t* stream, const void* data, size_t len);

// Pads, copies the whole text into the arena as *out and releases the stream. With a NULL arena or
// `out` it only releases. 0, -22 for a NULL stream, -12 (with *out = NULL) when memory ran out.
int dovrik_base64_stream_final(dovrik_base64_stream_t* stream, dovrik_arena_t* arena, char** out);

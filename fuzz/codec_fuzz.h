// fuzz/codec_fuzz.h — what the targets of the codecs require.
#pragma once

#include "compress/codec_testing.h"
#include "fuzz.h"

// Fresh megabytes cost the sanitizer far more than a run does. So most runs share one block, which
// also leaves old bytes in a codec's buffers; a few get blocks of their own, with guarded ends.
inline dovrik_arena_t* dovrik_fuzz_codec_arena() {
  static const dovrik_arena_scope_t shared(128 << 20), guarded(8);
  static unsigned runs;
  dovrik_arena_t* arena = ++runs % 251 ? shared : guarded;
  dovrik_arena_reset(arena);
  return arena;
}

// The input gives the same result whole and byte by byte.
inline void dovrik_fuzz_decoder(dovrik_codec_testing::reader_fn reader, std::string_view input) {
  using dovrik_codec_testing::decode;
  constexpr uint64_t limit = 1 << 20;
  const auto whole = decode(reader, input, SIZE_MAX, limit, dovrik_fuzz_codec_arena());
  const auto bytewise = decode(reader, input, 1, limit, dovrik_fuzz_codec_arena());
  // With an error beyond the limit, which of the two is met first depends on the pieces.
  dovrik_fuzz_require(whole.bytes == bytewise.bytes && (whole.rc == 0) == (bytewise.rc == 0));
}

// The input comes back through a writer and its reader.
inline void dovrik_fuzz_round_trip(dovrik_codec_testing::writer_fn writer,
                                   dovrik_codec_testing::reader_fn reader, std::string_view input) {
  using namespace dovrik_codec_testing;
  const std::string packed = encode(writer, input, SIZE_MAX, dovrik_fuzz_codec_arena());
  const result_t back = decode(reader, packed, SIZE_MAX, input.size(), dovrik_fuzz_codec_arena());
  dovrik_fuzz_require(back.rc == 0 && back.bytes == input);
}

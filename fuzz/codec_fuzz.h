// fuzz/codec_fuzz.h — what the targets of the codecs require.
#pragma once

#include "compress/codec_testing.h"
#include "fuzz.h"

// The input gives the same result whole and byte by byte.
inline void dovrik_fuzz_decoder(dovrik_codec_testing::reader_fn reader, std::string_view input) {
  using dovrik_codec_testing::decode;
  constexpr uint64_t limit = 1 << 20;
  const auto whole = decode(reader, input, SIZE_MAX, limit),
             bytewise = decode(reader, input, 1, limit);
  // With an error beyond the limit, which of the two is met first depends on the pieces.
  dovrik_fuzz_require(whole.bytes == bytewise.bytes && (whole.rc == 0) == (bytewise.rc == 0));
}

// The input comes back through a writer and its reader.
inline void dovrik_fuzz_round_trip(dovrik_codec_testing::writer_fn writer,
                                   dovrik_codec_testing::reader_fn reader, std::string_view input) {
  const auto back =
      dovrik_codec_testing::decode(reader, dovrik_codec_testing::encode(writer, input));
  dovrik_fuzz_require(back.rc == 0 && back.bytes == input);
}

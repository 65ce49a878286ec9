// compress/codec_testing.h — what the tests and the fuzz targets of the codecs share.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "compress/codec_support.h"

namespace dovrik_codec_testing {

using reader_fn = dovrik_source_t* (*)(dovrik_arena_t*, dovrik_source_t*);
using writer_fn = dovrik_sink_t* (*)(dovrik_arena_t*, dovrik_sink_t*);

struct result_t {
  int rc = 0;
  std::string bytes = "";
  bool operator==(const result_t&) const = default;
};

// Hands out its data in pieces, each in a heap block of its own so that a sanitizer sees who reads
// beyond one or keeps it.
struct pieces_t : dovrik_source_t {
  std::string_view rest;
  size_t size;
  std::vector<uint8_t> piece;

  pieces_t(std::string_view data, size_t piece_size) : rest(data), size(piece_size) {
    refill = [](dovrik_source_t* source) {
      auto* self = static_cast<pieces_t*>(source);
      const std::string_view now = self->rest.substr(0, self->size);
      if (now.empty()) return 0;
      self->piece = std::vector<uint8_t>(now.begin(), now.end());
      self->rest.remove_prefix(now.size());
      return dovrik_source_offer(self, self->piece.data(), now.size());
    };
  }
};

// The bytes are those of a success only.
inline result_t decode(reader_fn reader, std::string_view data, size_t piece = SIZE_MAX,
                       uint64_t limit = dovrik_compress_unlimited,
                       dovrik_arena_t* arena = dovrik_arena_scope_t()) {
  pieces_t in(data, piece);
  dovrik_heap_sink_t out;
  const int rc = dovrik_source_pump(reader(arena, &in), &out, limit);
  return {rc, rc ? "" : std::string(out.bytes.view())};
}

inline std::string encode(writer_fn writer, std::string_view data, size_t piece = SIZE_MAX,
                          dovrik_arena_t* arena = dovrik_arena_scope_t()) {
  pieces_t in(data, piece);
  dovrik_heap_sink_t out;
  dovrik_sink_t* sink = writer(arena, &out);
  if (dovrik_source_pump(&in, sink) || dovrik_sink_finish(sink)) return "failed";
  return std::string(out.bytes.view());
}

// Calls a one-shot function; `more` are its arguments behind the usual five.
template <class F, class... More>
result_t one_shot(F function, std::string_view data, More... more) {
  dovrik_arena_scope_t arena;
  uint8_t* out = nullptr;
  size_t len = 0;
  const int rc = function(data.data(), data.size(), arena, &out, &len, more...);
  return {rc, out ? std::string(reinterpret_cast<char*>(out), len) : rc ? "" : "NULL"};
}

// Calls a decode function that fills the caller's buffer, here of `room` bytes.
template <class F, class Decoder>
result_t into_buffer(F function, Decoder* decoder, std::string_view data, size_t room) {
  std::vector<char> out(room);
  size_t len = 0;
  const int rc = function(decoder, data.data(), data.size(), out.data(), room, &len);
  return {rc, rc ? "" : std::string(out.data(), len)};
}

// "1F 8B 'text' 00" as bytes.
inline std::string bytes(std::string_view written) {
  std::string result;
  for (size_t i = 0; i < written.size(); i++) {
    if (written[i] == '\'')
      while (written[++i] != '\'') result += written[i];
    else if (written[i] != ' ')
      result += static_cast<char>(std::stoi(std::string(written.substr(i++, 2)), nullptr, 16));
  }
  return result;
}

inline std::string noise(size_t len, uint32_t state = 0x12345678) {
  std::string result(len, 0);
  for (char& c : result) c = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
  return result;
}

// Skewed letters, runs, and repeats at all distances: every path of a codec gets work.
inline std::string prose(size_t len) {
  std::string result = "The quick brown fox. ";
  uint32_t state = 1;
  const auto random = [&] { return (state = state * 1664525 + 1013904223) >> 8; };
  while (result.size() < len) {
    const uint32_t kind = random() % 16;
    if (kind < 10) {
      result += static_cast<char>(kind ? 'a' + __builtin_clz(random() | 1) : random());
      continue;
    }
    const size_t reach = std::min<size_t>(result.size(), size_t{2} << random() % 17);
    const size_t distance = 1 + random() % reach;
    for (size_t n = 3 + random() % (random() % 32 ? 12 : 400); n > 0; n--)
      result += result[result.size() - distance];
  }
  return result.substr(0, len);
}

// Empty, tiny, and larger than the codecs' buffers: compressible, not at all, and extremely.
inline std::vector<std::string> samples() {
  return {"", "x", prose(3000), prose(300000) + noise(300001) + std::string(600000, 0) + prose(99)};
}

}  // namespace dovrik_codec_testing

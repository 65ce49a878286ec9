// crypto/pq/shake_stream.h — a SHAKE over several byte strings, as the schemes of this room write
// their hashes.
#pragma once

#include <initializer_list>
#include <span>

#include "crypto/hash/sha3.h"

class dovrik_shake_stream_t {
 public:
  using parts_t = std::initializer_list<std::span<const uint8_t>>;

  // `bits` is 128 or 256. The two differ only in how they start.
  dovrik_shake_stream_t(int bits, parts_t parts) {
    (bits == 128 ? dovrik_shake128_init : dovrik_shake256_init)(&ctx_);
    for (const auto& part : parts) dovrik_shake256_absorb(&ctx_, part.data(), part.size());
    dovrik_shake256_finalize(&ctx_);
  }

  void read(uint8_t* out, size_t len) { dovrik_shake256_squeeze(&ctx_, out, len); }

  // The next 1 to 8 bytes as a little-endian number.
  uint64_t number(size_t len) {
    uint8_t bytes[8];
    read(bytes, len);
    uint64_t value = 0;
    while (len > 0) value = value << 8 | bytes[--len];
    return value;
  }

 private:
  dovrik_sha3_ctx_t ctx_;
};

// The first `len` bytes of SHAKE256; `out` may be one of the parts.
inline void dovrik_shake256_parts(dovrik_shake_stream_t::parts_t parts, uint8_t* out, size_t len) {
  dovrik_shake_stream_t(256, parts).read(out, len);
}

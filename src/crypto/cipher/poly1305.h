// crypto/cipher/poly1305.h — the Poly1305 authenticator (RFC 8439, 2.5) beneath chacha20.h.
#pragma once

#include <cstddef>
#include <cstdint>

// A number modulo p = 2^130 - 5, not fully reduced.
struct dovrik_poly1305_number_t {
  unsigned __int128 low;
  uint64_t top;  // the few bits from 128 on
};

class dovrik_poly1305_t {
 public:
  explicit dovrik_poly1305_t(const uint8_t key[32]);

  // A short last block is filled with zeros if `padded`, and else ends the message.
  void add(const void* data, size_t len, bool padded);
  void finish(uint8_t tag[16]) const;

 private:
  void add_blocks(const uint8_t* p, size_t blocks, uint64_t bit_128);

  unsigned __int128 r_, s_;
  dovrik_poly1305_number_t sum_ = {};
};

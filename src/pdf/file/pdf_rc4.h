// pdf/file/pdf_rc4.h — the RC4 stream cipher, which older encrypted files need. It is broken: use
// it to read, never to protect.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_rc4_t {
  uint8_t s[256];
  uint8_t i, j;
};

// Without a key the keystream is all zeros.
void dovrik_rc4_init(dovrik_rc4_t* state, const uint8_t* key, size_t key_len);

// Calls continue one keystream. `in` may be `out`, or NULL for the bare keystream.
void dovrik_rc4_crypt(dovrik_rc4_t* state, const uint8_t* in, uint8_t* out, size_t len);

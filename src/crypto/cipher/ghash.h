// crypto/cipher/ghash.h — the universal hash of GCM (NIST SP 800-38D, 6.4), over whole blocks.
#pragma once

#include <cstddef>
#include <cstdint>

// Field elements are blocks read as big-endian numbers: [0] is the low half, [1] the high one.
struct dovrik_ghash_t {
  uint64_t powers[8][2];  // H to H^8, each divided by x
  uint64_t sum[2];
};

void dovrik_ghash_init(dovrik_ghash_t* ghash, const uint8_t h[16]);
void dovrik_ghash_absorb(dovrik_ghash_t* ghash, const uint8_t* data, size_t blocks);

// Writes the hash and starts a new one under the same key.
void dovrik_ghash_take(dovrik_ghash_t* ghash, uint8_t out[16]);

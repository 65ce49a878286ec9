// crypto/hash/hash2.h — SHA-1 (FIPS 180-4) and unkeyed BLAKE2s (RFC 7693).
//
// Streaming: init, any number of updates, final; after final the context must be initialised again.
// `data` may be null when `len` is 0. Collisions of SHA-1 can be made: it serves old formats only.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_sha1_ctx_t {
  uint32_t state[5];
  uint64_t bit_count;  // of the blocks compressed so far
  uint32_t buffered;
  uint8_t block[64];
};

void dovrik_sha1_init(dovrik_sha1_ctx_t* ctx);
void dovrik_sha1_update(dovrik_sha1_ctx_t* ctx, const void* data, size_t len);
void dovrik_sha1_final(dovrik_sha1_ctx_t* ctx, uint8_t out[20]);
void dovrik_sha1(const void* data, size_t len, uint8_t out[20]);

struct dovrik_blake2s_ctx_t {
  uint32_t h[8];
  uint64_t byte_count;  // of the blocks compressed so far
  uint8_t block[64];
  uint64_t buffered;  // a full block waits: it may be the last
  uint64_t outlen;
};

// `outlen` is the length of the digest, 1 to 32; any other value means 32.
void dovrik_blake2s_init(dovrik_blake2s_ctx_t* ctx, size_t outlen);
void dovrik_blake2s_update(dovrik_blake2s_ctx_t* ctx, const void* data, size_t len);
void dovrik_blake2s_final(dovrik_blake2s_ctx_t* ctx, uint8_t* out);
void dovrik_blake2s(const void* data, size_t len, uint8_t out[32]);

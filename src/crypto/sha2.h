// crypto/sha2.h — SHA-224, SHA-256, SHA-384 and SHA-512 (FIPS 180-4).
//
// Streaming: init, any number of updates, final; after final the context must be initialised again.
// Contexts are plain records owned by the caller, nothing is allocated, and each thread may hash
// with a context of its own. `data` may be null when `len` is 0.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_sha256_ctx_t {  // SHA-224 and SHA-256
  uint32_t state[8];
  uint64_t bit_count;  // of the blocks compressed so far, without the buffered bytes
  uint32_t buffered;
  uint8_t block[64];
};

struct dovrik_sha512_ctx_t {  // SHA-384 and SHA-512
  uint64_t state[8];
  uint64_t bit_count_lo, bit_count_hi;
  uint32_t buffered;
  uint8_t block[128];
};

void dovrik_sha224_init(dovrik_sha256_ctx_t* ctx);
void dovrik_sha256_init(dovrik_sha256_ctx_t* ctx);
void dovrik_sha384_init(dovrik_sha512_ctx_t* ctx);
void dovrik_sha512_init(dovrik_sha512_ctx_t* ctx);

void dovrik_sha224_update(dovrik_sha256_ctx_t* ctx, const void* data, size_t len);
void dovrik_sha256_update(dovrik_sha256_ctx_t* ctx, const void* data, size_t len);
void dovrik_sha384_update(dovrik_sha512_ctx_t* ctx, const void* data, size_t len);
void dovrik_sha512_update(dovrik_sha512_ctx_t* ctx, const void* data, size_t len);

// Write 28, 32, 48 and 64 bytes.
void dovrik_sha224_final(dovrik_sha256_ctx_t* ctx, uint8_t* out);
void dovrik_sha256_final(dovrik_sha256_ctx_t* ctx, uint8_t* out);
void dovrik_sha384_final(dovrik_sha512_ctx_t* ctx, uint8_t* out);
void dovrik_sha512_final(dovrik_sha512_ctx_t* ctx, uint8_t* out);

// Write a digest as lower-case hexadecimal text and a NUL: 57, 65, 97 and 129 bytes.
void dovrik_sha224_to_hex(const uint8_t* digest, char* out);
void dovrik_sha256_to_hex(const uint8_t* digest, char* out);
void dovrik_sha384_to_hex(const uint8_t* digest, char* out);
void dovrik_sha512_to_hex(const uint8_t* digest, char* out);

// Hash `len` bytes at once, straight to hexadecimal text of the same sizes.
void dovrik_sha224_hex(const void* data, size_t len, char* out);
void dovrik_sha256_hex(const void* data, size_t len, char* out);
void dovrik_sha384_hex(const void* data, size_t len, char* out);
void dovrik_sha512_hex(const void* data, size_t len, char* out);

// crypto/hash/sha3.h — the hashes SHA3-224 to SHA3-512 and the extendable outputs SHAKE128 and
// SHAKE256 (FIPS 202).
//
// Contexts belong to the caller; nothing is allocated, nothing can fail, and the order of calls is
// not checked. `data` may be null when `len` is 0.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_sha3_ctx_t {
  uint64_t state[25];
  size_t rate;  // bytes taken or given between two permutations
  size_t pos;   // within those
  int squeezing;
};

// A hash is init, any number of updates, and final, which writes 28, 32, 48 or 64 bytes.
void dovrik_sha3_224_init(dovrik_sha3_ctx_t* ctx);
void dovrik_sha3_256_init(dovrik_sha3_ctx_t* ctx);
void dovrik_sha3_384_init(dovrik_sha3_ctx_t* ctx);
void dovrik_sha3_512_init(dovrik_sha3_ctx_t* ctx);
void dovrik_sha3_224_update(dovrik_sha3_ctx_t* ctx, const void* data, size_t len);
void dovrik_sha3_256_update(dovrik_sha3_ctx_t* ctx, const void* data, size_t len);
void dovrik_sha3_384_update(dovrik_sha3_ctx_t* ctx, const void* data, size_t len);
void dovrik_sha3_512_update(dovrik_sha3_ctx_t* ctx, const void* data, size_t len);
void dovrik_sha3_224_final(dovrik_sha3_ctx_t* ctx, uint8_t* out);
void dovrik_sha3_256_final(dovrik_sha3_ctx_t* ctx, uint8_t* out);
void dovrik_sha3_384_final(dovrik_sha3_ctx_t* ctx, uint8_t* out);
void dovrik_sha3_512_final(dovrik_sha3_ctx_t* ctx, uint8_t* out);

// Write a digest as lower-case hexadecimal text and a NUL: 57, 65, 97 and 129 bytes.
void dovrik_sha3_224_to_hex(const uint8_t* digest, char* out);
void dovrik_sha3_256_to_hex(const uint8_t* digest, char* out);
void dovrik_sha3_384_to_hex(const uint8_t* digest, char* out);
void dovrik_sha3_512_to_hex(const uint8_t* digest, char* out);

// Hash `len` bytes at once, straight to such text.
void dovrik_sha3_224_hex(const void* data, size_t len, char* out);
void dovrik_sha3_256_hex(const void* data, size_t len, char* out);
void dovrik_sha3_384_hex(const void* data, size_t len, char* out);
void dovrik_sha3_512_hex(const void* data, size_t len, char* out);

// A SHAKE is init, any number of absorbs, finalize, and any number of squeezes.
void dovrik_shake128_init(dovrik_sha3_ctx_t* ctx);
void dovrik_shake128_absorb(dovrik_sha3_ctx_t* ctx, const void* data, size_t len);
void dovrik_shake128_finalize(dovrik_sha3_ctx_t* ctx);
void dovrik_shake128_squeeze(dovrik_sha3_ctx_t* ctx, uint8_t* out, size_t len);
void dovrik_shake256_init(dovrik_sha3_ctx_t* ctx);
void dovrik_shake256_absorb(dovrik_sha3_ctx_t* ctx, const void* data, size_t len);
void dovrik_shake256_finalize(dovrik_sha3_ctx_t* ctx);
void dovrik_shake256_squeeze(dovrik_sha3_ctx_t* ctx, uint8_t* out, size_t len);

// All four in one.
void dovrik_shake128(const void* data, size_t len, uint8_t* out, size_t out_len);
void dovrik_shake256(const void* data, size_t len, uint8_t* out, size_t out_len);

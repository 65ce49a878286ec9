// crypto/hmac.h — HMAC (RFC 2104) over the SHA-2 hashes.
//
// Streaming: init, any number of updates, final; call init again for the next code, also with the
// same key. Contexts belong to the caller; nothing is allocated and nothing can fail.
#pragma once

#include <cstddef>
#include <cstdint>

#include "crypto/sha2.h"

// Hash ids. Any other id means SHA-256.
enum : uint32_t {
  DOVRIK_HMAC_SHA224 = 0,
  DOVRIK_HMAC_SHA256 = 1,
  DOVRIK_HMAC_SHA384 = 2,
  DOVRIK_HMAC_SHA512 = 3,
};

struct dovrik_hmac_ctx_t {
  uint32_t id;
  uint64_t block_len, digest_len;
  union {
    dovrik_sha256_ctx_t sha256;
    dovrik_sha512_ctx_t sha512;
  } hash;
  uint8_t key_xor_opad[128];
};

size_t dovrik_hmac_block_len(uint32_t id);   // 64 or 128
size_t dovrik_hmac_digest_len(uint32_t id);  // 28, 32, 48 or 64

// `key` may be null when `key_len` is 0.
void dovrik_hmac_init(dovrik_hmac_ctx_t* ctx, uint32_t id, const void* key, size_t key_len);
void dovrik_hmac_update(dovrik_hmac_ctx_t* ctx, const void* data, size_t len);
// Writes dovrik_hmac_digest_len(id) bytes.
void dovrik_hmac_final(dovrik_hmac_ctx_t* ctx, uint8_t* out);

// All three in one; `out` may be the memory of `key` or `data`.
void dovrik_hmac_compute(uint32_t id, const void* key, size_t key_len, const void* data,
                         size_t data_len, uint8_t* out);

// Writes 2 * len lower-case hexadecimal digits and a NUL.
void dovrik_hmac_to_hex(const uint8_t* bytes, size_t len, char* out);

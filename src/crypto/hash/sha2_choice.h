// crypto/hash/sha2_choice.h — a SHA-2 digest by the number with which signatures and TLS choose it.
#pragma once

#include "crypto/sha2.h"

// `hash` is 0, 1 or 2 for SHA-256, SHA-384 or SHA-512. Returns the bytes written: 0 for any other.
inline size_t dovrik_sha2_digest(int hash, const void* data, size_t len, uint8_t* out) {
  auto run = [&](auto ctx, auto init, auto update, auto final, size_t size) {
    init(&ctx);
    update(&ctx, data, len);
    final(&ctx, out);
    return size;
  };
  if (hash == 0)
    return run(dovrik_sha256_ctx_t{}, dovrik_sha256_init, dovrik_sha256_update, dovrik_sha256_final,
               32);
  if (hash == 1)
    return run(dovrik_sha512_ctx_t{}, dovrik_sha384_init, dovrik_sha384_update, dovrik_sha384_final,
               48);
  if (hash == 2)
    return run(dovrik_sha512_ctx_t{}, dovrik_sha512_init, dovrik_sha512_update, dovrik_sha512_final,
               64);
  return 0;
}

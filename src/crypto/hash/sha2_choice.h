// crypto/hash/sha2_choice.h — a SHA-2 digest by the number with which signatures and TLS choose it.
#pragma once

#include <initializer_list>
#include <string_view>

#include "crypto/secret.h"
#include "crypto/sha2.h"

// Of the pieces, one after another. `hash` is 0, 1 or 2 for SHA-256, SHA-384 or SHA-512. Returns
// the bytes written: 0 for any other.
inline size_t dovrik_sha2_digest(int hash, std::initializer_list<std::string_view> pieces,
                                 uint8_t* out) {
  auto run = [&](auto ctx, auto init, auto update, auto final, size_t size) {
    init(&ctx);
    for (const std::string_view piece : pieces) update(&ctx, piece.data(), piece.size());
    final(&ctx, out);
    dovrik_secret_wipe(ctx);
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

inline size_t dovrik_sha2_digest(int hash, const void* data, size_t len, uint8_t* out) {
  return dovrik_sha2_digest(hash, {{static_cast<const char*>(data), len}}, out);
}

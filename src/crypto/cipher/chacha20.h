// crypto/cipher/chacha20.h — the ChaCha20 stream cipher, the Poly1305 authenticator and the
// authenticated encryption made of both (RFC 8439).
//
// Operations return 0 or one of the codes below, and write nothing when they fail. Buffers may be
// null where their length is 0. A nonce must never serve twice under one key.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr int DOVRIK_ERR_CHACHA_ARG = -1150;  // a null pointer, or too much data
inline constexpr int DOVRIK_ERR_CHACHA_TAG = -1151;

// Encrypts or decrypts in place, from block `counter` on. Data that would make the counter wrap is
// refused.
int dovrik_chacha20_crypt(const uint8_t key[32], const uint8_t nonce[12], uint32_t counter,
                          uint8_t* data, size_t len);

// `key` authenticates one message only.
int dovrik_poly1305_mac(const uint8_t key[32], const void* msg, size_t len, uint8_t tag[16]);

// AAD and payload, each rounded up to 16, have at most 65,520 bytes together. `in` and `out` may be
// the same buffer.
int dovrik_chacha20_poly1305_seal(const uint8_t key[32], const uint8_t nonce[12], const void* aad,
                                  size_t aad_len, const uint8_t* in, size_t len, uint8_t* out,
                                  uint8_t tag[16]);
int dovrik_chacha20_poly1305_open(const uint8_t key[32], const uint8_t nonce[12], const void* aad,
                                  size_t aad_len, const uint8_t* in, size_t len,
                                  const uint8_t tag[16], uint8_t* out);

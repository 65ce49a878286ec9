// crypto/pubkey/ed25519.h — key agreement with X25519 (RFC 7748) and signatures with pure Ed25519
// (RFC 8032).
//
// A private key or seed is any 32 bytes from dovrik_random_strong. Operations return 0 or a code
// below; a message must not be null, even when it is empty. Any thread may call at any time.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr int DOVRIK_ERR_ED25519_ARG = -1140;
inline constexpr int DOVRIK_ERR_ED25519_VERIFY = -1141;  // also a malformed public key
inline constexpr int DOVRIK_ERR_X25519_ARG = -1142;

int dovrik_x25519_public_key(const uint8_t priv[32], uint8_t pub[32]);

// A peer can force a secret of all zeros; a protocol that minds must look for it.
int dovrik_x25519_shared(const uint8_t priv[32], const uint8_t peer[32], uint8_t out[32]);

int dovrik_ed25519_public_key(const uint8_t seed[32], uint8_t pub[32]);
int dovrik_ed25519_sign(const uint8_t seed[32], const void* msg, size_t msg_len, uint8_t sig[64]);

// Checks the equation without the cofactor.
int dovrik_ed25519_verify(const uint8_t pub[32], const void* msg, size_t msg_len,
                          const uint8_t sig[64]);

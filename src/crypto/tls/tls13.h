// crypto/tls/tls13.h — HKDF (RFC 5869) and the key schedule of TLS 1.3 (RFC 8446, section 7).
//
// `hash` is 0 for SHA-256 and 1 for SHA-384; an output without a length has the hash's size.
// Operations return 0, -22 for a null pointer, or a code below. Salt, info, context, PSK, shared
// secret and the messages of `derive_secret` may be null when empty.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr int DOVRIK_ERR_TLS13_HASH = -1100;
inline constexpr int DOVRIK_ERR_TLS13_LENGTH = -1101;

size_t dovrik_tls13_hash_size(int hash);  // 32, 48, or 0 for an unknown hash

// Writes nothing for an unknown hash.
void dovrik_tls13_transcript_hash(int hash, const void* data, size_t len, uint8_t* out);

int dovrik_tls13_hkdf_extract(int hash, const void* salt, size_t salt_len, const void* ikm,
                              size_t ikm_len, uint8_t* prk);

// Gives at most 255 times the hash's size.
int dovrik_tls13_hkdf_expand(int hash, const uint8_t* prk, size_t prk_len, const void* info,
                             size_t info_len, uint8_t* out, size_t out_len);

// `label` comes without "tls13 ". Label and context have at most 246 bytes together.
int dovrik_tls13_hkdf_expand_label(int hash, const uint8_t* secret, size_t secret_len,
                                   const char* label, const void* context, size_t context_len,
                                   uint8_t* out, uint16_t out_len);

int dovrik_tls13_derive_secret(int hash, const uint8_t* secret, size_t secret_len,
                               const char* label, const void* messages, size_t messages_len,
                               uint8_t* out);

int dovrik_tls13_key_schedule(int hash, const void* psk, size_t psk_len, const void* ecdhe,
                              size_t ecdhe_len, uint8_t* early, uint8_t* handshake,
                              uint8_t* master);

int dovrik_tls13_finished_verify(int hash, const uint8_t* base_key, size_t base_key_len,
                                 const void* messages, size_t messages_len, uint8_t* out);

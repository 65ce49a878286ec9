// crypto/cipher/aes_gcm.h — authenticated encryption with AES-GCM (NIST SP 800-38D).
//
// Keys have 16, 24 or 32 bytes, IVs 1 to 16 and tags 12 to 16; an IV must never serve twice under
// one key. Results: 0; -22 for a refused argument or a call out of order, with nothing written; -1
// for a tag that does not match. `in` and `out` may be the same buffer.
#pragma once

#include <cstddef>
#include <cstdint>

#include "crypto/cipher/aes.h"
#include "crypto/cipher/ghash.h"

struct dovrik_aes_gcm_t {
  dovrik_aes_ctx_t aes;
  dovrik_ghash_t ghash;
  uint8_t counter[16];    // the next unused one
  uint8_t j0[16];         // the counter that masks the tag
  uint8_t keystream[16];  // of the payload's unfinished block
  uint8_t pending[16];    // the unfinished block of AAD or ciphertext
  uint64_t aad_bytes, payload_bytes;
  bool started, finished;
};

// A stream is init, any number of AAD calls, any number of updates in one direction, and final.
// How the data is cut into calls makes no difference. A message holds at most 2^36 - 32 bytes.
int dovrik_aes_gcm_init(dovrik_aes_gcm_t* gcm, const uint8_t* key, size_t key_len,
                        const uint8_t* iv, size_t iv_len);
int dovrik_aes_gcm_aad(dovrik_aes_gcm_t* gcm, const void* aad, size_t len);
int dovrik_aes_gcm_encrypt_update(dovrik_aes_gcm_t* gcm, const uint8_t* in, uint8_t* out,
                                  size_t len);
// What this writes must not be trusted before final has verified the tag.
int dovrik_aes_gcm_decrypt_update(dovrik_aes_gcm_t* gcm, const uint8_t* in, uint8_t* out,
                                  size_t len);
// Writes the tag, or with `verify` compares it.
int dovrik_aes_gcm_final(dovrik_aes_gcm_t* gcm, uint8_t* tag, size_t tag_len, bool verify);

// A whole message. `aad`, `in` and `out` may be null only where their length is 0. After a wrong
// tag `out` holds zeros.
int dovrik_aes_gcm_encrypt_oneshot(const uint8_t* key, size_t key_len, const uint8_t* iv,
                                   size_t iv_len, const void* aad, size_t aad_len,
                                   const uint8_t* in, size_t len, uint8_t* out, uint8_t* tag,
                                   size_t tag_len);
int dovrik_aes_gcm_decrypt_oneshot(const uint8_t* key, size_t key_len, const uint8_t* iv,
                                   size_t iv_len, const void* aad, size_t aad_len,
                                   const uint8_t* in, size_t len, uint8_t* out, const uint8_t* tag,
                                   size_t tag_len);

// crypto/cipher/aes.h — AES (FIPS 197) with keys of 16, 24 or 32 bytes, in the modes ECB, CBC and
// CTR (NIST SP 800-38A). None of these detects a change of the data; aes_gcm.h does.
//
// Every operation returns 0, or -22 for a null pointer, a wrong length or a context of the wrong
// direction, and has then written nothing. `in` and `out` may be the same buffer. No operation
// changes its context, and none pads.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_aes_ctx_t {
  uint8_t round_keys[15][16];
  uint8_t inverse_keys[15][16];  // of the equivalent inverse cipher; only for decryption
  int32_t rounds;                // 10, 12 or 14; 0 without a key
  bool encrypt;
};

// Sets a key up for one direction. A refused key leaves the context as it was.
int dovrik_aes_init(dovrik_aes_ctx_t* ctx, const uint8_t* key, size_t key_len, bool encrypt);

// Wipes the key. NULL is fine.
void dovrik_aes_reset(dovrik_aes_ctx_t* ctx);

int dovrik_aes_ecb_encrypt(const dovrik_aes_ctx_t* ctx, const uint8_t in[16], uint8_t out[16]);
int dovrik_aes_ecb_decrypt(const dovrik_aes_ctx_t* ctx, const uint8_t in[16], uint8_t out[16]);

// `len` is a multiple of 16 and not 0. To go on, pass the last ciphertext block as the next `iv`.
int dovrik_aes_cbc_encrypt(const dovrik_aes_ctx_t* ctx, const uint8_t iv[16], const uint8_t* in,
                           uint8_t* out, size_t len);
int dovrik_aes_cbc_decrypt(const dovrik_aes_ctx_t* ctx, const uint8_t iv[16], const uint8_t* in,
                           uint8_t* out, size_t len);

// Encrypts or decrypts any length, with a context of either direction. Only the last four bytes of
// the counter count, big-endian and modulo 2^32. `out_counter` (may be NULL) receives the first
// unused counter; a short last block uses up a whole one.
int dovrik_aes_ctr_crypt(const dovrik_aes_ctx_t* ctx, const uint8_t counter[16], const uint8_t* in,
                         uint8_t* out, size_t len, uint8_t* out_counter);

// Key set-up and one operation. Here `len` comes before `out`.
int dovrik_aes_ecb_encrypt_oneshot(const uint8_t* key, size_t key_len, const uint8_t in[16],
                                   uint8_t out[16]);
int dovrik_aes_ecb_decrypt_oneshot(const uint8_t* key, size_t key_len, const uint8_t in[16],
                                   uint8_t out[16]);
int dovrik_aes_cbc_encrypt_oneshot(const uint8_t* key, size_t key_len, const uint8_t iv[16],
                                   const uint8_t* in, size_t len, uint8_t* out);
int dovrik_aes_cbc_decrypt_oneshot(const uint8_t* key, size_t key_len, const uint8_t iv[16],
                                   const uint8_t* in, size_t len, uint8_t* out);
int dovrik_aes_ctr_oneshot(const uint8_t* key, size_t key_len, const uint8_t counter[16],
                           const uint8_t* in, size_t len, uint8_t* out);

// crypto/pq/ml_kem.h — key encapsulation with ML-KEM (FIPS 203).
//
// `level` 0, 1 and 2 are ML-KEM-512, -768 and -1024. Buffers have the sizes of the level's row; a
// shared secret has 32 bytes. Operations return 0, or DOVRIK_ERR_ML_KEM with nothing written for
// another level, a null pointer, a key that fails the standard's checks, or missing randomness.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr int DOVRIK_ERR_ML_KEM = -1160;

struct dovrik_ml_kem_params_t {
  int k, eta1, eta2, du, dv;
  size_t pk_len, sk_len, ct_len;
};

const dovrik_ml_kem_params_t* dovrik_ml_kem_get_params(unsigned level);  // NULL above 2

int dovrik_ml_kem_keygen(unsigned level, uint8_t* pk, uint8_t* sk);
int dovrik_ml_kem_encaps(unsigned level, const uint8_t* pk, uint8_t* ct, uint8_t* ss);

// A forged ciphertext is no error: it yields a secret that its sender can't know.
int dovrik_ml_kem_decaps(unsigned level, const uint8_t* ct, const uint8_t* sk, uint8_t* ss);

// The same with the caller's randomness, for known answers.
int dovrik_ml_kem_keygen_internal(unsigned level, const uint8_t d[32], const uint8_t z[32],
                                  uint8_t* pk, uint8_t* sk);
int dovrik_ml_kem_encaps_internal(unsigned level, const uint8_t* pk, const uint8_t m[32],
                                  uint8_t* ct, uint8_t* ss);

// The arithmetic beneath, modulo 3329. Results lie in [0, 3329), except that `cbd` gives -eta to
// eta from 64 * eta bytes. `invntt` also multiplies by 2^16.
void dovrik_ml_kem_poly_add(int16_t out[256], const int16_t a[256], const int16_t b[256]);
void dovrik_ml_kem_poly_sub(int16_t out[256], const int16_t a[256], const int16_t b[256]);
void dovrik_ml_kem_ntt(int16_t poly[256]);
void dovrik_ml_kem_invntt(int16_t poly[256]);
void dovrik_ml_kem_cbd(int16_t poly[256], const uint8_t* bytes, int eta);
uint16_t dovrik_ml_kem_compress(int16_t x, int d);
int16_t dovrik_ml_kem_decompress(uint16_t y, int d);

// crypto/pq/pqc.h — signatures that withstand quantum computers: ML-DSA (FIPS 204) and SLH-DSA
// (FIPS 205), both in their pure form.
//
// Keys and signatures have exactly the sizes of their parameter row. A message must not be null,
// even when it is empty. Operations return 0 or a code below, and write nothing when they fail.
#pragma once

#include <cstddef>
#include <cstdint>

// An unknown row, a null pointer, a malformed secret key, missing randomness.
inline constexpr int DOVRIK_ERR_ML_DSA_ARG = -1170;
inline constexpr int DOVRIK_ERR_ML_DSA_VERIFY = -1171;
inline constexpr int DOVRIK_ERR_ML_DSA_CONTEXT = -1172;  // longer than 255 bytes
inline constexpr int DOVRIK_ERR_SLH_DSA_ARG = -1180;
inline constexpr int DOVRIK_ERR_SLH_DSA_VERIFY = -1181;

struct dovrik_ml_dsa_params_t {
  int k, l, eta, tau, beta, gamma1, gamma2, omega;
  size_t ctilde_len, pk_len, sk_len, sig_len;
};

// Levels 0, 1 and 2 are ML-DSA-44, -65 and -87; NULL for any other.
const dovrik_ml_dsa_params_t* dovrik_ml_dsa_get_params(unsigned level);

int dovrik_ml_dsa_keygen(unsigned level, uint8_t* pk, uint8_t* sk);
int dovrik_ml_dsa_keygen_internal(unsigned level, const uint8_t seed[32], uint8_t* pk, uint8_t* sk);

// Deterministic, with the empty context. Signing takes about 120 KB of stack.
int dovrik_ml_dsa_sign(unsigned level, const uint8_t* sk, const void* msg, size_t msg_len,
                       uint8_t* sig);
// With a context (may be null when empty) and the caller's randomizer.
int dovrik_ml_dsa_sign_internal(unsigned level, const uint8_t* sk, const void* msg, size_t msg_len,
                                const void* ctx, size_t ctx_len, const uint8_t rnd[32],
                                uint8_t* sig);
int dovrik_ml_dsa_verify(unsigned level, const uint8_t* pk, const void* msg, size_t msg_len,
                         const void* ctx, size_t ctx_len, const uint8_t* sig);

struct dovrik_slh_dsa_params_t {
  int n, h, d, a, k;
  size_t pk_len, sk_len, sig_len;
};

// Rows 0 and 3 are SLH-DSA-SHAKE-128s, 1 is -128f, 2 and 4 are -256s; NULL for any other.
const dovrik_slh_dsa_params_t* dovrik_slh_dsa_get_params(unsigned index);

int dovrik_slh_dsa_keygen(unsigned index, uint8_t* pk, uint8_t* sk);
// The three seeds have n bytes each.
int dovrik_slh_dsa_keygen_internal(unsigned index, const uint8_t* sk_seed, const uint8_t* sk_prf,
                                   const uint8_t* pk_seed, uint8_t* pk, uint8_t* sk);

// Deterministic, with the empty context. The "s" rows take about a second to sign.
int dovrik_slh_dsa_sign(unsigned index, const uint8_t* sk, const void* msg, size_t msg_len,
                        uint8_t* sig);
int dovrik_slh_dsa_verify(unsigned index, const uint8_t* pk, const void* msg, size_t msg_len,
                          const uint8_t* sig);

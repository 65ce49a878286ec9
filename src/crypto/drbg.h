// crypto/drbg.h — HMAC-DRBG with SHA-256 (NIST SP 800-90A), a deterministic random bit generator.
//
// It stretches entropy that the caller brings; for plain random bytes take dovrik_random_strong of
// base/random.h. A generator belongs to one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr int DOVRIK_ERR_DRBG_RESEED_REQUIRED = -1048;

struct dovrik_drbg_t {  // zero-filled: not instantiated
  uint8_t key[32];
  uint8_t value[32];
  uint64_t reseed_counter;
  int instantiated;
};

// Seeds the generator. Each input may be null with length 0. Returns 0, or -22 for a null record.
int dovrik_drbg_instantiate(dovrik_drbg_t* d, const void* entropy, size_t entropy_len,
                            const void* nonce, size_t nonce_len, const void* personalization,
                            size_t personalization_len);

// Mixes fresh entropy in. Returns 0, or -22 when the generator was never instantiated.
int dovrik_drbg_reseed(dovrik_drbg_t* d, const void* entropy, size_t entropy_len,
                       const void* additional, size_t additional_len);

// Fills `out`. Returns 0; -22 for a null argument or a generator that was never instantiated;
// DOVRIK_ERR_DRBG_RESEED_REQUIRED, with `out` untouched, after 2^48 calls without a reseed.
int dovrik_drbg_generate(dovrik_drbg_t* d, void* out, size_t out_len, const void* additional,
                         size_t additional_len);

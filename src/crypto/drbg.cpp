/*
 * Stretches a seed into output with HMAC-SHA256 over a key and a value kept in the caller's
 * record. Seeding fills both with constants and mixes the inputs in; reseeding mixes into what is
 * there. Each request chains new values under one key, then replaces key and value. Seeding must
 * come first, as the other calls check its flag.
 */
#include "crypto/drbg.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <span>

#include "crypto/hmac.h"

namespace {

constexpr uint64_t reseed_interval = uint64_t(1) << 48;

using input_t = std::span<const uint8_t>;

// A null pointer counts as empty, whatever its length.
input_t input(const void* data, size_t len) {
  return {static_cast<const uint8_t*>(data), data ? len : 0};
}

void next_value(dovrik_drbg_t* d) {
  dovrik_hmac_compute(DOVRIK_HMAC_SHA256, d->key, sizeof d->key, d->value, sizeof d->value,
                      d->value);
}

// HMAC_DRBG_Update: the provided data is the concatenation of `inputs`.
void mix(dovrik_drbg_t* d, std::initializer_list<input_t> inputs) {
  const bool provided =
      std::any_of(inputs.begin(), inputs.end(), [](input_t in) { return !in.empty(); });
  // `provided` counts as 0 or 1: without data there is one pass, with data a second one, told
  // apart by the round byte.
  for (uint8_t round = 0; round <= provided; round++) {
    dovrik_hmac_ctx_t ctx;
    dovrik_hmac_init(&ctx, DOVRIK_HMAC_SHA256, d->key, sizeof d->key);
    dovrik_hmac_update(&ctx, d->value, sizeof d->value);
    dovrik_hmac_update(&ctx, &round, 1);
    for (input_t in : inputs) dovrik_hmac_update(&ctx, in.data(), in.size());
    dovrik_hmac_final(&ctx, d->key);
    next_value(d);
  }
}

}  // namespace

int dovrik_drbg_instantiate(dovrik_drbg_t* d, const void* entropy, size_t entropy_len,
                            const void* nonce, size_t nonce_len, const void* personalization,
                            size_t personalization_len) {
  if (!d) return -22;
  memset(d->key, 0, sizeof d->key);
  memset(d->value, 1, sizeof d->value);
  // The inputs are joined without lengths, so moving a byte from the end of the entropy to the
  // start of the nonce changes nothing.
  mix(d, {input(entropy, entropy_len), input(nonce, nonce_len),
          input(personalization, personalization_len)});
  d->reseed_counter = 1;
  d->instantiated = 1;
  return 0;
}

int dovrik_drbg_reseed(dovrik_drbg_t* d, const void* entropy, size_t entropy_len,
                       const void* additional, size_t additional_len) {
  if (!d || !d->instantiated) return -22;
  mix(d, {input(entropy, entropy_len), input(additional, additional_len)});
  d->reseed_counter = 1;
  return 0;
}

int dovrik_drbg_generate(dovrik_drbg_t* d, void* out, size_t out_len, const void* additional,
                         size_t additional_len) {
  if (!d || !out || !d->instantiated) return -22;
  // An empty request leaves state and counter alone, and succeeds even when a reseed is due.
  if (out_len == 0) return 0;
  if (d->reseed_counter > reseed_interval) return DOVRIK_ERR_DRBG_RESEED_REQUIRED;

  const input_t extra = input(additional, additional_len);
  // Skipped when empty, because even a mix without data would change the key and so the output.
  if (!extra.empty()) mix(d, {extra});
  auto* p = static_cast<uint8_t*>(out);
  // 40 bytes take one whole value and 8 bytes of the next; the other 24 are dropped.
  while (out_len > 0) {
    next_value(d);
    const size_t n = std::min(out_len, sizeof d->value);
    memcpy(p, d->value, n);
    p += n;
    out_len -= n;
  }
  // The value still equals the last block handed out, so it is replaced before returning.
  mix(d, {extra});
  d->reseed_counter++;
  return 0;
}

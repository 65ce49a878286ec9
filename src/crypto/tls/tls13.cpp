/*
 * Derives TLS 1.3 secrets by stacking HKDF on HMAC. `dovrik_tls13_key_schedule` runs `next_secret`
 * three times, each stage salted with a value derived from the secret before it. That derivation
 * goes through `dovrik_tls13_derive_secret`, `dovrik_tls13_hkdf_expand_label` and
 * `dovrik_tls13_hkdf_expand`, and Finished keys enter the same chain at the label step. No state
 * is kept between calls; errors from the lower steps are passed up unchanged.
 */
#include "crypto/tls/tls13.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/byte_order.h"
#include "crypto/hash/sha2_choice.h"
#include "crypto/hmac.h"

namespace {

// The SHA-384 size, the larger of the two; the local buffers for salts, blocks, digests and keys
// rely on it.
constexpr size_t max_size = 48;
constexpr uint8_t zeros[max_size] = {};

// Any value but 0 maps to SHA-384, so callers must have rejected unknown hashes first.
uint32_t hmac_id(int hash) {
  return hash == 0 ? DOVRIK_HMAC_SHA256 : DOVRIK_HMAC_SHA384;
}

// One stage of the schedule; `previous` is null for the first.
int next_secret(int hash, const uint8_t* previous, const void* input, size_t len, uint8_t* out) {
  const size_t size = dovrik_tls13_hash_size(hash);
  uint8_t salt[max_size] = {};
  if (previous)
    if (const int rc = dovrik_tls13_derive_secret(hash, previous, size, "derived", "", 0, salt))
      return rc;
  const bool given = input && len > 0;
  return dovrik_tls13_hkdf_extract(hash, salt, size, given ? input : zeros, given ? len : size,
                                   out);
}

}  // namespace

size_t dovrik_tls13_hash_size(int hash) {
  return hash == 0 ? 32 : hash == 1 ? 48 : 0;
}

void dovrik_tls13_transcript_hash(int hash, const void* data, size_t len, uint8_t* out) {
  if (dovrik_tls13_hash_size(hash)) dovrik_sha2_digest(hash, data, len, out);
}

int dovrik_tls13_hkdf_extract(int hash, const void* salt, size_t salt_len, const void* ikm,
                              size_t ikm_len, uint8_t* prk) {
  if (!ikm || !prk) return -EINVAL;
  if (!dovrik_tls13_hash_size(hash)) return DOVRIK_ERR_TLS13_HASH;
  // HMAC pads its key with zeros, so no salt is the same as a salt of zeros.
  dovrik_hmac_compute(hmac_id(hash), salt, salt ? salt_len : 0, ikm, ikm_len, prk);
  return 0;
}

// Each block is the HMAC of the block before it, `info` and a counter from 1. For 42 bytes with
// SHA-256 two blocks are made and 10 bytes of the second are used.
int dovrik_tls13_hkdf_expand(int hash, const uint8_t* prk, size_t prk_len, const void* info,
                             size_t info_len, uint8_t* out, size_t out_len) {
  if (!prk || !out) return -EINVAL;
  const size_t size = dovrik_tls13_hash_size(hash);
  if (!size) return DOVRIK_ERR_TLS13_HASH;
  // The counter is one byte, so block 255 is the last that has a number of its own.
  if (out_len > 255 * size) return DOVRIK_ERR_TLS13_LENGTH;
  dovrik_hmac_ctx_t keyed;
  dovrik_hmac_init(&keyed, hmac_id(hash), prk, prk_len);
  uint8_t block[max_size] = {}, counter = 1;
  for (size_t at = 0; at < out_len; at += size, counter++) {
    // The key is set up once in `keyed`; a fresh copy per block saves repeating that.
    dovrik_hmac_ctx_t ctx = keyed;
    // The first block has no predecessor, so nothing is hashed for it.
    dovrik_hmac_update(&ctx, block, at ? size : 0);
    dovrik_hmac_update(&ctx, info, info ? info_len : 0);
    dovrik_hmac_update(&ctx, &counter, 1);
    dovrik_hmac_final(&ctx, block);
    memcpy(out + at, block, std::min(size, out_len - at));
  }
  return 0;
}

int dovrik_tls13_hkdf_expand_label(int hash, const uint8_t* secret, size_t secret_len,
                                   const char* label, const void* context, size_t context_len,
                                   uint8_t* out, uint16_t out_len) {
  if (!secret || !label || !out || (!context && context_len > 0)) return -EINVAL;
  if (!dovrik_tls13_hash_size(hash)) return DOVRIK_ERR_TLS13_HASH;
  uint8_t info[256];
  // Two bytes of output length, the label's length byte, six of "tls13 ", the label, then the
  // context's length byte. For "derived" the context starts at 17 and `info[2]` is 13.
  const size_t label_len = strlen(label), context_at = 10 + label_len;
  // The first test keeps the subtraction in the second from wrapping.
  if (context_at > sizeof info || context_len > sizeof info - context_at)
    return DOVRIK_ERR_TLS13_LENGTH;
  dovrik_store_be16(info, out_len);
  info[2] = uint8_t(6 + label_len);
  memcpy(info + 3, "tls13 ", 6);
  memcpy(info + 9, label, label_len);
  info[context_at - 1] = uint8_t(context_len);
  // `memcpy` must not get a null pointer even for zero bytes, and a null context is allowed here.
  if (context_len > 0) memcpy(info + context_at, context, context_len);
  return dovrik_tls13_hkdf_expand(hash, secret, secret_len, info, context_at + context_len, out,
                                  out_len);
}

int dovrik_tls13_derive_secret(int hash, const uint8_t* secret, size_t secret_len,
                               const char* label, const void* messages, size_t messages_len,
                               uint8_t* out) {
  // An unknown hash gives size 0 and leaves the digest zeroed; the label step then returns the
  // error.
  const uint16_t size = uint16_t(dovrik_tls13_hash_size(hash));
  uint8_t digest[max_size] = {};
  dovrik_tls13_transcript_hash(hash, messages, messages ? messages_len : 0, digest);
  return dovrik_tls13_hkdf_expand_label(hash, secret, secret_len, label, digest, size, out, size);
}

int dovrik_tls13_key_schedule(int hash, const void* psk, size_t psk_len, const void* ecdhe,
                              size_t ecdhe_len, uint8_t* early, uint8_t* handshake,
                              uint8_t* master) {
  if (!early || !handshake || !master) return -EINVAL;
  // Each output is read back as the input of the next stage, so the order is fixed. If a later
  // stage fails, the earlier outputs stay written.
  if (const int rc = next_secret(hash, nullptr, psk, psk_len, early)) return rc;
  if (const int rc = next_secret(hash, early, ecdhe, ecdhe_len, handshake)) return rc;
  return next_secret(hash, handshake, nullptr, 0, master);
}

int dovrik_tls13_finished_verify(int hash, const uint8_t* base_key, size_t base_key_len,
                                 const void* messages, size_t messages_len, uint8_t* out) {
  if (!messages || !out) return -EINVAL;
  const uint16_t size = uint16_t(dovrik_tls13_hash_size(hash));
  uint8_t key[max_size], digest[max_size];
  // This must precede the hashing: it turns away an unknown hash, for which `digest` would stay
  // unset and `hmac_id` would pick SHA-384.
  if (const int rc = dovrik_tls13_hkdf_expand_label(hash, base_key, base_key_len, "finished", "", 0,
                                                    key, size))
    return rc;
  dovrik_tls13_transcript_hash(hash, messages, messages_len, digest);
  dovrik_hmac_compute(hmac_id(hash), key, size, digest, size, out);
  return 0;
}

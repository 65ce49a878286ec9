/*
 * Seals and opens the bodies of TLS 1.2 records for one direction of a connection. A set function
 * loads the keys and picks the cipher, and only the encrypt and decrypt pair of that kind then
 * accepts the state. Both kinds authenticate state->seq, the type and the plain length with the
 * data, so the two ends must handle records in the same order. seq rises after a success alone, so
 * a refused record leaves the state as it was. A GCM body is nonce, ciphertext and tag; a CBC body
 * is the IV, then data, MAC and padding encrypted together.
 */
#include "crypto/tls/tls_record.h"

#include <algorithm>
#include <array>
#include <cerrno>

#include "base/random.h"
#include "crypto/cipher/aes_gcm.h"
#include "crypto/hmac.h"
#include "crypto/secret.h"
#include "crypto/tls/tls_wire.h"

namespace {

using state_t = dovrik_tls_record_t;

constexpr int gcm = 1, cbc = 3;  // the first of each pair of ciphers
constexpr size_t nonce_len = 8, tag_len = 16, block_len = 16, mac_len = 32;

bool is_usable(const state_t* state, int kind, const void* in, const void* out, size_t* out_len) {
  return state && in && out && out_len && (state->cipher == kind || state->cipher == kind + 1);
}

// Eight bytes of seq, then type, version and plain length in the layout of a record header. `len`
// must not exceed dovrik_tls_max_fragment, or write_header() refuses and leaves the last five
// bytes unset; the callers pass at most dovrik_tls_max_plain.
std::array<uint8_t, 13> additional_data(const state_t* state, uint8_t type, size_t len) {
  std::array<uint8_t, 13> data;
  dovrik_tls_record_write_header(dovrik_tls_put(data.data(), 8, state->seq), type,
                                 dovrik_tls_version, uint16_t(len));
  return data;
}

std::array<uint8_t, 12> gcm_iv(const state_t* state, const uint8_t* nonce) {
  std::array<uint8_t, 12> iv;
  std::copy_n(nonce, nonce_len, std::copy_n(state->fixed_iv, 4, iv.data()));
  return iv;
}

void compute_mac(const state_t* state, uint8_t type, const uint8_t* data, size_t len,
                 uint8_t* out) {
  const auto before = additional_data(state, type, len);
  dovrik_hmac_ctx_t mac;
  dovrik_hmac_init(&mac, DOVRIK_HMAC_SHA256, state->mac_key, state->mac_key_len);
  dovrik_hmac_update(&mac, before.data(), before.size());
  dovrik_hmac_update(&mac, data, len);
  dovrik_hmac_final(&mac, out);
}

// Hashes as many blocks as the MAC of `most` bytes takes beyond that of `len`. Else its time would
// tell how long the padding is, and with that the bytes of any block moved to the record's end.
void pad_mac_time(const uint8_t* data, size_t len, size_t most) {
  // SHA-256 adds at least nine bytes, so 13 + n bytes take (13 + n + 8) / 64 + 1 blocks, and the 1
  // cancels in the difference: n = 42 gives 0, n = 43 gives 1. At most most + 21 bytes are read,
  // which stays inside the decrypted record, as `most` leaves out at least 33 of its bytes.
  const auto blocks = [](size_t n) { return (13 + n + 8) / 64; };
  dovrik_sha256_ctx_t waste;
  dovrik_sha256_init(&waste);
  dovrik_sha256_update(&waste, data, 64 * (blocks(most) - blocks(len)));
}

int count_record(state_t* state, size_t len, size_t* out_len) {
  state->seq++;
  *out_len = len;
  return 0;
}

}  // namespace

int dovrik_tls_record_set_aead(state_t* state, const uint8_t* key, size_t key_len,
                               const uint8_t fixed_iv[4]) {
  if (!state || !key || !fixed_iv || (key_len != 16 && key_len != 32)) return -EINVAL;
  std::copy_n(key, state->gcm_key_len = key_len, state->gcm_key);
  std::copy_n(fixed_iv, 4, state->fixed_iv);
  // Gives 1 or 2, the pair that is_usable() accepts for GCM. seq is not touched, so the numbering
  // begins at 0 only in a zeroed state.
  state->cipher = gcm + (key_len == 32);
  return 0;
}

int dovrik_tls_record_set_cbc(state_t* state, const uint8_t* key, size_t key_len,
                              const uint8_t* mac_key, size_t mac_key_len) {
  if (!state || !key || !mac_key || (key_len != 16 && key_len != 32) || mac_key_len > 32)
    return -EINVAL;
  std::copy_n(key, state->cbc_key_len = key_len, state->cbc_key);
  std::copy_n(mac_key, state->mac_key_len = mac_key_len, state->mac_key);
  state->cipher = cbc + (key_len == 32);
  return 0;
}

int dovrik_tls_record_write_header(uint8_t out[5], uint8_t type, uint16_t version,
                                   uint16_t length) {
  if (!out) return -EINVAL;
  if (length > dovrik_tls_max_fragment) return DOVRIK_ERR_TLS_RECORD_SIZE;
  out[0] = type;
  dovrik_tls_put(dovrik_tls_put(out + 1, 2, version), 2, length);
  return 0;
}

int dovrik_tls_record_parse_header(const uint8_t* bytes, size_t len,
                                   dovrik_tls_record_header_t* header) {
  if (!bytes || !header) return -EINVAL;
  if (len < 5) return DOVRIK_ERR_TLS_RECORD_SHORT;
  *header = {bytes[0], uint16_t(dovrik_tls_get(bytes + 1, 2)),
             uint16_t(dovrik_tls_get(bytes + 3, 2))};
  if (header->version != dovrik_tls_version) return DOVRIK_ERR_TLS_RECORD_VERSION;
  return header->length > dovrik_tls_max_fragment ? DOVRIK_ERR_TLS_RECORD_SIZE : 0;
}

int dovrik_tls_record_gcm_encrypt(state_t* state, uint8_t type, const uint8_t* in, size_t len,
                                  uint8_t* out, size_t cap, size_t* out_len) {
  if (!is_usable(state, gcm, in, out, out_len)) return DOVRIK_ERR_TLS_RECORD_ARG;
  const size_t total = nonce_len + len + tag_len;
  if (len > dovrik_tls_max_plain || cap < total) return DOVRIK_ERR_TLS_RECORD_SIZE;
  // seq doubles as the explicit nonce, so no two records sealed under one key share an IV. Sealing
  // with a copy of the state as well would break this.
  uint8_t* sealed = dovrik_tls_put(out, nonce_len, state->seq);
  const auto iv = gcm_iv(state, out);
  const auto aad = additional_data(state, type, len);
  if (dovrik_aes_gcm_encrypt_oneshot(state->gcm_key, state->gcm_key_len, iv.data(), iv.size(),
                                     aad.data(), aad.size(), in, len, sealed, sealed + len,
                                     tag_len))
    return DOVRIK_ERR_TLS_RECORD_ARG;
  return count_record(state, total, out_len);
}

int dovrik_tls_record_gcm_decrypt(state_t* state, uint8_t type, const uint8_t* in, size_t len,
                                  uint8_t* out, size_t cap, size_t* out_len) {
  if (!is_usable(state, gcm, in, out, out_len)) return DOVRIK_ERR_TLS_RECORD_ARG;
  if (len < nonce_len + tag_len) return DOVRIK_ERR_TLS_RECORD_SHORT;
  const size_t plain = len - nonce_len - tag_len;
  if (plain > dovrik_tls_max_plain || cap < plain) return DOVRIK_ERR_TLS_RECORD_SIZE;
  const auto iv = gcm_iv(state, in);
  const auto aad = additional_data(state, type, plain);
  if (dovrik_aes_gcm_decrypt_oneshot(state->gcm_key, state->gcm_key_len, iv.data(), iv.size(),
                                     aad.data(), aad.size(), in + nonce_len, plain, out,
                                     in + len - tag_len, tag_len))
    return DOVRIK_ERR_TLS_RECORD_AUTH;
  return count_record(state, plain, out_len);
}

int dovrik_tls_record_cbc_encrypt(state_t* state, uint8_t type, const uint8_t* in, size_t len,
                                  uint8_t* out, size_t cap, size_t* out_len) {
  if (!is_usable(state, cbc, in, out, out_len)) return DOVRIK_ERR_TLS_RECORD_ARG;
  // Padding is 1 to 16 bytes and never 0, since its last byte tells its length. 20 bytes of data
  // take 12 of padding, each of value 11: 20 + 32 + 12 = 64, and 80 with the IV.
  const size_t padding = block_len - len % block_len, padded = len + mac_len + padding;
  if (len > dovrik_tls_max_plain || cap < block_len + padded) return DOVRIK_ERR_TLS_RECORD_SIZE;
  if (dovrik_random_strong(out, block_len)) return DOVRIK_ERR_TLS_RECORD_ARG;
  uint8_t* data = out + block_len;
  // copy_n returns the end of the copied data, which is where the MAC belongs.
  compute_mac(state, type, in, len, std::copy_n(in, len, data));
  std::fill_n(data + len + mac_len, padding, uint8_t(padding - 1));
  if (dovrik_aes_cbc_encrypt_oneshot(state->cbc_key, state->cbc_key_len, out, data, padded, data))
    return DOVRIK_ERR_TLS_RECORD_ARG;
  return count_record(state, block_len + padded, out_len);
}

int dovrik_tls_record_cbc_decrypt(state_t* state, uint8_t type, const uint8_t* in, size_t len,
                                  uint8_t* out, size_t cap, size_t* out_len) {
  if (!is_usable(state, cbc, in, out, out_len)) return DOVRIK_ERR_TLS_RECORD_ARG;
  // The MAC and one byte of padding need 33 bytes, so three blocks behind the IV are the least.
  // This also keeps padded - mac_len - 1 from wrapping below.
  if (len < 2 * block_len + mac_len) return DOVRIK_ERR_TLS_RECORD_SHORT;
  if (len % block_len) return DOVRIK_ERR_TLS_RECORD_ARG;
  const size_t padded = len - block_len;
  if (cap < padded) return DOVRIK_ERR_TLS_RECORD_SIZE;
  if (dovrik_aes_cbc_decrypt_oneshot(state->cbc_key, state->cbc_key_len, in, in + block_len, padded,
                                     out))
    return DOVRIK_ERR_TLS_RECORD_ARG;
  // Bad padding and a bad MAC take the same road to the same answer.
  const size_t last = out[padded - 1];
  size_t plain = padded - mac_len - last - 1;  // wraps when the padding is longer than the record
  // A wrapped value is huge, so one test catches both padding that is too long and data above the
  // limit.
  bool bad = plain > dovrik_tls_max_plain;
  // The number of turns depends on the record's length alone, and & in place of && avoids a branch
  // on `last`. The last + 1 final bytes must all equal `last`, hence up to 256.
  for (size_t i = 0; i < std::min<size_t>(padded, 256); i++)
    bad |= (i <= last) & (out[padded - 1 - i] != last);
  // After bad padding the MAC is taken as if there were none.
  const size_t most = std::min(padded - mac_len - 1, dovrik_tls_max_plain);
  // Swaps `plain` for `most` without a branch when `bad` is set. It also keeps the reads below
  // inside `out`, which a wrapped `plain` would leave.
  plain ^= (plain ^ most) & dovrik_secret_mask(bad);
  uint8_t mac[mac_len];
  compute_mac(state, type, out, plain, mac);
  pad_mac_time(out, plain, most);
  if (bad | !dovrik_secret_equal(mac, out + plain, mac_len)) return DOVRIK_ERR_TLS_RECORD_AUTH;
  return count_record(state, plain, out_len);
}

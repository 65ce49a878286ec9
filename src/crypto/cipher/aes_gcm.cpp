/*
 * Streams a message through counter mode and GHASH, and masks the final hash with the encrypted
 * block `j0` to make the tag. Init derives the hash key and the counters, AAD calls feed the hash,
 * and updates encrypt or decrypt while hashing the ciphertext. The byte totals in the context also
 * give the position inside an unfinished block, so they may advance only after the bytes have been
 * processed. The one-shot functions run through the same steps.
 */
#include "crypto/cipher/aes_gcm.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/byte_order.h"
#include "crypto/secret.h"

namespace {

constexpr uint8_t zero_block[16] = {};
// This is 2^32 - 2 blocks. Counting starts at `j0` plus 1, so the payload never reaches the
// counter that masks the tag.
constexpr uint64_t max_payload = (uint64_t(1) << 36) - 32;  // beyond it the counter comes round
constexpr size_t slice = 4096;  // hashed and encrypted while it is in the nearest cache

// Hashes the next bytes of the AAD or the ciphertext, of which `before` bytes have been seen.
void hash(dovrik_aes_gcm_t* gcm, uint64_t before, const uint8_t* data, size_t len) {
  // With 20 bytes seen and 30 new ones, 4 are held: 12 complete that block, 16 are absorbed
  // directly and 2 stay pending.
  if (const size_t held = before % 16) {
    const size_t n = std::min(len, 16 - held);
    memcpy(gcm->pending + held, data, n);
    if (held + n < 16) return;
    dovrik_ghash_absorb(&gcm->ghash, gcm->pending, 1);
    data += n;
    len -= n;
  }
  dovrik_ghash_absorb(&gcm->ghash, data, len / 16);
  memcpy(gcm->pending, data + len / 16 * 16, len % 16);
}

// Fills the open block with zeros, so that AAD and ciphertext each end on a block boundary. A
// total of 20 adds 12 zeros, a multiple of 16 none.
void pad(dovrik_aes_gcm_t* gcm, uint64_t total) {
  if (total % 16) hash(gcm, total, zero_block, 16 - total % 16);
}

// The lengths go in as bits. `pending` is not looked at here, so the caller must have padded
// first.
void finish_hash(dovrik_aes_gcm_t* gcm, uint64_t first_len, uint64_t second_len, uint8_t out[16]) {
  uint8_t lengths[16];
  dovrik_store_be64(lengths, first_len * 8);
  dovrik_store_be64(lengths + 8, second_len * 8);
  dovrik_ghash_absorb(&gcm->ghash, lengths, 1);
  dovrik_ghash_take(&gcm->ghash, out);
}

void apply_keystream(dovrik_aes_gcm_t* gcm, const uint8_t* in, uint8_t* out, size_t len) {
  // Uses up what the last call left of its keystream block. After 20 bytes it starts at index 4
  // and takes at most 12; on a block boundary it does nothing.
  for (size_t at = gcm->payload_bytes % 16; at % 16 != 0 && len > 0; len--)
    *out++ = *in++ ^ gcm->keystream[at++];
  const size_t whole = len / 16 * 16;
  dovrik_aes_ctr_crypt(&gcm->aes, gcm->counter, in, out, whole, gcm->counter);
  if (whole == len) return;
  // Encrypting zeros yields the bare keystream, which is kept for the next call. The counter has
  // then moved past this block.
  dovrik_aes_ctr_crypt(&gcm->aes, gcm->counter, zero_block, gcm->keystream, 16, gcm->counter);
  for (size_t i = whole; i < len; i++) out[i] = in[i] ^ gcm->keystream[i - whole];
}

int update(dovrik_aes_gcm_t* gcm, bool encrypt, const uint8_t* in, uint8_t* out, size_t len) {
  if (!gcm || !out || gcm->finished) return -EINVAL;
  if (len == 0) return 0;
  // The limit is compared with the room left, so a huge `len` cannot overflow a sum.
  if (!in || len > max_payload - gcm->payload_bytes) return -EINVAL;
  // The first payload byte closes the AAD. An empty update has returned earlier and leaves it
  // open.
  if (!gcm->started) pad(gcm, gcm->aad_bytes);
  gcm->started = true;
  for (size_t at = 0; at < len; at += slice) {
    const size_t n = std::min(slice, len - at);
    // The hash covers the ciphertext: when decrypting it must be read before an in-place write
    // replaces it, when encrypting it exists only afterwards.
    if (!encrypt) hash(gcm, gcm->payload_bytes, in + at, n);
    apply_keystream(gcm, in + at, out + at, n);
    if (encrypt) hash(gcm, gcm->payload_bytes, out + at, n);
    gcm->payload_bytes += n;
  }
  return 0;
}

bool tag_fits(const uint8_t* tag, size_t len) {
  return tag && len >= 12 && len <= 16;
}

int oneshot(bool encrypt, const uint8_t* key, size_t key_len, const uint8_t* iv, size_t iv_len,
            const void* aad, size_t aad_len, const uint8_t* in, size_t len, uint8_t* out,
            uint8_t* tag, size_t tag_len) {
  // Checked before any work, since final would refuse a bad tag length only after `out` had been
  // written.
  if (!tag_fits(tag, tag_len)) return -EINVAL;
  dovrik_aes_gcm_t gcm;
  int rc = dovrik_aes_gcm_init(&gcm, key, key_len, iv, iv_len);
  if (rc == 0) rc = dovrik_aes_gcm_aad(&gcm, aad, aad_len);
  // An empty message skips the update, which would refuse a null `out`.
  if (rc == 0 && len > 0) rc = update(&gcm, encrypt, in, out, len);
  return rc < 0 ? rc : dovrik_aes_gcm_final(&gcm, tag, tag_len, !encrypt);
}

}  // namespace

int dovrik_aes_gcm_init(dovrik_aes_gcm_t* gcm, const uint8_t* key, size_t key_len,
                        const uint8_t* iv, size_t iv_len) {
  if (!gcm || !iv || iv_len < 1 || iv_len > 16) return -EINVAL;
  if (const int rc = dovrik_aes_init(&gcm->aes, key, key_len, true); rc < 0) return rc;
  gcm->aad_bytes = gcm->payload_bytes = 0;
  gcm->started = gcm->finished = false;
  uint8_t h[16];
  dovrik_aes_ecb_encrypt(&gcm->aes, zero_block, h);
  dovrik_ghash_init(&gcm->ghash, h);
  if (iv_len == 12) {
    memcpy(gcm->j0, iv, 12);
    dovrik_store_be32(gcm->j0 + 12, 1);
  } else {
    // An IV of another length is hashed like a payload without AAD, and the result is the whole of
    // `j0`.
    hash(gcm, 0, iv, iv_len);
    pad(gcm, iv_len);
    finish_hash(gcm, 0, iv_len, gcm->j0);
  }
  memcpy(gcm->counter, gcm->j0, 12);
  dovrik_store_be32(gcm->counter + 12, dovrik_load_be32(gcm->j0 + 12) + 1);
  return 0;
}

int dovrik_aes_gcm_aad(dovrik_aes_gcm_t* gcm, const void* aad, size_t len) {
  if (!gcm || gcm->started || (!aad && len > 0)) return -EINVAL;
  if (len > 0) hash(gcm, gcm->aad_bytes, static_cast<const uint8_t*>(aad), len);
  gcm->aad_bytes += len;
  return 0;
}

int dovrik_aes_gcm_encrypt_update(dovrik_aes_gcm_t* gcm, const uint8_t* in, uint8_t* out,
                                  size_t len) {
  return update(gcm, true, in, out, len);
}

int dovrik_aes_gcm_decrypt_update(dovrik_aes_gcm_t* gcm, const uint8_t* in, uint8_t* out,
                                  size_t len) {
  return update(gcm, false, in, out, len);
}

int dovrik_aes_gcm_final(dovrik_aes_gcm_t* gcm, uint8_t* tag, size_t tag_len, bool verify) {
  if (!gcm || !tag_fits(tag, tag_len) || gcm->finished) return -EINVAL;
  gcm->finished = true;
  // Without payload the AAD is still the open section and has to be padded here.
  pad(gcm, gcm->started ? gcm->payload_bytes : gcm->aad_bytes);
  uint8_t full[16];
  finish_hash(gcm, gcm->aad_bytes, gcm->payload_bytes, full);
  // One block of counter mode from `j0` adds its encryption to the hash, which gives the full tag.
  if (const int rc = dovrik_aes_ctr_crypt(&gcm->aes, gcm->j0, full, full, 16, nullptr); rc < 0)
    return rc;  // the key has been wiped
  if (verify) return dovrik_secret_equal(full, tag, tag_len) ? 0 : -EPERM;
  memcpy(tag, full, tag_len);
  return 0;
}

int dovrik_aes_gcm_encrypt_oneshot(const uint8_t* key, size_t key_len, const uint8_t* iv,
                                   size_t iv_len, const void* aad, size_t aad_len,
                                   const uint8_t* in, size_t len, uint8_t* out, uint8_t* tag,
                                   size_t tag_len) {
  return oneshot(true, key, key_len, iv, iv_len, aad, aad_len, in, len, out, tag, tag_len);
}

int dovrik_aes_gcm_decrypt_oneshot(const uint8_t* key, size_t key_len, const uint8_t* iv,
                                   size_t iv_len, const void* aad, size_t aad_len,
                                   const uint8_t* in, size_t len, uint8_t* out, const uint8_t* tag,
                                   size_t tag_len) {
  const int rc = oneshot(false, key, key_len, iv, iv_len, aad, aad_len, in, len, out,
                         const_cast<uint8_t*>(tag), tag_len);  // verifying only reads it
  // Other errors come before the first write to `out`, so a mismatch alone needs the clearing.
  if (rc == -EPERM && len > 0) memset(out, 0, len);
  return rc;
}

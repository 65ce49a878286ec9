/*
 * Offers AES in ECB, CBC and CTR mode on top of an engine that does the work on blocks.
 * dovrik_aes_init expands a key for one direction, and the mode functions then check their
 * arguments and hand whole blocks to the engine. ECB is passed through CBC, and the oneshot forms
 * set up a context on the stack for a single call.
 */
#include "crypto/cipher/aes.h"

#include <cerrno>
#include <cstring>

#include "base/byte_order.h"
#include "crypto/cipher/aes_engine.h"
#include "crypto/secret.h"

namespace {

constexpr uint8_t zero_block[16] = {};

// Asked anew at each use; the portable engine steps in when there is no native one.
const dovrik_aes_engine_t& engine() {
  const dovrik_aes_engine_t* native = dovrik_aes_x86_engine();
  return native ? *native : dovrik_aes_portable_engine;
}

int cbc(const dovrik_aes_ctx_t* ctx, bool encrypt, const uint8_t* iv, const uint8_t* in,
        uint8_t* out, size_t len) {
  // Zero rounds mark a context without a key. The direction has to agree because the key was
  // expanded for one direction only.
  if (!ctx || !ctx->rounds || ctx->encrypt != encrypt) return -EINVAL;
  // Nothing is padded: 16 and 32 bytes pass, 0 and 20 are refused.
  if (!iv || !in || !out || len == 0 || len % 16 != 0) return -EINVAL;
  (encrypt ? engine().cbc_encrypt : engine().cbc_decrypt)(*ctx, iv, in, out, len / 16);
  return 0;
}

int cbc_oneshot(const uint8_t* key, size_t key_len, bool encrypt, const uint8_t* iv,
                const uint8_t* in, size_t len, uint8_t* out) {
  dovrik_aes_ctx_t ctx;
  const int rc = dovrik_aes_init(&ctx, key, key_len, encrypt);
  return rc < 0 ? rc : cbc(&ctx, encrypt, iv, in, out, len);
}

// Only the last 4 bytes count, big-endian and modulo 2^32. After ff ff ff ff comes 00 00 00 00,
// with no carry into the first 12 bytes, so cutting `blocks` to 32 bits loses nothing.
void advance(uint8_t counter[16], size_t blocks) {
  dovrik_store_be32(counter + 12, dovrik_load_be32(counter + 12) + uint32_t(blocks));
}

}  // namespace

int dovrik_aes_init(dovrik_aes_ctx_t* ctx, const uint8_t* key, size_t key_len, bool encrypt) {
  if (!ctx || !key || (key_len != 16 && key_len != 24 && key_len != 32)) return -EINVAL;
  *ctx = {};
  // 16, 24 and 32 bytes give 10, 12 and 14 rounds.
  ctx->rounds = int32_t(key_len / 4 + 6);
  ctx->encrypt = encrypt;
  // Comes after `rounds` is set, because the key's length isn't passed and only the rounds tell
  // it.
  dovrik_aes_expand_key(engine(), ctx, key);
  return 0;
}

void dovrik_aes_reset(dovrik_aes_ctx_t* ctx) {
  if (ctx) dovrik_secret_wipe(*ctx);
}

// One block of CBC under an IV of zeros is the bare cipher.
int dovrik_aes_ecb_encrypt(const dovrik_aes_ctx_t* ctx, const uint8_t in[16], uint8_t out[16]) {
  return cbc(ctx, true, zero_block, in, out, 16);
}

int dovrik_aes_ecb_decrypt(const dovrik_aes_ctx_t* ctx, const uint8_t in[16], uint8_t out[16]) {
  // Decryption applies the IV after the cipher, and zeros leave that result unchanged as well.
  return cbc(ctx, false, zero_block, in, out, 16);
}

int dovrik_aes_cbc_encrypt(const dovrik_aes_ctx_t* ctx, const uint8_t iv[16], const uint8_t* in,
                           uint8_t* out, size_t len) {
  return cbc(ctx, true, iv, in, out, len);
}

int dovrik_aes_cbc_decrypt(const dovrik_aes_ctx_t* ctx, const uint8_t iv[16], const uint8_t* in,
                           uint8_t* out, size_t len) {
  return cbc(ctx, false, iv, in, out, len);
}

int dovrik_aes_ctr_crypt(const dovrik_aes_ctx_t* ctx, const uint8_t counter[16], const uint8_t* in,
                         uint8_t* out, size_t len, uint8_t* out_counter) {
  if (!ctx || !ctx->rounds || !counter || !in || !out) return -EINVAL;
  uint8_t next[16];
  memcpy(next, counter, 16);
  engine().ctr(*ctx, next, in, out, len / 16);
  // The counter is moved on here, by as many blocks as the engine was given.
  advance(next, len / 16);
  // The tail goes through a full block of its own, so nothing is read or written beyond `len`. For
  // 20 bytes the counter moves by 2 and 12 bytes of key stream are dropped. A stream handled in
  // pieces must therefore be cut at multiples of 16 to equal a single call.
  if (const size_t rest = len % 16) {
    uint8_t last[16] = {};
    memcpy(last, in + len - rest, rest);
    engine().ctr(*ctx, next, last, last, 1);
    memcpy(out + len - rest, last, rest);
    advance(next, 1);
  }
  // Written last and from the local copy, so `out_counter` may be the same buffer as `counter`.
  if (out_counter) memcpy(out_counter, next, 16);
  return 0;
}

int dovrik_aes_ecb_encrypt_oneshot(const uint8_t* key, size_t key_len, const uint8_t in[16],
                                   uint8_t out[16]) {
  return cbc_oneshot(key, key_len, true, zero_block, in, 16, out);
}

int dovrik_aes_ecb_decrypt_oneshot(const uint8_t* key, size_t key_len, const uint8_t in[16],
                                   uint8_t out[16]) {
  return cbc_oneshot(key, key_len, false, zero_block, in, 16, out);
}

int dovrik_aes_cbc_encrypt_oneshot(const uint8_t* key, size_t key_len, const uint8_t iv[16],
                                   const uint8_t* in, size_t len, uint8_t* out) {
  return cbc_oneshot(key, key_len, true, iv, in, len, out);
}

int dovrik_aes_cbc_decrypt_oneshot(const uint8_t* key, size_t key_len, const uint8_t iv[16],
                                   const uint8_t* in, size_t len, uint8_t* out) {
  return cbc_oneshot(key, key_len, false, iv, in, len, out);
}

int dovrik_aes_ctr_oneshot(const uint8_t* key, size_t key_len, const uint8_t counter[16],
                           const uint8_t* in, size_t len, uint8_t* out) {
  dovrik_aes_ctx_t ctx;
  // CTR uses the forward cipher for decryption too, hence the encrypting key in both cases.
  const int rc = dovrik_aes_init(&ctx, key, key_len, true);
  return rc < 0 ? rc : dovrik_aes_ctr_crypt(&ctx, counter, in, out, len, nullptr);
}

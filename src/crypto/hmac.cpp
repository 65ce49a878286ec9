/*
 * Computes a keyed code as two nested hashes: an inner one over the key XOR 0x36 and the message,
 * then an outer one over the key XOR 0x5c and the inner digest. Init starts the inner hash and
 * keeps the key only in its outer form; final runs the outer hash. One hash state serves both in
 * turn, and a long key before them, so the order of steps matters.
 */
#include "crypto/hmac.h"

#include <cstring>

#include "base/hex.h"

namespace {

// The shorter hashes borrow the context of the longer ones, so update can choose by block length
// alone.
void hash_init(dovrik_hmac_ctx_t* ctx) {
  switch (ctx->id) {
    case DOVRIK_HMAC_SHA224:
      return dovrik_sha224_init(&ctx->hash.sha256);
    case DOVRIK_HMAC_SHA384:
      return dovrik_sha384_init(&ctx->hash.sha512);
    case DOVRIK_HMAC_SHA512:
      return dovrik_sha512_init(&ctx->hash.sha512);
    default:
      return dovrik_sha256_init(&ctx->hash.sha256);
  }
}

void hash_final(dovrik_hmac_ctx_t* ctx, uint8_t* out) {
  switch (ctx->id) {
    case DOVRIK_HMAC_SHA224:
      return dovrik_sha224_final(&ctx->hash.sha256, out);
    case DOVRIK_HMAC_SHA384:
      return dovrik_sha384_final(&ctx->hash.sha512, out);
    case DOVRIK_HMAC_SHA512:
      return dovrik_sha512_final(&ctx->hash.sha512, out);
    default:
      return dovrik_sha256_final(&ctx->hash.sha256, out);
  }
}

}  // namespace

size_t dovrik_hmac_block_len(uint32_t id) {
  return id == DOVRIK_HMAC_SHA384 || id == DOVRIK_HMAC_SHA512 ? 128 : 64;
}

size_t dovrik_hmac_digest_len(uint32_t id) {
  constexpr size_t lengths[] = {28, 32, 48, 64};
  // Unknown ids get 32, in step with the default cases above.
  return id < 4 ? lengths[id] : 32;
}

void dovrik_hmac_init(dovrik_hmac_ctx_t* ctx, uint32_t id, const void* key, size_t key_len) {
  ctx->id = id;
  ctx->block_len = dovrik_hmac_block_len(id);
  ctx->digest_len = dovrik_hmac_digest_len(id);

  uint8_t padded[128] = {};
  // A key of exactly one block is used as it is. Under SHA-256 a 65-byte key becomes its 32-byte
  // digest and 32 zeros.
  if (key_len > ctx->block_len) {
    hash_init(ctx);
    dovrik_hmac_update(ctx, key, key_len);
    hash_final(ctx, padded);
  } else if (key_len > 0) {
    memcpy(padded, key, key_len);
  }
  for (size_t i = 0; i < sizeof padded; i++) {
    ctx->key_xor_opad[i] = padded[i] ^ 0x5c;
    padded[i] ^= 0x36;
  }
  hash_init(ctx);
  dovrik_hmac_update(ctx, padded, ctx->block_len);
}

void dovrik_hmac_update(dovrik_hmac_ctx_t* ctx, const void* data, size_t len) {
  if (ctx->block_len == 128)
    dovrik_sha512_update(&ctx->hash.sha512, data, len);
  else
    dovrik_sha256_update(&ctx->hash.sha256, data, len);
}

void dovrik_hmac_final(dovrik_hmac_ctx_t* ctx, uint8_t* out) {
  // The inner digest must leave the context before `hash_init` overwrites the state.
  uint8_t inner[64];
  hash_final(ctx, inner);
  hash_init(ctx);
  dovrik_hmac_update(ctx, ctx->key_xor_opad, ctx->block_len);
  dovrik_hmac_update(ctx, inner, ctx->digest_len);
  hash_final(ctx, out);
}

void dovrik_hmac_compute(uint32_t id, const void* key, size_t key_len, const void* data,
                         size_t data_len, uint8_t* out) {
  dovrik_hmac_ctx_t ctx;
  dovrik_hmac_init(&ctx, id, key, key_len);
  dovrik_hmac_update(&ctx, data, data_len);
  // `out` is first written here, after key and data have been read, which is why it may share
  // their memory.
  dovrik_hmac_final(&ctx, out);
}

void dovrik_hmac_to_hex(const uint8_t* bytes, size_t len, char* out) {
  dovrik_hex_encode(bytes, len, out);
}

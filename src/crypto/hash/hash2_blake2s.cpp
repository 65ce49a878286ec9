/*
 * Computes BLAKE2s over a stream. Update cuts the input into 64-byte blocks for compress, which
 * mixes each into the eight chained words, and it holds the latest block back because the last one
 * must be compressed with a flag. Final sets that flag on the zero-padded rest and writes out the
 * digest.
 */
#include <algorithm>
#include <bit>

#include "base/byte_order.h"
#include "crypto/hash/hash2.h"

namespace {

constexpr uint32_t initial[8] = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                 0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};

// The order in which each round takes the message's words, one hexadecimal digit a word.
constexpr uint64_t sigma[10] = {
    0x0123456789abcdef, 0xea489fd61c02b753, 0xb8c052fdae367194, 0x7931dcbe265a40f8,
    0x905724afe1bc683d, 0x2c6a0b834d75fe19, 0xc51fed4a0763928b, 0xdb7ec13950f4862a,
    0x6fe9b308c2d714a5, 0xa2847615fb9e3cd0,
};

void compress(dovrik_blake2s_ctx_t* ctx, const uint8_t* block, size_t used, bool last) {
  // Counts message bytes without padding: "abc" adds 3, though a full block is mixed.
  ctx->byte_count += used;
  uint32_t v[16];
#pragma GCC unroll 8
  for (int i = 0; i < 8; i++) v[i] = ctx->h[i], v[8 + i] = initial[i];
  v[12] ^= uint32_t(ctx->byte_count);
  v[13] ^= uint32_t(ctx->byte_count >> 32);
  if (last) v[14] = ~v[14];
#pragma GCC unroll 80
  for (int step = 0; step < 80; step++) {
    // At step 4, i is 4 and slant 1, which selects v[0], v[5], v[10] and v[15].
    const int i = step % 8, slant = i / 4;  // four columns, then four diagonals
    uint32_t &a = v[i % 4], &b = v[4 + (i + slant) % 4];
    uint32_t &c = v[8 + (i + 2 * slant) % 4], &d = v[12 + (i + 3 * slant) % 4];
    // One byte holds the two word numbers of a step: step 1 of the first round gets 0x23, words 2
    // and 3.
    const uint8_t words = uint8_t(sigma[step / 8] >> (56 - 8 * i));
    a += dovrik_load_le32(block + 4 * (words >> 4)) + b;
    d = std::rotr(d ^ a, 16), c += d, b = std::rotr(b ^ c, 12);
    a += dovrik_load_le32(block + 4 * (words & 15)) + b;
    d = std::rotr(d ^ a, 8), c += d, b = std::rotr(b ^ c, 7);
  }
#pragma GCC unroll 8
  for (int i = 0; i < 8; i++) ctx->h[i] ^= v[i] ^ v[8 + i];
}

}  // namespace

void dovrik_blake2s_init(dovrik_blake2s_ctx_t* ctx, size_t outlen) {
  *ctx = {};
  ctx->outlen = outlen >= 1 && outlen <= 32 ? outlen : 32;
  memcpy(ctx->h, initial, sizeof initial);
  ctx->h[0] ^= 0x01010000 | uint32_t(ctx->outlen);  // depth 1, fanout 1, no key
}

void dovrik_blake2s_update(dovrik_blake2s_ctx_t* ctx, const void* data, size_t len) {
  auto* p = static_cast<const uint8_t*>(data);
  for (size_t n; len > 0; p += n, len -= n) {
    // More input is certain here, so the waiting block is not the last.
    if (ctx->buffered == 64) {
      compress(ctx, ctx->block, 64, false);
      ctx->buffered = 0;
    }
    n = std::min<size_t>(len, 64 - ctx->buffered);
    // n is 64 only with an empty buffer. Of 128 bytes, the first 64 are compressed in place and
    // the other 64 wait.
    if (n == 64 && len > 64) {
      compress(ctx, p, 64, false);
    } else {
      memcpy(ctx->block + ctx->buffered, p, n);
      ctx->buffered += n;
    }
  }
}

void dovrik_blake2s_final(dovrik_blake2s_ctx_t* ctx, uint8_t* out) {
  memset(ctx->block + ctx->buffered, 0, 64 - ctx->buffered);
  compress(ctx, ctx->block, ctx->buffered, true);
  // Words go out low byte first: byte 5 is bits 8 to 15 of h[1].
  for (size_t i = 0; i < ctx->outlen; i++) out[i] = uint8_t(ctx->h[i / 4] >> i % 4 * 8);
}

void dovrik_blake2s(const void* data, size_t len, uint8_t out[32]) {
  dovrik_blake2s_ctx_t ctx;
  dovrik_blake2s_init(&ctx, 32);
  dovrik_blake2s_update(&ctx, data, len);
  dovrik_blake2s_final(&ctx, out);
}

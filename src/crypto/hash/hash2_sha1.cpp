/*
 * Computes SHA-1 over a stream. Update sends whole blocks straight from the input when nothing is
 * buffered and otherwise fills the context's block first. Both ways lead through absorb, which
 * counts the bits and picks the x86 SHA instructions or the portable code; the two must leave the
 * same state. Final sends its padding through update as well.
 */
#include <algorithm>
#include <bit>

#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "base/byte_order.h"
#include "crypto/crypto_cpu.h"
#include "crypto/hash/hash2.h"

namespace {

void compress(uint32_t* state, const uint8_t* data) {
  uint32_t w[16], a = state[0], b = state[1], c = state[2], d = state[3], e = state[4];
#pragma GCC unroll 80
  for (int i = 0; i < 80; i++) {
    // A ring of the last 16 words. For i = 16 it combines words 13, 8, 2 and 0, then overwrites
    // word 0, which no later round needs.
    w[i % 16] =
        i < 16 ? dovrik_load_be32(data + 4 * i)
               : std::rotl(w[(i + 13) % 16] ^ w[(i + 8) % 16] ^ w[(i + 2) % 16] ^ w[i % 16], 1);
    const uint32_t mixed = i < 20   ? (d ^ (b & (c ^ d))) + 0x5a827999
                           : i < 40 ? (b ^ c ^ d) + 0x6ed9eba1
                           : i < 60 ? ((b & c) | (d & (b | c))) + 0x8f1bbcdc
                                    : (b ^ c ^ d) + 0xca62c1d6;
    const uint32_t next = std::rotl(a, 5) + mixed + e + w[i % 16];
    e = d, d = c, c = std::rotl(b, 30), b = a, a = next;
  }
  state[0] += a, state[1] += b, state[2] += c, state[3] += d, state[4] += e;
}

// clang 14, which builds the fuzz targets, knows no name for this feature.
#if defined(__x86_64__) && !defined(__clang__)
#define SHA_TARGET __attribute__((target("sha,sse4.1")))

// Twenty rounds, four an instruction. E is not kept: it follows from A of four rounds earlier.
template <int stage>
SHA_TARGET __attribute__((always_inline)) inline void stage_x86(__m128i& abcd, __m128i& earlier,
                                                                __m128i (&w)[4]) {
#pragma GCC unroll 5
  // Stage 1 runs i from 5 to 9, which is rounds 20 to 39. The stage also selects the round
  // function and constant as an immediate operand, so it must be known at compile time.
  for (int i = 5 * stage; i < 5 * stage + 5; i++) {
    __m128i& next = w[i % 4];
    if (i >= 4)
      next = _mm_sha1msg2_epu32(_mm_sha1msg1_epu32(next, w[(i + 1) % 4]) ^ w[(i + 2) % 4],
                                w[(i + 3) % 4]);
    // The first group gets E ready to add. Later ones rotate the A of four rounds earlier, which
    // is why `earlier` is saved before the rounds change abcd.
    const __m128i sum = i == 0 ? _mm_add_epi32(earlier, next) : _mm_sha1nexte_epu32(earlier, next);
    earlier = abcd;
    abcd = _mm_sha1rnds4_epu32(abcd, sum, stage);
  }
}

SHA_TARGET void compress_x86(uint32_t* state, const uint8_t* data, size_t blocks) {
  // Reverses all 16 bytes, which makes the words big-endian and puts the first into the top lane,
  // where the SHA instructions expect it.
  const __m128i reverse = _mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f);
  __m128i abcd = _mm_shuffle_epi32(_mm_loadu_si128(reinterpret_cast<__m128i*>(state)), 0x1b);
  // E lives in the top lane; the lower ones must stay zero, or the first addition would alter the
  // other message words.
  __m128i e = _mm_set_epi32(int(state[4]), 0, 0, 0);
  for (auto* p = reinterpret_cast<const __m128i*>(data); blocks > 0; blocks--, p += 4) {
    const __m128i before = abcd;
    __m128i w[4], earlier = e;
#pragma GCC unroll 4
    for (int i = 0; i < 4; i++) w[i] = _mm_shuffle_epi8(_mm_loadu_si128(p + i), reverse);
    stage_x86<0>(abcd, earlier, w);
    stage_x86<1>(abcd, earlier, w);
    stage_x86<2>(abcd, earlier, w);
    stage_x86<3>(abcd, earlier, w);
    // Derives the final E from `earlier` and adds the block's starting E in one instruction.
    e = _mm_sha1nexte_epu32(earlier, e);
    abcd = _mm_add_epi32(abcd, before);
  }
  _mm_storeu_si128(reinterpret_cast<__m128i*>(state), _mm_shuffle_epi32(abcd, 0x1b));
  state[4] = uint32_t(_mm_extract_epi32(e, 3));
}
#endif

void absorb(dovrik_sha1_ctx_t* ctx, const uint8_t* data, size_t blocks) {
  ctx->bit_count += uint64_t(blocks) * 512;
#ifdef SHA_TARGET
  if (DOVRIK_CRYPTO_CPU_HAS("sha") && DOVRIK_CRYPTO_CPU_HAS("sse4.1"))
    return compress_x86(ctx->state, data, blocks);
#endif
  for (; blocks > 0; blocks--, data += 64) compress(ctx->state, data);
}

}  // namespace

void dovrik_sha1_init(dovrik_sha1_ctx_t* ctx) {
  *ctx = {{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0}, 0, 0, {}};
}

void dovrik_sha1_update(dovrik_sha1_ctx_t* ctx, const void* data, size_t len) {
  auto* p = static_cast<const uint8_t*>(data);
  for (size_t n; len > 0; p += n, len -= n) {
    if (ctx->buffered == 0 && len >= 64) {
      // Of 200 bytes, 192 are absorbed at once and 8 go to the buffer.
      n = len / 64 * 64;
      absorb(ctx, p, len / 64);
      continue;
    }
    n = std::min<size_t>(len, 64 - ctx->buffered);
    memcpy(ctx->block + ctx->buffered, p, n);
    // At least one byte was copied, so 0 here means that the block is full.
    ctx->buffered = (ctx->buffered + n) % 64;
    if (ctx->buffered == 0) absorb(ctx, ctx->block, 1);
  }
}

void dovrik_sha1_final(dovrik_sha1_ctx_t* ctx, uint8_t out[20]) {
  uint8_t padding[72] = {0x80};
  // Leaves 8 bytes for the length at the end of a block. With 3 bytes buffered, fill is 53 and 3 +
  // 53 + 8 = 64; with 56 it is 64, which needs all 72 bytes and a second block.
  const size_t fill = 64 - (ctx->buffered + 8) % 64;
  // Must precede the update below, which changes both counters.
  dovrik_store_be64(padding + fill, ctx->bit_count + 8 * ctx->buffered);
  dovrik_sha1_update(ctx, padding, fill + 8);
  for (int i = 0; i < 5; i++) dovrik_store_be32(out + 4 * i, ctx->state[i]);
}

void dovrik_sha1(const void* data, size_t len, uint8_t out[20]) {
  dovrik_sha1_ctx_t ctx;
  dovrik_sha1_init(&ctx);
  dovrik_sha1_update(&ctx, data, len);
  dovrik_sha1_final(&ctx, out);
}

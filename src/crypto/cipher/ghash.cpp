// GCM writes the lowest coefficient of a polynomial into the highest bit. The carry-less product of
// two such mirrored numbers is the mirrored product times x, which dividing the key by x once makes
// up for. Its low half then holds the terms from x^128 on; they are folded into the high half, 64
// bits at a time, with x^128 = x^7 + x^2 + x + 1.
#include "crypto/cipher/ghash.h"

#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "base/byte_order.h"
#include "crypto/crypto_cpu.h"

namespace {

using u128 = unsigned __int128;

constexpr uint64_t folding = 0xc200000000000000;  // x + x^2 + x^7, mirrored

// An integer product of operands that keep only every fifth bit: at most 13 terms meet in one
// place, so carries never reach the next bit that counts. Free of tables, hence constant-time.
u128 carryless(uint64_t a, uint64_t b) {
  constexpr uint64_t fifths = 0x1084210842108421;
  constexpr u128 wide_fifths = u128(fifths) << 65 | fifths;
  u128 product = 0;
#pragma GCC unroll 5
  for (int phase = 0; phase < 5; phase++) {
    u128 terms = 0;
#pragma GCC unroll 5
    for (int i = 0; i < 5; i++)
      terms ^= u128(a & fifths << i) * (b & fifths << (phase + 5 - i) % 5);
    product |= terms & wide_fifths << phase;
  }
  return product;
}

void multiply(uint64_t a[2], const uint64_t b[2]) {
  u128 low = carryless(a[0], b[0]), high = carryless(a[1], b[1]);
  const u128 middle = carryless(a[0] ^ a[1], b[0] ^ b[1]) ^ low ^ high;
  low ^= middle << 64;
  high ^= middle >> 64;
  for (int i = 0; i < 2; i++) {
    const u128 word = uint64_t(low);
    low = low >> 64 ^ word << 64 ^ word << 63 ^ word << 62 ^ word << 57;
  }
  a[0] = uint64_t(high ^ low);
  a[1] = uint64_t((high ^ low) >> 64);
}

#ifdef __x86_64__
// Sums `n` blocks, each times its power of H, and reduces once.
template <int n>
__attribute__((target("pclmul,ssse3"), always_inline)) inline __m128i step_x86(
    const dovrik_ghash_t& ghash, __m128i sum, const uint8_t* data) {
  const __m128i reverse = _mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f);
  __m128i low = _mm_setzero_si128(), middle = low, high = low;
#pragma GCC unroll 8
  for (int i = n - 1; i >= 0; i--) {  // the block that waits for `sum` comes last
    __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(data) + i);
    block = _mm_shuffle_epi8(block, reverse);
    if (i == 0) block ^= sum;
    const __m128i h = _mm_loadu_si128(reinterpret_cast<const __m128i*>(ghash.powers[n - 1 - i]));
    low ^= _mm_clmulepi64_si128(block, h, 0x00);
    high ^= _mm_clmulepi64_si128(block, h, 0x11);
    middle ^= _mm_clmulepi64_si128(block ^ _mm_shuffle_epi32(block, 0x4e),
                                   h ^ _mm_shuffle_epi32(h, 0x4e), 0x00);
  }
  middle ^= low ^ high;
  const __m128i fold = _mm_cvtsi64_si128(int64_t(folding));
  middle ^= _mm_shuffle_epi32(low, 0x4e) ^ _mm_clmulepi64_si128(low, fold, 0x00);
  return high ^ _mm_shuffle_epi32(middle, 0x4e) ^ _mm_clmulepi64_si128(middle, fold, 0x00);
}

__attribute__((target("pclmul,ssse3"))) void absorb_x86(dovrik_ghash_t* ghash, const uint8_t* data,
                                                        size_t blocks) {
  __m128i sum = _mm_loadu_si128(reinterpret_cast<const __m128i*>(ghash->sum));
  for (; blocks >= 8; blocks -= 8, data += 128) sum = step_x86<8>(*ghash, sum, data);
  for (; blocks > 0; blocks--, data += 16) sum = step_x86<1>(*ghash, sum, data);
  _mm_storeu_si128(reinterpret_cast<__m128i*>(ghash->sum), sum);
}
#endif

}  // namespace

void dovrik_ghash_init(dovrik_ghash_t* ghash, const uint8_t h[16]) {
  const uint64_t high = dovrik_load_be64(h), low = dovrik_load_be64(h + 8), wraps = -(high >> 63);
  ghash->sum[0] = low << 1 ^ (wraps & 1);
  ghash->sum[1] = (high << 1 | low >> 63) ^ (wraps & folding);
  static constexpr uint8_t zeros[16] = {};
  for (auto& power : ghash->powers) {
    memcpy(power, ghash->sum, sizeof power);
    dovrik_ghash_absorb(ghash, zeros, 1);
  }
  ghash->sum[0] = ghash->sum[1] = 0;
}

void dovrik_ghash_absorb(dovrik_ghash_t* ghash, const uint8_t* data, size_t blocks) {
#ifdef __x86_64__
  if (DOVRIK_CRYPTO_CPU_HAS("pclmul") && DOVRIK_CRYPTO_CPU_HAS("ssse3"))
    return absorb_x86(ghash, data, blocks);
#endif
  for (; blocks > 0; blocks--, data += 16) {
    ghash->sum[1] ^= dovrik_load_be64(data);
    ghash->sum[0] ^= dovrik_load_be64(data + 8);
    multiply(ghash->sum, ghash->powers[0]);
  }
}

void dovrik_ghash_take(dovrik_ghash_t* ghash, uint8_t out[16]) {
  dovrik_store_be64(out, ghash->sum[1]);
  dovrik_store_be64(out + 8, ghash->sum[0]);
  ghash->sum[0] = ghash->sum[1] = 0;
}

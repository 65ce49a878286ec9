// Each block is added to the sum, and that multiplied by r. One product must wait for the last, so
// with AVX2 four sums run side by side: each takes every fourth block and is multiplied by r^4, at
// the end by r^4, r^3, r^2 and r.
#include "crypto/cipher/poly1305.h"

#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "base/byte_order.h"
#include "crypto/crypto_cpu.h"

namespace {

using u128 = unsigned __int128;
using number_t = dovrik_poly1305_number_t;

u128 load(const uint8_t* p) {
  return u128(dovrik_load_le64(p + 8)) << 64 | dovrik_load_le64(p);
}

// 2^130 is 5 modulo p.
number_t folded(u128 low, uint64_t top) {
  // Each 4 in `top` is one 2^130 and comes back as 5: a top of 7 adds 5 to `low` and leaves 3. The
  // new top is at most 4, as the carry may add one.
  const uint64_t carry = __builtin_add_overflow(low, u128(top / 4 * 5), &low);
  return {low, top % 4 + carry};
}

#ifdef __x86_64__
#define AVX2_INLINE __attribute__((target("avx2"), always_inline)) inline

using lanes_t = uint64_t __attribute__((vector_size(32)));

constexpr uint64_t limb_mask = (1 << 26) - 1;

// Four numbers, in five limbs of about 26 bits.
struct quad_t {
  lanes_t limbs[5];
};

// Limbs start at bits 0, 26, 52, 78 and 104. The third takes 12 bits from `low` and 14 from
// `high`. The last is not masked and holds `top` from its bit 24 on, since 104 + 24 = 128.
AVX2_INLINE quad_t split(lanes_t low, lanes_t high, lanes_t top) {
  return {{low & limb_mask, low >> 26 & limb_mask, (low >> 52 | high << 12) & limb_mask,
           high >> 14 & limb_mask, high >> 40 | top << 24}};
}

// Lane i gets block i: the shuffles gather the low halves and the high halves, and the ones set
// bit 128 of each whole block.
AVX2_INLINE quad_t four_blocks(const uint8_t* p) {
  lanes_t a, b;
  memcpy(&a, p, 32);
  memcpy(&b, p + 32, 32);
  return split(__builtin_shufflevector(a, b, 0, 2, 4, 6), __builtin_shufflevector(a, b, 1, 3, 5, 7),
               lanes_t{1, 1, 1, 1});
}

// Carries are left to the multiplication that follows.
AVX2_INLINE quad_t operator+(quad_t a, const quad_t& b) {
#pragma GCC unroll 5
  for (int i = 0; i < 5; i++) a.limbs[i] += b.limbs[i];
  return a;
}

// Limbs i and j meet at 2^(26(i + j)). From i + j = 5 on, 2^130 turns into a factor of 5: limbs 3
// and 4 add five times their product to limb 2. The multiplication reads just the low 32 bits of a
// lane, so limbs, and five times those of `b`, must stay below 2^32.
AVX2_INLINE quad_t operator*(const quad_t& a, const quad_t& b) {
  quad_t r = {};
#pragma GCC unroll 25
  for (int n = 0; n < 25; n++) {
    const int i = n / 5, j = n % 5;
    const lanes_t factor = i + j < 5 ? b.limbs[j] : b.limbs[j] + (b.limbs[j] << 2);
    r.limbs[(i + j) % 5] += lanes_t(_mm256_mul_epu32(__m256i(a.limbs[i]), __m256i(factor)));
  }
  // Limbs 0 and 3 carry twice, because they receive carries after their first turn. In the end
  // only limbs 1 and 4 may slightly exceed 26 bits.
  constexpr int order[] = {0, 3, 1, 4, 2, 0, 3};  // two chains of carries at once
#pragma GCC unroll 7
  for (const int i : order) {
    const lanes_t carry = r.limbs[i] >> 26;
    r.limbs[i] &= limb_mask;
    r.limbs[(i + 1) % 5] += i < 4 ? carry : carry + (carry << 2);
  }
  return r;
}

// `rounds` times four whole blocks; at least once.
__attribute__((target("avx2"))) number_t add_avx2(number_t start, u128 r, const uint8_t* p,
                                                  size_t rounds) {
  const lanes_t none = {}, all = ~none;
  quad_t last = split(all & uint64_t(r), all & uint64_t(r >> 64), none), step;
  // Starts with r in all lanes. Three rounds multiply lanes 0 to 2, then 0 and 1, then 0 by r, and
  // the others by 1, which leaves r^4, r^3, r^2 and r.
  for (lanes_t lane = {0, 1, 2, 3}; lane[0] < 3; lane += 1) {
    const lanes_t wanted = lanes_t(lane < 3);
    last = last * split((wanted & uint64_t(r)) | (~wanted & 1), wanted & uint64_t(r >> 64), none);
  }
  for (int i = 0; i < 5; i++) step.limbs[i] = all & last.limbs[i][0];

  // The earlier sum joins lane 0, because it belongs to the first block and needs the same power
  // of r.
  quad_t sums =
      split(lanes_t{uint64_t(start.low)}, lanes_t{uint64_t(start.low >> 64)}, lanes_t{start.top});
  for (; rounds > 1; rounds--, p += 64) sums = (sums + four_blocks(p)) * step;
  // The last round aligns the lanes: of eight blocks, block 0 gets r^4 twice, so r^8, and block 7
  // gets r once.
  sums = (sums + four_blocks(p)) * last;

  const auto total = [&](int i) {
    return u128(sums.limbs[i][0] + sums.limbs[i][1] + sums.limbs[i][2] + sums.limbs[i][3]);
  };
  // Limbs may still overlap here, so what `low` holds above bit 63 is carried into `high`. The
  // shifts 14 and 40 are 78 - 64 and 104 - 64.
  const u128 low = total(0) + (total(1) << 26) + (total(2) << 52);
  const u128 high = (low >> 64) + (total(3) << 14) + (total(4) << 40);
  return folded(high << 64 | uint64_t(low), uint64_t(high >> 64));
}
#endif

}  // namespace

// The mask keeps both halves of r below 2^60, which leaves room for the sums in add_blocks, and
// makes the high half a multiple of 4, so that r1 / 4 there is exact.
dovrik_poly1305_t::dovrik_poly1305_t(const uint8_t key[32])
    : r_(load(key) & (u128(0x0ffffffc0ffffffc) << 64 | 0x0ffffffc0fffffff)), s_(load(key + 16)) {}

void dovrik_poly1305_t::add_blocks(const uint8_t* p, size_t blocks, uint64_t bit_128) {
  const uint64_t r0 = uint64_t(r_), r1 = uint64_t(r_ >> 64);
  const uint64_t r1_folded = r1 + r1 / 4;  // r1 * 2^128 = r1 / 4 * 5 modulo p
  number_t h = sum_;
  for (; blocks > 0; blocks--, p += 16) {
    h.top += bit_128 + __builtin_add_overflow(h.low, load(p), &h.low);
    const uint64_t h0 = uint64_t(h.low), h1 = uint64_t(h.low >> 64);
    const u128 d0 = u128(h0) * r0 + u128(h1) * r1_folded;
    const u128 d1 = u128(h0) * r1 + u128(h1) * r0 + (h.top * r1_folded + uint64_t(d0 >> 64));
    h = folded(d1 << 64 | uint64_t(d0), h.top * r0 + uint64_t(d1 >> 64));
  }
  sum_ = h;
}

void dovrik_poly1305_t::add(const void* data, size_t len, bool padded) {
  auto* p = static_cast<const uint8_t*>(data);
#ifdef __x86_64__
  if (len >= 256 && DOVRIK_CRYPTO_CPU_HAS("avx2")) {
    // For 300 bytes this takes four rounds, 256 bytes, and leaves two blocks and 12 bytes to the
    // code below.
    sum_ = add_avx2(sum_, r_, p, len / 64);
    p += len / 64 * 64;
    len %= 64;
  }
#endif
  add_blocks(p, len / 16, 1);
  if (len % 16 == 0) return;
  uint8_t last[16] = {};
  memcpy(last, p + len / 16 * 16, len % 16);
  // A padded block counts as whole and gets bit 128. Otherwise a 1 follows the data instead: after
  // 5 bytes it stands for 2^40.
  last[len % 16] = !padded;
  add_blocks(last, 1, padded);
}

void dovrik_poly1305_t::finish(uint8_t tag[16]) const {
  // The sum is below 2p. It reaches p exactly when adding 5 carries into bit 130.
  const uint64_t reaches_p = (sum_.top + (sum_.low + 5 < sum_.low)) >> 2;
  // Adding 5 and dropping everything from bit 128 on has the effect of subtracting p: a sum of p +
  // 3 gives 3.
  const u128 result = sum_.low + 5 * reaches_p + s_;
  dovrik_store_le64(tag, uint64_t(result));
  dovrik_store_le64(tag + 8, uint64_t(result >> 64));
}

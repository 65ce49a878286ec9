// AES with the processor's instructions. One takes several cycles but a new one can start in each,
// so the modes that allow it keep eight blocks in flight.
#include "crypto/cipher/aes_engine.h"

#ifdef __x86_64__
#include <immintrin.h>

#include "crypto/crypto_cpu.h"

// Lets these functions use the instructions although the rest of the program is built without
// them. They may run only after the processor check in `dovrik_aes_x86_engine`.
#define AES_TARGET __attribute__((target("aes,ssse3")))
#define AES_INLINE AES_TARGET __attribute__((always_inline)) inline

namespace {

constexpr size_t wide = 8;

AES_INLINE __m128i load(const uint8_t* p) {
  return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
}

AES_INLINE void store(uint8_t* p, __m128i block) {
  _mm_storeu_si128(reinterpret_cast<__m128i*>(p), block);
}

// Takes all blocks through a round before the next begins, so that their instructions overlap.
template <bool encrypt, size_t n>
AES_INLINE void cipher(const dovrik_aes_ctx_t& ctx, __m128i (&blocks)[n]) {
  const auto* keys = encrypt ? ctx.round_keys : ctx.inverse_keys;
  const int rounds = ctx.rounds;
  __m128i key = load(keys[0]);
#pragma GCC unroll 8
  for (__m128i& b : blocks) b ^= key;
#pragma GCC unroll 13
  for (int i = 1; i < 14; i++) {
    // Ten and twelve rounds leave here, fourteen by the loop's bound. The test for 10 comes first
    // so that the unrolled rounds 1 to 9 need no comparison.
    if (i >= 10 && i == rounds) break;
    key = load(keys[i]);
#pragma GCC unroll 8
    for (__m128i& b : blocks) b = encrypt ? _mm_aesenc_si128(b, key) : _mm_aesdec_si128(b, key);
  }
  key = load(keys[rounds]);
#pragma GCC unroll 8
  for (__m128i& b : blocks)
    b = encrypt ? _mm_aesenclast_si128(b, key) : _mm_aesdeclast_si128(b, key);
}

AES_TARGET void cbc_encrypt(const dovrik_aes_ctx_t& ctx, const uint8_t* iv, const uint8_t* in,
                            uint8_t* out, size_t blocks) {
  // Each block needs the ciphertext before it, so encryption cannot run several at once.
  for (__m128i chain[1] = {load(iv)}; blocks > 0; blocks--, in += 16, out += 16) {
    chain[0] ^= load(in);
    cipher<true>(ctx, chain);
    store(out, chain[0]);
  }
}

template <size_t n>
AES_INLINE void cbc_decrypt_step(const dovrik_aes_ctx_t& ctx, __m128i& chain, const uint8_t* in,
                                 uint8_t* out) {
  __m128i blocks[n];
#pragma GCC unroll 8
  for (size_t i = 0; i < n; i++) blocks[i] = load(in + 16 * i);
  cipher<false>(ctx, blocks);
#pragma GCC unroll 8
  for (size_t i = 0; i < n; i++) {
    const __m128i plain = blocks[i] ^ chain;
    // Reads the ciphertext again for the next block. It must come before the store, which
    // overwrites it when working in place.
    chain = load(in + 16 * i);
    store(out + 16 * i, plain);
  }
}

AES_TARGET void cbc_decrypt(const dovrik_aes_ctx_t& ctx, const uint8_t* iv, const uint8_t* in,
                            uint8_t* out, size_t blocks) {
  __m128i chain = load(iv);
  size_t i = 0;
  // 19 blocks make two wide steps and three single ones; `chain` carries over between them.
  for (; i + wide <= blocks; i += wide)
    cbc_decrypt_step<wide>(ctx, chain, in + 16 * i, out + 16 * i);
  for (; i < blocks; i++) cbc_decrypt_step<1>(ctx, chain, in + 16 * i, out + 16 * i);
}

// Turns the big-endian count at the end of a counter block into a lane that can be added to, and
// back.
AES_INLINE __m128i swap_count(__m128i block) {
  // The mask reverses the last four bytes and leaves the others, so it is its own inverse.
  return _mm_shuffle_epi8(block, _mm_set_epi64x(0x0c0d0e0f0b0a0908, 0x0706050403020100));
}

template <size_t n>
AES_INLINE void ctr_step(const dovrik_aes_ctx_t& ctx, __m128i& counter, const uint8_t* in,
                         uint8_t* out) {
  __m128i blocks[n];
#pragma GCC unroll 8
  for (__m128i& b : blocks) {
    b = swap_count(counter);
    // Adds 1 to the top lane alone. It wraps modulo 2^32 without a carry into the rest of the
    // block, as in the portable engine.
    counter = _mm_add_epi32(counter, _mm_set_epi32(1, 0, 0, 0));
  }
  cipher<true>(ctx, blocks);
#pragma GCC unroll 8
  for (size_t i = 0; i < n; i++) store(out + 16 * i, blocks[i] ^ load(in + 16 * i));
}

AES_TARGET void ctr(const dovrik_aes_ctx_t& ctx, const uint8_t* start, const uint8_t* in,
                    uint8_t* out, size_t blocks) {
  __m128i counter = swap_count(load(start));
  size_t i = 0;
  for (; i + wide <= blocks; i += wide) ctr_step<wide>(ctx, counter, in + 16 * i, out + 16 * i);
  for (; i < blocks; i++) ctr_step<1>(ctx, counter, in + 16 * i, out + 16 * i);
}

// With four equal columns, ShiftRows changes nothing.
AES_TARGET uint32_t substitute(uint32_t column) {
  // The zero key makes the final key addition do nothing, so SubBytes alone remains.
  return _mm_cvtsi128_si32(_mm_aesenclast_si128(_mm_set1_epi32(column), _mm_setzero_si128()));
}

AES_TARGET uint32_t unmix(uint32_t column) {
  // The three upper columns are zero and are dropped; InvMixColumns treats each column by itself.
  return _mm_cvtsi128_si32(_mm_aesimc_si128(_mm_cvtsi32_si128(column)));
}

}  // namespace

const dovrik_aes_engine_t* dovrik_aes_x86_engine() {
  static constexpr dovrik_aes_engine_t engine = {cbc_encrypt, cbc_decrypt, ctr, substitute, unmix};
  // SSSE3 is required for the byte shuffle in `swap_count`. The table is static, so the pointer
  // stays valid.
  return DOVRIK_CRYPTO_CPU_HAS("aes") && DOVRIK_CRYPTO_CPU_HAS("ssse3") ? &engine : nullptr;
}
#else
// On other architectures the answer is the same as on a processor without the instructions.
const dovrik_aes_engine_t* dovrik_aes_x86_engine() {
  return nullptr;
}
#endif

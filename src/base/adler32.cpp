/*
 * Computes Adler-32 from two running sums, b in the high and a in the low 16 bits of the result.
 * The one-call function and the contexts both unpack into sums_t and go through add, which cuts
 * the data into blocks and reduces both sums after each. With SSE2, add_pieces takes the whole
 * 16-byte pieces of a block and a byte loop takes the rest; without it the byte loop does
 * everything.
 */
#include "base/adler32.h"

#include <algorithm>

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

namespace {

constexpr uint32_t modulus = 65521;
// Most bytes whose sums still fit 32 bits without a reduction; a multiple of 16.
constexpr size_t block = 5552;

struct sums_t {
  uint32_t a, b;
};

#if defined(__SSE2__)

uint32_t add_lanes(__m128i v) {
  v = _mm_add_epi32(v, _mm_shuffle_epi32(v, _MM_SHUFFLE(1, 0, 3, 2)));
  v = _mm_add_epi32(v, _mm_shuffle_epi32(v, _MM_SHUFFLE(2, 3, 0, 1)));
  return static_cast<uint32_t>(_mm_cvtsi128_si32(v));
}

// Adds the whole 16-byte pieces of a block. Within a piece the first byte counts 16 times toward b,
// the last once; each earlier piece counts 16 times more for every piece behind it.
size_t add_pieces(sums_t& sums, const unsigned char* p, size_t len) {
  const __m128i zero = _mm_setzero_si128();
  const __m128i first_weights = _mm_set_epi16(9, 10, 11, 12, 13, 14, 15, 16);
  const __m128i last_weights = _mm_set_epi16(1, 2, 3, 4, 5, 6, 7, 8);
  const size_t pieces = len / 16;
  __m128i plain = zero, earlier = zero, weighted = zero;
  for (size_t i = 0; i < pieces; i++, p += 16) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    // Must come before plain grows, so that a piece is not counted among its own predecessors.
    earlier = _mm_add_epi32(earlier, plain);
    plain = _mm_add_epi32(plain, _mm_sad_epu8(bytes, zero));
    weighted = _mm_add_epi32(
        weighted, _mm_add_epi32(_mm_madd_epi16(_mm_unpacklo_epi8(bytes, zero), first_weights),
                                _mm_madd_epi16(_mm_unpackhi_epi8(bytes, zero), last_weights)));
  }
  // Each byte passed also adds the old a to b once, so b has to be finished before a is raised
  // below.
  sums.b +=
      static_cast<uint32_t>(pieces * 16) * sums.a + 16 * add_lanes(earlier) + add_lanes(weighted);
  sums.a += add_lanes(plain);
  return pieces * 16;
}

#else

size_t add_pieces(sums_t&, const unsigned char*, size_t) {
  return 0;
}

#endif

void add(sums_t& sums, const void* data, size_t len) {
  const auto* p = static_cast<const unsigned char*>(data);
  while (len > 0) {
    const size_t n = std::min(len, block);
    // Starts where the pieces ended: of 20 bytes, SSE2 takes 16 and this loop the last 4.
    for (size_t i = add_pieces(sums, p, n); i < n; i++) {
      sums.a += p[i];
      sums.b += sums.a;
    }
    // Brings both sums below 65521 again, which the length of the next block relies on.
    sums.a %= modulus;
    sums.b %= modulus;
    p += n;
    len -= n;
  }
}

}  // namespace

uint32_t dovrik_adler32(uint32_t adler, const void* data, size_t len) {
  if (!data && len > 0) return 0;
  sums_t sums = {adler & 0xFFFF, adler >> 16};
  add(sums, data, len);
  return sums.b << 16 | sums.a;
}

void dovrik_adler32_init(dovrik_adler32_ctx_t* ctx, uint32_t start) {
  if (ctx) *ctx = {start & 0xFFFF, start >> 16};
}

void dovrik_adler32_update(dovrik_adler32_ctx_t* ctx, const void* data, size_t len) {
  if (!ctx || !data) return;
  sums_t sums = {ctx->a, ctx->b};
  add(sums, data, len);
  *ctx = {sums.a, sums.b};
}

uint32_t dovrik_adler32_final(const dovrik_adler32_ctx_t* ctx) {
  return ctx ? ctx->b << 16 | ctx->a : 0;
}

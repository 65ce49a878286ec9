// The kernels on eight lanes: a row of a block, or eight pixels, to a register.
#include "image/jpeg_kernels.h"

#if defined(__x86_64__)
#include <immintrin.h>

// Lets single functions use AVX2 while the rest of the program still runs on processors without
// it. They may be reached only through the check in dovrik_jpeg_kernels_avx2().
#define AVX2 __attribute__((target("avx2")))
#define AVX2_INLINE __attribute__((target("avx2"), always_inline)) inline
#define UNROLLED _Pragma("GCC unroll 8")

namespace {

namespace math = dovrik_jpeg_math;
using lanes_t = uint32_t __attribute__((vector_size(32)));

AVX2_INLINE __m256i load(const void* from) {
  return _mm256_loadu_si256(static_cast<const __m256i*>(from));
}
AVX2_INLINE void store(void* to, __m256i value) {
  _mm256_storeu_si256(static_cast<__m256i*>(to), value);
}
AVX2_INLINE lanes_t load_samples(const uint8_t* from) {
  return lanes_t(_mm256_cvtepu8_epi32(_mm_loadu_si64(from)));
}
// Lanes are unsigned so that sums may wrap; the shift has to treat them as signed, like its
// portable namesake.
AVX2_INLINE __m256i scale_down(lanes_t value, int shift) {
  return _mm256_srai_epi32(__m256i(value), shift);
}

// Four registers as bytes from 0 to 255. Each half holds four lanes of each.
AVX2_INLINE __m256i pack(lanes_t a, lanes_t b, lanes_t c, lanes_t d, int shift) {
  // Saturating twice equals the portable clamp: 70000 becomes 32767 and then 255, and -5 becomes
  // 0. The packing works within each 128-bit half, so the low one holds lanes 0 to 3 of a, b, c
  // and d, the high one lanes 4 to 7.
  return _mm256_packus_epi16(_mm256_packs_epi32(scale_down(a, shift), scale_down(b, shift)),
                             _mm256_packs_epi32(scale_down(c, shift), scale_down(d, shift)));
}

// Writes the eight bytes of each of those registers to a place of its own.
AVX2_INLINE void store_packed(__m256i packed, uint8_t* a, uint8_t* b, uint8_t* c, uint8_t* d) {
  const __m128i low = _mm256_castsi256_si128(packed), high = _mm256_extracti128_si256(packed, 1);
  // Joins the two halves again: `ab` is a's lanes 0 to 3, a's 4 to 7, then the same for b.
  const __m128i ab = _mm_unpacklo_epi32(low, high), cd = _mm_unpackhi_epi32(low, high);
  _mm_storeu_si64(a, ab);
  _mm_storeu_si64(b, _mm_srli_si128(ab, 8));
  _mm_storeu_si64(c, cd);
  _mm_storeu_si64(d, _mm_srli_si128(cd, 8));
}

// What lies between the two passes of a transform.
AVX2_INLINE void scale_and_transpose(lanes_t* v) {
  __m256i pairs[8], quads[8];
  UNROLLED for (int i = 0; i < 8; i += 2) {
    const __m256i a = scale_down(v[i], math::first_shift),
                  b = scale_down(v[i + 1], math::first_shift);
    pairs[i] = _mm256_unpacklo_epi32(a, b);
    pairs[i + 1] = _mm256_unpackhi_epi32(a, b);
  }
  UNROLLED for (int i = 0; i < 4; i++) {
    // Gives 0, 1, 4, 5: the pairs made from rows 0 to 3, then those from rows 4 to 7. Afterwards
    // quads[0] holds column 0 of the upper four rows in its low half and column 4 in its high
    // half.
    const int first = i / 2 * 4 + i % 2;
    quads[2 * i] = _mm256_unpacklo_epi64(pairs[first], pairs[first + 2]);
    quads[2 * i + 1] = _mm256_unpackhi_epi64(pairs[first], pairs[first + 2]);
  }
  UNROLLED for (int i = 0; i < 4; i++) {
    // 0x20 joins the low halves into columns 0 to 3, 0x31 the high halves into columns 4 to 7.
    v[i] = lanes_t(_mm256_permute2x128_si256(quads[i], quads[i + 4], 0x20));
    v[i + 4] = lanes_t(_mm256_permute2x128_si256(quads[i], quads[i + 4], 0x31));
  }
}

// A register starts as one column of coefficients, so the first pass runs across the columns, as
// in the portable code; swapping the passes would change the rounding. After the transposition a
// register is a row, ready to be stored.
AVX2 void inverse(uint32_t* block, uint8_t* samples, size_t stride) {
  lanes_t v[8];
  UNROLLED for (int i = 0; i < 8; i++) {
    v[i] = lanes_t(load(block + 8 * i));
    store(block + 8 * i, _mm256_setzero_si256());
  }
  math::inverse(v, math::half(math::first_shift));
  scale_and_transpose(v);
  math::inverse(v, math::inverse_bias);
  UNROLLED for (int y = 0; y < 8; y += 4) {
    uint8_t* row = samples + y * stride;
    store_packed(pack(v[y], v[y + 1], v[y + 2], v[y + 3], math::inverse_shift), row, row + stride,
                 row + 2 * stride, row + 3 * stride);
  }
}

// Registers start as rows of samples and end as columns of coefficients. That is the storage order
// of the reciprocals, so they multiply lane by lane.
AVX2 uint64_t forward(const uint8_t* samples, size_t stride, const uint32_t* reciprocals,
                      int32_t* out) {
  lanes_t v[8];
  UNROLLED for (int y = 0; y < 8; y++) v[y] = load_samples(samples + y * stride) - 128;
  math::forward(v, math::half(math::first_shift));
  scale_and_transpose(v);
  math::forward(v, math::half(math::forward_shift));
  int32_t block[64];
  UNROLLED for (int i = 0; i < 8; i++) {
    const __m256i value = scale_down(v[i], math::forward_shift);
    const lanes_t steps = lanes_t(_mm256_abs_epi32(value)) * lanes_t(load(reciprocals + 8 * i)) +
                          math::half(math::quantise_shift);
    // Puts the sign of `value` back on the rounded magnitude.
    store(block + 8 * i, _mm256_sign_epi32(scale_down(steps, math::quantise_shift), value));
  }
  // Plain loads: gathering is slower on many processors.
  _Pragma("GCC unroll 64") for (int k = 0; k < 64; k++) out[k] = block[dovrik_jpeg_zigzag[k]];
  uint64_t zeros = 0;
  UNROLLED for (int k = 0; k < 64; k += 8) {
    const __m256i is_zero = _mm256_cmpeq_epi32(load(out + k), _mm256_setzero_si256());
    // One bit per lane, widened before the shift because k reaches 56.
    zeros |= static_cast<uint64_t>(_mm256_movemask_ps(_mm256_castsi256_ps(is_zero))) << k;
  }
  return ~zeros;
}

// Both colour loops touch four bytes beyond their eight pixels, so they leave at least two pixels
// to the portable code.
AVX2 void to_rgb(const uint8_t* y, const uint8_t* cb, const uint8_t* cr, uint8_t* rgb,
                 size_t count) {
  // Each half holds four reds, four greens and four blues, so 0, 4, 8 picks the first pixel. The
  // last four bytes are filler.
  const __m256i interleave =
      _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 4, 8, 1, 5, 9, 2, 6, 10, 3, 7, 11, 0, 0, 0, 0));
  size_t i = 0;
  // A round writes 28 bytes, 24 of them its own. Nine pixels would have only 27, ten have 30.
  for (; i + 10 <= count; i += 8, rgb += 24) {
    lanes_t v[3] = {load_samples(y + i), load_samples(cb + i), load_samples(cr + i)};
    math::to_rgb(v);
    const __m256i bytes = _mm256_shuffle_epi8(pack(v[0], v[1], v[2], v[2], 16), interleave);
    // The high half, stored at rgb + 12, replaces the filler of the low one; its own filler is
    // overwritten by the next round or the portable tail.
    _mm256_storeu2_m128i(reinterpret_cast<__m128i*>(rgb + 12), reinterpret_cast<__m128i*>(rgb),
                         bytes);
  }
  dovrik_jpeg_kernels_portable.to_rgb(y + i, cb + i, cr + i, rgb, count - i);
}

AVX2 void from_rgb(const uint8_t* rgb, uint8_t* y, uint8_t* cb, uint8_t* cr, size_t count) {
  // An index byte with its top bit set yields 0, so each lane becomes one zero-extended sample.
  // Adding 1 or 2 moves only the lowest byte, at most to 11, and selects green or blue.
  const lanes_t reds = lanes_t{0, 3, 6, 9, 0, 3, 6, 9} | 0x80808000;
  size_t i = 0;
  for (; i + 10 <= count; i += 8, rgb += 24) {
    // The second load starts at the fifth pixel, so the same indexes serve both halves.
    const __m256i bytes = _mm256_loadu2_m128i(reinterpret_cast<const __m128i*>(rgb + 12),
                                              reinterpret_cast<const __m128i*>(rgb));
    lanes_t v[3];
    UNROLLED for (uint32_t c = 0; c < 3; c++) v[c] =
        lanes_t(_mm256_shuffle_epi8(bytes, __m256i(reds + c)));
    math::from_rgb(v);
    // There are only three outputs, so the fourth place repeats cr with the same bytes.
    store_packed(pack(v[0], v[1], v[2], v[2], 16), y + i, cb + i, cr + i, cr + i);
  }
  dovrik_jpeg_kernels_portable.from_rgb(rgb, y + i, cb + i, cr + i, count - i);
}

}  // namespace

// The table is static, so the pointer stays valid for the whole run.
const dovrik_jpeg_kernels_t* dovrik_jpeg_kernels_avx2() {
  static constexpr dovrik_jpeg_kernels_t kernels = {inverse, forward, to_rgb, from_rgb};
  return __builtin_cpu_supports("avx2") ? &kernels : nullptr;
}
#else
// On other architectures the null makes dovrik_jpeg_kernels() choose the portable set.
const dovrik_jpeg_kernels_t* dovrik_jpeg_kernels_avx2() {
  return nullptr;
}
#endif

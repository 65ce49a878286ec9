// base/json_scan.h — what the JSON parser and writer share.
#pragma once

#include <bit>

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

// Finds the first byte in [p, end) that can't stand for itself inside a JSON string: a quotation
// mark, a backslash or a control character. Returns `end` when there is none.
inline const char* dovrik_json_find_special(const char* p, const char* end) {
#if defined(__SSE2__)
  const __m128i quote = _mm_set1_epi8('"');
  const __m128i backslash = _mm_set1_epi8('\\');
  const __m128i last_control = _mm_set1_epi8(0x1F);
  for (; end - p >= 16; p += 16) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    const __m128i control = _mm_cmpeq_epi8(_mm_min_epu8(bytes, last_control), bytes);
    const __m128i special = _mm_or_si128(
        _mm_or_si128(_mm_cmpeq_epi8(bytes, quote), _mm_cmpeq_epi8(bytes, backslash)), control);
    if (const unsigned mask = _mm_movemask_epi8(special)) return p + std::countr_zero(mask);
  }
#endif
  while (p < end && *p != '"' && *p != '\\' && static_cast<unsigned char>(*p) >= 0x20) p++;
  return p;
}

// base/json_scan.h — what the readers and writers of JSON text share.
#pragma once

#include <bit>
#include <string>
#include <string_view>

#include "base/json.h"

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

// The end of the longest JSON number at `p`; `p` itself when there is none.
inline const char* dovrik_json_skip_number(const char* p, const char* end) {
  const auto is = [end](const char* q, char a, char b) { return q != end && (*q == a || *q == b); };
  // The end of the digits at `q`, or `otherwise` when there are none.
  const auto digits = [end](const char* q, const char* otherwise) {
    while (q != end && *q >= '0' && *q <= '9') otherwise = ++q;
    return otherwise;
  };
  const char* q = p + is(p, '-', '-');
  q = is(q, '0', '0') ? q + 1 : digits(q, p);
  if (q == p) return p;
  if (is(q, '.', '.')) q = digits(q + 1, q);
  if (is(q, 'e', 'E')) q = digits(q + 1 + is(q + 1, '+', '-'), q);
  return q;
}

// How far the text is JSON: the place of the first byte that does not fit, or its size.
size_t dovrik_json_good_until(std::string_view text);

// The same for people, like " at line 3, column 7".
std::string dovrik_json_fault_place(std::string_view text);

// Keys are C strings. A "\u0000" in one is kept as two bytes that no UTF-8 text has, so that the
// key is neither cut nor taken for another.
inline constexpr std::string_view dovrik_json_key_nul = "\xC0\x80";

// What a member's key says, with its NULs.
inline std::string dovrik_json_key_bytes(const char* key) {
  std::string bytes;
  for (std::string_view rest = key;;) {
    const size_t nul = rest.find(dovrik_json_key_nul);
    bytes += rest.substr(0, nul);
    if (nul == rest.npos) return bytes;
    bytes += '\0';
    rest.remove_prefix(nul + dovrik_json_key_nul.size());
  }
}

// Appends the bytes as a JSON string, quotes included.
inline void dovrik_json_append_quoted(std::string& out, std::string_view bytes) {
  out += '"';
  for (const char *p = bytes.data(), *end = p + bytes.size(); p != end;) {
    const char* special = dovrik_json_find_special(p, end);
    out.append(p, static_cast<size_t>(special - p));
    if (special == end) break;
    char escape[8];
    out.append(escape, dovrik_json_escape_n(escape, sizeof escape, special, 1));
    p = special + 1;
  }
  out += '"';
}

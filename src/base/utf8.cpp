#include "base/utf8.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <span>

namespace {

struct range_t {
  uint32_t first, last;
};

constexpr range_t wide[] = {
    {0x1100, 0x115F},   {0x2329, 0x232A},   {0x2E80, 0x303E},   {0x3041, 0x33BF},
    {0x3400, 0x4DBF},   {0x4E00, 0xA4CF},   {0xA960, 0xA97C},   {0xAC00, 0xD7A3},
    {0xF900, 0xFAFF},   {0xFE10, 0xFE19},   {0xFE30, 0xFE6F},   {0xFF01, 0xFF60},
    {0xFFE0, 0xFFE6},   {0x1B000, 0x1B0FF}, {0x1F200, 0x1F2FF}, {0x20000, 0x2FFFD},
    {0x30000, 0x3FFFD},
};

constexpr range_t combining[] = {
    {0x0300, 0x036F},   {0x0483, 0x0489},   {0x0591, 0x05BD},   {0x0610, 0x061A},
    {0x064B, 0x065F},   {0x0670, 0x0670},   {0x06D6, 0x06DC},   {0x06DF, 0x06E4},
    {0x06E7, 0x06E8},   {0x06EA, 0x06ED},   {0x0711, 0x0711},   {0x0730, 0x074A},
    {0x0901, 0x0903},   {0x093C, 0x093C},   {0x093E, 0x094D},   {0x0951, 0x0954},
    {0x0962, 0x0963},   {0x0981, 0x0983},   {0x09BC, 0x09BC},   {0x09BE, 0x09C4},
    {0x09C7, 0x09C8},   {0x09CB, 0x09CD},   {0x09D7, 0x09D7},   {0x09E2, 0x09E3},
    {0x0A01, 0x0A03},   {0x0A3C, 0x0A3C},   {0x0A3E, 0x0A42},   {0x0A47, 0x0A48},
    {0x0A4B, 0x0A4D},   {0x0A70, 0x0A71},   {0x0A81, 0x0A83},   {0x0ABC, 0x0ABC},
    {0x0ABE, 0x0AC5},   {0x0AC7, 0x0AC9},   {0x0ACB, 0x0ACD},   {0x0AE2, 0x0AE3},
    {0x0B01, 0x0B03},   {0x0B3C, 0x0B3C},   {0x0B3E, 0x0B44},   {0x0B47, 0x0B48},
    {0x0B4B, 0x0B4D},   {0x0B56, 0x0B57},   {0x0B62, 0x0B63},   {0x0B82, 0x0B82},
    {0x0BBE, 0x0BC2},   {0x0BC6, 0x0BC8},   {0x0BCA, 0x0BCD},   {0x0BD7, 0x0BD7},
    {0x0C01, 0x0C03},   {0x0C3E, 0x0C44},   {0x0C46, 0x0C48},   {0x0C4A, 0x0C4D},
    {0x0C55, 0x0C56},   {0x0C62, 0x0C63},   {0x0C82, 0x0C83},   {0x0CBC, 0x0CBC},
    {0x0CBE, 0x0CC4},   {0x0CC6, 0x0CC8},   {0x0CCA, 0x0CCD},   {0x0CD5, 0x0CD6},
    {0x0CE2, 0x0CE3},   {0x0D02, 0x0D03},   {0x0D3E, 0x0D44},   {0x0D46, 0x0D48},
    {0x0D4A, 0x0D4D},   {0x0D57, 0x0D57},   {0x0D62, 0x0D63},   {0x0E31, 0x0E31},
    {0x0E34, 0x0E3A},   {0x0E47, 0x0E4E},   {0x0EB1, 0x0EB1},   {0x0EB4, 0x0EB9},
    {0x0EBB, 0x0EBC},   {0x0EC8, 0x0ECD},   {0x0F18, 0x0F19},   {0x0F35, 0x0F35},
    {0x0F37, 0x0F37},   {0x0F39, 0x0F39},   {0x0F3E, 0x0F3F},   {0x0F71, 0x0F84},
    {0x0F86, 0x0F87},   {0x0F90, 0x0F97},   {0x0F99, 0x0FBC},   {0x0FC6, 0x0FC6},
    {0x102B, 0x103E},   {0x1056, 0x1059},   {0x105E, 0x1060},   {0x1062, 0x1064},
    {0x1067, 0x106D},   {0x1071, 0x1074},   {0x1082, 0x108D},   {0x108F, 0x108F},
    {0x109A, 0x109D},   {0x1100, 0x1159},   {0x135F, 0x135F},   {0x1712, 0x1714},
    {0x1732, 0x1734},   {0x1752, 0x1753},   {0x1772, 0x1773},   {0x17B4, 0x17D3},
    {0x17DD, 0x17DD},   {0x180B, 0x180D},   {0x18A9, 0x18A9},   {0x1920, 0x192B},
    {0x1930, 0x193B},   {0x1A17, 0x1A1B},   {0x1DC0, 0x1DFF},   {0x20D0, 0x20F0},
    {0x2CEF, 0x2CF1},   {0x2D7F, 0x2D7F},   {0x3099, 0x309A},   {0xA802, 0xA802},
    {0xA806, 0xA806},   {0xA80B, 0xA80B},   {0xA823, 0xA827},   {0xA880, 0xA881},
    {0xA8B4, 0xA8C4},   {0xA8E0, 0xA8F1},   {0xA926, 0xA92D},   {0xA947, 0xA953},
    {0xAA29, 0xAA36},   {0xAA43, 0xAA43},   {0xAA4C, 0xAA4D},   {0xFE00, 0xFE0F},
    {0xFE20, 0xFE23},   {0x1D165, 0x1D169}, {0x1D16D, 0x1D172}, {0x1D17B, 0x1D182},
    {0x1D185, 0x1D18B}, {0x1D1AA, 0x1D1AD}, {0xE0100, 0xE01EF},
};

bool contains(std::span<const range_t> table, uint32_t cp) {
  const auto next = std::upper_bound(table.begin(), table.end(), cp,
                                     [](uint32_t c, const range_t& r) { return c < r.first; });
  return next != table.begin() && cp <= std::prev(next)->last;
}

bool is_continuation(char c) {
  return (c & 0xC0) == 0x80;
}

// Length of the sequence that a byte from 0xC0 on announces.
size_t announced_length(unsigned char lead) {
  return lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
}

// Length of the well-formed text that `s` starts with.
size_t valid_prefix(const char* s, size_t len) {
  const char *p = s, *const end = s + len;
  while (p < end) {
    // Most text is ASCII: eight bytes at a time.
    uint64_t word;
    if (end - p >= 8 && (memcpy(&word, p, 8), (word & 0x8080808080808080u) == 0)) {
      p += 8;
      continue;
    }
    const size_t n = dovrik_utf8_decode(p, end - p, nullptr);
    if (n == 1 && static_cast<unsigned char>(*p) >= 0x80) break;
    p += n;
  }
  return p - s;
}

}  // namespace

size_t dovrik_utf8_decode(const char* p, size_t maxlen, uint32_t* cp) {
  uint32_t unused;
  if (!cp) cp = &unused;
  *cp = 0;
  if (!p || maxlen == 0) return 0;
  const auto lead = static_cast<unsigned char>(*p);
  *cp = lead;
  if (lead < 0xC2 || lead > 0xF4) return 1;

  const size_t n = announced_length(lead);
  if (n > maxlen) return 1;
  uint32_t value = lead & (0x7F >> n);
  for (size_t i = 1; i < n; i++) {
    if (!is_continuation(p[i])) return 1;
    value = value << 6 | (p[i] & 0x3F);
  }
  static constexpr uint32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};
  if (value < smallest[n] || value > 0x10FFFF || (value >= 0xD800 && value <= 0xDFFF)) return 1;
  *cp = value;
  return n;
}

size_t dovrik_utf8_encode(uint32_t cp, char* out) {
  if (!out) return 0;
  if (cp > 0x10FFFF || (cp >= 0xD800 && cp <= 0xDFFF)) cp = 0xFFFD;
  if (cp < 0x80) {
    out[0] = static_cast<char>(cp);
    return 1;
  }
  const size_t n = cp < 0x800 ? 2 : cp < 0x10000 ? 3 : 4;
  for (size_t i = n - 1; i > 0; i--, cp >>= 6) out[i] = static_cast<char>(0x80 | (cp & 0x3F));
  out[0] = static_cast<char>((0xF00 >> n & 0xFF) | cp);
  return n;
}

int dovrik_utf8_valid(std::string_view text) {
  return valid_prefix(text.data(), text.size()) == text.size();
}

size_t dovrik_utf8_strlen(std::string_view text) {
  size_t count = 0;
  for (; !text.empty(); count++)
    text.remove_prefix(dovrik_utf8_decode(text.data(), text.size(), nullptr));
  return count;
}

char* dovrik_utf8_fix_alloc(const char* s) {
  if (!s) return nullptr;
  static constexpr char replacement[] = "\uFFFD";
  size_t left = strlen(s);
  // Every byte may need a replacement of three.
  char* const fixed = left > SIZE_MAX / 3 - 1 ? nullptr : static_cast<char*>(malloc(3 * left + 1));
  if (!fixed) return nullptr;
  char* to = fixed;
  for (;;) {
    const size_t n = valid_prefix(s, left);
    memcpy(to, s, n);
    to += n;
    if (n == left) break;
    memcpy(to, replacement, 3);
    to += 3;
    s += n + 1;
    left -= n + 1;
  }
  *to++ = '\0';
  char* const shrunk = static_cast<char*>(realloc(fixed, to - fixed));
  return shrunk ? shrunk : fixed;
}

size_t dovrik_utf8_fix_inplace(char* s) {
  if (!s) return 0;
  char* to = s;
  const char* from = s;
  size_t left = strlen(s);
  for (;;) {
    const size_t n = valid_prefix(from, left);
    if (to != from) memmove(to, from, n);
    to += n;
    if (n == left) break;
    from += n + 1;
    left -= n + 1;
  }
  *to = '\0';
  return to - s;
}

size_t dovrik_utf8_mask(char* s) {
  const size_t len = strlen(s);
  for (size_t at = 0; (at += valid_prefix(s + at, len - at)) < len; at++) s[at] = '?';
  return len;
}

size_t dovrik_utf8_safe_len_n(const char* s, size_t len, size_t cap) {
  if (!s) return 0;
  const size_t limit = std::min(len, cap);
  size_t p = limit;
  while (p > 0 && is_continuation(s[p - 1])) p--;
  if (p == 0) return 0;
  const auto lead = static_cast<unsigned char>(s[p - 1]);
  if (lead < 0x80) return p;
  if (lead >= 0xF8) return p - 1;
  return p - 1 + announced_length(lead) > limit ? p - 1 : limit;
}

size_t dovrik_utf8_safe_len(const char* s, size_t cap) {
  return s ? dovrik_utf8_safe_len_n(s, strlen(s), cap) : 0;
}

size_t dovrik_utf8_truncate_safe(char* s, size_t cap) {
  if (!s) return 0;
  const size_t len = dovrik_utf8_safe_len(s, cap);
  s[len] = '\0';
  return len;
}

void dovrik_utf8_copy(char* out, size_t cap, std::string_view text) {
  const size_t len = dovrik_utf8_safe_len_n(text.data(), text.size(), cap - 1);
  std::copy_n(text.data(), len, out);
  out[len] = '\0';
}

int dovrik_utf8_is_wide(uint32_t cp) {
  return contains(wide, cp);
}

int dovrik_utf8_is_combining(uint32_t cp) {
  return contains(combining, cp);
}

int dovrik_utf8_cp_width(uint32_t cp) {
  if (cp < combining[0].first) return 1;
  return dovrik_utf8_is_combining(cp) ? 0 : dovrik_utf8_is_wide(cp) ? 2 : 1;
}

void dovrik_utf8_chrpos(const char* s, size_t nbytes, size_t* chars, int* width) {
  size_t count = 0;
  int columns = 0;
  for (const char *p = s, *end = s ? s + strnlen(s, nbytes) : s; p < end; count++) {
    uint32_t cp;
    p += dovrik_utf8_decode(p, end - p, &cp);
    columns += dovrik_utf8_cp_width(cp);
  }
  if (chars) *chars = count;
  if (width) *width = columns;
}

bool dovrik_utf8_is_ascii(std::string_view text) {
  uint64_t all = 0, word;
  for (; text.size() >= sizeof word; text.remove_prefix(sizeof word)) {
    memcpy(&word, text.data(), sizeof word);
    all |= word;
  }
  for (const char byte : text) all |= static_cast<uint8_t>(byte);
  return !(all & 0x8080808080808080);
}

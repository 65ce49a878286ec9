#include "base/utf8.h"

#include <cstdlib>
#include <cstring>
#include <string_view>

#include "selftest/tap.h"

namespace {

using namespace std::string_view_literals;

bool decoding() {
  static constexpr struct {
    std::string_view text;
    size_t length;
    uint32_t cp;
  } cases[] = {
      {"A"sv, 1, 'A'},
      {"\0"sv, 1, 0},
      {"©"sv, 2, 0xA9},
      {"가"sv, 3, 0xAC00},
      {"😀"sv, 4, 0x1F600},
      {"\xF4\x8F\xBF\xBF"sv, 4, 0x10FFFF},
      {"\xF4\x90\x80\x80"sv, 1, 0xF4},  // above the last code point
      {"\xC0\x80"sv, 1, 0xC0},          // overlong
      {"\xE0\x9F\xBF"sv, 1, 0xE0},
      {"\xED\xA0\x80"sv, 1, 0xED},  // surrogate
      {"\xE2\x82"sv, 1, 0xE2},      // cut short
      {"\xE2\x82z"sv, 1, 0xE2},
      {"\x80"sv, 1, 0x80},
      {""sv, 0, 0},
  };
  for (const auto& c : cases) {
    uint32_t cp = 1;
    if (dovrik_utf8_decode(c.text.data(), c.text.size(), &cp) != c.length || cp != c.cp)
      return false;
    char back[4];
    if (c.length > 1 &&
        (dovrik_utf8_encode(cp, back) != c.length || memcmp(back, c.text.data(), c.length)))
      return false;
  }
  char out[4];
  return dovrik_utf8_encode(0xD800, out) == 3 && memcmp(out, "\uFFFD", 3) == 0 &&
         dovrik_utf8_encode(0x110000, out) == 3 && memcmp(out, "\uFFFD", 3) == 0;
}

bool repair() {
  static constexpr struct {
    const char *text, *replaced, *dropped;
  } cases[] = {
      {"a\xC0\x80\x80z", "a\uFFFD\uFFFD\uFFFDz", "az"},
      {"long enough © for words \xFF and more 가", "long enough © for words \uFFFD and more 가",
       "long enough © for words  and more 가"},
      {"abc\xE2\x82", "abc\uFFFD\uFFFD", "abc"},
      {"", "", ""},
  };
  for (const auto& c : cases) {
    char* replaced = dovrik_utf8_fix_alloc(c.text);
    char dropped[64];
    strcpy(dropped, c.text);
    const size_t length = dovrik_utf8_fix_inplace(dropped);
    const bool good = strcmp(replaced, c.replaced) == 0 && strcmp(dropped, c.dropped) == 0 &&
                      length == strlen(c.dropped) && dovrik_utf8_valid(replaced) &&
                      dovrik_utf8_valid(c.text) == (strcmp(c.text, c.dropped) == 0);
    free(replaced);
    if (!good) return false;
  }
  return true;
}

bool cutting() {
  static constexpr struct {
    const char* text;
    size_t cap, length;
  } cases[] = {
      {"abc가", 4, 3},     {"abc가", 5, 3},
      {"abc가", 6, 6},     {"abc가", 99, 6},
      {"a😀", 3, 1},        {"a😀", 5, 5},
      {"가", 2, 0},        {"가", 0, 0},
      {"a\xFB", 2, 1},     {"a\xF8\x88\x80\x80\x80", 5, 1},
      {"a\x80\x80", 3, 1},
  };
  for (const auto& c : cases)
    if (dovrik_utf8_safe_len(c.text, c.cap) != c.length) return false;
  char text[] = "abc가";
  return dovrik_utf8_truncate_safe(text, 5) == 3 && strcmp(text, "abc") == 0;
}

bool widths() {
  static constexpr struct {
    uint32_t cp;
    int width;
  } cases[] = {
      {'A', 1},    {0x2FF, 1},  {0x300, 0},  {0x36F, 0},   {0x370, 1},   {0x1100, 0},  {0x115A, 2},
      {0x4E00, 2}, {0xAC00, 2}, {0xD7A4, 1}, {0x1F600, 1}, {0x3FFFD, 2}, {0xE01EF, 0}, {0xE01F0, 1},
  };
  for (const auto& c : cases)
    if (dovrik_utf8_cp_width(c.cp) != c.width) return false;
  size_t chars;
  int width;
  dovrik_utf8_chrpos("a가\x80😀", 5, &chars, &width);
  return chars == 3 && width == 4 && dovrik_utf8_strlen("a©\x80가") == 4;
}

}  // namespace

int test_utf8() {
  dovrik_test_plan(4);
  dovrik_test_ok(decoding(), "code points, malformed bytes and the way back");
  dovrik_test_ok(repair(), "malformed bytes are found, replaced and dropped");
  dovrik_test_ok(cutting(), "no cut splits a character");
  dovrik_test_ok(widths(), "columns");
  return dovrik_test_done();
}

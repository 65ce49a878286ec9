/*
 * Checks the filter and the styler by running the same text whole and cut into small pieces, which
 * must give the same result. The styles are checked in a function that runs behind a test
 * terminal, returns the number of wrong results and prints them, so that the parent can show that
 * output when the number isn't zero.
 */
#include "term/foreign_text.h"

#include <cstdlib>

#include "selftest/pty.h"
#include "selftest/tap.h"

namespace {

// Runs `add` over the text as a whole and byte by byte.
template <class F>
std::string in_pieces(std::string_view text, size_t length, F add) {
  std::string out;
  // Cuts fall between bytes, also inside characters and sequences, so `add` has to carry its state
  // from call to call.
  for (size_t i = 0; i < text.size(); i += length) add(text.substr(i, length), &out);
  return out;
}

void test_filter() {
  static constexpr struct {
    const char* name;
    std::string_view text;
    const char* colored;
    const char* plain;
  } cases[] = {
      {"colours alone may stay", "a\x1b[1;31mb\x1b[0mc\x1b[2Jd\x1b[>4;2me\x1b[?25lf",
       "a\x1b[1;31mb\x1b[0mcdef", "abcdef"},
      {"titles, strings, character sets",
       "a\x1b]0;x\ab\x1b]8;;u\x1b\\c\x1bPq#0\x1b\\d\x1b(Be\x1b=f", "abcdef", "abcdef"},
      {"an unfinished sequence ends with its line", "a\x1b]0;x\nb\x1b[3\nc\x1b", "a\nb\nc",
       "a\nb\nc"},
      {"control characters, also those above ASCII",
       "a\a\b\r\n\tb\x7f\xc2\x9b"
       "2Jc\xff\xe2\x82\xac",
       "a\n\tb2Jc€", "a\n\tb2Jc€"},
  };
  for (const auto& c : cases) {
    bool right = true;
    for (const size_t length : {size_t{1}, size_t{2}, c.text.size()}) {
      // The states are new for each length, because a text may end inside a sequence, as the third
      // one does with its lone ESC.
      dovrik_text_filter_t colored = {}, plain = {};
      colored.colors = true;
      right &= in_pieces(c.text, length, [&](std::string_view piece, std::string* out) {
                 dovrik_text_filter(&colored, piece, out);
               }) == c.colored;
      right &= in_pieces(c.text, length, [&](std::string_view piece, std::string* out) {
                 dovrik_text_filter(&plain, piece, out);
               }) == c.plain;
    }
    dovrik_test_ok(right, c.name);
  }
}

// What the user sees: styles as letters behind a "^".
std::string legible(const std::string& styled) {
  // Expects sequences of the form "ESC [ code m". Resets are left out, as they start every style:
  // a reset, "\e[1m" and "x" become "^bx", and a colour keeps its number, as "^36".
  std::string out;
  for (size_t i = 0; i < styled.size(); i++) {
    if (styled[i] != '\x1b') {
      out += styled[i];
      continue;
    }
    const size_t end = styled.find('m', i);
    const std::string code = styled.substr(i + 2, end - i - 2);
    if (code != "0")
      out += code == "1" ? "^b" : code == "2" ? "^d" : code == "9" ? "^s" : "^" + code;
    i = end;
  }
  return out;
}

int check_styles() {
  static constexpr struct {
    const char* text;
    const char* styled;
  } cases[] = {
      {"a **b** `c*_d` ~~e~~", "a ^32b^b ^36c*_d^b ^b^se^b"},
      {"* item, 2 * 3, snake_case, my__var", "* item, 2 * 3, snake_case, my__var"},
      {"__init__.py, __Note it__ and __x", "__init__.py, ^bNote it^b and ^bx"},
      {"__FILE__, __int128 and __a_b(1), __c d__, e__.",
       "__FILE__, __int128 and __a_b(1), ^bc d^b, e__."},
      {"2**8, a ** b, **/*.c, a/**/b, **/etc**", "2**8, a ** b, **/*.c, a/**/b, ^32/etc^b"},
      {"**open\n\nnext **b**", "^32open\n^b\nnext ^32b^b"},
      {"one ` stray\n\n``a`b`` *c*", "one ^36 stray\n^b\n^36a`b^b *c*"},
      {"```c\na_b **c** `d`\n\n  ```x\n```\ne", "^dc\n^36a_b **c** `d`\n\n  ```x\n^be"},
      {"a\n  ~~~~\n```\n~~~\n  ~~~~ \n**b**\n```x```", "a\n^36```\n~~~\n^b^32b^b\n^dx^b"},
  };
  int wrong = 0;
  for (const auto& c : cases) {
    for (const size_t length : {size_t{1}, size_t{3}, size_t{100}}) {
      dovrik_text_style_t style = {};
      std::string out = in_pieces(c.text, length, [&](std::string_view piece, std::string* to) {
        dovrik_text_style(&style, piece, false, to);
      });
      // The empty last piece brings out markers that were still waiting for a next character.
      dovrik_text_style(&style, "", true, &out);
      if (legible(out) == c.styled) continue;
      printf("%s\n%s\n", legible(out).c_str(), c.styled);
      wrong++;
    }
  }
  dovrik_text_style_t style = {};
  std::string out;
  // An emphasis opens only if its end is in the same piece, so this text is given whole and not
  // through the loop above.
  dovrik_text_style(&style, "an _emphasis_ and an _open one, x_y", true, &out);
  if (legible(out) != "an ^demphasis^b and an _open one, x_y") wrong++;
  return wrong;
}

}  // namespace

int test_foreign_text() {
  // One check of spelled-out text, four of the filter and one for all styles.
  dovrik_test_plan(6);
  dovrik_test_ok(dovrik_text_spelled_out("r\u200Bm\u2069 \U000E0061é ⚠\uFE0F\t\r\n") ==
                     "r<U+200B>m<U+2069> <U+E0061>é ⚠\uFE0F\t\n",
                 "what shows as nothing is named where somebody judges a text");
  test_filter();
  dovrik_test_pty terminal(24, 80, check_styles);
  const int wrong = terminal.finish();
  if (wrong) printf("# %s\n", terminal.output.c_str());
  dovrik_test_ok(wrong == 0, "inline markers become styles, however the text is cut");
  return dovrik_test_done();
}

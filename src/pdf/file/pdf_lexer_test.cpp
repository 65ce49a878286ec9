/*
 * Feeds short PDF fragments to the lexer and compares the text or bytes that come back with what
 * is expected. Each row of the two tables is one test, and the plan counts the rows itself. The
 * three checks after the loops are counted by hand there.
 */
#include "pdf/file/pdf_lexer.h"

#include "selftest/tap.h"

namespace {

// The result is a view of the caller's characters, which must outlive it.
dovrik_pdf_value_t parse(std::string_view text) {
  dovrik_pdf_value_t value;
  dovrik_pdf_parse_value(&text, &value);
  return value;
}

}  // namespace

int test_pdf_lexer() {
  static constexpr struct {
    const char *what, *dict, *key, *value;
  } keys[] = {
      {"a nested key is not the dictionary's", "<</CF<</Length 16>>/Length 128>>", "Length", "128"},
      {"a name is read whole", "<</Length1 9/Length-x 8/Length 7>>", "Length", "7"},
      {"strings and comments hide keys", "<</A(/B 1 >>\\)) % /B 2\n/H<2f42>/B 3>>", "B", "3"},
      {"a value is no key", "<</S/URI/URI(x)>>", "URI", "(x)"},
      {"escapes in names", "<</A#20B+c [1[2]<<>>]>>", "A B+c", "[1[2]<<>>]"},
      {"a reference is one value", "<</A 12 0 R/B 1>>", "A", "12 0 R"},
      {"an absent key", "<</A[/B 1]>>", "B", ""},
  };
  // A missing last hex digit counts as 0: the lone 6 becomes 0x60, a backquote, and 4 becomes
  // 0x40.
  static constexpr struct {
    const char *text, *bytes;
  } strings[] = {{"(a(b)c\\)d)", "a(b)c)d"},
                 {"(\\101\\12x\\\r\n\\q)", "A\nxq"},
                 {"(abc", "abc"},
                 {"<48 65 6c6C 6>", "Hell`"},
                 {"<4g>", "@"}};
  dovrik_test_plan(std::size(keys) + std::size(strings) + 3);
  for (const auto& c : keys)
    dovrik_test_ok(dovrik_pdf_dict_find(parse(c.dict), c.key).text == c.value, c.what);
  for (const auto& c : strings) {
    std::string bytes;
    dovrik_pdf_parse_string(parse(c.text), &bytes);
    // The row with line breaks in its text gets a fixed label, to keep the label on one line.
    dovrik_test_ok(bytes == c.bytes, c.bytes[1] == '\n' ? "escapes" : c.text);
  }
  dovrik_test_ok(dovrik_pdf_number(parse("-.5")) == -0.5 &&
                     dovrik_pdf_integer(parse("12.5")) == 12 &&
                     dovrik_pdf_integer(parse("abc")) == -1,
                 "numbers");
  std::string_view nines = "99999999999999999999 ";
  int64_t value = 0;
  // 3000000000 does not fit an int32_t, so the reference gives 0.
  dovrik_test_ok(dovrik_pdf_parse_uint(&nines, &value) && value == INT64_MAX && nines == " " &&
                     dovrik_pdf_ref_number(parse("3000000000 0 R")) == 0,
                 "numbers that are too large");
  const std::string deep(1000000, '[');
  dovrik_test_ok(parse(deep).text.size() == deep.size(), "depth costs no stack");
  return dovrik_test_done();
}

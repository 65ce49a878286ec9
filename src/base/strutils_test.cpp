#include "base/strutils.h"

#include <string_view>

#include "selftest/tap.h"

int test_strutils() {
  dovrik_test_plan(3);

  static constexpr const char* trims[][2] = {
      {"  hello  ", "hello"}, {"\ta b \r\n", "a b"}, {"clean", "clean"}, {" \t ", ""}, {"", ""}};
  bool good = true;
  for (const auto& [text, trimmed] : trims) {
    size_t length;
    const char* start = dovrik_trim_view(text, &length);
    good = good && std::string_view(start, length) == trimmed;
  }
  dovrik_test_ok(good, "trimming");

  dovrik_test_ok(dovrik_startswith("foobar", "foo") == std::string_view("bar") &&
                     !dovrik_startswith("foobar", "FOO") && !dovrik_startswith("fo", "foo") &&
                     dovrik_endswith("hello.md", ".md") && dovrik_endswith("x", "") &&
                     !dovrik_endswith("md", "hello.md"),
                 "prefixes and suffixes");

  static constexpr struct {
    const char* text;
    int value;
  } switches[] = {{"true", 1}, {"YES", 1}, {"On", 1}, {"1", 1},      {"false", 0}, {"no", 0},
                  {"OFF", 0},  {"0", 0},   {"", 0},   {"maybe", -1}, {nullptr, -1}};
  for (const auto& s : switches) good = good && dovrik_parse_bool(s.text) == s.value;
  dovrik_test_ok(good, "switches");
  return dovrik_test_done();
}

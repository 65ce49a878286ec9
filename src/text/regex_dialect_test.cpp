/*
 * Runs patterns in the everyday notation through the whole chain: each is rewritten for the
 * extended syntax, compiled, searched for in a short text, and the bytes of its first match are
 * compared with the expected ones. A last check looks only at the message the rewriting gives for
 * lazy repeats.
 */
#include "text/regex_dialect.h"

#include <iterator>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "selftest/tap.h"
#include "text/regex.h"

int test_regex_dialect() {
  // No expected match is empty, so a span still at {0, 0} can't pass for a success. In
  // "^a{2}{x}{,2}b" the first brace is a count, "{x}" becomes literal, and "{,2}" repeats its
  // closing brace, hence the two braces in the text.
  static constexpr struct {
    const char *pattern, *text;
    std::string_view match;
  } cases[] = {
      {R"(v\d+)", "vd v12", "v12"},
      {R"(\D\t)", "1\ta\t", "a\t"},
      {R"([\w.]+@)", "w a.b_1@x", "a.b_1@"},
      {R"([^\s\]]+\])", "a b]", "b]"},
      {R"(<[\s\S]*>)", "a<b\n é>", "<b\n é>"},
      {R"([^\S\n]+)", "s\n \t\n", " \t"},
      {R"([^\x00-\x7F]+)", "f(a, b); é", "é"},
      {R"((\x{E9})+\u20ac)", "xuE9{}é€", "é€"},
      {R"([^\W\d]+[\D][\W])", "1a_Z-[", "a_Z-["},
      {R"(\x1b\x5b[\x30-\x39\x5d]+\f)", "x1b\033[1]\f", "\033[1]\f"},
      {R"([\w-.]+)", "+a-.", "a-."},
      {R"([\d\-x]+)", "a1-x2", "1-x2"},
      {R"([\^\-])", "a^", "^"},
      {R"([\x5D-\x7E]+)", "[-]^a~", "]^a~"},
      {R"(\`it\'s)", "`it's", "`it's"},
      {R"([\^]b)", "\\b^b", "^b"},
      {R"([[:upper:]\[]+)", "a[B[", "[B["},
      {R"([\\/]x)", "a\\x", "\\x"},
      {R"((?:ab|c)+)", "xabc", "abc"},
      {R"(f\(\) {$)", "f() {", "f() {"},
      {R"(^a{2}{x}{,2}b)", "aa{x}}b", "aa{x}}b"},
      {R"(a??b)", "ab", "ab"},
      {R"([]\d]+)", "a]1", "]1"},
      {R"(a\?b\.[.])", "a?b..", "a?b.."},
      {R"([a-c\])", "\\", "\\"},  // a set of the plain syntax
  };
  dovrik_test_plan(std::size(cases) + 1);
  const dovrik_arena_scope_t arena;
  for (const auto& c : cases) {
    dovrik_regex_t* regex = nullptr;
    dovrik_regex_span_t span = {};
    const std::string_view text = c.text;
    dovrik_regex_compile(&regex, arena, dovrik_regex_to_posix(c.pattern, nullptr).c_str(), nullptr,
                         nullptr);
    dovrik_regex_exec(regex, c.text, text.size(), 0, &span, 1, nullptr, nullptr, nullptr);
    dovrik_test_ok(text.substr(span.start, span.end - span.start) == c.match, c.pattern);
    dovrik_regex_free(regex);
  }
  // In "a\*?" the escape is consumed as a pair, so "?" makes a literal star optional and nothing
  // is reported.
  const char* lazy[4];
  dovrik_regex_to_posix("a.*?b", &lazy[0]);
  dovrik_regex_to_posix("a?b*", &lazy[1]);
  dovrik_regex_to_posix(R"(a\*?)", &lazy[2]);
  dovrik_regex_to_posix("a{2,}?", &lazy[3]);
  dovrik_test_ok(lazy[0] && !lazy[1] && !lazy[2] && lazy[3],
                 "lazy repeats are told from optional stars");
  return dovrik_test_done();
}

#include "text/regex.h"

#include <cstring>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "selftest/tap.h"
#include "text/regex_isolated.h"

namespace {

std::string repeated(std::string_view part, int count) {
  std::string all;
  while (count-- > 0) all += part;
  return all;
}

std::string replaced(const char* pattern, const char* text, std::string_view with, int expand,
                     bool all, size_t limit, dovrik_arena_t* arena) {
  dovrik_regex_t* regex;
  if (dovrik_regex_compile(&regex, arena, pattern, nullptr, nullptr) != 0) return "invalid";
  char* out;
  size_t len, count;
  const int rc = dovrik_regex_replace(regex, text, strlen(text), with.data(), with.size(), expand,
                                      all, limit, arena, &out, &len, &count, nullptr);
  dovrik_regex_free(regex);
  return rc == 0 ? std::to_string(count) + ":" + std::string(out, len) : "failed";
}

// Starts of all matches and of their first groups: "0-1 3-4".
std::string found(const char* pattern, std::string_view text, size_t max, size_t spans_per_match,
                  dovrik_arena_t* arena) {
  dovrik_regex_t* regex;
  if (dovrik_regex_compile(&regex, arena, pattern, nullptr, nullptr) != 0) return "invalid";
  dovrik_regex_span_t* spans;
  size_t count;
  const int rc = dovrik_regex_find_all(regex, text.data(), text.size(), max, spans_per_match, arena,
                                       &spans, &count, nullptr);
  dovrik_regex_free(regex);
  if (rc != 0) return "error " + std::to_string(rc);
  std::string list;
  for (size_t i = 0; i < count * spans_per_match; i++)
    list += (i ? " " : "") + std::to_string(spans[i].start) + "-" + std::to_string(spans[i].end);
  return list;
}

}  // namespace

int test_regex() {
  const dovrik_arena_scope_t arena;

  static constexpr struct {
    const char *pattern, *text, *with;
    int expand;
    bool all;
    size_t limit;
    const char* result;
  } replacements[] = {
      {"h([a-z]+)o", "hello hello", "X", 0, true, 0, "2:X X"},
      {"h([a-z]+)o", "hello", "<&>/<\\1>", 1, false, 0, "1:<hello>/<ell>"},
      {"h([a-z]+)o", "hello", "<&>/<\\1>", 0, false, 0, "1:<&>/<\\1>"},
      {"(.)", "xY", "\\U&\\E\\l&", 1, true, 0, "2:XxYy"},
      {"(.)", "xY", "\\L&\\E\\u&", 1, true, 0, "2:xXyY"},
      {"x|(y)", "xy", "[\\1\\n\\&\\q\\", 1, true, 0, "2:[\n&q\\[y\n&q\\"},
      {"()", "ab", "X", 1, true, 0, "3:XaXbX"},
      {"a*", "baaac", "x", 1, true, 0, "3:xbxcx"},  // no empty match right behind "aaa"
      {"^a", "aaa", "x", 1, true, 0, "1:xaa"},      // "^" is the start of the text alone
      {"\\<a", "aa a", "x", 1, true, 0, "2:xa x"},
      {"[0-9]", "1234", "#", 0, true, 2, "2:##34"},
  };
  static constexpr struct {
    const char* pattern;
    std::string_view text;
    size_t max, spans;
    const char* result;
  } searches[] = {
      {"[a-z]+", "a1 b2 c3", 9, 1, "0-1 3-4 6-7"},
      {"z+", "abc", 9, 1, ""},
      {"([a-z])([a-z])", "aabbcc", 1, 3, "0-2 0-1 1-2"},
      {".", "abcdef", 3, 1, "0-1 1-2 2-3"},
      {"b", {"a\0b", 3}, 9, 1, "2-3"},  // NUL bytes don't end the text
      {"b|(c)", "b", 0xaaaaaaaaaaaaaaa, 2, "error -75"},
  };
  // What the C library would answer with a crash, gigabytes or minutes, and what only looks like
  // it.
  const struct {
    std::string pattern;
    bool extended, valid;
  } patterns[] = {
      {repeated("(", 30000) + "a" + repeated(")", 30000), true, false},
      {repeated("(", 30) + "a" + repeated(")+", 30), true, false},
      {repeated("\\(", 30) + "a" + repeated("\\)\\+", 30), false, false},
      {"a{0,32767}", true, false},
      {"(|)(\\1\\1)*", true, false},
      {"\\(a*\\b\\)\\(b\\|\\1\\+\\)*", false, false},
      {"\\b(\\b(b|)*\\2|)*", true, false},
      {"(a+)(\\1\\1)*", true, true},
      {"(['\"]?)(\\1\\w+\\1,)*\\1*", true, true},
      {"((a{0,50}){0,50}){0,50}", true, false},
      {repeated("(", 100) + "a" + repeated(")", 100), true, true},
      {repeated("(", 30000) + "a" + repeated(")+", 30000), false, true},
      {"[" + repeated("(", 300) + "[:alpha:])]{1000}", true, true},
      {repeated("word|", 5000) + "last", true, true},
      {"^(([a-z0-9]+[-_.])*[a-z0-9]+@)?(([a-z0-9]+-)*[a-z0-9]+\\.)+[a-z]{2,63}$", true, true},
      {"[", true, false},
  };

  dovrik_test_plan(
      static_cast<int>(std::size(replacements) + std::size(searches) + std::size(patterns) + 11));
  for (const auto& c : replacements)
    dovrik_test_ok(replaced(c.pattern, c.text, c.with, c.expand, c.all, c.limit, arena) == c.result,
                   c.pattern);
  for (const auto& c : searches)
    dovrik_test_ok(found(c.pattern, c.text, c.max, c.spans, arena) == c.result, c.pattern);
  for (const auto& c : patterns) {
    const dovrik_regex_options_t options{c.extended, false, false, false};
    dovrik_regex_t* regex;
    const char* msg;
    const int rc = dovrik_regex_compile(&regex, arena, c.pattern.c_str(), &options, &msg);
    dovrik_test_ok(c.valid ? rc == 0 && !msg : rc == -22 && !regex && msg,
                   c.pattern.substr(0, 60).c_str());
    dovrik_regex_free(regex);
  }

  dovrik_regex_t* regex;
  const dovrik_regex_options_t options{true, true, false, false};
  dovrik_regex_compile(&regex, arena, "h([a-z]+)o", &options, nullptr);
  dovrik_regex_span_t spans[4];
  size_t count;
  dovrik_test_ok(
      dovrik_regex_exec(regex, "well HELLO", 10, 2, spans, 4, &count, nullptr, arena) == 0 &&
          count == 2 && spans[0].start == 5 && spans[0].end == 10 && spans[1].start == 6 &&
          spans[1].end == 9 && !spans[2].matched,
      "spans count from the start of the text");
  int flag = 1;
  {
    const dovrik_interrupt_scope_t scope(&flag);
    char* text;
    dovrik_regex_span_t* all;
    dovrik_test_ok(
        dovrik_regex_find_all(regex, "hello", 5, 9, 1, arena, &all, &count, nullptr) == -4 &&
            !all &&
            dovrik_regex_replace(regex, "hello", 5, "x", 1, 0, true, 0, arena, &text, nullptr,
                                 &count, nullptr) == -4 &&
            !text,
        "an interrupt stops both walks");
  }
  dovrik_regex_free(regex);
  dovrik_test_ok(
      strcmp(dovrik_regex_escape_ere(arena, "a.b[0]-c/d", 10), "a\\.b\\[0\\]\\-c/d") == 0,
      "every special byte is escaped");

  char buf[4096];
  size_t len;
  const char* msg;
  auto isolated = [&](const char* pattern, const char* text, bool all, size_t max, size_t cap) {
    return dovrik_regex_isolated_find(pattern, nullptr, text, strlen(text), all, max, 5000, buf,
                                      cap, &len, &msg, arena);
  };
  dovrik_test_ok(
      isolated("(h)(i)", "hi\nbye", false, 0, sizeof buf) == DOVRIK_REGEX_ISOLATED_OK &&
          strcmp(buf, "#1 offset=0 len=2\n  match: hi\n  group 1: h\n  group 2: i\n") == 0,
      "a match is reported with its groups");
  dovrik_test_ok(
      isolated("z+", "hi", false, 0, sizeof buf) == DOVRIK_REGEX_ISOLATED_NOMATCH && len == 0,
      "no match");
  dovrik_test_ok(isolated("[", "hi", false, 0, sizeof buf) == DOVRIK_REGEX_ISOLATED_ECOMPILE &&
                     msg && strstr(msg, "regex compile error: "),
                 "an invalid pattern is explained");
  dovrik_test_ok(isolated("[a-z]", "abc", true, 2, sizeof buf) == DOVRIK_REGEX_ISOLATED_OK &&
                     strstr(buf, "#2 offset=1") && !strstr(buf, "#3") && strstr(buf, "captured=2"),
                 "more matches than asked for are mentioned");
  dovrik_test_ok(isolated(".", "abcdefghij", true, 99, 96) == DOVRIK_REGEX_ISOLATED_OK &&
                     len == 93 && memcmp(buf, "[dovrik-truncated: ", 19) == 0,
                 "a small buffer holds the marker alone");
  // Back references make the engine try everything.
  const std::string hard = repeated("a", 3000);
  dovrik_test_ok(dovrik_regex_isolated_find("(a*)*(a*)*(a*)*\\1\\2\\3b", nullptr, hard.c_str(),
                                            hard.size(), false, 1, 300, buf, sizeof buf, &len, &msg,
                                            arena) != DOVRIK_REGEX_ISOLATED_OK,
                 "a runaway pattern is stopped");

  auto isolated_replace = [&](size_t cap) {
    return dovrik_regex_isolated_replace("[0-9]+", nullptr, "a12 b34", 7, "####", 4, 1, true, 1000,
                                         5000, buf, cap, &len, &count, &msg, arena);
  };
  dovrik_test_ok(isolated_replace(sizeof buf) == DOVRIK_REGEX_ISOLATED_OK && count == 2 &&
                     strcmp(buf, "a#### b####") == 0,
                 "replaced in a child");
  dovrik_test_ok(isolated_replace(28) == DOVRIK_REGEX_ISOLATED_TRUNCATED && count == 2 &&
                     len == 3 && memcmp(buf, "a##", 3) == 0,
                 "a text that does not fit is cut and says so");
  return dovrik_test_done();
}

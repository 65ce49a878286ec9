#include "base/fnmatch.h"

#include <fnmatch.h>

#include <string>

#include "selftest/tap.h"

// The C library has the last word on every case.
int test_fnmatch() {
  static constexpr const char* patterns[] = {
      "",      "foo",   "?",      "a?c",    "*",      "*.c",    "a*z",   "a*a*a*x", "**a**",
      "[abc]", "[a-z]", "[!abc]", "[^abc]", "[]abc]", "[!]a]",  "[a-]",  "[z-a]",   "[]-a]",
      "[a",    "*[a",   "[]",     "[!]",    "[/]",    "a[!b]c", "a/*.c", "/etc/*",  "*/*",
      "a*/b",  "*a/*b", "\\a",    "\\*",    "\\\\a",  "a\\",    "*.pem", "a*b?c",   "[[a]*",
  };
  static constexpr const char* strings[] = {
      "",      "foo", "a",   "b",       "d",    "m",     "M",           "-",     "]",
      "[",     "[a",  "abc", "ac",      "abcz", "az",    "aaaa",        "aaax",  "/",
      "a/b.c", "x.c", "a/b", "a/c/b",   "/etc", "/etc/", "/etc/passwd", "xa/yb", "key.pem",
      "\\a",   "*",   "a\\", "axbxbyc", "a/c",  "[]",    "[!]",
  };
  static constexpr struct {
    int ours, theirs;
  } flags[] = {
      {0, 0},
      {DOVRIK_FNM_NOESCAPE, FNM_NOESCAPE},
      {DOVRIK_FNM_PATHNAME, FNM_PATHNAME},
      {DOVRIK_FNM_NOESCAPE | DOVRIK_FNM_PATHNAME, FNM_NOESCAPE | FNM_PATHNAME},
  };
  std::string wrong;
  for (const auto& f : flags)
    for (const char* pattern : patterns)
      for (const char* string : strings)
        if ((dovrik_fnmatch(pattern, string, f.ours) == 0) !=
            (fnmatch(pattern, string, f.theirs) == 0))
          wrong += std::string(" '") + pattern + "' '" + string + "' " + std::to_string(f.ours);

  dovrik_test_plan(3);
  dovrik_test_ok(wrong.empty(), ("same answers as the C library" + wrong).c_str());
  const std::string many_a(20000, 'a'), many_brackets(20000, '[');
  dovrik_test_ok(
      dovrik_fnmatch("*a*a*a*a*a*a*a*b", many_a.c_str(), 0) == 1 &&
          dovrik_fnmatch(("*" + many_brackets + "x").c_str(), many_brackets.c_str(), 0) == 1,
      "hopeless patterns are given up at once");
  dovrik_test_ok(dovrik_fnmatch(nullptr, "a", 0) == 1 && dovrik_fnmatch("a", nullptr, 0) == 1,
                 "NULL never matches");
  return dovrik_test_done();
}

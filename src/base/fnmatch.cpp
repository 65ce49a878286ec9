#include "base/fnmatch.h"

#include <cstring>

namespace {

class matcher_t {
 public:
  matcher_t(int flags)
      : escapes_(!(flags & DOVRIK_FNM_NOESCAPE)), pathname_(flags & DOVRIK_FNM_PATHNAME) {}

  bool match(const char* p, const char* s) {
    // Everything but a star takes exactly one byte, so that only the last star needs other tries.
    const char *behind_star = nullptr, *retry = nullptr;
    for (;;) {
      if (*p == '*') {
        p += strspn(p, "*");
        if (!*p) return !pathname_ || !strchr(s, '/');
        behind_star = p;
        retry = s;
      } else if (!*s) {
        return !*p;
      } else if (match_byte(p, *s)) {
        s++;
      } else {
        if (!behind_star || (pathname_ && *retry == '/')) return false;
        p = behind_star;
        retry++;
        if (!pathname_ && *p != '?' && *p != '[' && *p != '\\') retry = strchrnul(retry, *p);
        s = retry;
      }
    }
  }

 private:
  // Tells whether the next element of the pattern takes `c`, and moves `p` behind it if so.
  bool match_byte(const char*& p, char c) {
    switch (*p) {
      case '\0':
        return false;
      case '?':
        if (pathname_ && c == '/') return false;
        p++;
        return true;
      case '[':
        // Where one class has no end, none of the later ones has: this keeps the search linear.
        if (unclosed_ && p >= unclosed_) break;
        if (const char* end = end_of_class(p + 1)) {
          if ((pathname_ && c == '/') || !in_class(p + 1, end, c)) return false;
          p = end + 1;
          return true;
        }
        unclosed_ = p;
        break;
      case '\\':
        if (!escapes_) break;
        if (p[1] != c) return false;
        p += 2;
        return true;
    }
    if (*p != c) return false;
    p++;
    return true;
  }

  static bool negated(const char* members) { return *members == '!' || *members == '^'; }

  static const char* end_of_class(const char* members) {
    members += negated(members);
    return *members ? strchr(members + 1, ']') : nullptr;
  }

  static bool in_class(const char* members, const char* end, char c) {
    const bool negate = negated(members);
    const auto byte = static_cast<signed char>(c);
    for (const char* m = members + negate; m < end; m++) {
      const auto first = static_cast<signed char>(*m);
      const bool range = m[1] == '-' && m + 2 < end;
      if (range) m += 2;
      if (first <= byte && byte <= static_cast<signed char>(*m)) return !negate;
    }
    return negate;
  }

  const bool escapes_, pathname_;
  const char* unclosed_ = nullptr;
};

}  // namespace

int dovrik_fnmatch(const char* pattern, const char* string, int flags) {
  return pattern && string && matcher_t(flags).match(pattern, string) ? 0 : 1;
}

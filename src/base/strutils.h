// base/strutils.h — small views on strings: trim, skip, prefix, suffix, switches.
#pragma once

#include <strings.h>

#include <cstddef>
#include <cstring>
#include <initializer_list>

// False for NULL and "".
inline bool dovrik_is_set(const char* s) {
  return s && *s;
}

// The small letter for an ASCII capital, in every locale; other bytes stay.
inline char dovrik_ascii_lower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
}

// First byte that is neither blank nor tab.
inline const char* dovrik_skip_space(const char* s) {
  return s + strspn(s, " \t");
}

// Text without leading blanks and tabs; *len leaves out trailing blanks, tabs and line ends.
inline const char* dovrik_trim_view(const char* s, size_t* len) {
  s = dovrik_skip_space(s);
  size_t n = strlen(s);
  while (n > 0 && strchr(" \t\r\n", s[n - 1])) n--;
  *len = n;
  return s;
}

// What follows the prefix, or NULL when `s` does not start with it.
inline const char* dovrik_startswith(const char* s, const char* prefix) {
  const size_t n = strlen(prefix);
  return strncmp(s, prefix, n) == 0 ? s + n : nullptr;
}

inline int dovrik_endswith(const char* s, const char* suffix) {
  const size_t n = strlen(s), m = strlen(suffix);
  return m <= n && memcmp(s + n - m, suffix, m) == 0;
}

// 1 for "true", "1", "yes", "on", 0 for "false", "0", "no", "off" and "", in any case; else -1.
inline int dovrik_parse_bool(const char* s) {
  if (!s) return -1;
  for (const char* word : {"true", "1", "yes", "on"})
    if (strcasecmp(s, word) == 0) return 1;
  for (const char* word : {"false", "0", "no", "off", ""})
    if (strcasecmp(s, word) == 0) return 0;
  return -1;
}

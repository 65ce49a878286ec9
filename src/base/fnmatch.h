// base/fnmatch.h — shell-style patterns for names, paths and hosts.
#pragma once

enum {
  DOVRIK_FNM_NOESCAPE = 1,  // a backslash is an ordinary character
  DOVRIK_FNM_PATHNAME = 2,  // "*", "?" and classes never match "/"
};

// Matches the whole string against the whole pattern: "*" any run, "?" one byte, "[a-z]" a set,
// "[!a]" or "[^a]" its opposite, "\" takes the next byte as it is. Returns 0 on a match, else 1
// (also for NULL). Never allocates; the time is at worst the product of both lengths.
int dovrik_fnmatch(const char* pattern, const char* string, int flags);

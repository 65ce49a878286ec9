// text/regex_dialect.h — regular expressions in the notation that people and models are used to.
#pragma once

#include <string>
#include <string_view>

#include "text/regex.h"

// Takes a "(?i)" off the pattern's start, which asks to ignore case. True when it stood there.
bool dovrik_regex_take_icase(std::string_view* pattern);

// Must the pattern be compiled with `utf8` for this text? In ASCII alone bytes are letters, too.
bool dovrik_regex_needs_utf8(std::string_view pattern, std::string_view text);

// Rewrites a pattern for the extended syntax of the C library, which would take "\d" for "d", "\t"
// for "t" and the backslash of "[\w.]" for a character of the set, and refuse the brace of "f {".
// Plain extended expressions stay as they are. What has no equivalent gives a pattern that doesn't
// compile, but for lazy repeats: they become greedy ones, which match in the same lines but may
// match more of them. *lacks (may be NULL) says in words what is missing, or is NULL. `dot` is
// written for ".", which the C library lets match a line feed in some modes. What the pattern is
// compiled with matters where `options.utf8` is set.
std::string dovrik_regex_to_posix(std::string_view pattern, const char** lacks,
                                  const char* dot = ".",
                                  const dovrik_regex_options_t& options = {});

// text/match/regex_outline.h — a regular expression as a tree over bytes, for ruling texts out.
//
// An outline matches every text that its expression matches, and mostly no other. What a finite
// automaton can't do (references, word edges), and whatever is in doubt, it lets pass.
#pragma once

#include <bitset>
#include <string>
#include <string_view>
#include <vector>

struct dovrik_regex_syntax_t {
  enum dialect_t { basic, extended, fixed } dialect = basic;
  bool icase = false;
  bool multiline = false;  // "^" and "$" also match next to a newline
  bool utf8 = false;       // LC_CTYPE must be set to it
};

struct dovrik_regex_node_t {
  enum kind_t { byte, line_start, line_end, sequence, choice, repeat } kind = sequence;
  std::bitset<256> bytes = {};  // that a `byte` may be
  int min = 0, max = 0;         // of a repeat; max -1: no end
  std::vector<dovrik_regex_node_t> parts = {};
};

struct dovrik_regex_outline_t {
  dovrik_regex_node_t root;
  bool exact = true;         // it matches no more than the expression, on ASCII texts
  bool exact_beyond = true;  // and on others too
};

// Takes a tidy pattern (see below) of any bytes. The outline of an invalid expression means
// nothing.
dovrik_regex_outline_t dovrik_regex_outline(std::string_view pattern,
                                            const dovrik_regex_syntax_t& syntax);

// Texts of which every match holds one, as few and long as can be seen; empty when there are none.
// With `icase` they are in small letters.
std::vector<std::string> dovrik_regex_needles(const dovrik_regex_node_t& root, bool icase);

// Takes out what the C library would read otherwise than the GNU programs do: the backslash before
// a letter that means nothing, and with `lenient` the meaning of a "{" that opens no interval.
// False for a class without its outer brackets, "[:space:]".
bool dovrik_regex_tidy(std::string* pattern, bool extended, bool lenient);

// The place behind the bracket expression that opens at `at`; npos when it isn't closed.
size_t dovrik_regex_bracket_end(std::string_view pattern, size_t at);

// A byte of options, a pattern and lines: the needles and the automaton select the very lines that
// the C library does by itself.
#include <algorithm>

#include "fuzz.h"
#include "text/match/line_matcher.h"

namespace {

// The C library takes exponential time over references and repeats of repeats, and it loses track
// of an anchor within a group that repeats.
bool is_fair(std::string_view pattern) {
  const auto count = [&](std::string_view set) {
    return std::count_if(pattern.begin(), pattern.end(),
                         [&](char c) { return set.find(c) != set.npos; });
  };
  return pattern.size() <= 24 && count("*+?{") <= 3 && count("0123456789") <= 2 &&
         !(count("(") && count("*+?{") && count("^$123456789"));
}

}  // namespace

DOVRIK_FUZZ(input) {
  const size_t pattern_end = input.find('\n', 1);
  if (pattern_end == input.npos || input.size() > 300) return;
  std::string pattern(input.substr(1, pattern_end - 1));
  if (!is_fair(pattern)) return;
  const bool extended = input[0] & 1, icase = input[0] & 2, lenient = input[0] & 4;
  if (!dovrik_regex_tidy(&pattern, extended, lenient)) return;
  const auto dialect = extended ? dovrik_regex_syntax_t::extended : dovrik_regex_syntax_t::basic;
  const char* why;
  size_t invalid;
  dovrik_line_matcher_t matcher;
  const bool valid =
      matcher.open({pattern}, {.syntax = {dialect, icase}, .lenient = lenient, .line_end = '\n'},
                   &invalid, &why);
  dovrik_regex_t* plain =
      dovrik_regex_compile_gnu(pattern, {extended, icase, false, false}, lenient, &why);
  dovrik_fuzz_require(valid == (plain != nullptr));

  const std::string text = std::string(input.substr(pattern_end + 1)) + '\n';
  for (std::string_view rest = text; valid && !rest.empty();) {
    const std::string_view line = rest.substr(0, rest.find('\n'));
    const bool expected = dovrik_regex_match(plain, line.data(), line.size());
    std::string_view found;
    dovrik_fuzz_require(matcher.matches(line) == expected);
    dovrik_fuzz_require((matcher.find_line(rest, &found) && found.data() == line.data()) ==
                        expected);
    rest.remove_prefix(line.size() + 1);
  }
  dovrik_regex_free(plain);
}

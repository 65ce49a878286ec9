/*
 * Checks the matcher against the C library. Random patterns and lines go through agrees, which
 * collects the lines that find_line selects and those that one plain compiled expression selects,
 * and compares the two lists. Two fixed cases follow, for a NUL in a class name and for an
 * automaton with very many states.
 */
#include "text/match/line_matcher.h"

#include <random>

#include "selftest/tap.h"

namespace {

// The generator keeps its default seed, so each run draws the same patterns and lines and a
// failure comes back.
size_t random_number() {
  static std::mt19937 numbers;
  return numbers();
}

// Repeating a choice raises its odds: {"", "", "^"} gives an anchor one time in three.
std::string pick(std::initializer_list<const char*> choices, size_t count = 1) {
  std::string text;
  while (count-- > 0) text += choices.begin()[random_number() % choices.size()];
  return text;
}

// Whether the matcher selects the lines that the C library does for `expression` by itself.
bool agrees(const std::vector<std::string>& patterns, const std::string& expression,
            const dovrik_regex_syntax_t& syntax, const std::string& text) {
  dovrik_line_matcher_t matcher;
  size_t invalid;
  const char* why;
  if (!matcher.open(patterns, {.syntax = syntax, .line_end = '\n'}, &invalid, &why)) return false;
  dovrik_regex_t* plain =
      dovrik_regex_compile_gnu(expression, {true, syntax.icase, false, true}, false, &why);
  std::vector<const char*> expected, found;
  std::string_view line;
  for (std::string_view rest = text; !rest.empty(); rest.remove_prefix(line.size() + 1)) {
    line = rest.substr(0, rest.find('\n'));
    // Addresses are recorded, not texts, so selecting the wrong one of two equal lines counts as a
    // difference.
    if (dovrik_regex_match(plain, line.data(), line.size())) expected.push_back(line.data());
  }
  for (std::string_view rest = text; matcher.find_line(rest, &line);
       rest = {line.end() + 1, rest.end()})
    found.push_back(line.data());
  dovrik_regex_free(plain);
  if (found != expected) printf("# %s\n", expression.c_str());
  return found == expected;
}

std::string random_lines() {
  // A seventh of the choices ends a line, so short and empty lines are common. The last end byte
  // is what find_line and the loops in agrees rely on.
  return pick({"a", "b", "c", "B", " ", "ab", "\n"}, 300) + '\n';
}

}  // namespace

int test_line_matcher() {
  dovrik_test_plan(4);
  bool all = true;
  for (int i = 0; i < 1000; i++) {
    std::string pattern = pick({"", "", "^"});
    for (int pieces = 1 + i % 4; pieces > 0; pieces--)
      pattern += pick({"a", "B", "abc", ".", "[^a]", "[b-c]", "[[.b.]-c]", "\\w", "(ab|c)", "(a|)",
                       "b|c"}) +
                 pick({"", "", "*", "+", "?", "{2}", "{1,2}", "\\>"});
    pattern += pick({"", "", "$"});
    all &=
        agrees({pattern}, pattern, {dovrik_regex_syntax_t::extended, i % 3 == 0}, random_lines());
  }
  dovrik_test_ok(all, "needles and automaton select what the C library does");

  all = true;
  // Between 1 and 20 words, so that both ways of literal_search.cpp are used: probes up to 8
  // needles, the trie above.
  for (int i = 0; i < 300; i++) {
    std::vector<std::string> words(1 + i % 20);
    std::string expression;
    for (std::string& word : words)
      expression += '|' + (word = pick({"a", "b", "c", "B", " "}, 1 + i % 5 + random_number() % 2));
    all &= agrees(words, expression.substr(1), {dovrik_regex_syntax_t::fixed, i % 3 == 0},
                  random_lines());
  }
  dovrik_test_ok(all, "few and many fixed texts are found");

  const std::string with_nul("[[:upper\0:]]", 12);
  dovrik_test_ok(agrees({with_nul}, with_nul, {dovrik_regex_syntax_t::extended, true}, "B\nb\n"),
                 "a class name with a NUL means what the C library makes of it");

  // Has a state for each of the 131,072 ways in which a line may have gone on.
  dovrik_line_matcher_t matcher;
  size_t invalid;
  const char* why;
  const std::string line = pick({"a", "b"}, 60000);
  // The expression asks for an "a" 17 bytes before the end. The first line has it there; in the
  // second those 17 bytes are all "b".
  dovrik_test_ok(matcher.open({"a[ab]\\{16\\}$"}, {}, &invalid, &why) &&
                     matcher.matches(line + 'a' + std::string(16, 'b')) &&
                     !matcher.matches(line + std::string(17, 'b')),
                 "an automaton that outgrows its memory stays right");
  return dovrik_test_done();
}

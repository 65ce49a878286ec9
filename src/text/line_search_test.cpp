/*
 * Compares the line search with a slow reference that splits the text itself and runs the
 * expression on each line. Both give the offsets of the matching lines as one string, so a missed,
 * extra or shifted line shows up as a difference. Every pattern runs with and without regard to
 * case; separate checks cover literal patterns, the ignore-case prefix, a refused pattern and very
 * long lines.
 */
#include "text/line_search.h"

#include <iterator>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "selftest/tap.h"
#include "text/regex.h"
#include "text/regex_dialect.h"

namespace {

// Holds the awkward lines on purpose: empty and blank ones, one or two CRs before the line feed,
// and a last line without one. Offsets count from its start, so "(bar|end)" begins with "4 9 ",
// for "bar" and "foobar".
constexpr std::string_view text =
    "foo\nbar\r\nfoobar\nTODO\n\n  \nfo\nfoob "
    "foob\nab\nabab\naab\naac\na.b\na\\b\n[x]\n{\nf(o)\nend\n"
    "FOO\nxé\nxy\nx1 |\na\nb\r\r\n12-34\n12-34-12\nlast foo";

// What must be in a match has to be read off the pattern without ever claiming too much.
constexpr const char* patterns[] = {"foo",          "foo|TODO",    "(bar|end)",
                                    "((a|b)b)a",    "^foo",        "foo$",
                                    "^$",           "^ *$",        "a*b",
                                    "ab?a",         "aab+",        "(ab)+",
                                    "(ab){2}",      "fo{2}b",      "fo{0,1}b",
                                    "a\\.b",        "a\\\\b",      "\\[x\\]",
                                    "f\\(o\\)",     "\\<foo\\>",   "xé?y",
                                    "xé+",          "a|",          "(a)(b)\\1",
                                    "[]x]1",        "[^a-z]$",     "foo[|]|1",
                                    "b+?a",         "f.o",         "\\{",
                                    "[[:alpha:]]x", "(a[)]|b)b",   "([0-9]+)-34-\\1",
                                    "o\\b",         "(foo)(bar)?$"};

// The slow way: every line for itself.
std::string expected(const char* pattern, bool icase, dovrik_arena_t* arena) {
  // The same options that open() passes on when multiline is false.
  const dovrik_regex_options_t options = {true, icase, true, false};
  dovrik_regex_t* regex = nullptr;
  dovrik_regex_compile(&regex, arena, dovrik_regex_to_posix(pattern, nullptr).c_str(), &options,
                       nullptr);
  std::string found;
  for (size_t start = 0; start < text.size();) {
    const size_t end = std::min(text.find('\n', start), text.size());
    std::string_view line = text.substr(start, end - start);
    // For a line that is empty or all CRs the search gives npos, and adding 1 wraps to 0, which
    // leaves an empty line.
    line = line.substr(0, line.find_last_not_of('\r') + 1);
    if (dovrik_regex_match(regex, line.data(), line.size())) found += std::to_string(start) + " ";
    start = end + 1;
  }
  dovrik_regex_free(regex);
  return found;
}

std::string lines(const char* pattern, const dovrik_line_search_opts_t& opts,
                  dovrik_arena_t* arena) {
  dovrik_line_search_t search;
  const char* message = nullptr;
  // The reason takes the place of the offsets, so the check for an invalid pattern can look into
  // it.
  if (search.open(pattern, opts, arena, &message) != 0) return message;
  search.set_text(text);
  std::string found;
  // Goes on behind the line feed of the line just found. On the last line find gives npos, which
  // the minimum turns into the text's size, where the search ends.
  for (size_t start = 0; search.find_line(start, &start);
       start = std::min(text.find('\n', start), text.size() - 1) + 1)
    found += std::to_string(start) + " ";
  return found;
}

}  // namespace

int test_line_search() {
  // One check for each pattern, and the four that follow the loop.
  dovrik_test_plan(std::size(patterns) + 4);
  const dovrik_arena_scope_t arena;
  for (const char* pattern : patterns)
    dovrik_test_ok(
        lines(pattern, {false, false, false}, arena) == expected(pattern, false, arena) &&
            lines(pattern, {false, true, false}, arena) == expected(pattern, true, arena),
        pattern);
  // The text does begin with "foo\nbar", but a literal with a line feed can't match within one
  // line, so nothing may be found.
  dovrik_test_ok(lines("a.b", {true, false, false}, arena) == expected("a\\.b", false, arena) &&
                     lines("foo\nbar", {true, false, false}, arena).empty(),
                 "a literal text is searched as it is, and within lines");
  dovrik_test_ok(lines("(?i)TODO", {false, false, false}, arena) == expected("todo", true, arena),
                 "a pattern may ask to ignore case");
  dovrik_test_ok(lines("(a", {false, false, false}, arena).find("nmatched") != std::string::npos,
                 "an invalid pattern is refused with a reason");

  // The first line takes 1000003 bytes with its line feed, so the second starts at 1000003. That
  // one has no blank and can't match; trying every start anew there would take time that grows
  // with the square of its length.
  const std::string minified = std::string(1000000, 'a') + " 1\n" + std::string(1000000, 'a');
  dovrik_line_search_t search;
  const char* message;
  size_t start;
  const bool opened = search.open("\\w+\\s\\d", {}, arena, &message) == 0;
  search.set_text(minified);
  dovrik_test_ok(opened && search.find_line(0, &start) && !search.find_line(1000003, &start),
                 "a long line is passed once");
  return dovrik_test_done();
}

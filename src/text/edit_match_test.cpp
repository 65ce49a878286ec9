/*
 * Checks the search and the replacement in two ways. A table of cases sends tool call arguments
 * through the parsers, searches, then replaces with the same arguments, so that both halves of the
 * interface must agree on each row. After that a seeded loop puts random slips into a needle and
 * compares each fuzzy edit with the text it should give; a refusal is allowed there, a wrong edit
 * is not. Every row and both closing checks report one result to the test plan, whose size is
 * worked out from the table.
 */
#include "text/edit_match.h"

#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/json.h"
#include "selftest/tap.h"

namespace {

// One row of the table. The strings are borrowed: literals, or the long strings of the test
// function, which must outlive the table.
struct case_t {
  const char* what;
  const char* mode;
  // Measured with strlen, so a row can hold bytes that are no UTF-8 but no NUL byte.
  const char *text, *needle, *with;
  // JSON that goes through the real parsers; "{}" therefore tests the defaults.
  const char* args;  // of the tool call
  // From 0 up it is compared with the count of the search, below 0 with the code that both calls
  // must return. It is not the number of replacements: a regular expression without nth_occurrence
  // counts 1 even where two places are replaced.
  int count;         // what the search counts, or its code
  // The whole text after the edit, which is the unchanged text when nothing matches. It isn't
  // looked at when a code is expected, so those rows leave it empty.
  const char* result;
  // Passed on as replace_all; the default lets rows that edit one place leave it out.
  bool all = false;
};

// Searches, then replaces what was found.
bool edits(const case_t& c, dovrik_arena_t* arena) {
  // The markers and flags read below are borrowed from these arguments, so the arena has to live
  // until both calls are done.
  dovrik_json_t* args;
  dovrik_match_mode_t mode;
  dovrik_match_options_t options;
  dovrik_match_location_t location;
  // The order matters: options and location are read only from arguments that parsed. A row with
  // broken JSON or an unknown mode fails under its own name instead of searching with unset
  // values.
  if (dovrik_json_parse(c.args, arena, &args) != 0 || dovrik_match_mode_parse(c.mode, &mode) != 0 ||
      !dovrik_match_options_parse(args, &options) || !dovrik_match_location_parse(args, &location))
    return false;
  dovrik_match_result_t found;
  const int rc = dovrik_match_find(arena, c.text, strlen(c.text), c.needle, strlen(c.needle), mode,
                                   &options, &location, &found);
  // Starts zeroed, as the replacement appends to it.
  dovrik_match_out_t out{};
  // Gets the same text, needle, mode, options and location as the search; only then can the two
  // outcomes be compared.
  const int replaced =
      dovrik_match_replace(arena, c.text, strlen(c.text), c.needle, strlen(c.needle), c.with,
                           strlen(c.with), mode, &options, &location, c.all, &out);
  // A failed search needs a message for the caller, and the replacement has to fail with the same
  // code without leaving a buffer behind.
  if (rc < 0) return rc == c.count && replaced == rc && found.message && !out.data;
  // The length comes from the output, so no closing NUL is relied on. With no match this is still
  // the full text: looking for "bar" in "foo\n" must give "foo\n".
  const std::string result(out.data, out.len);
  free(out.data);
  // The number replaced is only compared with zero, since with replace_all it may be above the
  // count of the search.
  return found.count == c.count && found.found == (replaced > 0) && result == c.result;
}

// Edits a statement among others by a text with one slip in it. Whatever the slip, the edit is
// right or refused. How many were made, or -1 with the first that did harm.
int edit_with_slips(dovrik_arena_t* arena, std::string* harm) {
  // The statement touches a brace on its left and another on its right, so a place that is one
  // letter too long or too short shows up in the edited text. The call behind it has a similar
  // shape and must stay untouched.
  const std::string before = "if (ready) {", meant = "total = sum_up(items, options, flags);",
                    behind = "}\n  next_step(other, values);\n", with = "done();";
  int made = 0;
  for (int round = 0; round < 2000; round++) {
    std::string slip = meant;
    // An index into the unhurt statement of 38 letters, so 0 to 37; an insertion lands before that
    // letter.
    const size_t at = static_cast<size_t>(rand()) % slip.size();
    // The string has 15 letters, which the modulus must follow when it changes. Several of them
    // also stand in the statement or next to it, which makes slips that are hard to place.
    const char letter = "etaoins_;(){} ="[rand() % 15];
    switch (rand() % 4) {
      case 0:
        slip.erase(at, 1);
        break;
      case 1:
        slip.insert(at, 1, letter);
        break;
      case 2:
        // May put back the letter that was there. Such a round, like a swap at index 0, searches
        // for the unhurt statement, which has to work too.
        slip[at] = letter;
        break;
      default:
        if (at > 0) std::swap(slip[at - 1], slip[at]);
    }
    const std::string text = before + meant + behind;
    dovrik_match_out_t out{};
    // Null options and location mean the defaults and the whole text.
    const int count =
        dovrik_match_replace(arena, text.data(), text.size(), slip.data(), slip.size(), with.data(),
                             with.size(), DOVRIK_MATCH_FUZZY, nullptr, nullptr, false, &out);
    std::string right = text;  // what stands there to the letter is meant to the letter
    // Losing the last ";" leaves a needle that stands in the text as it is, so the right result
    // keeps that sign: "{done();;}". In the same way a "{" inserted in front matches the brace
    // before the statement, and the brace goes with it. Any other slip has to replace the 38
    // letters from offset 12, no more and no less.
    if (const size_t literal = text.find(slip); literal != text.npos)
      right.replace(literal, slip.size(), with);
    else
      right.replace(before.size(), meant.size(), with);
    // Zero and negative codes are refusals and pass; only an edit that was made can do harm.
    if (count > 0 && right != std::string_view(out.data, out.len)) {
      *harm = slip + " gives " + std::string(out.data, out.len);
      free(out.data);
      return -1;
    }
    free(out.data);
    // Adds 1 for an edit that was made, 0 for a refusal.
    made += count > 0;
  }
  return made;
}

}  // namespace

int test_edit_match() {
  // One letter above 512 and 16384; the last two rows expect -7 for them. They are named here
  // because the table keeps pointers into them.
  const std::string long_needle(513, 'A'), long_text(16385, 'A');
  const case_t cases[] = {
      {"a region of lines", "line_anchor", "foo\nbar\nfoo\n", "foo", "BAZ",
       R"({"location":{"line_start":2,"line_end":3}})", 1, "foo\nbar\nBAZ\n"},
      {"the n-th match", "exact", "a\nb\na\nc\na\n", "a", "X",
       R"({"location":{"nth_occurrence":2}})", 3, "a\nb\nX\nc\na\n"},
      {"the n-th match of a region", "exact", "dup\ndup\ndup\ndup\n", "dup", "X",
       R"({"location":{"line_start":2,"line_end":4,"nth_occurrence":2}})", 3, "dup\ndup\nX\ndup\n"},
      {"between markers", "exact", "t\nSTART\nt\nEND\nt\n", "t", "X",
       R"({"location":{"after_marker":"START","before_marker":"END"}})", 1,
       "t\nSTART\nX\nEND\nt\n"},
      {"empty markers are none", "exact", "t\n", "t", "X",
       R"({"location":{"after_marker":"","before_marker":""}})", 1, "X\n"},
      {"an after_marker below the region leaves nothing", "exact", "t\nt\nMARK\n", "t", "X",
       R"({"location":{"line_end":2,"after_marker":"MARK"}})", 0, "t\nt\nMARK\n"},
      {"a before_marker above the region leaves nothing", "exact", "MARK\nt\n", "t", "X",
       R"({"location":{"line_start":2,"before_marker":"MARK"}})", 0, "MARK\nt\n"},
      {"a missing marker", "exact", "t\n", "t", "X", R"({"location":{"after_marker":"NO"}})", -2,
       ""},
      {"lines in the wrong order", "exact", "t\n", "t", "X",
       R"({"location":{"line_start":3,"line_end":2}})", -22, ""},
      {"all matches", "exact", "foo bar foo\n", "foo", "\\1&", "{}", 2, "\\1& bar \\1&\n", true},
      {"nothing to find", "exact", "foo\n", "bar", "X", "{}", 0, "foo\n"},
      {"an empty needle", "exact", "foo\n", "", "X", "{}", 0, "foo\n"},

      {"any case", "exact", "Hello World\nHELLO\n", "hello", "X",
       R"({"match_options":{"case_sensitive":false}})", 2, "X World\nHELLO\n"},
      {"blanks", "exact", "ab a \t b\n", "a b", "X",
       R"({"match_options":{"ignore_whitespace":true}})", 1, "ab X\n"},
      {"indentation", "exact", "f(x);\n\t  if (a)\n\t    b;\n  c;\n", "if (a)\n  b;\n", "  B;\n",
       R"({"match_options":{"ignore_indent":true}})", 1, "f(x);\n  B;\n  c;\n"},
      {"indentation is at line starts only", "exact", "x =   y;\n", "y", "z",
       R"({"match_options":{"ignore_indent":true}})", 1, "x =   z;\n"},
      {"escapes", "exact", "a\nb\\d\n", "a\\nb\\\\d", "X",
       R"({"match_options":{"normalize_escape":true}})", 1, "X\n"},
      {"typography", "exact", "say \u201chi\u201d \u2014 now\n", "\"hi\" - now", "X",
       R"({"match_options":{"normalize_unicode":true}})", 1, "say X\n"},

      {"line ends follow the text", "exact", "a\r\nfoo\r\nb\r\n", "foo\nb", "x\ny", "{}", 1,
       "a\r\nx\r\ny\r\n"},
      {"a needle with CR LF", "exact", "a\r\nfoo\r\nb\r\nc", "foo\r\nb", "x\r\ny", "{}", 1,
       "a\r\nx\r\ny\r\nc"},
      {"new lines inside a line", "exact", "f(a)\r\nb\r\n", "a", "\n", "{}", 1, "f(\r\n)\r\nb\r\n"},
      {"mixed line ends outside stay", "exact", "a\r\nb\nfoo\r\nc\nfoo\r\n", "foo\n", "X\n", "{}",
       2, "a\r\nb\nX\r\nc\nX\r\n", true},
      {"new lines in a text of mixed line ends are like those around them", "exact",
       "a\r\nfoo\nb\n", "foo\nb", "foo\nc", "{}", 1, "a\r\nfoo\nc\n"},
      {"line ends as they are", "exact", "a\r\nb\r\n", "a\nb", "X",
       R"({"match_options":{"normalize_crlf":false}})", 0, "a\r\nb\r\n"},
      {"regex over line ends", "regex", "a1\r\nb\r\nc\r\n", "[0-9]\nb$", "\nx",
       R"({"match_options":{"regex_flags":"m"}})", 1, "a\r\nx\r\nc\r\n"},

      {"regex, every match, literally", "regex", "ab1 cd2\n", "([a-z]+)[0-9]", "\\1&", "{}", 1,
       "\\1& \\1&\n", true},
      {"regex, the second match", "regex", "cat dog cat\n", "c.t", "X",
       R"({"location":{"nth_occurrence":2}})", 2, "cat dog X\n"},
      {"regex, any case", "regex", "Hello\n", "hello", "X",
       R"({"match_options":{"regex_flags":"i"}})", 1, "X\n"},
      {"regex, a dot stays in its line", "regex", "v = 1\nother\n", "v = .*", "v = 2", "{}", 1,
       "v = 2\nother\n"},
      {"regex, a negated set leaves it", "regex", "f(a,\nb)\n", "\\([^)]*\\)", "()", "{}", 1,
       "f()\n"},
      {"a region inside a line is no line start", "regex", "x = foo\n", "^ ?foo", "X",
       R"({"location":{"after_marker":"="}})", 0, "x = foo\n"},
      {"a region of whole lines is one", "regex", "foo\nfoo\n", "^foo", "X",
       R"({"location":{"line_start":2}})", 1, "foo\nX\n"},
      {"regex with references", "regex", "a-b\nc-c\nd-d\n", "([a-z])-\\1", "X", "{}", 1,
       "a-b\nX\nX\n", true},
      {"regex, the text begins behind a byte order mark", "regex", "\uFEFFusing A;\n", "^.*A", "B",
       "{}", 1, "\uFEFFB;\n"},
      {"unless the pattern has one", "regex", "\uFEFFusing A;\n", "^\uFEFFusing", "use", "{}", 1,
       "use A;\n"},
      {"an invalid regex", "regex", "foo\n", "(", "X", "{}", -22, ""},
      {"regex, letters beyond ASCII stay whole", "regex", "“a” é—b", "[“”é]", "'", "{}", 1,
       "'a' '—b", true},
      {"regex, and are parts of words", "regex", "für r, größe=1", "\\b(r|e=)", "X", "{}", 1,
       "für X, größe=1"},
      {"regex, an empty match lies between them", "regex", "éa", "x*", "-", "{}", 1, "-é-a-", true},
      {"regex, sets that hold all but a few", "regex", "# é\n\nb—ç", "^#[\\s\\S]*[^\\W\\d][\\W_]",
       "X", R"({"match_options":{"regex_flags":"m"}})", 1, "Xç"},
      {"regex, a region behind a letter is inside its word", "regex", "fér r", "\\br", "X",
       R"({"location":{"after_marker":"é"}})", 1, "fér X"},
      {"regex, ranges beyond ASCII", "regex", "ß中é– Я", "[一-龥]([^À-ÿ]|[A-ÿ])[-–][^а-я]", "X",
       "{}", 1, "ßXЯ"},
      {"regex, words without a letter", "regex", "aéb", "[^\\W\\dé]+", "X", "{}", -22, ""},
      {"regex, too wide a range", "regex", "ß", "[\\x80-\\x{10FFFF}]+", "X", "{}", -22, ""},
      {"regex, a letter that may be missing", "regex", "say yes", "“?yes”?", "X", "{}", 1, "say X"},
      {"regex, the same as a number", "regex", "say yes", "\\u201C?[a-z\\u00E0-\\u00FF]+$", "X",
       "{}", 1, "say X"},
      {"regex, and as one in braces", "regex", "say yes", "\\x{201C}?yes", "X", "{}", 1, "say X"},
      {"regex, no UTF-8: a word would be cut", "regex", "f\xFCr=r", "\\br\\b", "X", "{}", -8, ""},
      {"regex, no UTF-8: a letter would be cut", "regex", "\xFC “a”", "[“”]", "X", "{}", -8, ""},
      {"regex, no UTF-8: a set would take its bytes", "regex", "gr\xFC\xDF", "[\\u4e00-\\u9fff]+",
       "X", "{}", -22, ""},
      {"regex, no UTF-8: so it would in braces", "regex", "gr\xFC\xDF", "[\\x{4e00}-\\x{9fff}]+",
       "X", "{}", -22, ""},
      {"regex, no UTF-8: neither", "regex", "f\xFCr “a”=r", "”=\\w", "X", "{}", 1, "f\xFCr “aX"},
      {"regex, counts are of letters", "regex", "中文文本: größer", "^.{1,5}[[:space:]]\\w{1,20}",
       "X", "{}", 1, "X"},

      {"fuzzy takes the best place whole", "fuzzy", "  return compute_total(a);\n",
       "compute_total(a)", "sum", "{}", 1, "  return sum;\n"},
      {"fuzzy allows a missing letter", "fuzzy", "Hello World\nabc\n", "Helo World", "X", "{}", 1,
       "X\nabc\n"},
      {"fuzzy prefers the better of two", "fuzzy", "colour_map\ncolor_map\n", "color_map", "X",
       "{}", 1, "colour_map\nX\n"},
      {"fuzzy, every place", "fuzzy", "get_value(); get_vaue();\n", "get_value", "X", "{}", 1,
       "X(); X();\n", true},
      {"fuzzy, slips make the place shorter", "fuzzy", "{total = sum_up(item, option, flag);}",
       "total = sum_up(items, options, flags);", "total = 0;", "{}", 1, "{total = 0;}"},
      {"fuzzy, a letter is missing before the last", "fuzzy", "return compute_total(a);",
       "compute_totl", "sum", "{}", 1, "return sum(a);"},
      {"fuzzy, the end is not certain", "fuzzy", "{return get_value(item);}",
       "return get_value(item):", "X", "{}", -8, ""},
      {"fuzzy, a quote would be left behind", "fuzzy", "label = “Press Store now”;",
       "\"Press Store now\"", "X", "{}", -8, ""},
      {"fuzzy, a word would be cut", "fuzzy", "return get_value;", "retrn get_val", "X", "{}", -8,
       ""},
      {"fuzzy keeps to its threshold", "fuzzy", "exact_string_here\n", "exact_strng_here", "X",
       R"({"match_options":{"fuzzy_threshold":99}})", 0, "exact_string_here\n"},
      {"fuzzy over line ends", "fuzzy", "a\r\nsome_long_line\r\nother\r\n", "some_long_lin\nother",
       "x\ny", "{}", 1, "a\r\nx\r\ny\r\n"},
      {"fuzzy with a long needle", "fuzzy", "x", long_needle.c_str(), "X", "{}", -7, ""},
      {"fuzzy in a large region", "fuzzy", long_text.c_str(), "AAAA", "X", "{}", -7, ""},
  };
  // The 2 stands for the checks behind the loop, the slips and the name of a mode; adding another
  // one there means raising it.
  dovrik_test_plan(static_cast<int>(std::size(cases)) + 2);
  const dovrik_arena_scope_t arena;
  for (const case_t& c : cases) dovrik_test_ok(edits(c, arena), c.what);

  // A fixed seed repeats the same slips on each run with the same C library, so a harmful one can
  // be found again.
  srand(1);
  std::string harm;
  const int made = edit_with_slips(arena, &harm);
  // The lower bound matters as much as the harm: a search that refused everything would do none.
  // With -1 the check fails too, and its name then shows the needle and the damaged text.
  dovrik_test_ok(made > 1500, ("edits with a slip do no harm, and most are made: " +
                               (made < 0 ? harm : std::to_string(made)))
                                  .c_str());
  dovrik_match_mode_t mode;
  dovrik_test_ok(dovrik_match_mode_parse("Exact", &mode) == -1,
                 "modes are written in small letters");
  return dovrik_test_done();
}

/*
 * Checks dovrik_tools_context_patch_apply_hunk against a table of small texts and hunks, with one
 * check for a row. The function changes its text in place, so a row is judged by the text that is
 * left or, on failure, by the return code. The parser of patches isn't exercised here.
 */
#include "text/context_patch.h"

#include "selftest/tap.h"

int test_context_patch() {
  // Hunks hold bare marked lines, without the '@@' line that the parser would drop. Titles read on
  // from row to row, so a row put in between can break the sense of the next.
  static constexpr struct {
    const char *what, *text, *hunk, *result;
  } cases[] = {
      {"deleted lines leave nothing behind", "a\nb\nc\n", "-b\n", "a\nc\n"},
      {"whole lines come first", "max = 10\nx = 1\n", "-x = 1\n+y\n", "max = 10\ny\n"},
      {"also before a blank that only sets apart", "max = 1\nx = 1\nz\n", "-x = 1\n+y\n\n",
       "max = 1\ny\nz\n"},
      {"else a part of a line", "xfoox\n", "-foo\n+bar\n", "xbarx\n"},
      {"or one that stays", "if (a) {  // why\nb\n", "+x\n if (a) {\n", "x\nif (a) {  // why\nb\n"},
      {"but not where its rest would move on", "int a;  // why\n", " int a;\n+int b;\n", "-3"},
      {"or back", "a\nint b;  // why\n", " a\n-int b;\n", "-3"},
      {"or join another line", "xfoo\nbar\n", "-foo\n bar\n", "-3"},
      {"blanks around a line go with it", "  foo \nbar\n", "-foo\n", "bar\n"},
      {"or stay with it", "  foo \r\nbar\r\n", "+x\n foo\n+y\n", "x\r\n  foo \r\ny\r\nbar\r\n"},
      {"LF fits CR LF", "a\r\nb\r\nc\r\n", " a\n-b\n+X\n+Y\n", "a\r\nX\r\nY\r\nc\r\n"},
      {"an empty first line", "a\r\n\r\nb\r\n", "\n-b\n+X\n", "a\r\n\r\nX\r\n"},
      {"an empty last line that the file lacks", "a\nb\n", " a\n\n+x\n", "a\n\nx\nb\n"},
      {"and such a first one", "a\r\nb\r\nc\r\n", "-\n-b\n+X\n", "a\r\nX\r\nc\r\n"},
      {"which leaves nothing behind", "a\nb\nc\n", "-\n-b\n", "a\nc\n"},
      {"a byte order mark is no line", "\xEF\xBB\xBF\nb\n", "-\n-b\n+X\n", "\xEF\xBB\xBFX\n"},
      {"the last line stays without an end", "a\r\nb", "-b\n+X\n+Y\n", "a\r\nX\r\nY"},
      {"a lone empty line", "a\n\nb\n", "-\n", "a\nb\n"},
      {"twice", "a\nb\na\n", "-a\n+X\n", "-2"},
      {"nothing to look for", "a\n", "+X\n", "-1"},
  };
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    std::string text = c.text, block;
    const int rc = dovrik_tools_context_patch_apply_hunk(&text, c.hunk, &block);
    // A nonzero code is compared as decimal text: "-3" is DOVRIK_CONTEXT_HUNK_CUT_LINE.
    dovrik_test_ok((rc ? std::to_string(rc) : text) == c.result, c.what);
  }
  return dovrik_test_done();
}

/*
 * Parses diffs given as text, applies them and compares the result with the expected text or error
 * code. Most checks are rows of a table that run through one helper, from simple changes over
 * moved hunks, line ends and byte order marks to damaged diffs. Three checks follow for what a row
 * can't show: the parsed fields, loose matching and conflict blocks. The diff parsed for the first
 * of these is used again by the last, so both share the arena.
 */
#include "text/diff_hunk.h"

#include <cstring>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "selftest/tap.h"
#include "text/patch.h"

namespace {

// The patched text, or the code of what went wrong.
std::string patched(const char* diff, std::string_view text, dovrik_arena_t* arena) {
  dovrik_diff_result_t parsed;
  char* out;
  size_t len;
  // Parsing and applying report through the same `rc`, so a row expects a failure of either as a
  // number in text form. Nothing is applied when the diff can't be parsed.
  int rc = dovrik_diff_parse_unified(diff, arena, &parsed);
  if (rc == 0) rc = dovrik_diff_apply(text.data(), text.size(), &parsed, arena, &out, &len);
  return rc == 0 ? std::string(out, len) : std::to_string(rc);
}

}  // namespace

int test_diff_hunk() {
  // In "never before the hunk ahead" the first hunk takes index 2, so the second may begin at 3 at
  // the earliest; the text ends there, and the `a` at index 0 is out of reach. In "but not where
  // both fit" the hunk fits at its stated index 0 and also at 3, where its old lines close the
  // text. As it has no context behind its change, either could be meant, and -1025 says so.
  static constexpr struct {
    const char *what, *diff;
    std::string_view text;
    // The whole text after the change, or the error code in decimal.
    const char* result;
  } cases[] = {
      {"a change", "--- a/f\n+++ b/f\n@@ -1,3 +1,3 @@\n a\n-b\n+X\n c\n", "a\nb\nc\n", "a\nX\nc\n"},
      {"counts of one", "@@ -1 +1 @@\n-a\n+X\n", "a\nb\n", "X\nb\n"},
      {"an insertion behind line 1", "@@ -1,0 +2,1 @@\n+X\n", "a\nb\n", "a\nX\nb\n"},
      {"a new file", "--- /dev/null\n+++ b/n\n@@ -0,0 +1,2 @@\n+a\n+b\n", "", "a\nb\n"},
      {"several hunks move together", "@@ -1,2 +1,2 @@\n a\n-b\n+X\n@@ -4,2 +4,2 @@\n a\n-b\n+Y\n",
       "0\n0\na\nb\nc\na\nb\na\nb\nc\n", "0\n0\na\nX\nc\na\nY\na\nb\nc\n"},
      {"the nearest place wins", "@@ -5,1 +5,1 @@\n-a\n+X\n", "a\n2\n3\na\n5\n6\n7\n8\na\n",
       "a\n2\n3\nX\n5\n6\n7\n8\na\n"},
      {"never before the hunk ahead", "@@ -3,1 +3,1 @@\n-c\n+X\n@@ -4,1 +4,1 @@\n-a\n+Y\n",
       "a\nb\nc\n", "-1020"},
      {"hunks may share context",
       "@@ -1,3 +1,3 @@\n-a\n+X\n b\n c\n@@ -2,3 +2,3 @@\n b\n c\n-d\n+Y\n", "a\nb\nc\nd\n",
       "X\nb\nc\nY\n"},
      {"without context behind the change", "@@ -1,2 +1,3 @@\n a\n b\n+X\n", "a\nb\nc\n",
       "a\nb\nX\nc\n"},
      {"or at the end", "@@ -9,2 +9,3 @@\n a\n b\n+X\n", "c\na\nb\n", "c\na\nb\nX\n"},
      {"but not where both fit", "@@ -1,2 +1,3 @@\n a\n b\n+X\n", "a\nb\nc\na\nb\n", "-1025"},
      {"another text", "@@ -1,2 +1,2 @@\n a\n-b\n+X\n", "x\ny\n", "-1020"},

      {"a newline is taken off", "@@ -1 +1 @@\n-a\n+X\n\\ No newline at end of file\n", "a\n", "X"},
      {"but only at the end", "@@ -1 +1 @@\n-a\n+X\n\\ No newline at end of file\n", "a\nb\n",
       "X\nb\n"},
      {"in any language", "@@ -1 +1 @@\n-a\n+X\n\\ Kein Zeilenumbruch am Dateiende.\n", "a\n", "X"},
      {"a last line without newline", "@@ -1 +1,2 @@\n a\n+X\n", "a", "a\nX\n"},
      {"CR LF on both sides", "@@ -1,2 +1,2 @@\r\n a\r\n-b\r\n+X\r\n", "a\r\nb\r\nc\r\n",
       "a\r\nX\r\nc\r\n"},
      {"a CR LF text", "@@ -1,2 +1,2 @@\n a\n-b\n+X\n", "a\r\nb\r\nc\r\n", "a\r\nX\r\nc\r\n"},
      {"a CR LF diff", "@@ -1,2 +1,2 @@\r\n a\r\n-b\r\n+X\r\n", "a\nb\nc\n", "a\nX\nc\n"},
      {"an empty context line without its blank", "@@ -1,3 +1,3 @@\n a\n\n-b\n+X\n", "a\n\nb\n",
       "a\n\nX\n"},

      {"a byte order mark stays in front", "@@ -1 +1,2 @@\n+X\n a\n", "\uFEFFa\n", "\uFEFFX\na\n"},
      {"unless the diff takes it off", "@@ -1 +1 @@\n-\uFEFFa\n+a\n", "\uFEFFa\nb\n", "a\nb\n"},
      {"or the whole text", "@@ -1 +0,0 @@\n-a\n", "\uFEFFa\n", ""},
      {"in a fence", "```diff\n--- a/f\n+++ b/f\n@@ -1 +1 @@\n-a\n+X\n```\n", "a\n", "X\n"},

      {"two files",
       "--- a/1\n+++ b/1\n@@ -1 +1 @@\n-a\n+b\n--- a/2\n+++ b/2\n@@ -1 +1 @@\n-a\n+b\n", "a\n",
       "-1023"},
      {"a line too many", "@@ -1 +1 @@\n-a\n+b\n+c\n", "a\n", "-1023"},
      {"a mark behind no line", "@@ -1 +1 @@\n-a\n+b\n\n\\ No newline at end of file\n", "a\n",
       "-1023"},
      {"a line missing", "@@ -1,2 +1,2 @@\n-a\n+b\n", "a\n", "-1023"},
      {"a hunk without lines", "@@ -1,2 +1,2 @@\n", "a\nb\n", "-1023"},
      {"a damaged @@ line", "--- a/f\n+++ b/f\n@ -1 +1 @@\n-a\n+X\n@@ -2 +2 @@\n-b\n+Y\n", "a\nb\n",
       "-1023"},
      {"line 0", "@@ -0,1 +0,1 @@\n-a\n+b\n", "a\n", "-1023"},
      {"a huge number", "@@ -99999999999 +1 @@\n-a\n+b\n", "a\n", "-1023"},
  };
  // The three are the checks behind the table.
  dovrik_test_plan(static_cast<int>(std::size(cases)) + 3);
  const dovrik_arena_scope_t arena;
  for (const auto& c : cases) dovrik_test_ok(patched(c.diff, c.text, arena) == c.result, c.what);

  dovrik_diff_result_t diff;
  dovrik_test_ok(dovrik_diff_parse_unified("diff --git a/src/x b/src/x\nindex 12..34\n"
                                           "--- a/src/x\t2024\n+++ b/src/x\n@@ -3 +3 @@ f()\n-old\n"
                                           "+new\n",
                                           arena, &diff) == 0 &&
                     strcmp(diff.old_label, "src/x") == 0 && strcmp(diff.new_label, "src/x") == 0 &&
                     diff.hunk_count == 1 && diff.hunks[0].old_start == 2 &&
                     diff.hunks[0].line_count == 2 &&
                     strcmp(diff.hunks[0].lines[1].text, "new") == 0,
                 "labels, places and lines of a diff");

  char* out;
  size_t len;
  const std::string_view indented = "if (a)\n\tb;\n    old;\n";
  dovrik_diff_result_t loose;
  // The context has two blanks where the text has a tab, and the deleted line lacks its
  // indentation, so neither matches exactly.
  dovrik_diff_parse_unified("@@ -2,2 +2,2 @@\n   b;\n-old;\n+new;\n", arena, &loose);
  // The strict call has to come first, as `!out` checks what it leaves behind. In the loose result
  // the tab before `b;` comes from the text, whereas `new;` stands as the diff has it, without
  // indentation.
  dovrik_test_ok(dovrik_diff_apply_hunk(indented.data(), indented.size(), loose.hunks, arena, &out,
                                        &len) == DOVRIK_ERR_DIFF_NO_MATCH &&
                     !out &&
                     dovrik_diff_apply_hunk_ex(indented.data(), indented.size(), loose.hunks, 1,
                                               arena, &out, &len) == 0 &&
                     strcmp(out, "if (a)\n\tb;\nnew;\n") == 0,
                 "loose matching keeps the text's own context");
  // The hunk's one old line is index 2, `mine`; that it differs from `old` doesn't matter, because
  // nothing is compared. `mine` ends without a newline and gets one before the next marker.
  dovrik_test_ok(dovrik_diff_merge_hunk("1\n2\nmine", 8, diff.hunks, "ours", "theirs", arena, &out,
                                        &len) == 0 &&
                     strcmp(out, "1\n2\n<<<<<<< ours\nmine\n=======\nnew\n>>>>>>> theirs\n") == 0,
                 "a conflict block shows both sides");
  return dovrik_test_done();
}

/*
 * Checks the diff formats by comparing their output byte for byte with expected texts, then lets
 * git judge the unified one. Small helpers split two texts, compute the diff and format it, all in
 * one arena that lasts for the whole test. A table covers the main formats; group and line
 * formats, options, filtering, previews and files follow one by one. The last check applies 60
 * random diffs with git. It and the file check write into the current directory.
 */
#include "text/diff_format.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "selftest/tap.h"

namespace {

// One letter a format, as the options of GNU diff.
std::string format(char how, std::string_view old_text, std::string_view new_text, int context,
                   dovrik_arena_t* arena) {
  // Failures come back as the texts "failed" and "NULL", which match no expected diff, so a broken
  // step shows up as a failed test and not as a crash.
  dovrik_diff_lines_t a, b;
  dovrik_diff_result_t r;
  if (dovrik_diff_split_text(old_text.data(), old_text.size(), arena, &a) != 0 ||
      dovrik_diff_split_text(new_text.data(), new_text.size(), arena, &b) != 0 ||
      dovrik_diff_compute(&a, &b, arena, &r) != 0)
    return "failed";
  const char* text = how == 'u'   ? dovrik_diff_format_unified(&r, &a, &b, context, nullptr, arena)
                     : how == 'c' ? dovrik_diff_format_context(&r, &a, &b, context, nullptr, arena)
                     : how == 'n' ? dovrik_diff_format_rcs(&r, arena)
                     : how == 'e' ? dovrik_diff_format_ed(&r, arena)
                     : how == 'D' ? dovrik_diff_format_ifdef(&r, &a, "X", arena)
                                  : dovrik_diff_format_normal(&r, arena);
  return text ? text : "NULL";
}

// A null format leaves the default in force: with only `changed` given, the first test of it still
// gets the common lines `a` and `c` unaltered.
std::string groups(std::string_view old_text, std::string_view new_text, const char* changed,
                   const char* unchanged, const char* line, const char* old_line,
                   dovrik_arena_t* arena) {
  dovrik_diff_lines_t a, b;
  dovrik_diff_result_t r;
  dovrik_diff_split_text(old_text.data(), old_text.size(), arena, &a);
  dovrik_diff_split_text(new_text.data(), new_text.size(), arena, &b);
  dovrik_diff_compute(&a, &b, arena, &r);
  return dovrik_diff_format_groups(&r, &a, &b, nullptr, nullptr, changed, unchanged, line, old_line,
                                   nullptr, nullptr, arena);
}

// Without a base it makes up to 29 lines of one letter out of six, so that lines repeat and can be
// matched in several ways; about a quarter end with CR LF. With a base it edits that text: ahead
// of each line a new one appears one time in eight, and as often the line is dropped.
std::string random_text(const std::string* base) {
  std::string text;
  if (!base) {
    for (int n = rand() % 30; n > 0; n--)
      text += std::string(1, static_cast<char>('a' + rand() % 6)) + (rand() % 4 ? "\n" : "\r\n");
  } else {
    for (size_t at = 0, end; at < base->size(); at = end) {
      end = base->find('\n', at);
      end = end == base->npos ? base->size() : end + 1;
      if (rand() % 8 == 0) text += "new\n";
      if (rand() % 8 != 0) text += base->substr(at, end - at);
    }
  }
  // Taking off the last byte usually leaves a last line without newline; behind CR LF the CR
  // stays.
  if (!text.empty() && rand() % 3 == 0) text.pop_back();
  return text;
}

// git has to turn the old text into the new one.
bool git_applies(const std::string& old_text, const std::string& new_text, dovrik_arena_t* arena) {
  // The context is 1 to 5 lines and never 0, because git apply expects some by default. It strips
  // the a/ and b/ of the labels and so finds `f`.
  const std::string diff =
      "--- a/f\n+++ b/f\n" + format('u', old_text, new_text, rand() % 5 + 1, arena);
  size_t len;
  if (!dovrik_test_write_file("f", old_text) || !dovrik_test_write_file("p", diff) ||
      system("GIT_DIR=/nonexistent git apply --whitespace=nowarn p") != 0)
    return false;
  const char* result = dovrik_diff_read_file("f", arena, &len);
  return result && std::string_view(result, len) == new_text;
}

}  // namespace

int test_diff_format() {
  // In the `e` rows the last change comes first, `4a` before `2,3c`, so that the line numbers
  // still to come stay right while ed works. A lone dot would end ed's input: it is written as
  // two, and `s/.//` takes one off again. In the `u` rows two changes with one line between them
  // share a hunk at context 1 and get one each at context 0.
  static constexpr struct {
    char how;
    std::string_view old_text, new_text;
    // Only `u` and `c` use it.
    int context;
    // The part up to the first newline also names the test.
    const char* diff;
  } cases[] = {
      {' ', "a\nb\nc\n", "A\nB\nc\n", 0, "1,2c1,2\n< a\n< b\n---\n> A\n> B\n"},
      {' ', "a\nb\nc\n", "a\nb\n", 0, "3d2\n< c\n"},
      {' ', "a\nb\n", "a\nx\ny\nb\n", 0, "1a2,3\n> x\n> y\n"},
      {' ', "a", "a\n", 0, "1c1\n< a\n\\ No newline at end of file\n---\n> a\n"},
      {' ', "a\n", "a\n", 0, ""},

      {'u', "a\nb\nc\n", "a\nX\nc\n", 3, "@@ -1,3 +1,3 @@\n a\n-b\n+X\n c\n"},
      {'u', "a\nb\nc\nd\ne\n", "a\nX\nc\nY\ne\n", 1,
       "@@ -1,5 +1,5 @@\n a\n-b\n+X\n c\n-d\n+Y\n e\n"},
      {'u', "a\nb\nc\nd\ne\n", "a\nX\nc\nY\ne\n", 0,
       "@@ -2,1 +2,1 @@\n-b\n+X\n@@ -4,1 +4,1 @@\n-d\n+Y\n"},
      {'u', "a\nb\n", "a\nx\nb\n", 0, "@@ -1,0 +2,1 @@\n+x\n"},
      {'u', "", "x\n", 3, "@@ -0,0 +1,1 @@\n+x\n"},
      {'u', "a\nb", "X\nb", 3, "@@ -1,2 +1,2 @@\n-a\n+X\n b\n\\ No newline at end of file\n"},

      {'c', "a\nb\nc\n", "a\nX\nc\n", 3,
       "***************\n*** 1,3 ****\n  a\n! b\n  c\n--- 1,3 ----\n  a\n! X\n  c\n"},
      {'c', "a\nb\n", "a\nb\nX\n", 3,
       "***************\n*** 1,2 ****\n--- 1,3 ----\n  a\n  b\n+ X\n"},
      {'c', "a\nb\nc\nd\n", "a\nX\nc\n", 3,
       "***************\n*** 1,4 ****\n  a\n! b\n  c\n- d\n--- 1,3 ----\n  a\n! X\n  c\n"},
      {'c', "", "x\n", 3, "***************\n*** 0 ****\n--- 1 ----\n+ x\n"},

      {'e', "a\nb\nc\nd\n", "a\nX\nd\ne\n", 0, "4a\ne\n.\n2,3c\nX\n.\n"},
      {'e', "a\nz\n", "a\nx\n.\ny\nz\n.\n", 0, "2a\n..\n.\ns/.//\n1a\nx\n..\n.\ns/.//\na\ny\n.\n"},
      {'n', "a\nb\nc\nd\n", "a\nX\nY\nd", 0, "d2 3\na4 3\nX\nY\nd"},

      {'D', "a\nb\nc", "a\nX\nc", 0, "a\n#ifndef X\nb\n#else /* X */\nX\n#endif /* X */\nc\n"},
      {'D', "a\nb\n", "b\nc\n", 0,
       "#ifndef X\na\n#endif /* ! X */\nb\n#ifdef X\nc\n#endif /* X */\n"},
  };
  // The nine are the checks behind the table. The one with git counts even when it is skipped.
  dovrik_test_plan(static_cast<int>(std::size(cases)) + 9);
  const dovrik_arena_scope_t arena;
  for (const auto& c : cases)
    dovrik_test_ok(format(c.how, c.old_text, c.new_text, c.context, arena) == c.diff,
                   std::string(c.diff, strcspn(c.diff, "\n")).c_str());

  // The last two differ only in `%L` for old lines: it keeps the missing newline of `b`, while the
  // default adds one.
  dovrik_test_ok(
      groups("a\nb\nc\n", "a\nB\nc\n", "[%<]|[%>]", nullptr, nullptr, nullptr, arena) ==
              "a\n[b\n]|[B\n]c\n" &&
          groups("a\nb\nc\n", "a\nB\nc\nd\n", "%<", "", nullptr, nullptr, arena) == "b\n" &&
          groups("a\nb", "a\nc", "-%<+%>", "", nullptr, "%L", arena) == "-b+c\n" &&
          groups("a\nb", "a\nc", "-%<+%>", "", nullptr, nullptr, arena) == "-b\n+c\n",
      "group formats");
  dovrik_test_ok(groups("a\nb\nc", "a\nB\nc", nullptr, nullptr, "[%l]%%\n", "-%L", arena) ==
                         "[a]%\n-b\n[B]%\n[c]%\n" &&
                     groups("a\n", "a\n", nullptr, nullptr, "U:%L", nullptr, arena) == "U:a\n",
                 "line formats");

  dovrik_diff_lines_t a, b;
  dovrik_diff_result_t r;
  const char* source = "int main() {\n\ta;\n\tb;\n\tc;\n}\n";
  dovrik_diff_split_text(source, strlen(source), arena, &a);
  dovrik_diff_split_text(source, 21, arena, &b);
  dovrik_diff_compute(&a, &b, arena, &r);
  const dovrik_diff_format_opts_t opts{4, false, true};
  dovrik_test_ok(strcmp(dovrik_diff_format_unified(&r, &a, &b, 1, &opts, arena),
                        "@@ -3,3 +3,1 @@ int main() {\n     b;\n-    c;\n-}\n") == 0,
                 "tabs are expanded and the function is named");

  dovrik_diff_split_text("\na\nb\n", 5, arena, &a);
  dovrik_diff_split_text("a\nX\n", 4, arena, &b);
  dovrik_diff_compute(&a, &b, arena, &r);
  const dovrik_diff_filter_opts_t no_blank_lines{1, nullptr, nullptr};
  // The deleted blank line no longer counts as a change but is shown as context. Both sides count
  // it, so the header says 3 new lines although the new text has 2.
  dovrik_diff_filter(&r, arena, &no_blank_lines, &r);
  dovrik_test_ok(strcmp(dovrik_diff_format_unified(&r, &a, &b, 3, nullptr, arena),
                        "@@ -1,3 +1,3 @@\n \n a\n-b\n+X\n") == 0,
                 "ignored changes in the context leave a valid header");

  dovrik_test_ok(strcmp(dovrik_diff_unified("a\r\nb\r\n", "a\r\nX\r\n", "old", "new", 3, arena),
                        "--- old\n+++ new\n@@ -1,2 +1,2 @@\n a\n-b\n+X\n") == 0,
                 "a preview leaves out line ends that are all alike");
  dovrik_test_ok(strstr(dovrik_diff_unified("a\r\nb\n", "a\nX\n", "old", "new", 3, arena),
                        "-a\r\n-b\n+a\n+X\n") &&
                     !*dovrik_diff_unified("a\r\nb\n", "a\r\nb\n", "old", "new", 3, arena),
                 "others are a difference, also beside one of words");
  dovrik_test_ok(
      strcmp(dovrik_diff_normal("a\nb\n", "a\nX\n", arena), "2c2\n< b\n---\n> X\n") == 0 &&
          !*dovrik_diff_normal("a\n", "a\n", arena),
      "a preview in the normal format");

  // Must be set before the files are compared, since the expected headers show the times as +0000.
  setenv("TZ", "UTC0", 1);
  const bool written = dovrik_test_write_file("one", "a\n") &&
                       dovrik_test_write_file("two", "b\n") &&
                       system("touch -d '2024-02-03 04:05:06Z' one two") == 0;
  // Equal files give NULL here, whereas equal texts give an empty string above.
  const char* files = dovrik_diff_files_unified("one", "two", 3, arena);
  dovrik_test_ok(
      written && files &&
          std::string_view(files).starts_with(
              "--- one\t2024-02-03 04:05:06 +0000\n+++ two\t2024-02-03 04:05:06 +0000\n") &&
          !dovrik_diff_files_unified("one", "one", 3, arena),
      "files are shown with their times");

  if (system("git --version >/dev/null 2>&1") != 0) {
    dovrik_test_skip("git applies every diff", "git is missing");
    return dovrik_test_done();
  }
  srand(7);
  int applied = 0, tried = 0;
  // Only pairs that differ are counted, as equal texts have no hunk to apply.
  while (tried < 60) {
    const std::string old_text = random_text(nullptr), new_text = random_text(&old_text);
    if (old_text == new_text) continue;
    tried++;
    applied += git_applies(old_text, new_text, arena);
  }
  dovrik_test_ok(applied == tried, "git applies every diff");
  return dovrik_test_done();
}

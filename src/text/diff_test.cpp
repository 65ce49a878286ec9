/*
 * Checks the line diff against tables of small texts and then against long texts, binary data and
 * real files. compare() splits both texts, runs the plain or the normalized diff and writes its
 * hunks as a string, so that a table row can state its result as text. The filter cases call the
 * diff themselves, because they need the result before and after filtering. All checks draw on one
 * arena, and each reports one numbered result to the test plan.
 */
#include "text/diff.h"

#include <sys/stat.h>

#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "selftest/tap.h"

namespace {

// Hunks as "old_start,old_count,new_start,new_count", "=" for equal texts.
std::string changes(const dovrik_diff_result_t& result) {
  if (result.no_change) return "=";
  std::string all;
  for (int32_t i = 0; i < result.hunk_count; i++) {
    const dovrik_diff_hunk_t& h = result.hunks[i];
    // Only the hunks after the first get a space in front, so two changes read "1,1,1,1 3,1,3,1"
    // without a blank at either end.
    all += (i ? " " : "") + std::to_string(h.old_start) + "," + std::to_string(h.old_count) + "," +
           std::to_string(h.new_start) + "," + std::to_string(h.new_count);
  }
  return all;
}

struct texts_t {
  dovrik_diff_lines_t old_lines, new_lines;
  texts_t(std::string_view old_text, std::string_view new_text, dovrik_arena_t* arena) {
    dovrik_diff_split_text(old_text.data(), old_text.size(), arena, &old_lines);
    dovrik_diff_split_text(new_text.data(), new_text.size(), arena, &new_lines);
  }
};

// Without `opts` the split lines are compared as they are. With `opts` each side is first
// normalized, and the lines then count as equal when their normalized forms are. "failed" can't be
// mistaken for a list of hunks, which begins with a digit.
std::string compare(std::string_view old_text, std::string_view new_text, dovrik_arena_t* arena,
                    const dovrik_diff_normalize_opts_t* opts = nullptr) {
  const texts_t t(old_text, new_text, arena);
  dovrik_diff_result_t result;
  if (!opts)
    return dovrik_diff_compute(&t.old_lines, &t.new_lines, arena, &result) == 0 ? changes(result)
                                                                                : "failed";
  dovrik_diff_norm_lines_t norm{};
  // The three options for blanks also forgive a missing line feed at the end: "a" equals "a\n"
  // under -b, but "a" and "A\n" still differ under -i.
  norm.ignore_missing_newline =
      opts->ignore_all_space || opts->ignore_space_change || opts->ignore_trailing_space;
  if (dovrik_diff_compute_normalized(&t.old_lines, arena, opts, &norm.old_texts, &norm.old_lens) ||
      dovrik_diff_compute_normalized(&t.new_lines, arena, opts, &norm.new_texts, &norm.new_lens) ||
      dovrik_diff_compute_cmp(&t.old_lines, &t.new_lines, arena, &result,
                              dovrik_diff_normalized_equal, &norm))
    return "failed";
  return changes(result);
}

// With a `step` that shares no factor with `count` each line comes exactly once, in shuffled
// order: 7 and 1000 give line0, line7, up to line994, then line1, as 143 * 7 % 1000 is 1. The
// product has to fit an int; 19999 * 7919 does.
std::string numbered_lines(int count, int step) {
  std::string text;
  for (int i = 0; i < count; i++) text += "line" + std::to_string(i * step % count) + "\n";
  return text;
}

// Only a "//" at the very start counts, so an indented comment is an ordinary line here.
int is_comment(const char* text, size_t len, void*, int) {
  return std::string_view(text, len).starts_with("//");
}

}  // namespace

int test_diff() {
  using namespace std::string_view_literals;
  // Starts count from 0, and a count of 0 marks a pure insertion or removal: "2,0,2,1" puts one
  // new line behind the first two old ones.
  static constexpr struct {
    std::string_view old_text, new_text;
    const char* hunks;
  } plain[] = {
      {"a\nb\n", "a\nb\n", "="},
      {"", "", "="},
      {"a\nb\n", "a\nb\nc\n", "2,0,2,1"},
      {"a\nb\nc\n", "a\nb\n", "2,1,2,0"},
      {"a\nb\nc\nd\ne\n", "a\nX\nc\nY\ne\n", "1,1,1,1 3,1,3,1"},
      {"a\nb\nb\nc\n", "a\nb\nc\n", "2,1,2,0"},
      {"a", "a\n", "0,1,0,1"},
      {"x\na", "a\nx\n", "0,0,0,1 1,1,2,0"},  // an "a" without newline is no "a\n"
      {"a\r\nb\n", "a\nb\n", "0,1,0,1"},
      {"a\0x\n"sv, "a\0y\n"sv, "0,1,0,1"},
  };
  using opts_t = dovrik_diff_normalize_opts_t;
  // Each row turns on a single option through a member pointer. The tab row of -E expects a stop
  // at column 8: after "a" the tab stands for seven spaces, so two spaces are not equal to it.
  static constexpr struct {
    const char* option;
    bool opts_t::*set;
    std::string_view old_text, new_text;
    bool equal;
  } normalized[] = {
      {"-i", &opts_t::ignore_case, "hello\n", "Hello\n", true},
      {"-i", &opts_t::ignore_case, "a", "A\n", false},
      {"-b", &opts_t::ignore_space_change, "a \tb  c\n", "a b c \n", true},
      {"-b", &opts_t::ignore_space_change, " a\n", "\t  a\n", true},
      {"-b", &opts_t::ignore_space_change, "a\n", "  a\n", false},
      {"-b", &opts_t::ignore_space_change, "a", "a\n", true},
      {"-w", &opts_t::ignore_all_space, "a b\n", " ab\n", true},
      {"-Z", &opts_t::ignore_trailing_space, "abc  \n", "abc\n", true},
      {"-E", &opts_t::ignore_tab_expansion, "a\tb\n", "a       b\n", true},
      {"-E", &opts_t::ignore_tab_expansion, "a\tb\n", "a  b\n", false},
      {"--strip-trailing-cr", &opts_t::strip_trailing_cr, "a\r\n", "a\n", true},
  };
  // A hunk goes only if every line in it may be ignored. "//x" with an empty line below it is one
  // hunk, so it stays when just comments are filtered and goes when both kinds are.
  static constexpr struct {
    std::string_view new_text;  // against "a\nb\n"
    bool blank, comments;
    int hunks;
  } filtered[] = {
      {"a\n\n \nb\n", true, false, 0},   {"a\n\nX\nb\n", true, false, 1},
      {"a\n//x\nb\n", false, true, 0},   {"a\n//x\n\nb\n", true, true, 0},
      {"a\n//x\n\nb\n", false, true, 1},
  };
  // The plan must name the exact number of checks: one for each table row and the six single ones
  // below. Whoever adds a check outside the tables has to raise the 6.
  dovrik_test_plan(
      static_cast<int>(std::size(plain) + std::size(normalized) + std::size(filtered) + 6));
  const dovrik_arena_scope_t arena;
  for (const auto& c : plain)
    dovrik_test_ok(compare(c.old_text, c.new_text, arena) == c.hunks, c.hunks);
  for (const auto& c : normalized) {
    opts_t opts{};
    opts.*c.set = true;
    dovrik_test_ok((compare(c.old_text, c.new_text, arena, &opts) == "=") == c.equal, c.option);
  }
  for (const auto& c : filtered) {
    const texts_t t("a\nb\n", c.new_text, arena);
    const dovrik_diff_filter_opts_t opts{c.blank, c.comments ? is_comment : nullptr, nullptr};
    dovrik_diff_result_t all, rest;
    dovrik_test_ok(dovrik_diff_compute(&t.old_lines, &t.new_lines, arena, &all) == 0 &&
                       dovrik_diff_filter(&all, arena, &opts, &rest) == 0 &&
                       rest.hunk_count == c.hunks,
                   "hunks of blank lines and comments are dropped");
  }

  dovrik_diff_lines_t lines;
  // "\r\n", a lone "\r" and "\n" each end a line, which makes a, b, c, an empty line and d. The
  // last has no line end.
  dovrik_test_ok(dovrik_diff_split_lines("a\r\nb\rc\n\nd", arena, &lines) == 0 &&
                     lines.count == 5 && lines.len[1] == 1 && lines.len[3] == 0 &&
                     !lines.last_line_has_newline,
                 "previews know every line end");

  // Both ways of matching lines, and texts that are too different for the shortest list.
  const std::string text = numbered_lines(20000, 1);
  std::string changed = text;
  // The line feed in the search string keeps "line500" from matching the start of "line5000".
  // Lines are numbered from 0, so the number in the line is also the start of its hunk.
  for (const char* line : {"line500\n", "line10000\n"})
    changed.replace(changed.find(line), 4, "LINE");
  dovrik_test_ok(compare(text, changed, arena) == "500,1,500,1 10000,1,10000,1",
                 "few changes in a long text");
  // The added block repeats names that also occur in the first 20000 lines, yet it must be
  // reported as one removal at the end.
  const std::string block = changed + numbered_lines(1000, 7);
  dovrik_test_ok(compare(block, changed, arena) == "20000,1000,20000,0", "a long block removed");
  // The arena is measured around this one call, as earlier cases have already used it. The hunks
  // are not compared, since a shuffled text need not give the shortest list; 8 << 20 allows 8 MiB.
  const size_t before = dovrik_arena_used(arena);
  dovrik_test_ok(compare(text, numbered_lines(20000, 7919), arena) != "failed" &&
                     dovrik_arena_used(arena) - before < 8 << 20,
                 "a shuffled text takes little memory");

  // The first text has its NUL as byte 8192, the last one looked at. One more letter moves it to
  // byte 8193, where it no longer counts.
  const std::string binary(8191, 'a');
  dovrik_test_ok(dovrik_diff_is_binary((binary + '\0').c_str(), 8192) &&
                     !dovrik_diff_is_binary((binary + "a" + '\0').c_str(), 8193),
                 "a NUL among the first 8192 bytes makes a file binary");

  size_t len = 0;
  struct stat st;
  // Files under /proc report a size of 0, so a reader that relied on that size would return
  // nothing here. strlen() equal to `len` also shows that a NUL follows the content.
  const char* status = dovrik_diff_read_file("/proc/self/status", arena, &len);
  FILE* file = fopen("empty", "we");
  // An empty file gives a pointer and a length of 0, whereas a directory and a missing file give
  // null. The order matters, because "empty" must be written and closed before it is read.
  dovrik_test_ok(file && fclose(file) == 0 && status && len > 100 && strlen(status) == len &&
                     stat("empty", &st) == 0 && dovrik_diff_read_file("empty", arena, &len) &&
                     len == 0 && !dovrik_diff_read_file(".", arena, &len) &&
                     !dovrik_diff_read_file("missing", arena, &len),
                 "regular files are read whole, those of the kernel too");
  return dovrik_test_done();
}

// needs: diffutils patch
#include "text/patch.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <random>
#include <string>

#include "base/arena.h"
#include "platform/fileio.h"
#include "selftest/tap.h"

namespace {

// The text is set before the read, so a file that cannot be read gives "(none)". test_files()
// takes that as the sign that the file is gone.
std::string content(const char* path) {
  std::string text = "(none)";
  dovrik_fileio_read_text(path, 1 << 20, &text);
  return text;
}

// The patched text, behind the code unless that is 0.
std::string patched(std::string_view patch, const std::string& text, int fuzz = 0,
                    bool reverse = false) {
  const dovrik_arena_scope_t arena;
  dovrik_patch_set_t set;
  int rc = dovrik_patch_parse(patch, DOVRIK_PATCH_AUTO, arena, &set);
  // A failed parse gives the bare code, as in "-1023", while a failure to apply has a colon behind
  // it, so each expected result also says which step refuses.
  if (rc != 0) return std::to_string(rc);
  if (set.count != 1) return std::to_string(set.count) + " sections";
  if (reverse) dovrik_patch_reverse_file(set.files);
  char* out;
  size_t len;
  rc = dovrik_patch_apply(text.data(), text.size(), set.files, fuzz, 0, 0, nullptr, arena, &out,
                          &len, nullptr);
  // The copy has to be made while the arena still holds out. Code and text can come together:
  // "1:a\nY\n" is one hunk that failed and one that was applied.
  return (rc ? std::to_string(rc) + ":" : "") + (out ? std::string(out, len) : "");
}

#define HEAD "--- a/f\n+++ b/f\n"
#define STARS "*** a/f\n--- b/f\n***************\n"

constexpr struct {
  const char *what, *patch, *text, *result;
  // Last, so that most rows can leave it out. In the row "fuzz", 1 lets the outer context line "z"
  // go, and "b" is then found. Even INT32_MAX must not excuse a removed line that differs.
  int fuzz = 0;
} cases[] = {
    {"counts end a hunk", HEAD "@@ -1,2 +1 @@\n a\n--- comment\n-- \n2.39\n", "a\n-- comment\n",
     "a\n"},
    {"a short hunk", HEAD "@@ -1,3 +1,3 @@\n a\n-b\n+X\n", "a\nb\nc\n", "-1023"},
    {"a long hunk", HEAD "@@ -1 +1 @@\n-a\n+X\n+Y\n", "a\n", "-1023"},
    {"and one with context between", HEAD "@@ -1 +1 @@\n-a\n+X\n b\n-c\n", "a\nb\nc\n", "-1023"},
    {"a huge count", HEAD "@@ -1,2147483648 +1 @@\n a\n", "a\n", "-1023"},
    {"a hunk cut off from its header", HEAD "@@ -1 +1 @@\n-a\n+X\n+Y\n@@ -2 +3 @@\n-b\n+Z\n",
     "a\nb\n", "-1023"},
    {"a hunk without numbers", HEAD "@@ -1 +1 @@\n-a\n+X\n@@\n-b\n+Y\n", "a\nb\n", "-1023"},
    {"two formats", HEAD "@@ -1 +1 @@\n-a\n+X\n" STARS "*** 1 ****\n- X\n--- 0 ----\n", "a\n",
     "-1023"},
    {"and the other way round", STARS "*** 1 ****\n- X\n--- 0 ----\n" HEAD "@@ -1 +1 @@\n-a\n+X\n",
     "X\na\n", "-1023"},
    {"commit text", "1. Mend\n*** note\n3a\n12a34\n--- notes\n---\n" HEAD "@@ -1 +1 @@\n-a\n+X\n",
     "a\n", "X\n"},
    {"an empty context line", STARS "*** 1,3 ****\n  a\n\n! b\n--- 1,3 ----\n  a\n\n! X\n",
     "a\n\nb\n", "a\n\nX\n"},
    {"a short context hunk", STARS "*** 1,2 ****\n  a\n! b\n--- 1,2 ----\n  a\n", "a\nb\n",
     "-1023"},
    {"a short normal hunk", "1,2c1\n< a\n---\n> X\n", "a\nb\n", "-1023"},
    {"a lone ed command", "2d\n", "a\nb\nc", "a\nc"},
    {"ed commands in their order", "1d\n1c\n" HEAD ".\n9d\n", "a\nb\nc\n", "1:" HEAD "c\n"},
    {"the offset is carried", HEAD "@@ -1 +1 @@\n-a\n+X\n@@ -3 +3 @@\n-b\n+Y\n", "0\n0\na\nb\nb\n",
     "0\n0\nX\nb\nY\n"},
    {"only one of two fits", HEAD "@@ -1 +1 @@\n-z\n+X\n@@ -2 +2 @@\n-b\n+Y\n", "a\nb\n",
     "1:a\nY\n"},
    {"no fuzz", HEAD "@@ -1,3 +1,3 @@\n z\n-b\n+X\n c\n", "a\nb\nc\n", "-1020:a\nb\nc\n"},
    {"fuzz", HEAD "@@ -1,3 +1,3 @@\n z\n-b\n+X\n c\n", "a\nb\nc\n", "a\nX\nc\n", 1},
    {"fuzz ends with the context", HEAD "@@ -1,3 +1,3 @@\n a\n-z\n+X\n c\n", "a\nb\nc\n",
     "-1020:a\nb\nc\n", INT32_MAX},
    {"less context behind is the end", HEAD "@@ -1,4 +1,3 @@\n a\n b\n c\n-z\n",
     "a\nb\nc\nz\nd\na\nb\nc\nz\n", "a\nb\nc\nz\nd\na\nb\nc\n"},
    {"unless the fuzz makes up for it", HEAD "@@ -1,2 +1,1 @@\n c\n-z\n", "c\nz\nd\n", "c\nd\n", 1},
    {"a rename", "diff --git a/f b/g\nsimilarity index 100%\nrename from f\nrename to g\n", "",
     "-1024:"},
    {"a link", "diff --git a/f b/f\nindex 1..2 120000\n" HEAD "@@ -1 +1 @@\n-a\n+X\n", "a\n",
     "-1024:"},
    {"a binary file", "diff --git a/f b/f\nindex 1..2 100644\nGIT binary patch\nliteral 0\n", "",
     "-1024:"},
};

bool reads_headers() {
  const dovrik_arena_scope_t arena;
  dovrik_patch_set_t set;
  // The old time of the second section, 19:00 at five hours behind UTC, is exactly the epoch and
  // marks an absent file. The third has the epoch on both sides, but its hunk has a line on each,
  // so the file is neither new nor deleted. The last name holds a space and has to be split
  // without quotes.
  dovrik_patch_parse(
      "diff --git \"a/\\303\\244\\t\" \"b/\\303\\244\\t\"\nnew file mode 100755\nindex 0..1\n"
      "--- a/n\t1969-12-31 19:00:00.000000000 -0500\n+++ b/n\t2020-01-01 00:00:00 +0000\n"
      "@@ -0,0 +1 @@\n+a\n"
      "--- a/o\t1970-01-01 00:00:00 +0000\n+++ b/o\t1970-01-01 00:00:00 +0000\n"
      "@@ -1 +1 @@\n-a\n+b\n"
      "diff --git a/x y b/x y\ndeleted file mode 100644\n",
      DOVRIK_PATCH_AUTO, arena, &set);
  const dovrik_patch_file_t* f = set.files;
  return set.count == 4 && f[0].new_name == std::string("b/ä\t") && f[0].is_new_file &&
         f[0].sets_mode && f[1].is_new_file && !f[1].is_deleted_file && !f[2].is_new_file &&
         !f[2].is_deleted_file && f[3].old_name == std::string("a/x y") && f[3].is_deleted_file;
}

void test_rejects_and_conflicts() {
  const dovrik_arena_scope_t arena;
  const std::string patch =
      "--- \"a/f \"\n+++ b/f\n"
      "@@ -1 +0,0 @@\n-x\n@@ -3 +2 @@\n-y\n+Y\n\\ No newline at end of file\n";
  dovrik_patch_set_t set;
  dovrik_patch_parse(patch, DOVRIK_PATCH_AUTO, arena, &set);
  char* out;
  size_t len;
  dovrik_diff_result_t rejects;
  int32_t conflicts;
  dovrik_patch_apply("a\nb\nc\n", 6, set.files, 2, 0, 0, nullptr, arena, &out, &len, &rejects);
  dovrik_test_ok(dovrik_patch_format_rejects(set.files, &rejects, arena) == patch,
                 "rejects read as they stood in the patch");
  const int rc = dovrik_patch_apply("x\nb\nc\n", 6, set.files, 2, 0, 1, "f", arena, &out, &len,
                                    nullptr, &conflicts);
  dovrik_test_ok(
      rc == 0 && conflicts == 1 && out == std::string("b\n<<<<<<< f\nc\n=======\nY\n>>>>>>> b/f\n"),
      "conflicts are written and counted");
  dovrik_patch_parse(HEAD "@@ -1 +1,2 @@\n a\n+b\n", DOVRIK_PATCH_AUTO, arena, &set);
  // Uses the set parsed just above, which adds "b" behind "a". A text that ends too early or goes
  // on with another line must not pass.
  const auto looks_applied = [&](std::string_view text) {
    dovrik_diff_lines_t lines;
    dovrik_diff_split_text(text.data(), text.size(), arena, &lines);
    return dovrik_patch_looks_applied(lines, set.files, 2, 0);
  };
  dovrik_test_ok(looks_applied("a\nb\n") && !looks_applied("a\n") && !looks_applied("a\nc\n"),
                 "an applied patch is recognised");
}

// All steps work on the one file "f", and each starts from what the step before has left, so they
// cannot be reordered.
void test_files() {
  const dovrik_arena_scope_t arena;
  auto apply = [&](const char* patch) {
    char* message;
    const int rc = dovrik_patch_apply_file("f", patch, 1, arena, &message);
    return std::to_string(rc) + " " + message + " " + content("f");
  };
  const char* create = "--- /dev/null\n+++ b/f\n@@ -0,0 +1,2 @@\n+a\n+b\n";
  dovrik_test_ok(apply(create) == "0 patched f a\nb\n", "a new file");
  dovrik_test_ok(apply(create) == "-17 cannot write f: File exists a\nb\n", "but not twice");
  dovrik_test_ok(
      apply(HEAD "@@ -1 +1 @@\n-a\n+X\n@@ -2 +2 @@\n-z\n+Y\n") == "-1020 patch failed for f a\nb\n",
      "half a patch is not written");
  // A mode that a newly created file would hardly get by itself, so a rewrite that loses the old
  // mode shows.
  chmod("f", 0750);
  struct stat status;
  dovrik_test_ok(apply(HEAD "@@ -1 +0,0 @@\n-a\n") == "0 patched f b\n" &&
                     stat("f", &status) == 0 && (status.st_mode & 0777) == 0750,
                 "the mode stays");
  dovrik_test_ok(apply("--- a/f \n+++ /dev/null \n@@ -1 +0,0 @@\n-b\n") == "0 removed f (none)",
                 "a deletion");
}

constexpr std::string_view formats[] = {"-u", "-U0", "-c", "-C0", "-C1", "--normal", "-e"};

// What GNU diff writes, in every format, leads from one random text to the other and back.
void test_with_diff() {
  const char* what = "patches of GNU diff";
  if (access("/usr/bin/diff", X_OK) != 0) return dovrik_test_skip(what, "no diff");
  // The fixed seed, used with plain remainders, gives the same texts in every run, so a failure
  // can be repeated.
  std::mt19937 random(7);
  auto text = [&](bool whole_lines) {
    // Words that look like syntax once they stand in a patch: a removed "-- x" reads "--- x", an
    // added "++ y" reads "+++ y", and "." ends the input of an ed command.
    static constexpr const char* words[] = {"a", "b", "c", "", ".", "-- x", "++ y", "d\r", "1d"};
    std::string out;
    for (size_t n = random() % 12; n > 0; n--)
      out += words[random() % std::size(words)], out += '\n';
    return whole_lines || random() % 3 ? out : out + "end";
  };
  bool all = true;
  for (size_t i = 0; i < 140; i++) {
    const std::string format(formats[i % std::size(formats)]);
    const bool ed = format == "-e";
    const std::string before = text(ed), after = text(ed);
    dovrik_test_write_file("old", before);
    dovrik_test_write_file("new", after);
    if (system(("/usr/bin/diff " + format + " old new >patch").c_str()) == 0) continue;
    const std::string patch = content("patch");
    // An ed script does not hold the lines it removes, so it cannot be reversed and has to be
    // refused. The other formats must lead back to the old text.
    if (patched(patch, before) == after &&
        patched(patch, after, 0, true) == (ed ? "-1024:" : before))
      continue;
    fprintf(stderr, "%s", patch.c_str());
    all = false;
  }
  dovrik_test_ok(all, what);
}

// On texts that have changed since, hunks go where GNU patch puts them, or nowhere.
void test_with_patch() {
  const char* what = "places of GNU patch";
  if (system("(diff --version && patch --version) >/dev/null 2>&1") != 0)
    return dovrik_test_skip(what, "no patch");
  std::mt19937 random(3);
  const auto line = [&] { return std::string(1, "abcdef"[random() % 6]) + "\n"; };
  const auto edited = [&](std::string text, size_t changes) {
    for (; changes > 0; changes--) {
      // A line is two bytes, so an even offset is the start of a line or the end of the text: four
      // bytes give 0, 2 or 4. replace() cuts short a count that reaches past the end.
      const size_t at = random() % (text.size() / 2 + 1) * 2;
      text.replace(at, random() % 3 * 2, random() % 2 ? line() : "");
    }
    return text;
  };
  bool all = true;
  for (size_t i = 0; i < 150; i++) {
    std::string before;
    for (size_t n = random() % 30 + 1; n > 0; n--) before += line();
    const std::string drifted = edited(before, 3);
    dovrik_test_write_file("old", before);
    dovrik_test_write_file("new", edited(before, 3));
    dovrik_test_write_file("f", drifted);
    const int fuzz = int(i % 4);
    const std::string format = "-U" + std::to_string(random() % 4);
    if (system(("diff " + format + " old new >patch").c_str()) == 0) continue;
    const int status =
        system(("patch -fs -r- -F" + std::to_string(fuzz) + " f patch >/dev/null 2>&1").c_str());
    const std::string ours = patched(content("patch"), drifted, fuzz);
    // If patch has removed the file, that counts as an empty text, not as the "(none)" of
    // content().
    const std::string theirs = access("f", F_OK) == 0 ? content("f") : "";
    // The texts hold no colon, so one can only come from a code. Without it find() gives npos, and
    // npos + 1 is 0, which keeps the whole string. Both sides must also agree on whether a hunk
    // failed.
    if (ours.substr(ours.find(':') + 1) == theirs && (ours.find(':') == ours.npos) == !status)
      continue;
    fprintf(stderr, "fuzz %d on %s\n%s", fuzz, drifted.c_str(), content("patch").c_str());
    all = false;
  }
  dovrik_test_ok(all, what);
}

}  // namespace

int test_patch() {
  // The 12 are the checks outside the table: two here, three on rejects and conflicts, five on
  // files and one for each tool. A new check has to be added to the number.
  dovrik_test_plan(std::size(cases) + 12);
  for (const auto& c : cases) dovrik_test_ok(patched(c.patch, c.text, c.fuzz) == c.result, c.what);
  dovrik_test_ok(reads_headers(), "names, absent files and modes");
  auto strip = [](const char* path, int n) {
    return std::string(dovrik_patch_strip_path(path, n));
  };
  // A run of slashes counts as one, and a leading slash ends a part of its own. -1 leaves the last
  // part, and so does a number larger than the path has parts.
  dovrik_test_ok(strip("a//b/c", 1) == "b/c" && strip("/a/b", 1) == "a/b" &&
                     strip("a/b/c", -1) == "c" && strip("a/b", 5) == "b" &&
                     strip("a/b", 0) == "a/b",
                 "stripping");
  test_rejects_and_conflicts();
  test_files();
  test_with_diff();
  test_with_patch();
  return dovrik_test_done();
}

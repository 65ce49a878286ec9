// needs: patch
#include "selftest/command_cases.h"

namespace {

// `change OLD NEW` prints a patch that puts X behind the 2 of a file like f.
constexpr char fixture[] = R"(printf '1\n2\n3\n' > f
change() { printf -- '--- %s\n+++ %s\n@@ -1,3 +1,4 @@\n 1\n 2\n+X\n 3\n' "$1" "$2"; }
change a/f b/f > p)";
// What f holds once p is applied: 1, 2 and 3 stay as context and X comes behind the 2, hence 3 old
// and 4 new lines in the hunk header.
constexpr char changed[] = "1\n2\nX\n3\n";
// An old side of /dev/null and the range 0,0 make this a section for a new file. The fixture has
// already put text in f, so the case that uses this expects a refusal and an untouched f, even
// under -f.
constexpr char creation[] = "--- /dev/null\n+++ b/f\n@@ -0,0 +1 @@\n+new\n";
constexpr char misfit[] = "--- a/f\n+++ b/f\n@@ -2 +2 @@\n-no\n+yes\n";

// A row gives the arguments, standard input, the expected output and status, a part of the
// expected error text, and shell lines to run first. The arguments can go on with more shell, and
// then the status is that of the last command: with `> log; echo $?; cat f` the row expects 0, and
// the 1 from patch shows up in the output.
constexpr command_case_t cases[] = {
    // Which file
    {.arguments = "p; cat f", .output = "patching file b/f\n1\n2\nX\n3\n", .peer = false},
    {"-s g p; cat g; wc -l < f", "", "1\n2\nX\n3\n3\n", 0, nullptr, "cp f g"},
    {"-s g < p; cat g; stat -c %a g", "", "1\n2\nX\n3\n750\n", 0, nullptr, "cp f g; chmod 750 g"},
    {"-s -p0 < q; cat f", "", changed, 0, nullptr, "cp f f.orig; change f.orig f > q"},
    {"-s -p0 < q; patch -s -R -p0 < q; wc -l old new | xargs", "", "3 old 4 new 7 total\n", 0,
     nullptr, "cp f old; patch -s f p; cp f new; change old new > q"},
    {"-s -p1 -d d < p; cat d/f", "", changed, 0, nullptr, "mkdir d; mv f d"},
    {"-s f; cat f", "2a3\n> X\n", changed},
    {"-s -p1 < q; diff -r old new", "", "", 0, nullptr,
     "mkdir -p old/gone new/made; cp f old/gone; cp f new/made; diff -rcN old new > q; "
     "patch() { command patch -d old \"$@\"; }"},
    {"-s -p0 < q; ls old; patch -s -R -p0 < q; ls old", "", "f\nmade\nf\ngone\n", 0, nullptr,
     "mkdir old new; cp f old/gone; cp f new/made; cp f old; cp f new; diff -ruN old new > q; "
     "rm -r new"},
    {"-s < p", "", "", 2, "can't find file to patch: f", "rm f", false},
    // Names that a patch may not use
    {"-s -p0 < q", "", "", 2, "is absolute", "change $PWD/f $PWD/f > q", false},
    {"-s -p0 -d d < q", "", "", 2, "holds \"..\"", "mkdir d; change ../f ../f > q", false},
    {"-s -p0 < q", "", "", 2, "symbolic link", "ln -s . l; change l/f l/f > q", false},
    {"-s -f; cat f", creation, "1\n2\n3\n", 0, "refusing to create f", nullptr, false},
    {"-s", "diff --git a/f b/g\nrename from f\nrename to g\n", "", 2, "rename is not supported",
     nullptr, false},
    {"< q", "", "patching file \"b/\\033c\"\n", 2, "patch: \"\\033c\": No such",
     R"(change '"a/\033c"' '"b/\033c"' > q)", false},
    // What doesn't fit
    {"-s -p1", "--- a/f\n+++ b/f\n-1\n+one\n", "", 2, "b/f: the patch has no hunks"},
    {"-s -p1 > log; echo $?; cat f", "--- a/f\n+++ /dev/null\n@@ -1,2 +0,0 @@\n-1\n-2\n", "1\n3\n",
     0, "not removing f"},
    {"-sN -p1 < p > log; echo $?; cat f", "", "1\n1\n2\nX\n3\n", 0, nullptr, "patch -s f p"},
    {"-sNf f p; echo $?; cat f", "",
     "dovrik patch: reversed or already applied, skipping f\n1\n1\n2\nX\n3\n", 0, nullptr,
     "patch -s f p", false},
    {"-sR f p; cat f", "", "1\n2\n3\n", 0, nullptr, "patch -s f p"},
    {"-s -p1 > log; echo $?; tail -2 f.rej", misfit, "1\n-no\n+yes\n", 0, "all hunks failed for f"},
    {"-s -p1 --merge > log; echo $?; grep -c '^<<<<<<<' f", misfit, "1\n1\n"},
    {"-s", "--- a/f\n+++ b/f\n@@ -1,3 +1,3 @@\n 1\n", "", 2, "malformed patch", nullptr, false},
    // What is written
    {"-s --dry-run -b f p; ls; wc -l < f", "", "f\np\n3\n"},
    {"-sb -V existing f p; cat f.~2~", "", "1\n2\n3\n", 0, nullptr, ": > f.~1~"},
    {"-sb -B old/ -p1 < p; cat old/f", "", "1\n2\n3\n"},
    {"-sb -B old/ -z .1 f p; cat old/f.1", "", "1\n2\n3\n"},
    {"-sb -z '' f p", "", "", 2, "not empty"},
    {"-s -o - f p; wc -l < f", "", "1\n2\nX\n3\n3\n"},
    {"-s -DM f p; grep -c '^#' f", "", "2\n"},
    {"-s -DM f > log; grep -c '^#' f", "1a2\n> X\n3d3\n< no\n", "2\n", 0, "", nullptr, false},
};

}  // namespace

// The rows lean on the fixture: `cp f g` needs f, and `change f.orig f > q` needs the shell
// function, so a change to either reaches across the table.
int test_patch_cmd() {
  return dovrik_test_command("patch", cases, fixture);
}

// needs: patch
#include "selftest/command_cases.h"

namespace {

using namespace std::literals;

constexpr char fixture[] = R"(printf '1\n2\n3\n' > a; printf '1\nX\n3\n' > b)";
// One name of each kind: f is in both trees with different text, sub is just in d, and new is just
// in e. It copies a and b, so the fixture has to run first.
constexpr char trees[] =
    "mkdir -p d/sub e; cp a d/f; cp b e/f; echo old > d/sub/gone; echo new > e/new";

// A row with arguments alone expects silence and exit 0. In a pipeline the status is that of the
// last command, so "-N missing a | head -1" expects 0 although the files differ. The error field
// holds a piece of the message, as with -y. In the "-iwB" row each letter has a job: -i matches x
// with X, -w drops the space after 1 and excuses the missing last newline, and -B forgives the
// empty line.
constexpr command_case_t cases[] = {
    {"a a"},
    {"a b", "", "2c2\n< 2\n---\n> X\n", 1},
    {"- -", "x\n"},
    {"-q /dev/stdin a", "1\n2\n3\n"},
    {"a b -u --label L --label=R", "", "--- L\n+++ R\n@@ -1,3 +1,3 @@\n 1\n-2\n+X\n 3\n", 1},
    {"-n a -", "1\n2\n3\nend", "a3 1\nend", 1},
    {"-a - /dev/null", "x\0y\n"sv, "1d0\n< x\0y\n"sv, 1},
    {"--label in - a", "x\0y\n"sv, "Binary files in and a differ\n", 1},
    {"-I 2 -I X a b"},
    {"-iwB - b", "1 \n\nx\n3"},
    {"-U2 -B a - | tail -n +3", "1\n\n2\n3\n4\n", "@@ -1,3 +1,5 @@\n 1\n+\n 2\n 3\n+4\n"},
    {"-e a -", "1\n2\n3\nend", "3a\nend\n.\n", 2, "No newline at end of file"},
    {"-u -F '^[12]' a f | tail -n +3 | head -1", "", "@@ -4,6 +4,5 @@ 2\n", 0, nullptr,
     "seq 9 > a; seq 8 | sed s/7/X/ > f; sed -i 's/^[3-9]/ &/' a f"},
    {"-p a b | sed -n 3p", "", "***************\n"},
    {"-t - b", "1\n\t2\n3\n", "2c2\n<         2\n---\n> X\n", 1},
    {.arguments = "--color=always a b | head -1 | od -An -c | tr -d ' \n'",
     .output = "033[2m2c2\\n",
     .peer = false},
    {"--changed-group-format='%<' --unchanged-group-format= a -", "1\nX\n3\n4\n", "2\n", 1},
    {"-DM a a", "", "1\n2\n3\n"},
    {"--old-line-format=-%L --new-line-format= --unchanged-line-format= a b", "", "-2\n", 1},
    {"-N missing a | head -1", "", "0a1,3\n"},
    {"missing a", "", "", 2, "missing: No such file"},
    {"a b > /dev/full", "", "", 2, "write error: No space"},
    {"a b a", "", "", 2, "extra operand 'a'"},
    {"-U x a b", "", "", 2, "invalid -U value 'x'"},
    {.arguments = "-y a b", .exit = 2, .error = "'-y' not supported yet", .peer = false},
    {"-r --exclude='n*' d e", "",
     "diff -r '--exclude=n*' d/f e/f\n2c2\n< 2\n---\n> X\nOnly in d: sub\n", 1, nullptr, trees},
    {"-rq --label D --label E d e", "", "Files D and E differ\nOnly in e: new\nOnly in d: sub\n", 1,
     nullptr, trees},
    {"-rq --unidirectional-new-file d e/", "",
     "Files d/f and e/f differ\nFiles d/new and e/new differ\nOnly in d: sub\n", 1, nullptr, trees},
    {"-ruN d e > p; patch -s -p1 -d d < p; diff -r d e", "", "", 0, nullptr, trees},
    {"-ru d e > p; dovrik patch -s -p1 -d d < p; cat d/*", "", "1\nX\n3\n", 0, nullptr,
     "mkdir d e; cp a 'd/\t\n '; cp b 'e/\t\n '", false},
    {"-r d e", "", "", 2, "d/p: Not a regular file", "mkdir d e; mkfifo d/p e/p", false},
};

}  // namespace

int test_diff_cmd() {
  // The fixture supplies a and b to the rows; rows that walk directories add their trees through
  // their own setup field.
  return dovrik_test_command("diff", cases, fixture);
}

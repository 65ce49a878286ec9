// needs: bzip2
#include "selftest/command_cases.h"

namespace {

// The first string of a row is a shell line put after the word bzip2; its input and the expected
// output follow. A bare -c f gives BZh9, so the default level is 9, and -1 gives BZh1.
constexpr command_case_t cases[] = {
    {"f; ls; bunzip2 -t f.bz2 && bunzip2 f.bz2; ls; cat f", "", "f.bz2\nf\nhi\n"},
    {"-c f | head -c 4; bzip2 -1c f | head -c 4", "", "BZh9BZh1"},
    {"-c f f | bzcat", "", "hi\nhi\n"},
    {"f; cp f.bz2 a.tbz2; cp f.bz2 b.tbz; mv f.bz2 c.bz; bunzip2 *; ls", "", "a.tar\nb.tar\nc\n"},
    {"-dz f; ls", "", "f.bz2\n"},
    {"-k f; bzip2 f", "", "", 1, "dovrik bzip2: f.bz2 already exists; not compressed (use -f)"},
    {"-df f; cat f", "", "hi\n", 0, "f: truncated or malformed stream", nullptr, false},
    {"-d f", "", "", 1, "dovrik bunzip2: f: doesn't have a .bz2 suffix (use -f)", nullptr, false},
    {"-v e", "", "", 0, "e: 0.0%", ": > e", false},
    {"-0 f", "", "", 1, "dovrik bzip2: invalid option -- -0"},
};

}  // namespace

int test_subcmd_bzip2() {
  return dovrik_test_command("bzip2 bunzip2 bzcat", cases, "echo hi > f");
}

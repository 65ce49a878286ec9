// needs: gzip
#include "selftest/command_cases.h"

namespace {

// Runs zdiff on small gzip files and checks output, exit code and error text. The fixture gives a
// and b the same line and c another, and -k keeps the plain files beside the compressed ones.
// Cases with a lone operand depend on that, and their setup commands then change or remove the
// plain file.
constexpr char fixture[] =
    "echo one > a; echo one > b; echo two > c; dovrik gzip --synchronous -k a b c";

constexpr command_case_t cases[] = {
    {"a.gz b.gz"},
    {"a.gz c.gz", "", "1c1\n< one\n---\n> two\n", 1},
    {"a.gz b"},
    {"a.gz -", "one\n", "", 0, nullptr, nullptr, false},
    {"a.gz"},
    {"a.gz", "", "1c1\n< new\n---\n> one\n", 1, nullptr, "echo new > a", false},
    {"a.gz", "", "", 2, "need two file operands (got 1)", "rm a"},
    {"m.gz m", "", "", 0, nullptr, "cat a.gz c.gz > m.gz; cat a c > m"},
    {"-I x.gz a.gz b.gz", "", "", 0, nullptr, nullptr, false},
    {".gz a", "", "", 0, nullptr, "cp a .gz", false},
    {"a.gz t.gz", "", "", 2, "t.gz: decompression failed (error -1070): not in gzip format",
     "cp a t.gz", false},
    {"--help > /dev/null; TMPDIR=$PWD/t zdiff a.gz c.gz > /dev/null; find t -mindepth 2", "", "", 0,
     nullptr, "mkdir t", false},
    {"--help | grep -c 'Usage: .* zdiff '", "", "1\n", 0, nullptr, nullptr, false},
};

}  // namespace

int test_zdiff_cmd() {
  return dovrik_test_command("zdiff", cases, fixture);
}

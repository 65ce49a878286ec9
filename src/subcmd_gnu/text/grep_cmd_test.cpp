/*
 * Checks grep from the outside: a row of the table gives arguments, input and expected output and,
 * where they matter, the exit status, a piece of the error message and shell commands that prepare
 * files. The rows go to dovrik_test_command() together with a common fixture, and its result is
 * returned unchanged. Many rows lean on the exact contents of the fixture files, so a change there
 * shifts expected line numbers, counts and group separators.
 */
#include "selftest/command_cases.h"

namespace {

using namespace std::literals;

constexpr char fixture[] = R"(printf '1\n2\nM\n4\n5\n6\nM\n8\n' > m; printf 'a\nb' > ab)";
// The link loop leads back to its own folder, and opening the pipe could block: a walk has to get
// past both.
constexpr char tree[] =
    "mkdir -p d/.git; echo x > d/a.c; echo x > d/.git/b.c; echo x > d/c.h; "
    "ln -s a.c d/link; ln -s . d/loop; mkfifo d/pipe";
constexpr char utf8[] = "export LC_ALL=C.UTF-8";

// Texts with a NUL byte carry the sv suffix, which keeps their full length.
constexpr command_case_t cases[] = {
    // Patterns
    {"-e --help", "--help\nx\n", "--help\n"},
    {"'\\(a\\)\\1\n\\(b\\)\\1'", "aa\nab\nbb\n", "aa\nbb\n"},
    {"ab -e b", "", "b\n"},
    {"-f /dev/null ab", "", "", 1},
    {"-cFxf - m", "0\n1\n2\n3\n4\n5\n7\n9\n10\nM4\n", "4\n"},
    {"-E 'f {|^{|^\\d$' -i", "f {\n1\n{\nd\nd\r\n", "f {\n{\nd\n"},
    {"'[:alpha:]' ab", "", "", 2, "[[:space:]]"},
    {"-nw -e foo -e 'a-*'", "foobar foo\na-b\nab\n", "1:foobar foo\n2:a-b\n"},
    {"-ob 'a*'", "xaa a\n", "1:aa\n4:a\n"},
    {"-o -e 'a.' -e 'b.*c' -e 'z[0-9]'", "a1 ab b c a2\nz1a3\n", "a1\nab\nb c\na2\nz1\na3\n"},
    {"-ix '.É'", "éé\né\n", "éé\n", 0, nullptr, utf8},
    {"-c '^.$'", "é\n", "0\n", 1},
    {"'a\\{1' ab", "", "", 2, "invalid pattern 'a\\{1': Unmatched"},
    // Output
    {"-n -1 M m", "", "2-2\n3:M\n4-4\n--\n6-6\n7:M\n8-8\n"},
    {"--group-separator=@ -C2 -A0 -B0 -h -e 8 -e a m ab", "", "8\n@\na\n"},
    {"--no-group-separator -v -A1 '[1245M]' m", "", "6\nM\n8\n"},
    {"-m1 -A2 M m", "", "M\n4\n5\n"},
    {"-n -B30000 '^60000$' big | sed -n '1p;$p'", "", "30000-30000\n60000:60000\n", 0, nullptr,
     "seq 70000 > big"},
    {"-co a", "aa\n", "1\n"},
    {"-z a.b", "a\nb\0c\0"sv, "a\nb\0"sv},
    {"-m0 M m", "", "", 1},
    {"-m x M m", "", "", 2, "invalid count 'x' for -m"},
    {"-m1 M; cat", "1\nM\n3\n", "M\n3\n"},
    {"-m1 x < pipe", "", "x\n", 0, nullptr, "mkfifo pipe; exec 3<>pipe; echo x >&3"},
    {"-q M missing m", "", "", 0, "missing: No such file"},
    {"-s a missing ab", "", "ab:a\n", 2},
    {"a ab >> ab", "", "", 2, "input file is also the output"},
    {"a ab > /dev/full", "", "", 2, "write error"},
    {.arguments = "--color=always --i B",
     .input = "abc\n",
     .output = "a\033[91mb\033[0mc\n",
     .peer = false},
    // Binary files
    {"-c a - ab; grep -LZ M ab m; grep -I a bin", "a\0\n"sv, "(standard input):1\nab:1\nab\0"sv, 1,
     nullptr, "printf 'a\\0' > bin"},
    {"a bin", "", "Binary file bin matches\n", 0, nullptr, "printf 'a\\0' > bin", false},
    // Trees
    {"-r x | sort", "", "d/.git/b.c:x\nd/a.c:x\nd/c.h:x\n", 0, nullptr, tree},
    {"-rl --include='*.c' --exclude-dir=.git x d/ d/c.h", "", "d/a.c\n", 0, nullptr, tree},
    {"-Rl --exclude='*.?' x d", "", "d/link\n", 0, nullptr, tree, false},
    {"-D skip x d/link d/pipe d", "", "d/link:x\n", 2, "d: Is a directory", tree},
};

}  // namespace

int test_grep_cmd() {
  return dovrik_test_command("grep", cases, fixture);
}

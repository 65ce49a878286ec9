/*
 * Checks sed by running it from the shell on small inputs and comparing output, exit status and
 * error text. The cases go from substitution through line ends, addresses, jumps and files to
 * editing in place. All of them start from the three files that the fixture makes, and some add
 * set-up of their own. A case that pipes or chains further commands also checks what sed left on
 * disk.
 */
#include "selftest/command_cases.h"

namespace {

using namespace std::literals;

// b ends without a newline on purpose: `p b a` must add one before going on with a, while b as the
// last input with text must end in a bare 4. The file empty checks that $ still finds the last
// line when nothing follows.
constexpr char fixture[] = R"(printf '1\n2\n' > a; printf '3\n4' > b; : > empty)";
// Each line holds its own number, so the output shows which lines an address picked.
constexpr char six[] = "1\n2\n3\n4\n5\n6\n";

// Worked example: `s/a/x/3;s/a/y/2g` turns aaaaa into aaxaa, then replaces from the second
// remaining a on, giving ayxyy.
constexpr command_case_t cases[] = {
    // Substituting
    {R"('N;s/\n//;s/\r$/\t/;s/[\t]/\x26/')", "n\nr\r\n", "nr&\n"},
    {R"('s/[^/]*$//;s|a\|b|\||')", "a|b/c\n", "|/\n"},
    {"-n --line-length=0 l",
     "a long line, which goes on for more than seventy characters, is not broken\n",
     "a long line, which goes on for more than seventy characters, is not broken$\n"},
    {"'s/a/x/3;s/a/y/2g'", "aaaaa\n", "ayxyy\n"},
    {"'s/b*/-/g'", "abc\n", "-a-c-\n"},
    {"'N;s/^/>/Mg'", "a\nb\n", ">a\n>b\n"},
    {"'/a/{/b/d};s//X/'", "ac\nca\nb\n", "ac\nca\nb\n"},
    {R"(-E 's/(\w+) (X)?(.*)/\u\1\2 \U\3\E!/I')", "ab cd\n", "Ab CD!\n"},
    {R"('s/\x00/0/;s/a.b/!/')", "\0a\0b\n"sv, "0!\n"},
    {"'s/.$//;y/äb/oß/;s/é/\\U&/'", "äbéü\n", "oßÉ\n", 0, nullptr, "export LC_ALL=C.UTF-8"},
    // Spaces and line ends
    {"-n 'H;${x;p}'", "a\nb\n", "\na\nb\n"},
    {"'$!N;P;D'", "a\nb\nc", "a\nb\nc"},
    {"-n ':a;1,3{N;ba};s/5/x/;P;D'", six, "1\n2\n3\n4\nx\n6\n"},
    {"G", "a", "a\n\n"},
    {"p b a", "", "3\n3\n4\n4\n1\n1\n2\n2\n"},
    {"'$a\\' b", "", "3\n4\n"},
    {"-z '$!N;G;$s/$/!/'", "a\nb\0c\0"sv, "a\nb\0c\0!\0"sv},
    {"-z 'N;s/^/>/Mg;s/b*$/</Mg'", "ab\0c\0"sv, ">a<\0>c<\0"sv},
    {"-e 'a x' -e n", "1\n2\n", "1\nx\n2\n"},
    {"-n l", "\t\\\351\n", "\\t\\\\\\351$\n"},
    // Addresses
    {"-n '1,/[12]/p;0,/1/p;5,2p'", six, "1\n1\n2\n5\n"},
    {"-n '/./,+1{=;}' | wc -l", six, "6\n"},
    {"-n 'n;1,3p;0~6p'", six, "2\n6\n"},
    {"'2,4c X'", six, "1\nX\n5\n6\n"},
    {"-n '$p;2{N;p}' a missing b empty", "", "2\n3\n4", 2, "cannot open missing"},
    {"-s -n '$F' a b", "", "a\nb\n"},
    // The flow
    {"'bx;{:x;s/^/a/};s/^/b/;/q/{bx}'", "\n", "ba\n"},
    {"':a;s/^.\\{1,2\\}$/0&/;ta;T;s/0/x/'", "7\n", "007\n"},
    {"'2q 5'", six, "1\n2\n", 5},
    {"2q; cat", "1\n2\n3\n", "1\n2\n3\n"},
    {"-f s -e 's/b/c/p'", "a\n", "c\n", 0, nullptr, "printf '#n\\ns/a/b/' > s"},
    {"'b x'", "", "", 1, "unknown label 'x'", nullptr, false},
    {"1", "", "", 1, "missing command"},
    {"'s/a/\\1/'", "", "", 1, "invalid reference"},
    {"'{s/a/b'", "", "", 1, "unterminated s command (replacement)"},
    // Texts and files
    {R"(-e 'i\  x\ty\\' -e 'a\' -e 'one\' -e two)", "-\n", "  x\ty\\\n-\none\ntwo\n"},
    {"-n -e '1w o t' -e 's/2/x/w o t' -e 'w /dev/stdout' a; cat 'o t'", "", "1\nx\n1\nx\n"},
    {"-e 'R a' -e 'r missing'", "x\ny\nz\n", "x\n1\ny\n2\nz\n"},
    {"'s/.*/echo &&/e'", "a\n", "aa\n"},
    {"p a > /dev/full", "", "", 4, "write error"},
    // In place
    {"-i.bak 1d a b; cat a b a.bak; stat -c %a a", "", "2\n41\n2\n751\n", 0, nullptr,
     "chmod 751 a"},
    {"--follow-symlinks -i 1d link; cat a; test -L link", "", "2\n", 0, nullptr, "ln -s a link"},
    {"-i p pipe", "", "", 4, "not a regular file", "mkfifo pipe", false},
    {"-i.bak p big; echo $?; ls; wc -l < big", "", "4\na\nb\nbig\nempty\n200\n", 0,
     "File too large", "seq 200 > big; trap '' XFSZ; ulimit -f 2"},
};

}  // namespace

int test_sed_cmd() {
  return dovrik_test_command("sed", cases, fixture);
}

/*
 * Runs the wc subcommand against a table of arguments, inputs and expected outputs, some with an
 * exit status, an error text or a setup command, where `f` holds the four bytes written by the
 * last argument of dovrik_test_command.
 */
#include "selftest/command_cases.h"

namespace {

using namespace std::literals;

constexpr char utf8[] = "export LC_ALL=C.UTF-8";

// In the -L case the tab takes the column from 2 to 8 and `c` makes it 9, which beats the 4 of
// `last`.
constexpr command_case_t cases[] = {
    {"-l", "a\nb\nc", "2\n"},
    {"-c f", "", "4 f\n"},
    {"-L", "ab\tc\nlast", "9\n"},
    {"-m", "é", "2\n"},
    {"-mL | xargs", "é日本\n", "4 5\n", 0, nullptr, utf8},
    // Words and characters that lie across the ends of blocks
    {"-lwmc big | xargs", "", "100000 200000 600000 900000 big\n", 0, nullptr,
     "export LC_ALL=C.UTF-8; yes 'é a日b' | head -100000 > big"},
    {"-c < big", "", "288894\n", 0, nullptr, "seq 50000 > big"},
    {"-l /proc/sys/kernel/ostype", "", "1 /proc/sys/kernel/ostype\n"},
    {"f > /dev/full", "", "", 1, "write error"},
    {"-lx", "", "", 1, "unrecognized option '-x'"},
    {.arguments = "", .input = "a b\nc", .output = "      1       3       5\n", .peer = false},
    {"-w f missing -", "x", "      2 f\n      1 -\n      3 total\n", 1, "missing: No such file",
     nullptr, false},
    {.arguments = "-l --total=always f", .output = "1 f\n1 total\n", .peer = false},
    {.arguments = "-c --total only --files0-from=-",
     .input = "f\0\0f"sv,
     .output = "      8 total\n",
     .peer = false},
};

}  // namespace

int test_wc_cmd() {
  return dovrik_test_command("wc", cases, "echo a b > f");
}

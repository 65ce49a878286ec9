/*
 * Checks the "file" command against a table of calls, each with its arguments, standard input and
 * expected output, and where needed an exit code, a part of the error message and a shell line
 * that prepares a file. The test passes an adjusted copy of the table to the shared runner.
 */
#include <vector>

#include "selftest/command_cases.h"

namespace {

using namespace std::literals;

// Inputs with NUL bytes are written as sv literals, since a plain one would be measured only up to
// its first NUL. The file "cut" has 511 blanks before the two bytes of é, so a boundary at 512
// bytes falls inside that character.
constexpr command_case_t cases[] = {
    // The command line
    {"t empty . link /dev/null", "",
     "t: text\nempty: empty\n.: directory\nlink: symbolic link to t\n"
     "/dev/null: character device (1,3)\n"},
    {"-LF= --mime-type -f -", "link\n\nt\n", "link=text/plain\nt=text/plain\n"},
    {"-bz -e soft --extension t", "", "text\n"},
    {"-b0i t", "", "text/plain; charset=us-ascii\0"sv},
    {"missing t", "", "", 1, "cannot stat 'missing': No such file"},
    {"-k missing t", "", "missing: ERROR\nt: text\n", 1, "cannot stat"},
    {"-q", "", "", 2, "invalid option -- 'q'"},
    {"--help | grep -c -e Usage: -e --brief", "", "2\n"},
    // Programs
    {"-bL /bin/ls | grep -c '^ELF, .*, interpreter /lib.*, dynamically linked'", "", "1\n"},
    {"-b -",
     "\177ELF\1\2\1\0\0\0\0\0\0\0\0\0\0\2\0\24\0\0\0\0\0\0\0\0\377\377\377\377"
     "\0\0\0\0\0\0\0\0\0\0\0\40\377\377\0\0\0\0\0\1"sv,
     "ELF, 32-bit, MSB, executable, PowerPC, version 1 (SYSV)\n"},
    {"-b -", "\177ELF\2\1\1", "ELF (truncated)\n"},
    {"-b -", "\xCF\xFA\xED\xFE\14\0\0\1\0\0\0\0\2\0\0\0................"sv,
     "Mach-O, 64-bit, LSB, executable, arm64\n"},
    {"-b -", "\xCA\xFE\xBA\xBE\0\0\0\2"sv, "Mach-O, fat binary, 32-bit, MSB\n"},
    {"-b -", "\xCA\xFE\xBA\xBE\0\0\0\x34"sv, "data\n"},
    {"-b -", "#! /usr/bin/env  bash\r\n", "env script (env bash)\n"},
    // Data and texts
    {"-b -", "#![allow(dead_code)]\nfn main() {}\n", "text\n"},
    {"-bi -", "\3757zXZ\0\0"sv, "application/x-xz; charset=binary\n"},
    {"-bi -", "GIF89a plain", "image/gif; charset=binary\n"},
    {"-bi -", "caf\xE9\n", "text/plain; charset=iso-8859-1\n"},
    {"-bi -", "\xFF\xFEh\0i\0"sv, "text/plain; charset=utf-16le\n"},
    {"-bi -", "\033[1m\a\b\n", "text/plain; charset=us-ascii\n"},
    {"-b --mime-encoding cut", "", "utf-8\n", 0, nullptr, "printf '%511sé' '' > cut"},
};

}  // namespace

int test_subcmd_file() {
  // The namesake has other words for nearly everything.
  std::vector<command_case_t> ours(std::begin(cases), std::end(cases));
  // Works on the copy because the table itself is constexpr.
  for (command_case_t& c : ours) c.peer = false;
  // The cases count on these files: a line of ASCII text, an empty file and a link to the first.
  return dovrik_test_command("file", ours, "echo hello > t; : > empty; ln -s t link");
}

// selftest/command_cases.h — tests a command by a table of command line, input and expected output.
// Where the namesake is installed the same table runs against that too, which keeps it honest.
//
//   constexpr command_case_t cases[] = {
//       {"-l", "a\nb\n", "2\n"},
//       {"missing", "", "", 1, "missing: No such file"},
//       {"-c f > n; cat n", "", "3 f\n"},
//       {.arguments = "--version", .output = "…", .peer = false},
//   };
//   int test_wc_cmd() { return dovrik_test_command("wc", cases, "printf abc > f"); }
#pragma once

#include <span>
#include <string_view>

struct command_case_t {
  // What follows the command's name in a line of the shell; further commands may follow.
  const char* arguments;
  std::string_view input = "";  // for NUL bytes write "a\0b"sv
  std::string_view output = "";
  int exit = 0;                  // of the line's last command
  const char* error = nullptr;   // what our standard error holds; null: it stays empty
  const char* before = nullptr;  // shell commands that prepare this case
  bool peer = true;              // false where the namesake has other words or ways
};

// A whole test: plans, runs the cases, returns the test's result.
//
// Every case runs in a new folder that the shell commands of `fixture` fill, with LC_ALL=C, TZ=UTC0
// and umask 022. `names` is the command, followed by any others that shall be ours in these lines:
// "gzip gunzip zcat". `dovrik` is in PATH too. The namesake's standard error is not looked at.
int dovrik_test_command(const char* names, std::span<const command_case_t> cases,
                        const char* fixture = nullptr);

// The same as a share of a larger test: reports cases.size() + 1 results.
void dovrik_test_command_cases(const char* names, std::span<const command_case_t> cases,
                               const char* fixture = nullptr);

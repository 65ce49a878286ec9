// bench/bench.h — measurements that end in one table: work, peer, ours, theirs, ratio.
//
// Functions are measured with Google Benchmark; "WORK/dovrik" and "WORK/PEER" make a row. Whole
// commands are measured side by side:
//
//   DOVRIK_BENCH(wc) {
//     dovrik_bench_shell("seq 10000000 > numbers");
//     dovrik_bench_commands("wc, 75 MB", "GNU wc", "dovrik wc numbers", "wc numbers");
//   }
//
// These run in an empty folder that is removed afterwards, with `dovrik` first in PATH.
#pragma once

#include <string>

int dovrik_bench_register(const char* name, void (*run)());

#define DOVRIK_BENCH(name)                                                         \
  static void bench_##name();                                                      \
  static const int registered_##name = dovrik_bench_register(#name, bench_##name); \
  static void bench_##name()

// Runs a line of the shell that prepares a measurement; its failure ends the program.
void dovrik_bench_shell(const std::string& command);

struct dovrik_bench_options_t {
  int runs = 5;
  bool processor_time = false;  // of the command and its children, in place of the clock's
  int exit_code = 0;            // that both must end with
  std::string before = "";      // run ahead of every run, not measured
};

// Runs two lines of the shell by turns and adds a row with their medians. Their output goes into a
// pipe that is emptied, since some programs take a short cut for /dev/null.
void dovrik_bench_commands(const std::string& work, const std::string& peer,
                           const std::string& ours, const std::string& theirs,
                           const dovrik_bench_options_t& options = {});

// Adds a row of two times that were measured otherwise.
void dovrik_bench_row(const std::string& work, const std::string& peer, double our_seconds,
                      double their_seconds);

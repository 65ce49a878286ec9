/*
 * Runs jobs through real shells and compares what they print. Random items full of shell syntax
 * must come out byte for byte from each of the listed places; the other checks deal with jobs that
 * can't run, the start of the shell and the output limit.
 */
#include "parallel/parallel.h"

#include <unistd.h>

#include <cstdlib>
#include <iterator>
#include <random>

#include "selftest/tap.h"

namespace {

struct result_t {
  int rc;
  std::string output;
  uint64_t dropped;
};

// The stream's buffer and length are valid only after fclose, and the result copies the bytes
// before they are freed.
result_t run(const dovrik_parallel_opts_t& wanted, const char* command,
             const dovrik_parallel_source_t& items) {
  dovrik_parallel_opts_t* opts = dovrik_parallel_opts_new(&wanted);
  char* bytes;
  size_t length;
  FILE* out = open_memstream(&bytes, &length);
  const int rc = dovrik_parallel_run(opts, command, {&items, 1}, -1, out, out);
  fclose(out);
  const result_t result = {rc, {bytes, length}, opts->dropped_bytes};
  free(bytes);
  dovrik_parallel_opts_free(opts);
  return result;
}

constexpr const char* places[] = {
    "printf %s {}",
    "printf %s \"{}\"",
    "printf %s '{}'",
    "printf %s \"$(printf %s {})\"",
    "x=1; (printf %s \"$(: ')'; printf %s \"{}\")\")",
};

// The shell is the judge of the quoting.
void test_hostile_items() {
  constexpr std::string_view alphabet = "a '\"\\$`(){};#\n*!~\xff";
  // The fixed seed gives the same 25 items each time.
  std::minstd_rand random(1);
  dovrik_parallel_source_t items(25);
  std::string all;
  for (std::string& item : items) {
    for (int i = 0; i < 12; i++) item += alphabet[random() % alphabet.size()];
    all += item += "z";  // a substitution would drop a final line end
  }
  for (const char* place : places) {
    bool good = true;
    for (const char* shell : {"/bin/sh", "/bin/bash"})
      if (access(shell, X_OK) == 0)
        good &= run({.keep_order = true, .shell = {shell}}, place, items).output == all;
    dovrik_test_ok(good, place);
  }
}

}  // namespace

int test_parallel() {
  dovrik_test_plan(std::size(places) + 4);
  test_hostile_items();
  // -1 forbids even the first attempt, and both jobs count as failures, hence 2.
  dovrik_test_ok(run({.retries = -1}, "true", {"a", "b"}).rc == 2,
                 "a job that never ran has failed");
  dovrik_test_ok(run({.shell = {"/no/shell"}}, "true", {"a"}).rc == 1,
                 "so has one without a shell");
  // The shell looks for a command named -e, whose error goes to a closed stderr, and then runs
  // echo.
  dovrik_test_ok(run({}, "{}", {"-e 2>&-; echo ran"}).output == "ran\n",
                 "a command is no option of the shell");
  // "abc\n" takes 4 of the 5 bytes and "d" the last; "ef\n" and "g\n" are the 5 dropped.
  const result_t limited = run({.jobs = 1, .output_limit = 5}, "echo", {"abc", "def", "g"});
  dovrik_test_ok(limited.rc == 0 && limited.output == "abc\nd" && limited.dropped == 5,
                 "output beyond the run's limit is counted");
  return dovrik_test_done();
}

/*
 * Reads the command line of the suite and lists the tests, runs one in this process or hands over
 * to the run of all. The rows come from table.def, and a word is looked up among the module tests
 * and then in that table. The children of a full run take the same path, as they are started with
 * a single name. The initialisers have to run before a test does, and the temporary folder is
 * cleaned up after the run has ended.
 */
#include "selftest/selftest.h"

#include <pthread.h>
#include <unistd.h>

#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "base/io_interrupt.h"
#include "platform/session_tmpdir.h"
#include "platform/signals.h"
#include "selftest/shell.h"
#include "selftest/tap.h"

// table.def is read twice, here for the declarations and below for the rows, so both macros must
// be defined before each reading.
#define ROW(name, layer, kind) int dovrik_selftest_row_##name();
#define ROW_ARGV(name, layer, kind) int name(int argc, char** argv);
#include "selftest/table.def"
#undef ROW
#undef ROW_ARGV

// ROW fills run and ROW_ARGV fills run_argv, the other pointer being null;
// dovrik_selftest_run_one() tells the entries apart by that.
const dovrik_selftest_entry_t dovrik_selftest_table[] = {
#define ROW(name, layer, kind) \
  {#name, dovrik_selftest_row_##name, nullptr, layer, DOVRIK_SELFTEST_##kind},
#define ROW_ARGV(name, layer, kind) {#name, nullptr, name, layer, DOVRIK_SELFTEST_##kind},
#include "selftest/table.def"
#undef ROW
#undef ROW_ARGV
};
const size_t dovrik_selftest_count = sizeof dovrik_selftest_table / sizeof *dovrik_selftest_table;

// From cmake/selftests.ld.
extern "C" void (*const dovrik_test_initialisers[])(), (*const dovrik_test_initialisers_end[])();

#ifdef __SANITIZE_THREAD__
// ThreadSanitizer reads the text of regexec up to a NUL, where REG_STARTEND ends it before. The
// report of a crash takes its backtrace knowingly from a signal handler, under a time limit.
extern "C" const char* __tsan_default_suppressions() {
  return "race:regexec\nsignal:dovrik_signals_on_fatal\n";
}

// Nor does it know the call behind std::timed_mutex; it knows this one.
extern "C" int pthread_mutex_clocklock(pthread_mutex_t* mutex, clockid_t clock,
                                       const timespec* until) noexcept {
  constexpr long second = 1'000'000'000;
  timespec now, wall;
  clock_gettime(clock, &now);
  clock_gettime(CLOCK_REALTIME, &wall);
  // The time left on the given clock is added to the wall time, in nanoseconds so that carries
  // work out: 1000.9 s with 0.3 s left gives 1001 s and 200'000'000 ns.
  const long end = (wall.tv_sec + until->tv_sec - now.tv_sec) * second + wall.tv_nsec +
                   until->tv_nsec - now.tv_nsec;
  wall = {end / second, end % second};
  return pthread_mutex_timedlock(mutex, &wall);
}
#endif

namespace {

constexpr char usage[] =
    "Usage: dovrik selftest [options] [test_name|number]\n"
    "\n"
    "Run embedded test suite.\n"
    "\n"
    "Options:\n"
    "  --json              Output results as JSON\n"
    "  --fail-fast         Stop on first failure\n"
    "  --mock-server       Run test_mcp mock server mode\n"
    "  -h, --help          Show this help\n"
    "\n"
    "Arguments:\n"
    "  (none)              Run all tests (orchestrator)\n"
    "  list                List all tests\n"
    "  <test_name>         Run single test by name\n"
    "  <number>            Run single test by number\n";

// The pointer is static and moves on before each call, so calling this function again runs no
// initialiser twice.
void build_tables_of_tests() {
  static auto* next = dovrik_test_initialisers;
  while (next != dovrik_test_initialisers_end) (*next++)();
}

// A word that starts with a digit is taken as a number and not looked up as a name. Numbers start
// at 1, so "1" is row 0. Both failures print their message here, and the caller has just to pass
// on the result.
const dovrik_selftest_entry_t* find(const char* word) {
  if (*word >= '0' && *word <= '9') {
    long number = strtol(word, nullptr, 10);
    if (number >= 1 && number <= static_cast<long>(dovrik_selftest_count))
      return &dovrik_selftest_table[number - 1];
    fprintf(stderr, "dovrik selftest: test number %ld out of range (1-%zu)\n", number,
            dovrik_selftest_count);
    return nullptr;
  }
  for (const auto& entry : dovrik_selftest_table)
    if (strcmp(entry.name, word) == 0) return &entry;
  fprintf(stderr, "dovrik selftest: unknown test '%s'\n", word);
  return nullptr;
}

std::string program_path() {
  char path[4096];
  return dovrik_test_bin_path(path, sizeof path) == 0 ? path : "dovrik";
}

// Tests that start nothing of ours would go on with the installed namesakes of the commands, some
// of which wait for ever. The path becomes absolute, for tests run in folders of their own.
bool program_runs() {
  const std::string named = getenv("DOVRIK_TEST_BIN") ?: "";
  if (named.empty()) return true;
  char path[PATH_MAX];
  int code = -1;
  // code stays -1 when the path can't be resolved or set, which counts as a failure. The shell
  // reads the path from the environment inside quotes, so blanks in it do no harm.
  if (realpath(named.c_str(), path) && setenv("DOVRIK_TEST_BIN", path, 1) == 0)
    dovrik_test_shell("\"$DOVRIK_TEST_BIN\" --version", &code);
  if (code != 0) fprintf(stderr, "dovrik selftest: cannot run DOVRIK_TEST_BIN=%s\n", named.c_str());
  return code == 0;
}

// test_mcp is also the server that its cases talk to; words are "--mock-server" and its options.
int run_mock_server(int count, char** words) {
  build_tables_of_tests();
  std::string program = program_path();
  // Room for the program, up to six words and the closing null, which is why argc stops at 7.
  char* argv[8] = {program.data()};
  int argc = 1;
  for (int i = 0; i < count && argc < 7; ++i) argv[argc++] = words[i];
  return test_mcp(argc, argv);
}

// Gives test_mcp the signature that dovrik_test_run_parts() takes.
int run_mcp() {
  std::string program = program_path();
  char* argv[] = {program.data(), nullptr};
  return test_mcp(1, argv);
}

}  // namespace

int dovrik_selftest_list() {
  printf("=== dovrik selftest: %zu tests ===\n", dovrik_selftest_count);
  size_t number = 0;
  for (const auto& entry : dovrik_selftest_table)
    printf("%3zu  %-40s  L%d  %s\n", ++number, entry.name, entry.layer,
           dovrik_selftest_kinds[entry.kind]);
  return 0;
}

int dovrik_selftest_run_one(const char* word) {
  if (!word) return -1;
  build_tables_of_tests();
  // Modules come first, so a module's name wins over a table entry of the same name.
  for (const auto* module = dovrik_selftest_modules; module->name; ++module)
    if (strcmp(module->name, word) == 0) return dovrik_test_run_parts(&module->run, 1);
  const dovrik_selftest_entry_t* entry = find(word);
  if (!entry) return -1;
  if (entry->run) return entry->run();
  constexpr int (*parts[])() = {run_mcp};
  return dovrik_test_run_parts(parts, 1);
}

int dovrik_selftest_main(int argc, char** argv, int index) {
  const char* word = nullptr;
  int fail_fast = 0, json = 0;
  for (int i = index + 1; i < argc; ++i) {
    std::string_view arg = argv[i];
    if (arg == "--fail-fast") {
      fail_fast = 1;
    } else if (arg == "--json") {
      json = 1;
    } else if (arg == "--mock-server") {
      // Ends the parsing: the rest, beginning with this option, belongs to the mock server.
      return run_mock_server(argc - i, argv + i);
    } else if (arg == "--help" || arg == "-h") {
      fputs(usage, stdout);
      return 0;
    } else if (arg.starts_with("-")) {
      fprintf(stderr, "dovrik selftest: unknown option '%s'\n", argv[i]);
      return 2;
    } else if (!word) {
      word = argv[i];
    }
  }
  // Listing starts no test, so it comes before the check of the program.
  if (word && strcmp(word, "list") == 0) return dovrik_selftest_list();
  if (!program_runs()) return 2;
  int result;
  if (word) {
    result = dovrik_selftest_run_one(word);
  } else {
    // The tests have sessions of their own: a Ctrl-C reaches them only through the run.
    dovrik_signals_install();
    dovrik_interrupt_register(&dovrik_interrupted);
    result = dovrik_selftest_run_all(fail_fast, json);
  }
  dovrik_platform_session_tmpdir_cleanup();
  // -1 stands for a test that was not found; it becomes 2 to keep it apart from the 1 of a failed
  // run.
  return result == -1 ? 2 : result;
}

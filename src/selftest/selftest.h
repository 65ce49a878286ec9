// selftest/selftest.h - the test suite that the executable carries: listing it, running one entry
// in this process, running all of them side by side in processes of their own.
#pragma once

#include <cstddef>

enum {
  DOVRIK_SELFTEST_PURE,
  DOVRIK_SELFTEST_NETWORK,
  DOVRIK_SELFTEST_EXTERNAL,
  DOVRIK_SELFTEST_INTEGRATION
};

struct dovrik_selftest_entry_t {
  const char* name;
  int (*run)();                  // nullptr while the entry is not built
  int (*run_argv)(int, char**);  // test_mcp alone, which is its own mock server
  int layer;
  int kind;
};

// The table, in the order of the tests' numbers.
extern const dovrik_selftest_entry_t dovrik_selftest_table[];
extern const size_t dovrik_selftest_count;

// `dovrik selftest …`; index is the position of the word in argv. Returns the exit code.
int dovrik_selftest_main(int argc, char** argv, int index);

int dovrik_selftest_list();

// Runs the entry with that name or number here: its result, -1 when there is none.
int dovrik_selftest_run_one(const char* word);

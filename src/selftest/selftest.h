// selftest/selftest.h — the test suite that the executable carries: listing it, running one entry
// in this process, running all of them side by side in processes of their own.
#pragma once

#include <cstddef>

enum {
  DOVRIK_SELFTEST_PURE,
  DOVRIK_SELFTEST_NETWORK,
  DOVRIK_SELFTEST_EXTERNAL,
  DOVRIK_SELFTEST_INTEGRATION
};

inline constexpr const char* dovrik_selftest_kinds[] = {"PURE", "NETWORK", "EXTERNAL",
                                                        "INTEGRATION"};

struct dovrik_selftest_entry_t {
  const char* name;
  int (*run)();                  // null for the entry that takes arguments:
  int (*run_argv)(int, char**);  // test_mcp alone, which is its own mock server
  int layer;
  int kind;
};

// The table, in the order of the tests' numbers.
extern const dovrik_selftest_entry_t dovrik_selftest_table[];
extern const size_t dovrik_selftest_count;

// Where to look when a test fails: the modules behind each row. Ends with a null row.
struct dovrik_selftest_source_t {
  const char* test;
  const char* modules;
};
extern const dovrik_selftest_source_t dovrik_selftest_sources[];

// The test of every module, whichever row it counts toward. Ends with a null row.
struct dovrik_selftest_module_t {
  const char* name;
  int (*run)();
};
extern const dovrik_selftest_module_t dovrik_selftest_modules[];

// `dovrik selftest …`; index is the position of the word in argv. Returns the exit code.
int dovrik_selftest_main(int argc, char** argv, int index);

int dovrik_selftest_list();

// Runs the entry with that name or number here, or the test of the module of that name ("json"):
// its result, -1 when there is none.
int dovrik_selftest_run_one(const char* word);

// Runs every test in a process of its own. 1 when one failed or did not run, else 0.
// With fail_fast the report ends at the first failure.
int dovrik_selftest_run_all(int fail_fast, int json);

// Starts `exe selftest name` with both outputs in one pipe; null after a message on failure.
struct dovrik_proc_t;
dovrik_proc_t* dovrik_selftest_spawn(const char* exe, const char* name);

// The modules that a test covers, "" for an unknown one.
const char* dovrik_selftest_component(const char* name);

// Writes s as a JSON string on standard output.
void dovrik_selftest_json_str(const char* s);

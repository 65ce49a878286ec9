// selftest/tap.h — what a self-test reports through: TAP lines on standard output, and temporary
// places that leave nothing behind.
//
// A test plans its assertions, reports each, and returns dovrik_test_done():
//
//   int test_wildcard() {
//     dovrik_test_plan(2);
//     dovrik_test_ok(…, "a star matches the empty run");
//     dovrik_test_ok(…, "no exponential time");
//     return dovrik_test_done();
//   }
#pragma once

#include <cstddef>
#include <cstdio>
#include <string>
#include <string_view>

void dovrik_test_plan(int count);
void dovrik_test_ok(int pass, const char* message);
void dovrik_test_ok_unless(int failed, const char* message);
void dovrik_test_skip(const char* message, const char* reason);

// Stands in place of the plan of a test that can't run here at all; return its result.
int dovrik_test_skip_all(const char* reason);

// Returns 0 when everything planned ran and passed, else 1 with a note on standard error.
int dovrik_test_done();

// Runs the tests that share one row of the table as one TAP stream, each in an empty HOME and
// working folder of its own. Returns 0 when all passed.
int dovrik_test_run_parts(int (*const* parts)(), int count);

// While it lives, what is written to `stderr` goes nowhere: a question without a line end would
// swallow the result line behind it. Descriptor 2 stays, and with it a sanitizer's report.
class dovrik_test_quiet_t {
 public:
  dovrik_test_quiet_t();
  ~dovrik_test_quiet_t();
  dovrik_test_quiet_t(const dovrik_test_quiet_t&) = delete;
  dovrik_test_quiet_t& operator=(const dovrik_test_quiet_t&) = delete;

 private:
  FILE* saved_;
};

// A fresh name below TMPDIR (or /tmp); the two others also create it (mode 0700, 0600).
// 0 or the descriptor, -1 on failure; an existing path is never taken.
int dovrik_test_tmp_path(char* buf, size_t len, const char* tag);
int dovrik_test_mkdtemp(char* buf, size_t len, const char* tag);
int dovrik_test_mkstemp(char* buf, size_t len, const char* tag);

// Writes a file, also into folders that don't exist yet.
bool dovrik_test_write_file(const std::string& path, std::string_view content);

// Removes a file or a whole tree, never following links; errors are ignored.
void dovrik_test_rm_rf(const char* path);

// The executable to run in black-box tests: DOVRIK_TEST_BIN, else this program. 0 or -1.
int dovrik_test_bin_path(char* buf, size_t len);

// Occurrences that don't overlap.
int dovrik_test_count_substr(const char* haystack, const char* needle);

// Writes {"key":"value"} into buf, cut to fit.
void dovrik_test_json_field(char* buf, size_t cap, const char* key, const char* value);

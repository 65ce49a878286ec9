// Runs every test in a process of its own, several at a time, and reports in table order.
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "platform/process.h"
#include "platform/shim.h"
#include "platform/sysinfo.h"
#include "selftest/selftest.h"
#include "selftest/tap_reader.h"

namespace {

constexpr size_t output_cap = 1 << 20;  // TAP lines kept of one test
constexpr size_t noise_cap = 4095;      // end of everything else it printed
// The text report spells this number out again as "first 64", so the two have to change together.
constexpr size_t listed_max = 64;       // failures and skips told in detail
constexpr int workers_max = 32;

// Each row of the table has one, at the same index. A test that was not begun keeps ran false. One
// whose process could not be started has ran true, started false and the initial exit_code of -1,
// so it counts as failed.
struct result_t {
  bool ran = false, started = true, truncated = false, skipped = false;
  int exit_code = -1;
  std::string output;  // TAP lines
  std::string noise;   // the tail of the other lines
  std::string skip_reason;
};

struct slot_t {
  dovrik_proc_t* child = nullptr;
  size_t test = 0;
  std::string line;  // not yet ended
};

// The layer of a table entry is the index into both arrays, so layers must lie from 0 to 5.
struct totals_t {
  int passed = 0, failed = 0, skipped = 0, not_run = 0;
  int layer_run[6] = {}, layer_failed[6] = {};
  std::vector<size_t> failures, skips;  // table indexes
};

// Tests make their temporary files below the private folder of this process.
class private_tmp_t {
 public:
  // Without such a folder TMPDIR stays as it is, and changed_ tells the destructor to leave it
  // alone. The old value is copied because setenv may invalidate what getenv returned; had_ keeps
  // an empty TMPDIR apart from one that was not set.
  private_tmp_t() {
    char dir[4096];
    if (dovrik_platform_session_tmpdir(dir, sizeof dir) != 0) return;
    if (const char* old = getenv("TMPDIR")) old_ = old, had_ = true;
    setenv("TMPDIR", dir, 1);
    changed_ = true;
  }
  ~private_tmp_t() {
    if (!changed_) return;
    if (had_)
      setenv("TMPDIR", old_.c_str(), 1);
    else
      unsetenv("TMPDIR");
  }

 private:
  std::string old_;
  bool had_ = false, changed_ = false;
};

class run_t {
 public:
  explicit run_t(std::string program)
      : program_(std::move(program)), results_(dovrik_selftest_count) {}

  // Returns when every test ended or the run was interrupted.
  void execute() {
    // sysconf gives -1 when the number is unknown, which becomes one worker; 64 processors give
    // 32. A process limit of 0 or less sets no bound.
    int workers = std::min<long>(std::max(1L, sysconf(_SC_NPROCESSORS_ONLN)), workers_max);
    if (int limit = dovrik_platform_proc_limit(); limit > 0) workers = std::min(workers, limit);
    slots_.resize(workers);
    for (slot_t& slot : slots_) start_next(slot);
    while (wait_for_output()) {
    }
  }

  const std::vector<result_t>& results() const { return results_; }
  bool interrupted() const { return interrupted_; }

 private:
  // Takes the next row for which a process can be started. A failed start is recorded at once and
  // the slot tries the following row. After the last row child is null, and the slot drops out of
  // the wait.
  void start_next(slot_t& slot) {
    while (next_ < dovrik_selftest_count) {
      slot.test = next_++;
      slot.line.clear();
      slot.child = dovrik_selftest_spawn(program_.c_str(), dovrik_selftest_table[slot.test].name);
      if (slot.child) return;
      results_[slot.test].ran = true;
      results_[slot.test].started = false;
    }
  }

  // One wait on all pipes. False when nothing runs any more.
  bool wait_for_output() {
    // Both lists are filled in step, so fds[i] belongs to running[i]. They are rebuilt for each
    // wait, since slots get new children or fall idle.
    std::vector<pollfd> fds;
    std::vector<slot_t*> running;
    for (slot_t& slot : slots_) {
      if (!slot.child) continue;
      fds.push_back({dovrik_platform_proc_stdout_fd(slot.child), POLLIN, 0});
      running.push_back(&slot);
    }
    if (fds.empty()) return false;
    // The timeout of 200 ms lets the loop look at the interrupt flag even while all tests are
    // silent.
    int ready = poll(fds.data(), fds.size(), 200);
    // A failed poll other than EINTR also ends the run but leaves interrupted_ false. Either way
    // the running children are killed, and the rows not yet started show up as not run.
    if (dovrik_is_interrupted() || (ready < 0 && errno != EINTR)) {
      interrupted_ = dovrik_is_interrupted();
      for (slot_t* slot : running) finish(*slot, true);
      return false;
    }
    // After a timeout or EINTR ready is not positive and revents says nothing, so the pipes are
    // left alone until the next round.
    for (size_t i = 0; ready > 0 && i < fds.size(); ++i) {
      // Not only POLLIN counts: a pipe whose writers are gone may report POLLHUP alone, and the
      // read must then see the end of file.
      if (!fds[i].revents) continue;
      char piece[65536];
      ssize_t n = read(fds[i].fd, piece, sizeof piece);
      if (n > 0) {
        take(*running[i], {piece, static_cast<size_t>(n)});
      } else if (n == 0 || errno != EINTR) {
        finish(*running[i], false);
        start_next(*running[i]);
      }
    }
    return true;
  }

  // Puts lines together again wherever the reads split them: "ok 1\nok" followed by " 2\n" gives
  // the lines "ok 1" and "ok 2", the second "ok" having waited in slot.line.
  void take(slot_t& slot, std::string_view text) {
    while (!text.empty()) {
      size_t end = text.find('\n');
      slot.line += text.substr(0, end);
      if (end == text.npos) {
        // A line that never ends is noise; keep only what would be kept of it.
        if (slot.line.size() > output_cap) slot.line.erase(0, slot.line.size() - noise_cap);
        return;
      }
      end_line(slot);
      text.remove_prefix(end + 1);
    }
  }

  void end_line(slot_t& slot) {
    result_t& result = results_[slot.test];
    slot.line += '\n';
    if (!is_tap_line({slot.line.data(), slot.line.size() - 1})) {
      result.noise += slot.line;
      // The cut is by bytes and may fall inside a line: 4000 bytes plus a line of 200 lose the
      // first 105.
      if (result.noise.size() > noise_cap) result.noise.erase(0, result.noise.size() - noise_cap);
    } else if (result.output.size() + slot.line.size() <= output_cap) {
      result.output += slot.line;
    } else {
      result.truncated = true;
    }
    slot.line.clear();
  }

  // The order matters: the unfinished line is saved while the slot still names its test, the
  // signal needs the child's pid, and the wait comes last and delivers the exit code.
  void finish(slot_t& slot, bool kill) {
    result_t& result = results_[slot.test];
    if (!slot.line.empty()) end_line(slot);
    if (kill) dovrik_platform_pgrp_signal(slot.child->pid, SIGKILL);
    dovrik_platform_proc_wait(slot.child, &result.exit_code);
    slot.child = nullptr;
    result.ran = true;
    std::string_view reason;
    result.skipped = detect_skip(result.output, &reason);
    result.skip_reason = reason.substr(0, 255);
  }

  std::string program_;
  std::vector<result_t> results_;
  std::vector<slot_t> slots_;
  size_t next_ = 0;  // the test to start
  bool interrupted_ = false;
};

// A test that could not be started also has exit code -1, so started has to be looked at first.
std::string failure_reason(const result_t& result) {
  if (!result.started) return "capture error (read/poll failure)";
  if (result.exit_code < 0) return "child process killed (crash or signal)";
  return std::string(extract_first_not_ok(result.output).substr(0, 255));
}

// From 4095 bytes of noise it returns those from offset 3584 on. The view points into result and
// must not outlive it.
std::string_view stderr_tail(const result_t& result) {
  constexpr size_t shown = 511;
  std::string_view tail = result.noise;
  return tail.substr(tail.size() - std::min(tail.size(), shown));
}

// Prints what the tests reported, in table order, and counts.
totals_t report_tests(const run_t& run, bool fail_fast) {
  // All tests have ended by now, so fail_fast saves no running time: it stops the printing and
  // counting, and the rows behind the failure end up in not_run. Of 200 tests with 10 passed and
  // then 1 failed, 189 are left over.
  totals_t totals;
  for (size_t i = 0; i < run.results().size(); ++i) {
    const result_t& result = run.results()[i];
    if (!result.ran) continue;
    const dovrik_selftest_entry_t& entry = dovrik_selftest_table[i];
    fwrite(result.output.data(), 1, result.output.size(), stdout);
    if (result.truncated) printf("# dovrik selftest: %s output truncated at 1 MiB\n", entry.name);
    ++totals.layer_run[entry.layer];
    // The exit code comes before the skip mark: a test that reported a skip and then failed counts
    // as failed.
    if (result.exit_code != 0) {
      ++totals.failed;
      ++totals.layer_failed[entry.layer];
      totals.failures.push_back(i);
      if (fail_fast) break;
    } else if (result.skipped) {
      ++totals.skipped;
      totals.skips.push_back(i);
    } else {
      ++totals.passed;
    }
  }
  totals.not_run =
      static_cast<int>(dovrik_selftest_count) - totals.passed - totals.failed - totals.skipped;
  return totals;
}

// Names a member that begins with a comma unless it is the first of its array.
void json_member(const char* lead, std::string_view text) {
  fputs(lead, stdout);
  dovrik_selftest_json_str(std::string(text).c_str());
}

// Writes one object behind the TAP lines that are already on standard output. Its lists are cut at
// listed_max and the rest is given as a number: 70 failures list 64 and set failure_truncated to
// 6.
void report_json(const run_t& run, const totals_t& t, long long elapsed_ms) {
  printf(
      "{\"total\":%zu,\"passed\":%d,\"failed\":%d,\"skipped\":%d,\"not_run\":%d,"
      "\"interrupted\":%s,\"elapsed_ms\":%lld,\"failures\":[",
      dovrik_selftest_count, t.passed, t.failed, t.skipped, t.not_run,
      run.interrupted() ? "true" : "false", elapsed_ms);
  size_t failures = std::min(t.failures.size(), listed_max);
  size_t skips = std::min(t.skips.size(), listed_max);
  for (size_t i = 0; i < failures; ++i) {
    const dovrik_selftest_entry_t& entry = dovrik_selftest_table[t.failures[i]];
    const result_t& result = run.results()[t.failures[i]];
    json_member(i ? ",{\"name\":" : "{\"name\":", entry.name);
    printf(",\"exit\":%d,\"layer\":\"L%d\",\"kind\":\"%s\"", result.exit_code, entry.layer,
           dovrik_selftest_kinds[entry.kind]);
    json_member(",\"reason\":", failure_reason(result));
    json_member(",\"advice\":", dovrik_selftest_component(entry.name));
    json_member(",\"stderr\":", stderr_tail(result));
    putchar('}');
  }
  printf("],\"failure_truncated\":%zu,\"skips\":[", t.failures.size() - failures);
  for (size_t i = 0; i < skips; ++i) {
    const dovrik_selftest_entry_t& entry = dovrik_selftest_table[t.skips[i]];
    json_member(i ? ",{\"name\":" : "{\"name\":", entry.name);
    printf(",\"layer\":\"L%d\",\"kind\":\"%s\"", entry.layer, dovrik_selftest_kinds[entry.kind]);
    json_member(",\"reason\":", run.results()[t.skips[i]].skip_reason);
    putchar('}');
  }
  printf("],\"skip_truncated\":%zu,\"elapsed_ms\":%lld}\n", t.skips.size() - skips, elapsed_ms);
}

void report_text(const run_t& run, const totals_t& t, long long elapsed_ms) {
  printf(
      "\n=== dovrik selftest summary ===\n%zu tests: %d passed, %d failed, %d skipped, "
      "%d not-run%s in %.2fs\n",
      dovrik_selftest_count, t.passed, t.failed, t.skipped, t.not_run,
      run.interrupted() ? " (interrupted)" : "", static_cast<double>(elapsed_ms) / 1000);
  for (int layer = 0; layer < 6; ++layer) {
    if (t.layer_run[layer] == 0) continue;
    printf("  Layer %d: %d/%d passed", layer, t.layer_run[layer] - t.layer_failed[layer],
           t.layer_run[layer]);
    if (t.layer_failed[layer]) printf(" (%d failed)", t.layer_failed[layer]);
    putchar('\n');
  }

  size_t shown = std::min(t.failures.size(), listed_max);
  if (shown) puts("\nFailure details:");
  for (size_t i = 0; i < shown; ++i) {
    const dovrik_selftest_entry_t& entry = dovrik_selftest_table[t.failures[i]];
    const result_t& result = run.results()[t.failures[i]];
    printf("\n[FAIL] %s (L%d, %s) — exit %d\n", entry.name, entry.layer,
           dovrik_selftest_kinds[entry.kind], result.exit_code);
    if (std::string reason = failure_reason(result); !reason.empty())
      printf("  reason: %s\n", reason.c_str());
    printf("  advice: check %s\n", dovrik_selftest_component(entry.name));
    if (std::string tail(stderr_tail(result)); !tail.empty())
      printf("  stderr: %s\n", tail.c_str());
  }
  if (shown)
    printf("\nSummary: %zu failures detailed above%s. Re-run: dovrik selftest <failed test name>\n",
           shown, t.failures.size() > shown ? " (+ truncated, showing first 64)" : "");

  shown = std::min(t.skips.size(), listed_max);
  if (shown) puts("\nSkip details:");
  for (size_t i = 0; i < shown; ++i) {
    const dovrik_selftest_entry_t& entry = dovrik_selftest_table[t.skips[i]];
    const std::string& reason = run.results()[t.skips[i]].skip_reason;
    printf("\n[SKIP] %s (L%d, %s)\n", entry.name, entry.layer, dovrik_selftest_kinds[entry.kind]);
    if (!reason.empty()) printf("  reason: %s\n", reason.c_str());
  }
  if (t.skips.size() > shown)
    printf("\n... and %zu more skips not shown\n", t.skips.size() - shown);
}

}  // namespace

// The child gets a single test name as its word, so dovrik_selftest_main() there runs that one
// test in its own process instead of starting another full run.
dovrik_proc_t* dovrik_selftest_spawn(const char* exe, const char* name) {
  const char* argv[] = {exe, "selftest", name, nullptr};
  dovrik_proc_opts_t opts = {};
  opts.stderr_mode = 1;
  dovrik_proc_t* child = nullptr;
  if (dovrik_platform_proc_spawn_opts(exe, const_cast<char**>(argv), false, &opts, &child) == 0)
    return child;
  fprintf(stderr, "dovrik selftest: spawn failed for '%s': %s\n", name, strerror(errno));
  return nullptr;
}

// The escaped text lives in the arena, so it is printed before the scope ends. Without an arena an
// empty string is written, and the JSON stays well formed.
void dovrik_selftest_json_str(const char* s) {
  dovrik_arena_scope_t arena;
  printf("\"%s\"", arena ? dovrik_json_arena_escape(arena, s) : "");
}

const char* dovrik_selftest_component(const char* name) {
  for (const auto* row = dovrik_selftest_sources; row->test; ++row)
    if (strcmp(row->test, name) == 0) return row->modules;
  return "";
}

int dovrik_selftest_run_all(int fail_fast, int json) {
  char program[4096];
  ssize_t n = readlink("/proc/self/exe", program, sizeof program - 1);
  if (n <= 0) {
    fprintf(stderr, "dovrik selftest: cannot resolve executable path\n");
    return 1;
  }
  program[n] = '\0';
  const int64_t started = dovrik_platform_monotonic_ms();
  // Stands before the run so that the children start with the new TMPDIR, and is destroyed on
  // return, after the run is over.
  private_tmp_t tmp;
  run_t run(program);
  run.execute();
  totals_t totals = report_tests(run, fail_fast != 0);
  (json ? report_json : report_text)(run, totals, dovrik_platform_monotonic_ms() - started);
  // Tests that were not run count too, so a run cut short gives 1 even when no test failed.
  return totals.failed || totals.not_run ? 1 : 0;
}

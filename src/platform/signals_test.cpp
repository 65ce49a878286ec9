/*
 * Sends signals to this process and to forked children, then checks the flags, wakeups, exit
 * statuses and reports that follow. The cases share one bound flag and the two process-wide flags,
 * which are cleared between cases. The handlers come first, then the wait thread is started and
 * stopped, and the crashes come last, each in a child whose stderr is read through a pipe.
 */
#include "platform/signals.h"

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <string>

#include "base/io_interrupt.h"
#include "platform/shim.h"
#include "platform/thread.h"
#include "selftest/tap.h"

namespace {

// Depth starts at 0 and grows, so the base case isn't reached before the stack ends. The volatile
// frame and the addition after the call keep 4096 bytes per level in use, so 1 MB is gone within
// 256 calls.
int recurse(int depth) {
  volatile char frame[4096];
  frame[0] = 1;
  return depth < 0 ? 0 : recurse(depth + 1) + frame[0];
}

void overflow_stack() {
  constexpr struct rlimit one_megabyte = {1 << 20, 1 << 20};
  setrlimit(RLIMIT_STACK, &one_megabyte);
  recurse(0);
}

// Runs `crash` in a child with the handlers installed; returns its exit status and what it said.
int crash_status(void (*crash)(), std::string* report) {
  int ends[2];
  if (pipe(ends) != 0) return -1;
  const pid_t pid = fork();
  if (pid == 0) {
    constexpr struct rlimit no_core = {0, 0};
    setrlimit(RLIMIT_CORE, &no_core);
    dup2(ends[1], STDERR_FILENO);
    dovrik_signals_install();
    dovrik_signals_set_crash_hook([] { (void)!write(STDERR_FILENO, "restored\n", 9); });
    crash();
    // Reached only if `crash` returns; status 0 then fails the check, and the child doesn't go on
    // to run the parent's tests.
    _exit(0);
  }
  // While the parent holds a write end, the read loop below would never see the end of the pipe.
  close(ends[1]);
  char buf[4096];
  for (ssize_t n; (n = read(ends[0], buf, sizeof buf)) > 0;)
    report->append(buf, static_cast<size_t>(n));
  close(ends[0]);
  int status = -1;
  waitpid(pid, &status, 0);
  // A child killed by the signal itself gives -1, so 134 (128 + SIGABRT's 6) proves that the
  // handler ended the process.
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

bool becomes(const int* flag, int value) {
  for (int i = 0; i < 200 && dovrik_flag_get(flag) != value; i++) usleep(10'000);
  return dovrik_flag_get(flag) == value;
}

}  // namespace

int test_signals() {
  dovrik_test_plan(10);
  int flag = 0;
  dovrik_interrupt_scope_t bound(&flag);
  dovrik_signals_install();
  dovrik_signals_install();

  raise(SIGINT);
  dovrik_test_ok(flag == 1 && dovrik_interrupted == 1 && !g_sigterm, "SIGINT sets both flags");
  flag = dovrik_interrupted = 0;
  raise(SIGTERM);
  dovrik_test_ok(flag == 1 && dovrik_interrupted == 1 && g_sigterm == 1, "SIGTERM is recorded");

  flag = dovrik_interrupted = g_sigterm = 0;
  dovrik_thread_t thread;
  dovrik_thread_create_helper(
      &thread, 0,
      [](void*) -> void* {
        usleep(50'000);
        dovrik_signals_interrupt_main();
        return nullptr;
      },
      nullptr);
  // With no descriptors poll just sleeps, so a negative result within the 5 seconds means a signal
  // broke it. The helper's 50 ms delay lets this thread get there first.
  const int woken = poll(nullptr, 0, 5000);
  dovrik_thread_join(thread, nullptr);
  dovrik_test_ok(woken < 0 && flag == 1, "another thread breaks the main thread's blocking call");

  // The wait thread: whole-process signals set the flags, stopping it doesn't.
  flag = dovrik_interrupted = 0;
  dovrik_test_ok(dovrik_signals_start_thread() == 0 && dovrik_signals_start_thread() == 0,
                 "the wait thread starts once");
  // Aimed at the whole process, because raise would leave the signal pending on this thread, which
  // now blocks it.
  kill(getpid(), SIGINT);
  dovrik_test_ok(becomes(&dovrik_interrupted, 1), "it takes SIGINT");
  // `flag` isn't cleared here, so the next check also demands that the SIGINT above left it at 0.
  dovrik_flag_set(&dovrik_interrupted, 0);
  dovrik_test_ok(dovrik_signals_stop_thread() == 0 && !dovrik_interrupted && !flag && !g_sigterm,
                 "stopping it interrupts nobody");

  std::string report;
  dovrik_test_ok(crash_status(abort, &report) == 134, "a crash ends with 128 + signal");
  dovrik_test_ok(report.starts_with("restored\n[dovrik] faulting pc: 0x"),
                 "the terminal is restored before the report");
  dovrik_test_ok(report.find("[dovrik] fatal signal\n[dovrik] backtrace:\n") != report.npos,
                 "the report holds a backtrace");
  report.clear();
  dovrik_test_ok(crash_status(overflow_stack, &report) == 139 && report.starts_with("restored\n"),
                 "also when the stack is full");
  return dovrik_test_done();
}

/*
 * Runs real children through the process functions and compares the status, exit code and output
 * they leave with what is expected. Two helpers, one for a single output and one for a
 * conversation over both, spawn a shell command and return what became of it; the other groups
 * work with the calls directly. The groups run one after the other in this process and share its
 * interrupt hook, signal settings and process slots, so each has to put back what it changes. The
 * count of slots in use is checked at the end and must then be zero.
 */
#include "platform/process.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <string>
#include <string_view>

#include "base/io_interrupt.h"
#include "platform/shim.h"
#include "platform/thread.h"
#include "selftest/tap.h"

namespace {

// The status is that of the capture, or -2 when the child could not be started; the output then
// holds the error text.
struct outcome_t {
  int status, exit_code;
  std::string output;
};

outcome_t capture(const char* command, size_t cap, int timeout_ms,
                  dovrik_proc_line_fn line_fn = nullptr, void* user = nullptr) {
  const char* argv[] = {"sh", "-c", command, nullptr};
  dovrik_proc_t* proc;
  if (dovrik_platform_proc_spawn("/bin/sh", const_cast<char**>(argv), false, &proc) != 0)
    return {-2, -2, strerror(errno)};
  // Interrupts are always heeded, which the checks with a raised flag depend on.
  const dovrik_proc_capture_opts_t opts = {cap, timeout_ms, true, line_fn, user};
  // The '?' filling shows up in the comparison if the reported length covers bytes that were never
  // written.
  outcome_t result = {0, 0, std::string(cap, '?')};
  size_t len;
  result.status =
      dovrik_platform_proc_capture(proc, &opts, result.output.data(), &len, &result.exit_code);
  // The capture adds no NUL, so the length alone says where the output ends.
  result.output.resize(len);
  return result;
}

// Looks for up to a second, 100 times 10 ms. A zombie counts as dead, so the child need not have
// been reaped.
bool dies_soon(int pid) {
  for (int i = 0; i < 100 && dovrik_platform_proc_alive(pid); i++) usleep(10'000);
  return !dovrik_platform_proc_alive(pid);
}

void test_captures() {
  // A time-out of 0 means none. In the row with whole characters, the cap of 4 splits the second
  // two-byte character, and the half is dropped to leave 3 bytes. The endless writer before `head`
  // ends only if SIGPIPE has its default action in the child, although it is ignored here.
  static constexpr struct {
    const char* name;
    const char* command;
    size_t cap;
    int timeout_ms, status, exit_code;
    std::string_view output;
  } cases[] = {
      {"output of exactly the cap is whole", "printf 1234", 4, 0, 0, 0, "1234"},
      {"one byte more is capped", "printf 12345; exit 3", 4, 0, 1, 3, "1234"},
      {"capped output ends with a whole character", "printf 'a\\303\\251\\303\\251'", 4, 0, 1, 0,
       "a\303\251"},
      {"keeping nothing is not a cap", "printf 12345", 0, 0, 0, 0, ""},
      {"a killed child has no exit code", "kill -9 $$", 4, 0, 0, -1, ""},
      {"a broken pipe ends the writer", "while :; do echo x; done | head -1", 9, 5000, 0, 0, "x\n"},
      {"a child that closed its output runs out of time", "exec >&-; sleep 10", 9, 150, 2, -1, ""},
      {"or ends in time", "echo a; exec >&-; sleep 0.05; exit 7", 9, 5000, 0, 7, "a\n"},
  };
  for (const auto& c : cases) {
    const outcome_t got = capture(c.command, c.cap, c.timeout_ms);
    dovrik_test_ok(got.status == c.status && got.exit_code == c.exit_code && got.output == c.output,
                   c.name);
  }

  // The shell prints the number of its background child before it waits. What was read before the
  // time-out is still returned, so the number can be used to see that the child died with the
  // group.
  const outcome_t tree = capture("sleep 10 & echo $!; wait", 63, 150);
  dovrik_test_ok(tree.status == DOVRIK_PROC_TIMEOUT && dies_soon(atoi(tree.output.c_str())),
                 "a time-out kills the child's own children");
  // Static, because the hook below is a lambda without captures and can reach nothing else.
  static int flag;
  dovrik_interrupt_scope_t bound(&flag);
  flag = 1;
  // With no time-out, the raised flag is the only thing that ends this before the sleep does.
  dovrik_test_ok(capture("sleep 10", 0, 0).status == DOVRIK_PROC_INTERRUPTED,
                 "an interrupt stops a capture");
  flag = 0;
  dovrik_platform_set_eintr_hook([] { flag = 1; });
  // Output is ready at nearly every poll here, so the hook depends on the 200 ms rule in
  // wait_slice. If it ran in idle slices alone, the flag would stay down and the result would be a
  // time-out.
  dovrik_test_ok(capture("while :; do echo x; done", 0, 5000).status == DOVRIK_PROC_INTERRUPTED,
                 "keys are read while a child writes without a pause");
  dovrik_platform_set_eintr_hook(nullptr);
}

void test_lines() {
  std::string seen;
  const auto collect = [](const char* line, size_t len, void* user) -> int {
    auto& text = *static_cast<std::string*>(user);
    // Long lines are noted by their length, and the bar after each line makes empty ones visible.
    // Once the text ends with "stop|", the result is nonzero and ends the capture.
    text += len > 100 ? std::to_string(len) : std::string(line, len);
    text += '|';
    return text.ends_with("stop|");
  };
  // The pause sends "b" and "c" in separate chunks, which must be joined to "bc". The 5000 digits
  // exceed the 4095 bytes that a line may have, and "last" is delivered by the final flush. The
  // cap of 0 keeps nothing in the buffer but doesn't keep lines from the callback.
  const outcome_t all = capture("printf 'a\\n\\nb'; sleep 0.05; printf 'c\\n%05000d\\nlast' 0", 0,
                                5000, collect, &seen);
  dovrik_test_ok(all.status == DOVRIK_PROC_OK && seen == "a||bc|4095|last|",
                 "lines arrive whole, long ones cut, the last without a newline");
  seen.clear();
  // The child still has its sleep ahead when the callback refuses, so it must be killed and not
  // waited for.
  const outcome_t stopped = capture("echo stop; echo more; sleep 10", 0, 5000, collect, &seen);
  dovrik_test_ok(stopped.status == DOVRIK_PROC_STOPPED && seen == "stop|",
                 "the callback can stop the capture");
}

// Feeds `input` to a shell command; both outputs are kept in buffers of `cap` bytes.
int converse(const char* command, const std::string& input, size_t cap, std::string* out,
             std::string* err, dovrik_proc_bidi_result_t* result, int* exit_code) {
  const char* argv[] = {"sh", "-c", command, nullptr};
  dovrik_proc_t* proc;
  // The descriptors are filled in by the spawn; the capture then takes them over and closes them.
  dovrik_proc_io_t io = {-1, -1, -1, input, cap, cap, 5000, true};
  int pid;
  if (dovrik_platform_proc_spawn_bidi("sh", const_cast<char**>(argv), true, nullptr, &proc,
                                      &io.stdin_fd, &io.stdout_fd, &io.stderr_fd, &pid) != 0)
    return -2;
  out->assign(cap, '?');
  err->assign(cap, '?');
  const int status =
      dovrik_platform_proc_capture_bidi(proc, &io, out->data(), err->data(), result, exit_code);
  // Drops the NUL and the filling behind the kept bytes.
  out->resize(result->out_len);
  err->resize(result->err_len);
  return status;
}

void test_bidi() {
  std::string out, err;
  dovrik_proc_bidi_result_t result;
  int exit_code;
  // Far more than a pipe holds: `cat` would stall on its output if the input were written to the
  // end before anything was read.
  std::string input(1'000'000, 'x');
  const int status =
      converse("cat; printf err >&2; exit 4", input, 2'000'000, &out, &err, &result, &exit_code);
  dovrik_test_ok(status == 0 && exit_code == 4 && out == input && err == "err",
                 "a megabyte goes through a child and back");
  // A buffer of 8 keeps 7 bytes and the NUL, so the 7 bytes on one stream are whole and the 8 on
  // the other are cut and marked.
  const int full =
      converse("printf 1234567; printf 12345678 >&2", "", 8, &out, &err, &result, &exit_code);
  dovrik_test_ok(full == 0 && out == "1234567" && !result.out_truncated && err == "1234567" &&
                     result.err_truncated,
                 "each stream is cut by itself");
  // The child ends with most of the megabyte unwritten. The broken pipe merely closes the input
  // and must not turn into an error or a signal here.
  dovrik_test_ok(converse("exit 0", input, 8, &out, &err, &result, &exit_code) == 0 && !exit_code,
                 "a child may ignore its input");
}

// While some threads run long children, the captures of others must not wait for them.
void test_side_by_side() {
  // Static for the thread functions, which capture nothing, and therefore set anew at each run. It
  // counts wrong output and failed spawns as well.
  static std::atomic<int> slow;
  slow = 0;
  const auto captures = [](void*) -> void* {
    for (int i = 0; i < 20; i++) {
      const outcome_t got = capture("echo hi", 9, 5000);
      if (got.status != 0 || got.output != "hi\n") slow++;
    }
    return nullptr;
  };
  // Children started while other threads capture could inherit the write ends of those pipes and
  // hold them open long after the `echo` has ended.
  const auto long_runs = [](void*) -> void* {
    const char* argv[] = {"sleep", "30", nullptr};
    dovrik_proc_t* sleepers[3] = {};
    for (auto& proc : sleepers) {
      if (dovrik_platform_proc_spawn("sleep", const_cast<char**>(argv), true, &proc) != 0) slow++;
      // Spreads the spawns out, so that they fall between those of the capturing threads.
      usleep(5000);
    }
    usleep(100'000);
    for (auto* proc : sleepers) dovrik_platform_proc_kill(proc);
    return nullptr;
  };
  dovrik_thread_t threads[8];
  const int64_t start = dovrik_platform_monotonic_ms();
  // Two threads keep sleepers and six capture. The plus signs turn the lambdas into function
  // pointers, since two lambda types have no common type for the conditional.
  for (int i = 0; i < 8; i++)
    dovrik_thread_create_helper(&threads[i], 0, i < 2 ? +long_runs : +captures, nullptr);
  for (const auto thread : threads) dovrik_thread_join(thread, nullptr);
  dovrik_test_ok(slow == 0 && dovrik_platform_monotonic_ms() - start < 5000,
                 "captures side by side don't hold each other's pipes");
}

void test_background() {
  char log[512];
  const int log_fd = dovrik_test_mkstemp(log, sizeof log, "bg");
  const char* argv[] = {"cat", nullptr};
  int input = -1, pid = -1, exit_code, sig;
  // The first call wants the input kept open but gives no place for its descriptor, so it has to
  // fail. The second sets the pid that the poll then asks about.
  dovrik_test_ok(dovrik_platform_proc_spawn_bg("cat", const_cast<char**>(argv), true, nullptr, log,
                                               true, true, nullptr, &pid) == -1 &&
                     dovrik_platform_proc_spawn_bg("cat", const_cast<char**>(argv), true, nullptr,
                                                   log, true, true, &input, &pid) == 0 &&
                     dovrik_platform_proc_poll(pid, &exit_code, &sig) == 0,
                 "a background child keeps running");
  dovrik_test_ok(write(input, "round trip\n", 11) == 11, "its input stays open");
  // `cat` ends when its input does, so this close is what lets it finish.
  close(input);
  // Nothing may poll the child between here and the look at its state, because a poll would reap
  // it and the 'Z' would be gone.
  bool gone = dies_soon(pid);  // a zombie now
  dovrik_platform_procinfo_t info;
  gone = gone && dovrik_platform_proc_info(pid, &info) == 0 && info.state == 'Z';
  char text[32] = {};
  // The poll reaps the child and gives its exit code. This descriptor has its own position, still
  // at the start of the log, so the read finds the whole text.
  dovrik_test_ok(gone && dovrik_platform_proc_poll(pid, &exit_code, &sig) == 1 && exit_code == 0 &&
                     read(log_fd, text, sizeof text - 1) == 11 && !strcmp(text, "round trip\n"),
                 "and its output is in the log");
  dovrik_test_ok(dovrik_platform_proc_info(pid, &info) == -ESRCH &&
                     dovrik_platform_proc_poll(pid, nullptr, nullptr) == -ECHILD,
                 "a reaped child is unknown");
  const std::string link = std::string(log) + ".link";
  dovrik_test_ok(symlink(log, link.c_str()) == 0 &&
                     dovrik_platform_proc_spawn_bg("true", const_cast<char**>(argv), true, nullptr,
                                                   link.c_str(), true, false, nullptr, &pid) == -1,
                 "no output goes where a link in the place of the log leads");
  unlink(link.c_str());
  close(log_fd);
  unlink(log);
}

void test_server_shell() {
  // dup2 leaves the copy open across an exec, so the shell would find it under /proc unless the
  // spawn closes it.
  const int leaky = dup2(STDERR_FILENO, 37);  // not close-on-exec
  const char* names[] = {"DOVRIK_T_GREETING", "", "HOME"};
  const char* values[] = {"hello", "x", nullptr};
  int pid, input, output;
  // The shell speaks first and then waits in `read`, which keeps it alive while its session is
  // looked at. Its final signal to itself shows whether SIGINT has its default action.
  const int result = dovrik_platform_proc_spawn_sh(
      "printf \"$DOVRIK_T_GREETING ${HOME:+home}\"; [ -e /proc/$$/fd/37 ] && printf leak; "
      "read line; kill -INT $$",
      names, values, 3, &pid, &input, &output);
  close(leaky);
  char text[64] = {};
  const bool spoke = result == 0 && read(output, text, sizeof text - 1) > 0;
  dovrik_test_ok(spoke && getsid(pid) == pid, "a server has a session of its own");
  // The end of input releases `read`, and the shell goes on to its signal.
  close(input);
  // The word "leak" would come from a printf of its own and may miss the first read, so the rest
  // is gathered up to the end of output before it is searched.
  size_t len = strlen(text);
  for (ssize_t n; (n = read(output, text + len, sizeof text - 1 - len)) > 0;)
    len += static_cast<size_t>(n);
  close(output);
  int exit_code = 0, sig = 0;
  while (dovrik_platform_proc_poll(pid, &exit_code, &sig) == 0) usleep(1000);
  dovrik_test_ok(
      std::string_view(text).starts_with("hello") && !strstr(text, "leak") && sig == SIGINT,
      "with its variables, no foreign descriptor and default signals");
}

void test_isolated() {
  // `len` is what must be left in the 8-byte buffer, and a time-out of 0 means none.
  static constexpr struct {
    const char* name;
    dovrik_isolated_fn fn;
    int timeout_ms;
    size_t len;
    int status;
  } cases[] = {
      {"an answer is cut to the buffer",
       [](int fd, void*) {
         // More than a pipe holds, so the write completes only if the parent goes on reading past
         // the 8 bytes it keeps.
         static char big[200'000];
         return write(fd, big, sizeof big) == sizeof big ? 0 : 1;
       },
       5000, 8, DOVRIK_ISOLATED_OK},
      {"a result is a failure", [](int, void*) { return 42; }, 0, 0, DOVRIK_ISOLATED_CHILD_FAIL},
      {"a crash stays in the child", [](int, void*) { return raise(SIGSEGV); }, 0, 0,
       DOVRIK_ISOLATED_SIGNALED},
      {"a child that only closed its answer is stopped",
       [](int fd, void*) {
         // The parent sees the end of the answer at once, so the limit must also hold while it
         // waits for the child to end.
         close(fd);
         return static_cast<int>(sleep(10));
       },
       150, 0, DOVRIK_ISOLATED_TIMEOUT},
  };
  char buf[8];
  size_t len;
  int status;
  for (const auto& c : cases)
    dovrik_test_ok(dovrik_platform_run_isolated(c.fn, nullptr, c.timeout_ms, buf, sizeof buf, &len,
                                                &status) == 0 &&
                       status == c.status && len == c.len,
                   c.name);
  // The refusal comes before the fork, with the status already set to an error.
  dovrik_test_ok(dovrik_platform_run_isolated(nullptr, nullptr, 0, buf, 8, &len, &status) == -1 &&
                     status == DOVRIK_ISOLATED_ERROR,
                 "without a function nothing runs");
}

void test_slots() {
  const int limit = dovrik_platform_proc_limit();
  int taken = 0;
  // Takes the free slots until the limit is reached and counts its own, to give back exactly
  // those. Without a limit there is nothing to wait for, and the check counts as passed.
  while (limit > 0 && dovrik_platform_proc_slots_in_use() < limit)
    taken += dovrik_platform_proc_slot_acquire() == 0;
  // Raised after the slots are taken, so that it meets the spawn, which finds none free and would
  // otherwise wait.
  int flag = 1;
  dovrik_interrupt_scope_t bound(&flag);
  const char* argv[] = {"true", nullptr};
  dovrik_proc_t* proc = nullptr;
  const bool refused = limit <= 0 || (dovrik_platform_proc_spawn("true", const_cast<char**>(argv),
                                                                 true, &proc) == -1 &&
                                      errno == EAGAIN && !proc);
  // Returned before the check, so a count other than 0 means that this or an earlier group kept a
  // slot.
  for (; taken > 0; taken--) dovrik_platform_proc_slot_release();
  dovrik_test_ok(refused && dovrik_platform_proc_slots_in_use() == 0,
                 "waiting for a free slot can be interrupted, and all slots come back");
}

}  // namespace

int test_process() {
  // Must equal the number of checks that run; a new row in one of the tables adds one.
  dovrik_test_plan(34);
  // Has to come before the groups that write to children, or a child that stops reading would end
  // the whole test.
  dovrik_platform_signal_install(SIGPIPE, SIG_IGN);  // as the running program has it
  test_captures();
  test_lines();
  test_bidi();
  test_side_by_side();
  test_background();
  test_server_shell();
  test_isolated();

  char text[8];
  int exit_code;
  const char* letters[] = {"sh", "-c", "echo abcdefghijklm; echo x >&2; exit 5", nullptr};
  // The output has 14 bytes with its newline; 7 and the NUL fit. The exit code is still that of
  // the child, and the "x" on the error stream is not in the text.
  dovrik_test_ok(dovrik_platform_run_capture("/bin/sh", const_cast<char**>(letters), text,
                                             sizeof text, &exit_code) == 7 &&
                     !strcmp(text, "abcdefg") && exit_code == 5,
                 "a short buffer keeps the start of the output");
  dovrik_test_ok(dovrik_platform_run_capture("/nonexistent", const_cast<char**>(letters), text,
                                             sizeof text, &exit_code) == -1 &&
                     errno == ENOENT,
                 "a missing program is told");
  const char* fails[] = {"false", nullptr};
  const char* missing[] = {"dovrik-no-such-program", nullptr};
  // 127 is what shells return for a command they can't find.
  dovrik_test_ok(dovrik_platform_run_foreground(const_cast<char**>(fails)) == 1 &&
                     dovrik_platform_run_foreground(const_cast<char**>(missing)) == 127 &&
                     dovrik_platform_run_foreground(nullptr) == -1,
                 "a foreground program returns its exit code");
  // Passed on to kill as -1, group 1 would mean each process that may be signalled. Signal 0 keeps
  // the check harmless.
  dovrik_test_ok(dovrik_platform_pgrp_signal(1, 0) == -1 && errno == EINVAL,
                 "a signal to group 1 does not go to everybody");
  // Last, because its final count also covers the slots of the groups before it.
  test_slots();
  return dovrik_test_done();
}

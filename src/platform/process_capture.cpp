// Reading what children write, under a time limit and the caller's interrupt flag. Both hold until
// the child has been reaped, not only until it has closed its output.
#include <fcntl.h>
#include <poll.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <string_view>

#include "base/io_interrupt.h"
#include "base/utf8.h"
#include "platform/left_jobs.h"
#include "platform/process.h"
#include "platform/shim.h"

namespace {

constexpr int slice_ms = 200;
constexpr size_t chunk_size = 65536;  // what a pipe holds

// How long the child may take and what may stop it.
struct limits_t {
  int64_t deadline;  // 0 without one
  bool check_interrupt;
  mutable int64_t hook_ran_ms = dovrik_platform_monotonic_ms();

  limits_t(int timeout_ms, bool interruptible)
      : deadline(timeout_ms > 0 ? dovrik_platform_monotonic_ms() + timeout_ms : 0),
        check_interrupt(interruptible) {}

  // DOVRIK_PROC_OK with the time to wait before asking again, or why the child must end.
  int check(int* wait_ms) const {
    if (deadline) {
      const int64_t left = deadline - dovrik_platform_monotonic_ms();
      if (left <= 0) return DOVRIK_PROC_TIMEOUT;
      *wait_ms = static_cast<int>(std::min<int64_t>(left, *wait_ms));
    }
    return check_interrupt && dovrik_is_interrupted() ? DOVRIK_PROC_INTERRUPTED : DOVRIK_PROC_OK;
  }
};

// Waits for one slice at most and lets the terminal breathe, also beside a child that never pauses.
// Returns a capture status; *ready tells whether a descriptor has an event.
int wait_slice(struct pollfd* fds, int count, const limits_t& limits, int wait_ms, bool* ready) {
  *ready = false;
  if (const int status = limits.check(&wait_ms)) return status;
  const int events = poll(fds, static_cast<nfds_t>(count), wait_ms);
  if (events < 0 && errno != EINTR) return DOVRIK_PROC_ERROR;
  *ready = events > 0;
  const int64_t now = dovrik_platform_monotonic_ms();
  if (!*ready || now - limits.hook_ran_ms >= slice_ms) {
    dovrik_platform_run_eintr_hook();
    limits.hook_ran_ms = now;
  }
  return DOVRIK_PROC_OK;
}

// Reaps a child that is expected to end by itself. With DOVRIK_PROC_OK, *status is its wait status,
// or -1 when there was nothing to wait for; otherwise it still runs.
int reap_within(int pid, const limits_t& limits, int* status) {
  const dovrik_fd_t process(static_cast<int>(syscall(SYS_pidfd_open, pid, 0)));
  // Without a descriptor to wait on (old kernels), look every few milliseconds.
  const int wait_ms = process ? slice_ms : 5;
  for (;;) {
    const pid_t reaped = waitpid(pid, status, WNOHANG);
    if (reaped > 0) return DOVRIK_PROC_OK;
    if (reaped < 0 && errno != EINTR) {
      *status = -1;
      return DOVRIK_PROC_OK;
    }
    struct pollfd end = {process.get(), POLLIN, 0};
    bool ready;
    if (const int stop = wait_slice(&end, 1, limits, wait_ms, &ready)) return stop;
  }
}

// Gives the group time to clean up. It is done when nobody holds its output open any more.
void ask_to_end(const dovrik_proc_t& proc, int grace_ms) {
  dovrik_platform_pgrp_signal(proc.pid, SIGTERM);
  const limits_t grace(grace_ms, false);
  struct pollfd output = {proc.stdout_fd, POLLIN, 0};
  bool ready;
  while ((output.fd >= 0 || dovrik_platform_proc_alive(proc.pid)) &&
         wait_slice(&output, 1, grace, 5, &ready) == DOVRIK_PROC_OK) {
    char dropped[4096];
    if (ready && read(output.fd, dropped, sizeof dropped) <= 0) output.fd = -1;
  }
}

// After a child that has ended.
void settle_jobs(const dovrik_proc_t& proc, const dovrik_proc_capture_opts_t& opts) {
  struct pollfd output = {proc.stdout_fd, 0, 0};
  if (opts.jobs == DOVRIK_PROC_JOBS_LIVE_ON && poll(&output, 1, 0) == 0)
    dovrik_platform_leave_output(proc.stdout_fd);
  if (opts.jobs != DOVRIK_PROC_JOBS_END) return;
  const std::string commands = dovrik_platform_group_commands(proc.pid);
  if (commands.empty()) return;
  dovrik_platform_pgrp_signal(proc.pid, SIGTERM);
  dovrik_platform_group_await_end(proc.pid, opts.grace_ms);
  if (opts.ended_jobs) *opts.ended_jobs = commands;
}

// Ends a capture: a child that is done is reaped within the limits, otherwise its whole process
// group is killed. Returns the final capture status.
int finish(dovrik_proc_t* proc, int capture_status, const limits_t& limits, int* exit_code,
           const dovrik_proc_capture_opts_t& opts = {}) {
  int result = capture_status;
  if (result == DOVRIK_PROC_OK || result == DOVRIK_PROC_CAPPED) {
    int status;
    const int stop = reap_within(proc->pid, limits, &status);
    if (stop == DOVRIK_PROC_OK) {
      if (exit_code && status >= 0 && WIFEXITED(status)) *exit_code = WEXITSTATUS(status);
      settle_jobs(*proc, opts);
      if (proc->stdout_fd >= 0) close(proc->stdout_fd);
      if (proc->holds_slot) dovrik_platform_proc_slot_release();
      delete proc;
      return result;
    }
    result = stop;
  }
  if (opts.grace_ms > 0) ask_to_end(*proc, opts.grace_ms);
  dovrik_platform_pgrp_signal(proc->pid, SIGKILL);
  dovrik_platform_proc_wait(proc, exit_code);
  return result;
}

// Cuts output into lines for a callback.
class line_cutter_t {
 public:
  line_cutter_t(dovrik_proc_line_fn fn, void* user) : fn_(fn), user_(user) {}

  // False when the callback wants no more.
  bool feed(std::string_view chunk) {
    while (fn_ && !chunk.empty()) {
      const size_t end = chunk.find('\n');
      const std::string_view part = chunk.substr(0, end);
      if (end == chunk.npos) {
        hold(part);
        return true;
      }
      chunk.remove_prefix(end + 1);
      if (held_ == 0) {
        if (fn_(part.data(), std::min(part.size(), sizeof line_), user_) != 0) return false;
        continue;
      }
      hold(part);
      if (!flush()) return false;
    }
    return true;
  }

  // Delivers a line that has no newline yet.
  bool flush() {
    const size_t len = held_;
    held_ = 0;
    return !fn_ || len == 0 || fn_(line_, len, user_) == 0;
  }

 private:
  void hold(std::string_view part) {
    const size_t len = std::min(part.size(), sizeof line_ - held_);
    memcpy(line_ + held_, part.data(), len);
    held_ += len;
  }

  dovrik_proc_line_fn fn_;
  void* user_;
  char line_[4095];
  size_t held_ = 0;
};

// One output of a child on its way into a NUL-terminated buffer.
struct stream_t {
  dovrik_fd_t fd;
  char* buf;
  size_t cap;
  size_t len = 0;
  bool truncated = false;

  void read_some() {
    char chunk[chunk_size];
    const ssize_t n = read(fd.get(), chunk, sizeof chunk);
    if (n < 0 && (errno == EINTR || errno == EAGAIN)) return;
    if (n <= 0) return fd.reset();
    if (cap == 0) return;
    const size_t kept = std::min(static_cast<size_t>(n), cap - 1 - len);
    memcpy(buf + len, chunk, kept);
    len += kept;
    buf[len] = 0;
    truncated |= kept < static_cast<size_t>(n);
  }
};

// What is still to be written to a child.
struct feed_t {
  dovrik_fd_t fd;
  std::string_view rest;

  void write_some() {
    const ssize_t n = write(fd.get(), rest.data(), rest.size());
    if (n < 0 && (errno == EINTR || errno == EAGAIN)) return;
    if (n > 0) rest.remove_prefix(static_cast<size_t>(n));
    if (n <= 0 || rest.empty()) fd.reset();
  }
};

int run_bidi(feed_t& input, stream_t& out, stream_t& err, const limits_t& limits) {
  // The child may stop reading while it writes: never block on its input.
  if (input.fd && fcntl(input.fd.get(), F_SETFL, O_NONBLOCK) != 0) return DOVRIK_PROC_ERROR;
  while (input.fd || out.fd || err.fd) {
    struct pollfd fds[] = {
        {input.fd.get(), POLLOUT, 0}, {out.fd.get(), POLLIN, 0}, {err.fd.get(), POLLIN, 0}};
    bool ready;
    if (const int stop = wait_slice(fds, 3, limits, slice_ms, &ready)) return stop;
    if (!ready) continue;
    if (fds[0].revents & (POLLERR | POLLHUP | POLLNVAL))
      input.fd.reset();
    else if (fds[0].revents)
      input.write_some();
    if (fds[1].revents) out.read_some();
    if (fds[2].revents) err.read_some();
  }
  return DOVRIK_PROC_OK;
}

int run_plain(const dovrik_proc_t& proc, const dovrik_proc_capture_opts_t& opts,
              const limits_t& limits, char* buf, size_t* len) {
  const int fd = proc.stdout_fd;
  const bool awaits_jobs = opts.jobs == DOVRIK_PROC_JOBS_AWAITED;
  line_cutter_t lines(opts.line_fn, opts.user);
  dovrik_program_watch_t program(awaits_jobs ? -1 : proc.pid);
  int result = DOVRIK_PROC_OK;
  for (;;) {
    struct pollfd fds[] = {{fd, POLLIN, 0}, {awaits_jobs ? -1 : program.fd(), POLLIN, 0}};
    bool ready;
    if (const int stop = wait_slice(fds, 2, limits, slice_ms, &ready)) {
      result = stop;
      break;
    }
    if (!awaits_jobs) program.look(ready, fds[1].revents);
    if (!awaits_jobs && program.only_jobs_left()) break;
    if (!fds[0].revents) continue;
    program.note_output();
    char chunk[chunk_size];
    const ssize_t n = read(fd, chunk, sizeof chunk);
    if (n < 0 && errno == EINTR) continue;
    if (n < 0) result = DOVRIK_PROC_ERROR;
    if (n <= 0) break;
    const auto size = static_cast<size_t>(n);
    if (!lines.feed({chunk, size})) return DOVRIK_PROC_STOPPED;
    if (opts.cap == 0) continue;
    const size_t kept = std::min(size, opts.cap - *len);
    memcpy(buf + *len, chunk, kept);
    *len += kept;
    if (kept < size) result = DOVRIK_PROC_CAPPED;
  }
  lines.flush();
  return result;
}

// The child shares our memory as it was, but none of the signal handlers, and none of the pipes
// that other threads are waiting on.
[[noreturn]] void run_isolated_child(dovrik_isolated_fn fn, void* arg, int write_fd) {
  setsid();  // a Ctrl-C is for the parent, which then reports an interrupt and not a crash
  struct sigaction plain = {};
  plain.sa_handler = SIG_DFL;
  for (int sig = 1; sig < NSIG; sig++) sigaction(sig, &plain, nullptr);
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);
  constexpr int answer_fd = 3;
  if (write_fd != answer_fd && dup2(write_fd, answer_fd) < 0) _exit(1);
  closefrom(answer_fd + 1);
  const int result = fn(answer_fd, arg);
  _exit(result < 0 ? 1 : std::min(result, 255));
}

// Reads to the end of what the child writes, keeping the first `cap` bytes.
int read_answer(int fd, const limits_t& limits, char* buf, size_t cap, size_t* len) {
  for (;;) {
    struct pollfd answer = {fd, POLLIN, 0};
    bool ready;
    if (const int stop = wait_slice(&answer, 1, limits, slice_ms, &ready)) return stop;
    if (!ready) continue;
    char chunk[chunk_size];
    const ssize_t n = read(fd, chunk, sizeof chunk);
    if (n < 0 && errno == EINTR) continue;
    if (n <= 0) return n < 0 ? DOVRIK_PROC_ERROR : DOVRIK_PROC_OK;
    const size_t kept = std::min(static_cast<size_t>(n), cap - *len);
    if (kept > 0) memcpy(buf + *len, chunk, kept);
    *len += kept;
  }
}

int isolated_status(int stop, int wait_status) {
  if (stop == DOVRIK_PROC_TIMEOUT) return DOVRIK_ISOLATED_TIMEOUT;
  if (stop == DOVRIK_PROC_INTERRUPTED) return DOVRIK_ISOLATED_INTERRUPTED;
  if (stop != DOVRIK_PROC_OK || wait_status < 0) return DOVRIK_ISOLATED_ERROR;
  if (!WIFEXITED(wait_status)) return DOVRIK_ISOLATED_SIGNALED;
  return WEXITSTATUS(wait_status) ? DOVRIK_ISOLATED_CHILD_FAIL : DOVRIK_ISOLATED_OK;
}

}  // namespace

int dovrik_platform_proc_capture(dovrik_proc_t* proc, const dovrik_proc_capture_opts_t* opts,
                                 char* buf, size_t* out_len, int* exit_code) {
  if (out_len) *out_len = 0;
  if (exit_code) *exit_code = -1;
  if (!proc) return DOVRIK_PROC_ERROR;
  if (!opts || (opts->cap > 0 && !buf) || proc->stdout_fd < 0) {
    dovrik_platform_proc_kill(proc);
    return DOVRIK_PROC_ERROR;
  }
  const limits_t limits(opts->timeout_ms, opts->check_interrupt);
  size_t len = 0;
  const int captured = run_plain(*proc, *opts, limits, buf, &len);
  if (captured == DOVRIK_PROC_CAPPED) len = dovrik_utf8_safe_len_n(buf, len, len);
  if (out_len) *out_len = len;
  return finish(proc, captured, limits, exit_code, *opts);
}

int dovrik_platform_proc_capture_bidi(dovrik_proc_t* proc, const dovrik_proc_io_t* io,
                                      char* out_buf, char* err_buf,
                                      dovrik_proc_bidi_result_t* result, int* exit_code) {
  if (result) *result = {};
  if (exit_code) *exit_code = -1;
  const limits_t limits(io ? io->timeout_ms : 0, io && io->check_interrupt);
  if (!io) return proc ? finish(proc, DOVRIK_PROC_ERROR, limits, nullptr) : DOVRIK_PROC_ERROR;

  feed_t input = {dovrik_fd_t(io->stdin_fd), {}};
  stream_t out = {dovrik_fd_t(io->stdout_fd), out_buf, io->out_cap};
  stream_t err = {dovrik_fd_t(io->stderr_fd), err_buf, io->err_cap};
  if (io->out_cap > 0 && out_buf) *out_buf = 0;
  if (io->err_cap > 0 && err_buf) *err_buf = 0;
  if (!proc) return DOVRIK_PROC_ERROR;
  if ((io->out_cap > 0 && !out_buf) || (io->err_cap > 0 && !err_buf))
    return finish(proc, DOVRIK_PROC_ERROR, limits, nullptr);

  input.rest = io->input;
  if (input.rest.empty()) input.fd.reset();  // the child sees the end of its input at once
  const int captured = run_bidi(input, out, err, limits);
  if (result) *result = {out.len, err.len, out.truncated, err.truncated};
  return finish(proc, captured, limits, exit_code);
}

int dovrik_platform_run_isolated(dovrik_isolated_fn fn, void* arg, int timeout_ms, char* buf,
                                 size_t cap, size_t* out_len, int* status) {
  if (out_len) *out_len = 0;
  if (status) *status = DOVRIK_ISOLATED_ERROR;
  if (!fn || (cap > 0 && !buf)) {
    errno = EINVAL;
    return -1;
  }
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return -1;
  const dovrik_fd_t answer(ends[0]);
  dovrik_fd_t write_end(ends[1]);
  const pid_t pid = fork();
  if (pid < 0) return -1;
  if (pid == 0) run_isolated_child(fn, arg, write_end.get());
  write_end.reset();

  const limits_t limits(timeout_ms, true);
  size_t len = 0;
  int wait_status = -1;
  int stop = read_answer(answer.get(), limits, buf, cap, &len);
  if (stop == DOVRIK_PROC_OK) stop = reap_within(pid, limits, &wait_status);
  if (stop != DOVRIK_PROC_OK) {
    kill(pid, SIGKILL);
    while (waitpid(pid, nullptr, 0) < 0 && errno == EINTR) dovrik_platform_run_eintr_hook();
  }
  if (out_len) *out_len = len;
  if (status) *status = isolated_status(stop, wait_status);
  return 0;
}

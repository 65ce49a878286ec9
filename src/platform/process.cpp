#include "platform/process.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <iterator>
#include <memory>
#include <new>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/io_interrupt.h"
#include "platform/shim.h"
#include "platform/thread.h"

namespace {

int fail(int error) {
  errno = error;
  return -1;
}

// ---- The process-count limiter

struct {
  dovrik_mutex_t* mutex;
  dovrik_cond_t* freed;
  int max;  // 0 or less: no limit
  int in_use;
} limiter;

void limiter_init() {
  limiter.mutex = dovrik_mutex_new(0);
  limiter.freed = dovrik_cond_new(1);
  if (!limiter.mutex || !limiter.freed) return;
  const long processors = std::max(sysconf(_SC_NPROCESSORS_ONLN), 1L);
  limiter.max = static_cast<int>(std::clamp(4 * processors, 4L, 32L));
  const char* wish = getenv("DOVRIK_MAX_PROCESSES");
  if (!wish || !*wish) return;
  const long max = std::clamp(strtol(wish, nullptr, 10), -1L, 1'000'000L);
  if (max >= 0) limiter.max = static_cast<int>(max);
}

// A slot that goes back unless the spawn succeeds.
class slot_t {
 public:
  ~slot_t() {
    if (held_) dovrik_platform_proc_slot_release();
  }
  bool acquire() { return held_ = dovrik_platform_proc_slot_acquire() == 0; }
  void keep() { held_ = false; }

 private:
  bool held_ = false;
};

// ---- Spawning through descriptor actions, applied in the child in order

enum { DUPLICATE, OPEN, CLOSE, CLOSE_FROM };

struct dovrik_spawn_action_t {
  int kind;
  int fd;         // duplicated or closed; the first one closed
  int target_fd;  // where a duplicate or an opened file lands
  const char* path;
  int oflags;
  mode_t mode;
};

constexpr dovrik_spawn_action_t stdin_null = {OPEN, 0, 0, "/dev/null", O_RDONLY, 0};
constexpr dovrik_spawn_action_t stdout_null = {OPEN, 0, 1, "/dev/null", O_WRONLY, 0};
constexpr dovrik_spawn_action_t stderr_null = {OPEN, 0, 2, "/dev/null", O_WRONLY, 0};

constexpr dovrik_spawn_action_t duplicate(int from, int to) {
  return {DUPLICATE, from, to, nullptr, 0, 0};
}

struct spawn_plan_t {
  posix_spawn_file_actions_t actions;
  posix_spawnattr_t attributes;

  // Default signal actions and an open mask: what we ignore or block is no business of a child.
  explicit spawn_plan_t(short group_flag) {
    posix_spawn_file_actions_init(&actions);
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, static_cast<short>(group_flag | POSIX_SPAWN_SETSIGDEF |
                                                             POSIX_SPAWN_SETSIGMASK));
    sigset_t signals;
    sigfillset(&signals);
    posix_spawnattr_setsigdefault(&attributes, &signals);
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes, &signals);
  }
  ~spawn_plan_t() {
    posix_spawn_file_actions_destroy(&actions);
    posix_spawnattr_destroy(&attributes);
  }
  spawn_plan_t(const spawn_plan_t&) = delete;
  spawn_plan_t& operator=(const spawn_plan_t&) = delete;

  int add(const dovrik_spawn_action_t& a) {
    switch (a.kind) {
      case DUPLICATE:
        return posix_spawn_file_actions_adddup2(&actions, a.fd, a.target_fd);
      case OPEN:
        return posix_spawn_file_actions_addopen(&actions, a.target_fd, a.path, a.oflags, a.mode);
      case CLOSE:
        return posix_spawn_file_actions_addclose(&actions, a.fd);
      default:
        return posix_spawn_file_actions_addclosefrom_np(&actions, a.fd);
    }
  }
};

int dovrik_platform_spawn_actions(const char* path, char* const* argv, bool use_path,
                                  const dovrik_proc_opts_t& opts,
                                  std::span<const dovrik_spawn_action_t> actions, int* pid) {
  spawn_plan_t plan(POSIX_SPAWN_SETSID);
  for (const auto& action : actions)
    if (const int error = plan.add(action)) return fail(error);
  for (const dovrik_fd_t& fd : opts.kept)  // to itself: it is no longer close-on-exec there
    if (const int error = plan.add(duplicate(fd.get(), fd.get()))) return fail(error);
  if (opts.cwd)
    if (const int error = posix_spawn_file_actions_addchdir_np(&plan.actions, opts.cwd))
      return fail(error);
  const auto spawn = use_path ? posix_spawnp : posix_spawn;
  char* const* environment = opts.envp ? opts.envp : environ;
  pid_t child;
  if (const int error = spawn(&child, path, &plan.actions, &plan.attributes, argv, environment))
    return fail(error);
  *pid = child;
  return 0;
}

// Both ends are close-on-exec, so no child spawned meanwhile by another thread keeps one open.
struct pipe_t {
  dovrik_fd_t read_end, write_end;

  bool open() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return false;
    read_end.reset(ends[0]);
    write_end.reset(ends[1]);
    return true;
  }
};

int exit_code_of(int status) {
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// A child whose output we read; without a slot.
int spawn_piped(const char* path, char* const* argv, bool use_path, const dovrik_proc_opts_t& opts,
                dovrik_proc_t** out) {
  std::unique_ptr<dovrik_proc_t> proc(new (std::nothrow) dovrik_proc_t{-1, -1, false});
  if (!proc) return fail(ENOMEM);
  pipe_t output;
  if (!output.open()) return -1;
  const dovrik_spawn_action_t actions[] = {stdin_null, duplicate(output.write_end.get(), 1),
                                           opts.stderr_mode == 1 ? duplicate(1, 2) : stderr_null};
  const size_t count = opts.stderr_mode == 2 ? 2 : 3;
  if (dovrik_platform_spawn_actions(path, argv, use_path, opts, std::span(actions, count),
                                    &proc->pid) != 0)
    return -1;
  proc->stdout_fd = output.read_end.release();
  *out = proc.release();
  return 0;
}

// The environment with the named variables added, or put in place of what they were.
std::vector<std::string> extended_environment(const char** names, const char** values,
                                              size_t count) {
  std::vector<std::string> entries;
  for (char** e = environ; e && *e; e++) entries.emplace_back(*e);
  if (!names || !values) return entries;
  for (size_t i = 0; i < count; i++) {
    if (!names[i] || !*names[i] || !values[i]) continue;
    const std::string prefix = std::string(names[i]) + "=";
    std::erase_if(entries, [&](const std::string& e) { return e.starts_with(prefix); });
    entries.push_back(prefix + values[i]);
  }
  return entries;
}

// ---- The foreground job

// Stops this process and the rest of its job as Ctrl-Z would, until the shell puts it into the
// foreground again. Where no shell could do that (an orphaned group) it returns at once.
void suspend_job(int own_group) {
  struct sigaction stop_action = {}, previous;
  stop_action.sa_handler = SIG_DFL;
  sigaction(SIGTSTP, &stop_action, &previous);
  int foreground;
  do {
    kill(0, SIGTSTP);
    foreground = tcgetpgrp(STDIN_FILENO);
  } while (foreground >= 0 && foreground != own_group);
  sigaction(SIGTSTP, &previous, nullptr);
}

// Waits for the job `pid`. When the user suspends it, everything up to the shell is suspended.
int wait_foreground(int pid, bool on_terminal) {
  const int own_group = getpgrp();
  for (;;) {
    int status;
    if (waitpid(pid, &status, on_terminal ? WUNTRACED : 0) < 0) {
      if (errno == EINTR) continue;
      return -1;
    }
    if (!WIFSTOPPED(status)) return exit_code_of(status);
    tcsetpgrp(STDIN_FILENO, own_group);
    suspend_job(own_group);
    tcsetpgrp(STDIN_FILENO, pid);
    kill(-pid, SIGCONT);
  }
}

int spawn_foreground(char* const* argv, bool on_terminal) {
  spawn_plan_t plan(POSIX_SPAWN_SETPGROUP);
  if (on_terminal)
    if (const int error = posix_spawn_file_actions_addtcsetpgrp_np(&plan.actions, STDIN_FILENO))
      return fail(error);
  pid_t pid;
  const int error = posix_spawnp(&pid, argv[0], &plan.actions, &plan.attributes, argv, environ);
  if (error == EAGAIN || error == ENOMEM) return fail(error);
  if (error) return 127;  // what a shell says of a program that it can't execute
  return wait_foreground(pid, on_terminal);
}

}  // namespace

int dovrik_platform_proc_limit() {
  static pthread_once_t once = PTHREAD_ONCE_INIT;
  dovrik_thread_once(&once, limiter_init);
  return limiter.max;
}

int dovrik_platform_proc_slots_in_use() {
  if (dovrik_platform_proc_limit() <= 0) return 0;
  dovrik_mutex_scope_t lock(limiter.mutex);
  return limiter.in_use;
}

int dovrik_platform_proc_slot_acquire() {
  if (dovrik_platform_proc_limit() <= 0) return 0;
  dovrik_mutex_scope_t lock(limiter.mutex);
  while (limiter.in_use >= limiter.max) {
    if (dovrik_is_interrupted()) return -1;
    struct timespec recheck;
    dovrik_deadline_set(&recheck, 1000);
    dovrik_cond_timedwait(limiter.freed, limiter.mutex, &recheck);
  }
  limiter.in_use++;
  return 0;
}

void dovrik_platform_proc_slot_release() {
  if (dovrik_platform_proc_limit() <= 0) return;
  dovrik_mutex_scope_t lock(limiter.mutex);
  if (limiter.in_use > 0) limiter.in_use--;
  dovrik_cond_signal(limiter.freed);
}

int dovrik_platform_proc_spawn_opts(const char* path, char* const* argv, bool use_path,
                                    const dovrik_proc_opts_t* opts, dovrik_proc_t** out) {
  if (!path || !argv || !out) return fail(EINVAL);
  *out = nullptr;
  slot_t slot;
  if (!slot.acquire()) return fail(EAGAIN);
  if (spawn_piped(path, argv, use_path, opts ? *opts : dovrik_proc_opts_t{}, out) != 0) return -1;
  (*out)->holds_slot = true;
  slot.keep();
  return 0;
}

int dovrik_platform_proc_spawn(const char* path, char* const* argv, bool use_path,
                               dovrik_proc_t** out) {
  return dovrik_platform_proc_spawn_opts(path, argv, use_path, nullptr, out);
}

int dovrik_platform_proc_spawn_bidi(const char* path, char* const* argv, bool use_path,
                                    const dovrik_proc_opts_t* opts, dovrik_proc_t** out,
                                    int* stdin_w, int* stdout_r, int* stderr_r, int* pid) {
  if (!path || !argv || !out || !stdin_w || !stdout_r || !stderr_r || !pid) return fail(EINVAL);
  *out = nullptr;
  *stdin_w = *stdout_r = *stderr_r = *pid = -1;
  slot_t slot;
  if (!slot.acquire()) return fail(EAGAIN);
  std::unique_ptr<dovrik_proc_t> proc(new (std::nothrow) dovrik_proc_t{-1, -1, true});
  if (!proc) return fail(ENOMEM);
  pipe_t input, output, errors;
  if (!input.open() || !output.open() || !errors.open()) return -1;
  const dovrik_spawn_action_t actions[] = {duplicate(input.read_end.get(), 0),
                                           duplicate(output.write_end.get(), 1),
                                           duplicate(errors.write_end.get(), 2)};
  if (dovrik_platform_spawn_actions(path, argv, use_path, opts ? *opts : dovrik_proc_opts_t{},
                                    actions, &proc->pid) != 0)
    return -1;
  *stdin_w = input.write_end.release();
  *stdout_r = output.read_end.release();
  *stderr_r = errors.read_end.release();
  *pid = proc->pid;
  slot.keep();
  *out = proc.release();
  return 0;
}

int dovrik_platform_proc_spawn_bg(const char* path, char* const* argv, bool use_path,
                                  const dovrik_proc_opts_t* opts, const char* log_path, bool append,
                                  bool keep_stdin, int* stdin_w, int* pid) {
  if (stdin_w) *stdin_w = -1;
  if (pid) *pid = -1;
  if (!path || !argv || !log_path || !pid || (keep_stdin && !stdin_w)) return fail(EINVAL);
  pipe_t input;
  if (keep_stdin && !input.open()) return -1;
  const dovrik_spawn_action_t actions[] = {
      keep_stdin ? duplicate(input.read_end.get(), 0) : stdin_null,
      {OPEN, 0, 1, log_path, O_WRONLY | O_NOFOLLOW | (append ? O_APPEND : O_TRUNC), 0},
      duplicate(1, 2)};
  if (dovrik_platform_spawn_actions(path, argv, use_path, opts ? *opts : dovrik_proc_opts_t{},
                                    actions, pid) != 0)
    return -1;
  if (keep_stdin) *stdin_w = input.write_end.release();
  return 0;
}

int dovrik_platform_proc_spawn_sh(const char* command, const char** env_names,
                                  const char** env_values, size_t env_count, int* pid, int* stdin_w,
                                  int* stdout_r) {
  if (!command || !pid || !stdin_w || !stdout_r) return fail(EINVAL);
  pipe_t input, output;
  if (!input.open() || !output.open()) return -1;
  auto entries = extended_environment(env_names, env_values, env_count);
  std::vector<char*> envp;
  for (auto& entry : entries) envp.push_back(entry.data());
  envp.push_back(nullptr);
  const char* const argv[] = {"sh", "-c", command, nullptr};
  const dovrik_spawn_action_t actions[] = {duplicate(input.read_end.get(), 0),
                                           duplicate(output.write_end.get(), 1),
                                           stderr_null,
                                           {CLOSE_FROM, 3, 0, nullptr, 0, 0}};
  if (dovrik_platform_spawn_actions("/bin/sh", const_cast<char* const*>(argv), false,
                                    {.stderr_mode = 0, .envp = envp.data(), .cwd = nullptr},
                                    actions, pid) != 0)
    return -1;
  *stdin_w = input.write_end.release();
  *stdout_r = output.read_end.release();
  return 0;
}

int dovrik_platform_run_foreground(char* const* argv) {
  if (!argv || !argv[0]) return fail(EINVAL);
  if (!isatty(STDIN_FILENO)) return spawn_foreground(argv, false);
  if (tcgetpgrp(STDIN_FILENO) != getpgrp()) {
    fputs(
        "dovrik: cannot launch editor — dovrik is not the controlling terminal's foreground "
        "process group.  Bring dovrik to the foreground (e.g. `fg`) and try again.\n",
        stderr);
    return fail(EPERM);
  }
  // Taking the terminal back from the background would stop us otherwise.
  struct sigaction ignore = {}, previous_ttou, previous_ttin;
  ignore.sa_handler = SIG_IGN;
  sigaction(SIGTTOU, &ignore, &previous_ttou);
  sigaction(SIGTTIN, &ignore, &previous_ttin);
  const int result = spawn_foreground(argv, true);
  const int error = errno;
  tcsetpgrp(STDIN_FILENO, getpgrp());
  sigaction(SIGTTOU, &previous_ttou, nullptr);
  sigaction(SIGTTIN, &previous_ttin, nullptr);
  errno = error;
  return result;
}

int dovrik_platform_proc_stdout_fd(const dovrik_proc_t* proc) {
  return proc ? proc->stdout_fd : -1;
}

int dovrik_platform_proc_wait(dovrik_proc_t* proc, int* exit_code) {
  if (exit_code) *exit_code = -1;
  if (!proc) return fail(EINVAL);
  if (proc->stdout_fd >= 0) close(proc->stdout_fd);
  int status, result;
  do {
    result = waitpid(proc->pid, &status, 0);
  } while (result < 0 && errno == EINTR);
  const int error = errno;
  if (exit_code && result > 0) *exit_code = exit_code_of(status);
  if (proc->holds_slot) dovrik_platform_proc_slot_release();
  delete proc;
  return result > 0 ? 0 : fail(error);
}

void dovrik_platform_proc_kill(dovrik_proc_t* proc) {
  if (!proc) return;
  dovrik_platform_proc_signal(proc->pid, SIGKILL);
  dovrik_platform_proc_wait(proc, nullptr);
}

void dovrik_platform_leave_output(int fd) {
  const char* const argv[] = {"sh", "-c", "cat <&3 &", nullptr};
  const dovrik_spawn_action_t actions[] = {duplicate(fd, 3), stdin_null, stdout_null, stderr_null};
  int pid;
  if (dovrik_platform_spawn_actions("/bin/sh", const_cast<char* const*>(argv), false, {}, actions,
                                    &pid) == 0)
    while (waitpid(pid, nullptr, 0) < 0 && errno == EINTR) {
    }
}

int dovrik_platform_proc_signal(int pid, int sig) {
  return pid > 0 ? kill(pid, sig) : fail(EINVAL);
}

int dovrik_platform_pgrp_signal(int pgrp, int sig) {
  return pgrp > 1 ? kill(-pgrp, sig) : fail(EINVAL);  // -1 would mean every process there is
}

int dovrik_platform_proc_poll(int pid, int* exit_code, int* signaled) {
  if (exit_code) *exit_code = -1;
  if (signaled) *signaled = 0;
  if (pid <= 0) return -EINVAL;
  int status, result;
  do {
    result = waitpid(pid, &status, WNOHANG);
  } while (result < 0 && errno == EINTR);
  if (result <= 0) return result < 0 ? -errno : 0;
  if (exit_code) *exit_code = exit_code_of(status);
  if (signaled && WIFSIGNALED(status)) *signaled = WTERMSIG(status);
  return 1;
}

int dovrik_platform_run_capture(const char* path, char* const* argv, char* buf, size_t cap,
                                int* exit_code) {
  if (exit_code) *exit_code = -1;
  if (!buf || cap == 0) return -1;
  buf[0] = 0;
  if (!path || !argv) return fail(EINVAL);
  dovrik_proc_t* proc;
  if (spawn_piped(path, argv, false, {}, &proc) != 0) return -1;
  const dovrik_proc_capture_opts_t opts = {cap - 1, 0, false, nullptr, nullptr};
  size_t len;
  const int status = dovrik_platform_proc_capture(proc, &opts, buf, &len, exit_code);
  buf[len] = 0;
  return status < 0 ? -1 : static_cast<int>(len);
}

/*
 * Tracks background processes in one fixed array behind a mutex. A process enters through track,
 * may be given an input pipe by set_stdin, and is addressed by its pid from then on. Calls that
 * depend on whether it still runs first let reap store the exit status of ended ones in their
 * entries. An entry leaves the array through evict, when a new one needs the place, and its log
 * and pipe go with it. Since evict moves the entries, callers get copies and no pointers.
 */
#include "packs/commands/bgproc.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <mutex>

#include "base/io_interrupt.h"
#include "platform/process.h"
#include "platform/shim.h"
#include "tools/tool_registry.h"

namespace {

constexpr size_t max_entries = 64;

// exit_code and signal mean something once reaped is set; until then they hold the zeros from
// track.
struct dovrik_bgproc_entry_t {
  int pid;
  bool in_sandbox;
  bool reaped;
  int exit_code;
  int signal;
  int64_t start_ms;
  int stdin_fd;  // -1: none
  char command[256];
  char log_path[512];
};

// In the order of their start. Nobody waits while holding the lock, but at our end.
std::mutex lock;
dovrik_bgproc_entry_t entries[max_entries];
// The used entries are the first entry_count ones, without gaps.
size_t entry_count;
int owner;  // forked children inherit the table, but not the duty to tidy up

dovrik_bgproc_entry_t* end_of_entries() {
  return entries + entry_count;
}

// The newest process with that id: an ended one may have had it before.
dovrik_bgproc_entry_t* find(int pid) {
  // The comparison sees the pointer before its decrement, so an empty table ends the loop at once;
  // with two entries the body sees index 1, then 0.
  for (auto* entry = end_of_entries(); entry-- != entries;)
    if (entry->pid == pid) return entry;
  return nullptr;
}

// Signal 0 delivers nothing and just tests for existence. An ended process that nobody has waited
// for still passes that test, so callers run reap first. A reaped pid may already belong to a
// stranger, hence the check of the flag before the probe.
bool is_alive(const dovrik_bgproc_entry_t& entry) {
  return !entry.reaped && dovrik_platform_proc_signal(entry.pid, 0) == 0;
}

// Resetting to -1 makes a second call harmless; otherwise it could close an unrelated file that
// got the same number.
void close_stdin(dovrik_bgproc_entry_t& entry) {
  if (entry.stdin_fd >= 0) close(entry.stdin_fd);
  entry.stdin_fd = -1;
}

void tidy_up(dovrik_bgproc_entry_t& entry) {
  if (*entry.log_path) unlink(entry.log_path);
  close_stdin(entry);
}

// They die with us anyway, but late: when what guards the project from them is gone already.
void end_sandboxed() {
  constexpr int patience_ms = 500;
  // One deadline for the whole group: the wait is about 500 ms in total, not for each process.
  const int64_t deadline = dovrik_platform_monotonic_ms() + patience_ms;
  const auto for_each_one = [](auto fn) {  // also the dead, which nobody has reaped since
    for (auto* entry = entries; entry != end_of_entries(); entry++)
      if (entry->in_sandbox && is_alive(*entry)) fn(entry->pid);
  };
  // Everyone is killed before anyone is waited for, so that they die side by side within the
  // shared time.
  for_each_one([](int pid) { dovrik_platform_pgrp_signal(pid, SIGKILL); });
  for_each_one([deadline](int pid) {
    while (dovrik_platform_monotonic_ms() < deadline && dovrik_platform_group_lives(pid))
      poll(nullptr, 0, 5);
  });
}

void reap() {
  for (auto* entry = entries; entry != end_of_entries(); entry++)
    if (!entry->reaped &&
        dovrik_platform_proc_poll(entry->pid, &entry->exit_code, &entry->signal) == 1)
      entry->reaped = true;
}

// Forgets the reaped entry with the smallest start time. False means that no entry is reaped and
// the table stays as it was.
bool evict() {
  reap();
  dovrik_bgproc_entry_t* oldest = nullptr;
  for (auto* entry = entries; entry != end_of_entries(); entry++)
    if (entry->reaped && (!oldest || entry->start_ms < oldest->start_ms)) oldest = entry;
  if (!oldest) return false;
  // Must come before the move, which overwrites this entry and with it the path and the
  // descriptor.
  tidy_up(*oldest);
  // Closing the gap keeps the order of start: with five entries and the oldest at index 1, those
  // at 2 to 4 move to 1 to 3. Pointers from find don't survive this.
  std::move(oldest + 1, end_of_entries(), oldest);
  entry_count--;
  return true;
}

// Evicts just when the table is full, so ended processes stay visible as long as there are free
// places.
bool has_room() {
  return entry_count < max_entries || evict();
}

void dovrik_bgproc_fill_status(const dovrik_bgproc_entry_t& entry, dovrik_bgproc_status_t* out) {
  *out = {};
  out->pid = entry.pid;
  out->start_ms = entry.start_ms;
  // Goes on growing after the process has ended, as no end time is kept.
  out->elapsed_ms = dovrik_platform_monotonic_ms() - entry.start_ms;
  out->alive = is_alive(entry);
  out->reaped = entry.reaped;
  out->exit_code = entry.exit_code;
  out->signal = entry.signal;
  struct stat log;
  // Without a log, or when it can't be examined, the size stays 0 from the reset above.
  if (*entry.log_path && stat(entry.log_path, &log) == 0) out->output_bytes = log.st_size;
  std::copy(std::begin(entry.command), std::end(entry.command), out->command);
  std::copy(std::begin(entry.log_path), std::end(entry.log_path), out->log_path);
}

// A descriptor of the caller's own for the input of a live process, so that nobody can close it
// meanwhile. A negative code otherwise.
int borrow_stdin(int pid) {
  const std::lock_guard hold(lock);
  reap();
  const auto* entry = find(pid);
  if (!entry || !is_alive(*entry)) return -ENOENT;
  if (entry->stdin_fd < 0) return -ENOSTR;
  // At least 3, to keep clear of the standard streams, and closed on exec, so that no program
  // started meanwhile holds the pipe open. The duplicate shares the O_NONBLOCK flag that set_stdin
  // set.
  const int fd = fcntl(entry->stdin_fd, F_DUPFD_CLOEXEC, 3);
  return fd < 0 ? -errno : fd;
}

}  // namespace

// A promise for the moment, not a reservation: the lock is released on return, and track looks
// again for itself.
bool dovrik_bgproc_has_room() {
  const std::lock_guard hold(lock);
  return has_room();
}

int dovrik_bgproc_track(int pid, const char* command, const char* log_path,
                        const dovrik_tool_ctx_t* ctx, bool in_sandbox) {
  if (pid < 1) return -EINVAL;
  {
    // The block ends the lock before the progress line below is printed.
    const std::lock_guard hold(lock);
    if (has_room()) {
      if (!owner) atexit(dovrik_bgproc_cleanup_at_exit);
      owner = getpid();
      auto& entry = entries[entry_count++];
      entry = {};
      entry.pid = pid;
      entry.in_sandbox = in_sandbox;
      entry.start_ms = dovrik_platform_monotonic_ms();
      // The zero from the reset would be a valid descriptor, and close_stdin would then close our
      // own standard input.
      entry.stdin_fd = -1;
      snprintf(entry.command, sizeof entry.command, "%s", command ? command : "");
      snprintf(entry.log_path, sizeof entry.log_path, "%s", log_path ? log_path : "");
      return 0;
    }
  }
  dovrik_tools_progress_printf(ctx,
                               "dovrik: bg process tracker full (limit %zu, no reaped slots to "
                               "evict); PID %d will not be tracked.",
                               max_entries, pid);
  return -ENOSPC;
}

// On success the table owns fd and closes it later; after an error it still belongs to the caller.
// An earlier pipe of the process is closed.
int dovrik_bgproc_set_stdin(int pid, int fd) {
  if (pid <= 0 || fd < 0) return -EINVAL;
  const std::lock_guard hold(lock);
  auto* entry = find(pid);
  if (!entry) return -ENOENT;
  close_stdin(*entry);
  fcntl(fd, F_SETFL, O_NONBLOCK);  // a process that never reads must not stop us
  entry->stdin_fd = fd;
  return 0;
}

void dovrik_bgproc_cleanup_at_exit() {
  // A forked child inherits the exit handler as well; without this test it would delete the logs
  // and kill the processes of its parent.
  if (owner != getpid()) return;
  const std::lock_guard hold(lock);
  reap();
  end_sandboxed();
  std::for_each(entries, end_of_entries(), tidy_up);
}

size_t dovrik_bgproc_count() {
  const std::lock_guard hold(lock);
  return entry_count;
}

size_t dovrik_bgproc_live_count() {
  return dovrik_bgproc_live_pids(nullptr, 0);
}

size_t dovrik_bgproc_live_pids(int* out, size_t max) {
  const std::lock_guard hold(lock);
  reap();
  size_t count = 0;
  for (const auto* entry = entries; entry != end_of_entries(); entry++) {
    if (!is_alive(*entry)) continue;
    if (out && count < max) out[count] = entry->pid;
    count++;
  }
  // With five alive, a max of 3 stores and returns 3, while a max of 0 returns 5, which is what
  // live_count relies on.
  return max ? std::min(count, max) : count;
}

int dovrik_bgproc_snapshot(int pid, dovrik_bgproc_status_t* out) {
  if (pid < 1 || !out) return -EINVAL;
  const std::lock_guard hold(lock);
  reap();
  const auto* entry = find(pid);
  if (!entry) return -ENOENT;
  dovrik_bgproc_fill_status(*entry, out);
  return 0;
}

// Oldest first; when more than max are tracked, the newest are left out.
size_t dovrik_bgproc_snapshot_all(dovrik_bgproc_status_t* out, size_t max) {
  const std::lock_guard hold(lock);
  reap();
  const size_t count = std::min(entry_count, max);
  for (size_t i = 0; i < count; i++) dovrik_bgproc_fill_status(entries[i], &out[i]);
  return count;
}

int dovrik_bgproc_signal(int pid, int sig) {
  constexpr int offered[] = {SIGHUP, SIGINT, SIGQUIT, SIGKILL, SIGUSR1, SIGUSR2, SIGTERM, SIGCONT};
  if (pid <= 0 || std::find(std::begin(offered), std::end(offered), sig) == std::end(offered))
    return -EINVAL;
  const std::lock_guard hold(lock);
  // Marks those that have ended, so that the signal can't reach a stranger with a reused pid.
  reap();
  const auto* entry = find(pid);
  if (!entry || !is_alive(*entry)) return -ENOENT;
  // Many a shell stays between us and the command, and passes nothing on: the command would go on.
  const bool for_command = sig == SIGHUP || sig == SIGUSR1 || sig == SIGUSR2;
  if ((for_command ? dovrik_platform_command_signal : dovrik_platform_pgrp_signal)(pid, sig) != 0)
    return -errno;
  // A process that died of the signal at once is recorded as ended right here.
  reap();
  return 0;
}

ssize_t dovrik_bgproc_write_stdin(int pid, const char* data, size_t len) {
  constexpr int slice_ms = 100, patience_ms = 5000;
  if (pid <= 0) return -EINVAL;
  const int borrowed = borrow_stdin(pid);
  if (borrowed < 0) return borrowed;
  const dovrik_fd_t pipe(borrowed);
  size_t done = 0;
  int error = 0;
  // The lock isn't held while writing. waited_ms counts the time without progress: any written
  // byte resets it, and 50 empty slices of 100 ms in a row end the attempt.
  for (int waited_ms = 0; done < len && !error;) {
    const ssize_t n = write(pipe.get(), data + done, len - done);
    if (n > 0) {
      done += size_t(n);
      waited_ms = 0;
    } else if (n < 0 && errno == EAGAIN) {
      pollfd room = {pipe.get(), POLLOUT, 0};
      if (dovrik_is_interrupted())
        error = EINTR;
      else if (waited_ms >= patience_ms)
        error = ETIMEDOUT;
      else if (poll(&room, 1, slice_ms) == 0)
        waited_ms += slice_ms;
      dovrik_platform_run_eintr_hook();
    } else if (n == 0 || errno != EINTR) {
      error = n == 0 ? EIO : errno;
    }
  }
  // The reader is gone, so the pipe is dropped and a later write is refused without trying.
  if (error == EPIPE) dovrik_bgproc_close_stdin(pid);
  // Progress outweighs the error: 4096 of 10000 bytes before a timeout return 4096, none at all
  // return -ETIMEDOUT. An empty input returns 0.
  return done || !error ? ssize_t(done) : -error;
}

// The process sees the end of its input once the last copy is closed, so a write still under way
// in another thread delays it.
int dovrik_bgproc_close_stdin(int pid) {
  if (pid <= 0) return -EINVAL;
  const std::lock_guard hold(lock);
  auto* entry = find(pid);
  if (!entry || entry->stdin_fd < 0) return -ENOENT;
  close_stdin(*entry);
  return 0;
}

// The exit status is read for reaped processes alone. "gone" is one that can't be reached though
// its status was never collected.
void dovrik_bgproc_state_word(const dovrik_bgproc_status_t* status, char out[32]) {
  if (!status->reaped)
    snprintf(out, 32, "%s", status->alive ? "alive" : "gone");
  else if (status->signal)
    snprintf(out, 32, "killed(sig %d)", status->signal);
  else
    snprintf(out, 32, "exited(%d)", status->exit_code);
}

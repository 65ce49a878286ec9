#include "platform/left_jobs.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <csignal>
#include <cstdio>

#include "base/utf8.h"
#include "platform/dir.h"
#include "platform/process.h"

namespace {

// A job may go on writing for a moment, but not pause or linger.
constexpr int quiet_ms = 200, linger_ms = 2000;

int64_t now() {
  return dovrik_platform_monotonic_ms();
}

// Leaves the process as it is: while nobody waits for it, its group id can't be taken by others.
bool has_exited(int pid) {
  siginfo_t info = {};
  return waitid(P_PID, id_t(pid), &info, WEXITED | WNOHANG | WNOWAIT) != 0 || info.si_pid != 0;
}

std::string read_proc(const char* pid, const char* file) {
  std::string text;
  char path[64];
  snprintf(path, sizeof path, "/proc/%s/%s", pid, file);
  const dovrik_fd_t fd(open(path, O_RDONLY | O_CLOEXEC));
  char block[512];
  const ssize_t n = fd ? read(fd.get(), block, sizeof block) : 0;
  return std::string(block, size_t(std::max<ssize_t>(n, 0)));
}

// Of a process that is no zombie.
int group_of(const char* pid) {
  const std::string stat = read_proc(pid, "stat");
  const size_t name_end = stat.rfind(')');  // the name may hold anything
  char state;
  int parent, group;
  return name_end != stat.npos &&
                 sscanf(stat.c_str() + name_end + 1, " %c %d %d", &state, &parent, &group) == 3 &&
                 state != 'Z'
             ? group
             : 0;
}

}  // namespace

dovrik_program_watch_t::dovrik_program_watch_t(int pid)
    : pid_(pid), process_(int(syscall(SYS_pidfd_open, pid, 0))) {}

int dovrik_program_watch_t::wait_ms(int slice_ms, bool output_open) const {
  return output_open || process_ ? slice_ms : std::min(slice_ms, 5);
}

void dovrik_program_watch_t::look(int events, short revents) {
  idle_ = events == 0;
  if (!ended_ms_ && (events <= 0 || revents) && has_exited(pid_)) ended_ms_ = now();
}

void dovrik_program_watch_t::note_output() {
  output_ms_ = now();
  if (ended_ms_) late_reads_++;
}

// Time alone proves nothing: we may have been stopped ourselves. What the program wrote is read
// once the pipes are empty or have been read several times since.
bool dovrik_program_watch_t::only_jobs_left() const {
  return ended_ms_ && ((idle_ && now() - std::max(ended_ms_, output_ms_) >= quiet_ms) ||
                       (late_reads_ > 4 && now() - ended_ms_ >= linger_ms));
}

std::string dovrik_platform_group_commands(int pgrp) {
  constexpr size_t most = 5, longest = 80;
  std::string text;
  size_t count = 0;
  dovrik_platform_dir_t processes("/proc");
  while (const auto* entry = processes.next()) {
    if (!isdigit(static_cast<unsigned char>(*entry->name)) || group_of(entry->name) != pgrp)
      continue;
    char program;
    const std::string link = std::string("/proc/") + entry->name + "/exe";
    if (readlink(link.c_str(), &program, 1) < 0 && errno == ENOENT) continue;  // about to be gone
    if (++count > most) continue;
    std::string command = read_proc(entry->name, "cmdline");
    if (command.empty()) command = read_proc(entry->name, "comm");  // about to start its program
    while (command.ends_with('\0') || command.ends_with('\n')) command.pop_back();
    std::replace_if(
        command.begin(), command.end(), [](unsigned char c) { return c < ' '; }, ' ');
    if (command.size() > longest)
      command.replace(dovrik_utf8_safe_len(command.c_str(), longest), command.npos, "…");
    text += (text.empty() ? "" : ", ") + command + " (PID " + entry->name + ")";
  }
  if (count > most) text += " and " + std::to_string(count - most) + " more";
  return text;
}

bool dovrik_platform_group_lives(int pgrp) {
  dovrik_platform_dir_t processes("/proc");
  while (const auto* entry = processes.next())
    if (isdigit(static_cast<unsigned char>(*entry->name)) && group_of(entry->name) == pgrp)
      return true;
  return false;
}

void dovrik_platform_group_await_end(int pgrp, int grace_ms) {
  for (const int64_t patience = now() + grace_ms; dovrik_platform_pgrp_signal(pgrp, 0) == 0;) {
    if (now() >= patience) {
      dovrik_platform_pgrp_signal(pgrp, SIGKILL);
      break;
    }
    poll(nullptr, 0, 5);
  }
}

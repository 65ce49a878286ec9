#include "platform/left_jobs.h"

#include <poll.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>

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

void dovrik_platform_group_await_end(int pgrp, int grace_ms) {
  for (const int64_t patience = now() + grace_ms; dovrik_platform_pgrp_signal(pgrp, 0) == 0;) {
    if (now() >= patience) {
      dovrik_platform_pgrp_signal(pgrp, SIGKILL);
      break;
    }
    poll(nullptr, 0, 5);
  }
}

// What /proc tells about a single process.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "platform/process.h"
#include "platform/shim.h"
#include "platform/sysinfo.h"

namespace {

// Reads the start of a file of /proc/<pid>. Returns its length or a negative errno.
ssize_t read_proc_file(int pid, const char* name, char* buf, size_t cap) {
  char path[64];
  snprintf(path, sizeof path, "/proc/%d/%s", pid, name);
  const dovrik_fd_t file(open(path, O_RDONLY | O_CLOEXEC));
  if (!file) {
    if (errno != ENOENT) return -errno;
    return access("/proc/self/stat", F_OK) == 0 ? -ESRCH : -ENOSYS;
  }
  size_t len = 0;
  while (len < cap - 1) {
    const ssize_t n = read(file.get(), buf + len, cap - 1 - len);
    if (n < 0 && errno == EINTR) continue;
    if (n < 0) return -errno;  // ESRCH when the process ended after the open
    if (n == 0) break;
    len += static_cast<size_t>(n);
  }
  buf[len] = 0;
  return static_cast<ssize_t>(len);
}

int64_t ticks_to_ms(unsigned long long ticks) {
  return static_cast<int64_t>(ticks) * dovrik_platform_ms_per_tick();
}

// The value of a "Name:   123 kB" line in bytes, 0 without one.
uint64_t status_bytes(std::string_view text, std::string_view name) {
  const size_t at = text.find(name);
  return at == text.npos ? 0 : strtoull(text.data() + at + name.size(), nullptr, 10) * 1024;
}

int dovrik_platform_read_proc_stat(int pid, dovrik_platform_procinfo_t* out) {
  char text[1024];
  const ssize_t len = read_proc_file(pid, "stat", text, sizeof text);
  if (len < 0) return static_cast<int>(len);
  // The command's name, in parentheses, may itself hold blanks and parentheses.
  const char* rest = strrchr(text, ')');
  unsigned long long utime, stime;
  dovrik_platform_procinfo_t info = {};
  if (!rest ||
      sscanf(rest + 1, " %c %*d %*d %*d %*d %*d %*u %*u %*u %*u %*u %llu %llu %*d %*d %*d %*d %d",
             &info.state, &utime, &stime, &info.threads) != 4)
    return -EIO;
  info.utime_ms = ticks_to_ms(utime);
  info.stime_ms = ticks_to_ms(stime);
  *out = info;
  return 0;
}

// Kernel threads and zombies have no memory figures: they stay 0.
void dovrik_platform_read_proc_status(int pid, dovrik_platform_procinfo_t* out) {
  char text[4096];
  if (read_proc_file(pid, "status", text, sizeof text) < 0) return;
  out->rss_bytes = status_bytes(text, "\nVmRSS:");
  out->vm_size_bytes = status_bytes(text, "\nVmSize:");
}

}  // namespace

int dovrik_platform_proc_info(int pid, dovrik_platform_procinfo_t* out) {
  if (out) *out = {};
  if (!out || pid <= 0) {
    errno = EINVAL;
    return -EINVAL;
  }
  if (const int error = dovrik_platform_read_proc_stat(pid, out)) return error;
  dovrik_platform_read_proc_status(pid, out);
  return 0;
}

int dovrik_platform_proc_alive(int pid) {
  if (pid <= 0 || (kill(pid, 0) != 0 && errno != EPERM)) return 0;
  // Nobody may reap a dead process when process 1 of a container doesn't.
  dovrik_platform_procinfo_t info;
  return dovrik_platform_read_proc_stat(pid, &info) != 0 ||
         (info.state != 'Z' && info.state != 'X');
}

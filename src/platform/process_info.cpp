// What /proc tells about a process and what runs for it.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <string_view>

#include "platform/dir.h"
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

int dovrik_platform_read_proc_stat(int pid, dovrik_platform_procinfo_t* out,
                                   int* parent = nullptr) {
  char text[1024];
  const ssize_t len = read_proc_file(pid, "stat", text, sizeof text);
  if (len < 0) return static_cast<int>(len);
  // The command's name, in parentheses, may itself hold blanks and parentheses.
  const char* rest = strrchr(text, ')');
  unsigned long long utime, stime, ended_utime, ended_stime;
  int ppid;
  dovrik_platform_procinfo_t info = {};
  if (!rest ||
      sscanf(rest + 1, " %c %d %*d %*d %*d %*d %*u %*u %*u %*u %*u %llu %llu %llu %llu %*d %*d %d",
             &info.state, &ppid, &utime, &stime, &ended_utime, &ended_stime, &info.threads) != 7)
    return -EIO;
  info.utime_ms = ticks_to_ms(utime + ended_utime);
  info.stime_ms = ticks_to_ms(stime + ended_stime);
  *out = info;
  if (parent) *parent = ppid;
  return 0;
}

// Kernel threads and zombies have no memory figures: they stay 0.
void dovrik_platform_read_proc_status(int pid, dovrik_platform_procinfo_t* out) {
  char text[4096];
  if (read_proc_file(pid, "status", text, sizeof text) < 0) return;
  out->rss_bytes = status_bytes(text, "\nVmRSS:");
  out->vm_size_bytes = status_bytes(text, "\nVmSize:");
}

using children_t = std::multimap<int, int>;  // by their parent

// Those of every process, as long as they run.
children_t find_children() {
  children_t children;
  dovrik_platform_dir_t processes("/proc");
  while (const auto* entry = processes.next()) {
    const int pid = atoi(entry->name);
    dovrik_platform_procinfo_t info;
    int parent;
    if (pid > 0 && dovrik_platform_read_proc_stat(pid, &info, &parent) == 0 && info.state != 'Z')
      children.emplace(parent, pid);
  }
  return children;
}

void add_children(const children_t& children, int pid, dovrik_platform_procinfo_t* sum) {
  constexpr std::string_view telling = "RDT";  // states that say more than that of who waits
  const auto [first, last] = children.equal_range(pid);
  for (auto child = first; child != last; ++child) {
    dovrik_platform_procinfo_t info;
    if (dovrik_platform_read_proc_stat(child->second, &info) != 0) continue;
    dovrik_platform_read_proc_status(child->second, &info);
    sum->rss_bytes += info.rss_bytes;
    sum->vm_size_bytes += info.vm_size_bytes;
    sum->utime_ms += info.utime_ms;
    sum->stime_ms += info.stime_ms;
    sum->threads += info.threads;
    if (telling.find(info.state) < telling.find(sum->state)) sum->state = info.state;
    add_children(children, child->second, sum);
  }
}

bool catches(int pid, int sig) {
  char text[4096];
  constexpr std::string_view name = "\nSigCgt:";
  const char* line =
      read_proc_file(pid, "status", text, sizeof text) < 0 ? nullptr : strstr(text, name.data());
  return line && strtoull(line + name.size(), nullptr, 16) >> (sig - 1) & 1;
}

// To the first in each line of descent that handles the signal, or to the last.
int signal_command(const children_t& children, int pid, int sig, bool handled) {
  const auto [first, last] = children.equal_range(pid);
  if (handled ? catches(pid, sig) : first == last) return dovrik_platform_proc_signal(pid, sig);
  int result = -1;
  for (auto child = first; child != last; ++child)
    if (signal_command(children, child->second, sig, handled) == 0) result = 0;
  return result;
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
  add_children(find_children(), pid, out);
  return 0;
}

int dovrik_platform_command_signal(int pid, int sig) {
  const children_t children = find_children();
  const bool is_sent = signal_command(children, pid, sig, true) == 0 ||
                       signal_command(children, pid, sig, false) == 0;
  return is_sent ? 0 : -1;
}

int dovrik_platform_proc_alive(int pid) {
  if (pid <= 0 || (kill(pid, 0) != 0 && errno != EPERM)) return 0;
  // Nobody may reap a dead process when process 1 of a container doesn't.
  dovrik_platform_procinfo_t info;
  return dovrik_platform_read_proc_stat(pid, &info) != 0 ||
         (info.state != 'Z' && info.state != 'X');
}

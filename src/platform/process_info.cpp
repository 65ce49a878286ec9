// What /proc tells about a process and what runs for it.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <string>
#include <string_view>

#include "base/utf8.h"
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
    // ENOENT has two meanings here: the process is gone, or /proc is not mounted. A look at
    // /proc/self/stat, which exists wherever /proc does, tells -ESRCH from -ENOSYS.
    if (errno != ENOENT) return -errno;
    return access("/proc/self/stat", F_OK) == 0 ? -ESRCH : -ENOSYS;
  }
  size_t len = 0;
  // One byte stays free for the NUL that the string searches in the callers need. A file longer
  // than that is cut without an error.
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
  // Callers put a newline before the name, so it matches only at the start of a line. strtoull
  // skips the blanks and stops at " kB": "VmRSS:   5 kB" gives 5120.
  const size_t at = text.find(name);
  return at == text.npos ? 0 : strtoull(text.data() + at + name.size(), nullptr, 10) * 1024;
}

struct kin_t {
  int parent, group;
};

// Returns 0 or a negative errno. *out is written as a whole and only on success, with the memory
// figures at 0, so dovrik_platform_read_proc_status has to come after it.
int dovrik_platform_read_proc_stat(int pid, dovrik_platform_procinfo_t* out, kin_t* kin = nullptr) {
  char text[1024];
  const ssize_t len = read_proc_file(pid, "stat", text, sizeof text);
  if (len < 0) return static_cast<int>(len);
  // The command's name, in parentheses, may itself hold blanks and parentheses.
  const char* rest = strrchr(text, ')');
  unsigned long long utime, stime, ended_utime, ended_stime;
  kin_t found;
  dovrik_platform_procinfo_t info = {};
  // Scanning starts behind the last parenthesis, at the state. Skipped fields don't count, so a
  // full match is 8: state, parent, group, four times and the threads.
  if (!rest ||
      sscanf(rest + 1, " %c %d %d %*d %*d %*d %*u %*u %*u %*u %*u %llu %llu %llu %llu %*d %*d %d",
             &info.state, &found.parent, &found.group, &utime, &stime, &ended_utime, &ended_stime,
             &info.threads) != 8)
    return -EIO;
  // The ended times belong to children already waited for. Those still running are added by
  // add_children.
  info.utime_ms = ticks_to_ms(utime + ended_utime);
  info.stime_ms = ticks_to_ms(stime + ended_stime);
  *out = info;
  if (kin) *kin = found;
  return 0;
}

// Kernel threads and zombies have no memory figures: they stay 0.
void dovrik_platform_read_proc_status(int pid, dovrik_platform_procinfo_t* out) {
  char text[4096];
  if (read_proc_file(pid, "status", text, sizeof text) < 0) return;
  out->rss_bytes = status_bytes(text, "\nVmRSS:");
  out->vm_size_bytes = status_bytes(text, "\nVmSize:");
}

// Shows `visit` every process that runs, until it returns true; so does this then.
template <class Visit>
bool any_process(Visit visit) {
  dovrik_platform_dir_t processes("/proc");
  while (const auto* entry = processes.next()) {
    // Entries that are no process give 0 and are passed over, as is a process that ends before its
    // stat is read.
    const int pid = atoi(entry->name);
    dovrik_platform_procinfo_t info;
    kin_t kin;
    if (pid > 0 && dovrik_platform_read_proc_stat(pid, &info, &kin) == 0 && info.state != 'Z' &&
        visit(pid, kin))
      return true;
  }
  return false;
}

using children_t = std::multimap<int, int>;  // by their parent

children_t find_children() {
  children_t children;
  any_process([&](int pid, const kin_t& kin) {
    children.emplace(kin.parent, pid);
    return false;
  });
  return children;
}

// Adds the whole tree below pid to *sum, which must already hold the figures of pid itself.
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
    // States outside the list are found at npos, behind the others, so the state only moves
    // towards 'R'. From 'S', a child in 'D' makes it 'D', a later 'T' changes nothing, and an 'R'
    // wins.
    if (telling.find(info.state) < telling.find(sum->state)) sum->state = info.state;
    add_children(children, child->second, sum);
  }
}

bool catches(int pid, int sig) {
  char text[4096];
  constexpr std::string_view name = "\nSigCgt:";
  const char* line =
      read_proc_file(pid, "status", text, sizeof text) < 0 ? nullptr : strstr(text, name.data());
  // The mask is hexadecimal with signal 1 in the lowest bit: SIGINT, 2, is the bit 0x2. An
  // unreadable status counts as not handling the signal.
  return line && strtoull(line + name.size(), nullptr, 16) >> (sig - 1) & 1;
}

// To the first in each line of descent that handles the signal, or to the last.
int signal_command(const children_t& children, int pid, int sig, bool handled) {
  const auto [first, last] = children.equal_range(pid);
  // Whoever gets the signal ends the descent, so nothing below is signalled a second time. Without
  // `handled`, that is a process without children.
  if (handled ? catches(pid, sig) : first == last) return dovrik_platform_proc_signal(pid, sig);
  int result = -1;
  for (auto child = first; child != last; ++child)
    if (signal_command(children, child->second, sig, handled) == 0) result = 0;
  return result;
}

bool is_about_to_be_gone(int pid) {
  char program;
  const std::string link = "/proc/" + std::to_string(pid) + "/exe";
  // One byte is room enough, since only failure matters. Other errors, such as a lack of
  // permission, don't count as being gone.
  return readlink(link.c_str(), &program, 1) < 0 && errno == ENOENT;
}

std::string command_of(int pid) {
  constexpr size_t longest = 80;
  char text[512];
  ssize_t len = read_proc_file(pid, "cmdline", text, sizeof text);
  if (len <= 0) len = read_proc_file(pid, "comm", text, sizeof text);  // about to start its program
  // The arguments are separated by NULs, so the length must be given or the text would end after
  // the first.
  std::string command(text, size_t(std::max<ssize_t>(len, 0)));
  while (command.ends_with('\0') || command.ends_with('\n')) command.pop_back();
  // "sh", "-c", "ls" becomes "sh -c ls". As unsigned char, the bytes of UTF-8 characters stay
  // above the blank and are kept.
  std::replace_if(
      command.begin(), command.end(), [](unsigned char c) { return c < ' '; }, ' ');
  if (command.size() > longest)
    command.replace(dovrik_utf8_safe_len(command.c_str(), longest), command.npos, "…");
  return command;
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
  // The second pass runs only when the first reached nobody. Both use the same snapshot.
  const bool is_sent = signal_command(children, pid, sig, true) == 0 ||
                       signal_command(children, pid, sig, false) == 0;
  return is_sent ? 0 : -1;
}

int dovrik_platform_proc_alive(int pid) {
  // EPERM still proves that the process exists. Zero and negative numbers would address whole
  // groups in kill.
  if (pid <= 0 || (kill(pid, 0) != 0 && errno != EPERM)) return 0;
  // Nobody may reap a dead process when process 1 of a container doesn't.
  dovrik_platform_procinfo_t info;
  return dovrik_platform_read_proc_stat(pid, &info) != 0 ||
         (info.state != 'Z' && info.state != 'X');
}

std::string dovrik_platform_group_commands(int pgrp) {
  constexpr size_t most = 5;
  std::string text;
  size_t count = 0;
  any_process([&](int pid, const kin_t& kin) {
    // The count comes last in the condition, so it counts members of the group alone. With 7 of
    // them, five are named and " and 2 more" follows.
    if (kin.group == pgrp && !is_about_to_be_gone(pid) && ++count <= most)
      text += (text.empty() ? "" : ", ") + command_of(pid) + " (PID " + std::to_string(pid) + ")";
    return false;
  });
  if (count > most) text += " and " + std::to_string(count - most) + " more";
  return text;
}

bool dovrik_platform_group_lives(int pgrp) {
  // Zombies are not shown to the visitor, so a group with nothing but unreaped members has ended.
  return any_process([pgrp](int, const kin_t& kin) { return kin.group == pgrp; });
}

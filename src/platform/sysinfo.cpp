/*
 * Answers questions about the machine and its user from environment variables, uname and the text
 * files under /proc. The identity calls end in dovrik_platform_copy_str, which fills the caller's
 * buffer and supplies the return value. The statistics calls go through start_reading, which
 * clears the record and opens the file, and then parse it into fixed units: bytes, milliseconds or
 * hundredths. Because the record starts at zero, the disk and network calls can add up their
 * devices directly in it.
 */
#include "platform/sysinfo.h"

#include <sys/utsname.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "base/env.h"
#include "platform/dir.h"
#include "platform/fileio.h"
#include "platform/shim.h"

namespace {

// The first of the variables that has a value, copied out.
template <class... Names>
int copy_variable(char* buf, size_t cap, Names... names) {
  // Names are tried in the order given, so the first has priority. An empty value is reset to
  // null; otherwise an empty last variable would be taken as found instead of being reported as
  // -1.
  const char* value = nullptr;
  for (const char* name : {names...}) {
    value = dovrik_env_get(name);
    if (value && *value) break;
    value = nullptr;
  }
  return dovrik_platform_copy_str(buf, cap, value);
}

// Clears the record and opens the kernel's file for it: 0, or a negative errno.
template <class Record>
int start_reading(Record* record, const char* path, dovrik_file_ptr_t* file) {
  if (!record) return -EINVAL;
  *record = {};
  // The "e" closes the descriptor on exec, so child programs don't inherit it.
  file->reset(fopen(path, "re"));
  return *file ? 0 : -errno;
}

}  // namespace

const char* dovrik_platform_os_name() {
  return "linux";
}
int64_t dovrik_platform_pid() {
  return getpid();
}
int64_t dovrik_platform_uid() {
  return getuid();
}
int dovrik_platform_is_root() {
  // Goes by the real user id, not the effective one.
  return getuid() == 0;
}

int dovrik_platform_os_release(char* buf, size_t cap) {
  utsname kernel;
  if (uname(&kernel) != 0) return dovrik_platform_copy_str(buf, cap, nullptr);
  // Both array sizes include a NUL; one makes room for the space and the other ends the text, so
  // nothing is cut off.
  char text[sizeof kernel.sysname + sizeof kernel.release];
  snprintf(text, sizeof text, "%s %s", kernel.sysname, kernel.release);
  return dovrik_platform_copy_str(buf, cap, text);
}

int dovrik_platform_machine(char* buf, size_t cap) {
  utsname kernel;
  return dovrik_platform_copy_str(buf, cap, uname(&kernel) == 0 ? kernel.machine : nullptr);
}

int dovrik_platform_hostname(char* buf, size_t cap) {
  utsname kernel;
  return dovrik_platform_copy_str(buf, cap, uname(&kernel) == 0 ? kernel.nodename : nullptr);
}

int dovrik_platform_username(char* buf, size_t cap) {
  return copy_variable(buf, cap, "USER", "LOGNAME");
}
int dovrik_platform_home(char* buf, size_t cap) {
  return copy_variable(buf, cap, "HOME");
}
int dovrik_platform_shell(char* buf, size_t cap) {
  return copy_variable(buf, cap, "SHELL");
}
int dovrik_platform_locale(char* buf, size_t cap) {
  return copy_variable(buf, cap, "LC_ALL", "LC_MESSAGES", "LANG");
}
int dovrik_platform_tmpdir(char* buf, size_t cap) {
  const int len = copy_variable(buf, cap, "TMPDIR");
  // A negative length means TMPDIR is unset or empty, and only then is the default written over
  // the emptied buffer.
  return len >= 0 ? len : dovrik_platform_copy_str(buf, cap, "/tmp");
}
int dovrik_platform_macos_version(char* buf, size_t cap) {
  return dovrik_platform_copy_str(buf, cap, nullptr);
}

int dovrik_platform_sysinfo(dovrik_platform_sysinfo_t* info) {
  if (!info) return -1;
  *info = {};
  info->os_name = dovrik_platform_os_name();
  info->pid = dovrik_platform_pid();
  utsname kernel;
  // Still a success: the name and pid are set, and the three kernel texts stay empty from the
  // clearing above.
  if (uname(&kernel) != 0) return 0;
  dovrik_platform_copy_str(info->sysname, sizeof info->sysname, kernel.sysname);
  dovrik_platform_copy_str(info->release, sizeof info->release, kernel.release);
  dovrik_platform_copy_str(info->machine, sizeof info->machine, kernel.machine);
  return 0;
}

int dovrik_platform_meminfo(dovrik_platform_meminfo_t* info) {
  dovrik_file_ptr_t file;
  if (const int error = start_reading(info, "/proc/meminfo", &file)) return error;
  // The record has no field for free swap; it is needed only to work out the used part.
  int64_t swap_free = 0;
  const struct {
    const char* key;
    int64_t* value;
  } wanted[] = {
      {"MemTotal:", &info->total_bytes},       {"MemAvailable:", &info->available_bytes},
      {"Cached:", &info->cached_bytes},        {"Buffers:", &info->buffers_bytes},
      {"SwapTotal:", &info->swap_total_bytes}, {"SwapFree:", &swap_free},
  };
  char line[256];
  // Keys are compared at the start of the line, so "SwapCached:" doesn't count as "Cached:". The
  // kernel gives these values in kB: "MemTotal: 2048 kB" is stored as 2097152 bytes. A key that
  // never turns up leaves its value at 0.
  while (fgets(line, sizeof line, file.get()))
    for (const auto& [key, value] : wanted)
      if (strncmp(line, key, strlen(key)) == 0)
        *value = strtoll(line + strlen(key), nullptr, 10) * 1024;
  // Without a total the differences below would mean nothing, so this is treated as an unreadable
  // file.
  if (info->total_bytes <= 0) return -EIO;
  info->used_bytes = info->total_bytes - info->available_bytes;
  info->swap_used_bytes = info->swap_total_bytes - swap_free;
  return 0;
}

int64_t dovrik_platform_ms_per_tick() {
  static const long per_second = sysconf(_SC_CLK_TCK);
  // At 100 ticks per second a tick is 10 ms. A failed sysconf (-1) also gives 10, and so does a
  // rate above 1000, which integer division would turn into 0.
  return per_second > 0 && per_second <= 1000 ? 1000 / per_second : 10;
}

int dovrik_platform_cpustat(dovrik_platform_cpustat_t* info) {
  dovrik_file_ptr_t file;
  if (const int error = start_reading(info, "/proc/stat", &file)) return error;
  long long ticks[8] = {};
  // The first line sums up all processors. The first four columns are required; later ones may be
  // missing and then stay 0 from the initialiser.
  if (fscanf(file.get(), "cpu %lld %lld %lld %lld %lld %lld %lld %lld", &ticks[0], &ticks[1],
             &ticks[2], &ticks[3], &ticks[4], &ticks[5], &ticks[6], &ticks[7]) < 4)
    return -EIO;
  // Must keep the order of the columns in the file, since ticks[i] goes to fields[i].
  int64_t* const fields[] = {&info->user,   &info->nice, &info->system,  &info->idle,
                             &info->iowait, &info->irq,  &info->softirq, &info->steal};
  for (size_t i = 0; i < std::size(fields); i++) {
    *fields[i] = ticks[i] * dovrik_platform_ms_per_tick();
    // Sums the converted values, so the total equals the sum of the eight fields: 250 ticks at 10
    // ms add 2500.
    info->total += *fields[i];
  }
  return 0;
}

int dovrik_platform_loadavg(dovrik_platform_loadavg_t* info) {
  dovrik_file_ptr_t file;
  if (const int error = start_reading(info, "/proc/loadavg", &file)) return error;
  double load[3];
  // The three averages are required; if the process counts can't be read, they stay 0.
  if (fscanf(file.get(), "%lf %lf %lf %d/%d", &load[0], &load[1], &load[2], &info->running,
             &info->total) < 3)
    return -EIO;
  // Adding 0.5 rounds to the nearest hundredth. 0.29 * 100 comes out just below 29 in a double and
  // would otherwise be cut to 28.
  info->one_min = int32_t(load[0] * 100 + 0.5);
  info->five_min = int32_t(load[1] * 100 + 0.5);
  info->fifteen_min = int32_t(load[2] * 100 + 0.5);
  return 0;
}

int dovrik_platform_diskio(dovrik_platform_diskio_t* info) {
  dovrik_file_ptr_t file;
  if (const int error = start_reading(info, "/proc/diskstats", &file)) return error;
  char line[512], name[64], device[128];
  while (fgets(line, sizeof line, file.get())) {
    unsigned long long reads, sectors_read, writes, sectors_written;
    // The skipped columns are the device numbers, the merged requests and the time spent reading.
    // The width of 63 leaves room for the NUL in `name`.
    if (sscanf(line, "%*u %*u %63s %llu %*u %llu %*u %llu %*u %llu", name, &reads, &sectors_read,
               &writes, &sectors_written) < 5)
      continue;
    // Partitions, loops and volumes would count the same bytes again.
    snprintf(device, sizeof device, "/sys/block/%s/device", name);
    // Only a disk with hardware behind it has this entry: "sda" passes, while "sda1" has no
    // directory of its own directly under /sys/block.
    if (access(device, F_OK) != 0) continue;
    // The kernel counts in units of 512 bytes here, whatever the disk's real sector size.
    info->read_bytes += sectors_read * 512;
    info->write_bytes += sectors_written * 512;
    info->reads += reads;
    info->writes += writes;
  }
  return 0;
}

int dovrik_platform_netio(dovrik_platform_netio_t* info) {
  dovrik_file_ptr_t file;
  if (const int error = start_reading(info, "/proc/net/dev", &file)) return error;
  char line[512], name[64];
  while (fgets(line, sizeof line, file.get())) {  // the two header lines have no numbers
    unsigned long long rx_bytes, rx_packets, tx_bytes, tx_packets;
    // The name runs up to the colon, after the padding is skipped. The six skipped columns are the
    // remaining receive counters, which stand between the received packets and the sent bytes.
    if (sscanf(line, " %63[^:]: %llu %llu %*u %*u %*u %*u %*u %*u %llu %llu", name, &rx_bytes,
               &rx_packets, &tx_bytes, &tx_packets) < 5 ||
        strcmp(name, "lo") == 0)
      continue;
    info->rx_bytes += rx_bytes;
    info->tx_bytes += tx_bytes;
    info->rx_packets += rx_packets;
    info->tx_packets += tx_packets;
  }
  return 0;
}

int dovrik_platform_proc_enumerate(int32_t* pids, size_t cap, size_t* count) {
  if (!pids || !count) return -EINVAL;
  dovrik_platform_dir_t dir("/proc");
  if (!dir) return -dir.error();
  size_t n = 0;
  while (const auto* e = dir.next()) {
    // Entries that don't start with a number, such as "self", give 0 and are passed over. Once the
    // array is full further ids are dropped, so `count` is the number stored, not the number
    // running.
    const long pid = strtol(e->name, nullptr, 10);
    if (pid > 0 && n < cap) pids[n++] = int32_t(pid);
  }
  *count = n;
  return 0;
}

int dovrik_platform_proc_name(int32_t pid, char* buf, size_t cap) {
  // Writing an empty text first checks the buffer and also makes sure that each later failure
  // leaves it empty.
  if (dovrik_platform_copy_str(buf, cap, "") < 0 || pid <= 0) return -EINVAL;
  char path[64], line[256];
  snprintf(path, sizeof path, "/proc/%d/comm", pid);
  const dovrik_file_ptr_t file(fopen(path, "re"));
  // A missing file means there is no such process, so ENOENT is reported as -ESRCH (-3).
  if (!file) return errno == ENOENT ? -ESRCH : -errno;
  if (!fgets(line, sizeof line, file.get())) return -EIO;
  // Cuts at the first line break; if there is none, the index is the text's length and the NUL is
  // merely rewritten.
  line[strcspn(line, "\r\n")] = 0;
  return dovrik_platform_copy_str(buf, cap, line);
}

// platform/sysinfo.h — the machine, its user and the kernel's statistics.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/session_tmpdir.h"

// --- identity ---
// Calls with a buffer write at most `cap` - 1 bytes and a NUL and return the length written, or -1
// (with an empty text) when there is nothing to tell.

const char* dovrik_platform_os_name();  // "linux"
int64_t dovrik_platform_pid();
int64_t dovrik_platform_uid();
int dovrik_platform_is_root();
int dovrik_platform_os_release(char* buf, size_t cap);  // "Linux 6.1.0"
int dovrik_platform_machine(char* buf, size_t cap);     // "x86_64"
int dovrik_platform_hostname(char* buf, size_t cap);
int dovrik_platform_username(char* buf, size_t cap);       // $USER, else $LOGNAME
int dovrik_platform_home(char* buf, size_t cap);           // $HOME
int dovrik_platform_shell(char* buf, size_t cap);          // $SHELL
int dovrik_platform_locale(char* buf, size_t cap);         // $LC_ALL, else $LC_MESSAGES, else $LANG
int dovrik_platform_tmpdir(char* buf, size_t cap);         // $TMPDIR, else "/tmp"
int dovrik_platform_macos_version(char* buf, size_t cap);  // -1 here

struct dovrik_platform_sysinfo_t {
  const char* os_name;
  char sysname[65], release[65], machine[65];
  int64_t pid;
};
int dovrik_platform_sysinfo(dovrik_platform_sysinfo_t* info);  // 0, or -1 for null

// --- statistics ---
// 0; -22 for a null argument; -5 when the kernel's file makes no sense; else a negative errno.

struct dovrik_platform_meminfo_t {  // bytes
  int64_t total_bytes, available_bytes, used_bytes, cached_bytes, buffers_bytes;
  int64_t swap_total_bytes, swap_used_bytes;
};
struct dovrik_platform_cpustat_t {  // milliseconds since boot, summed over the processors
  int64_t user, nice, system, idle, iowait, irq, softirq, steal, total;
};
struct dovrik_platform_loadavg_t {
  int32_t one_min, five_min, fifteen_min;  // hundredths
  int32_t running, total;                  // processes and threads
};
struct dovrik_platform_diskio_t {
  uint64_t read_bytes, write_bytes, reads, writes;
};
struct dovrik_platform_netio_t {  // without the loopback interface
  uint64_t rx_bytes, tx_bytes, rx_packets, tx_packets;
};
int dovrik_platform_meminfo(dovrik_platform_meminfo_t* info);
int dovrik_platform_cpustat(dovrik_platform_cpustat_t* info);
int dovrik_platform_loadavg(dovrik_platform_loadavg_t* info);
int dovrik_platform_diskio(dovrik_platform_diskio_t* info);
int dovrik_platform_netio(dovrik_platform_netio_t* info);

// Milliseconds per clock tick, the unit of processor times in /proc.
int64_t dovrik_platform_ms_per_tick();

// Stores up to `cap` process ids and their number.
int dovrik_platform_proc_enumerate(int32_t* pids, size_t cap, size_t* count);
// The command name of a process: its length, -22, -3 when there is no such process, or -5.
int dovrik_platform_proc_name(int32_t pid, char* buf, size_t cap);

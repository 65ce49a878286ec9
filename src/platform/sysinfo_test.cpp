/*
 * Checks the identity and statistics calls against the running system. Environment variables are
 * replaced for the length of the test by variable_t objects, which makes the expected texts known.
 * Kernel figures vary, so they are checked only for status and for relations that must hold
 * between them. The process calls are tried on this very process and on an id that can't exist.
 */
#include "platform/sysinfo.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "base/env.h"
#include "selftest/tap.h"

namespace {

// Turns a call's result into one comparable text. The buffer starts as "untouched", so a plain
// "-1" also proves that a failing call emptied it; a wrong length gives a text that matches
// nothing. `cap` must not exceed 256.
std::string text(int (*call)(char*, size_t), size_t cap = 256) {
  char buf[256] = "untouched";
  const int len = call(buf, cap);
  return len < 0 ? "-1" + std::string(buf) : len == int(strlen(buf)) ? buf : "(wrong length)";
}

// Sets variables for the rest of a scope.
class variable_t {
 public:
  variable_t(const char* name, const char* value) : name_(name) {
    const char* old = dovrik_env_get(name);
    // The old value is copied before the variable changes, so restoring it doesn't depend on the
    // pointer staying valid.
    if ((was_set_ = old)) old_ = old;
    dovrik_env_set(name, value);
  }
  ~variable_t() { dovrik_env_set(name_, was_set_ ? old_.c_str() : nullptr); }

 private:
  // Only the pointer is kept, so the name must outlive the object, as string literals do.
  const char* name_;
  bool was_set_;
  std::string old_;
};

}  // namespace

int test_sysinfo() {
  dovrik_test_plan(5);
  // Each list has a gap to skip: USER is empty, so LOGNAME answers; LC_ALL is missing and
  // LC_MESSAGES empty, so LANG does. HOME has no substitute and must fail, while TMPDIR falls back
  // to "/tmp".
  const variable_t user("USER", ""), logname("LOGNAME", "ada"), all("LC_ALL", nullptr),
      messages("LC_MESSAGES", ""), lang("LANG", "ko_KR.UTF-8"), home("HOME", nullptr),
      tmp("TMPDIR", "");
  dovrik_test_ok(text(dovrik_platform_username) == "ada" &&
                     text(dovrik_platform_locale) == "ko_KR.UTF-8" &&
                     text(dovrik_platform_home) == "-1" && text(dovrik_platform_tmpdir) == "/tmp",
                 "variables that are empty or missing are passed over");
  dovrik_test_ok(text(dovrik_platform_os_release).starts_with("Linux ") &&
                     text(dovrik_platform_machine) != "-1" &&
                     dovrik_platform_machine(nullptr, 10) == -1,
                 "the kernel is named");
  dovrik_platform_sysinfo_t self;
  dovrik_test_ok(dovrik_platform_sysinfo(&self) == 0 && self.pid == getpid() &&
                     self.machine == text(dovrik_platform_machine) &&
                     dovrik_platform_uid() == getuid() &&
                     dovrik_platform_is_root() == (getuid() == 0) &&
                     text(dovrik_platform_macos_version) == "-1",
                 "so are the process and its user");

  dovrik_platform_meminfo_t memory;
  dovrik_platform_cpustat_t cpu;
  dovrik_platform_loadavg_t load;
  dovrik_platform_diskio_t disk;
  dovrik_platform_netio_t net;
  // Disk and network counters may rightly be 0, so only the status of those calls is checked.
  dovrik_test_ok(dovrik_platform_meminfo(&memory) == 0 &&
                     memory.available_bytes <= memory.total_bytes &&
                     dovrik_platform_cpustat(&cpu) == 0 && cpu.idle > 0 && cpu.total > cpu.idle &&
                     dovrik_platform_loadavg(&load) == 0 && load.total > 0 &&
                     dovrik_platform_diskio(&disk) == 0 && dovrik_platform_netio(&net) == 0 &&
                     dovrik_platform_meminfo(nullptr) == -22,
                 "statistics");

  std::vector<int32_t> pids(100'000);
  size_t count = 0;
  dovrik_platform_proc_enumerate(pids.data(), pids.size(), &count);
  char name[64];
  // INT32_MAX is above any process id Linux hands out. It comes after the successful lookup, so
  // the empty name shows that the failing call cleared the old text.
  dovrik_test_ok(std::find(pids.begin(), pids.begin() + count, getpid()) != pids.begin() + count &&
                     dovrik_platform_proc_name(getpid(), name, sizeof name) > 0 &&
                     dovrik_platform_proc_name(INT32_MAX, name, sizeof name) == -3 && !name[0],
                 "processes and their names");
  return dovrik_test_done();
}

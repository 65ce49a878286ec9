/*
 * Prints test results as TAP lines and counts them in one record, `tap`, which all parts of a run
 * share. dovrik_test_run_parts() resets it, then gives each part a sandbox, marks where its counts
 * begin and calls it. The part plans, reports and ends with dovrik_test_done(), which holds its
 * share of the counts against its plan. The counters have no lock, so results belong on one
 * thread.
 */
#include "selftest/tap.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <string>

#include "base/path.h"

namespace {

struct {
  int planned = 0, run = 0, failed = 0;
  bool joined = false;        // several parts make one stream: the plan comes last
  bool has_plan = false;      // printed
  int part_run, part_failed;  // counts when the current part began
} tap;

// Goes up with each name that is made, so a retry after a collision gets another one.
unsigned long name_counter = 0;

const char* text(const char* s) {
  return s ? s : "";
}

void report(bool pass, const char* message) {
  ++tap.run;
  if (!pass) ++tap.failed;
  printf("%s %d - %s\n", pass ? "ok" : "not ok", tap.run, text(message));
  fflush(stdout);  // a crash must not swallow what already passed
}

void print_plan(const std::string& count) {
  printf("1..%s\n", count.c_str());
  tap.has_plan = true;
}

// The counts run on through all parts, so a part's share is a difference: with 5 run before it and
// 8 after, it ran 3. Without the reset of `planned`, a part without a plan would be held to the
// one before.
void begin_part() {
  tap.planned = 0;
  tap.part_run = tap.run;
  tap.part_failed = tap.failed;
}

// Returns copies, so the sandbox can set and unset variables while it walks the result. The first
// '=' ends the name: "A=b=c" gives A the value "b=c".
std::map<std::string, std::string> environment() {
  std::map<std::string, std::string> variables;
  for (char** entry = environ; entry && *entry; entry++)
    if (const char* value = strchr(*entry, '='))
      variables[std::string(*entry, value - *entry)] = value + 1;
  return variables;
}

// Does it name what is the user's, as git names the repository to a hook, or change what is shown?
bool is_left_out(std::string_view variable) {
  // The exception comes first because the DOVRIK_ prefix would catch it too, and
  // dovrik_test_bin_path() still needs it inside the sandbox.
  return variable != "DOVRIK_TEST_BIN" &&
         (variable == "TERM" || variable == "XDG_CONFIG_HOME" || variable.starts_with("GIT_") ||
          variable.starts_with("OPENAI_") || variable.starts_with("DOVRIK_"));
}

// An empty HOME and working folder for the time of one test. Afterwards the environment is as it
// was, whatever the test did to it.
class sandbox_t {
 public:
  explicit sandbox_t(const std::string& folder)
      : cwd_(getcwd(nullptr, 0)), variables_(environment()), folder_(folder) {
    // Kept apart from `entered_`: the destructor may remove only a folder that was made here, not
    // one that was there before.
    made_ = mkdir(folder_.c_str(), 0700) == 0;
    entered_ = made_ && chdir(folder_.c_str()) == 0;
    for (const auto& [name, value] : variables_)
      if (is_left_out(name)) unsetenv(name.c_str());
    setenv("DOVRIK_SANDBOX", "off", 1);  // a zeroed tool context would use one where installed
    if (entered_)
      setenv("HOME", folder_.c_str(), 1);
    else
      fprintf(stderr, "# cannot use %s: %s\n", folder_.c_str(), strerror(errno));
  }
  ~sandbox_t() {
    // Leaves the folder before it is removed below.
    if (cwd_ && chdir(cwd_) != 0) fprintf(stderr, "# cannot return to %s\n", cwd_);
    free(cwd_);
    // Two passes restore the variables: this one drops what the test added, the next puts back
    // what it changed or removed.
    for (const auto& [name, value] : environment())
      if (!variables_.contains(name)) unsetenv(name.c_str());
    for (const auto& [name, value] : variables_)
      if (const char* now = getenv(name.c_str()); !now || now != value)
        setenv(name.c_str(), value.c_str(), 1);
    if (made_) dovrik_test_rm_rf(folder_.c_str());
  }
  sandbox_t(const sandbox_t&) = delete;
  sandbox_t& operator=(const sandbox_t&) = delete;
  explicit operator bool() const { return entered_; }

 private:
  char* cwd_;
  const std::map<std::string, std::string> variables_;
  const std::string folder_;
  bool made_, entered_;
};

}  // namespace

// In a joined stream the count is only noted, for dovrik_test_done() to check; a plan line per
// part would break the stream.
void dovrik_test_plan(int count) {
  tap.planned = count;
  if (!tap.joined) print_plan(std::to_string(count));
}

void dovrik_test_ok(int pass, const char* message) {
  report(pass != 0, message);
}

void dovrik_test_ok_unless(int failed, const char* message) {
  report(failed == 0, message);
}

// A skipped assertion counts as run and not as failed, so it fills its place in the plan.
void dovrik_test_skip(const char* message, const char* reason) {
  ++tap.run;
  printf("ok %d - %s # SKIP %s\n", tap.run, text(message), text(reason));
}

int dovrik_test_skip_all(const char* reason) {
  // A joined stream can't carry "1..0" for one part, so there the skip becomes a single passing
  // line.
  if (tap.joined)
    dovrik_test_skip("", reason);
  else
    print_plan(std::string("0 # SKIP ") + text(reason));
  return 0;
}

int dovrik_test_done() {
  int run = tap.run - tap.part_run, failed = tap.failed - tap.part_failed;
  // A test that never planned gets its plan here, behind its results, as TAP allows.
  if (!tap.joined && !tap.has_plan) print_plan(std::to_string(run));
  // Too few or too many both fail, even when each assertion passed. A plan of 0 is not checked.
  if (tap.planned > 0 && run != tap.planned) {
    fprintf(stderr, "# planned: %d tests, ran: %d tests\n", tap.planned, run);
    return 1;
  }
  if (failed > 0) {
    fprintf(stderr, "# %d/%d failed\n", failed, run);
    return 1;
  }
  return 0;
}

int dovrik_test_run_parts(int (*const* parts)(), int count) {
  tap = {};
  // A single part prints its own plan; with two or more, the sum follows at the end.
  tap.joined = count > 1;
  char top[4096];
  if (dovrik_test_mkdtemp(top, sizeof top, "selftest") != 0) {
    fprintf(stderr, "# no temporary folder\n");
    return 1;
  }
  int result = 0;
  for (int i = 0; i < count; ++i) {
    // Always the same path: what the program remembers of its folder for good stays true.
    const sandbox_t sandbox(std::string(top) + "/home");
    begin_part();
    // Without its sandbox a part is not called and counts as failed; the others still run. The
    // sandbox goes at the end of each round, which frees the path for the next.
    if (!sandbox || parts[i]() != 0) result = 1;
  }
  rmdir(top);
  if (tap.joined) printf("1..%d\n", tap.run);
  fflush(stdout);
  return result;
}

// Swaps the stream pointer, not the descriptor. If /dev/null can't be opened, `stderr` stays as it
// is and the destructor closes nothing.
dovrik_test_quiet_t::dovrik_test_quiet_t() : saved_(stderr) {
  if (FILE* nowhere = fopen("/dev/null", "we")) stderr = nowhere;
}

dovrik_test_quiet_t::~dovrik_test_quiet_t() {
  if (stderr != saved_) fclose(stderr);
  stderr = saved_;
}

int dovrik_test_tmp_path(char* buf, size_t len, const char* tag) {
  if (!buf || len == 0) return -1;
  const char* dir = getenv("TMPDIR");
  if (!dir || !*dir) dir = "/tmp";
  // With the tag "tree" and process 42 the first name is /tmp/dovrik_tree_42_1. A name that
  // doesn't fit is an error, since a cut one could be another path.
  int n = snprintf(buf, len, "%s/dovrik_%s_%ld_%lu", dir, tag && *tag ? tag : "tmp",
                   static_cast<long>(getpid()), ++name_counter);
  return n > 0 && static_cast<size_t>(n) < len ? 0 : -1;
}

int dovrik_test_mkdtemp(char* buf, size_t len, const char* tag) {
  for (int attempt = 0; attempt < 100; ++attempt) {
    if (dovrik_test_tmp_path(buf, len, tag) != 0) return -1;
    if (mkdir(buf, 0700) == 0) return 0;
    // Only a taken name is worth another try; a missing or closed parent would fail each time.
    if (errno != EEXIST) return -1;
  }
  return -1;
}

int dovrik_test_mkstemp(char* buf, size_t len, const char* tag) {
  for (int attempt = 0; attempt < 100; ++attempt) {
    if (dovrik_test_tmp_path(buf, len, tag) != 0) return -1;
    // O_EXCL makes the test for existence and the creation one step. The caller owns the
    // descriptor and closes it.
    int fd = open(buf, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (fd >= 0) return fd;
    if (errno != EEXIST) return -1;
  }
  return -1;
}

bool dovrik_test_write_file(const std::string& path, std::string_view content) {
  if (const size_t name = path.rfind('/') + 1)  // none: npos + 1 is 0
    dovrik_path_mkdir_p(path.substr(0, name).c_str(), 0700);
  FILE* file = fopen(path.c_str(), "we");
  if (!file) return false;
  const bool written = fwrite(content.data(), 1, content.size(), file) == content.size();
  // fclose() runs first, whatever fwrite() gave, because it frees the stream and because buffered
  // bytes may fail to reach the disk only then.
  return fclose(file) == 0 && written;
}

void dovrik_test_rm_rf(const char* path) {
  struct stat st;
  // lstat() looks at a link itself, so a link to a folder is unlinked below and not entered.
  if (!path || !*path || lstat(path, &st) != 0) return;
  if (!S_ISDIR(st.st_mode)) {
    unlink(path);
    return;
  }
  if (DIR* dir = opendir(path)) {
    while (const dirent* entry = readdir(dir)) {
      std::string name = entry->d_name;
      if (name == "." || name == "..") continue;
      dovrik_test_rm_rf((std::string(path) + "/" + name).c_str());
    }
    closedir(dir);
  }
  // Works only on an empty folder, hence after the entries.
  rmdir(path);
}

int dovrik_test_bin_path(char* buf, size_t len) {
  if (!buf || len == 0) return -1;
  buf[0] = '\0';
  const char* named = getenv("DOVRIK_TEST_BIN");
  if (named && *named) {
    snprintf(buf, len, "%s", named);
    return 0;
  }
  // readlink() writes no terminator, so one byte is kept back for it.
  ssize_t n = readlink("/proc/self/exe", buf, len - 1);
  if (n <= 0) return -1;
  buf[n] = '\0';
  return 0;
}

int dovrik_test_count_substr(const char* haystack, const char* needle) {
  // An empty needle would match at the same place for ever.
  if (!haystack || !needle || !*needle) return 0;
  int count = 0;
  // Goes on behind the whole match: "aaa" holds "aa" once, "aaaa" twice.
  for (const char* p = strstr(haystack, needle); p; p = strstr(p + strlen(needle), needle)) ++count;
  return count;
}

void dovrik_test_json_field(char* buf, size_t cap, const char* key, const char* value) {
  if (cap == 0) return;
  std::string out = std::string("{\"") + text(key) + "\":\"";
  for (const char* p = text(value); *p && out.size() + 3 < cap; ++p) {
    switch (*p) {
      case '\t':
        out += "\\t";
        break;
      case '\n':
        out += "\\n";
        break;
      case '\r':
        out += "\\r";
        break;
      case '"':
      case '\\':
        // Adds the backslash, then falls through to add the character itself.
        out += '\\';
        [[fallthrough]];
      default:
        out += *p;
    }
  }
  out += "\"}";
  snprintf(buf, cap, "%s", out.c_str());
}

#include "state/session_changes.h"

#include <cstdio>
#include <map>
#include <string>
#include <vector>

#include "base/io_interrupt.h"
#include "platform/process.h"
#include "platform/thread.h"
#include "term/output.h"
#include "tools/tool_paths.h"

namespace {

constexpr int kTimeoutMs = 2000;
constexpr size_t kShown = 20;

using changes_t = std::map<std::string, std::string>;  // path, "+12 -3" or "new"

// The baseline is taken in the background: in a big repository git takes its time, and the user
// need not wait for it.
changes_t g_baseline;
bool g_complete;
bool g_running;
int g_cancelled;
dovrik_thread_t g_thread;

// Takes "12<tab>3<tab>path" of a changed file, or the bare path of one that git does not know.
int add_line(const char* text, size_t length, void* user) {
  const std::string line(text, length);
  const size_t first = line.find('\t');
  const size_t second = first == line.npos ? line.npos : line.find('\t', first + 1);
  auto& changes = *static_cast<changes_t*>(user);
  if (second == line.npos)
    changes[line] = "new";
  else
    changes[line.substr(second + 1)] =
        "+" + line.substr(0, first) + " -" + line.substr(first + 1, second - first - 1);
  return 0;
}

// Adds what git prints. False when git could not tell.
bool ask_git(std::vector<std::string> words, changes_t* out) {
  // Neither writes to the repository nor starts programs that its configuration names.
  const char* common[] = {"git", "--no-optional-locks", "-c", "core.fsmonitor=false",
                          "-c",  "core.quotePath=false"};
  words.insert(words.begin(), std::begin(common), std::end(common));
  std::vector<char*> argv;
  for (std::string& word : words) argv.push_back(word.data());
  argv.push_back(nullptr);
  dovrik_proc_opts_t opts = {};
  opts.cwd = dovrik_tools_project_root();
  dovrik_proc_t* proc;
  if (dovrik_platform_proc_spawn_opts("git", argv.data(), true, &opts, &proc) != 0) return false;
  const dovrik_proc_capture_opts_t capture = {0, kTimeoutMs, true, add_line, out};
  size_t length;
  int code;
  const int rc = dovrik_platform_proc_capture(proc, &capture, nullptr, &length, &code);
  return (rc == DOVRIK_PROC_OK || rc == DOVRIK_PROC_CAPPED) && code == 0;
}

bool changed_files(changes_t* out) {
  return ask_git({"diff", "--numstat", "HEAD"}, out) &&
         ask_git({"ls-files", "--others", "--exclude-standard"}, out);
}

void* take_baseline(void*) {
  const dovrik_interrupt_scope_t bound(&g_cancelled);
  g_complete = changed_files(&g_baseline);
  return nullptr;
}

void finish_baseline() {
  if (g_running) dovrik_thread_join(g_thread, nullptr);
  g_running = false;
}

}  // namespace

void dovrik_session_change_baseline() {
  finish_baseline();
  g_baseline.clear();
  g_complete = false;
  dovrik_flag_set(&g_cancelled, 0);
  dovrik_tools_project_root();  // found on this thread, before there is another
  g_running = dovrik_thread_create_helper(&g_thread, 0, take_baseline, nullptr) == 0;
}

void dovrik_session_change_summary() {
  dovrik_flag_set(&g_cancelled, 1);  // what git has not told by now came too late
  finish_baseline();
  changes_t now;
  if (!g_complete || !changed_files(&now)) return;
  std::erase_if(now, [](const auto& change) {
    const auto before = g_baseline.find(change.first);
    return before != g_baseline.end() && before->second == change.second;
  });
  if (now.empty()) return;
  dovrik_out_puts(stdout, "Changes in this session:\n");
  size_t left = kShown;
  for (const auto& [path, what] : now) {
    if (left-- == 0) break;
    dovrik_out_printf(stdout, "  %-9s %s\n", what.c_str(), path.c_str());
  }
  if (now.size() > kShown) dovrik_out_printf(stdout, "  … and %zu more\n", now.size() - kShown);
}

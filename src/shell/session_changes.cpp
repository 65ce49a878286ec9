#include "shell/session_changes.h"

#include <sys/stat.h>

#include <cstdio>
#include <map>
#include <string>

#include "base/io_interrupt.h"
#include "packs/vcs/git_run.h"
#include "platform/thread.h"
#include "term/output.h"
#include "tools/permission/tool_paths.h"

namespace {

constexpr int timeout_ms = 2000;
constexpr size_t shown = 20;

struct change_t {
  std::string what;  // "+12 -3", "binary" or "new"
  timespec written;  // another edit may add and remove as many lines
  bool operator==(const change_t& other) const {
    return what == other.what && written.tv_sec == other.written.tv_sec &&
           written.tv_nsec == other.written.tv_nsec;
  }
};
using changes_t = std::map<std::string, change_t>;  // by path

change_t describe(const std::string& path, std::string what) {
  struct stat info;
  const std::string file = std::string(dovrik_tools_project_root() ?: ".") + "/" + path;
  return {std::move(what), lstat(file.c_str(), &info) == 0 ? info.st_mtim : timespec{}};
}

// Takes "12<tab>3<tab>path" of a changed file, with "-" for the numbers of a binary one, or the
// bare path of one that git does not know.
int add_line(const char* text, size_t length, void* user) {
  const std::string line(text, length);
  const size_t first = line.find('\t');
  const size_t second = first == line.npos ? line.npos : line.find('\t', first + 1);
  const std::string path = second == line.npos ? line : line.substr(second + 1);
  std::string what = "new";
  if (second != line.npos)
    what = line.starts_with('-')
               ? "binary"
               : "+" + line.substr(0, first) + " -" + line.substr(first + 1, second - first - 1);
  (*static_cast<changes_t*>(user))[path] = describe(path, std::move(what));
  return 0;
}

// False when git could not tell.
bool changed_files(int sandbox, changes_t* out) {
  dovrik_tool_ctx_t ctx = {};
  ctx.sandbox = sandbox;
  const auto ask = [&ctx, out](dovrik_vcs_words_t words) {
    words.insert(words.begin(), {"-c", "core.quotePath=false"});
    return dovrik_git_read_lines(&ctx, words, timeout_ms, add_line, out);
  };
  return ask({"diff", "--numstat", "--no-relative", "--no-ext-diff", "--no-textconv",
              "--ignore-submodules=dirty", "HEAD"}) &&
         ask({"ls-files", "--others", "--exclude-standard", "--full-name", ":/"});
}

// What was changed already when the session began. Found out in the background: in a big repository
// git takes its time, and the user need not wait for it.
class baseline_t {
 public:
  ~baseline_t() { finish(); }

  void start(int sandbox) {
    finish();
    sandbox_ = sandbox;
    files_.clear();
    complete_ = false;
    dovrik_flag_set(&cancelled_, 0);
    running_ = dovrik_thread_create_helper(&thread_, 0, run, this) == 0;
  }

  // Ends the search; what git has not told by now comes too late.
  void finish() {
    dovrik_flag_set(&cancelled_, 1);
    if (running_) dovrik_thread_join(thread_, nullptr);
    running_ = false;
  }

  bool complete() const { return complete_; }
  int sandbox() const { return sandbox_; }
  bool has(const std::string& path, const change_t& change) const {
    const auto found = files_.find(path);
    return found != files_.end() && found->second == change;
  }

 private:
  static void* run(void* arg) {
    auto* self = static_cast<baseline_t*>(arg);
    const dovrik_interrupt_scope_t bound(&self->cancelled_);
    self->complete_ = changed_files(self->sandbox_, &self->files_);
    return nullptr;
  }

  changes_t files_;
  int sandbox_ = 0;
  bool complete_ = false;
  bool running_ = false;
  int cancelled_ = 0;
  dovrik_thread_t thread_;
};

baseline_t g_baseline;

}  // namespace

void dovrik_session_change_baseline(int sandbox) {
  if (dovrik_tools_project_root()) g_baseline.start(sandbox);
}

void dovrik_session_change_summary() {
  g_baseline.finish();
  // The Ctrl-C that ended the session is not meant for this.
  const dovrik_interrupt_scope_t unbound(nullptr);
  changes_t now;
  if (!g_baseline.complete() || !changed_files(g_baseline.sandbox(), &now)) return;
  std::erase_if(now, [](const auto& file) { return g_baseline.has(file.first, file.second); });
  if (now.empty()) return;
  dovrik_out_puts(stdout, "Changes in this session:\n");
  // New files may be many, as after a build.
  size_t left = shown;
  for (const bool is_new : {false, true})
    for (const auto& [path, change] : now)
      if ((change.what == "new") == is_new && left > 0) {
        dovrik_out_printf(stdout, "  %-9s %s\n", change.what.c_str(), path.c_str());
        left--;
      }
  if (now.size() > shown) dovrik_out_printf(stdout, "  … and %zu more\n", now.size() - shown);
}

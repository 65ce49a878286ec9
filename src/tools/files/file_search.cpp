#include "tools/files/file_search.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "base/buffer.h"
#include "base/fnmatch.h"
#include "base/utf8.h"
#include "platform/dir.h"
#include "platform/linkless.h"
#include "platform/shim.h"
#include "platform/teamwork.h"
#include "term/keys.h"
#include "tools/files/ignore_rules.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"

namespace {

constexpr int max_depth = 64;
constexpr size_t block_size = 256 << 10;
constexpr size_t max_block = size_t{1} << 30;  // grows only for longer lines and multiline searches
constexpr size_t sniffed = 512;                // a NUL byte among these makes a file binary

struct candidate_t {
  timespec changed;
  std::string path;

  bool operator<(const candidate_t& other) const {  // newest first
    if (changed.tv_sec != other.changed.tv_sec) return changed.tv_sec > other.changed.tv_sec;
    if (changed.tv_nsec != other.changed.tv_nsec) return changed.tv_nsec > other.changed.tv_nsec;
    return path < other.path;
  }
};

// Memory that files are read into, one after the other.
struct block_t {
  std::unique_ptr<char, decltype(&free)> bytes{nullptr, free};
  size_t size = 0;

  bool grow() {
    const size_t next = size ? size * 2 : block_size;
    char* grown = next > max_block ? nullptr : static_cast<char*>(realloc(bytes.get(), next));
    if (!grown) return false;
    bytes.release();
    bytes.reset(grown);
    size = next;
    return true;
  }
};

struct search_t {
  const char* root;
  const dovrik_file_search_opts_t& opts;
  dovrik_line_search_t& pattern;
  const dovrik_tool_ctx_t* ctx;
  dovrik_buffer_t& out;
  bool shows = true;  // else only `total` is looked at, and nobody is asked about the files
  int total = 0;
  block_t block = {};

  bool full() const { return total >= opts.max_results; }
  bool interrupted() const {
    dovrik_term_poll();
    return dovrik_tools_interrupted(ctx);
  }
};

// One file on its way through the search. A window slides over it, which always begins and ends at
// line boundaries and keeps enough lines above the unread ones to serve as context.
class file_t {
 public:
  file_t(search_t& search, const char* path)
      : s_(search),
        path_(path),
        fd_(dovrik_linkless_open(path, O_RDONLY | O_NONBLOCK | O_NOCTTY)) {}

  void search() {
    if (!fd_) return;
    while (fill()) {
      if (!s_.full()) {
        s_.pattern.set_text({data(), end_});
        s_.opts.multiline ? search_whole() : search_lines();
      }
      write_after(end_);
      if (done_ || at_eof_ || (s_.full() && after_ == 0)) break;
      slide();
    }
    if (count_ > 0 && s_.opts.mode == DOVRIK_SEARCH_COUNT)
      s_.out.append(path_ + ":" + std::to_string(count_) + "\n");
    if (count_ > 0 && s_.opts.mode == DOVRIK_SEARCH_NAMES) s_.out.append(path_ + "\n");
  }

 private:
  char* data() const { return s_.block.bytes.get(); }

  // Reads until the file or the block ends, but at least one line, or in multiline mode the whole
  // file. False when there is nothing new.
  bool fill() {
    while (!at_eof_) {
      if (filled_ == s_.block.size) {
        if (filled_ && s_.interrupted()) return false;
        if (end_ > next_ && !s_.opts.multiline) return true;
        if (!s_.block.grow()) break;
      }
      const ssize_t n = read(fd_.get(), data() + filled_, s_.block.size - filled_);
      at_eof_ = n <= 0;
      if (n > 0) take(size_t(n));
    }
    at_eof_ = true;
    end_ = filled_;
    return end_ > next_;
  }

  void take(size_t n) {
    const char* fresh = data() + filled_;
    if (const void* nul = memchr(fresh, 0, n)) {
      // What follows is no text. Drop the line, or a file that is binary from its beginning.
      const size_t at = static_cast<const char*>(nul) - data();
      const void* line = memrchr(data() + next_, '\n', at - next_);
      filled_ = line ? static_cast<const char*>(line) + 1 - data() : next_;
      if (is_start_ && at < sniffed) filled_ = 0;
      at_eof_ = true;
      return;
    }
    filled_ += n;
    if (const void* line = memrchr(fresh, '\n', n))
      end_ = static_cast<const char*>(line) + 1 - data();
  }

  // Makes the lines above the unread ones the beginning of the window.
  void slide() {
    size_t keep = end_;
    for (int i = 0; i < s_.opts.before && keep > 0; i++) keep = line_start(keep - 1);
    known_line_ = line_number(keep);
    known_offset_ = 0;
    memmove(data(), data() + keep, filled_ - keep);
    filled_ -= keep;
    next_ = end_ -= keep;
    written_ -= std::min(written_, keep);
    is_start_ = false;
  }

  void search_lines() {
    for (size_t start; !s_.full() && s_.pattern.find_line(next_, &start);) {
      next_ = line_end(start);
      if (!add(start, next_)) return;
    }
  }

  void search_whole() {
    size_t from = 0;
    for (size_t start, end;
         !s_.full() && from < end_ && s_.pattern.find_match(from, &start, &end);) {
      from = end > start ? end : start + 1;
      const size_t first = std::min(start, end_ - 1),
                   last = std::min(std::max(end, 1ul) - 1, end_ - 1);
      if (!add(line_start(first), line_end(std::max(first, last))) || s_.interrupted()) return;
    }
  }

  // Notes a match that covers the lines in [start, end). False when the file needs no more.
  bool add(size_t start, size_t end) {
    if (count_ == 0 && s_.shows && !dovrik_file_search_may_show(path_.c_str(), s_.root, s_.ctx)) {
      done_ = true;
      return false;
    }
    s_.total++;
    count_++;
    if (s_.opts.mode == DOVRIK_SEARCH_LINES) write_match(start, end);
    done_ = s_.opts.mode == DOVRIK_SEARCH_NAMES;
    return !done_;
  }

  void write_match(size_t start, size_t end) {
    write_after(start);
    size_t from = std::max(start, written_);
    for (int i = 0; i < s_.opts.before && from > written_; i++) from = line_start(from - 1);
    if (last_written_ == 0)
      s_.out.append(path_ + "\n");
    else if (line_number(from) > last_written_ + 1)
      s_.out.append("---\n");
    write_lines(from, start, '-');
    write_lines(std::max(start, written_), end, ':');
    after_ = s_.opts.after;
  }

  // Writes the context of the last match, as far as it lies before `limit`.
  void write_after(size_t limit) {
    while (after_ > 0 && written_ < limit) {
      write_lines(written_, line_end(written_), '-');
      after_--;
    }
  }

  void write_lines(size_t from, size_t to, char mark) {
    while (from < to) {
      const size_t next = line_end(from);
      last_written_ = line_number(from);
      s_.out.append(std::to_string(last_written_) + mark);
      dovrik_file_search_append_line(&s_.out, {data() + from, next - from});
      s_.out.append('\n');
      written_ = from = next;
    }
  }

  size_t line_start(size_t at) const {
    const void* newline = memrchr(data(), '\n', at);
    return newline ? static_cast<const char*>(newline) + 1 - data() : 0;
  }
  size_t line_end(size_t at) const {
    const void* newline = memchr(data() + at, '\n', end_ - at);
    return newline ? static_cast<const char*>(newline) + 1 - data() : end_;
  }
  int64_t count_lines(size_t from, size_t to) const {
    return std::count(data() + from, data() + to, '\n');
  }
  int64_t line_number(size_t offset) {
    known_line_ += offset >= known_offset_ ? count_lines(known_offset_, offset)
                                           : -count_lines(offset, known_offset_);
    known_offset_ = offset;
    return known_line_;
  }

  search_t& s_;
  const std::string path_;
  const dovrik_fd_t fd_;
  bool at_eof_ = false;
  bool done_ = false;
  int count_ = 0;

  // Offsets in the window.
  size_t filled_ = 0;   // the end of what was read
  size_t end_ = 0;      // the end of the whole lines in it
  size_t next_ = 0;     // the first line that was not searched yet
  size_t written_ = 0;  // the end of the last line that was written

  bool is_start_ = true;  // the window begins where the file does
  size_t known_offset_ = 0;
  int64_t known_line_ = 1;  // the number of the line there
  int64_t last_written_ = 0;
  int after_ = 0;  // lines of context that are due
};

// What "{a,b}" in a pattern stands for, each written out. Braces without a comma are plain letters.
void write_out(const std::string& pattern, std::vector<std::string>* out) {
  constexpr size_t most = 256;
  for (size_t open = 0; (open = pattern.find('{', open)) != pattern.npos; open++) {
    std::vector<size_t> cuts = {open};
    size_t at = open + 1;
    for (int depth = 1; at < pattern.size(); at++) {
      depth += pattern[at] == '{' ? 1 : pattern[at] == '}' ? -1 : 0;
      if (depth == 0 || (depth == 1 && pattern[at] == ',')) cuts.push_back(at);
      if (depth == 0) break;
    }
    if (at == pattern.size() || cuts.size() < 3) continue;
    for (size_t i = 0; i + 1 < cuts.size() && out->size() < most; i++)
      write_out(pattern.substr(0, open) + pattern.substr(cuts[i] + 1, cuts[i + 1] - cuts[i] - 1) +
                    pattern.substr(at + 1),
                out);
    return;
  }
  out->push_back(pattern);
}

class collector_t {
 public:
  collector_t(const search_t& search, const char* root)
      : s_(search), root_length_(strlen(root) + (strcmp(root, "/") != 0)), ignored_(root) {
    if (search.opts.file_pattern) write_out(search.opts.file_pattern, &patterns_);
  }

  void walk(const std::string& folder, int depth) {
    if (depth > max_depth) return;
    dovrik_platform_dir_t dir(dovrik_linkless_open_folder(folder));
    if (!dir || s_.interrupted()) return;
    while (const auto* entry = dir.next()) {
      if (entry->name[0] == '.') continue;
      const bool enters = entry->is_dir && s_.opts.recursive;
      if (!enters && !entry->is_reg) continue;
      std::string path = (folder == "/" ? "" : folder) + "/" + entry->name;
      if (ignored_.ignores(path, entry->name, enters)) continue;
      if (enters) {
        ignored_.enter(path);
        walk(path, depth + 1);
        ignored_.leave();
      } else if (wanted(path, entry->name)) {
        files.push_back({{}, std::move(path)});
      }
    }
  }

  std::vector<candidate_t> files;

 private:
  bool wanted(const std::string& path, const char* name) const {
    const char* below = path.c_str() + root_length_;
    const auto fits = [&](const std::string& pattern) {
      if (pattern.find('/') == pattern.npos) return dovrik_fnmatch(pattern.c_str(), name, 0) == 0;
      return pattern.find("**") == pattern.npos
                 ? dovrik_fnmatch(pattern.c_str(), below, DOVRIK_FNM_PATHNAME) == 0
                 : dovrik_matches_deep(pattern, below);
    };
    return patterns_.empty() || std::any_of(patterns_.begin(), patterns_.end(), fits);
  }

  const search_t& s_;
  const size_t root_length_;
  std::vector<std::string> patterns_;  // of which one must match
  dovrik_ignore_rules_t ignored_;
};

// Leaves the files that have a match, newest first. Nearly all the work of a search is reading
// those that have none, and that needs no order: all processors share it.
void sieve(const search_t& search, std::vector<candidate_t>* files) {
  constexpr size_t files_a_thread = 64, most_threads = 8;
  const size_t processors = std::clamp<size_t>(sysconf(_SC_NPROCESSORS_ONLN), 1, most_threads);
  dovrik_file_search_opts_t opts = search.opts;
  opts.mode = DOVRIK_SEARCH_NAMES;
  opts.before = opts.after = 0;
  opts.max_results = 1;
  std::atomic<size_t> next = 0;
  dovrik_side_by_side(std::min(processors, files->size() / files_a_thread + 1), [&](size_t) {
    dovrik_line_search_t pattern;
    const bool can_tell = pattern.open_like(search.pattern) == 0;
    dovrik_buffer_t unseen;
    search_t probe = {search.root, opts, pattern, search.ctx, unseen, false};
    for (size_t i; (i = next++) < files->size() && !probe.interrupted(); unseen.clear()) {
      candidate_t& file = (*files)[i];
      probe.total = 0;
      if (can_tell) file_t(probe, file.path.c_str()).search();
      struct stat status;
      if ((probe.total || !can_tell) && lstat(file.path.c_str(), &status) == 0)
        file.changed = status.st_mtim;
      else
        file.path.clear();
    }
  });
  std::erase_if(*files, [](const candidate_t& file) { return file.path.empty(); });
  std::sort(files->begin(), files->end());
}

}  // namespace

bool dovrik_file_search_may_show(const char* path, const char* root, const dovrik_tool_ctx_t* ctx) {
  return dovrik_tools_path_check_proc(path, nullptr) == 0 &&
         dovrik_tools_perm_may_read(ctx, path, root);
}

void dovrik_file_search_append_line(dovrik_buffer_t* out, std::string_view line) {
  line = line.substr(0, line.find_last_not_of("\r\n") + 1);
  if (line.size() < DOVRIK_SEARCH_MAX_LINE) return out->append(line);
  out->append(
      line.substr(0, dovrik_utf8_safe_len_n(line.data(), line.size(), DOVRIK_SEARCH_MAX_LINE - 1)));
  out->append("…");
}

int dovrik_file_search_run(const char* path, const dovrik_file_search_opts_t& opts,
                           dovrik_line_search_t* pattern, const dovrik_tool_ctx_t* ctx,
                           dovrik_buffer_t* out, int* matches) {
  search_t search = {path, opts, *pattern, ctx, *out};
  struct stat status;
  if (stat(path, &status) == 0 && S_ISREG(status.st_mode)) {
    file_t(search, path).search();
  } else {
    collector_t collector(search, path);
    collector.walk(path, 0);
    sieve(search, &collector.files);
    for (const auto& file : collector.files) {
      if (search.full() || dovrik_tools_interrupted(ctx)) break;
      file_t(search, file.path.c_str()).search();
    }
  }
  *matches = search.total;
  if (search.full()) return DOVRIK_SEARCH_CAPPED;
  return dovrik_tools_interrupted(ctx) ? DOVRIK_SEARCH_INTERRUPTED : DOVRIK_SEARCH_DONE;
}

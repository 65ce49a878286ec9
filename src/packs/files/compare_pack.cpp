// Tools that compare: diff_files two texts line by line, diff_dirs two trees by names and sizes.
#include <dirent.h>
#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <map>
#include <string>
#include <vector>

#include "base/buffer.h"
#include "packs/pack_call.h"
#include "text/diff_format.h"
#include "tools/files/file_access.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using call_t = dovrik_pack_call_t;

constexpr size_t max_file = size_t{1} << 30;

// ---- diff_files

int load_side(const call_t& call, const char* key, char path[DOVRIK_PATH_CAP],
              dovrik_buffer_t* text) {
  const char* reason;
  struct stat status;
  if (dovrik_tools_path_normalize(call.str(key), path) != 0)
    return call.answer(-1, "cannot resolve %s: %s", key, call.str(key));
  if (dovrik_tools_path_check_proc(path, &reason) != 0)
    return call.answer(DENY, "diff_files: %s: %s", path, reason);
  if (dovrik_tools_load_file(path, max_file, text, &status) == 0) return 0;
  return call.answer(-1, "diff_files: failed to read %s: %s", key, path);
}

int dovrik_tool_diff_files(const call_t& call) {
  if (!*call.str("path_a")) return call.missing("path_a");
  const bool is_inline = dovrik_json_object_get(call.args, "content_b");
  if (is_inline && dovrik_json_object_get(call.args, "path_b"))
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "path_b and content_b are mutually exclusive");
  if (!is_inline && !*call.str("path_b"))
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "missing 'path_b' or 'content_b'");
  char path_a[DOVRIK_PATH_CAP], path_b[DOVRIK_PATH_CAP] = "content_b";
  dovrik_buffer_t a, b;
  if (const int rc = load_side(call, "path_a", path_a, &a)) return rc;
  b.append(dovrik_pack_text(call.args, "content_b"));
  if (const int rc = is_inline ? 0 : load_side(call, "path_b", path_b, &b)) return rc;
  if (a.view() == b.view()) return call.answer(0, "Files are identical.");
  if (a.view().find('\0') != a.view().npos || b.view().find('\0') != b.view().npos)
    return call.answer(0, "Binary files %s and %s differ", path_a, path_b);
  a.append('\0');
  b.append('\0');
  const dovrik_arena_scope_t scratch;
  const int context = std::clamp(dovrik_tools_arg_int(call.args, "context_lines", 3), 0, 32);
  const char* diff =
      !scratch || a.failed() || b.failed()
          ? nullptr
          : dovrik_diff_unified(a.view().data(), b.view().data(), path_a, path_b, context, scratch);
  return diff ? call.answer(0, "%s", diff)
              : call.answer(-1, "diff_files: failed to generate unified diff");
}

// ---- diff_dirs

struct dovrik_compare_dirs_entry_t {
  std::string rel;
  int64_t size;
  bool is_dir;
};

// All that one tree holds.
class dovrik_compare_dirs_t {
 public:
  std::vector<dovrik_compare_dirs_entry_t> entries;  // sorted
  std::map<std::string, const char*> unread;         // folders, "" the root, with the reason
  bool depth_capped = false;

  dovrik_compare_dirs_t(const call_t& call, const char* root)
      : ctx_(call.ctx),
        follows_(call.flag("follow_symlinks")),
        max_depth_(std::clamp(dovrik_tools_arg_int(call.args, "max_depth", 64), 1, 1024)),
        folders_{{root, "", 0, 0}} {
    // The walk knows that its paths hold no links. Finding that out again for every folder would
    // take as long as looking at the files.
    dovrik_tools_settled_paths_t known;
    for (size_t i = 0; i < folders_.size() && !dovrik_tools_interrupted(ctx_); i++) {
      known.note(folders_[i].real.c_str(), folders_[i].real.c_str());
      read(i);
    }
    std::sort(entries.begin(), entries.end(),
              [](const auto& a, const auto& b) { return a.rel < b.rel; });
  }

  // Is nothing known about this path, because a folder above it was not read?
  bool hides(const std::string& rel) const {
    for (size_t at = 0; !unread.empty() && at != rel.npos; at = rel.find('/', at + 1))
      if (unread.count(rel.substr(0, at))) return true;
    return false;
  }

 private:
  struct folder_t {
    std::string real, rel;
    size_t parent;
    int depth;
  };

  void read(size_t index) {
    const folder_t folder = folders_[index];
    if (index > 0 &&
        !dovrik_tools_perm_may_read(ctx_, folder.real.c_str(), folders_[0].real.c_str())) {
      unread[folder.rel] = "not permitted";
      return;
    }
    DIR* dir = opendir(folder.real.c_str());
    if (!dir) {
      unread[folder.rel] = strerror(errno);
      return;
    }
    const std::string prefix = index > 0 ? folder.rel + "/" : "";
    const std::string inside = folder.real == "/" ? "/" : folder.real + "/";
    while (const dirent* found = readdir(dir)) {
      const std::string_view name = found->d_name;
      if (name == "." || name == "..") continue;
      struct stat status;
      status.st_mode = S_IFDIR;
      if (found->d_type != DT_DIR &&
          fstatat(dirfd(dir), found->d_name, &status, follows_ ? 0 : AT_SYMLINK_NOFOLLOW) != 0) {
        if (errno == EACCES && found->d_type != DT_LNK) unread[folder.rel] = strerror(errno);
        continue;
      }
      const bool is_dir = S_ISDIR(status.st_mode);
      if (!is_dir && !S_ISREG(status.st_mode) && !S_ISLNK(status.st_mode)) continue;
      entries.push_back({prefix + found->d_name, is_dir ? 0 : status.st_size, is_dir});
      if (is_dir)
        queue({inside + found->d_name, entries.back().rel, index, folder.depth + 1},
              found->d_type != DT_DIR);
    }
    closedir(dir);
  }

  void queue(folder_t folder, bool may_be_link) {
    if (folder.depth >= max_depth_) {
      depth_capped = true;
      return;
    }
    char real[PATH_MAX];
    if (may_be_link) {
      if (!realpath(folder.real.c_str(), real)) return void(unread[folder.rel] = strerror(errno));
      folder.real = real;
      for (size_t i = folder.parent;; i = folders_[i].parent) {
        if (dovrik_tools_path_in_folder(folders_[i].real, real)) return;  // a circle
        if (i == 0) break;
      }
    }
    folders_.push_back(std::move(folder));
  }

  const dovrik_tool_ctx_t* const ctx_;
  const bool follows_;
  const int max_depth_;
  std::vector<folder_t> folders_;  // read and still to read
};

// The lines of the answer.
struct differences_t {
  using entry_t = dovrik_compare_dirs_entry_t;

  const size_t max_lines;
  std::string text = {};
  size_t lines = 0, added = 0, removed = 0, modified = 0;
  bool capped = false;

  void line(const std::string& content) {
    capped = lines == max_lines;
    if (capped) return;
    text += content + "\n";
    lines++;
  }

  void only(const char* sign, const entry_t& entry, size_t* count) {
    ++*count;
    line(sign + entry.rel + (entry.is_dir ? "/" : "  (size=" + std::to_string(entry.size) + ")"));
  }

  void both(const entry_t& a, const entry_t& b) {
    if (a.is_dir == b.is_dir && a.size == b.size) return;
    modified++;
    line("~ " + a.rel + "  (" +
         (a.is_dir   ? "dir -> file"
          : b.is_dir ? "file -> dir"
                     : std::to_string(a.size) + " -> " + std::to_string(b.size) + " bytes") +
         ")");
  }

  void unread(const dovrik_compare_dirs_t& tree, const char* key) {
    for (const auto& [rel, reason] : tree.unread)
      line("! " + (rel.empty() ? "." : rel) + "/  (not read in " + key + ": " + reason + ")");
  }

  void merge(const dovrik_compare_dirs_t& left, const dovrik_compare_dirs_t& right) {
    auto a = left.entries.begin(), b = right.entries.begin();
    while (!capped && (a != left.entries.end() || b != right.entries.end())) {
      const int order = a == left.entries.end()    ? 1
                        : b == right.entries.end() ? -1
                                                   : a->rel.compare(b->rel);
      if (order == 0) both(*a, *b);
      if (order < 0 && !right.hides(a->rel)) only("- ", *a, &removed);
      if (order > 0 && !left.hides(b->rel)) only("+ ", *b, &added);
      a += order <= 0;
      b += order >= 0;
    }
  }
};

int resolve_folder(const call_t& call, const char* key, char path[DOVRIK_PATH_CAP]) {
  if (!*call.str(key)) return call.missing(key);
  if (dovrik_tools_path_normalize(call.str(key), path) != 0)
    return call.answer(-1, "compare_dirs: cannot resolve %s: %s", key, call.str(key));
  struct stat status;
  if (stat(path, &status) == 0 && S_ISDIR(status.st_mode)) return 0;
  return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "compare_dirs: %s is not a directory: %s", key, path);
}

int dovrik_tool_diff_dirs(const call_t& call) {
  char path_a[DOVRIK_PATH_CAP], path_b[DOVRIK_PATH_CAP];
  if (const int rc = resolve_folder(call, "path_a", path_a)) return rc;
  if (const int rc = resolve_folder(call, "path_b", path_b)) return rc;
  const dovrik_compare_dirs_t left(call, path_a), right(call, path_b);
  differences_t found = {size_t(std::max(dovrik_tools_arg_int(call.args, "max_entries", 5000), 1))};
  // Half a walk would show all the rest as added or removed.
  const bool interrupted = dovrik_tools_interrupted(call.ctx);
  if (!interrupted) {
    found.unread(left, "path_a");
    found.unread(right, "path_b");
    found.merge(left, right);
  }
  const char* hint = interrupted ? "compare_dirs interrupted by user"
                     : found.capped
                         ? "compare_dirs hit max_entries; raise the cap or narrow path_a/path_b"
                     : left.depth_capped || right.depth_capped
                         ? "compare_dirs hit max_depth; raise the cap or narrow path_a/path_b — "
                           "deeper subdirs were not descended into"
                         : nullptr;
  const char* marker =
      hint ? dovrik_tools_truncation_marker(call.arena, "results", found.lines, 0, hint) : nullptr;
  return call.answer(
      0, "[compare_dirs] path_a=%s path_b=%s\n%s---\nadded: %zu  removed: %zu  modified: %zu\n%s%s",
      path_a, path_b, found.text.c_str(), found.added, found.removed, found.modified,
      marker ? marker : "", marker ? "\n" : "");
}

constexpr dovrik_tool_def_t diff_files = {
    .name = "diff_files",
    .description =
        "Compare two files and return a unified diff.  Safe and read-only; uses dovrik's own diff "
        "library, no external program.  Returns 'Files are identical.' when there is no "
        "difference.",
    .parameters_schema = R"json({"type":"object","properties":{
"path_a":{"type":"string","description":"Absolute path to the first file (left side)."},
"path_b":{"type":"string","description":"Absolute path to the second file (right side). Mutually exclusive with content_b."},
"content_b":{"type":"string","description":"Inline string content for the right side. The tool writes it to a temporary file and diffs against path_a. Mutually exclusive with path_b."},
"context_lines":{"type":"integer","minimum":0,"maximum":32,"description":"Context lines around each hunk (default 3)."}
},"required":["path_a"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_diff_files>,
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.reads = "path_a path_b"},
};

constexpr dovrik_tool_def_t diff_dirs = {
    .name = "diff_dirs",
    .description =
        "Recursively compare two directory trees and report added / removed / size-modified paths "
        "relative to each side.  Output: one line per non-identical path (+ added, - removed, ~ "
        "size differs) followed by a summary footer.  Files whose sizes match are assumed "
        "identical for the summary; drive diff_files in a follow-up call for byte-level "
        "confirmation of a specific path.  Symlinks are recorded as plain files unless "
        "follow_symlinks=true."
        "  The walk needs no recursion and ends at max_depth (default 64), so no tree can exhaust "
        "the stack.  "
        "Truncates at max_entries / max_depth / Ctrl-C with the standard [dovrik-truncated:] "
        "marker; the hint names the specific cap that fired so the caller can paginate by raising "
        "the matching limit or narrowing path_a/path_b.",
    .parameters_schema = R"json({"type":"object","properties":{
"path_a":{"type":"string","description":"Absolute path to the left directory."},
"path_b":{"type":"string","description":"Absolute path to the right directory."},
"max_entries":{"type":"integer","minimum":1,"maximum":100000,"description":"Cap on the number of difference lines emitted (added+removed+modified).  Default 5000.  When the cap is hit the result ends with a [dovrik-truncated:] marker."},
"max_depth":{"type":"integer","minimum":1,"maximum":1024,"description":"Recursion depth cap (1 = top-level only).  Default 64.  Directories whose children would exceed this are still recorded so add/remove signals remain visible, but are not descended into; the result ends with a [dovrik-truncated:] marker whose hint names the depth cap."},
"follow_symlinks":{"type":"boolean","description":"Follow symlinks during the walk (stat instead of lstat).  Default false — symlinks are recorded as files of their own size."}
},"required":["path_a","path_b"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_diff_dirs>,
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.reads = "path_a path_b"},
};

}  // namespace

int dovrik_tools_register_diff_files() {
  return dovrik_tools_register_all(&diff_files, 1);
}

int dovrik_tools_register_diff_dirs() {
  return dovrik_tools_register_all(&diff_dirs, 1);
}

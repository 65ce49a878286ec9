// Tools that compare: diff_files two texts line by line, diff_dirs two trees by names and sizes.
#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <deque>
#include <string>
#include <vector>

#include "base/buffer.h"
#include "packs/pack_call.h"
#include "platform/dir.h"
#include "platform/linkless.h"
#include "text/diff_format.h"
#include "tools/files/file_access.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using call_t = dovrik_pack_call_t;

// Per side: 1 GiB, as both texts are held in memory at once.
constexpr size_t max_file = size_t{1} << 30;

// ---- diff_files

int load_side(const call_t& call, const char* key, char path[DOVRIK_PATH_CAP],
              dovrik_buffer_t* text) {
  // Fills path and text for one side. On failure the answer is already worded, and the caller just
  // passes the code on.
  const char* reason;
  struct stat status;
  if (dovrik_tools_path_normalize(call.str(key), path) != 0)
    return call.answer(-1, "cannot resolve %s: %s", key, call.str(key));
  // Judges the normalised path, the same one that is opened below. Judging the argument as written
  // would miss a path that reaches its goal by way of "..".
  if (dovrik_tools_path_check_proc(path, &reason) != 0)
    return call.answer(DENY, "diff_files: %s: %s", path, reason);
  if (dovrik_tools_load_file(path, max_file, text, &status) == 0) return 0;
  return call.answer(-1, "diff_files: failed to read %s: %s", key, path);
}

int dovrik_tool_diff_files(const call_t& call) {
  if (!*call.str("path_a")) return call.missing("path_a");
  // Presence decides, not content: an empty content_b is a valid right side and compares the file
  // with an empty text.
  const bool is_inline = dovrik_json_object_get(call.args, "content_b");
  if (is_inline && dovrik_json_object_get(call.args, "path_b"))
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "path_b and content_b are mutually exclusive");
  if (!is_inline && !*call.str("path_b"))
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "missing 'path_b' or 'content_b'");
  // For inline text the name "content_b" stays and labels the right side of the diff. Otherwise
  // load_side() overwrites it.
  char path_a[DOVRIK_PATH_CAP], path_b[DOVRIK_PATH_CAP] = "content_b";
  dovrik_buffer_t a, b;
  if (const int rc = load_side(call, "path_a", path_a, &a)) return rc;
  b.append(dovrik_pack_text(call.args, "content_b"));
  if (const int rc = is_inline ? 0 : load_side(call, "path_b", path_b, &b)) return rc;
  // Comes before the look for NUL bytes, so that two equal binary files are called identical.
  if (a.view() == b.view()) return call.answer(0, "Files are identical.");
  // A NUL byte marks a file as binary. The diff takes its texts as C strings and would stop at the
  // first one, hiding whatever differs behind it.
  if (a.view().find('\0') != a.view().npos || b.view().find('\0') != b.view().npos)
    return call.answer(0, "Binary files %s and %s differ", path_a, path_b);
  // The terminators may be added only now. Before the comparison above they would be found as NUL
  // bytes, and each pair of differing texts would pass for binary.
  a.append('\0');
  b.append('\0');
  const dovrik_arena_scope_t scratch;
  const int context = std::clamp(dovrik_tools_arg_int(call.args, "context_lines", 3), 0, 32);
  // A failed append may have left a text without its terminator, and the diff would read past the
  // end. No scratch memory and a failed buffer therefore end in the same error as a failed diff.
  const char* diff =
      !scratch || a.failed() || b.failed()
          ? nullptr
          : dovrik_diff_unified(a.view().data(), b.view().data(), path_a, path_b, context, scratch);
  // The diff goes through "%s", as the compared files may contain percent signs. It lies in the
  // scratch arena and is gone after the return.
  return diff ? call.answer(0, "%s", diff)
              : call.answer(-1, "diff_files: failed to generate unified diff");
}

// ---- diff_dirs

struct entry_t {
  // The last part of the path alone; meet() puts the folder's path in front.
  std::string name;
  int64_t size;  // 0 for a folder
  // may_be_link is set for whatever the folder listing did not itself report as a folder. With
  // follow_symlinks a link to a folder has both flags, and way_into() then has to resolve it.
  bool is_dir, may_be_link;
};

struct difference_t {
  std::string rel;
  char sign;           // '-', '+', '~', or '!' for a folder that was not read
  std::string remark;  // what stands behind the path
};

// Walks both trees in step, a folder of each at a time, and keeps only what differs.
class dovrik_compare_dirs_t {
 public:
  std::vector<difference_t> differences;  // unread folders first, else by path
  // Set when a folder was recorded but not entered because of max_depth, even if it is empty,
  // since nobody looked.
  bool depth_capped = false;

  // The whole walk happens in the constructor. It goes level by level: compare() appends the
  // subfolders it meets to folders_, and the loop runs on until it has caught up with the end. The
  // first entry is the pair of roots, which is its own parent.
  dovrik_compare_dirs_t(const call_t& call, const char* left, const char* right)
      : ctx_(call.ctx),
        follows_(call.flag("follow_symlinks")),
        max_depth_(std::clamp(dovrik_tools_arg_int(call.args, "max_depth", 64), 1, 1024)),
        folders_{{{left, right}, "", 0, 0}} {
    for (size_t i = 0; i < folders_.size() && !dovrik_tools_interrupted(ctx_); i++) compare(i);
    // Being stable matters for a folder that neither side could read. It has two lines of equal
    // rank, and the one for path_a stays in front.
    std::stable_sort(differences.begin(), differences.end(), [](const auto& a, const auto& b) {
      return (a.sign == '!') != (b.sign == '!') ? a.sign == '!' : a.rel < b.rel;
    });
  }

 private:
  struct folder_t {
    std::string real[2];  // "" where a tree has no such folder
    std::string rel;
    // Index in folders_. way_into() climbs along it up to entry 0.
    size_t parent;
    int depth;
  };

  void compare(size_t index) {
    // This reference stays valid while meet() appends folders, because push_back on a deque does
    // not move the elements. With a vector it would dangle.
    const folder_t& folder = folders_[index];
    std::vector<entry_t> entries[2];
    bool is_whole[2];
    for (const int side : {0, 1}) {
      // A tree without this folder is no trouble. Its list is empty and counts as whole, so what
      // the other side holds is reported as added or removed.
      const char* trouble =
          folder.real[side].empty() ? nullptr : read(folder, side, &entries[side]);
      is_whole[side] = !trouble;
      if (trouble)
        differences.push_back(
            {index ? folder.rel : ".", '!',
             std::string("/  (not read in path_") + "ab"[side] + ": " + trouble + ")"});
    }
    // Merges two sorted lists. With x and z on the left and y and z on the right, x meets nothing,
    // then y meets nothing, then the two z meet each other. This needs read() to sort by the same
    // order that compare() of the strings uses here.
    auto a = entries[0].begin(), b = entries[1].begin();
    while (a != entries[0].end() || b != entries[1].end()) {
      const int order = a == entries[0].end()   ? 1
                        : b == entries[1].end() ? -1
                                                : a->name.compare(b->name);
      // An order of 0 moves both sides on, any other just the side with the smaller name. Each
      // round takes at least one entry, so the loop ends.
      const entry_t *left = order <= 0 ? &*a++ : nullptr, *right = order >= 0 ? &*b++ : nullptr;
      // What was not read is not known to be missing.
      if ((left || is_whole[0]) && (right || is_whole[1])) meet(index, left, right);
    }
  }

  // Fills the list in the order of the names. NULL, or why it is not complete.
  const char* read(const folder_t& folder, int side, std::vector<entry_t>* entries) {
    const char* real = folder.real[side].c_str();
    known_.note(real, real);
    // The two roots are not asked about here, the folders below them are. A refused folder is
    // reported as unread instead of ending the walk.
    if (folder.depth > 0 && !dovrik_tools_perm_may_read(ctx_, real, folders_[0].real[side].c_str()))
      return "not permitted";
    dovrik_platform_dir_t dir(dovrik_linkless_open_folder(real));
    const char* trouble = nullptr;
    while (const auto* found = dir.next()) {
      struct stat status;
      // An entry the listing already knows as a folder needs no call of its own. The size stays
      // unset then, which does no harm, as a folder is entered below with size 0.
      status.st_mode = S_IFDIR;
      if (!found->is_dir &&
          fstatat(dir.fd(), found->name, &status, follows_ ? 0 : AT_SYMLINK_NOFOLLOW) != 0) {
        // A folder may show its names and yet deny a look at the files. The list is then
        // incomplete, and saying nothing would make those files look missing. Other failures, such
        // as a file that has just vanished or a followed link to nowhere, merely drop the entry.
        if (errno == EACCES && !found->is_symlink) trouble = strerror(errno);
        continue;
      }
      const bool is_dir = S_ISDIR(status.st_mode);
      // Pipes, sockets and devices are left out on both sides. A link gets here as a link only
      // when links are not followed; its size is then the length of its target.
      if (is_dir || S_ISREG(status.st_mode) || S_ISLNK(status.st_mode))
        entries->push_back({found->name, is_dir ? 0 : status.st_size, is_dir, !found->is_dir});
    }
    // The loop above ends in the same way after an error as after the last entry, so this is where
    // the two are told apart.
    if (dir.error()) trouble = strerror(dir.error());
    std::sort(entries->begin(), entries->end(), [](auto& a, auto& b) { return a.name < b.name; });
    return trouble;
  }

  // What the two trees have under one name; one of them may be NULL.
  void meet(size_t index, const entry_t* a, const entry_t* b) {
    const entry_t& any = a ? *a : *b;
    // Files are judged by size, so two of equal length with different content count as alike.
    // Folders have size 0 on both sides and are alike as such.
    const bool is_alike = a && b && a->is_dir == b->is_dir && a->size == b->size;
    // Folders that are alike go on, without a line of their own, because their contents may still
    // differ.
    if (is_alike && !any.is_dir) return;
    const std::string rel = index ? folders_[index].rel + "/" + any.name : any.name;
    if (!a || !b)
      differences.push_back(
          {rel, a ? '-' : '+', any.is_dir ? "/" : "  (size=" + std::to_string(any.size) + ")"});
    else if (!is_alike)
      differences.push_back({rel, '~',
                             a->is_dir   ? "  (dir -> file)"
                             : b->is_dir ? "  (file -> dir)"
                                         : "  (" + std::to_string(a->size) + " -> " +
                                               std::to_string(b->size) + " bytes)"});
    // One folder is enough to go on. Where a folder became a file, or is missing on the other
    // side, what lies in it is listed as well, entry by entry.
    if (!(a && a->is_dir) && !(b && b->is_dir)) return;
    // With max_depth 1 the roots have depth 0 and their subfolders would have 1, which is not
    // below the limit, so just the top level is compared.
    const int depth = folders_[index].depth + 1;
    if (depth < max_depth_)
      folders_.push_back({{way_into(index, 0, a), way_into(index, 1, b)}, rel, index, depth});
    else
      depth_capped = true;
  }

  // "" for what is no folder, and for a link that would lead in a circle.
  std::string way_into(size_t parent, int side, const entry_t* entry) const {
    if (!entry || !entry->is_dir) return "";
    const std::string& above = folders_[parent].real[side];
    // Without the special case the root folder would give "//etc" instead of "/etc".
    const std::string path = (above == "/" ? "" : above) + "/" + entry->name;
    char real[PATH_MAX];
    // Plain folders are done here, which saves resolving the path for nearly the whole of a usual
    // tree.
    if (!entry->may_be_link) return path;
    if (!realpath(path.c_str(), real)) return "";
    // Climbs from the current folder to the root and stops where one of them lies in the target of
    // the link. In /t/a a link to /t is a circle, a link to /t/c is not. Looking at the current
    // folder alone would not do: if /t/l leads to /u and a link in /u leads back to /t, then /u is
    // not within /t, but its parent in the walk is.
    for (size_t i = parent; !dovrik_tools_path_in_folder(folders_[i].real[side], real);
         i = folders_[i].parent)
      if (i == 0) return real;
    return "";
  }

  const dovrik_tool_ctx_t* const ctx_;
  const bool follows_;
  const int max_depth_;
  // Finished folders are kept, as later ones name their parents by index.
  std::deque<folder_t> folders_;  // compared and still to compare
  // The walk knows that its paths hold no links. Finding that out again for every folder would take
  // as long as looking at the files.
  dovrik_tools_settled_paths_t known_;
};

// Returns 0 with the path filled in, or the code of an answer already worded. stat() follows
// links, so a root may be given as a link to a folder even without follow_symlinks.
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
  // The walk is complete, or broken off, once this line is done.
  dovrik_compare_dirs_t found(call, path_a, path_b);
  // Half a walk would pass for the whole.
  const bool interrupted = dovrik_tools_interrupted(call.ctx);
  if (interrupted) found.differences.clear();
  // At least one line is shown, whatever the argument says, so a negative value cannot turn into a
  // huge size_t.
  const size_t max_lines =
      size_t(std::max(dovrik_tools_arg_int(call.args, "max_entries", 5000), 1));
  const size_t lines = std::min(max_lines, found.differences.size());
  std::string text;
  // The parentheses are needed: a char plus a string literal would be pointer arithmetic, while "
  // " + one.rel is already a string. A line reads like "~ a/b  (3 -> 5 bytes)".
  for (const difference_t& one : std::span(found.differences).first(lines))
    text += one.sign + (" " + one.rel) + one.remark + "\n";
  // The first one that finds no room still counts.
  const auto counted =
      std::span(found.differences).first(std::min(lines + 1, found.differences.size()));
  // With max_entries 2 and five differences, two lines are shown and three are counted. Folders
  // that were not read have the sign '!' and appear in none of the three sums.
  const auto count = [counted](char sign) {
    return size_t(std::count_if(counted.begin(), counted.end(),
                                [sign](auto& one) { return one.sign == sign; }));
  };
  // One hint at most, the gravest first: an interruption leaves no results at all, cut lines hide
  // differences that were found, and the depth limit hides some that were not looked for.
  const char* hint = interrupted ? "compare_dirs interrupted by user"
                     : lines < found.differences.size()
                         ? "compare_dirs hit max_entries; raise the cap or narrow path_a/path_b"
                     : found.depth_capped
                         ? "compare_dirs hit max_depth; raise the cap or narrow path_a/path_b — "
                           "deeper subdirs were not descended into"
                         : nullptr;
  // Without a hint there is no marker, and the answer ends with the sums.
  const char* marker =
      hint ? dovrik_tools_truncation_marker(call.arena, "results", lines, 0, hint) : nullptr;
  return call.answer(
      0, "[compare_dirs] path_a=%s path_b=%s\n%s---\nadded: %zu  removed: %zu  modified: %zu\n%s%s",
      path_a, path_b, text.c_str(), count('+'), count('-'), count('~'), marker ? marker : "",
      marker ? "\n" : "");
}

// The schema requires path_a alone. That exactly one of path_b and content_b has to be there is
// checked by the handler.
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
    .state = FS_READ,
    .concurrency_safe = true,
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.reads = "path_a path_b"},
};

// The bounds of max_depth are the same as in the clamp of the walk's constructor, and the defaults
// are repeated in the code; change them together.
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
        "the stack.  Truncates at max_entries / max_depth / Ctrl-C with the standard "
        "[dovrik-truncated:] marker; the hint names the specific cap that fired so the caller can "
        "paginate by raising the matching limit or narrowing path_a/path_b.",
    .parameters_schema = R"json({"type":"object","properties":{
"path_a":{"type":"string","description":"Absolute path to the left directory."},
"path_b":{"type":"string","description":"Absolute path to the right directory."},
"max_entries":{"type":"integer","minimum":1,"maximum":100000,"description":"Cap on the number of difference lines emitted (added+removed+modified).  Default 5000.  When the cap is hit the result ends with a [dovrik-truncated:] marker."},
"max_depth":{"type":"integer","minimum":1,"maximum":1024,"description":"Recursion depth cap (1 = top-level only).  Default 64.  Directories whose children would exceed this are still recorded so add/remove signals remain visible, but are not descended into; the result ends with a [dovrik-truncated:] marker whose hint names the depth cap."},
"follow_symlinks":{"type":"boolean","description":"Follow symlinks during the walk (stat instead of lstat).  Default false — symlinks are recorded as files of their own size."}
},"required":["path_a","path_b"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_diff_dirs>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_RARE,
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

// Tools that show what the working tree consists of: list_dir, glob and tree.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/buffer.h"
#include "base/fnmatch.h"
#include "base/json.h"
#include "packs/files/search_pack.h"
#include "packs/pack_call.h"
#include "platform/dir.h"
#include "platform/linkless.h"
#include "platform/shim.h"
#include "tools/files/directory_listing.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"
#include "tools/tool_results.h"

namespace {

// Tree refuses a call whose 'exclude' gives more patterns than this. Glob only stops spelling out
// further variants of its pattern, without an error.
constexpr size_t max_patterns = 64;

// The text lives in a buffer of the calling handler, so it is copied into the arena to outlive it.
// Nothing is cut here: a text over the limit only gets a last line that says how to ask for less.
int hand_over(const dovrik_pack_call_t& call, dovrik_buffer_t& text) {
  if (text.size() > DOVRIK_TOOL_RESULT_MAX) {
    if (!text.view().ends_with('\n')) text.append('\n');
    text.append("[too long for one result: look at one subdirectory at a time]");
  }
  *call.out_text = text.copy_to(call.arena);
  return *call.out_text ? 0 : call.answer(-1, "out of memory");
}

// Compared with the bare name of files and folders alike at every level, so a plain file called
// build goes too. include_hidden does not bring back .git; only default_excludes=false does.
constexpr const char* usual_excludes[] = {
    ".git",  ".svn",    ".hg",   "node_modules", "__pycache__",   ".cache",      ".venv",
    "venv",  "target",  "build", "dist",         ".pytest_cache", ".mypy_cache", ".tox",
    ".idea", ".vscode", "*.o",   "*.pyc",        "*.class"};

// One rendering of a tree. walk prints the entries of an open folder and hands each subfolder to
// descend, which opens it and calls walk again. All levels share out, entries and prefix, so
// max_entries holds for the tree as a whole. The excludes must be parsed before the first walk.
struct tree_t {
  int max_depth, max_entries;
  bool hidden, usual;
  std::vector<std::string> excludes;
  const dovrik_tool_ctx_t* ctx;

  dovrik_buffer_t out;
  int entries = 1;  // the root is one
  bool interrupted = false;
  std::string prefix;  // what stands before the entries of the current level

  // An interruption counts as full, so one test ends every level of the recursion. With
  // max_entries 1 the root has used up the limit and nothing is printed beneath it.
  bool full() const { return entries >= max_entries || interrupted; }

  // False for anything but texts and for too many of them.
  bool parse_excludes(const dovrik_json_t* node) {
    if (!node) return true;
    if (node->type == DOVRIK_JSON_STRING) {
      std::string_view rest = node->string.bytes;
      // Drops separators before the next pattern. When only separators are left, find_first_not_of
      // gives npos, min makes that the whole rest, and the loop ends. From "log , tmp" the piece
      // "log " is cut and trimmed to "log"; the comma goes in the next round, which finds "tmp".
      while (rest.remove_prefix(std::min(rest.size(), rest.find_first_not_of(" ,"))),
             !rest.empty()) {
        const std::string_view pattern = rest.substr(0, rest.find(','));
        excludes.emplace_back(pattern.substr(0, pattern.find_last_not_of(' ') + 1));
        rest.remove_prefix(pattern.size());
      }
    } else if (node->type == DOVRIK_JSON_ARRAY) {
      // Items are neither split at commas nor trimmed. Those that give an empty text are left out
      // and don't count towards the limit.
      for (size_t i = 0; i < node->array.count; i++)
        if (const char* text = dovrik_json_str(&node->array.items[i], ""); *text)
          excludes.emplace_back(text);
    } else {
      return false;
    }
    return excludes.size() <= max_patterns;
  }

  // Expects dir to be open; path only serves to build the paths of subfolders. Interruption is
  // asked about once per folder, and the flag stays set for the levels above.
  void walk(const std::string& path, dovrik_platform_dir_t& dir, int depth) {
    interrupted |= dovrik_tools_interrupted(ctx);
    if (full()) return;
    // The defaulted comparison takes the members in declared order, and false sorts before true:
    // folder zeta stands before file alpha. Swapping the members would mix folders and files.
    struct entry_t {
      bool is_file;
      std::string name;
      auto operator<=>(const entry_t&) const = default;
    };
    std::vector<entry_t> found;
    // Names are filtered before the last entry is determined, so the closing corner falls on one
    // that is really shown.
    while (const auto* entry = dir.next())
      if (!skips(entry->name)) found.push_back({!entry->is_dir, entry->name});
    std::sort(found.begin(), found.end());
    for (const auto& entry : found) {
      // Asked for each entry, because the subfolder printed just before may have used up the rest
      // of the limit.
      if (full()) return;
      entries++;
      const bool last = &entry == &found.back();
      out.append(prefix);
      out.append(last ? "└── " : "├── ");
      out.append(entry.name);
      if (entry.is_file) {
        out.append('\n');
        continue;
      }
      // The length is saved in bytes because the two additions differ: the one with the bar takes
      // 6 bytes, the four spaces take 4.
      const size_t length = prefix.size();
      prefix += last ? "    " : "│   ";
      // Finishes the line begun above with a slash, and perhaps an error, before printing what
      // lies below.
      descend(path + "/" + entry.name, depth + 1);
      prefix.resize(length);
    }
  }

 private:
  bool skips(const char* name) const {
    auto excluded = [&](const auto& patterns) {
      return std::any_of(std::begin(patterns), std::end(patterns), [&](std::string_view pattern) {
        // fnmatch needs a terminated string, which a string_view doesn't promise. It holds here
        // because the patterns are literals or whole std::string objects.
        return dovrik_fnmatch(pattern.data(), name, 0) == 0;
      });
    };
    return (!hidden && *name == '.') || (usual && excluded(usual_excludes)) || excluded(excludes);
  }

  // depth is the level of the entries that would be printed. With max_depth 1 the root's children
  // are level 1 and this gets 2, so a subfolder ends in a slash and stays unopened. If one can't
  // be opened, the reason stands in brackets and its neighbours still follow.
  void descend(const std::string& path, int depth) {
    if (depth > max_depth) return out.append("/\n");
    dovrik_platform_dir_t dir(dovrik_linkless_open_folder(path));
    if (!dir) return out.append(std::string("/ [") + strerror(dir.error()) + "]\n");
    out.append("/\n");
    walk(path, dir, depth);
  }
};

int dovrik_tool_tree(const dovrik_pack_call_t& call) {
  tree_t tree = {
      .max_depth = std::clamp(dovrik_tools_arg_int(call.args, "max_depth", 5), 1, 15),
      .max_entries = std::clamp(dovrik_tools_arg_int(call.args, "max_entries", 200), 1, 2000),
      .hidden = call.flag("include_hidden"),
      .usual = call.flag("default_excludes", true),
      .excludes = {},
      .ctx = call.ctx,
      .out = {},
      .prefix = {},
  };
  // With an empty path 'exclude' is not looked at, so the answer of resolve about the path comes
  // first.
  if (*call.str("path") && !tree.parse_excludes(dovrik_json_object_get(call.args, "exclude")))
    return call.answer(
        DOVRIK_ERR_TOOL_SCHEMA,
        "tree: 'exclude' must be a string (CSV) or array of strings, up to 64 patterns");
  char path[DOVRIK_PATH_CAP];
  if (const int rc = call.resolve("tree", "path", dovrik_tools_path_check_proc, path)) return rc;
  dovrik_platform_dir_t dir(dovrik_linkless_open_folder(path));
  if (dir.error() == ENOTDIR)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "tree: not a directory: %s", path);
  // Only the root fails the call; errors further down become part of the tree.
  if (!dir) return call.answer(-1, "tree: %s: %s", path, strerror(dir.error()));

  tree.out.append(path);
  tree.out.append("/\n");
  tree.walk(path, dir, 1);
  const char* marker = nullptr;
  // Has to come before full(), which is true after an interruption too and would blame
  // max_entries.
  if (tree.interrupted)
    marker = dovrik_tools_truncation_marker(call.arena, "output", size_t(tree.entries), 0,
                                            "interrupted by user before completion");
  else if (tree.full())
    marker = dovrik_tools_truncation_marker(
        call.arena, "results", size_t(tree.max_entries), 0,
        "raise max_entries or descend a subdirectory to see more entries");
  if (marker) {
    tree.out.append(marker);
    tree.out.append('\n');
  }
  return hand_over(call, tree.out);
}

// One search. add_pattern must run before walk, which looks at patterns[0]. walk goes down the
// folders, tests each file's path relative to the root and hands matches to add, in the order the
// folders yield them.
struct glob_t {
  std::vector<std::string> patterns;  // of which one must match
  int max_results;
  const dovrik_tool_ctx_t* ctx;

  dovrik_buffer_t out;
  int matches = 0;
  bool cut = false;  // there are more

  // "*" also matches "/", so that "**" needs no care but for one thing: "**/" may stand for nothing
  // at all.
  void add_pattern(const std::string& pattern) {
    if (std::find(patterns.begin(), patterns.end(), pattern) != patterns.end()) return;
    patterns.push_back(pattern);
    for (size_t at = 0; (at = pattern.find("**/", at)) != pattern.npos; at++)
      if ((at == 0 || pattern[at - 1] == '/') && patterns.size() < max_patterns)
        add_pattern(std::string(pattern).erase(at, 3));
  }

  void walk(const std::string& path, const std::string& relative, int depth) {
    // The root is depth 0, so folders down to 32 levels beneath it are read.
    if (depth > 32) return;
    dovrik_platform_dir_t dir(dovrik_linkless_open_folder(path));
    while (const auto* entry = dir.next()) {
      if (cut || dovrik_tools_interrupted(ctx)) return;
      const std::string name = entry->name;
      if (depth == 0 && (name == ".git" || name == "node_modules" || name == ".svn") &&
          !patterns[0].starts_with(name + "/"))
        continue;
      // Folders are entered but not listed themselves. The pattern is tested before the link, so a
      // stat is spent only on names that match.
      if (entry->is_dir)
        walk(path + "/" + name, relative + name + "/", depth + 1);
      else if (fits(relative + name) && (entry->is_reg || leads_to_file(dir, entry->name)))
        add(relative + name);
    }
  }

 private:
  bool fits(const std::string& path) const {
    return std::any_of(patterns.begin(), patterns.end(), [&](const std::string& pattern) {
      return dovrik_fnmatch(pattern.c_str(), path.c_str(), 0) == 0;
    });
  }

  // What is not listed counts as missing, and who makes it anew writes through the link.
  static bool leads_to_file(const dovrik_platform_dir_t& dir, const char* link) {
    struct stat status;
    return fstatat(dir.fd(), link, &status, 0) == 0 && S_ISREG(status.st_mode);
  }

  void add(const std::string& path) {
    // cut is set by the first match beyond the limit, not by the last one within it: with
    // max_results 2, two matches are complete and a third sets it.
    if (matches == max_results) {
      cut = true;
      return;
    }
    if (matches++) out.append('\n');
    out.append(path);
  }
};

int dovrik_tool_glob(const dovrik_pack_call_t& call) {
  const char* pattern = call.str("pattern");
  if (!*pattern) return call.missing("pattern");
  const char* written = call.str("path");
  char path[DOVRIK_PATH_CAP];
  if (const int rc = call.resolve("glob", "path", dovrik_tools_path_check_proc, path,
                                  *written ? written : "."))
    return rc;
  const int wanted = dovrik_tools_arg_int(call.args, "max_results", 1000);
  glob_t glob = {
      .patterns = {}, .max_results = wanted < 1 ? 1000 : wanted, .ctx = call.ctx, .out = {}};
  // Paths are matched as seen from the root, but patterns may well begin with it.
  const std::string root = std::string(path) + (strcmp(path, "/") == 0 ? "" : "/");
  std::string_view seen = pattern;
  for (const std::string_view start : {std::string_view(root), std::string_view("./")})
    if (seen.starts_with(start)) seen.remove_prefix(start.size());
  glob.add_pattern(std::string(seen));
  // "[id].tsx" is also a name.
  std::string plain(seen);
  // Quotes each bracket, so "[id].tsx" is also tried as "\[id].tsx". The step of 2 passes the
  // backslash and the bracket; a smaller one would find the same bracket again without end. With
  // no bracket the text is unchanged and add_pattern drops it as a duplicate.
  for (size_t at = 0; (at = plain.find('[', at)) != plain.npos; at += 2) plain.insert(at, "\\");
  glob.add_pattern(plain);
  glob.walk(path, "", 0);
  // Matches found so far are dropped here, whereas tree returns its part with a marker.
  if (dovrik_tools_interrupted(call.ctx)) return call.answer(-1, "interrupted");
  if (!glob.matches) {
    // walk reports no errors, so the root is opened again to tell a folder that can't be read from
    // one without matches. Either way the call returns 0.
    const dovrik_platform_dir_t dir(dovrik_linkless_open_folder(path));
    const std::string why = !dir ? std::string(": ") + strerror(dir.error())
                            : strchr(pattern, '{')
                                ? " (braces are plain letters here: call once for each ending)"
                                : "";
    return call.answer(0, "no matches for pattern '%s' under '%s'%s", pattern, path, why.c_str());
  }
  if (glob.cut)
    dovrik_tools_note_truncation(call.ctx, "results", size_t(glob.matches), 0, false,
                                 "raise max_results or narrow the pattern to see more paths");
  return hand_over(call, glob.out);
}

int dovrik_tool_list_dir(const dovrik_pack_call_t& call) {
  char path[DOVRIK_PATH_CAP];
  if (const int rc = call.resolve("list_dir", "path", dovrik_tools_path_check_proc, path))
    return rc;
  struct stat status;
  if (stat(path, &status) != 0) return call.answer(-1, "%s: %s", path, strerror(errno));
  if (!S_ISDIR(status.st_mode)) return call.answer(-1, "%s: not a directory", path);
  // Listing a folder takes the read right, and reaching its entries the search right; asking for
  // both gives a clear error before listing begins.
  if (access(path, R_OK | X_OK) != 0) return call.answer(-1, "%s: %s", path, strerror(errno));
  dovrik_buffer_t listing;
  dovrik_tools_list_directory(path, std::clamp(dovrik_tools_arg_int(call.args, "depth", 1), 1, 10),
                              &listing);
  return hand_over(call, listing);
}

constexpr dovrik_tool_def_t list_dir_tool = {
    .name = "list_dir",
    .description =
        "List directory contents as an indented tree. Use this for current-directory or folder "
        "inspection requests.",
    .parameters_schema = R"json({"type":"object","properties":{
"path":{"type":"string","description":"Directory path to list"},
"depth":{"type":"number","description":"Maximum depth (default 1)"}
},"required":["path"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_list_dir>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_ESSENTIAL,
    .brief = {"List what is in a folder.", "path depth"},
    .concurrency_safe = true,
    .is_read_only = true,
    .check_permission = dovrik_tool_read_check,
    .permission_group = "read",
    .touches = {.reads = "path"},
    .empty_result = "the folder is empty, but perhaps for hidden files",
};

constexpr dovrik_tool_def_t glob_tool = {
    .name = "glob",
    .description =
        "List file paths matching a glob pattern (e.g. 'src/*.c').  Related: search_files (content "
        "match), list_dir (one directory only), tree (hierarchical view).",
    .parameters_schema = R"json({"type":"object","properties":{
"pattern":{"type":"string","description":"Glob pattern.  Supports *, ?, and [...] — NO brace expansion ({a,b}), so issue separate calls for multiple suffixes.","examples":["**/*.c","src/tools_*.c","tests/test_*.c"]},
"path":{"type":"string","description":"Root directory (default: '.')"},
"max_results":{"type":"number","description":"Maximum entries to return (default 1000)"}
},"required":["pattern"],"additionalProperties":false})json",
    .handler = dovrik_pack_handler<dovrik_tool_glob>,
    .state = FS_READ,
    .place = DOVRIK_PLACE_ESSENTIAL,
    .brief = {"List the paths that match a pattern such as src/*.c or **/*.h. It knows no {a,b}.",
              "pattern path"},
    .concurrency_safe = true,
    .is_read_only = true,
    .check_permission = dovrik_tool_read_check,
    .permission_group = "read",
    .touches = {.reads = "path=."},
};

constexpr dovrik_tool_def_t tree_tool = {
    .name = "tree",
    .description =
        "Render a directory tree with built-in exclude patterns (.git, node_modules, __pycache__, "
        "build, dist, *.o, *.pyc, ...). Custom excludes via the 'exclude' arg (fnmatch on "
        "basename). Caps via max_depth (default 5) and max_entries (default 200). Hidden entries "
        "are skipped unless include_hidden=true. Use this instead of bash 'find' or 'tree' to "
        "inspect project structure.",
    .parameters_schema =
        R"json({"type":"object","required":["path"],"additionalProperties":false,"properties":{
"path":{"type":"string","description":"Directory to walk."},
"max_depth":{"type":"integer","minimum":1,"maximum":15,"description":"Levels of children to show beneath the root (default 5, max 15). max_depth=1 shows only immediate children; same semantics as Unix tree(1) -L."},
"max_entries":{"type":"integer","minimum":1,"maximum":2000,"description":"Maximum number of entries emitted (default 200, max 2000)."},
"include_hidden":{"type":"boolean","description":"Include dotfiles / dot-directories. Default false."},
"default_excludes":{"type":"boolean","description":"Apply the built-in exclude list (.git, node_modules, __pycache__, build, dist, *.o, *.pyc, etc.). Default true. Set false to see the full tree under your own exclude rules."},
"exclude":{"oneOf":[{"type":"string"},{"type":"array","items":{"type":"string"}}],"description":"Additional fnmatch patterns to exclude (string CSV or array of strings). Matched against the basename only."}
}})json",
    .handler = dovrik_pack_handler<dovrik_tool_tree>,
    .state = FS_READ,
    .concurrency_safe = true,
    .is_read_only = true,
    .check_permission = dovrik_tool_read_check,
    .permission_group = "read",
    .touches = {.reads = "path"},
};

}  // namespace

// Returns how many tools were registered, or the first error. Tools registered before the error
// stay so.
int dovrik_tools_register_search() {
  int count = 0;
  for (const auto* tool : {&list_dir_tool, &dovrik_tool_search_files_def, &glob_tool, &tree_tool}) {
    if (const int rc = dovrik_tools_register(tool)) return rc;
    count++;
  }
  return count;
}

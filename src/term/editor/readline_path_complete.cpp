/*
 * Lists one folder and turns the entries that fit into whole words for the editor. What was typed
 * is split at its last slash: the front part names the folder and is kept as typed in the words,
 * the rest must start the entry's name. Nothing is sorted, so the words come in the order of the
 * listing.
 */
#include "term/editor/readline_path_complete.h"

#include <algorithm>

#include "base/utf8.h"
#include "platform/dir.h"
#include "platform/shim.h"

namespace {

constexpr std::string_view dull_folders[] = {
    "node_modules", ".git",  "build",  "dist", "__pycache__", ".svn",    ".hg",   ".bzr",
    "venv",         ".venv", "target", "out",  ".dovrik",     ".config", ".local"};
constexpr std::string_view dull_endings[] = {".o",  ".pyc", ".pyo",   ".so",   ".a",   ".la",
                                             ".lo", ".dll", ".dylib", ".gcno", ".gcda"};

bool is_dull(std::string_view name, bool is_folder) {
  if (is_folder) return std::count(std::begin(dull_folders), std::end(dull_folders), name) > 0;
  return std::any_of(std::begin(dull_endings), std::end(dull_endings),
                     [name](std::string_view ending) { return name.ends_with(ending); });
}

}  // namespace

std::vector<std::string> dovrik_readline_complete_path(std::string_view typed,
                                                       bool (*allowed)(const char* path)) {
  if (typed == "~") return {"@~/"};
  // "src/te" gives "src/" and "te". Without a slash, npos + 1 wraps to 0 and all of it is the
  // start of a name.
  const std::string shown(typed.substr(0, typed.rfind('/') + 1));
  const std::string_view start = typed.substr(shown.size());
  const std::string folder = shown.starts_with("~/") ? (getenv("HOME") ?: "") + shown.substr(1)
                             : shown.empty()         ? "./"
                                                     : shown;
  const bool hidden_too = typed.find('.') != typed.npos;
  std::vector<std::string> words;
  dovrik_platform_dir_t dir(folder);
  while (const auto* entry = dir.next()) {
    const std::string_view name = entry->name;
    if (!name.starts_with(start) || (name[0] == '.' && !hidden_too) || !dovrik_utf8_valid(name))
      continue;
    const std::string path = folder + entry->name;
    dovrik_platform_stat_t target;
    // A link to a folder counts as one and gets its "/". One that leads nowhere fails the stat and
    // passes as a file.
    const bool is_folder =
        entry->is_dir ||
        (entry->is_symlink && dovrik_platform_stat(path.c_str(), &target) == 0 && target.is_dir);
    // The name decides by its kind: a file called "build" stays, a folder of that name goes.
    if (is_dull(name, is_folder) || (allowed && !allowed(path.c_str()))) continue;
    words.push_back("@" + shown + entry->name + (is_folder ? "/" : ""));
  }
  return words;
}

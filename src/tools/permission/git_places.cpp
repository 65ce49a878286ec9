/*
 * Reads git's configuration files with a small parser of its own and derives from them the places,
 * submodules, aliases and editor settings that the callers ask for. read_settings flattens one
 * file into "section.key" pairs, repository_t finds the git folders, and for_each_config walks the
 * files and their includes, handing each to a callback in which the public functions pick what
 * they need. Paths pass through resolved(), where "" stands for failure, so results are filtered
 * for it. Nothing is kept here between calls: each reads the files anew.
 */
#include "tools/permission/git_places.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <set>
#include <string_view>

#include "base/strutils.h"
#include "platform/dir.h"
#include "platform/fileio.h"
#include "tools/permission/tool_paths.h"

namespace {

using text_t = std::string_view;

constexpr size_t max_file = 1 << 20;
constexpr size_t max_configs = 32;  // includes may form a circle

// `[includeIf "gitdir:x"]` with `path = y` becomes {"includeif.path", "y"}, so names must be
// compared in lower case.
struct setting_t {
  std::string name;  // "section.key" in lower case, without the subsection
  std::string value;
};

// "" for what is no plain file: a pipe would never end.
std::string text_of(const std::string& file) {
  struct stat status;
  std::string text;
  // stat follows links, so a linked configuration file is read too; a missing file and the path ""
  // both give an empty text.
  if (stat(file.c_str(), &status) == 0 && S_ISREG(status.st_mode))
    dovrik_fileio_read_text(file.c_str(), max_file, &text);
  return text;
}

std::string take_name(text_t* rest) {
  std::string name;
  for (; !rest->empty() && (isalnum(uint8_t(rest->front())) || rest->front() == '-');
       rest->remove_prefix(1))
    name += dovrik_ascii_lower(rest->front());
  return name;
}

// Up to `end` outside of quotes, or a comment; without the quotes and the blanks around it.
std::string take_value(text_t* rest, char end) {
  std::string value;
  // Length of `value` up to its last character that is no outer blank. For ` "a #b" c ; comment`
  // the loop collects "a #b c " and kept is 6, which cuts the last blank but not those between the
  // words.
  size_t kept = 0;
  for (bool quoted = false; !rest->empty();) {
    char c = rest->front();
    // A line end stops even an open quote. The stopping character stays in `rest`, for the caller
    // to look at.
    if (c == '\n' || (!quoted && (c == end || c == '#' || c == ';'))) break;
    rest->remove_prefix(1);
    const bool escaped = c == '\\' && !rest->empty();
    // An escaped line end joins two lines: it passes the check above but is not added below.
    if (escaped) c = rest->front(), rest->remove_prefix(1);
    const bool blank = !quoted && isspace(uint8_t(c));
    if (c == '"' && !escaped)
      quoted = !quoted;
    else if (c != '\n' && !(blank && value.empty()))
      value += c;
    if (!blank) kept = value.size();
  }
  return value.substr(0, kept);
}

std::vector<setting_t> read_settings(const std::string& file) {
  const std::string text = text_of(file);
  std::string section;
  std::vector<setting_t> settings;
  for (text_t rest = text; !rest.empty();) {
    const char c = rest.front();
    // Section names are consumed with their bracket further down, so a letter met here begins a
    // key.
    if (isalpha(uint8_t(c))) {
      const std::string key = take_name(&rest);
      // Skips to the "=". A key without one stops at the line end or comment instead, and the
      // second take_value then yields "".
      take_value(&rest, '=');
      if (rest.starts_with('=')) rest.remove_prefix(1);
      settings.push_back({section + "." + key, take_value(&rest, '\n')});
      continue;
    }
    // A comment goes up to its line end, or to the end of the text when find gives npos. Anything
    // else advances by one, so the loop ends.
    rest.remove_prefix(c == '#' || c == ';' ? std::min(rest.find('\n'), rest.size()) : 1);
    if (c != '[') continue;
    // Only the first name counts. The subsection is dropped by take_value, which knows quotes: the
    // "]" in `"gitdir:x]y"` does not close the header.
    section = take_name(&rest);
    take_value(&rest, ']');
  }
  return settings;
}

// "" when it does not resolve.
std::string resolved(const std::string& path, const std::string& from) {
  char real[DOVRIK_PATH_CAP];
  const std::string whole =
      path.starts_with('/') || path.starts_with("~/") ? path : from + "/" + path;
  // An empty path is refused, as it would otherwise resolve to `from` itself.
  return !path.empty() && dovrik_tools_path_normalize(whole.c_str(), real) == 0 ? real : "";
}

// Where a file that holds nothing but `lead` and a path points; `otherwise` when it is none.
std::string pointed_at(const std::string& file, text_t lead, const std::string& otherwise) {
  std::string text = text_of(file);
  // A .git that is a folder reads as "" and so gives `otherwise`. A pointer that is there but does
  // not resolve gives "" instead.
  if (text.empty() || !text.starts_with(lead)) return otherwise;
  text.resize(text.find_last_not_of("\r\n") + 1);
  return resolved(text.substr(lead.size()), file.substr(0, file.rfind('/')));
}

// A link's target lies elsewhere, yet writing to it changes the hook, so targets are listed beside
// the folder.
void add_hooks(const std::string& folder, std::vector<dovrik_git_place_t>* places) {
  places->push_back({folder, true});
  dovrik_platform_dir_t hooks(folder);
  while (const auto* entry = hooks.next())
    if (entry->is_symlink) places->push_back({resolved(entry->name, folder), false});
}

// The folder of the repository, and the one that all its working trees share.
struct repository_t {
  // The order matters: `common` is initialised from `git`. Without a commondir file both are the
  // same.
  std::string git, common;
  explicit repository_t(const std::string& root)
      : git(pointed_at(root + "/.git", "gitdir: ", root + "/.git")),
        common(pointed_at(git + "/commondir", "", git)) {}
};

struct config_t {
  std::string path;
  bool is_users;
  bool is_included = false;
};

// Calls fn(config, file, settings) for each configuration file that git reads there.
template <class F>
void for_each_config(const std::string& root, const repository_t& repository, F fn) {
  // The user's files go from the system's to the personal one, so a callback that keeps the last
  // value lets ~/.gitconfig win over /etc/gitconfig. Includes are queued behind all five.
  std::vector<config_t> configs = {{repository.common + "/config", false},
                                   {repository.git + "/config.worktree", false},
                                   {"/etc/gitconfig", true},
                                   {"~/.config/git/config", true},
                                   {"~/.gitconfig", true}};
  for (size_t i = 0; i < std::min(configs.size(), max_configs); i++) {
    // A copy, since push_back below may move the elements while `config` is still in use.
    const config_t config = configs[i];
    const std::string file = resolved(config.path, root);
    const std::vector<setting_t> settings = read_settings(file);
    // Conditional includes are followed whatever their condition. A relative path starts at the
    // folder of the file that names it: `inc` in ~/.gitconfig becomes "~/inc".
    for (const auto& [name, value] : settings)
      if (name == "include.path" || name == "includeif.path")
        configs.push_back({resolved(value, config.path.substr(0, config.path.rfind('/'))),
                           config.is_users, true});
    fn(config, file, settings);
  }
}

// Calls fn(setting, is_users) for each that holds in the project.
template <class F>
void for_each_setting(F fn) {
  const char* root = dovrik_tools_project_root();
  const std::string project = root ? root : "/";
  for_each_config(project, repository_t(project),
                  [&](const config_t& config, const std::string&, const auto& settings) {
                    for (const setting_t& setting : settings) fn(setting, config.is_users);
                  });
}

}  // namespace

bool dovrik_git_has_repository(const std::string& folder) {
  const std::string git = folder + "/.git";
  struct stat status;
  // Either HEAD is there, or .git exists but can't be entered as a folder, as with the file of a
  // linked working tree.
  return lstat((git + "/HEAD").c_str(), &status) == 0 ||
         (lstat(git.c_str(), &status) == 0 && lstat((git + "/.").c_str(), &status) != 0);
}

std::string dovrik_git_shared_folder(const std::string& root) {
  return repository_t(root).common;
}

std::vector<dovrik_git_place_t> dovrik_git_obeyed_places(const std::string& root) {
  const repository_t repository(root);
  std::vector<dovrik_git_place_t> places = {{resolved(".gitmodules", root), false}};
  add_hooks(resolved("hooks", repository.common), &places);
  for_each_config(
      root, repository,
      [&](const config_t& config, const std::string& file, const std::vector<setting_t>& settings) {
        // The user's own main files are left out, but a hooks folder that they name is still added
        // below.
        if (!config.is_users || config.is_included) places.push_back({file, false});
        for (const auto& [name, value] : settings)
          if (name == "core.hookspath") add_hooks(resolved(value, root), &places);
      });
  // Hooks that lie in the root itself can't be told from the rest of the project.
  std::erase_if(places, [&](const dovrik_git_place_t& place) {
    // Tests whether the root lies in the place, so `hooksPath = .` and folders above the root are
    // dropped, along with what did not resolve.
    return place.path.empty() || dovrik_tools_path_in_folder(root, place.path);
  });
  return places;
}

std::vector<std::string> dovrik_git_submodules(const std::string& root) {
  std::vector<std::string> folders;
  for (const auto& [name, value] : read_settings(root + "/.gitmodules")) {
    const std::string folder = name == "submodule.path" ? resolved(value, root) : "";
    // The length check leaves out the root itself, as for `path = .`; other settings come as ""
    // and fail it too.
    if (folder.size() > root.size() && dovrik_tools_path_in_folder(folder, root))
      folders.push_back(folder);
  }
  return folders;
}

std::string dovrik_git_user_alias(const std::string& name) {
  std::string key = "alias." + name, alias;
  for (char& c : key) c = dovrik_ascii_lower(c);
  bool is_projects = false;
  for_each_setting([&](const setting_t& setting, bool is_users) {
    // The last value wins, but one project setting of that name voids the result, wherever it
    // comes in the order.
    if (setting.name == key) alias = setting.value, is_projects |= !is_users;
  });
  return is_projects ? "" : alias;
}

std::vector<std::string> dovrik_git_editor_keys() {
  std::set<std::string> keys;
  for_each_setting([&](const setting_t& setting, bool) {
    if (setting.name == "core.editor" || setting.name == "sequence.editor")
      keys.insert(setting.name);
  });
  return {keys.begin(), keys.end()};
}

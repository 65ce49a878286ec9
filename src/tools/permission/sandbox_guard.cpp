#include "tools/permission/sandbox_guard.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <set>

#include "base/split.h"
#include "config/config.h"
#include "platform/shim.h"
#include "tools/permission/git_places.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"

namespace {

using paths_t = std::vector<std::string>;

// Removing a folder lifts the mounts on it in every sandbox, so each run holds a shared lock on
// those that it relies on.
class mount_points_t {
 public:
  ~mount_points_t() {
    for (const auto& [path, point] : points_)
      if (point.made_by == getpid() && flock(point.fd.get(), LOCK_EX | LOCK_NB) == 0)
        rmdir(path.c_str());  // unless something has been put there meanwhile
  }

  void provide(const std::string& path) {
    const std::lock_guard hold(lock_);
    const bool made = mkdir(path.c_str(), 0755) == 0;
    if (!made && points_.count(path)) return;
    point_t& point = points_[path];
    point.fd.reset(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    point.made_by = made ? getpid() : 0;
    flock(point.fd.get(), LOCK_SH | LOCK_NB);
  }

 private:
  struct point_t {
    dovrik_fd_t fd;
    pid_t made_by;
  };
  std::mutex lock_;
  std::map<std::string, point_t> points_;
} mount_points;

bool lies_in(const std::string& path, const paths_t& folders) {
  return std::any_of(folders.begin(), folders.end(), [&](const std::string& folder) {
    return dovrik_tools_path_in_folder(path, folder);
  });
}

// Adds what the path leads to, when that is there and a command could write to it.
void guard(const std::string& path, const paths_t& writable, paths_t* out) {
  char real[DOVRIK_PATH_CAP];
  if (!realpath(path.c_str(), real) || lies_in(real, *out)) return;
  if (lies_in(real, writable) ||
      std::any_of(writable.begin(), writable.end(),
                  [&](const std::string& folder) { return lies_in(folder, {real}); }))
    out->emplace_back(real);
}

bool exists(const std::string& path) {
  return access(path.c_str(), F_OK) == 0;
}

// The folder, or where it is missing the first of those that would have to be made for it.
void guard_folder(std::string folder, const paths_t& writable, paths_t* out) {
  while (!exists(folder.substr(0, folder.rfind('/') + 1))) folder.resize(folder.rfind('/'));
  if (lies_in(folder, writable) && !lies_in(folder, *out)) mount_points.provide(folder);
  guard(folder, writable, out);
}

// What the next git in this working tree obeys, besides its .git.
void guard_tree(const std::string& root, const paths_t& writable, std::set<std::string>* seen,
                paths_t* out) {
  if (!seen->insert(root).second) return;
  for (const dovrik_git_place_t& place : dovrik_git_obeyed_places(root))
    place.is_folder ? guard_folder(place.path, writable, out) : guard(place.path, writable, out);
  for (const std::string& module : dovrik_git_submodules(root)) {
    if (exists(module + "/.git")) {
      guard(module + "/.git", writable, out);
      guard_tree(module, writable, seen, out);
    } else {  // not checked out: git would enter a repository made there
      guard_folder(module, writable, out);
    }
  }
}

// A folder on PATH, such as a virtual environment's, could get a "git" or a "bwrap" of its own.
void guard_programs(const paths_t& writable, const paths_t& by_choice, paths_t* out) {
  for (const std::string_view folder : dovrik_split(getenv("PATH") ?: "", ':')) {
    char real[DOVRIK_PATH_CAP];
    if (realpath(std::string(folder).c_str(), real) && lies_in(real, writable) &&
        !lies_in(real, by_choice) && !std::count(writable.begin(), writable.end(), real))
      guard(real, writable, out);
  }
}

paths_t folders_above(const paths_t& places, const paths_t& writable) {
  std::set<std::string> above;  // sorted, so each comes before what is in it
  for (std::string folder : places)
    while (folder.resize(folder.rfind('/')), lies_in(folder, writable))
      if (!std::count(writable.begin(), writable.end(), folder)) above.insert(folder);
  return {above.begin(), above.end()};
}

}  // namespace

bool dovrik_sandbox_guarded_places(const paths_t& writable, const paths_t& by_choice,
                                   dovrik_sandbox_guard_t* out) {
  paths_t homes;  // where later runs look
  char real[DOVRIK_PATH_CAP];
  for (const char* folder : {dovrik_tools_project_root(), "."})
    if (folder && realpath(folder, real)) homes.emplace_back(real);
  // Git and svn go up from here, and stop at the first folder that satisfies them.
  if (homes.size() == 2 && lies_in(homes[1], {homes[0]}))
    for (std::string folder = homes[1]; folder.size() > homes[0].size();
         folder.resize(folder.rfind('/')))
      homes.push_back(folder);
  paths_t folders = homes, places;
  folders.insert(folders.end(), writable.begin(), writable.end());
  std::set<std::string> trees;
  for (const std::string& folder : folders) {
    const bool is_home = std::count(homes.begin(), homes.end(), folder);
    for (const std::string name : {"/.git", "/.dovrik", "/.svn"}) {
      const std::string path = folder + name;
      // An empty .svn would only puzzle people who have no use for it.
      if (name == "/.svn" && !exists(path) && !dovrik_tools_command_on_path("svn")) continue;
      if (is_home && lies_in(folder, writable)) {
        mount_points.provide(path);
        if (readlink(path.c_str(), real, sizeof real) >= 0) return false;
      }
      if (!std::count(by_choice.begin(), by_choice.end(), path)) guard(path, writable, &places);
    }
    guard(folder + "/.dovrik/settings.json", writable, &places);
    const bool is_empty_git = exists(folder + "/.git/") && !exists(folder + "/.git/HEAD");
    if (exists(folder + "/.git") && !is_empty_git) guard_tree(folder, writable, &trees, &places);
  }
  if (const char* home = getenv("HOME"))
    guard(std::string(home) + "/.config/dovrik", writable, &places);
  guard(dovrik_config_path(), writable, &places);
  guard_programs(writable, by_choice, &places);
  *out = {folders_above(places, writable), places};
  return true;
}

/*
 * Tells secret files by patterns on their names, and finds those that are secret because a link in
 * the home folder leads to them. find_links() pairs such names with the real paths behind them,
 * and dovrik_secret_other_name() turns a real path back into its name at home, which the patterns
 * can then judge. The list is kept between questions only while a snapshot lives; one mutex guards
 * it and the count of snapshots.
 */
#include "tools/permission/secret_places.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "base/fnmatch.h"
#include "config/config.h"
#include "platform/dir.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"

namespace {

// "*" also matches "/" in all of these.
constexpr const char* credentials[] = {
    "*/.aws/credentials",
    "*/.aws/config",
    "*/.ssh/id_*",
    "*/.ssh/*_key",
    "*/.netrc",
    "*/.git-credentials",
    "*/.gnupg/*",
    "*/.config/gh/hosts.yml",
    "*/.kube/config",
    "*/.docker/config.json",
    "*/.azure/*",
    "*/.config/gcloud/*",
    "*.pem",
    "*/.envrc",
    "*/.config/dovrik/config",
    "*/.config/dovrik/confirmed-projects",  // which projects may run commands unasked
};

// Often part of a project: may be read, but not written.
constexpr const char* write_only_credentials[] = {"*.key", "*.env", "*.env.*"};

constexpr const char* secret_folders[] = {
    "*/.aws",    "*/.aws/*",    "*/.ssh",           "*/.ssh/*",
    "*/.gnupg",  "*/.gnupg/*",  "*/.kube",          "*/.kube/*",
    "*/.azure",  "*/.azure/*",  "*/.config/gcloud", "*/.config/gcloud/*",
    "*/.docker", "*/.docker/*", "*/.config/dovrik", "*/.config/dovrik/*",
};

// Where the above lie in the home folder.
constexpr const char* home_places[] = {".aws",   ".azure",         ".docker",    ".gnupg",
                                       ".kube",  ".ssh",           ".netrc",     ".git-credentials",
                                       ".envrc", ".config/gcloud", ".config/gh", ".config/dovrik"};

bool matches(std::span<const char* const> patterns, const char* path) {
  return std::any_of(patterns.begin(), patterns.end(),
                     [&](const char* pattern) { return dovrik_fnmatch(pattern, path, 0) == 0; });
}

// `target` is the normalised path that `name` leads to. `holds_project` is set when the project's
// root lies in that target.
struct link_t {
  std::string name, target;
  bool holds_project;
};

std::vector<link_t> find_links() {
  std::vector<link_t> links;
  // A path that stays the same when normalised has no link in it and needs no second name; one
  // that can't be normalised is left out too.
  const auto add = [&](const std::string& name, const char* path) {
    char real[DOVRIK_PATH_CAP];
    if (dovrik_tools_path_normalize(path, real) != 0 || name == real) return;
    const char* root = dovrik_tools_project_root();
    links.push_back({name, real, root && dovrik_tools_path_in_folder(root, real)});
  };
  const std::string home = getenv("HOME") ?: "";
  // The configuration may lie elsewhere. Its usual name makes it match the credentials wherever it
  // is, unless the user has allowed writing it.
  if (!dovrik_tools_switched_on("DOVRIK_ALLOW_WRITE_CONFIG"))
    add(home + "/.config/dovrik/config", dovrik_config_path());
  for (const char* place : home_places) {
    const std::string path = home + "/" + place;
    dovrik_platform_dir_t listing(path);
    while (const auto* entry = listing.next()) {
      const std::string name = path + "/" + entry->name;
      // Skills and instructions are often linked from where they are worked on.
      if (!entry->is_reg && !entry->is_dir &&
          (!path.ends_with("/dovrik") || dovrik_secret_is_credential(name.c_str())))
        add(name, name.c_str());
    }
    // The place itself may be the link, as when ~/.ssh leads to a folder of dotfiles.
    add(path, path.c_str());
  }
  return links;
}

// Not recursive: find_links() runs while it is held, so nothing called from there may ask
// dovrik_secret_other_name().
std::mutex links_lock;
int snapshots;
std::optional<std::vector<link_t>> known_links;

}  // namespace

bool dovrik_secret_is_credential(const char* path) {
  return matches(credentials, path);
}

bool dovrik_secret_is_write_credential(const char* path) {
  return matches(credentials, path) || matches(write_only_credentials, path);
}

bool dovrik_secret_is_unreadable(const char* path) {
  return matches(credentials, path) || matches(secret_folders, path);
}

// With ~/.ssh leading to /d/ssh, the path /d/ssh/id_x keeps its rest "/id_x" and becomes the
// .ssh/id_x of the home folder. The first link that fits decides.
std::string dovrik_secret_other_name(const char* real) {
  const std::lock_guard hold(links_lock);
  if (!known_links || snapshots == 0) known_links = find_links();
  for (const link_t& link : *known_links) {
    if (!dovrik_tools_path_in_folder(real, link.target)) continue;
    const std::string name = link.name + (real + link.target.size());
    // Whoever works in that very folder must be able to see its other files.
    if (!link.holds_project || dovrik_secret_is_credential(name.c_str())) return name;
  }
  return "";
}

dovrik_secret_snapshot_t::dovrik_secret_snapshot_t() {
  const std::lock_guard hold(links_lock);
  snapshots++;
  // A new snapshot starts from the links as they are now, even when another one is still alive.
  known_links.reset();
}

// The list may stay behind: with a count of 0 the next question replaces it.
dovrik_secret_snapshot_t::~dovrik_secret_snapshot_t() {
  const std::lock_guard hold(links_lock);
  snapshots--;
}

/*
 * Turns paths into absolute ones free of links and decides from the result whether a file may be
 * written, watched or linked to, whether it is secret, and whether a write needs a question. Most
 * checks compare text, so they rely on the normalised form. The allow and deny lists and the
 * project root are shared by the process, the root being searched once and kept until it is
 * forgotten. The trail of checked paths and the table of settled ones belong to a thread; the
 * table makes a path mean the same in a later step as when it was first looked up. The root also
 * serves to filter PATH, so that programs are not taken from folders inside the project.
 */
#include "tools/permission/tool_paths.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <optional>
#include <string_view>
#include <utility>

#include "base/fnmatch.h"
#include "base/split.h"
#include "config/config.h"
#include "platform/shim.h"
#include "platform/sysinfo.h"
#include "tools/permission/git_places.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

// "*" also matches "/" in all of these.
constexpr const char* proc_files[] = {"/proc/*/environ", "/proc/*/cmdline", "/proc/*/mem",
                                      "/proc/kcore"};

constexpr const char* system_paths[] = {
    "/etc",  "/etc/*",  "/private/etc", "/private/etc/*", "/usr",  "/usr/*",
    "/boot", "/boot/*", "/sys",         "/sys/*",         "/proc", "/proc/*",
    "/dev",  "/dev/*",  "/private/dev", "/private/dev/*", "/root", "/root/*",
};

// Also what has dovrik itself start commands: tool servers, and the projects whose hooks may act. A
// working copy names the server that the svn tools ask without a question.
constexpr const char* runs_later[] = {"*/.git",
                                      "*/.git/*",
                                      "*/.svn",
                                      "*/.svn/*",
                                      "*/.dovrik/settings.json",
                                      "*/.config/dovrik/mcp.json",
                                      "*/.config/dovrik/confirmed-projects"};

template <size_t N>
bool matches(const char* const (&patterns)[N], const char* path) {
  for (const char* pattern : patterns)
    if (dovrik_fnmatch(pattern, path, 0) == 0) return true;
  return false;
}

// Does the test hold for a normalised path, or for the name that it has in the home folder?
bool by_any_name(bool (*test)(const char* path), const char* real) {
  // The temporary string lives until the whole expression is done, so a test may use the pointer
  // during its call but not keep it.
  return test(real) || test(dovrik_secret_other_name(real).c_str());
}

bool is_write_credential(const char* real) {
  return by_any_name(dovrik_secret_is_write_credential, real);
}

bool is_secret(const char* real) {
  return by_any_name(dovrik_secret_is_unreadable, real);
}

// Lets a check refuse in one statement; callers who don't want the text pass null. The reasons
// passed here are string literals, so the pointer stays good after the check returns.
int refuse(const char** reason, const char* text) {
  if (reason) *reason = text;
  return -1;
}

// Static and therefore empty at the start. An empty allow list lets every path pass that check; it
// does not forbid all.
char allow_list[DOVRIK_PATH_CAP], deny_list[DOVRIK_PATH_CAP];

// Null clears the list. snprintf returns the length it would have needed, so a value of at least
// the buffer's size means that the text was cut.
void install_list(char (&list)[DOVRIK_PATH_CAP], const char* text, const char* name) {
  if (!text) text = "";
  if (snprintf(list, sizeof list, "%s", text) >= int(sizeof list))
    fprintf(stderr, "[tools] path %s truncated to %zu bytes.\n", name, sizeof list - 1);
}

// Null unless dovrik_tools_path_trail() has set it; then the secret and scope checks append the
// paths they judge, whatever the verdict.
thread_local std::vector<std::string>* trail;
// The innermost table of this thread; the object itself belongs to whoever created it.
thread_local dovrik_tools_settled_paths_t* settled;

std::mutex project_lock;
// No value means not searched yet, which differs from "", so that a search without a result is not
// repeated at each call.
std::optional<std::string> project;  // its root, "" when there is none

bool exists(const std::string& path) {
  struct stat status;
  // lstat, so a link counts as existing even when it leads nowhere.
  return lstat(path.c_str(), &status) == 0;
}

// An empty .git is none, and anybody may have left one in a folder such as /tmp.
bool holds_repository(const std::string& folder) {
  struct stat git, around;
  if (stat((folder + "/.git").c_str(), &git) != 0 || stat((folder + "/").c_str(), &around) != 0)
    return false;
  // Skips a .git owned by another user in a folder that everybody may write to. With /tmp, mode
  // 1777, somebody else's /tmp/.git does not make /tmp the project, but one's own does.
  if (git.st_uid != geteuid() && (around.st_mode & S_IWOTH)) return false;
  // In a linked worktree or a submodule .git is a file and is accepted as it is; a folder must
  // hold a HEAD.
  return !S_ISDIR(git.st_mode) || exists(folder + "/.git/HEAD");
}

// Git is not asked: it would believe what the files of a cloned repository tell it.
std::string find_project_root() {
  char cwd[DOVRIK_PATH_CAP];
  if (!getcwd(cwd, sizeof cwd)) return "";
  // Cuts one name per round: "/a/b", "/a", then "" ends the loop. The root folder itself is not
  // examined.
  for (std::string folder = cwd; folder.size() > 1; folder.resize(folder.rfind('/')))
    if (holds_repository(folder)) return folder;
  // Without a repository the working directory is the project.
  return cwd;
}

bool make_absolute(const char* path, std::string* out) {
  std::string whole;
  // Only "~" and "~/…" mean the home folder; "~name" is treated as an ordinary relative name.
  if (*path == '~' && (path[1] == '/' || !path[1])) {
    const char* home = getenv("HOME");
    if (!home || !*home) return false;
    whole = home;
    path++;
  }
  whole += path;
  // Also reached after "~" when HOME is itself relative.
  if (whole[0] != '/') {
    char cwd[DOVRIK_PATH_CAP];
    if (!getcwd(cwd, sizeof cwd)) return false;
    whole = std::string(cwd) + "/" + whole;
  }
  *out = whole;
  // Strictly less, as callers copy the text with its closing zero into buffers of this size.
  return whole.size() < DOVRIK_PATH_CAP;
}

// What an absolute path would mean if it held no links.
std::string without_dots(std::string_view rest) {
  std::string path;
  while (!rest.empty()) {
    const std::string_view name = dovrik_take_until(&rest, '/');
    if (name == "..")
      path.resize(path.empty() ? 0 : path.rfind('/'));
    else if (!name.empty() && name != ".")
      path.append("/").append(name);
  }
  return path;
}

// Follows the links of an absolute path. False when there are too many or it gets too long.
bool follow_links(std::string rest, std::string* out) {
  std::string walked;  // free of links and dots; "" is the root
  int links = 0;
  for (size_t at = 0; at < rest.size();) {
    const size_t end = std::min(rest.find('/', at), rest.size());
    const std::string name = rest.substr(at, end - at);
    at = end + 1;
    if (name.empty() || name == ".") continue;
    // `walked` holds no links any more, so dropping its last name gives the true parent, as the
    // kernel would find it.
    if (name == "..") {
      walked.resize(walked.empty() ? 0 : walked.rfind('/'));
      continue;
    }
    // The length before the new name is kept so that a relative target can start from the folder
    // that holds the link.
    const size_t parent = walked.size();
    walked += "/" + name;
    if (walked.size() >= DOVRIK_PATH_CAP) return false;
    char target[DOVRIK_PATH_CAP];
    const ssize_t n = readlink(walked.c_str(), target, sizeof target);
    if (n < 0) continue;  // no link, or nothing there
    // Links that lead to each other would never end; 40 is also the limit in Linux.
    if (++links > 40) return false;
    walked.resize(target[0] == '/' ? 0 : parent);
    // The target goes in front of what is still to be walked. With l a link to "../b", "/a/l/x"
    // stops at "/a/l", falls back to "/a" and goes on with "../b/x", which ends at "/b/x". `at`
    // can be one past the end after the last name, hence the min.
    rest = std::string(target, size_t(n)) + "/" + rest.substr(std::min(at, rest.size()));
    at = 0;
  }
  *out = walked.empty() ? "/" : walked;
  return true;
}

// Could a command change where the folder leads? Also when a link does.
bool leads_through_project(std::string folder) {
  char real[DOVRIK_PATH_CAP];
  if (!folder.starts_with('/')) return true;  // it counts from the working directory
  // Tests the folder and each one above it. A path that passes through the project and leaves it
  // by a link counts too, since that link could be changed; a part that doesn't resolve is passed
  // over for the next shorter one.
  for (; !folder.empty(); folder.resize(folder.rfind('/')))
    if (realpath(folder.c_str(), real) && dovrik_tools_path_in_project(real)) return true;
  return false;
}

}  // namespace

// Becomes the current table of its thread and remembers the one before. Nested objects must
// therefore end in reverse order, on the thread that made them.
dovrik_tools_settled_paths_t::dovrik_tools_settled_paths_t()
    : outer_(std::exchange(settled, this)) {}

dovrik_tools_settled_paths_t::~dovrik_tools_settled_paths_t() {
  settled = outer_;
}

// The pointer leads into the table, so it must not be used after the table is gone.
const char* dovrik_tools_settled_paths_t::find(const char* path) const {
  const auto known = known_.find(path);
  return known == known_.end() ? nullptr : known->second.c_str();
}

void dovrik_tools_settled_paths_t::note(const char* path, const char* real) {
  // Once settled_ is set, nothing more is added, while find() goes on answering from what is
  // there.
  if (!settled_) known_.emplace(path, real);
}

int dovrik_tools_path_normalize(const char* path, char out[DOVRIK_PATH_CAP]) {
  // strnlen stops at the limit, so a path without a closing zero within it is refused and not read
  // further. On failure `out` is left as it was.
  if (!path || !*path || strnlen(path, DOVRIK_PATH_CAP) == DOVRIK_PATH_CAP) return -1;
  // Comes before the look at the disk: a link exchanged after the first look-up must not give the
  // same path another meaning. The key is the path as written, so a relative one keeps the working
  // directory it was first resolved in.
  if (const char* known = settled ? settled->find(path) : nullptr) {
    strcpy(out, known);
    return 0;
  }
  std::string real;
  if (!make_absolute(path, &real) || !follow_links(real, &real)) return -1;
  strcpy(out, real.c_str());
  if (settled) settled->note(path, out);
  return 0;
}

std::string dovrik_tools_path_as_written(const char* path) {
  std::string whole;
  return make_absolute(path, &whole) ? without_dots(whole) : "";
}

// For operations on the entry itself, such as a link, whose last name must not be followed. In /w,
// "a/l/" loses its slash, "a/" becomes "/w/a", and the result is "/w/a/l" wherever l leads.
int dovrik_tools_path_normalize_entry(const char* path, char out[DOVRIK_PATH_CAP]) {
  std::string_view whole = path ? path : "";
  while (whole.size() > 1 && whole.back() == '/') whole.remove_suffix(1);
  const size_t at = whole.rfind('/') + 1;  // none: npos + 1 is 0
  const std::string_view name = whole.substr(at);
  // Such a path does not end in the name of an entry, so the whole is resolved.
  if (name.empty() || name == "." || name == ".." || whole == "~")
    return dovrik_tools_path_normalize(path, out);
  char folder[DOVRIK_PATH_CAP];
  if (dovrik_tools_path_normalize(at ? std::string(whole.substr(0, at)).c_str() : ".", folder) != 0)
    return -1;
  // A folder of one character is the root; leaving it out avoids "//name".
  const std::string real = std::string(folder[1] ? folder : "") + "/" + std::string(name);
  if (real.size() >= DOVRIK_PATH_CAP) return -1;
  strcpy(out, real.c_str());
  return 0;
}

// Compares whole names: "/a/bc" is not in "/a/b", because a "c" and no "/" follows. A folder
// counts as being in itself. Links and dots are not looked at, so both sides should be normalised.
bool dovrik_tools_path_in_folder(std::string_view path, std::string_view folder) {
  if (folder.empty() || !path.starts_with(folder)) return false;
  return path.size() == folder.size() || folder.back() == '/' || path[folder.size()] == '/';
}

int dovrik_tools_path_check_proc(const char* path, const char** reason) {
  if (!path || !*path) return refuse(reason, "empty path");
  char real[DOVRIK_PATH_CAP];
  // Tested as written and as resolved. The text catches "/proc/self/environ" directly, the
  // resolved form a link elsewhere that leads there.
  if (matches(proc_files, path) ||
      (dovrik_tools_path_normalize(path, real) == 0 && matches(proc_files, real)))
    return refuse(reason, "proc introspection path blocked (API key exposure risk)");
  return 0;
}

bool dovrik_tools_path_is_secret(const char* path) {
  char real[DOVRIK_PATH_CAP];
  if (dovrik_tools_path_normalize(path, real) != 0) return false;
  if (trail) trail->emplace_back(real);
  // The name as written counts as well: a link with a secret's name is treated as one even if its
  // target has another name.
  return is_secret(real) || dovrik_secret_is_unreadable(dovrik_tools_path_as_written(path).c_str());
}

int dovrik_tools_path_check_write(const char* path, const char** reason) {
  if (!path || !*path) return refuse(reason, "empty path");
  char real[DOVRIK_PATH_CAP];
  // A path that can't be normalised is still held against the lists, as it was written.
  return dovrik_tools_path_check_entry(dovrik_tools_path_normalize(path, real) == 0 ? real : path,
                                       reason);
}

// Expects a normalised path. The deny list comes first, so it wins over the allow list; being
// allowed does not open the configuration file, which has a switch of its own.
int dovrik_tools_path_check_entry(const char* real, const char** reason) {
  char config[DOVRIK_PATH_CAP];
  if (dovrik_tools_glob_list_match(deny_list, real)) return refuse(reason, "denied by path policy");
  if (*allow_list && !dovrik_tools_glob_list_match(allow_list, real))
    return refuse(reason, "not in path allowlist");
  if (!dovrik_tools_switched_on("DOVRIK_ALLOW_WRITE_CONFIG") &&
      dovrik_tools_path_normalize(dovrik_config_path(), config) == 0 && strcmp(real, config) == 0)
    return refuse(reason, "dovrik config file write blocked");
  if (dovrik_tools_switched_on("DOVRIK_PATH_DENY_SYSTEM") && matches(system_paths, real))
    return refuse(reason, "system path (DOVRIK_PATH_DENY_SYSTEM is active)");
  return 0;
}

// Stricter than the check for writing: a path that doesn't resolve is refused, and system paths
// are blocked without a switch. Secrets and paths outside the project have one switch each, and
// one does not open the other.
int dovrik_tools_path_check_watch(const char* path, const char** reason) {
  if (!path || !*path) return refuse(reason, "empty path");
  char real[DOVRIK_PATH_CAP];
  if (dovrik_tools_path_normalize(path, real) != 0) return refuse(reason, "path does not resolve");
  if (matches(proc_files, real)) return refuse(reason, "proc introspection path blocked");
  if (matches(system_paths, real))
    return refuse(reason, "system path blocked (metadata leak via watcher)");
  if (!dovrik_tools_switched_on("DOVRIK_READ_ALLOW_SECRETS") && is_secret(real))
    return refuse(reason, "secret-file path blocked (use DOVRIK_READ_ALLOW_SECRETS=1 to override)");
  if (!dovrik_tools_switched_on("DOVRIK_WRITE_ALLOW_OUTSIDE") &&
      !dovrik_tools_path_in_project(real))
    return refuse(reason, "path outside project (use DOVRIK_WRITE_ALLOW_OUTSIDE=1 to override)");
  return 0;
}

int dovrik_tools_path_check_symlink(const char* target, const char* link_path,
                                    const char** reason) {
  if (!target || !*target) return refuse(reason, "empty target");
  if (!link_path || !*link_path) return refuse(reason, "empty link_path");
  // The folder is what counts: a link that is already there must not be followed.
  std::string folder = link_path;
  while (folder.size() > 1 && folder.back() == '/') folder.pop_back();
  const size_t slash = folder.rfind('/');
  folder = slash == folder.npos ? "." : folder.substr(0, slash + 1);
  char real[DOVRIK_PATH_CAP];
  if (dovrik_tools_path_normalize(folder.c_str(), real) != 0)
    return refuse(reason, "link_path cannot be resolved");
  // A relative target counts from the folder of the link, not from the working directory. For
  // "a/b/l" in /w and the target "../x" this gives "/w/a/b/../x", which then resolves to "/w/a/x".
  const std::string whole = *target == '/' ? target : std::string(real) + "/" + target;
  if (whole.size() >= DOVRIK_PATH_CAP)
    return refuse(reason, "target path too long after relative resolution");
  if (dovrik_tools_path_normalize(whole.c_str(), real) != 0)
    return refuse(reason, "target cannot be resolved");
  if (matches(proc_files, real))
    return refuse(reason, "proc introspection target blocked (API key exposure risk)");
  if (by_any_name(dovrik_secret_is_credential, real))
    return refuse(reason,
                  "credential target blocked (symlink would expose secrets to later reads)");
  if (is_write_credential(real))
    return refuse(reason, "credential target blocked (symlink would let later writes clobber)");
  if (matches(system_paths, real))
    return refuse(reason, "system path target blocked (symlink follow would escalate)");
  // Whoever writes through the new link writes to its target, so the target has to pass the rules
  // for writing too.
  return dovrik_tools_path_check_write(real, reason);
}

int dovrik_tools_path_write_scope(const char* abs_path, const dovrik_tool_ctx_t* ctx) {
  char real[DOVRIK_PATH_CAP];
  // A path that doesn't resolve is judged as written; null can't be judged at all and leads to a
  // question.
  const char* path = dovrik_tools_path_normalize(abs_path, real) == 0 ? real : abs_path;
  return path ? dovrik_tools_path_entry_scope(path, ctx) : SCOPE_ASK;
}

bool dovrik_tools_path_runs_later(const char* real) {
  return matches(runs_later, real);
}

bool dovrik_tools_path_in_repository(std::string_view real) {
  // Goes upwards from the folder: "/srv/x.git/hooks" has no HEAD, but "/srv/x.git" does, so the
  // answer is yes. The test for a repository comes first, so the nearest folder that has one ends
  // the search with no.
  for (std::string folder(real); folder.size() > 1; folder.resize(folder.rfind('/'))) {
    if (dovrik_git_has_repository(folder)) return false;
    if (exists(folder + "/HEAD")) return true;
  }
  return false;
}

bool dovrik_tools_path_leads_to_running(const char* real) {
  const std::string_view path = real;
  // Writing a HEAD can turn a plain folder into a repository, so that name counts wherever it is.
  if (path.ends_with("/HEAD") || dovrik_tools_path_in_repository(path.substr(0, path.rfind('/'))))
    return true;
  const char* root = dovrik_tools_project_root();
  if (root)
    for (const dovrik_git_place_t& place : dovrik_git_obeyed_places(root))
      if (dovrik_tools_path_in_folder(real, place.path)) return true;
  char settings[DOVRIK_PATH_CAP];
  // Resolved from the working directory, this also finds the file when the settings are a link;
  // the pattern in `runs_later` knows them by name only.
  return dovrik_tools_path_normalize(".dovrik/settings.json", settings) == 0 &&
         strcmp(real, settings) == 0;
}

// The first rule that fits decides: credentials are denied even in the scratch folder or the
// project, then scratch is free, then the project or the switch gives 0, and the rest leads to a
// question. The path must be normalised already.
int dovrik_tools_path_entry_scope(const char* path, const dovrik_tool_ctx_t* ctx) {
  char scratch[DOVRIK_PATH_CAP];
  if (trail) trail->emplace_back(path);
  auto notice = [&](const char* text) {
    dovrik_tools_notice(ctx, 0, "⚠", (text + std::string(path)).c_str());
  };
  // First of all: the scratch folder and the project may hold some too.
  if (is_write_credential(path)) {
    notice("Security: credential file detected — ");
    return DENY;
  }
  if (dovrik_tools_scratch_dir(scratch, sizeof scratch) == 0) {
    char real[DOVRIK_PATH_CAP];
    // The temporary folder is often reached through a link, as /tmp is on macOS, so its plain name
    // might not match a resolved path.
    if (dovrik_tools_path_normalize(scratch, real) == 0 && dovrik_tools_path_in_folder(path, real))
      return SCRATCH_SAFE;
  }
  if (dovrik_tools_switched_on("DOVRIK_WRITE_ALLOW_OUTSIDE") || dovrik_tools_path_in_project(path))
    return 0;
  notice("Writing outside project scope: ");
  return SCOPE_ASK;
}

// Returns the former list so that the caller can put it back afterwards. The list belongs to the
// caller and must outlive its time here; null stops the recording.
std::vector<std::string>* dovrik_tools_path_trail(std::vector<std::string>* next) {
  return std::exchange(trail, next);
}

void dovrik_tools_path_lists(const char* allow, const char* deny) {
  install_list(allow_list, allow, "allowlist");
  install_list(deny_list, deny, "denylist");
}

// The pointer stays good until dovrik_tools_project_forget(), so it should not be kept across that
// call. The lock also makes threads that arrive together share one search.
const char* dovrik_tools_project_root() {
  const std::lock_guard hold(project_lock);
  if (!project) project = find_project_root();
  return project->empty() ? nullptr : project->c_str();
}

// Needed after a change of the working directory: the next question about the root searches again
// from there.
void dovrik_tools_project_forget() {
  const std::lock_guard hold(project_lock);
  project.reset();
}

bool dovrik_tools_path_in_project(const char* path) {
  const char* root = dovrik_tools_project_root();
  return root && path && dovrik_tools_path_in_folder(path, root);
}

std::string dovrik_tools_outer_path() {
  const char* path = getenv("PATH");
  if (!path || !*path) return "/usr/local/bin:/usr/bin:/bin";
  const char* root = dovrik_tools_project_root();
  // With the root folder as the project every absolute folder of PATH would drop out, so PATH is
  // left whole.
  if (!root || strcmp(root, "/") == 0) return path;
  // One call of git asks a dozen times, and the folders may lie on a slow disk. A link among them
  // can be changed later.
  constexpr int kept_ms = 1000;
  static std::mutex lock;
  static std::string known_root, known_path, outer;
  static int64_t known_ms;
  const std::lock_guard hold(lock);
  // At the first call known_root is empty and `root` is not, so nothing stale is returned. A new
  // project or a changed PATH is noticed at once, a changed link after a second at the latest.
  if (known_root == root && known_path == path &&
      dovrik_platform_monotonic_ms() - known_ms < kept_ms)
    return outer;
  outer.clear();
  // The order is kept. In the project /w, "/usr/bin:/w/bin:.:/bin" becomes "/usr/bin:/bin"; "."
  // goes because it counts from the working directory. If nothing is left, the result is empty.
  for (const std::string_view folder : dovrik_split(path, ':'))
    if (!leads_through_project(std::string(folder)))
      outer.append(outer.empty() ? "" : ":").append(folder);
  known_root = root, known_path = path, known_ms = dovrik_platform_monotonic_ms();
  return outer;
}

// Searches what the filter above leaves of PATH, so a folder inside the project can't supply the
// program.
std::string dovrik_tools_outer_program(const char* name) {
  return dovrik_tools_find_program(name, dovrik_tools_outer_path().c_str());
}

int dovrik_tools_scratch_dir(char* buf, size_t cap) {
  return dovrik_platform_session_tmpdir(buf, cap);
}

void dovrik_tools_scratch_cleanup_orphans() {
  dovrik_platform_tmpdir_prune();
}

void dovrik_tools_scratch_cleanup_self() {
  dovrik_platform_session_tmpdir_cleanup();
}

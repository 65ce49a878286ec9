// Reads the kernel's event queue at each scan. inotify watches single folders, so every folder
// below a recursive root has a watch of its own, and new folders get theirs as they appear.
#include <sys/inotify.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>
#include <unordered_map>

#include "platform/dir.h"
#include "platform/fswatch_backend.h"
#include "platform/shim.h"

namespace {

constexpr uint32_t mask = IN_MODIFY | IN_ATTRIB | IN_MOVED_FROM | IN_MOVED_TO | IN_CREATE |
                          IN_DELETE | IN_DELETE_SELF | IN_MOVE_SELF;

// A process that never stops writing must not keep a scan from ending.
constexpr int max_reads = 1000;

struct watch_t {
  int wd;
  bool is_dir;
};

struct inotify_t final : dovrik_fswatch_t {
  explicit inotify_t(int queue_fd) : dovrik_fswatch_t(DOVRIK_FSWATCH_INOTIFY), queue(queue_fd) {}

  int add(const std::string& path, bool recursive) override {
    const auto known = roots.find(path);
    const bool covered = known != roots.end() && known->second.recursive >= recursive;
    const int error = covered && watches.contains(path) ? 0 : cover(path, recursive);
    if (!watches.contains(path)) return DOVRIK_ERR_FSWATCH_IO;
    auto& root = roots[path];
    root.uses++;
    root.recursive |= recursive;
    return error;
  }

  void root_removed(const std::string& path) override { drop(path, true); }

  int fd() const override { return queue.get(); }

  int update() override {
    alignas(inotify_event) char buffer[65536];
    for (int reads = 0; reads < max_reads; reads++) {
      const ssize_t len = read(queue.get(), buffer, sizeof buffer);
      if (len < 0 && errno == EINTR) continue;
      if (len < 0 && errno != EAGAIN) return DOVRIK_ERR_FSWATCH_IO;
      if (len <= 0) {
        announced.clear();
        break;
      }
      for (ssize_t at = 0; at < len;) {
        const auto* event = reinterpret_cast<const inotify_event*>(buffer + at);
        at += ssize_t(sizeof *event + event->len);
        take(*event);
      }
    }
    if (overflowed)  // the folders that appeared meanwhile went unnoticed
      for (const auto& [path, root] : roots) cover(path, root.recursive);
    overflowed = false;
    return 0;
  }

 private:
  void take(const inotify_event& event) {
    if (event.mask & IN_Q_OVERFLOW) {
      record_loss();
      overflowed = true;
    }
    // One file watched under several spellings has one descriptor. What follows changes the tables.
    std::vector<std::string> spellings;
    const auto [first, last] = paths.equal_range(event.wd);
    for (auto it = first; it != last; ++it) spellings.push_back(*it->second);
    for (const std::string& path : spellings) {
      if (event.len > 0 && event.name[0])
        take_entry(event, path + "/" + event.name);
      else
        take_self(event, path);
    }
  }

  void take_entry(const inotify_event& event, const std::string& path) {
    const bool is_dir = event.mask & IN_ISDIR;
    if (is_dir && is_ignored_name(event.name)) return;
    if (event.mask & (IN_CREATE | IN_MOVED_TO) && announced.erase(path) == 0) {
      record(path, DOVRIK_FSWATCH_CREATED, is_dir);
      if (is_dir && is_below_recursive_root(path)) watch_tree(path, true);
    }
    if (event.mask & (IN_DELETE | IN_MOVED_FROM)) {
      record(path, DOVRIK_FSWATCH_DELETED, is_dir);
      announced.erase(path);
      if (is_dir) drop(path, false);
    }
    if (event.mask & (IN_MODIFY | IN_ATTRIB)) record(path, DOVRIK_FSWATCH_MODIFIED, is_dir);
  }

  void take_self(const inotify_event& event, const std::string& path) {
    const auto watch = watches.find(path);
    if (watch == watches.end()) return;
    if (event.mask & IN_MOVE_SELF && still_means(path, event.wd)) return;
    const bool gone = event.mask & (IN_DELETE_SELF | IN_MOVE_SELF);
    const size_t slash = path.rfind('/');
    const bool parent_tells = slash != path.npos && watches.contains(path.substr(0, slash));
    if (!parent_tells && event.mask & (IN_MODIFY | IN_ATTRIB))
      record(path, DOVRIK_FSWATCH_MODIFIED, watch->second.is_dir);
    if (!parent_tells && gone) record(path, DOVRIK_FSWATCH_DELETED, watch->second.is_dir);
    if (gone || event.mask & IN_IGNORED) drop(path, false);
  }

  // "." stays what it is when the working folder is renamed.
  bool still_means(const std::string& path, int wd) {
    const int now = inotify_add_watch(queue.get(), path.c_str(), mask);
    if (now >= 0 && !paths.contains(now)) inotify_rm_watch(queue.get(), now);
    return now == wd;
  }

  int cover(const std::string& path, bool recursive) {
    struct stat st;
    if (lstat(path.c_str(), &st) != 0) return DOVRIK_ERR_FSWATCH_IO;
    if (recursive && S_ISDIR(st.st_mode)) return watch_tree(path, false);
    return watch(path, S_ISDIR(st.st_mode), 0) == 0 ? 0 : DOVRIK_ERR_FSWATCH_IO;
  }

  // Watches a folder and all folders below it. With `announce`, what is in them is new.
  int watch_tree(const std::string& top, bool announce) {
    std::vector<std::string> pending = {top};
    while (!pending.empty()) {
      const std::string dir = std::move(pending.back());
      pending.pop_back();
      const int error = watch(dir, true, IN_ONLYDIR | IN_DONT_FOLLOW);
      if (error == ENOSPC || error == ENOMEM) return DOVRIK_ERR_FSWATCH_IO;
      if (error) continue;  // gone or unreadable, which says nothing about the others
      dovrik_platform_dir_t folder(dir);
      while (const auto* entry = folder.next()) {
        const bool is_dir = entry->is_dir;
        if (!announce && !is_dir) continue;
        std::string path = dir + "/" + entry->name;
        if (is_dir && is_ignored_name(entry->name)) continue;
        if (announce && announced.insert(path).second) record(path, DOVRIK_FSWATCH_CREATED, is_dir);
        if (is_dir) pending.push_back(std::move(path));
      }
    }
    return 0;
  }

  // 0 or an errno. Also renews the watch of a path that means another file by now.
  int watch(const std::string& path, bool is_dir, uint32_t flags) {
    const int wd = inotify_add_watch(queue.get(), path.c_str(), mask | flags);
    if (wd < 0) return errno;
    const auto [known, fresh] = watches.try_emplace(path, watch_t{wd, is_dir});
    if (!fresh && known->second.wd == wd) return 0;
    if (!fresh) release(known);
    known->second = {wd, is_dir};
    paths.emplace(wd, &known->first);
    return 0;
  }

  using watches_t = std::map<std::string, watch_t, std::less<>>;

  void release(watches_t::iterator watch) {
    const int wd = watch->second.wd;
    const auto [first, last] = paths.equal_range(wd);
    paths.erase(std::find_if(first, last,
                             [&](const auto& entry) { return entry.second == &watch->first; }));
    if (!paths.contains(wd)) inotify_rm_watch(queue.get(), wd);
  }

  // Forgets the watches of a path and of everything below it, or only those that no root needs.
  void drop(const std::string& path, bool keep_needed) {
    const std::string below = path + "/", behind = path + char('/' + 1);
    auto drop_range = [&](watches_t::iterator from, watches_t::iterator to) {
      while (from != to) {
        const auto watch = from++;
        if (keep_needed && (roots.contains(watch->first) || is_below_recursive_root(watch->first)))
          continue;
        release(watch);
        watches.erase(watch);
      }
    };
    drop_range(watches.lower_bound(path), watches.upper_bound(path));
    drop_range(watches.lower_bound(below), watches.lower_bound(behind));
    // Another folder of that name may bring entries of the same names.
    announced.erase(announced.lower_bound(below), announced.lower_bound(behind));
  }

  bool is_below_recursive_root(std::string_view path) const {
    return std::any_of(roots.begin(), roots.end(), [&](const auto& entry) {
      const std::string_view root = entry.first;
      return entry.second.recursive && path.starts_with(root) &&
             (path.size() == root.size() || path[root.size()] == '/');
    });
  }

  const dovrik_fd_t queue;
  watches_t watches;
  std::unordered_multimap<int, const std::string*> paths;  // watch descriptor to keys of `watches`
  // What a walk of a new folder reported already; the kernel may still do so.
  std::set<std::string> announced;
  bool overflowed = false;
};

}  // namespace

std::unique_ptr<dovrik_fswatch_t> dovrik_fswatch_inotify_new() {
  const int fd = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
  return fd < 0 ? nullptr : std::make_unique<inotify_t>(fd);
}

// Compares snapshots of everything below the roots, one lstat an entry and scan.
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

#include "platform/dir.h"
#include "platform/fswatch_backend.h"

namespace {

struct entry_t {
  std::string path;
  int64_t mtime_ns, size;
  uint64_t inode;
  bool is_dir;

  entry_t(std::string p, const struct stat& st)
      : path(std::move(p)),
        mtime_ns(int64_t(st.st_mtim.tv_sec) * 1'000'000'000 + st.st_mtim.tv_nsec),
        size(st.st_size),
        inode(st.st_ino),
        is_dir(S_ISDIR(st.st_mode)) {}
  // The inode tells apart a file that replaced another under the same path, even if size and time
  // agree.
  bool changed_from(const entry_t& old) const {
    return mtime_ns != old.mtime_ns || size != old.size || inode != old.inode;
  }
};

struct polling_t final : dovrik_fswatch_t {
  polling_t() : dovrik_fswatch_t(DOVRIK_FSWATCH_POLLING) {}

  // A root that is new or turns recursive brings entries into the next snapshot that were there
  // before. Dropping the baseline keeps them from passing as created. Adding a root again with no
  // wider reach keeps the baseline.
  int add(const std::string& path, bool recursive) override {
    auto& root = roots[path];
    if (root.uses++ == 0 || recursive > root.recursive) baseline = false;
    root.recursive |= recursive;
    return 0;
  }
  // The root's entries may drop out of the next snapshot, which compare() would take for
  // deletions.
  void root_removed(const std::string&) override { baseline = false; }
  void ignore_added() override { baseline = false; }

  int update() override {
    std::vector<entry_t> now = take_snapshot();
    if (baseline) compare(now);
    baseline = true;
    snapshot = std::move(now);
    return 0;
  }

 private:
  std::vector<entry_t> take_snapshot() const {
    std::vector<entry_t> found;
    for (const auto& [path, root] : roots) {
      struct stat st;
      // A missing root adds no entries but stays in the list, so it is reported as deleted now and
      // as created when it returns.
      if (lstat(path.c_str(), &st) != 0) continue;
      found.emplace_back(path, st);
      std::vector<std::string> pending;
      if (S_ISDIR(st.st_mode)) pending.push_back(path);
      while (!pending.empty()) {
        const std::string dir = std::move(pending.back());
        pending.pop_back();
        list(dir, root.recursive, &found, &pending);
      }
    }
    // Roots may overlap.
    std::sort(found.begin(), found.end(),
              [](const entry_t& a, const entry_t& b) { return a.path < b.path; });
    // With recursive roots a and a/b, a/b/f is found twice. Sorting made the two neighbours, as
    // unique() needs, and compare() counts on each path standing once.
    found.erase(std::unique(found.begin(), found.end(),
                            [](const entry_t& a, const entry_t& b) { return a.path == b.path; }),
                found.end());
    return found;
  }

  void list(const std::string& dir, bool recursive, std::vector<entry_t>* found,
            std::vector<std::string>* pending) const {
    dovrik_platform_dir_t folder(dir);
    while (const auto* entry = folder.next()) {
      struct stat st;
      // An entry that vanished since it was listed is skipped. Links are not followed, so one that
      // leads upwards can't make the walk endless.
      if (is_ignored_name(entry->name) ||
          fstatat(folder.fd(), entry->name, &st, AT_SYMLINK_NOFOLLOW) != 0)
        continue;
      found->emplace_back(dir + "/" + entry->name, st);
      if (recursive && S_ISDIR(st.st_mode)) pending->push_back(found->back().path);
    }
  }

  // Merges two lists sorted by path. From old a, c and new b, c: a sorts before b and is deleted,
  // b sorts before c and is created, then c meets c and is compared by its attributes.
  void compare(const std::vector<entry_t>& now) {
    auto old = snapshot.cbegin();
    auto current = now.cbegin();
    while (old != snapshot.cend() || current != now.cend()) {
      const int order = old == snapshot.cend()  ? 1
                        : current == now.cend() ? -1
                                                : old->path.compare(current->path);
      if (order < 0) {
        record(old->path, DOVRIK_FSWATCH_DELETED, old->is_dir);
      } else if (order > 0) {
        record(current->path, DOVRIK_FSWATCH_CREATED, current->is_dir);
      } else if (current->changed_from(*old)) {
        record(current->path, DOVRIK_FSWATCH_MODIFIED, current->is_dir);
      }
      old += order <= 0;
      current += order >= 0;
    }
  }

  std::vector<entry_t> snapshot;  // sorted by path
  bool baseline = false;          // the snapshot fits the roots and the ignored names
};

}  // namespace

std::unique_ptr<dovrik_fswatch_t> dovrik_fswatch_polling_new() {
  return std::make_unique<polling_t>();
}

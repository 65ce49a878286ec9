/*
 * Walks a tree depth first and hands each item to a callback before looking inside it. Items are
 * examined and opened relative to their parent's open descriptor, while the path and the name in
 * the archive are built up alongside. With links followed, a chain of the folders above, kept on
 * the call stack, stops cycles.
 */
#include "archive/archive_walk.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>

#include "base/io_interrupt.h"
#include "platform/dir.h"

namespace {

using item_t = dovrik_archive_item_t;
using visit_fn = std::function<int(const item_t&)>;

constexpr size_t max_name = 8191;

void look_at(item_t* item) {
  const int flags = item->follow ? 0 : AT_SYMLINK_NOFOLLOW;
  item->error = fstatat(item->folder, item->leaf, &item->info, flags) == 0 ? 0 : -errno;
  // Overrides a successful look, so a folder with such a name is reported and not entered.
  if (item->name.size() > max_name) item->error = -ENAMETOOLONG;
}

dovrik_fd_t open_item(const item_t& item, int flags) {
  // Without `follow`, an item that has become a link since it was looked at fails to open.
  flags |= O_RDONLY | O_CLOEXEC | (item.follow ? 0 : O_NOFOLLOW);
  return dovrik_fd_t(openat(item.folder, item.leaf, flags));
}

std::string with_slash(const std::string& folder) {
  // An empty name stays empty, so that members below it don't start with a slash.
  return folder.empty() || folder.ends_with('/') ? folder : folder + '/';
}

// The folders that a walk is in.
struct above_t {
  // Inode numbers are unique only within a device, so both are compared.
  dev_t device;
  ino_t inode;
  const above_t* next;
};

bool leads_back(const item_t& item, const above_t* above) {
  while (above && (above->inode != item.info.st_ino || above->device != item.info.st_dev))
    above = above->next;
  return above;
}

int walk(item_t& item, const visit_fn& visit, bool follow, const above_t* above) {
  if (dovrik_is_interrupted()) return -EINTR;
  if (follow && !item.error && leads_back(item, above)) item.error = -ELOOP;
  // The minimum turns a prune, 1, into 0 for the caller and passes negative errors on.
  if (const int rc = visit(item); rc || item.error || !S_ISDIR(item.info.st_mode))
    return std::min(rc, 0);

  dovrik_platform_dir_t listing(open_item(item, O_DIRECTORY).release());
  if (listing) {
    const std::string path = with_slash(item.path), name = with_slash(item.name);
    const above_t here = {item.info.st_dev, item.info.st_ino, above};
    item_t child = {{}, {}, listing.fd(), nullptr, follow, item.depth + 1, 0, {}};
    while (const auto* entry = listing.next()) {
      // `leaf` points into the listing's entry, so it is set anew after each next().
      child.leaf = entry->name;
      child.path.assign(path).append(child.leaf);
      child.name.assign(name).append(child.leaf);
      look_at(&child);
      if (const int rc = walk(child, visit, follow, &here)) return rc;
    }
  }
  item.error = -listing.error();
  // The second visit, with the error set, lets the callback decide whether an unreadable folder
  // ends the walk.
  return item.error ? std::min(visit(item), 0) : 0;
}

}  // namespace

int dovrik_archive_item_t::open(dovrik_fd_t* file, struct stat* now) const {
  // The type is checked on the open descriptor, since the name may lead elsewhere by now;
  // O_NONBLOCK keeps a FIFO there from blocking.
  dovrik_fd_t fd = open_item(*this, O_NONBLOCK | O_NOCTTY);
  if (!fd || fstat(fd.get(), now) != 0) return -errno;
  if (!S_ISREG(now->st_mode)) return -EINVAL;
  *file = std::move(fd);
  return 0;
}

dovrik_archive_item_t dovrik_archive_item(const char* path, const char* name, bool follow) {
  // With AT_FDCWD as folder, the whole path serves as the leaf.
  item_t item = {path, name, AT_FDCWD, path, follow, 0, 0, {}};
  look_at(&item);
  return item;
}

int dovrik_archive_walk(dovrik_archive_item_t start, const visit_fn& visit, bool follow) {
  return walk(start, visit, follow, nullptr);
}

/*
 * Hands owner, group and extended attributes of an old file to the open file that replaces it, and
 * works out the mode that may follow.
 */
#include "platform/file_heritage.h"

#include <linux/limits.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <string>

namespace {

void copy_attributes(const char* from, int to) {
  fremovexattr(to, "system.posix_acl_access");  // what the folder gives to new files
  const ssize_t size = llistxattr(from, nullptr, 0);
  if (size <= 0) return;
  std::string names(size_t(size), '\0'), value(XATTR_SIZE_MAX, '\0');
  // If the list has grown since it was measured, the call fails and the maximum turns that into no
  // names.
  names.resize(size_t(std::max<ssize_t>(llistxattr(from, names.data(), names.size()), 0)));
  for (size_t at = 0; at < names.size(); at += strlen(&names[at]) + 1) {
    const char* name = &names[at];
    if (strcmp(name, "security.capability") == 0) continue;  // every change takes these away
    const ssize_t length = lgetxattr(from, name, value.data(), value.size());
    if (length >= 0) fsetxattr(to, name, value.data(), size_t(length), 0);
  }
}

}  // namespace

mode_t dovrik_file_inherit(int heir, const struct stat& old, const char* path) {
  // Two calls, so that a refused owner doesn't cost the group as well.
  const bool group = fchown(heir, uid_t(-1), old.st_gid) == 0;
  const bool owner = fchown(heir, old.st_uid, gid_t(-1)) == 0;
  copy_attributes(path, heir);
  if (owner && group) return old.st_mode & 07777;
  // With the group alone, 04755 becomes 0755. Without it, the new group gets just what others had:
  // 0664 becomes 0644.
  return group ? old.st_mode & 0777 : (old.st_mode & 0707) | (old.st_mode & 07) << 3;
}

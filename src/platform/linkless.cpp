#include "platform/linkless.h"

#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <string_view>

#include "base/split.h"
#include "platform/shim.h"

namespace {

constexpr int folder_flags = O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;

// Steps from folder to folder up to the last name of the path, which it leaves in `leaf`: "." where
// the path has none. Missing folders are made if `mode` is given.
dovrik_fd_t enter_parent(std::string_view path, const mode_t* mode, std::string* leaf) {
  dovrik_fd_t at(open(path.starts_with('/') ? "/" : ".", folder_flags));
  while (path.ends_with('/')) path.remove_suffix(1);
  const size_t name = path.rfind('/') + 1;  // none: npos + 1 is 0
  *leaf = path.substr(name);
  if (leaf->empty()) *leaf = ".";
  for (std::string_view rest = path.substr(0, name); at && !rest.empty();) {
    const std::string step(dovrik_take_until(&rest, '/'));
    if (step.empty()) continue;
    int next = openat(at.get(), step.c_str(), folder_flags);
    if (next < 0 && errno == ENOENT && mode &&
        (mkdirat(at.get(), step.c_str(), *mode) == 0 || errno == EEXIST))
      next = openat(at.get(), step.c_str(), folder_flags);
    at.reset(next);
  }
  return at;
}

}  // namespace

int dovrik_linkless_open(const char* path, int flags, mode_t mode) {
  open_how how = {};
  how.flags = uint64_t(flags | O_NOFOLLOW | O_CLOEXEC);
  how.mode = flags & O_CREAT ? mode : 0;
  how.resolve = RESOLVE_NO_SYMLINKS;
  const int fd = int(syscall(SYS_openat2, AT_FDCWD, path, &how, sizeof how));
  // Old kernels and some containers don't have the call.
  if (fd >= 0 || (errno != ENOSYS && errno != EPERM)) return fd;
  std::string leaf;
  const dovrik_fd_t folder = enter_parent(path, nullptr, &leaf);
  return folder ? openat(folder.get(), leaf.c_str(), int(how.flags), mode) : -1;
}

int dovrik_linkless_open_folder(const std::string& path) {
  return dovrik_linkless_open(path.c_str(), O_RDONLY | O_DIRECTORY);
}

int dovrik_linkless_mkdir(const char* path, mode_t mode, bool parents) {
  std::string leaf;
  const dovrik_fd_t folder = enter_parent(path, parents ? &mode : nullptr, &leaf);
  if (!folder) return -1;
  if (mkdirat(folder.get(), leaf.c_str(), mode) == 0) return 0;
  if (!parents || errno != EEXIST) return -1;
  return dovrik_fd_t(openat(folder.get(), leaf.c_str(), folder_flags)) ? 0 : -1;
}

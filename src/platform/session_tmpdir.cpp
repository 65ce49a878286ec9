#include "platform/session_tmpdir.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>

#include "base/io_interrupt.h"
#include "platform/dir.h"
#include "platform/process.h"
#include "platform/shim.h"
#include "platform/sysinfo.h"

namespace {

// "<base>/<pid>", empty until it is made. A forked child still sees its parent's.
char own_dir[4096];
pid_t owner;
// Locks the folder: process ids mean nothing to other containers that share it.
dovrik_fd_t own_lock;

bool have_own_dir() {
  return own_dir[0] && owner == getpid();
}

// The process whose folder this is, 0 for any other name.
int pid_of(const char* name) {
  const size_t len = strlen(name);
  if (len > 10 || strspn(name, "0123456789") != len) return 0;
  const long pid = strtol(name, nullptr, 10);
  return pid <= INT32_MAX ? int(pid) : 0;
}

// Locks a real folder; without one, or when another process has the lock, the result is empty.
dovrik_fd_t lock_folder(const char* path) {
  dovrik_fd_t folder(open(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (folder && flock(folder.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) folder.reset();
  return folder;
}

// Also where one folder of a file system is mounted on another, which device numbers don't show.
bool is_mount_point(int folder, int parent) {
  struct stat own, outer;
  struct statx st;
  return fstat(folder, &own) != 0 || fstat(parent, &outer) != 0 || own.st_dev != outer.st_dev ||
         (statx(folder, "", AT_EMPTY_PATH, 0, &st) == 0 &&
          st.stx_attributes & STATX_ATTR_MOUNT_ROOT);
}

bool make_own_dir() {
  char root[sizeof own_dir];
  if (dovrik_platform_tmpdir(root, sizeof root) <= 0) return false;
  own_lock.reset();  // a forgotten folder may be taken again
  const std::string prefix = root + ("/dovrik-" + std::to_string(getuid()) + "-");
  for (int n = 0; n < 100; n++) {
    const std::string base = prefix + std::to_string(n);
    const std::string path = base + "/" + std::to_string(getpid());
    if (path.size() >= sizeof own_dir) return false;
    if (dovrik_platform_private_dir_ensure(base.c_str()) != 0 ||
        dovrik_platform_private_dir_ensure(path.c_str()) != 0)
      continue;
    own_lock = lock_folder(path.c_str());
    if (!own_lock) continue;
    memcpy(own_dir, path.c_str(), path.size() + 1);
    owner = getpid();
    return true;
  }
  return false;
}

// By open folders: a command that still runs may put a link in the place of one at any time.
void remove_entry(int parent, const char* name, int depth) {
  constexpr int max_depth = 500;  // each level keeps a folder open
  if (dovrik_is_interrupted() || depth > max_depth || unlinkat(parent, name, 0) == 0) return;
  dovrik_platform_dir_t folder(
      openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (folder && depth > 0 && is_mount_point(folder.fd(), parent)) return;
  for (const std::string& entry : folder.names())
    remove_entry(folder.fd(), entry.c_str(), depth + 1);
  unlinkat(parent, name, AT_REMOVEDIR);
}

}  // namespace

int dovrik_platform_private_dir_ensure(const char* path) {
  if (!path || (mkdir(path, 0700) != 0 && errno != EEXIST)) return -1;
  struct stat st;
  if (lstat(path, &st) != 0 || !S_ISDIR(st.st_mode) || st.st_uid != geteuid()) return -1;
  if ((st.st_mode & 07777) != 0700 && chmod(path, 0700) != 0) return -1;
  return access(path, R_OK | W_OK);
}

int dovrik_platform_session_tmpdir(char* buf, size_t cap) {
  static std::mutex making;
  const std::lock_guard hold(making);
  // Whoever empties /tmp takes our folder along.
  if ((!have_own_dir() || access(own_dir, F_OK) != 0) && !make_own_dir()) return -1;
  const size_t len = strlen(own_dir);
  if (!buf || len >= cap) return -1;
  memcpy(buf, own_dir, len + 1);
  return 0;
}

void dovrik_platform_tmpdir_prune() {
  if (!have_own_dir()) return;
  const std::string base(own_dir, size_t(strrchr(own_dir, '/') - own_dir));
  dovrik_platform_dir_t dir(base);
  int left = 1000;  // start-up does not wait for a mountain of leftovers
  while (const auto* e = dir.next()) {
    const int pid = pid_of(e->name);
    if (pid <= 0 || pid == getpid() || dovrik_platform_proc_alive(pid)) continue;
    if (left-- == 0 || dovrik_is_interrupted()) break;
    const std::string path = base + "/" + e->name;
    if (const dovrik_fd_t lock = lock_folder(path.c_str()))
      dovrik_platform_remove_tree(path.c_str(), 0);
  }
}

void dovrik_platform_session_tmpdir_cleanup() {
  // An interrupt that ends the program must not leave half of the folder behind.
  const dovrik_interrupt_scope_t unbound(nullptr);
  if (have_own_dir()) dovrik_platform_remove_tree(own_dir, 0);
  own_dir[0] = 0;
}

void dovrik_platform_session_tmpdir_forget() {
  own_dir[0] = 0;
}

void dovrik_platform_remove_tree(const char* path, int) {
  remove_entry(AT_FDCWD, path, 0);
}

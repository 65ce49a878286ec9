/*
 * Runs the session folder through its life below a fresh TMPDIR: choosing, pruning, cleaning up,
 * making it anew and giving way to a lock. The steps share state on disk, so their order matters:
 * the numbered folders and the links made early are what later checks count on. Forked children
 * play the other processes. They leave with _exit, so that they neither flush the parent's streams
 * nor run its exit handlers.
 */
#include "platform/session_tmpdir.h"

#include <fcntl.h>
#include <sched.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <string>

#include "base/env.h"
#include "base/io_interrupt.h"
#include "platform/dir.h"
#include "platform/shim.h"
#include "selftest/tap.h"

namespace {

// Files in each of the two folders that are swapped, and so the count that must be left in the one
// outside the tree.
constexpr int exchanged_files = 500;

// Uses lstat, so a link counts as existing even when its target is gone.
bool exists(const std::string& path) {
  struct stat st;
  return lstat(path.c_str(), &st) == 0;
}

// A failure gives the empty string, which equals none of the paths that the checks expect.
std::string own_dir() {
  char path[4096];
  return dovrik_platform_session_tmpdir(path, sizeof path) == 0 ? path : "";
}

// Does what a process with other process ids does to a folder that it uses.
dovrik_fd_t lock(const std::string& folder) {
  // The lock lasts as long as the returned descriptor. flock ties it to this one opening of the
  // folder, so even another open in the same process is refused.
  dovrik_fd_t fd(open(folder.c_str(), O_RDONLY | O_CLOEXEC));
  flock(fd.get(), LOCK_EX | LOCK_NB);
  return fd;
}

// Mounts a folder with a file below another one, removes that and looks for the file: 0 when it is
// still there, 1 when it is gone, 2 when nothing can be mounted here.
int remove_around_mount(const std::string& folder, const std::string& file) {
  // The child enters its own user and mount namespaces, so the mount is not seen by the parent and
  // goes away with the child. Its answer travels back as the exit status.
  const pid_t pid = fork();
  if (pid == 0) {
    const std::string place = folder + "/place", source = file.substr(0, file.rfind('/'));
    if (mkdir(folder.c_str(), 0700) != 0 || mkdir(place.c_str(), 0700) != 0 ||
        unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0 ||
        mount(source.c_str(), place.c_str(), nullptr, MS_BIND, nullptr) != 0)
      _exit(2);
    dovrik_platform_remove_tree(folder.c_str(), 0);
    // The negation turns "still there" into exit status 0 and "gone" into 1.
    _exit(!exists(file));
  }
  int status = 0;
  waitpid(pid, &status, 0);
  return WEXITSTATUS(status);
}

// Removes a folder while somebody keeps putting a link to another one in its place and back. Files
// of the same names are in both: how many does the other one still have?
int keep_of_exchanged(const std::string& root) {
  const std::string tree = root + "/tree", folder = tree + "/folder", kept = root + "/kept";
  for (const std::string& path : {tree, folder, kept}) mkdir(path.c_str(), 0700);
  for (const std::string& path : {folder, kept})
    for (int i = 0; i < exchanged_files; i++)
      fclose(fopen((path + "/" + std::to_string(i)).c_str(), "w"));
  const std::string link = root + "/link";
  // The result -1 can't be mistaken for a number of files, so the caller's comparison fails.
  if (symlink(kept.c_str(), link.c_str()) != 0) return -1;
  // Only the child enters the loop below, as pid is 0 there, and it never leaves it by itself: the
  // parent has to kill it. RENAME_EXCHANGE swaps both names in one step, so the folder's name is
  // never missing between a swap and the next.
  const pid_t pid = fork();
  while (pid == 0) renameat2(AT_FDCWD, folder.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
  dovrik_platform_remove_tree(tree.c_str(), 0);
  kill(pid, SIGKILL);
  waitpid(pid, nullptr, 0);
  return int(dovrik_platform_dir_t(kept).names().size());
}

// Waiting for the child reaps it, so the returned number belongs to no process until the system
// hands it out again.
int ended_pid() {
  const pid_t pid = fork();
  if (pid == 0) _exit(0);
  waitpid(pid, nullptr, 0);
  return pid;
}

}  // namespace

int test_session_tmpdir() {
  // A folder chosen earlier in this process would hide the new TMPDIR, so it is forgotten before
  // the variable changes.
  dovrik_platform_session_tmpdir_forget();
  // A copy, because the variable is replaced below. Unset and empty both become the empty string.
  const std::string tmpdir = dovrik_env_get("TMPDIR") ? dovrik_env_get("TMPDIR") : "";
  char root[4096];
  if (dovrik_test_mkdtemp(root, sizeof root, "tmpdir") != 0) return 1;
  dovrik_env_set("TMPDIR", root);
  const std::string base = root + ("/dovrik-" + std::to_string(getuid()) + "-");
  dovrik_test_plan(9);

  // What somebody else may have put there: a file, and a link to a folder of the user.
  fclose(fopen((base + "0").c_str(), "w"));
  mkdir((base + "victim").c_str(), 0755);
  const bool linked = symlink((base + "victim").c_str(), (base + "1").c_str()) == 0;
  // The numbers 0 and 1 are taken by a file and a link, so 2 is the first that can be accepted. It
  // starts with mode 0755 to show that it is narrowed to 0700.
  mkdir((base + "2").c_str(), 0755);
  const std::string dir = own_dir();
  struct stat st;
  dovrik_test_ok(linked && dir == base + "2/" + std::to_string(getpid()) && own_dir() == dir &&
                     stat((base + "2").c_str(), &st) == 0 && (st.st_mode & 0777) == 0700,
                 "only a private folder of the user is taken");

  // Three neighbours of the live folder: one named after an ended process, one whose name is no
  // plain number, and one also named after an ended process but locked.
  const std::string dead = base + "2/" + std::to_string(ended_pid()), named = base + "2/12a",
                    foreign = base + "2/" + std::to_string(ended_pid());
  for (const std::string& path : {dead, named, foreign}) mkdir(path.c_str(), 0700);
  fclose(fopen((dead + "/file").c_str(), "w"));
  // Must be held while pruning runs, since the lock is all that tells this folder from the dead
  // one.
  dovrik_fd_t container = lock(foreign);
  dovrik_platform_tmpdir_prune();
  dovrik_test_ok(!exists(dead) && exists(named) && exists(foreign) && exists(dir),
                 "pruning removes what dead processes left and nothing else");

  const pid_t child = fork();
  if (child == 0) {
    // The child inherits the parent's record of the folder, but the folder is not its own.
    dovrik_platform_session_tmpdir_cleanup();
    _exit(0);
  }
  waitpid(child, nullptr, 0);
  dovrik_test_ok(exists(dir), "a forked child does not clean up for its parent");

  // A hundred nested levels with a link at the bottom that leads out to `named`. Following the
  // link would remove a folder that the check below still wants.
  std::string deep = dir;
  for (int i = 0; i < 100; i++) mkdir((deep += "/d").c_str(), 0700);
  const bool outside = symlink(named.c_str(), (deep + "/link").c_str()) == 0;
  int interrupted = 1;
  const dovrik_interrupt_scope_t scope(&interrupted);
  dovrik_platform_session_tmpdir_cleanup();
  dovrik_test_ok(outside && !exists(dir) && exists(named),
                 "an interrupted program still cleans up, within its folder");
  dovrik_test_ok(own_dir() == dir && exists(dir), "the folder can be had again");
  // Removes the parent folder too, behind the back of the session code, so a remembered path alone
  // is no longer enough.
  dovrik_test_rm_rf((base + "2").c_str());
  dovrik_test_ok(own_dir() == dir && exists(dir), "also after somebody else removed it");
  dovrik_platform_session_tmpdir_cleanup();
  mkdir(dir.c_str(), 0700);
  // The new lock is taken before the assignment closes the old descriptor. With 2/<pid> held by
  // another opening, the search has to go on to number 3.
  container = lock(dir);
  dovrik_test_ok(own_dir() == base + "3/" + std::to_string(getpid()),
                 "a process of the same id in another container keeps its folder");
  dovrik_platform_session_tmpdir_cleanup();

  // Lies in the folder that the link numbered 1 points to, outside the session folders.
  const std::string precious = base + "victim/file";
  fclose(fopen(precious.c_str(), "w"));
  const int mounted = remove_around_mount(base + "mounts", precious);
  if (mounted == 2)
    dovrik_test_skip("what is mounted in a folder outlives it", "no right to mount");
  else
    dovrik_test_ok(mounted == 0, "what is mounted in a folder outlives it");

  dovrik_test_ok(keep_of_exchanged(root) == exchanged_files,
                 "a link that turns up meanwhile leads nowhere");

  // Null stands for a variable that was unset or empty at the start.
  dovrik_env_set("TMPDIR", tmpdir.empty() ? nullptr : tmpdir.c_str());
  dovrik_test_rm_rf(root);
  return dovrik_test_done();
}

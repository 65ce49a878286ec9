/*
 * Stages changes to real files in a folder "w" and compares that folder with what should be left.
 * The cases cover a fill that fails, a commit stopped by a changed file, one commit that creates,
 * removes and replaces, and a mode that can't be set. The first three work on the same two files
 * in turn, so their order matters.
 */
#include "tools/files/staging.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>

#include "selftest/shell.h"
#include "selftest/tap.h"
#include "tools/files/file_access.h"

namespace {

// Every entry of the working folder with its mode and content.
std::string folder() {
  int code;
  return dovrik_test_shell("for f in $(ls -A); do echo $f $(stat -c %a $f) $(cat $f); done 2>&1",
                           &code);
}

struct stat status_of(const char* path) {
  struct stat status = {};
  lstat(path, &status);
  return status;
}

// Whether a file with this mode counts as written where it can't get the one that it should have.
// The kernel refuses to make such a sealed file executable.
bool takes_fixed_mode(int sealed, mode_t mode) {
  dovrik_tools_staging_t staging;
  // The dup2 puts the sealed file under the number that staging goes on to use, so its own attempt
  // to set 0755 hits the seal. The write then counts only if the mode left there isn't 0600.
  return staging.write({.path = "d", .is_new = true, .mode = 0755},
                       [&](int fd) { return fchmod(sealed, mode) == 0 && dup2(sealed, fd) == fd; });
}

}  // namespace

int test_staging() {
  dovrik_test_plan(5);
  mkdir("w", 0700);
  if (chdir("w") != 0) return 1;
  dovrik_test_write_file("a", "1");
  dovrik_test_write_file("b", "2");
  chmod("a", 0750);
  chmod("b", 0600);
  {
    dovrik_tools_staging_t staging;
    staging.write({"a"}, "new");
    // The comma sets errno before the lambda returns false, since the failure's reason is read
    // from errno.
    const bool staged = staging.write({"b"}, [](int) { return errno = ENOSPC, false; });
    dovrik_test_ok(!staged && staging.failure().index == 1, "a full disk is reported");
  }
  {
    dovrik_tools_staging_t staging;
    staging.write({"a", status_of("a")}, "new");
    staging.remove({"b", status_of("b")});
    // The size grows from 1 to 2 bytes, so the comparison fails even if inode and time stamps
    // agree.
    dovrik_test_write_file("b", "22");
    dovrik_test_ok(staging.commit(nullptr, nullptr) == DOVRIK_FILE_CHANGED,
                   "a change of the last file stops the first");
  }
  dovrik_test_ok(folder() == "a 750 1\nb 600 22\n", "neither leaves a trace");
  dovrik_tools_staging_t staging;
  // The mode 750 is read from "a" while staging, so "a" may go in the same commit.
  staging.write({.path = "c", .is_new = true, .like = "a"}, "moved");
  staging.remove({"a", status_of("a")});
  staging.write({"b", status_of("b")}, "3");
  dovrik_test_ok(staging.commit(nullptr, nullptr) == 0 && folder() == "b 600 3\nc 750 moved\n",
                 "files keep their modes, also under another name");

  constexpr unsigned noexec_seal = 8;
  const dovrik_fd_t sealed(memfd_create("d", MFD_CLOEXEC | noexec_seal));
  constexpr char fixed[] = "a mode that can't be set is taken, unless it closes the file to others";
  if (sealed)
    dovrik_test_ok(takes_fixed_mode(sealed.get(), 0660) && !takes_fixed_mode(sealed.get(), 0600),
                   fixed);
  else
    dovrik_test_skip(fixed, "needs Linux 6.3");
  return dovrik_test_done();
}

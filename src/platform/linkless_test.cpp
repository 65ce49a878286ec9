/*
 * Tries paths with and without links on a small tree in the working folder, where link leads to
 * real, and real/last to real/in. Later checks use folders and files that earlier ones made.
 */
#include "platform/linkless.h"

#include <sys/stat.h>

#include "platform/shim.h"
#include "selftest/tap.h"

int test_linkless() {
  dovrik_test_plan(5);
  mkdir("real", 0700);
  mkdir("real/in", 0700);
  dovrik_test_write_file("real/in/file", "1");
  dovrik_test_ok(symlink("real", "link") == 0 && symlink("in", "real/last") == 0, "links are made");

  const auto opens = [](const char* path, int flags) {
    return bool(dovrik_fd_t(dovrik_linkless_open(path, flags, 0600)));
  };
  dovrik_test_ok(opens("real/in/file", O_RDONLY) && opens("real/in/new", O_WRONLY | O_CREAT),
                 "a path without links opens");
  // Through the link, link/new would land in real/new, so its absence shows that nothing was made
  // there.
  dovrik_test_ok(!opens("link/in/file", O_RDONLY) && !opens("real/last", O_RDONLY) &&
                     !opens("link/new", O_WRONLY | O_CREAT) && access("real/new", F_OK) != 0,
                 "no link is followed");

  const auto makes = [](const char* path, bool parents) {
    return dovrik_linkless_mkdir(path, 0700, parents) == 0;
  };
  // Doubled and trailing slashes name no folder. An existing folder is fine only with `parents`,
  // an existing file never.
  dovrik_test_ok(makes("real/a//b/c/", true) && makes("real/a/b", true) && makes("real/d", false) &&
                     !makes("real/a/b", false) && !makes("real/e/f", false) &&
                     !makes("real/in/file", true) && access("real/a/b/c", F_OK) == 0,
                 "folders are made as mkdir does, with its -p or without");
  // The name real/last is taken, and opening it as a folder without following links fails.
  dovrik_test_ok(!makes("link/g/h", true) && !makes("real/last", true) &&
                     !makes("real/last/i", true) && access("real/g", F_OK) != 0 &&
                     access("real/in/i", F_OK) != 0,
                 "no folder is made behind a link");
  return dovrik_test_done();
}

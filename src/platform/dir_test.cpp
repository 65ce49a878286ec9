/*
 * Builds a small tree in the working directory and checks the kinds, errors and descriptor
 * handling of the folder reader against it.
 */
#include "platform/dir.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <map>

#include "platform/fileio.h"
#include "selftest/tap.h"

int test_dir() {
  dovrik_test_plan(3);
  // The name "..l" makes sure that only the exact dots are skipped, and the link points to a
  // folder to show that it isn't followed.
  const bool made = mkdir("top", 0700) == 0 && mkdir("top/d", 0700) == 0 &&
                    symlink("d", "top/..l") == 0 &&
                    dovrik_fileio_write_buf("top/f", "", 0, false) == 0;
  std::map<std::string, std::string> kinds;
  dovrik_platform_dir_t top("top");
  // A bool as the length gives one letter or none, so an entry with two kinds would show two
  // letters.
  while (const auto* entry = top.next())
    kinds[entry->name] = std::string(entry->is_dir, 'd') + std::string(entry->is_reg, 'f') +
                         std::string(entry->is_symlink, 'l');
  dovrik_test_ok(
      made && top.error() == 0 && kinds == decltype(kinds){{"d", "d"}, {"..l", "l"}, {"f", "f"}},
      "every entry but the dots, with its own kind");

  dovrik_platform_dir_t missing("nowhere"), file(open("top/f", O_RDONLY | O_CLOEXEC));
  dovrik_test_ok(!missing && !missing.next() && missing.error() == ENOENT && file.names().empty() &&
                     file.error() == ENOTDIR,
                 "what can't be opened is empty, and tells why");
  // Opening "." anew gives a descriptor with its own read position, so all three entries appear
  // although `top` was read to its end.
  dovrik_test_ok(
      dovrik_platform_dir_t(openat(top.fd(), ".", O_RDONLY | O_CLOEXEC)).names().size() == 3,
      "an open folder is taken over");
  return dovrik_test_done();
}

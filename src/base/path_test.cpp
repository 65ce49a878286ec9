#include "base/path.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "selftest/tap.h"

int test_path() {
  char folder[4096];
  if (dovrik_test_mkdtemp(folder, sizeof folder, "path") != 0) return 1;
  const std::string root = folder;
  symlink("/none/there", (root + "/dangling").c_str());
  symlink(".", (root + "/link").c_str());
  const std::string too_long(5000, 'x');

  const struct {
    std::string path;
    int error;
  } cases[] = {
      {root + "/a/b/c", 0},
      {root + "/a/b/c", 0},
      {root + "//x///y//", 0},
      {root + "/link/z", 0},
      {root + "/link", 0},
      {"/", 0},
      {root + "/dangling", ENOTDIR},
      {root + "/dangling/a", ENOENT},
      {"/dev/null", ENOTDIR},
      {"/dev/null/a", ENOTDIR},
      {"", EINVAL},
      {too_long, ENAMETOOLONG},
  };
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    const int code = dovrik_path_mkdir_p(c.path.c_str(), 0755);
    const int error = code ? errno : 0;
    struct stat st;
    const bool made = stat(c.path.c_str(), &st) == 0 && S_ISDIR(st.st_mode);
    dovrik_test_ok(error == c.error && made == (error == 0), c.path.substr(0, 100).c_str());
  }
  dovrik_test_rm_rf(folder);
  return dovrik_test_done();
}

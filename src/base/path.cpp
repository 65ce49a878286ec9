#include "base/path.h"

#include <sys/stat.h>

#include <cerrno>
#include <climits>
#include <cstring>

namespace {

int make_last(const char* path, mode_t mode) {
  if (mkdir(path, mode) == 0) return 0;
  if (errno != EEXIST) return -1;
  struct stat st;
  if (stat(path, &st) == 0 && S_ISDIR(st.st_mode)) return 0;
  errno = ENOTDIR;
  return -1;
}

}  // namespace

int dovrik_path_mkdir_p(const char* path, mode_t mode) {
  const size_t length = path ? strlen(path) : 0;
  if (length == 0 || length >= PATH_MAX) {
    errno = length ? ENAMETOOLONG : EINVAL;
    return -1;
  }
  // Mostly no more than the last folder is missing.
  if (make_last(path, mode) == 0) return 0;
  if (errno != ENOENT) return -1;

  char prefix[PATH_MAX];
  memcpy(prefix, path, length + 1);
  for (char* slash = prefix + 1; (slash = strchr(slash, '/')); slash++) {
    *slash = '\0';
    if (mkdir(prefix, mode) != 0 && errno != EEXIST) return -1;
    *slash = '/';
  }
  return make_last(prefix, mode);
}

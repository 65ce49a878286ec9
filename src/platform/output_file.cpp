#include "platform/output_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <string_view>

#include "platform/file_heritage.h"

namespace {

// Whoever opened the file behind such a name would not see a successor.
bool names_a_descriptor(std::string_view path) {
  return path == "/dev/stdout" || path.starts_with("/dev/fd/") || path.starts_with("/proc/");
}

}  // namespace

int dovrik_output_file_t::open(int fd) {
  abort();
  direct_.reset(fcntl(fd, F_DUPFD_CLOEXEC, 3));
  return direct_ && fstat(fd, &new_) == 0 ? 0 : -errno;
}

int dovrik_output_file_t::open(const char* path) {
  abort();
  struct stat old;
  const bool exists = stat(path, &old) == 0;
  if (exists && (!S_ISREG(old.st_mode) || names_a_descriptor(path))) {
    const dovrik_fd_t file(::open(path, O_WRONLY | O_TRUNC | O_CLOEXEC | O_NOCTTY));
    return file ? open(file.get()) : -errno;
  }
  char real[PATH_MAX];
  std::string target = path;
  if (exists) {
    if (!realpath(path, real) || access(real, W_OK) != 0) return -errno;
    target = real;
  } else if (*path && *path != '/') {
    if (!getcwd(real, sizeof real)) return -errno;
    target = real + ('/' + target);
  }
  if (const int rc = dovrik_atomic_writer_open(&sibling_, target.c_str())) return rc;
  if (exists) old_ = old;
  fchmod(fd(),
         exists ? dovrik_file_inherit(fd(), old, real) & 0777 : 0666 & ~dovrik_fileio_umask());
  return fstat(fd(), &new_) == 0 ? 0 : -errno;
}

bool dovrik_output_file_t::is_itself(const struct stat& file) const {
  const auto is = [&](const struct stat& own) {
    return S_ISREG(own.st_mode) && own.st_dev == file.st_dev && own.st_ino == file.st_ino;
  };
  return is(old_) || is(new_);
}

int dovrik_output_file_t::commit() {
  if (sibling_.open) return dovrik_atomic_writer_commit(&sibling_, false);
  return close(direct_.release()) == 0 ? 0 : -errno;
}

void dovrik_output_file_t::abort() {
  dovrik_atomic_writer_abort(&sibling_);
  direct_.reset();
  old_ = new_ = {};
}

#include "platform/fileio.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "platform/shim.h"

namespace {

// What the user keeps from others in new files. Asking for it means changing it, so it is read
// before there are threads.
const mode_t creation_mask = [] {
  const mode_t mask = umask(077);
  umask(mask);
  return mask;
}();

int failure() {
  return errno ? -errno : -EIO;
}

// A writer locks its temporary file until that has its final name, which tells a file that is being
// written from one that a dead process with the same id left behind. Open-file locks exclude each
// other inside a process too. True also where the file system knows no locks.
bool lock(int fd) {
  struct flock whole = {};
  whole.l_type = F_WRLCK;
  return fcntl(fd, F_OFD_SETLK, &whole) == 0 || (errno != EAGAIN && errno != EACCES);
}

// False when the file is in use or cannot be removed; true when creating it is worth another try.
bool remove_leftover(const char* temp) {
  const dovrik_fd_t fd(open(temp, O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!fd && errno == ENOENT) return true;
  if (fd) {
    if (!lock(fd.get())) return false;
    struct stat locked, named;
    if (fstat(fd.get(), &locked) != 0 || lstat(temp, &named) != 0 ||
        locked.st_ino != named.st_ino || locked.st_dev != named.st_dev)
      return true;  // its writer finished in this moment
  }
  return unlink(temp) == 0 || errno == ENOENT;
}

// The descriptor of the new, locked file, or a negative errno.
int create_temp(const char* temp) {
  for (int attempt = 0; attempt < 3; attempt++) {
    dovrik_fd_t fd(open(temp, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
    if (!fd) {
      if (errno != EEXIST) return failure();
      if (!remove_leftover(temp)) return -EEXIST;
      continue;
    }
    // Before it was locked, the file could be taken for a leftover.
    struct stat st;
    if (lock(fd.get()) && fstat(fd.get(), &st) == 0 && st.st_nlink > 0) return fd.release();
  }
  return -EEXIST;
}

}  // namespace

int dovrik_atomic_writer_open(dovrik_atomic_writer_t* w, const char* path) {
  if (!w) return -EINVAL;
  w->file = nullptr;
  w->open = 0;
  if (!path || !*path) return -EINVAL;
  const size_t len = strlen(path);
  if (len >= sizeof w->target) return -ENAMETOOLONG;
  // A plain file in the place of /dev/null would break the whole machine.
  struct stat st;
  if (lstat(path, &st) == 0 && !S_ISREG(st.st_mode) && !S_ISLNK(st.st_mode)) return -EINVAL;
  memcpy(w->target, path, len + 1);
  snprintf(w->temp, sizeof w->temp, "%s.tmp.%d", path, int(getpid()));

  const int fd = create_temp(w->temp);
  if (fd < 0) return fd;
  w->file = fdopen(fd, "wb");
  if (!w->file) {
    const int error = failure();
    unlink(w->temp);
    close(fd);
    return error;
  }
  w->open = 1;
  return 0;
}

FILE* dovrik_atomic_writer_file(dovrik_atomic_writer_t* w) {
  return w && w->open ? w->file : nullptr;
}

int dovrik_atomic_writer_commit(dovrik_atomic_writer_t* w, bool durable) {
  if (!w || !w->open) return -EINVAL;
  // The lock outlasts the stream, until the file has its name.
  const dovrik_fd_t locked(fcntl(fileno(w->file), F_DUPFD_CLOEXEC, 0));
  int error = 0;
  if (fflush(w->file) != 0)
    error = failure();
  else if (ferror(w->file))
    error = -EIO;
  else if (durable && fsync(fileno(w->file)) != 0)
    error = failure();
  if (fclose(w->file) != 0 && !error) error = failure();
  if (!error && rename(w->temp, w->target) != 0) error = failure();
  if (error) unlink(w->temp);
  w->file = nullptr;
  w->open = 0;
  return error;
}

void dovrik_atomic_writer_abort(dovrik_atomic_writer_t* w) {
  if (!w || !w->open) return;
  unlink(w->temp);
  fclose(w->file);
  w->file = nullptr;
  w->open = 0;
}

int dovrik_fileio_write_buf(const char* path, const void* buf, size_t len, bool durable) {
  dovrik_atomic_writer_t w;
  if (const int error = dovrik_atomic_writer_open(&w, path)) return error;
  if (len > 0) fwrite(buf, 1, len, w.file);  // the commit notices a failure
  return dovrik_atomic_writer_commit(&w, durable);
}

bool dovrik_fileio_write_all(int fd, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t n = write(fd, bytes.data(), bytes.size());
    if (n < 0 && errno != EINTR) return false;
    if (n > 0) bytes.remove_prefix(static_cast<size_t>(n));
  }
  return true;
}

int dovrik_fileio_read_text(const char* path, size_t max, std::string* text) {
  const dovrik_fd_t fd(open(path, O_RDONLY | O_CLOEXEC));
  if (!fd) return failure();
  std::string content;
  char block[16384];
  while (const ssize_t n = read(fd.get(), block, sizeof block)) {
    if (n < 0 && errno == EINTR) continue;
    if (n < 0) return failure();
    if (static_cast<size_t>(n) > max - content.size()) return -EFBIG;
    content.append(block, static_cast<size_t>(n));
  }
  *text = std::move(content);
  return 0;
}

int dovrik_fileio_read_range(const char* path, int64_t offset, size_t len, std::string* text) {
  const dovrik_fd_t fd(open(path, O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
  if (!fd) return failure();
  std::string content(len, '\0');
  size_t done = 0;
  while (done < len) {
    const ssize_t n = pread(fd.get(), content.data() + done, len - done, offset + off_t(done));
    if (n < 0 && errno == EINTR) continue;
    if (n < 0) return failure();
    if (n == 0) break;
    done += static_cast<size_t>(n);
  }
  content.resize(done);
  *text = std::move(content);
  return 0;
}

int dovrik_fileio_lock(const char* path, bool wait) {
  for (;;) {
    dovrik_fd_t fd(open(path, O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (!fd) return failure();
    while (flock(fd.get(), wait ? LOCK_EX : LOCK_EX | LOCK_NB) != 0)
      if (errno != EINTR) return failure();
    // A lock on a file that was removed meanwhile is worth nothing.
    struct stat held, there;
    if (fstat(fd.get(), &held) == 0 && stat(path, &there) == 0 && held.st_ino == there.st_ino &&
        held.st_dev == there.st_dev)
      return fd.release();
  }
}

int dovrik_fileio_rename(const char* from, const char* to, bool overwrite) {
  if (overwrite) return rename(from, to);
  if (renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return 0;
  if (errno != EINVAL && errno != ENOSYS) return -1;
  // Not every file system knows the flag.
  struct stat taken;
  if (lstat(to, &taken) != 0) return rename(from, to);
  errno = EEXIST;
  return -1;
}

unsigned dovrik_fileio_umask() {
  return creation_mask;
}

FILE* dovrik_fopen(const char* path, const char* mode) {
  if (!path || !mode || !*mode) {
    errno = EINVAL;
    return nullptr;
  }
  return fopen(path, std::string(mode).insert(1, "e").c_str());
}

FILE* dovrik_fopen_tmp(const char* path, const char* mode, char* tmp_out, size_t tmp_cap) {
  if (!path || !mode || !tmp_out || tmp_cap == 0 || strcmp(mode, "wb") != 0) {
    errno = EINVAL;
    return nullptr;
  }
  char name[4096];
  const int len = snprintf(name, sizeof name, "%s.tmp.%d.XXXXXX", path, int(getpid()));
  if (len < 0 || size_t(len) >= sizeof name || size_t(len) >= tmp_cap) {
    errno = ENAMETOOLONG;
    return nullptr;
  }
  dovrik_fd_t fd(mkostemp(name, O_CLOEXEC));
  if (!fd) return nullptr;
  FILE* file = fdopen(fd.get(), "wb");
  if (!file) {
    const int saved = errno;
    unlink(name);
    errno = saved;
    return nullptr;
  }
  fd.release();
  memcpy(tmp_out, name, size_t(len) + 1);
  return file;
}

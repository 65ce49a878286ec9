// platform/shim.h — the operating system as the rest of the program sees it: files, folders, the
// terminal, clocks, and the C library calls that need no more than a name of ours.
#pragma once

#include <arpa/inet.h>
#include <fcntl.h>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "platform/resolver.h"

// Owns a descriptor for the rest of a scope.
class dovrik_fd_t {
 public:
  explicit dovrik_fd_t(int fd = -1) : fd_(fd) {}
  ~dovrik_fd_t() { reset(); }
  dovrik_fd_t(dovrik_fd_t&& other) : fd_(other.release()) {}
  dovrik_fd_t& operator=(dovrik_fd_t&& other) {
    reset(other.release());
    return *this;
  }
  int get() const { return fd_; }
  explicit operator bool() const { return fd_ >= 0; }
  int release() {
    const int fd = fd_;
    fd_ = -1;
    return fd;
  }
  void reset(int fd = -1) {  // keeps errno, so that cleaning up never hides a failure
    if (fd_ >= 0) {
      const int saved = errno;
      close(fd_);
      errno = saved;
    }
    fd_ = fd;
  }

 private:
  int fd_;
};

// ---- Files and folders: 0 or a negative errno; -EINVAL for NULL arguments. errno is set as well.

struct dovrik_platform_stat_t {
  int64_t size;
  int is_reg, is_dir, is_symlink, is_blk, is_chr, is_fifo, is_sock;
  int64_t atime, mtime, ctime;  // seconds since the epoch
  uint64_t mode;                // type and permission bits
};

int dovrik_platform_stat(const char* path, dovrik_platform_stat_t* out);   // follows links
int dovrik_platform_lstat(const char* path, dovrik_platform_stat_t* out);  // doesn't
int dovrik_platform_chmod(const char* path, unsigned mode);
int dovrik_platform_mkdir(const char* path, unsigned mode);  // one level; see also base/path.h
int dovrik_platform_symlink(const char* target, const char* link_path);
int dovrik_platform_unlink(const char* path);
int dovrik_platform_rename(const char* from, const char* to);

// The target is not terminated. When it fills the buffer, *len = cap and the result -ENAMETOOLONG.
int dovrik_platform_readlink(const char* path, char* buf, size_t cap, size_t* len);

// Advisory lock on an open file: shared, exclusive or unlock, each with or without waiting. 0, a
// negative errno when the lock is refused, -1 with errno for wrong arguments.
enum { DOVRIK_FLOCK_SH = 1, DOVRIK_FLOCK_EX = 2, DOVRIK_FLOCK_NB = 4, DOVRIK_FLOCK_UN = 8 };
int dovrik_platform_flock(int fd, int flags);

// Walks a folder, "." and ".." included. The entry belongs to the iterator and is overwritten by
// the next call; NULL at the end.
struct dovrik_platform_dir_t;
struct dovrik_platform_dirent_t {
  const char* name;
  size_t name_len;
  int is_dir, is_reg, is_symlink;  // of the entry itself, links not followed
};
dovrik_platform_dir_t* dovrik_platform_dir_open(const char* path);  // NULL with errno
const dovrik_platform_dirent_t* dovrik_platform_dir_next(dovrik_platform_dir_t* dir);
void dovrik_platform_dir_close(dovrik_platform_dir_t* dir);  // NULL is fine

// ---- Terminal

int dovrik_platform_is_tty(int fd);  // 1, 0, or -1 for a negative descriptor

// Always fills both (80 by 24 when unknown); -1 when fd is no terminal.
int dovrik_platform_term_size(int fd, int* cols, int* rows);

// Save reads the settings (-1 with errno when fd is no terminal). Raw applies a copy of them
// without line editing and echo, so that reads return what is there; Ctrl-C still sends its signal.
// Restore applies them as they were. Both do nothing for NULL.
int dovrik_platform_term_save(int fd, struct termios* out);
int dovrik_platform_term_raw(int fd, const struct termios* saved);
int dovrik_platform_term_restore(int fd, const struct termios* saved);

// ---- The poll hook: called from whatever thread waits for a child, at least every 200 ms and
// after every signal, so that keys and resizes are handled meanwhile. It must be safe on any
// thread.

using dovrik_platform_eintr_hook_fn = void (*)();
void dovrik_platform_set_eintr_hook(dovrik_platform_eintr_hook_fn hook);  // NULL: none
void dovrik_platform_run_eintr_hook();

// ---- Signals, randomness, clocks, text: 0, or -1 with errno

// Installs a handler (SIG_DFL and SIG_IGN included) that lets blocking calls return EINTR.
int dovrik_platform_signal_install(int sig, void (*handler)(int));

// Kernel randomness, any length. -1 with EINVAL for NULL or 0 bytes.
int dovrik_platform_random_bytes(void* buf, size_t len);

int dovrik_platform_monotonic_now(struct timespec* ts);
int dovrik_platform_realtime_now(struct timespec* ts);
int64_t dovrik_platform_monotonic_ms();

// Copies what fits and terminates it. Returns its length, -1 for a NULL src (buf is then empty),
// a NULL buf or cap == 0.
int dovrik_platform_copy_str(char* buf, size_t cap, const char* src);

// An unbuffered stream whose writes go to fd whole and then to the callback. Closing it leaves fd
// open. NULL on failure.
using dovrik_platform_tee_fn = void (*)(const char* data, size_t len, void* user);
FILE* dovrik_platform_fd_tee_open(int fd, dovrik_platform_tee_fn fn, void* user);

// ---- The C library under our names, results and errno unchanged

inline int dovrik_platform_mkstemps(char* path_template, int suffix_len) {
  return mkostemps(path_template, suffix_len, O_CLOEXEC);
}
inline char* dovrik_platform_realpath(const char* path, char* resolved) {
  return realpath(path, resolved);
}
inline int dovrik_platform_access(const char* path, int mode) {
  return access(path, mode);
}
inline ssize_t dovrik_platform_getline(char** line, size_t* cap, FILE* stream) {
  return getline(line, cap, stream);
}
inline FILE* dovrik_platform_fopen(const char* path, const char* mode) {
  return fopen(path, mode);
}
inline int dovrik_platform_fclose(FILE* stream) {
  return fclose(stream);
}
inline char* dovrik_platform_getenv(const char* name) {
  return getenv(name);
}
inline int dovrik_platform_fcntl(int fd, int command, int arg) {
  return fcntl(fd, command, arg);
}
inline int dovrik_platform_close(int fd) {
  return close(fd);
}
inline ssize_t dovrik_platform_read(int fd, void* buf, size_t n) {
  return read(fd, buf, n);
}
inline int dovrik_platform_poll(struct pollfd* fds, int n, int timeout_ms) {
  return poll(fds, static_cast<nfds_t>(n), timeout_ms);
}
inline int dovrik_platform_socket(int domain, int type, int protocol) {
  return socket(domain, type, protocol);
}
inline int dovrik_platform_connect(int fd, const struct sockaddr* addr, socklen_t len) {
  return connect(fd, addr, len);
}
inline int dovrik_platform_bind(int fd, const struct sockaddr* addr, socklen_t len) {
  return bind(fd, addr, len);
}
inline int dovrik_platform_listen(int fd, int backlog) {
  return listen(fd, backlog);
}
inline int dovrik_platform_accept(int fd, struct sockaddr* addr, socklen_t* len) {
  return accept(fd, addr, len);
}
inline ssize_t dovrik_platform_send(int fd, const void* buf, size_t n, int flags) {
  return send(fd, buf, n, flags);
}
inline ssize_t dovrik_platform_recv(int fd, void* buf, size_t n, int flags) {
  return recv(fd, buf, n, flags);
}
inline int dovrik_platform_setsockopt(int fd, int level, int name, const void* value,
                                      socklen_t len) {
  return setsockopt(fd, level, name, value, len);
}
inline int dovrik_platform_getsockopt(int fd, int level, int name, void* value, socklen_t* len) {
  return getsockopt(fd, level, name, value, len);
}
inline int dovrik_platform_getsockname(int fd, struct sockaddr* addr, socklen_t* len) {
  return getsockname(fd, addr, len);
}
inline int dovrik_platform_getpeername(int fd, struct sockaddr* addr, socklen_t* len) {
  return getpeername(fd, addr, len);
}

// Names are resolved by platform/resolver.h, not by the C library.
inline int dovrik_platform_getaddrinfo(const char* node, const char* service,
                                       const struct addrinfo* hints, struct addrinfo** res) {
  return dovrik_platform_resolve(node, service, hints, res);
}
inline void dovrik_platform_freeaddrinfo(struct addrinfo* list) {
  dovrik_platform_resolve_free(list);
}
inline const char* dovrik_platform_gai_strerror(int code) {
  return gai_strerror(code);
}
inline int dovrik_platform_inet_pton(int family, const char* text, void* out) {
  return inet_pton(family, text, out);
}
inline const char* dovrik_platform_inet_ntop(int family, const void* addr, char* buf,
                                             socklen_t size) {
  return inet_ntop(family, addr, buf, size);
}

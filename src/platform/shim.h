// platform/shim.h — the operating system as the rest of the program sees it: files, the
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
int dovrik_platform_mkdir(const char* path, unsigned mode);  // one level; see also base/path.h
int dovrik_platform_symlink(const char* target, const char* link_path);

// The target is not terminated. When it fills the buffer, *len = cap and the result -ENAMETOOLONG.
int dovrik_platform_readlink(const char* path, char* buf, size_t cap, size_t* len);

// Advisory lock on an open file: shared, exclusive or unlock, each with or without waiting. 0, a
// negative errno when the lock is refused, -1 with errno for wrong arguments.
enum { DOVRIK_FLOCK_SH = 1, DOVRIK_FLOCK_EX = 2, DOVRIK_FLOCK_NB = 4, DOVRIK_FLOCK_UN = 8 };
int dovrik_platform_flock(int fd, int flags);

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
inline int dovrik_platform_poll(struct pollfd* fds, int n, int timeout_ms) {
  return poll(fds, static_cast<nfds_t>(n), timeout_ms);
}

// Names are resolved by platform/resolver.h, not by the C library.
inline int dovrik_platform_getaddrinfo(const char* node, const char* service,
                                       const struct addrinfo* hints, struct addrinfo** res) {
  return dovrik_platform_resolve(node, service, hints, res);
}
inline void dovrik_platform_freeaddrinfo(struct addrinfo* list) {
  dovrik_platform_resolve_free(list);
}

/*
 * Wraps system calls so that callers get one style of result: file calls turn errno into a
 * negative return value, most others give -1 and leave the reason in errno. Arguments are checked
 * before the system is asked. Two parts hold state: the poll hook, an atomic pointer that one
 * thread may set while another runs it, and the tee, a stdio stream whose heap record lives until
 * the stream is closed.
 */
#include "platform/shim.h"

#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstring>
#include <memory>
#include <new>

#include "base/random.h"
#include "base/time.h"
#include "platform/fileio.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace {

int fail(int error) {
  errno = error;
  return -1;
}

// Takes the result of a call that has just been made, since errno is read here. A mkdir of an
// existing folder gives -EEXIST.
int negative_errno(int result) {
  return result == 0 ? 0 : -errno;
}

int invalid() {
  errno = EINVAL;
  return -EINVAL;
}

// Serves stat and lstat alike; the function passed in decides whether a final link is followed.
int read_stat(int (*call)(const char*, struct stat*), const char* path,
              dovrik_platform_stat_t* out) {
  // Cleared first, so after a failure the caller finds zeros and no stale values.
  if (out) *out = {};
  if (!path || !out) return invalid();
  struct stat st;
  if (call(path, &st) != 0) return -errno;
  *out = {st.st_size,          S_ISREG(st.st_mode), S_ISDIR(st.st_mode),  S_ISLNK(st.st_mode),
          S_ISBLK(st.st_mode), S_ISCHR(st.st_mode), S_ISFIFO(st.st_mode), S_ISSOCK(st.st_mode),
          st.st_atime,         st.st_mtime,         st.st_ctime,          st.st_mode};
  return 0;
}

// Null until somebody sets it. Relaxed order is enough for the pointer itself, but it publishes no
// other data that a hook might need.
std::atomic<dovrik_platform_eintr_hook_fn> eintr_hook;

// Owned by the stream and freed by tee_close. The descriptor is only borrowed.
struct tee_t {
  int fd;
  dovrik_platform_tee_fn fn;
  void* user;
};

ssize_t tee_write(void* cookie, const char* data, size_t len) {
  const auto* tee = static_cast<tee_t*>(cookie);
  dovrik_fileio_write_all(tee->fd, {data, len});  // the callback gets its copy in any case
  if (tee->fn) tee->fn(data, len, tee->user);
  // Reports full success even when the descriptor refused the data, so the stream never enters its
  // error state on that account.
  return static_cast<ssize_t>(len);
}

int tee_close(void* cookie) {
  delete static_cast<tee_t*>(cookie);
  return 0;
}

}  // namespace

int dovrik_platform_stat(const char* path, dovrik_platform_stat_t* out) {
  return read_stat(stat, path, out);
}

int dovrik_platform_lstat(const char* path, dovrik_platform_stat_t* out) {
  return read_stat(lstat, path, out);
}

int dovrik_platform_mkdir(const char* path, unsigned mode) {
  // The mask drops the set-id and sticky bits, so 01777 becomes 0777. The process umask still
  // applies after that.
  return path ? negative_errno(mkdir(path, mode & 0777)) : invalid();
}

int dovrik_platform_symlink(const char* target, const char* link_path) {
  return target && link_path ? negative_errno(symlink(target, link_path)) : invalid();
}

int dovrik_platform_readlink(const char* path, char* buf, size_t cap, size_t* len) {
  if (!path || !buf || cap == 0) return invalid();
  const ssize_t n = readlink(path, buf, cap);
  if (n < 0) return -errno;
  if (len) *len = static_cast<size_t>(n);
  // A full buffer can't be told from a cut target, so it counts as too long. The target "d" with
  // cap 2 gives n = 1 and succeeds; with cap 1 it gives n = 1 and fails, with *len already set.
  return static_cast<size_t>(n) < cap ? 0 : -ENAMETOOLONG;
}

int dovrik_platform_flock(int fd, int flags) {
  // Equal values let the flags go to flock without translation.
  static_assert(DOVRIK_FLOCK_SH == LOCK_SH && DOVRIK_FLOCK_EX == LOCK_EX &&
                DOVRIK_FLOCK_NB == LOCK_NB && DOVRIK_FLOCK_UN == LOCK_UN);
  if (fd < 0) return fail(EBADF);
  // The first match wins, so shared together with exclusive takes a shared lock. DOVRIK_FLOCK_NB
  // alone matches nothing and ends in EINVAL.
  for (const int operation : {DOVRIK_FLOCK_SH, DOVRIK_FLOCK_EX, DOVRIK_FLOCK_UN})
    if (flags & operation) return negative_errno(flock(fd, operation | (flags & DOVRIK_FLOCK_NB)));
  return fail(EINVAL);
}

int dovrik_platform_is_tty(int fd) {
  return fd < 0 ? -1 : isatty(fd);
}

int dovrik_platform_term_size(int fd, int* cols, int* rows) {
  // Zeros mean unknown: they stay when the ioctl fails or isn't tried. A terminal that itself
  // reports 0 columns also gets 80, yet the result is 0.
  struct winsize size = {};
  const bool known = fd >= 0 && ioctl(fd, TIOCGWINSZ, &size) == 0;
  if (cols) *cols = size.ws_col ? size.ws_col : 80;
  if (rows) *rows = size.ws_row ? size.ws_row : 24;
  return known ? 0 : -1;
}

int dovrik_platform_term_save(int fd, struct termios* out) {
  return out ? tcgetattr(fd, out) : fail(EINVAL);
}

int dovrik_platform_term_raw(int fd, const struct termios* saved) {
  if (!saved) return 0;
  struct termios raw = *saved;
  raw.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO);
  // With both VMIN and VTIME at 0 a read returns at once, with 0 bytes when no key is waiting.
  raw.c_cc[VMIN] = 0;
  raw.c_cc[VTIME] = 0;
  return tcsetattr(fd, TCSANOW, &raw);
}

int dovrik_platform_term_restore(int fd, const struct termios* saved) {
  return saved ? tcsetattr(fd, TCSANOW, saved) : 0;
}

void dovrik_platform_set_eintr_hook(dovrik_platform_eintr_hook_fn hook) {
  eintr_hook.store(hook, std::memory_order_relaxed);
}

void dovrik_platform_run_eintr_hook() {
  // Loaded once, so a hook that is cleared between the test and the call can't lead to a call
  // through null.
  if (const auto hook = eintr_hook.load(std::memory_order_relaxed)) hook();
}

int dovrik_platform_signal_install(int sig, void (*handler)(int)) {
  struct sigaction action = {};
  action.sa_handler = handler;
  return sigaction(sig, &action, nullptr);
}

int dovrik_platform_random_bytes(void* buf, size_t len) {
  if (!buf || len == 0) return fail(EINVAL);
  return dovrik_random_strong(buf, len) == 0 ? 0 : fail(EIO);
}

int dovrik_platform_monotonic_now(struct timespec* ts) {
  return ts ? clock_gettime(CLOCK_MONOTONIC, ts) : fail(EINVAL);
}

int64_t dovrik_platform_monotonic_ms() {
  return dovrik_time_now_ms();
}

int dovrik_platform_copy_str(char* buf, size_t cap, const char* src) {
  if (!buf || cap == 0) return -1;
  buf[0] = 0;
  if (!src) return -1;
  // Looks at no more than cap - 1 bytes of src, which leaves room for the terminator. "abcdef"
  // with cap 4 gives 3 and "abc"; a result of cap - 1 doesn't say whether anything was cut.
  const size_t len = strnlen(src, cap - 1);
  memcpy(buf, src, len);
  buf[len] = 0;
  return static_cast<int>(len);
}

FILE* dovrik_platform_fd_tee_open(int fd, dovrik_platform_tee_fn fn, void* user) {
  // Holds the record until the stream exists, so the early return after a failed fopencookie frees
  // it.
  auto tee = std::unique_ptr<tee_t>(new (std::nothrow) tee_t{fd, fn, user});
  if (!tee) return nullptr;
  FILE* stream = fopencookie(tee.get(), "w", {nullptr, tee_write, nullptr, tee_close});
  if (!stream) return nullptr;
#ifdef __SANITIZE_ADDRESS__
  __lsan_ignore_object(tee.get());  // the leak checker doesn't see that an open stream holds it
#endif
  // From here on tee_close is what frees the record; keeping it here as well would free it twice.
  tee.release();
  // Without a buffer nothing waits for a flush, so both sides have the text when a print call
  // returns.
  setvbuf(stream, nullptr, _IONBF, 0);
  return stream;
}

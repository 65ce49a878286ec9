/*
 * Makes a non-blocking socket act like a blocking one that can be interrupted. Reads and writes
 * try the system call first and, when it would block, go through after_failure to dovrik_io_wait,
 * which polls in short slices and checks flags, timeout and deadline between them.
 * dovrik_io_connect uses the same wait for a pending connection. dovrik_io_new makes the bare
 * record, to which dovrik_io_plain_new adds the plain operations.
 */
#include "net/transport.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <new>

#include "base/io_interrupt.h"
#include "platform/shim.h"

namespace {

constexpr int slice_ms = 100;

int timeout_ms(int socket, int option) {
  timeval tv{};
  socklen_t len = sizeof tv;
  if (getsockopt(socket, SOL_SOCKET, option, &tv, &len) != 0) return 0;
  // Rounds up, so that a timeout of 1 µs becomes 1 ms and not 0, which would mean none; 1500 µs
  // becomes 2 ms.
  const int64_t ms = int64_t{tv.tv_sec} * 1000 + (tv.tv_usec + 999) / 1000;
  return static_cast<int>(std::min<int64_t>(ms, INT_MAX));
}

bool interrupted(const dovrik_io_t* io) {
  return dovrik_is_interrupted() || (io->cancel && dovrik_flag_get(io->cancel));
}

// The kernel's answer to an attempt that moved nothing: 0 once another attempt is worth it.
int after_failure(const dovrik_io_t* io, short events, int64_t until_ms) {
  // Reads errno, so it must be called straight after the failed attempt.
  if (errno == EAGAIN) return dovrik_io_wait(io, events, until_ms);
  if (errno == ETIMEDOUT) return -ECONNRESET;  // the peer is gone, which is more than silence
  if (errno != EINTR) return -errno;
  if (io->tick) io->tick();
  return 0;
}

ssize_t plain_read(dovrik_io_t* io, void* buf, size_t n) {
  const int64_t until = dovrik_io_until(io->read_timeout_ms);
  for (;;) {
    // Checked before every attempt, since a peer that always has data ready would never lead to a
    // wait, where the flags and the deadline are also checked.
    if (const int stop = dovrik_io_stopped(io)) return stop;
    const ssize_t got = read(io->socket, buf, n);
    if (got >= 0) return got;
    if (const int rc = after_failure(io, POLLIN, until)) return rc;
  }
}

ssize_t plain_write(dovrik_io_t* io, const void* buf, size_t n) {
  const char* data = static_cast<const char*>(buf);
  int64_t until = dovrik_io_until(io->write_timeout_ms);
  for (size_t done = 0; done < n;) {
    if (const int stop = dovrik_io_stopped(io)) return stop;
    const ssize_t sent = send(io->socket, data + done, n - done, MSG_NOSIGNAL);
    if (sent >= 0) {
      done += static_cast<size_t>(sent);
      // Each success starts the timeout anew, so it limits a standstill and not the whole write. A
      // slow but steady peer is stopped by the deadline alone.
      until = dovrik_io_until(io->write_timeout_ms);
    } else if (const int rc = after_failure(io, POLLOUT, until)) {
      return rc;
    }
  }
  return static_cast<ssize_t>(n);
}

int plain_is_quiet(dovrik_io_t* io) {
  char byte;
  // Peeking leaves the byte for the next read. A closed stream gives 0 and waiting data gives 1,
  // and neither counts as quiet.
  return recv(io->socket, &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0 &&
         (errno == EAGAIN || errno == EINTR);
}

void plain_close(dovrik_io_t* io) {
  close(io->socket);
}

}  // namespace

int64_t dovrik_io_until(int timeout_ms) {
  return timeout_ms > 0 ? dovrik_platform_monotonic_ms() + timeout_ms : 0;
}

int dovrik_io_stopped(const dovrik_io_t* io) {
  if (interrupted(io)) return -EINTR;
  return io->deadline_ms && dovrik_platform_monotonic_ms() >= io->deadline_ms ? -ETIME : 0;
}

int dovrik_io_wait(const dovrik_io_t* io, short events, int64_t until_ms) {
  for (;;) {
    if (interrupted(io)) return -EINTR;
    const int64_t now = dovrik_platform_monotonic_ms();
    int64_t slice = slice_ms;
    if (until_ms) {
      if (now >= until_ms) return -ETIMEDOUT;
      slice = std::min(slice, until_ms - now);
    }
    if (io->deadline_ms) {
      // Silence says more than a deadline: when it is about to be complete, wait for it.
      if (now < io->deadline_ms)
        slice = std::min(slice, io->deadline_ms - now);
      else if (slice == slice_ms)
        return -ETIME;
    }
    // A peer that has closed its side may never take another byte, nor say so.
    pollfd entry{io->socket, static_cast<short>(events & POLLOUT ? events | POLLRDHUP : events), 0};
    const int ready = poll(&entry, 1, static_cast<int>(slice));
    // POLLRDHUP alone means no room to write. Together with POLLOUT there is room, and the write
    // goes on although the peer has closed its side.
    if (ready > 0 && entry.revents == POLLRDHUP) return -EPIPE;
    // POLLERR and POLLHUP also count as ready: the next system call then fetches the actual error
    // or the end of the stream.
    if (ready > 0) return entry.revents & POLLNVAL ? -EBADF : 0;
    if (ready < 0 && errno != EINTR) return -errno;
    if (io->tick) io->tick();
  }
}

int dovrik_io_connect(const sockaddr* address, socklen_t size, int type, int timeout_ms,
                      dovrik_tick_fn tick) {
  dovrik_fd_t fd(socket(address->sa_family, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!fd) return -errno;
  // Besides limiting the connection attempt below, the value stays on the socket, where
  // dovrik_io_new reads it back.
  const timeval timeout = {timeout_ms / 1000, timeout_ms % 1000 * 1000};
  for (const int option : {SO_RCVTIMEO, SO_SNDTIMEO})
    setsockopt(fd.get(), SOL_SOCKET, option, &timeout, sizeof timeout);
  if (connect(fd.get(), address, size) == 0) return fd.release();
  if (errno != EINPROGRESS) return -errno;
  // A temporary record, zeroed so that it has no cancel flag and no deadline, is all that
  // dovrik_io_wait needs.
  dovrik_io_t pending{};
  pending.socket = fd.get();
  pending.tick = tick;
  if (const int rc = dovrik_io_wait(&pending, POLLOUT, dovrik_io_until(timeout_ms))) return rc;
  // Writable means that the attempt is over, not that it succeeded; SO_ERROR holds its outcome.
  int error = 0;
  socklen_t len = sizeof error;
  if (getsockopt(fd.get(), SOL_SOCKET, SO_ERROR, &error, &len) != 0) return -errno;
  if (error) return error == ETIMEDOUT ? -EHOSTUNREACH : -error;  // the kernel gave up, not we
  return fd.release();
}

dovrik_io_t* dovrik_io_new(int socket, dovrik_tick_fn tick) {
  const int flags = fcntl(socket, F_GETFL);
  if (flags < 0 || fcntl(socket, F_SETFL, flags | O_NONBLOCK) != 0) return nullptr;
  // The braces zero every field, so operations not filled in later are NULL.
  dovrik_io_t* io = new (std::nothrow) dovrik_io_t{};
  if (!io) return nullptr;
  io->socket = socket;
  io->tick = tick;
  io->read_timeout_ms = timeout_ms(socket, SO_RCVTIMEO);
  io->write_timeout_ms = timeout_ms(socket, SO_SNDTIMEO);
  return io;
}

dovrik_io_t* dovrik_io_plain_new(int socket, dovrik_tick_fn tick) {
  dovrik_io_t* io = dovrik_io_new(socket, tick);
  if (!io) return nullptr;
  io->read = plain_read;
  io->write = plain_write;
  io->is_quiet = plain_is_quiet;
  io->close = plain_close;
  return io;
}

void dovrik_io_free(dovrik_io_t* io) {
  if (!io) return;
  // Without a close operation the socket stays open and remains the caller's.
  if (io->close) io->close(io);
  delete io;
}

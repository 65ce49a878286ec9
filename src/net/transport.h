// net/transport.h — the byte stream below every client connection, plain or TLS.
//
// The socket is non-blocking for life. A wait comes in slices of 100 ms; between two slices it
// calls the tick and looks at the calling thread's interrupt flag, the cancel flag, the timeout of
// this one read or write, and the deadline, so that a silent peer never holds its user.
#pragma once

#include <sys/socket.h>
#include <sys/types.h>

#include <cstddef>
#include <cstdint>

// Called on the waiting thread for every idle slice and after every wait cut short by a signal.
using dovrik_tick_fn = void (*)();

struct dovrik_io_t {
  // 1 to n bytes read, or 0 at the end of the stream, or:
  //   -EINTR      interrupt flag or cancel flag set
  //   -ETIMEDOUT  nothing moved for read_timeout_ms
  //   -ETIME      the deadline passed
  //   another negative errno, or DOVRIK_ERR_TLS_IO
  ssize_t (*read)(dovrik_io_t* io, void* buf, size_t n);
  // n once all bytes went out, else a negative result as above; -EPIPE also when the peer takes no
  // more and has closed its side. What it sent before can still be read.
  ssize_t (*write)(dovrik_io_t* io, const void* buf, size_t n);
  // 1 while the peer has neither closed the stream nor sent anything; never waits.
  int (*is_quiet)(dovrik_io_t* io);
  // Ends the stream and closes the socket.
  void (*close)(dovrik_io_t* io);

  int socket;
  void* tls;             // the SSL session of a TLS transport
  dovrik_tick_fn tick;   // may be NULL, may be replaced at any time
  const int* cancel;     // may be NULL; set by any thread
  int read_timeout_ms;   // 0 means none; from SO_RCVTIMEO when the transport is made
  int write_timeout_ms;  // 0 means none; from SO_SNDTIMEO
  int64_t deadline_ms;   // monotonic clock; 0 means none
};

// A non-blocking socket of `type` connected to the address, or a negative errno: -ETIMEDOUT after
// timeout_ms, -EINTR when interrupted. timeout_ms also becomes its limit for reads and writes.
int dovrik_io_connect(const sockaddr* address, socklen_t size, int type, int timeout_ms,
                      dovrik_tick_fn tick);

// A plain transport that owns the connected socket, or NULL without memory (the socket stays open).
dovrik_io_t* dovrik_io_plain_new(int socket, dovrik_tick_fn tick);

// Closes and frees the transport; NULL does nothing.
void dovrik_io_free(dovrik_io_t* io);

// For those who build transports.

// A record without operations for the socket, which becomes non-blocking. NULL without memory or
// for an invalid socket.
dovrik_io_t* dovrik_io_new(int socket, dovrik_tick_fn tick);

// The end of a wait of timeout_ms that begins now; 0 for none.
int64_t dovrik_io_until(int timeout_ms);

// Waits until the socket is ready for `events` of poll. 0, or -EINTR, -ETIMEDOUT (until_ms passed;
// 0 means never), -ETIME, -EPIPE (nothing can be written and the peer has closed its side) or
// another negative errno. When until_ms and the deadline run out in the same slice, the answer is
// -ETIMEDOUT.
int dovrik_io_wait(const dovrik_io_t* io, short events, int64_t until_ms);

// 0, or the -EINTR or -ETIME that ends every operation on the transport now.
int dovrik_io_stopped(const dovrik_io_t* io);

/*
 * Opens a connection and looks after its timeouts and state between requests. Connecting resolves
 * the host, tries its addresses in turn, sets the socket options and wraps the socket in a plain
 * or TLS transport; only then is the connection record made. Before a kept connection is used
 * again, dovrik_http_renew gives it fresh limits. Failures of the transport are turned into this
 * client's codes by dovrik_http_failure, which also notes the details of a timeout in the
 * connection.
 */
#include "net/http_conn.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <new>
#include <string>

#include "base/io_interrupt.h"
#include "net/http_head.h"
#include "net/tls.h"
#include "platform/shim.h"
#include "term/output.h"

namespace {

constexpr int default_timeout_ms = 600000;
constexpr int other_address_patience_ms = 5000;
constexpr unsigned kept_patience_ms = 45000;

int verbose_level;

// Only a passed deadline is given an elapsed time, and that is the configured limit, not a
// measured one; the other kinds get 0.
int note_timeout(dovrik_http_conn_t* conn, int type, int result) {
  const int elapsed_ms = type == DOVRIK_HTTP_TIMEOUT_DEADLINE ? conn->io_timeout_ms : 0;
  conn->timeout = {type, conn->io_timeout_ms, elapsed_ms, conn->host, conn->port};
  return result;
}

void print_unresolved(const char* host, const char* port, int rc) {
  if (dovrik_http_verbose() < 1) return;
  const size_t len = host ? strlen(host) : 0;
  dovrik_out_printf(stderr, "HTTP DNS %s:%s failed: %s (host_len=%zu)\n", host ? host : "(null)",
                    port, gai_strerror(rc), len);
  if (dovrik_http_verbose() < 2) return;
  dovrik_out_puts(stderr, "HTTP DNS host bytes:");
  // Without the cast, a byte such as 0xc3 would be sign-extended where char is signed and print as
  // ffffffc3.
  for (size_t i = 0; i < len; i++)
    dovrik_out_printf(stderr, " %02x", static_cast<unsigned char>(host[i]));
  dovrik_out_putc(stderr, '\n');
}

using addresses_ptr =
    std::unique_ptr<addrinfo, decltype([](addrinfo* list) { dovrik_platform_resolve_free(list); })>;

int resolve(const char* host, uint16_t port, addresses_ptr* out) {
  const std::string service = std::to_string(port);
  addrinfo hints{};
  hints.ai_flags = AI_ADDRCONFIG;
  hints.ai_socktype = SOCK_STREAM;
  hints.ai_protocol = IPPROTO_TCP;
  addrinfo* list = nullptr;
  // This start value lets the first round run, and it makes a null or empty host end as a DNS
  // failure without a query.
  int rc = EAI_NONAME;
  // IPv4 alone is asked for only if the first query says the name is unknown; success or any other
  // error ends the attempts.
  for (const int family : {AF_UNSPEC, AF_INET}) {
    hints.ai_family = family;
    if (host && *host && rc == EAI_NONAME)
      rc = dovrik_platform_resolve(host, service.c_str(), &hints, &list);
  }
  out->reset(list);
  if (rc == 0) return 0;
  // Checked before anything is printed, so that a resolution the user broke off isn't reported as
  // a DNS failure.
  if (dovrik_is_interrupted()) return DOVRIK_ERR_HTTP_INTERRUPTED;
  print_unresolved(host, service.c_str(), rc);
  return DOVRIK_ERR_HTTP_DNS;
}

void set_options(int fd, int timeout_ms) {
  // Splits milliseconds into seconds and microseconds: 1500 becomes 1 and 500000.
  const timeval timeout{timeout_ms / 1000, timeout_ms % 1000 * 1000};
  setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
  setsockopt(fd, SOL_SOCKET, SO_SNDTIMEO, &timeout, sizeof timeout);
  // The results are ignored, so an option the system refuses doesn't prevent the connection. With
  // the keepalive values below, an idle peer that has vanished is noticed after about 30 + 3 * 5 =
  // 45 seconds.
  const auto set = [fd](int level, int option, int value) {
    setsockopt(fd, level, option, &value, sizeof value);
  };
  set(IPPROTO_TCP, TCP_NODELAY, 1);
  set(SOL_SOCKET, SO_KEEPALIVE, 1);
  set(IPPROTO_TCP, TCP_KEEPIDLE, 30);
  set(IPPROTO_TCP, TCP_KEEPINTVL, 5);
  set(IPPROTO_TCP, TCP_KEEPCNT, 3);
}

// There is no connection record yet at this stage, so the details go to the caller's own, if
// given. The limit serves as the elapsed time too.
int connect_timed_out(dovrik_http_timeout_t* timeout, int type, int timeout_ms, const char* host,
                      uint16_t port) {
  if (timeout) *timeout = {type, timeout_ms, timeout_ms, host, port};
  return DOVRIK_ERR_HTTP_CONNECT_TIMEOUT;
}

// Connects to the first address of the host that answers.
int connect_socket(const char* host, uint16_t port, int limit, dovrik_tick_fn tick,
                   dovrik_http_timeout_t* timeout, dovrik_http_guard_t* guard, dovrik_fd_t* out) {
  addresses_ptr addresses;
  if (const int rc = resolve(host, port, &addresses)) return rc;
  // All addresses are examined before the first attempt: a single refused one bars the host, even
  // if others would be accepted.
  for (const addrinfo* address = addresses.get(); address; address = address->ai_next)
    if (guard && guard->refuses && guard->refuses(address->ai_addr)) return DOVRIK_ERR_HTTP_BARRED;
  for (const addrinfo* address = addresses.get(); address; address = address->ai_next) {
    // One that never answers, as IPv6 does behind many a router, must not keep the others waiting.
    const int patience = address->ai_next ? std::min(limit, other_address_patience_ms) : limit;
    const int rc =
        dovrik_io_connect(address->ai_addr, address->ai_addrlen, SOCK_STREAM, patience, tick);
    if (rc >= 0) return out->reset(rc), 0;
    if (rc == -EINTR) return DOVRIK_ERR_HTTP_INTERRUPTED;
    // A timeout is final only if this address had the whole limit. With a limit of 20000 and two
    // addresses, the first gets 5000 and the search goes on; the second gets 20000, and its
    // timeout is reported. With a limit of 3000 the first already uses it up.
    if (rc == -ETIMEDOUT && patience == limit)
      return connect_timed_out(timeout, DOVRIK_HTTP_TIMEOUT_CONNECT, limit, host, port);
    // Kept as a positive errno. Each further failure overwrites it, so the last one remains.
    if (guard) guard->connect_errno = -rc;
  }
  return DOVRIK_ERR_HTTP_CONNECT;
}

}  // namespace

// On any failure *out stays NULL and the caller has nothing to close. The limit applies to each
// stage separately, so connecting and the TLS handshake together may take longer than timeout_ms.
int dovrik_http_connect_ex(const char* host, uint16_t port, bool use_tls, bool insecure,
                           int timeout_ms, dovrik_tick_fn tick, dovrik_http_conn_t** out,
                           dovrik_http_timeout_t* timeout, char* tls_error, size_t tls_error_size,
                           dovrik_http_guard_t* guard) {
  if (!out) return -EINVAL;
  *out = nullptr;
  if (host && !dovrik_http_is_word(host)) return -EINVAL;
  const int limit = timeout_ms > 0 ? timeout_ms : default_timeout_ms;

  dovrik_fd_t fd;
  if (const int rc = connect_socket(host, port, limit, tick, timeout, guard, &fd)) return rc;
  set_options(fd.get(), limit);

  dovrik_io_t* io = use_tls ? dovrik_tls_client_connect(fd.get(), host, !insecure, tick, tls_error,
                                                        tls_error_size)
                            : dovrik_io_plain_new(fd.get(), tick);
  // Plain and TLS transports are checked the same way. The socket still belongs to fd on the
  // returns below.
  const int rc = dovrik_tls_result(io);
  if (rc == -EINTR) return DOVRIK_ERR_HTTP_INTERRUPTED;
  if (rc == -ETIMEDOUT)
    return connect_timed_out(timeout, DOVRIK_HTTP_TIMEOUT_TLS, limit, host, port);
  if (rc != 0) return rc;
  fd.release();  // the transport's from here on

  dovrik_http_conn_t* conn = new (std::nothrow) dovrik_http_conn_t;
  if (!conn) {
    // The socket was handed over by the release above, so the transport must be freed here.
    dovrik_io_free(io);
    return -ENOMEM;
  }
  conn->io = io;
  dovrik_platform_copy_str(conn->host, sizeof conn->host, host);
  conn->port = port;
  conn->alive = true;
  // has_served must be set before dovrik_http_renew, which reads it.
  conn->has_served = conn->stale = false;
  conn->timeout = {};
  // Gets the original timeout_ms instead of limit: renewing applies the default itself, but passes
  // the unchanged value on to the deadline.
  dovrik_http_renew(conn, timeout_ms, tick);
  *out = conn;
  return 0;
}

int dovrik_http_connect(const char* host, uint16_t port, bool use_tls, bool insecure,
                        int timeout_ms, dovrik_tick_fn tick, dovrik_http_conn_t** out,
                        dovrik_http_timeout_t* timeout) {
  return dovrik_http_connect_ex(host, port, use_tls, insecure, timeout_ms, tick, out, timeout,
                                nullptr, 0);
}

void dovrik_http_close(dovrik_http_conn_t* conn) {
  if (!conn) return;
  dovrik_io_free(conn->io);
  delete conn;
}

int dovrik_http_is_alive(dovrik_http_conn_t* conn) {
  return conn && conn->alive && conn->io->is_quiet(conn->io);
}

int dovrik_http_is_stale(const dovrik_http_conn_t* conn) {
  return conn && conn->stale;
}

// Resets everything that belonged to the previous use, including the cancel flag and the deadline.
// A caller who wants its own must therefore set them after this call, not before.
void dovrik_http_renew(dovrik_http_conn_t* conn, int timeout_ms, dovrik_tick_fn tick) {
  if (!conn) return;
  conn->io_timeout_ms = timeout_ms > 0 ? timeout_ms : default_timeout_ms;
  conn->io->read_timeout_ms = conn->io->write_timeout_ms = conn->io_timeout_ms;
  conn->io->tick = tick;
  conn->io->cancel = nullptr;
  dovrik_http_set_deadline(conn, timeout_ms);
  // After a change of network nobody acknowledges what a kept connection sends, and the kernel
  // would try for a quarter of an hour. A new one is left alone: its server may load a model first
  // and read nothing for as long.
  if (conn->has_served)
    setsockopt(conn->io->socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &kept_patience_ms,
               sizeof kept_patience_ms);
}

// As with getpeername, *len holds the size of the buffer on entry and that of the address on
// return.
int dovrik_http_peer_addr(const dovrik_http_conn_t* conn, sockaddr* out, socklen_t* len) {
  if (!conn || !out || !len) return -EINVAL;
  return getpeername(conn->io->socket, out, len) == 0 ? 0 : -errno;
}

// The pointer itself is kept, so the flag must live until it is replaced, the connection is
// renewed or closed.
void dovrik_http_set_cancel_flag(dovrik_http_conn_t* conn, const int* flag) {
  if (conn) conn->io->cancel = flag;
}

void dovrik_http_set_tick(dovrik_http_conn_t* conn, dovrik_tick_fn tick) {
  if (conn) conn->io->tick = tick;
}

void dovrik_http_set_deadline(dovrik_http_conn_t* conn, int ms) {
  if (conn) conn->io->deadline_ms = dovrik_io_until(ms);
}

// Points into the connection: it ends with dovrik_http_close, and the next timeout overwrites it.
dovrik_http_timeout_t* dovrik_http_timeout_ctx(dovrik_http_conn_t* conn) {
  return conn ? &conn->timeout : nullptr;
}

void dovrik_http_set_verbose(int level) {
  dovrik_flag_set(&verbose_level, level);
}

int dovrik_http_verbose() {
  return dovrik_flag_get(&verbose_level);
}

// -ETIME means the deadline passed, -ETIMEDOUT that a single read or write waited too long; only
// the latter depends on writing. Other results, such as -ECONNRESET, are passed through unchanged
// and leave the noted timeout as it was.
int dovrik_http_failure(dovrik_http_conn_t* conn, ssize_t result, bool writing) {
  switch (result) {
    case -EINTR:
      return DOVRIK_ERR_HTTP_INTERRUPTED;
    case -ETIME:
      return note_timeout(conn, DOVRIK_HTTP_TIMEOUT_DEADLINE, DOVRIK_ERR_HTTP_TIMEOUT);
    case -ETIMEDOUT:
      return writing ? note_timeout(conn, DOVRIK_HTTP_TIMEOUT_WRITE, DOVRIK_ERR_HTTP_WRITE_TIMEOUT)
                     : note_timeout(conn, DOVRIK_HTTP_TIMEOUT_READ_IDLE, DOVRIK_ERR_HTTP_TIMEOUT);
    default:
      return static_cast<int>(result);
  }
}

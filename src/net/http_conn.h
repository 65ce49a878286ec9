// net/http_conn.h — the connections of the HTTP client: opening, keeping and timing them.
#pragma once

#include <sys/socket.h>

#include <cstddef>
#include <cstdint>

#include "net/transport.h"

// Besides these the client returns -EINVAL (bad arguments, an unusable request or status line),
// -ENOMEM, a code of net/tls.h, or another negative errno of the transport.
constexpr int DOVRIK_ERR_HTTP_CONNECT = -1110;          // no address accepted the connection
constexpr int DOVRIK_ERR_HTTP_DNS = -1111;              // the host name does not resolve
constexpr int DOVRIK_ERR_HTTP_CONNECT_TIMEOUT = -1112;  // TCP connect or TLS handshake
constexpr int DOVRIK_ERR_HTTP_STATUS = -1113;           // complete answer with a non-2xx status
constexpr int DOVRIK_ERR_HTTP_TRUNCATED = -1114;        // the answer ended early or is garbled
constexpr int DOVRIK_ERR_HTTP_TOO_LARGE = -1115;        // more than 64 MiB to hold in memory
constexpr int DOVRIK_ERR_HTTP_TIMEOUT = -1116;          // silence or deadline, see the record below
constexpr int DOVRIK_ERR_HTTP_INTERRUPTED = -1117;      // interrupt flag or cancel flag
constexpr int DOVRIK_ERR_HTTP_MALFORMED = -1118;        // a head with a control byte or no end
constexpr int DOVRIK_ERR_HTTP_EMPTY = -1119;            // streamed POST answered without any body
constexpr int DOVRIK_ERR_HTTP_WRITE_TIMEOUT = -1120;    // the server took no more of the request
constexpr int DOVRIK_ERR_HTTP_BARRED = -1121;           // the caller's guard refused an address

constexpr int DOVRIK_HTTP_TIMEOUT_NONE = 0;
constexpr int DOVRIK_HTTP_TIMEOUT_CONNECT = 1;
constexpr int DOVRIK_HTTP_TIMEOUT_READ_IDLE = 2;  // the server was silent
constexpr int DOVRIK_HTTP_TIMEOUT_TLS = 3;        // the handshake took too long
constexpr int DOVRIK_HTTP_TIMEOUT_WRITE = 4;
constexpr int DOVRIK_HTTP_TIMEOUT_DEADLINE = 5;  // the requests took too long as a whole

// Which timeout ended an operation. `host` is the connection's, or the argument of the connect
// call that failed.
struct dovrik_http_timeout_t {
  int type;
  int configured_ms;
  int elapsed_ms;  // 0 for READ_IDLE and WRITE
  const char* host;
  uint16_t port;
};

// One open connection, used by one thread at a time. The fields are for the client itself.
struct dovrik_http_conn_t {
  dovrik_io_t* io;
  char host[256];
  uint16_t port;
  bool alive;
  bool has_served;  // an answer came over it
  bool stale;
  int io_timeout_ms;
  dovrik_http_timeout_t timeout;
};

// Keeps a connection from addresses. The host is resolved once, and when any of its addresses is
// refused none of them gets a packet.
struct dovrik_http_guard_t {
  int (*refuses)(const sockaddr* address);  // may be NULL
  int connect_errno;                        // set with DOVRIK_ERR_HTTP_CONNECT: why the last failed
};

// Resolves the host, connects and, with use_tls, completes the handshake; `insecure` skips the
// certificate check. timeout_ms bounds the connect, the handshake, every later silence and, as the
// deadline, all requests together; below 1 it means 600000 without a deadline. 0 and *out, else a
// code with *out NULL, the timeout in *timeout (may be NULL) and OpenSSL's reason in `tls_error`.
int dovrik_http_connect_ex(const char* host, uint16_t port, bool use_tls, bool insecure,
                           int timeout_ms, dovrik_tick_fn tick, dovrik_http_conn_t** out,
                           dovrik_http_timeout_t* timeout, char* tls_error, size_t tls_error_size,
                           dovrik_http_guard_t* guard = nullptr);
int dovrik_http_connect(const char* host, uint16_t port, bool use_tls, bool insecure,
                        int timeout_ms, dovrik_tick_fn tick, dovrik_http_conn_t** out,
                        dovrik_http_timeout_t* timeout);

// Closes and frees; NULL does nothing.
void dovrik_http_close(dovrik_http_conn_t* conn);

// 1 while the connection can carry another request: its last exchange was completed and the server
// has neither closed it nor sent anything unasked.
int dovrik_http_is_alive(dovrik_http_conn_t* conn);

// 1 when the last request failed only because the server had closed this kept connection already:
// nothing of an answer came, and the request may go out again on another connection.
int dovrik_http_is_stale(const dovrik_http_conn_t* conn);

// Gives a kept connection the timeouts, deadline and tick of a new one, and no cancel flag.
void dovrik_http_renew(dovrik_http_conn_t* conn, int timeout_ms, dovrik_tick_fn tick);

// 0, a negated errno of getpeername, or -EINVAL. *len: capacity in, size out.
int dovrik_http_peer_addr(const dovrik_http_conn_t* conn, sockaddr* out, socklen_t* len);

// Every wait of the connection ends within 100 ms once *flag is non-zero. The flag must outlive
// the connection or be replaced by NULL.
void dovrik_http_set_cancel_flag(dovrik_http_conn_t* conn, const int* flag);
void dovrik_http_set_tick(dovrik_http_conn_t* conn, dovrik_tick_fn tick);

// Everything on the connection must be over `ms` from now; below 1 there is no deadline. A download
// of unknown size clears it: silence still ends the transfer.
void dovrik_http_set_deadline(dovrik_http_conn_t* conn, int ms);

// What the last timeout on the connection was; NULL for NULL.
dovrik_http_timeout_t* dovrik_http_timeout_ctx(dovrik_http_conn_t* conn);

// Process-wide: 1 prints a line per request on standard error, 2 and above the exchange itself
// with its bodies, 0 nothing.
void dovrik_http_set_verbose(int level);
int dovrik_http_verbose();

// The client's code for a negative result of the transport; a timeout is noted.
int dovrik_http_failure(dovrik_http_conn_t* conn, ssize_t result, bool writing = false);

// net/tls.h — TLS 1.2 and 1.3 for client connections. SIGPIPE must be ignored (platform/signals.h).
#pragma once

#include "net/transport.h"

constexpr int DOVRIK_ERR_TLS_HANDSHAKE = -1100;
constexpr int DOVRIK_ERR_TLS_VERIFY = -1101;  // protocol error in the handshake: mostly a bad
                                              // certificate or one for another host
constexpr int DOVRIK_ERR_TLS_IO = -1102;

// Comes before any other use of OpenSSL, which otherwise frees its tables when the process exits,
// also under threads that still use them.
void dovrik_tls_prepare();

// Runs the client handshake on a connected socket, within its receive timeout. `server_name` is
// sent to the server, unless it is an address, and checked against the certificate when `verify`
// is set. Trusted are the system's certificates and those of the file DOVRIK_CA_BUNDLE.
//
// Returns a transport that owns the socket; or NULL without memory; or -ETIMEDOUT, -EINTR, or one
// of the first two codes above as a pointer, which dovrik_tls_result tells apart. On failure the
// socket stays open and `error` (may be NULL) receives OpenSSL's reason.
dovrik_io_t* dovrik_tls_client_connect(int socket, const char* server_name, int verify,
                                       dovrik_tick_fn tick, char* error, size_t error_size);

// 0 for a transport, -ENOMEM for NULL, else the code that the connect call returned.
int dovrik_tls_result(const dovrik_io_t* io);

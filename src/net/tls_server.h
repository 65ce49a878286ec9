// net/tls_server.h — the accepting side of TLS, for the HTTP server.
//
// Each wait ends within 200 ms once `cancel` (may be NULL) returns non-zero for `user`.
#pragma once

#include <sys/types.h>

#include <cstddef>

struct dovrik_tls_srv_ctx_t;      // certificate and key, shared by all connections of a server
struct dovrik_tls_srv_session_t;  // one accepted connection, used by one thread at a time

using dovrik_tls_cancel_fn = int (*)(void* user);

// Loads a PEM certificate chain and its private key. NULL with the reason in `error` on failure.
dovrik_tls_srv_ctx_t* dovrik_tls_srv_ctx_new(const char* cert_file, const char* key_file,
                                             char* error, size_t error_size);
void dovrik_tls_srv_ctx_free(dovrik_tls_srv_ctx_t* ctx);

// Runs the handshake on an accepted socket within timeout_ms (negative means no limit). NULL when
// it fails; the socket is closed then.
dovrik_tls_srv_session_t* dovrik_tls_srv_accept(dovrik_tls_srv_ctx_t* ctx, int socket,
                                                int timeout_ms, dovrik_tls_cancel_fn cancel,
                                                void* user);

// The same without the handshake, which the first reads then carry out: with a timeout of 0 none of
// them waits. The socket must be non-blocking. NULL without memory; the socket stays open then.
dovrik_tls_srv_session_t* dovrik_tls_srv_open(dovrik_tls_srv_ctx_t* ctx, int socket);

// Bytes read, 0 once the peer closed the session, -ETIMEDOUT, -EINTR (cancelled), another negative
// errno, or DOVRIK_ERR_TLS_IO.
ssize_t dovrik_tls_srv_read(dovrik_tls_srv_session_t* session, void* buf, size_t n, int timeout_ms,
                            dovrik_tls_cancel_fn cancel, void* user);

// n once everything is written, else negative as for reading. Only `cancel` ends a wait.
ssize_t dovrik_tls_srv_write(dovrik_tls_srv_session_t* session, const void* buf, size_t n,
                             dovrik_tls_cancel_fn cancel, void* user);

// Tells the peer that nothing more will be written.
void dovrik_tls_srv_shutdown(dovrik_tls_srv_session_t* session);

// Ends the session, closes the socket and frees the record; NULL does nothing.
void dovrik_tls_srv_close(dovrik_tls_srv_session_t* session);

// net/tls_server.h — the accepting side of TLS, for the HTTP server.
//
// Nothing here waits: on a non-blocking socket a call that can't go on says -EAGAIN, and is made
// again once the socket is readable or writable.
#pragma once

#include <sys/types.h>

#include <cstddef>

struct dovrik_tls_srv_ctx_t;      // certificate and key, shared by all connections of a server
struct dovrik_tls_srv_session_t;  // one accepted connection, used by one thread at a time

// Loads a PEM certificate chain and its private key. NULL with the reason in `error` on failure.
dovrik_tls_srv_ctx_t* dovrik_tls_srv_ctx_new(const char* cert_file, const char* key_file,
                                             char* error, size_t error_size);
void dovrik_tls_srv_ctx_free(dovrik_tls_srv_ctx_t* ctx);

// A session that owns an accepted socket; the first reads carry out the handshake. NULL without
// memory, and the socket stays open then.
dovrik_tls_srv_session_t* dovrik_tls_srv_open(dovrik_tls_srv_ctx_t* ctx, int socket);

// Bytes read, 0 once the peer closed the session, -EAGAIN, another negative errno, or
// DOVRIK_ERR_TLS_IO.
ssize_t dovrik_tls_srv_read(dovrik_tls_srv_session_t* session, void* buf, size_t n);

// How many of the bytes were written, or negative as for reading. After -EAGAIN the same bytes must
// be offered again.
ssize_t dovrik_tls_srv_write(dovrik_tls_srv_session_t* session, const void* buf, size_t n);

// Tells the peer that nothing more will be written.
void dovrik_tls_srv_shutdown(dovrik_tls_srv_session_t* session);

// Ends the session, closes the socket and frees the record; NULL does nothing.
void dovrik_tls_srv_close(dovrik_tls_srv_session_t* session);

/*
 * Wraps OpenSSL for the accepting side of a connection. A context is loaded once from the
 * certificate and key files, and every session is opened from it. Reads and writes both pass
 * through transfer, which turns OpenSSL's outcome into a byte count, 0 or a negative code. Opening
 * merely puts the session in accept state; the handshake then runs inside the first reads or
 * writes. Closing sends the closing alert first, then frees the SSL object and closes the
 * descriptor.
 */
#include "net/tls_server.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <new>

#include "net/tls.h"

struct dovrik_tls_srv_ctx_t {
  SSL_CTX* ctx;
};

struct dovrik_tls_srv_session_t {
  SSL* ssl;
  int socket;
};

namespace {

// The count that `call` has moved, 0 at the end of the session, or the code of the failure.
template <class Call>
ssize_t transfer(SSL* ssl, Call call) {
  // SSL_get_error also looks at the thread's error queue, so an entry left by an earlier call
  // could make a mere "try again" look like a failure.
  ERR_clear_error();
  errno = 0;
  size_t moved = 0;
  const int result = call(&moved);
  if (result == 1) return static_cast<ssize_t>(moved);
  const int failure = errno;
  switch (SSL_get_error(ssl, result)) {
    case SSL_ERROR_WANT_READ:
    case SSL_ERROR_WANT_WRITE:
      return -EAGAIN;
    case SSL_ERROR_ZERO_RETURN:
      return 0;
    case SSL_ERROR_SYSCALL:
      // If errno is still the 0 set above, there is no system error to pass on, and returning -0
      // would read as an orderly end.
      return failure ? -failure : DOVRIK_ERR_TLS_IO;
    default:
      return DOVRIK_ERR_TLS_IO;
  }
}

// Says which step failed and, when OpenSSL knows, why.
void explain(const char* step, char* error, size_t error_size) {
  if (!error || error_size == 0) return;
  const unsigned long code = ERR_get_error();
  char reason[160] = "";
  if (code) ERR_error_string_n(code, reason, sizeof reason);
  snprintf(error, error_size, "%s%s%s", step, code ? ": " : "", reason);
}

// NULL once certificate and key are loaded, else the step that failed.
const char* load(SSL_CTX* ctx, const char* cert_file, const char* key_file) {
  if (!ctx) return "SSL_CTX_new";
  SSL_CTX_set_min_proto_version(ctx, TLS1_2_VERSION);
  // Partial writes let a long write return after some records have gone out. The second mode lets
  // a retry after -EAGAIN offer the same bytes from another address.
  SSL_CTX_set_mode(ctx, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
  // OpenSSL may now take in more than the current record, so bytes can wait in its buffer while
  // poll reports nothing. Read until -EAGAIN before waiting for the socket.
  SSL_CTX_set_read_ahead(ctx, 1);
  if (SSL_CTX_use_certificate_chain_file(ctx, cert_file) != 1) return "load certificate";
  if (SSL_CTX_use_PrivateKey_file(ctx, key_file, SSL_FILETYPE_PEM) != 1) return "load private key";
  if (SSL_CTX_check_private_key(ctx) != 1) return "certificate and private key do not match";
  return nullptr;
}

}  // namespace

dovrik_tls_srv_ctx_t* dovrik_tls_srv_ctx_new(const char* cert_file, const char* key_file,
                                             char* error, size_t error_size) {
  dovrik_tls_prepare();
  ERR_clear_error();
  SSL_CTX* ctx = SSL_CTX_new(TLS_server_method());
  const char* failed = load(ctx, cert_file, key_file);
  dovrik_tls_srv_ctx_t* out = failed ? nullptr : new (std::nothrow) dovrik_tls_srv_ctx_t{ctx};
  if (!out) {
    explain(failed ? failed : "out of memory", error, error_size);
    // Also reached when SSL_CTX_new failed; SSL_CTX_free accepts NULL.
    SSL_CTX_free(ctx);
  }
  return out;
}

void dovrik_tls_srv_ctx_free(dovrik_tls_srv_ctx_t* ctx) {
  if (!ctx) return;
  SSL_CTX_free(ctx->ctx);
  delete ctx;
}

dovrik_tls_srv_session_t* dovrik_tls_srv_open(dovrik_tls_srv_ctx_t* ctx, int socket) {
  SSL* ssl = ctx ? SSL_new(ctx->ctx) : nullptr;
  // SSL_set_fd leaves ownership of the descriptor outside the SSL object, so SSL_free on failure
  // keeps the socket open for the caller.
  dovrik_tls_srv_session_t* session = ssl && SSL_set_fd(ssl, socket) == 1
                                          ? new (std::nothrow) dovrik_tls_srv_session_t{ssl, socket}
                                          : nullptr;
  if (session)
    SSL_set_accept_state(ssl);
  else
    SSL_free(ssl);
  return session;
}

ssize_t dovrik_tls_srv_read(dovrik_tls_srv_session_t* session, void* buf, size_t n) {
  SSL* ssl = session->ssl;
  return transfer(ssl, [&](size_t* got) { return SSL_read_ex(ssl, buf, n, got); });
}

ssize_t dovrik_tls_srv_write(dovrik_tls_srv_session_t* session, const void* buf, size_t n) {
  SSL* ssl = session->ssl;
  const ssize_t sent = transfer(ssl, [&](size_t* put) { return SSL_write_ex(ssl, buf, n, put); });
  // For a reader 0 is an orderly end, but for a writer it means that the bytes did not go out.
  return sent == 0 ? DOVRIK_ERR_TLS_IO : sent;
}

void dovrik_tls_srv_shutdown(dovrik_tls_srv_session_t* session) {
  ERR_clear_error();
  // A second SSL_shutdown would go on to look for the peer's alert, so a shutdown followed by a
  // close calls it once if the alert went out.
  if (!(SSL_get_shutdown(session->ssl) & SSL_SENT_SHUTDOWN)) SSL_shutdown(session->ssl);
}

void dovrik_tls_srv_close(dovrik_tls_srv_session_t* session) {
  if (!session) return;
  dovrik_tls_srv_shutdown(session);
  SSL_free(session->ssl);
  close(session->socket);
  delete session;
}

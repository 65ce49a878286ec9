#include "net/tls_server.h"

#include <fcntl.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <new>

#include "net/tls.h"
#include "platform/shim.h"

struct dovrik_tls_srv_ctx_t {
  SSL_CTX* ctx;
};

struct dovrik_tls_srv_session_t {
  SSL* ssl;
  int socket;
};

namespace {

constexpr int64_t slice_ms = 200;

struct waiter_t {
  int64_t until_ms;  // 0: no limit
  dovrik_tls_cancel_fn cancel;
  void* user;

  bool cancelled() const { return cancel && cancel(user); }
};

waiter_t waiter(int timeout_ms, dovrik_tls_cancel_fn cancel, void* user) {
  return {timeout_ms < 0 ? 0 : dovrik_platform_monotonic_ms() + timeout_ms, cancel, user};
}

int wait_for(int socket, short events, const waiter_t& wait) {
  for (;;) {
    if (wait.cancelled()) return -EINTR;
    int64_t slice = slice_ms;
    if (wait.until_ms) {
      slice = std::min(slice, wait.until_ms - dovrik_platform_monotonic_ms());
      if (slice <= 0) return -ETIMEDOUT;
    }
    pollfd entry{socket, events, 0};
    const int ready = poll(&entry, 1, static_cast<int>(slice));
    if (ready > 0) return 0;
    if (ready < 0 && errno != EINTR) return -errno;
  }
}

// Repeats `call`, which returns 1 on success, until it succeeds (1), the peer ends the session (0)
// or the code of the failure.
template <class Call>
int run(SSL* ssl, int socket, const waiter_t& wait, Call call) {
  for (;;) {
    if (wait.cancelled()) return -EINTR;
    ERR_clear_error();
    errno = 0;
    const int result = call();
    if (result == 1) return 1;
    const int failure = errno;
    int rc = DOVRIK_ERR_TLS_IO;
    switch (SSL_get_error(ssl, result)) {
      case SSL_ERROR_WANT_READ:
        rc = wait_for(socket, POLLIN, wait);
        break;
      case SSL_ERROR_WANT_WRITE:
        rc = wait_for(socket, POLLOUT, wait);
        break;
      case SSL_ERROR_ZERO_RETURN:
        return 0;
      case SSL_ERROR_SYSCALL:
        if (failure) rc = -failure;
        break;
    }
    if (rc != 0) return rc;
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
  SSL_CTX_set_mode(ctx, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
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
  dovrik_tls_srv_session_t* session = ssl && SSL_set_fd(ssl, socket) == 1
                                          ? new (std::nothrow) dovrik_tls_srv_session_t{ssl, socket}
                                          : nullptr;
  if (session)
    SSL_set_accept_state(ssl);
  else
    SSL_free(ssl);
  return session;
}

dovrik_tls_srv_session_t* dovrik_tls_srv_accept(dovrik_tls_srv_ctx_t* ctx, int socket,
                                                int timeout_ms, dovrik_tls_cancel_fn cancel,
                                                void* user) {
  if (socket < 0) return nullptr;
  dovrik_tls_srv_session_t* session = dovrik_tls_srv_open(ctx, socket);
  if (!session) {
    close(socket);
    return nullptr;
  }
  SSL* ssl = session->ssl;
  const int flags = fcntl(socket, F_GETFL);
  if (flags >= 0 && fcntl(socket, F_SETFL, flags | O_NONBLOCK) == 0 &&
      run(ssl, socket, waiter(timeout_ms, cancel, user), [&] { return SSL_accept(ssl); }) == 1)
    return session;
  dovrik_tls_srv_close(session);
  return nullptr;
}

ssize_t dovrik_tls_srv_read(dovrik_tls_srv_session_t* session, void* buf, size_t n, int timeout_ms,
                            dovrik_tls_cancel_fn cancel, void* user) {
  size_t got = 0;
  const int rc = run(session->ssl, session->socket, waiter(timeout_ms, cancel, user),
                     [&] { return SSL_read_ex(session->ssl, buf, n, &got); });
  return rc == 1 ? static_cast<ssize_t>(got) : rc;
}

ssize_t dovrik_tls_srv_write(dovrik_tls_srv_session_t* session, const void* buf, size_t n,
                             dovrik_tls_cancel_fn cancel, void* user) {
  const char* data = static_cast<const char*>(buf);
  const waiter_t wait = waiter(-1, cancel, user);
  for (size_t done = 0; done < n;) {
    size_t sent = 0;
    const int rc = run(session->ssl, session->socket, wait,
                       [&] { return SSL_write_ex(session->ssl, data + done, n - done, &sent); });
    if (rc != 1) return rc < 0 ? rc : DOVRIK_ERR_TLS_IO;
    done += sent;
  }
  return static_cast<ssize_t>(n);
}

void dovrik_tls_srv_shutdown(dovrik_tls_srv_session_t* session) {
  ERR_clear_error();
  if (!(SSL_get_shutdown(session->ssl) & SSL_SENT_SHUTDOWN)) SSL_shutdown(session->ssl);
}

void dovrik_tls_srv_close(dovrik_tls_srv_session_t* session) {
  if (!session) return;
  dovrik_tls_srv_shutdown(session);
  SSL_free(session->ssl);
  close(session->socket);
  delete session;
}

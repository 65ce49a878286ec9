/*
 * Puts a TLS client session on a connected socket and returns it as a dovrik_io_t whose functions
 * read, write, probe and close through OpenSSL. Connecting builds a session with its trust and
 * name checks, runs the handshake, and only then installs those functions. Handshake, read and
 * write share one loop: test for a stop, clear old errors, call OpenSSL, and let after_failure
 * wait for the socket or name the failure.
 */
#include "net/tls.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "platform/dir.h"
#include "platform/socket_address.h"

namespace {

using ctx_ptr = std::unique_ptr<SSL_CTX, decltype([](SSL_CTX* ctx) { SSL_CTX_free(ctx); })>;
using ssl_ptr = std::unique_ptr<SSL, decltype([](SSL* ssl) { SSL_free(ssl); })>;

const char* setting(const char* name) {
  const char* value = getenv(name);
  return value && *value ? value : nullptr;
}

bool has_entries(const char* folder) {
  dovrik_platform_dir_t dir(folder);
  // Names that start with a dot do not count, which leaves out "." and "..".
  while (const auto* entry = dir.next())
    if (entry->name[0] != '.') return true;
  return false;
}

// The folder of certificates compiled into OpenSSL is Debian's; other systems keep them elsewhere.
void trust_system(SSL_CTX* ctx) {
  SSL_CTX_set_default_verify_paths(ctx);
  // A location named in the environment, or a default one that has content, is taken as it is; the
  // known bundles are tried only when there is neither.
  if (setting(X509_get_default_cert_file_env()) || setting(X509_get_default_cert_dir_env()) ||
      access(X509_get_default_cert_file(), R_OK) == 0 || has_entries(X509_get_default_cert_dir()))
    return;
  for (const char* bundle :
       {"/etc/ssl/certs/ca-certificates.crt", "/etc/pki/tls/certs/ca-bundle.crt",
        "/etc/ssl/cert.pem", "/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem",
        "/etc/ssl/ca-bundle.pem"})
    if (SSL_CTX_load_verify_file(ctx, bundle) == 1) return;
}

ssl_ptr new_session(const char* server_name, bool verify) {
  dovrik_tls_prepare();
  // The session takes its own reference to the context, so this one may be dropped on return.
  const ctx_ptr ctx(SSL_CTX_new(TLS_client_method()));
  if (!ctx) return nullptr;
  SSL_CTX_set_min_proto_version(ctx.get(), TLS1_2_VERSION);
  // Partial writes let SSL_write_ex return after a single record, so that tls_write can test for a
  // stop and renew its deadline in the middle of a large buffer.
  SSL_CTX_set_mode(ctx.get(), SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
  SSL_CTX_set_read_ahead(ctx.get(), 1);  // else each record costs two system calls
  if (verify) {
    trust_system(ctx.get());
    if (const char* bundle = setting("DOVRIK_CA_BUNDLE"))
      SSL_CTX_load_verify_file(ctx.get(), bundle);
  }
  SSL_CTX_set_verify(ctx.get(), verify ? SSL_VERIFY_PEER : SSL_VERIFY_NONE, nullptr);

  ssl_ptr ssl(SSL_new(ctx.get()));
  if (!ssl || !server_name || !*server_name) return ssl;
  const auto literal = dovrik_socket_address_t::parse(server_name, 0);
  // The server name extension carries host names only, so an address is left out of it and is
  // checked against the certificate's IP entries instead.
  if (!literal) SSL_set_tlsext_host_name(ssl.get(), server_name);
  if (!verify) return ssl;
  SSL_set_hostflags(ssl.get(), X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
  const int known = literal ? X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(ssl.get()), server_name)
                            : SSL_set1_host(ssl.get(), server_name);
  // When the expected name cannot be stored there is no session at all, rather than one that would
  // skip the name check.
  return known == 1 ? std::move(ssl) : nullptr;
}

// What follows a call that returned `result`: 0 once it is worth repeating, 1 at the clean end of
// the session, else the code of the failure.
int after_failure(const dovrik_io_t* io, int result, int64_t until_ms) {
  // Saved first, because later calls may overwrite errno.
  const int failure = errno;
  switch (SSL_get_error(static_cast<SSL*>(io->tls), result)) {
    // The direction to wait for comes from OpenSSL and not from the caller: a read may have to
    // send first, and a write may have to receive.
    case SSL_ERROR_WANT_READ:
      return dovrik_io_wait(io, POLLIN, until_ms);
    case SSL_ERROR_WANT_WRITE:
      return dovrik_io_wait(io, POLLOUT, until_ms);
    case SSL_ERROR_ZERO_RETURN:
      return 1;
    case SSL_ERROR_SYSCALL:
      // The socket's own ETIMEDOUT gets the general code, which keeps it apart from the -ETIMEDOUT
      // that handshake passes on unchanged. An errno of 0 means that the connection ended without
      // a TLS goodbye.
      return failure && failure != ETIMEDOUT ? -failure : DOVRIK_ERR_TLS_IO;
    default:
      return DOVRIK_ERR_TLS_IO;
  }
}

// SSL_get_error and errno then speak of the next call alone.
SSL* fresh(const dovrik_io_t* io) {
  ERR_clear_error();
  errno = 0;
  return static_cast<SSL*>(io->tls);
}

ssize_t tls_read(dovrik_io_t* io, void* buf, size_t n) {
  // One deadline covers all rounds, so records that bring no data do not extend it.
  const int64_t until = dovrik_io_until(io->read_timeout_ms);
  for (;;) {
    if (const int stop = dovrik_io_stopped(io)) return stop;
    size_t got = 0;
    const int result = SSL_read_ex(fresh(io), buf, n, &got);
    if (result == 1) return static_cast<ssize_t>(got);
    const int rc = after_failure(io, result, until);
    if (rc == 1) return 0;
    if (rc != 0) return rc;
  }
}

ssize_t tls_write(dovrik_io_t* io, const void* buf, size_t n) {
  const char* data = static_cast<const char*>(buf);
  int64_t until = dovrik_io_until(io->write_timeout_ms);
  for (size_t done = 0; done < n;) {
    if (const int stop = dovrik_io_stopped(io)) return stop;
    size_t sent = 0;
    const int result = SSL_write_ex(fresh(io), data + done, n - done, &sent);
    if (result == 1) {
      done += sent;
      // Progress renews the deadline: the timeout limits a stall, not the whole write.
      until = dovrik_io_until(io->write_timeout_ms);
    } else if (const int rc = after_failure(io, result, until)) {
      // A clean end is a failure here, as data is still unsent, and its 1 would read as a count of
      // bytes.
      return rc < 0 ? rc : DOVRIK_ERR_TLS_IO;
    }
  }
  return static_cast<ssize_t>(n);
}

// Peeking also takes in session tickets, which a server may send at any time.
int tls_is_quiet(dovrik_io_t* io) {
  char byte;
  size_t got;
  SSL* ssl = fresh(io);
  const int result = SSL_peek_ex(ssl, &byte, 1, &got);
  // Only an open session with nothing to read wants more input; waiting data, an end or an error
  // all give 0.
  return result != 1 && SSL_get_error(ssl, result) == SSL_ERROR_WANT_READ;
}

void tls_close(dovrik_io_t* io) {
  SSL* ssl = fresh(io);
  // Sends the goodbye without waiting for the peer's, so it needs both the session and the socket
  // still in place. SSL_free leaves the socket open, hence the close after it.
  SSL_shutdown(ssl);
  SSL_free(ssl);
  close(io->socket);
}

// 0, or the code, with OpenSSL's reason in `error`.
int handshake(dovrik_io_t* io, char* error, size_t error_size) {
  const int64_t until = dovrik_io_until(io->read_timeout_ms);
  int rc = 0;
  while (rc == 0) {
    if (const int stop = dovrik_io_stopped(io)) return stop;
    const int result = SSL_connect(fresh(io));
    if (result == 1) return 0;
    rc = after_failure(io, result, until);
  }
  if (rc == -EINTR || rc == -ETIMEDOUT) return rc;
  // Must be taken before the call to fresh below, which empties the error queue.
  const unsigned long reason = ERR_get_error();
  const bool protocol = rc == DOVRIK_ERR_TLS_IO && reason;
  if (error && error_size) {
    if (ERR_GET_REASON(reason) == SSL_R_CERTIFICATE_VERIFY_FAILED)
      snprintf(error, error_size, "certificate verify failed: %s",
               X509_verify_cert_error_string(SSL_get_verify_result(fresh(io))));
    else if (reason)
      ERR_error_string_n(reason, error, error_size);
    else
      snprintf(error, error_size, "TLS handshake failed");
  }
  return protocol ? DOVRIK_ERR_TLS_VERIFY : DOVRIK_ERR_TLS_HANDSHAKE;
}

}  // namespace

void dovrik_tls_prepare() {
  // The static makes this run once, even with several threads. The option keeps OpenSSL from
  // registering its cleanup at exit, and works only if set before the library is first
  // initialised, so new_session calls this before anything else.
  [[maybe_unused]] static const int done = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
}

dovrik_io_t* dovrik_tls_client_connect(int socket, const char* server_name, int verify,
                                       dovrik_tick_fn tick, char* error, size_t error_size) {
  ssl_ptr ssl = new_session(server_name, verify);
  if (!ssl || SSL_set_fd(ssl.get(), socket) != 1) return nullptr;
  std::unique_ptr<dovrik_io_t> io(dovrik_io_new(socket, tick));
  if (!io) return nullptr;
  // Only borrowed during the handshake: `ssl` still owns the session and frees it on failure.
  // After the release below, tls_close does.
  io->tls = ssl.get();
  if (const int rc = handshake(io.get(), error, error_size))
    return reinterpret_cast<dovrik_io_t*>(static_cast<intptr_t>(rc));
  ssl.release();
  io->read = tls_read;
  io->write = tls_write;
  io->is_quiet = tls_is_quiet;
  io->close = tls_close;
  return io.release();
}

int dovrik_tls_result(const dovrik_io_t* io) {
  const intptr_t value = reinterpret_cast<intptr_t>(io);
  if (value == 0) return -ENOMEM;
  // Failure codes travel as negative pointer values: -5 cast to a pointer comes back as -5. A real
  // object has a positive address and gives 0.
  return value < 0 ? static_cast<int>(value) : 0;
}

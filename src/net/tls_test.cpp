/*
 * Runs the TLS client against the TLS server over loopback with a certificate made on the spot.
 * test_tls writes the certificate, makes it trusted through DOVRIK_CA_BUNDLE, and starts an echo
 * server that handshakes and data use in turn. silence then connects to a server that does not
 * answer, and checks how waits end. The order matters: the bundle is set before a client connects,
 * and the context is freed after the server's scope has ended.
 */
#include "net/tls.h"

#include <fcntl.h>
#include <sys/time.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/io_interrupt.h"
#include "net/loopback.h"
#include "net/tls_server.h"
#include "net/tls_testing.h"
#include "selftest/tap.h"

namespace {

// Returns a connected socket, or -1. Its receive timeout is what limits the handshake later.
int connect_to(const dovrik_loopback_t& server, int timeout_ms) {
  const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  // Splits milliseconds into seconds and microseconds: 150 becomes 0 s and 150000 µs, 60000
  // becomes 60 s and 0 µs.
  const timeval timeout{timeout_ms / 1000, timeout_ms % 1000 * 1000};
  setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(server.port());
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 ? fd : -1;
}

int interrupted;

void handshakes(const dovrik_loopback_t& server) {
  static constexpr struct {
    const char *what, *name;
    int verify, result;
  } cases[] = {
      {"a trusted certificate for this host", "localhost", 1, 0},
      {"one for this address", "127.0.0.1", 1, 0},
      {"one for another host", "example.org", 1, DOVRIK_ERR_TLS_VERIFY},
      {"one for another address", "127.0.0.2", 1, DOVRIK_ERR_TLS_VERIFY},
      {"one for another host, unchecked", "example.org", 0, 0},
  };
  for (const auto& c : cases) {
    const int fd = connect_to(server, 60'000);
    char error[200] = "";
    dovrik_io_t* io = dovrik_tls_client_connect(fd, c.name, c.verify, nullptr, error, sizeof error);
    const int result = dovrik_tls_result(io);
    // Three things must agree: the code is the expected one, the error text is empty exactly on
    // success, and a failure's text names a mismatch rather than some other reason such as an
    // untrusted issuer.
    dovrik_test_ok(result == c.result && (result == 0) == (*error == '\0') &&
                       (result == 0 || strstr(error, "mismatch")),
                   c.what);
    // A transport owns the socket, while after a failure it still belongs to this test.
    if (result == 0)
      dovrik_io_free(io);
    else
      close(fd);
  }
  // Also passes NULL for the name and the error buffer, so the failure path has to cope without
  // them.
  dovrik_test_ok(
      dovrik_tls_result(dovrik_tls_client_connect(-1, nullptr, 1, nullptr, nullptr, 0)) < 0,
      "no socket, no session");
}

void data(const dovrik_loopback_t& server) {
  dovrik_io_t* io =
      dovrik_tls_client_connect(connect_to(server, 60'000), "localhost", 1, nullptr, nullptr, 0);
  usleep(20'000);  // session tickets arrive
  // Tickets make the socket readable without carrying any data for the application, so a transport
  // that looked at the socket alone would wrongly report a peer that has spoken.
  const bool quiet = io->is_quiet(io);
  const std::string sent(3'000'000, 's');
  // The whole 3 MB can be written before anything is read, because the server holds its echo back
  // until it has all of it.
  const ssize_t written = io->write(io, sent.data(), sent.size());
  std::string got(sent.size(), '\0');
  size_t n = 0;
  for (ssize_t more; n < got.size() && (more = io->read(io, got.data() + n, got.size() - n)) > 0;)
    n += static_cast<size_t>(more);
  dovrik_test_ok(quiet && written == static_cast<ssize_t>(sent.size()) && got == sent,
                 "data goes both ways whole");
  // The terminating zero of "" is byte 3,000,001, which ends the server's loop and makes it close
  // the session.
  io->write(io, "", 1);
  char byte;
  dovrik_test_ok(io->read(io, &byte, 1) == 0 && !io->is_quiet(io), "a closed session ends cleanly");
  dovrik_io_free(io);
}

void silence() {
  const dovrik_loopback_t silent(dovrik_loopback_linger);
  interrupted = 0;
  const dovrik_interrupt_scope_t scope(&interrupted);
  // The first tick of the wait raises the interrupt, so the handshake ends with -EINTR long before
  // its 60 seconds are up.
  const dovrik_tick_fn interrupt = [] { dovrik_set_interrupted(1); };
  int fd = connect_to(silent, 60'000);
  const int stopped =
      dovrik_tls_result(dovrik_tls_client_connect(fd, "localhost", 1, interrupt, nullptr, 0));
  close(fd);
  // Otherwise the next handshake would be interrupted at once and could not show its timeout.
  dovrik_clear_interrupted();
  fd = connect_to(silent, 150);
  const int late =
      dovrik_tls_result(dovrik_tls_client_connect(fd, "localhost", 1, nullptr, nullptr, 0));
  close(fd);
  // When the deadline passes during the last slice of a silence, it was a silence.
  int ends[2];
  dovrik_io_t* io = socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) == 0
                        ? dovrik_io_new(ends[0], nullptr)
                        : nullptr;
  const int64_t until = dovrik_io_until(150);
  // The deadline falls 100 ms from now, the timeout 150 ms. At 100 ms only 50 are left of the
  // silence, so the first wait runs on to -ETIMEDOUT. The second has 60 s of silence ahead and the
  // deadline behind it, and so gives -ETIME.
  io->deadline_ms = until - 50;
  const int silence = dovrik_io_wait(io, POLLIN, until);
  const int deadline = dovrik_io_wait(io, POLLIN, dovrik_io_until(60'000));
  dovrik_io_free(io);
  // A record from dovrik_io_new has no close operation, so freeing it left both ends open.
  for (const int end : ends) close(end);
  dovrik_test_ok(silence == -ETIMEDOUT && deadline == -ETIME, "silence comes before a deadline");
  dovrik_test_ok(stopped == -EINTR && late == -ETIMEDOUT,
                 "a silent server is left after an interrupt or in time");
}

}  // namespace

int test_tls() {
  // Two checks on contexts, six on handshakes, two on data and two on silence.
  dovrik_test_plan(12);
  signal(SIGPIPE, SIG_IGN);  // as start-up does; OpenSSL writes without MSG_NOSIGNAL
  const std::string cert = "cert.pem", key = "key.pem";
  const bool made = dovrik_test_make_certificate(cert.c_str(), key.c_str());
  setenv("DOVRIK_CA_BUNDLE", cert.c_str(), 1);

  char error[200] = "";
  dovrik_test_ok(!dovrik_tls_srv_ctx_new("missing.pem", key.c_str(), error, sizeof error) && *error,
                 "a missing certificate is reported");
  dovrik_tls_srv_ctx_t* ctx =
      dovrik_tls_srv_ctx_new(cert.c_str(), key.c_str(), error, sizeof error);
  dovrik_test_ok(made && ctx, "a certificate with its key makes a server");
  {
    // Sends back 3 MB once it has them all, and closes at the next byte.
    const dovrik_loopback_t server([ctx](int fd) {
      // The session closes the descriptor it is given, so it gets a duplicate and leaves fd itself
      // to the loopback server.
      dovrik_tls_srv_session_t* session = dovrik_tls_srv_open(ctx, fcntl(fd, F_DUPFD_CLOEXEC, 0));
      if (!session) return;
      std::string all;
      char data[65536];
      for (ssize_t n; all.size() <= 3'000'000; all.append(data, static_cast<size_t>(n))) {
        // Non-empty for one round, when exactly 3,000,000 bytes have arrived. In the other rounds
        // the loop just reads, and the first read also carries out the handshake.
        std::string_view echo = all.size() == 3'000'000 ? all : std::string_view();
        while (!echo.empty() && (n = dovrik_tls_srv_write(session, echo.data(), echo.size())) > 0)
          echo.remove_prefix(n);
        n = dovrik_tls_srv_read(session, data, sizeof data);
        if (n <= 0) break;
      }
      dovrik_tls_srv_close(session);
    });
    handshakes(server);
    data(server);
  }
  silence();
  unsetenv("DOVRIK_CA_BUNDLE");
  dovrik_tls_srv_ctx_free(ctx);
  return dovrik_test_done();
}

// A server's bytes, in which "CERT" stands for a trusted Certificate record. No recording can fit a
// handshake with fresh secrets.
#include <sys/socket.h>
#include <unistd.h>

#include "crypto/tls/tls_fixture.h"
#include "crypto/tls/tls_session.h"
#include "fuzz.h"

DOVRIK_FUZZ(input) {
  // Filled by the initializer below, in the first run, and kept for all later ones: making a
  // certificate each time would be slow.
  static dovrik_x509_store_t store;
  static const std::string certificate = [] {
    dovrik_tls_fixture_t fixture;
    dovrik_x509_store_init(&store, dovrik_arena_alloc(0));
    dovrik_tls_fixture_generate("a.test", store.arena, &fixture);
    dovrik_x509_store_add_pem(&store, fixture.cert_pem);
    // Puts a length of two bytes in front, high byte first: 300 becomes 1, 44.
    const auto sized = [](const std::string& s) {
      return std::string{char(s.size() >> 8), char(s.size())} + s;
    };
    const std::string der(fixture.cert_der, fixture.cert_der + fixture.cert_der_len);
    // Each '\0' widens a length to three bytes. From the inside: the certificate, the list, the
    // handshake message of type 11, then the record. A certificate of 1000 bytes gives the lengths
    // 1000, 1003, 1006 and 1010.
    return "\x16\3\3" + sized('\x0b' + ('\0' + sized('\0' + sized('\0' + sized(der)))));
  }();
  std::string bytes(input);
  if (const size_t at = bytes.find("CERT"); at != bytes.npos) bytes.replace(at, 4, certificate);

  int fds[2];
  dovrik_fuzz_require(socketpair(AF_UNIX, SOCK_STREAM, 0, fds) == 0);
  // Nobody reads yet, so a send that waits for room would hang.
  send(fds[1], bytes.data(), bytes.size(), MSG_DONTWAIT);
  // The client meets the end of the stream after these bytes instead of waiting for more.
  shutdown(fds[1], SHUT_WR);
  static dovrik_tls_conn_t conn;
  dovrik_tls_conn_init(&conn);
  conn.fd = fds[0], conn.host = "a.test", conn.store = &store;
  dovrik_fuzz_require(dovrik_tls_conn_connect(&conn) == DOVRIK_ERR_TLS_CONN_HANDSHAKE &&
                      conn.error);
  close(fds[0]), close(fds[1]);
}

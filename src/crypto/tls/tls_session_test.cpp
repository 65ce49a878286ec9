/*
 * Tests the client against two kinds of server over socket pairs. One is OpenSSL in a second
 * thread, which echoes a payload and then ends as the case's trick says; talk() sums up in a word
 * or an error text what the client saw, and that is compared with the case's outcome. The other is
 * a row of ready-made bytes, queued before the client starts, that break the rules of the
 * handshake and must each give the right error. Two further results cover a missing store and an
 * interrupt.
 */
#include "crypto/tls/tls_session.h"

#include <openssl/ssl.h>
#include <sys/socket.h>

#include <csignal>
#include <thread>

#include "base/io_interrupt.h"
#include "crypto/cert/cert_testing.h"
#include "crypto/tls/tls_fixture.h"
#include "crypto/tls/tls_wire.h"
#include "selftest/tap.h"

using namespace crypto_testing;

namespace {

// `wrong_host` and `unknown_root` change the client's settings in prepare(); the server's own code
// treats them like `honest`.
enum trick_t {
  honest,
  small_records,
  waits_for_close,
  forged_close,
  cut,
  other_finished,
  wrong_host,
  unknown_root
};

constexpr struct {
  const char* cipher;
  trick_t trick;
  // What talk() must return: conn->error after a failed handshake, else its word for how the
  // connection ended. The ECDHE server shares no suite with the client, so no ServerHello comes.
  const char* outcome;
} cases[] = {
    {"AES128-GCM-SHA256", honest, "closed"},
    {"AES256-GCM-SHA384", small_records, "closed"},
    {"AES128-SHA256", honest, "closed"},
    {"AES128-GCM-SHA256", waits_for_close, "closed by us"},
    {"AES128-SHA256", waits_for_close, "closed by us"},
    {"AES128-SHA256", forged_close, "broken"},
    {"AES128-GCM-SHA256", cut, "broken"},
    {"AES128-GCM-SHA256", other_finished, "the server's Finished does not fit the handshake"},
    {"AES128-GCM-SHA256", wrong_host, "hostname mismatch"},
    {"AES128-GCM-SHA256", unknown_root, "no issuer found (untrusted or incomplete chain)"},
    {"ECDHE-RSA-AES128-GCM-SHA256", honest, "ServerHello recv failed"},
};

constexpr size_t payload = 1 << 20;

// Reads the payload and sends it back. If it waits for our close_notify, it answers with a bare
// "!".
void serve(SSL_CTX* ctx, int fd, trick_t trick, dovrik_tls_conn_t* client) {
  sigset_t all;
  sigfillset(&all);
  pthread_sigmask(SIG_BLOCK, &all, nullptr);
  const auto ssl = own(SSL_new(ctx), SSL_free);
  SSL_set_fd(ssl.get(), fd);
  // Makes the Certificate message span records, and the echo of 2^20 bytes arrive in 2048 of them.
  if (trick == small_records) SSL_set_max_send_fragment(ssl.get(), 512);
  if (trick == other_finished) {
    // While the client waits, its next record is swapped for one with the right keys and a wrong
    // proof.
    SSL_set_msg_callback_arg(ssl.get(), client);
    SSL_set_msg_callback(
        ssl.get(), [](int writes, int, int type, const void* message, size_t, SSL* ssl, void* arg) {
          if (writes || type != SSL3_RT_HANDSHAKE || *static_cast<const uint8_t*>(message) != 20)
            return;
          // A copy, so the client's own count stays at 0. The client filled read_state before it
          // sent its Finished, and doesn't change it while it waits.
          dovrik_tls_record_t keys = static_cast<dovrik_tls_conn_t*>(arg)->read_state;
          const uint8_t finished[16] = {20, 0, 0, 12};
          // A ChangeCipherSpec record of 6 bytes and a header of 5 for 40 sealed bytes, which are
          // nonce 8, Finished 16 and tag 16: 51 in all.
          uint8_t records[51] = {20, 3, 3, 0, 1, 1, 22, 3, 3, 0, 40};
          size_t len;
          dovrik_tls_record_gcm_encrypt(&keys, 22, finished, 16, records + 11, 40, &len);
          send(SSL_get_fd(ssl), records, sizeof records, 0);
        });
  }
  bytes_t data(payload);
  size_t got = 0;
  // The whole payload is read before any of it goes back, so the two sides don't both block in a
  // write.
  if (SSL_accept(ssl.get()) == 1)
    for (size_t n; got < payload && SSL_read_ex(ssl.get(), &data[got], payload - got, &n);)
      got += n;
  if (got == payload) {
    SSL_write(ssl.get(), data.data(), payload);
    // A close_notify in the clear, though keys are in use. Its 2 bytes are fewer than the 64 that
    // CBC decryption requires, so the client must see a broken connection and not an orderly end.
    if (trick == forged_close) send(fd, "\x15\3\3\0\2\1\0", 7, 0);
    if (trick == waits_for_close) {
      // SSL_ERROR_ZERO_RETURN stands for a close_notify, not for a bare end of the stream, so the
      // "!" proves that the client's alert arrived and could be read.
      const int rc = SSL_read(ssl.get(), data.data(), 1);
      if (SSL_get_error(ssl.get(), rc) == SSL_ERROR_ZERO_RETURN) send(fd, "!", 1, 0);
    } else if (trick != forged_close && trick != cut) {
      SSL_shutdown(ssl.get());
    }
  }
  shutdown(fd, SHUT_RDWR);
}

std::string talk(dovrik_tls_conn_t* conn, trick_t trick) {
  if (dovrik_tls_conn_connect(conn)) return conn->error;
  const bytes_t data = noise_t().bytes(payload);
  // The spare 5000 bytes give a read that starts at the payload's end its full cap.
  bytes_t echo(payload + 5000);
  dovrik_tls_conn_write(conn, data.data(), payload);
  ssize_t got = 0, n;
  while ((n = dovrik_tls_conn_read(conn, &echo[got], 5000)) > 0) {
    got += n;
    // This server sends no close_notify first, so the client must stop at the last byte instead of
    // reading on. After the close a write has to fail, while the plain recv shows that the
    // descriptor is still open.
    if (char answer; trick == waits_for_close && got == payload)
      return dovrik_tls_conn_close(conn) == 0 && dovrik_tls_conn_write(conn, "x", 1) < 0 &&
                     recv(conn->fd, &answer, 1, 0) == 1
                 ? "closed by us"
                 : "not closed";
  }
  return got != payload || !equals(echo.data(), data) ? "other data" : n == 0 ? "closed" : "broken";
}

bytes_t counted(int size, const bytes_t& bytes) {
  bytes_t length(size);
  dovrik_tls_put(length.data(), size, bytes.size());
  return length + bytes;
}

// Servers that leave the order of the handshake, or choose what was not offered. None of them has
// to know a secret: all its bytes are there before the client speaks.
void check_hostile_servers(dovrik_arena_t* arena) {
  const auto fixture = std::make_unique<dovrik_tls_fixture_t>();
  dovrik_tls_fixture_generate("a.test", arena, fixture.get());
  dovrik_x509_store_t store;
  dovrik_x509_store_init(&store, arena);
  // The server's certificate is itself put in the store, so it passes verification alone and the
  // later steps are reached.
  dovrik_x509_store_add_pem(&store, fixture->cert_pem);

  const auto record = [](uint8_t type, const bytes_t& data) {
    return bytes_t{type, 3, 3} + counted(2, data);
  };
  const auto message = [](uint8_t type, const bytes_t& body) {
    return bytes_t{type} + counted(3, body);
  };
  const auto hello_of = [&](const char* version, const char* choices) {
    // The 33 zero bytes are a random of 32 and a session id length of 0.
    return message(2, unhex(version) + bytes_t(33) + unhex(choices));
  };
  const bytes_t der(fixture->cert_der, fixture->cert_der + fixture->cert_der_len);
  const bytes_t hello = hello_of("0303", "009c 00"), done = message(14, {});
  const bytes_t start = hello + message(11, counted(3, counted(3, der)));
  const bytes_t change = record(20, {1}), finished = message(20, bytes_t(12));
  const bytes_t flight = record(22, start + done);
  // 46 bytes: a ServerHello of 42 and the header of a Certificate that claims 0xffffff bytes.
  // Three of the records below bring the transcript to 49198, and the fourth would make 65582,
  // above its 65536.
  bytes_t endless = record(22, hello + unhex("0b ffffff"));
  for (int i = 0; i < 4; i++) endless = endless + record(22, bytes_t(16384));
  constexpr char not_offered[] =
      "the server chose a version, suite or compression that was not offered";
  const struct {
    const char* what;
    bytes_t bytes;
    const char* error;
  } servers[] = {
      {"an older version", record(22, hello_of("0302", "009c 00")), not_offered},
      {"a suite that is known but not offered", record(22, hello_of("0303", "003d 00")),
       not_offered},
      {"compression", record(22, hello_of("0303", "009c 01")), not_offered},
      {"extensions that overrun", record(22, hello_of("0303", "009c 00 0009")),
       "malformed ServerHello"},
      {"no certificate", record(22, hello + done), "Certificate recv failed"},
      {"an empty list of them", record(22, hello + message(11, bytes_t(3))),
       "malformed Certificate"},
      {"a message beyond the transcript", endless, "Certificate recv failed"},
      {"a second, weaker key", record(22, start + message(12, bytes_t(70)) + done),
       "ServerHelloDone recv failed"},
      {"a change of cipher before there are keys", record(22, start) + change + record(22, done),
       "ServerHelloDone recv failed"},
      {"Finished ahead of its time", record(22, start + done + finished),
       "ServerHelloDone recv failed"},
      {"Finished in the clear", flight + record(22, finished), "ChangeCipherSpec recv failed"},
      {"Finished not sealed", flight + change + record(22, finished), "Finished recv failed"},
      {"data in place of Finished", flight + change + record(23, bytes_t(40)),
       "Finished recv failed"},
  };
  const auto conn = std::make_unique<dovrik_tls_conn_t>();
  for (const auto& server : servers) {
    int fds[2];
    socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fds);
    // Everything is queued before the client starts, so no thread is needed. The shutdown lets the
    // client find an end behind these bytes instead of waiting, and still leaves it able to send.
    send(fds[1], server.bytes.data(), server.bytes.size(), MSG_DONTWAIT);
    shutdown(fds[1], SHUT_WR);
    dovrik_tls_conn_init(conn.get());
    conn->fd = fds[0], conn->host = "a.test", conn->store = &store;
    dovrik_test_ok(dovrik_tls_conn_connect(conn.get()) == DOVRIK_ERR_TLS_CONN_HANDSHAKE &&
                       conn->error == std::string_view(server.error),
                   server.what);
    close(fds[0]), close(fds[1]);
  }
}

}  // namespace

int test_tls_session() {
  // The 15 are thirteen hostile servers and the two results at the end.
  dovrik_test_plan(std::size(cases) + 15);
  const dovrik_arena_scope_t arena;
  check_hostile_servers(arena);
  const peer_cert_t root("root", nullptr), middle("middle", &root, {is_ca}),
      leaf("a.test", &middle);
  dovrik_x509_store_t store, empty = {};
  dovrik_x509_store_init(&store, arena);
  dovrik_x509_store_add_pem(&store, root.pem(arena));
  const auto conn = std::make_unique<dovrik_tls_conn_t>();
  int fds[2];
  const auto prepare = [&](trick_t trick) {
    socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fds);
    dovrik_tls_conn_init(conn.get());
    conn->fd = fds[0];
    conn->host = trick == wrong_host ? "b.test" : "a.test";
    conn->store = trick == unknown_root ? &empty : &store;
  };
  for (const auto& c : cases) {
    const auto ctx = own(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    SSL_CTX_set_security_level(ctx.get(), 0);  // for the short keys
    SSL_CTX_set_cipher_list(ctx.get(), c.cipher);
    SSL_CTX_use_certificate(ctx.get(), leaf.cert.get());
    SSL_CTX_use_PrivateKey(ctx.get(), leaf.key.get());
    SSL_CTX_add1_chain_cert(ctx.get(), middle.cert.get());
    prepare(c.trick);
    std::thread server(serve, ctx.get(), fds[1], c.trick, conn.get());
    const std::string outcome = talk(conn.get(), c.trick);
    // Ends the wait of a server whose client has given up, or the join might not return. The
    // descriptors are closed only after the join, since serve() uses one of them.
    shutdown(fds[0], SHUT_RDWR);
    server.join();
    close(fds[0]), close(fds[1]);
    dovrik_test_ok(outcome == c.outcome, (c.cipher + (": " + outcome)).c_str());
  }

  prepare(honest);
  // Connect refuses this before it sends or changes anything, so the state is still IDLE and the
  // same connection serves for the next test.
  conn->store = nullptr;
  dovrik_test_ok(dovrik_tls_conn_connect(conn.get()) == DOVRIK_ERR_TLS_CONN_STATE,
                 "there is no way around verification");
  conn->store = &store;
  int interrupted = 0;
  const dovrik_interrupt_scope_t scope(&interrupted);
  // The flag is raised only once the ClientHello arrives. Raised sooner, it could stop the
  // sending, and the result would be DOVRIK_ERR_TLS_CONN_IO.
  std::thread silent([&] {
    char byte;
    recv(fds[1], &byte, 1, 0);
    dovrik_flag_set(&interrupted, 1);
  });
  dovrik_test_ok(dovrik_tls_conn_connect(conn.get()) == DOVRIK_ERR_TLS_CONN_HANDSHAKE &&
                     dovrik_tls_conn_state_name(conn->state) == std::string_view("ERROR"),
                 "an interrupt ends the wait for a silent server");
  silent.join();
  close(fds[0]), close(fds[1]);
  return dovrik_test_done();
}

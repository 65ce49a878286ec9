/*
 * Runs a TLS 1.2 client over a connected socket: handshake_t leads the connection from IDLE to
 * ESTABLISHED, and the functions at the end carry data. Handshake messages of both sides are
 * collected in conn->transcript, which is the buffer for reassembly and also the input of the
 * Finished proofs. Records pass through dovrik_tls_conn_recv_record() and
 * dovrik_tls_conn_send_record(), which change from clear to sealed by the flags peer_ccs_received
 * and ccs_sent. A failed step, read or write goes through end(), which wipes the keys, so the
 * connection can't be taken up again without a new init.
 */
#include "crypto/tls/tls_session.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <span>
#include <vector>

#include "base/io_interrupt.h"
#include "base/random.h"
#include "crypto/secret.h"
#include "crypto/tls/tls_handshake.h"
#include "crypto/tls/tls_wire.h"

namespace {

using conn_t = dovrik_tls_conn_t;
using bytes_t = std::span<const uint8_t>;

enum record_type_t : uint8_t { change_cipher_spec = 20, alert, handshake, application_data };
enum message_type_t : uint8_t {
  client_hello = 1,
  server_hello = 2,
  certificate = 11,
  server_hello_done = 14,
  client_key_exchange = 16,
  finished = 20,
};

constexpr uint16_t offered_suites[] = {0x009C, 0x009D, 0x003C};
constexpr uint8_t close_notify[] = {1, 0}, cipher_changes[] = {1};
// One extension, signature_algorithms: RSA with SHA-256, SHA-384 and SHA-512.
constexpr uint8_t hello_extensions[] = {0, 12, 0, 13, 0, 8, 0, 6, 4, 1, 5, 1, 6, 1};

// Calls `move(done)` until `len` bytes have gone its way.
template <class Move>
bool transfer(int fd, short event, size_t len, Move move) {
  // `move` must not block: it returns the bytes moved, 0 at the end of the stream, or a negative
  // number with errno set. poll waits 100 ms at most, so that an interrupt is soon noticed. Its
  // result is not needed, as the next `move` tells the same. The wait as a whole has no limit.
  for (size_t done = 0; done < len;) {
    if (dovrik_is_interrupted()) return false;
    const ssize_t n = move(done);
    if (n == 0 || (n < 0 && errno != EAGAIN && errno != EINTR)) return false;
    pollfd wanted = {fd, event, 0};
    if (n < 0) poll(&wanted, 1, 100);
    if (n > 0) done += n;
  }
  return true;
}

bool dovrik_tls_conn_read_full(int fd, uint8_t* buf, size_t len) {
  return transfer(fd, POLLIN, len,
                  [&](size_t at) { return recv(fd, buf + at, len - at, MSG_DONTWAIT); });
}

bool is_gcm(const dovrik_tls_record_t& state) {
  return state.gcm_key_len != 0;
}

// Into conn->plain. Returns its type, or -1.
int dovrik_tls_conn_recv_record(conn_t* conn) {
  uint8_t head[5], sealed[dovrik_tls_max_fragment];
  if (!dovrik_tls_conn_read_full(conn->fd, head, sizeof head)) return -1;
  const size_t len = dovrik_tls_get(head + 3, 2);
  // Cleared first, so that a record which doesn't arrive or doesn't open leaves no data behind;
  // the decrypt functions set the length only when they succeed.
  conn->plain_len = conn->plain_taken = 0;
  if (!conn->peer_ccs_received) {
    if (len > dovrik_tls_max_plain || !dovrik_tls_conn_read_full(conn->fd, conn->plain, len))
      return -1;
    conn->plain_len = len;
    return head[0];
  }
  const auto open =
      is_gcm(conn->read_state) ? dovrik_tls_record_gcm_decrypt : dovrik_tls_record_cbc_decrypt;
  if (len > sizeof sealed || !dovrik_tls_conn_read_full(conn->fd, sealed, len) ||
      open(&conn->read_state, head[0], sealed, len, conn->plain, sizeof conn->plain,
           &conn->plain_len))
    return -1;
  return head[0];
}

bool dovrik_tls_conn_send_record(conn_t* conn, record_type_t type, bytes_t data) {
  uint8_t record[5 + dovrik_tls_max_fragment];
  size_t len = data.size();
  const auto seal =
      is_gcm(conn->write_state) ? dovrik_tls_record_gcm_encrypt : dovrik_tls_record_cbc_encrypt;
  if (!conn->ccs_sent) {
    std::ranges::copy(data, record + 5);
  } else if (seal(&conn->write_state, type, data.data(), len, record + 5, sizeof record - 5,
                  &len)) {
    return false;
  }
  dovrik_tls_record_write_header(record, type, dovrik_tls_version, uint16_t(len));
  return transfer(conn->fd, POLLOUT, 5 + len, [&](size_t at) {
    return send(conn->fd, record + at, 5 + len - at, MSG_DONTWAIT | MSG_NOSIGNAL);
  });
}

// The end of a connection, good or bad. Hands `result` back for the caller to return, and leaves
// the descriptor open.
int end(conn_t* conn, dovrik_tls_conn_state_t state, int result) {
  dovrik_secret_wipe(conn->master_secret);
  dovrik_secret_wipe(conn->write_state);
  dovrik_secret_wipe(conn->read_state);
  conn->state = state;
  return result;
}

// Its steps return null, or what went wrong.
class handshake_t {
 public:
  explicit handshake_t(conn_t* conn) : conn_(conn) {}

  int run() {
    // In the order of the states that they lead to.
    for (const auto step :
         {&handshake_t::say_hello, &handshake_t::read_hello, &handshake_t::read_certificates,
          &handshake_t::read_hello_done, &handshake_t::exchange_keys, &handshake_t::change_cipher,
          &handshake_t::say_finished, &handshake_t::read_finished}) {
      // The text of a failed step becomes conn->error; success stores null. The eight steps raise
      // the state from IDLE, 0, to ESTABLISHED, 8, so a new step needs its own place in the enum
      // and in the list of names.
      if ((conn_->error = (this->*step)())) return end(conn_, DOVRIK_TLS_CONN_ERROR, failure_);
      conn_->state++;
    }
    return 0;
  }

 private:
  const char* say_hello() {
    uint8_t hello[64 + sizeof hello_extensions];
    size_t len;
    if (dovrik_tls_generate_random(conn_->client_random) ||
        dovrik_tls_build_client_hello(conn_->client_random, offered_suites,
                                      std::size(offered_suites), hello, 64, &len))
      return "ClientHello build failed";
    // The first four bytes are the builder's message header. They are skipped because say() writes
    // a header whose length includes the extensions added here.
    if (say(client_hello, {hello + 4, std::ranges::copy(hello_extensions, hello + len).out}))
      return nullptr;
    // Only here is a socket failure told apart; the later steps return the handshake code for it
    // too.
    failure_ = DOVRIK_ERR_TLS_CONN_IO;
    return "ClientHello send failed";
  }

  const char* read_hello() {
    dovrik_tls_server_hello_t hello;
    if (!expect(server_hello)) return "ServerHello recv failed";
    if (dovrik_tls_parse_server_hello(body_.data(), body_.size(), &hello))
      return "malformed ServerHello";
    // Version 2, random 32, length of the session id 1, suite 2 and compression 1 make 38 bytes
    // besides the id itself. Extensions may be absent, else their length must fit exactly: one
    // that says 9 with nothing behind it is malformed. Their content is not looked at.
    const bytes_t extensions = body_.subspan(38 + hello.session_id_len);
    if (!extensions.empty() &&
        (extensions.size() < 2 || dovrik_tls_get(extensions.data(), 2) != extensions.size() - 2))
      return "malformed ServerHello";
    if (hello.version != dovrik_tls_version || hello.compression != 0 ||
        !std::ranges::count(offered_suites, hello.cipher_suite))
      return "the server chose a version, suite or compression that was not offered";
    std::ranges::copy(hello.random, conn_->server_random);
    suite_ = dovrik_tls_map_suite(conn_->cipher_suite = hello.cipher_suite);
    return nullptr;
  }

  const char* read_certificates() {
    if (!expect(certificate)) return "Certificate recv failed";
    const dovrik_arena_scope_t arena;
    std::vector<const dovrik_x509_cert_t*> chain;
    bytes_t list, der;
    // The list must fill the message and hold something, so the loop below either returns or
    // stores at least chain[0], the server's own certificate.
    if (!take_vector(&body_, &list) || !body_.empty() || list.empty())
      return "malformed Certificate";
    while (!list.empty()) {
      auto* cert = arena ? dovrik_arena_array<dovrik_x509_cert_t>(arena, 1) : nullptr;
      if (!take_vector(&list, &der) || dovrik_x509_parse_der(der.data(), der.size(), arena, cert))
        return "malformed Certificate";
      chain.push_back(cert);
    }
    // The preset text stands if the verifier gives none. conn->error keeps the pointer after
    // `result` is gone, so the text must be a constant.
    dovrik_x509_chain_result_t result = {0, 0, "certificate verification failed"};
    if (dovrik_x509_verify_chain(chain[0], chain.data() + 1, int(chain.size()) - 1, conn_->store,
                                 conn_->host, 0, &result))
      return result.error;
    server_key_ = chain[0]->pubkey;
    return chain[0]->has_pubkey ? nullptr : "the server's key is not an RSA key";
  }

  const char* read_hello_done() {
    // Nothing may be gathered beyond this message: say() sets hs_messages_len to filled_, which
    // would count unread bytes as read. A Finished sent early in the same record is refused by
    // this too.
    return expect(server_hello_done) && body_.empty() && is_all_read()
               ? nullptr
               : "ServerHelloDone recv failed";
  }

  const char* exchange_keys() {
    uint8_t secret[48], message[2 + dovrik_bn_max_bytes];
    size_t len = 0;
    // The secret is the version in two bytes and 46 random ones. The outcome is kept in `made`,
    // not returned at once, so that the wipe below runs on every path.
    const bool made =
        dovrik_random_strong(dovrik_tls_put(secret, 2, dovrik_tls_version), 46) == 0 &&
        dovrik_rsa_encrypt(&server_key_, secret, sizeof secret, message + 2, sizeof message - 2,
                           &len) == 0 &&
        dovrik_tls_master_secret(secret, sizeof secret, conn_->client_random, conn_->server_random,
                                 conn_->master_secret, suite_) == 0;
    dovrik_secret_wipe(secret);
    dovrik_tls_put(message, 2, len);
    return made && say(client_key_exchange, {message, 2 + len}) ? nullptr
                                                                : "ClientKeyExchange failed";
  }

  const char* change_cipher() {
    dovrik_tls_keys_t k;
    // TLS wants the server's random first here, but the client's first for the master secret.
    dovrik_tls_key_expansion(conn_->master_secret, conn_->server_random, conn_->client_random,
                             suite_, &k);
    const auto set = [&](dovrik_tls_record_t* state, uint8_t* key, uint8_t* iv, uint8_t* mac_key) {
      return k.iv_len
                 ? dovrik_tls_record_set_aead(state, key, k.enc_key_len, iv)
                 : dovrik_tls_record_set_cbc(state, key, k.enc_key_len, mac_key, k.mac_key_len);
    };
    set(&conn_->write_state, k.client_write_key, k.client_write_iv, k.client_write_mac_key);
    set(&conn_->read_state, k.server_write_key, k.server_write_iv, k.server_write_mac_key);
    dovrik_secret_wipe(k);
    // Set after the record is sent, so the ChangeCipherSpec itself goes in the clear and the
    // Finished is the first one sealed.
    conn_->ccs_sent = dovrik_tls_conn_send_record(conn_, change_cipher_spec, cipher_changes);
    return conn_->ccs_sent ? nullptr : "ChangeCipherSpec send failed";
  }

  const char* say_finished() {
    uint8_t proof[12];
    // Must come before say(), which adds this Finished to the transcript that the proof is made
    // from.
    prove("client finished", proof);
    return say(finished, proof) ? nullptr : "Finished send failed";
  }

  const char* read_finished() {
    uint8_t proof[12];
    // Made before expect() counts the server's Finished, so it covers everything up to the
    // client's own Finished and that one too.
    prove("server finished", proof);
    if (dovrik_tls_conn_recv_record(conn_) != change_cipher_spec ||
        !std::ranges::equal(record(), cipher_changes))
      return "ChangeCipherSpec recv failed";
    conn_->peer_ccs_received = 1;
    if (!expect(finished) || !is_all_read()) return "Finished recv failed";
    // The decrypted Finished still lies in conn->plain, and the first dovrik_tls_conn_read() would
    // return it as data. body_ points into the transcript and is not affected.
    conn_->plain_len = 0;
    return body_.size() == sizeof proof && dovrik_secret_equal(body_.data(), proof, sizeof proof)
               ? nullptr
               : "the server's Finished does not fit the handshake";
  }

  void prove(const char* label, uint8_t* proof) const {
    dovrik_tls_finished_verify(conn_->master_secret, label, conn_->transcript,
                               conn_->hs_messages_len, proof, suite_);
  }

  // Bytes behind a length of three bytes.
  static bool take_vector(bytes_t* from, bytes_t* vector) {
    // The first test keeps size() - 3 from wrapping. Of the bytes 0 0 2 a b c this takes a b and
    // leaves c; on failure both spans stay as they were.
    if (from->size() < 3 || dovrik_tls_get(from->data(), 3) > from->size() - 3) return false;
    *vector = from->subspan(3, dovrik_tls_get(from->data(), 3));
    *from = from->subspan(3 + vector->size());
    return true;
  }

  bytes_t record() const { return {conn_->plain, conn_->plain_len}; }
  bool is_all_read() const { return filled_ == conn_->hs_messages_len; }

  bool append(bytes_t bytes) {
    if (bytes.size() > sizeof conn_->transcript - filled_) return false;
    std::ranges::copy(bytes, conn_->transcript + filled_);
    filled_ += bytes.size();
    return true;
  }

  bool say(message_type_t type, bytes_t body) {
    uint8_t head[4];
    dovrik_tls_hs_write_header(head, type, body.size());
    const uint8_t* message = conn_->transcript + filled_;
    if (!append(head) || !append(body)) return false;
    conn_->hs_messages_len = filled_;
    return dovrik_tls_conn_send_record(conn_, handshake, {message, sizeof head + body.size()});
  }

  // Records are gathered behind the transcript until the next message is whole, into body_.
  bool expect(message_type_t type) {
    // A message may span records and a record may hold several messages, so the transcript is
    // tried before another record is read. The type is checked as soon as the header is there,
    // without waiting for the body. body_ stays valid during later steps, as new bytes are added
    // behind it.
    for (;;) {
      const uint8_t* message = conn_->transcript + conn_->hs_messages_len;
      const size_t len = filled_ - conn_->hs_messages_len;
      dovrik_tls_hs_header_t head;
      if (dovrik_tls_hs_parse_header(message, len, &head) == 0) {
        if (head.type != type) return false;
        if (head.length <= len - 4) {
          body_ = {message + 4, head.length};
          conn_->hs_messages_len += 4 + head.length;
          return true;
        }
      }
      // An empty record would bring the loop no further, so it ends the wait like an alert does.
      if (dovrik_tls_conn_recv_record(conn_) != handshake || record().empty() || !append(record()))
        return false;
    }
  }

  conn_t* conn_;
  size_t filled_ = 0;  // of the transcript, with what has come and is not yet read
  bytes_t body_;
  dovrik_rsa_pubkey_t server_key_;
  int suite_ = 0, failure_ = DOVRIK_ERR_TLS_CONN_HANDSHAKE;
};

bool is_established(const conn_t* conn) {
  return conn && conn->state == DOVRIK_TLS_CONN_ESTABLISHED;
}

}  // namespace

void dovrik_tls_conn_init(conn_t* conn) {
  if (conn) *conn = {}, conn->fd = -1;
}

const char* dovrik_tls_conn_state_name(int state) {
  static constexpr const char* names[] = {"IDLE",
                                          "CLIENT_HELLO_SENT",
                                          "SERVER_HELLO_RECV",
                                          "CERTIFICATE_RECV",
                                          "SERVER_HELLO_DONE_RECV",
                                          "CLIENT_KEY_EXCHANGE_SENT",
                                          "CHANGE_CIPHER_SPEC_SENT",
                                          "FINISHED_SENT",
                                          "ESTABLISHED",
                                          "CLOSED",
                                          "ERROR"};
  return state >= 0 && state < std::ssize(names) ? names[state] : "UNKNOWN";
}

int dovrik_tls_conn_connect(conn_t* conn) {
  // Only IDLE will do, so a connection that has failed or was closed needs init first.
  if (!conn || conn->fd < 0 || !conn->host || !conn->store || conn->state != DOVRIK_TLS_CONN_IDLE)
    return DOVRIK_ERR_TLS_CONN_STATE;
  return handshake_t(conn).run();
}

ssize_t dovrik_tls_conn_read(conn_t* conn, void* buf, size_t cap) {
  if (!is_established(conn) || !buf || !cap) return DOVRIK_ERR_TLS_CONN_STATE;
  // A loop, because an application_data record may be empty, and a return of 0 would be taken for
  // the server's close_notify.
  while (conn->plain_taken == conn->plain_len) {
    const int type = dovrik_tls_conn_recv_record(conn);
    if (type == alert && conn->plain_len == 2 && conn->plain[1] == close_notify[1])
      return end(conn, DOVRIK_TLS_CONN_CLOSED, 0);
    if (type != application_data) return end(conn, DOVRIK_TLS_CONN_ERROR, DOVRIK_ERR_TLS_CONN_IO);
  }
  // At most the rest of one record: 16384 bytes read with a cap of 5000 come as 5000, 5000, 5000
  // and 1384.
  const size_t n = std::min(cap, conn->plain_len - conn->plain_taken);
  memcpy(buf, conn->plain + conn->plain_taken, n);
  conn->plain_taken += n;
  return ssize_t(n);
}

int dovrik_tls_conn_write(conn_t* conn, const void* data, size_t len) {
  if (!is_established(conn) || (len && !data)) return DOVRIK_ERR_TLS_CONN_STATE;
  // One record for each 16384 bytes or part of them; an empty write sends none. After a failure,
  // earlier pieces may already have gone out.
  for (bytes_t rest(static_cast<const uint8_t*>(data), len); !rest.empty();) {
    const bytes_t piece = rest.first(std::min(rest.size(), dovrik_tls_max_plain));
    if (!dovrik_tls_conn_send_record(conn, application_data, piece))
      return end(conn, DOVRIK_TLS_CONN_ERROR, DOVRIK_ERR_TLS_CONN_IO);
    rest = rest.subspan(piece.size());
  }
  return 0;
}

int dovrik_tls_conn_close(conn_t* conn) {
  if (!conn) return DOVRIK_ERR_TLS_CONN_STATE;
  // The alert is only an attempt: whether or not it goes out, the keys are wiped and the state
  // becomes CLOSED.
  if (is_established(conn)) dovrik_tls_conn_send_record(conn, alert, close_notify);
  return end(conn, DOVRIK_TLS_CONN_CLOSED, 0);
}

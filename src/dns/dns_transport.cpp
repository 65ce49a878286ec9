/*
 * Sends one DNS query to one server and hands back the parsed reply that matches it.
 * dovrik_dns_exchange picks the path: plain UDP, UDP with TCP behind it, or a length-framed stream
 * over TCP or TLS. Both paths accept a reply through the same test of id and question, and turn
 * system errors into a few DNS codes. A stream keeps its connection and one deadline between
 * calls, so open must have succeeded before receive or renew_timeout, which use that connection
 * unchecked.
 */
#include "dns/dns_transport.h"

#include <poll.h>
#include <strings.h>

#include <cerrno>

#include "base/byte_order.h"
#include "base/io_interrupt.h"
#include "base/random.h"
#include "net/tls.h"
#include "net/transport.h"
#include "platform/shim.h"

namespace {

constexpr size_t max_message = 65535;

int timeout_of(const dovrik_dns_route_t& route) {
  return route.timeout_ms > 0 ? route.timeout_ms : 5000;
}

// Both time-out errnos become one code. Everything else, an interruption included, counts as a
// plain I/O failure.
int code_of(long error) {
  return error == -ETIMEDOUT || error == -ETIME ? DOVRIK_ERR_DNS_TIMEOUT : DOVRIK_ERR_DNS_IO;
}

// A connected socket, or a negative errno.
int connect_to(const dovrik_socket_address_t& server, int type, int timeout_ms) {
  return dovrik_io_connect(server.get(), server.size(), type, timeout_ms, nullptr);
}

// Judged by header and question alone: what follows them may have been cut anywhere.
bool answers(std::string_view reply, std::string_view query) {
  // `sent` starts behind the header, at the question, while `got` has to walk through its header
  // first to get there. The reads below therefore depend on their order.
  dovrik_dns_reader_t got(reply), sent(query, DOVRIK_DNS_HEADER_SIZE);
  const bool same_id = got.bytes(2) == query.substr(0, 2);
  const uint32_t flags = got.number(2), questions = got.number(2);
  got.bytes(6);
  if (!got.ok() || !same_id || !(flags & DOVRIK_DNS_QR)) return false;
  // The low four bits are the response code. Flags of 0x8183 pass without a question, since the
  // code is 3; 0x8180 reports success and is turned down.
  if (questions == 0) return flags & (15 | DOVRIK_DNS_TC);  // a refusal need not repeat it
  // Servers may change the case of a name. The names must be read first, because the four bytes of
  // type and class lie behind them.
  return strcasecmp(got.name().c_str(), sent.name().c_str()) == 0 && got.bytes(4) == sent.bytes(4);
}

int dovrik_dns_query_udp(const dovrik_socket_address_t& server, const dovrik_dns_route_t& route,
                         const std::string& query, dovrik_dns_msg_t* reply) {
  const dovrik_fd_t fd(connect_to(server, SOCK_DGRAM, timeout_of(route)));
  if (!fd || send(fd.get(), query.data(), query.size(), 0) < 0) return DOVRIK_ERR_DNS_IO;
  dovrik_io_t waiter = {};
  waiter.socket = fd.get();
  // Not the wait's own limit: that never runs out while forged replies keep coming.
  waiter.deadline_ms = dovrik_io_until(timeout_of(route));
  for (char bytes[max_message];;) {
    if (const int rc = dovrik_io_stopped(&waiter)) return code_of(rc);
    if (const int rc = dovrik_io_wait(&waiter, POLLIN, 0)) return code_of(rc);
    const ssize_t n = recv(fd.get(), bytes, sizeof bytes, 0);
    if (n < 0 && errno != EAGAIN && errno != EINTR) return DOVRIK_ERR_DNS_IO;
    // The sign is tested before the cast, which would make a huge length of -1. Datagrams that do
    // not match are dropped, and the wait goes on towards the same deadline.
    if (n < 0 || !answers({bytes, size_t(n)}, query)) continue;
    // answers() has read the whole header, so bytes 2 and 3 are there. This comes before parsing
    // because a message that was cut short may not parse at all.
    if (dovrik_load_be16(bytes + 2) & DOVRIK_DNS_TC && !route.ignore_tc)
      return DOVRIK_ERR_DNS_TRUNCATED;
    return dovrik_dns_message_parse({bytes, size_t(n)}, false, reply);
  }
}

int dovrik_dns_query_tcp(const dovrik_socket_address_t& server, const dovrik_dns_route_t& route,
                         const std::string& query, dovrik_dns_msg_t* reply) {
  dovrik_dns_stream_t stream;
  dovrik_dns_msg_t msg;
  if (const int rc = stream.open(server, route, query)) return rc;
  if (const int rc = stream.receive(&msg)) return rc;
  // A stream carries just this one query, so a reply that does not match is an error here, where
  // UDP would wait for the next.
  if (!answers(msg.wire, query)) return DOVRIK_ERR_DNS_FORMAT;
  *reply = std::move(msg);
  return 0;
}

}  // namespace

int dovrik_dns_query_id() {
  uint16_t id;
  return dovrik_random_strong(&id, sizeof id) == 0 ? int(id) : DOVRIK_ERR_DNS_IO;
}

int dovrik_dns_exchange(const dovrik_socket_address_t& server, const dovrik_dns_route_t& route,
                        const std::string& query, dovrik_dns_msg_t* reply) {
  if (dovrik_is_interrupted()) return DOVRIK_ERR_DNS_IO;
  if (route.transport == DOVRIK_DNS_TCP || route.transport == DOVRIK_DNS_TLS)
    return dovrik_dns_query_tcp(server, route, query, reply);
  const int udp = dovrik_dns_query_udp(server, route, query, reply);
  // Any other UDP failure, not just truncation, leads on to TCP. TCP gets a time-out of its own,
  // so the call can last longer than timeout_ms.
  if (udp == 0 || route.transport == DOVRIK_DNS_UDP_ONLY || dovrik_is_interrupted()) return udp;
  const int tcp = dovrik_dns_query_tcp(server, route, query, reply);
  // If UDP timed out and TCP is refused, the caller hears of the time-out.
  return tcp == DOVRIK_ERR_DNS_IO ? udp : tcp;  // that it takes no connections says least
}

int dovrik_dns_query_tls(const dovrik_socket_address_t& server, const char* server_name,
                         bool verify, const std::string& query, dovrik_dns_msg_t* reply,
                         int timeout_ms) {
  return dovrik_dns_exchange(server,
                             {.transport = DOVRIK_DNS_TLS,
                              .timeout_ms = timeout_ms,
                              .verify_tls = verify,
                              .tls_name = server_name},
                             query, reply);
}

dovrik_dns_stream_t::~dovrik_dns_stream_t() {
  dovrik_io_free(io_);
}

int dovrik_dns_stream_t::open(const dovrik_socket_address_t& server,
                              const dovrik_dns_route_t& route, const std::string& query) {
  if (query.size() > max_message) return DOVRIK_ERR_DNS_FORMAT;
  timeout_ms_ = timeout_of(route);
  const int connected = connect_to(server, SOCK_STREAM, timeout_ms_);
  if (connected < 0) return code_of(connected);
  dovrik_fd_t fd(connected);
  dovrik_io_t* io =
      route.transport != DOVRIK_DNS_TLS
          ? dovrik_io_plain_new(fd.get(), nullptr)
          : dovrik_tls_client_connect(fd.get(), route.tls_name ?: server.text().c_str(),
                                      route.verify_tls, nullptr, nullptr, 0);
  if (const int rc = dovrik_tls_result(io)) return code_of(rc);
  // Until here a failed return closes the socket through `fd`. io_ is set only after the check, so
  // the destructor never gets a failed result.
  fd.release();
  io_ = io;
  std::string framed;
  dovrik_dns_append_number(&framed, query.size(), 2);
  framed += query;
  // Length and query go out in a single write: a query of 28 bytes is sent as 00 1c and then its
  // bytes.
  const ssize_t sent = io_->write(io_, framed.data(), framed.size());
  renew_timeout();
  return sent < 0 ? code_of(sent) : 0;
}

int dovrik_dns_stream_t::read(std::string* bytes, size_t count) {
  bytes->resize(count);
  for (size_t have = 0; have < count;) {
    const ssize_t n = io_->read(io_, bytes->data() + have, count - have);
    // These must be told apart before the next line, which takes every other error, and a close by
    // the server, for a stream that ended early.
    if (n == -EINTR || n == -ETIMEDOUT || n == -ETIME) return code_of(n);
    if (n <= 0) return DOVRIK_ERR_DNS_TRUNCATED;
    have += n;
  }
  return 0;
}

void dovrik_dns_stream_t::renew_timeout() {
  io_->deadline_ms = dovrik_io_until(timeout_ms_);
}

int dovrik_dns_stream_t::receive(dovrik_dns_msg_t* msg) {
  std::string bytes;
  if (const int rc = read(&bytes, 2)) return rc;
  // The length is computed before read() resizes and overwrites the same string. The deadline is
  // not touched, so slow pieces cannot stretch it.
  if (const int rc = read(&bytes, dovrik_load_be16(bytes.data()))) return rc;
  return dovrik_dns_message_parse(std::move(bytes), false, msg);
}

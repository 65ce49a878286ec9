/*
 * Tests the resolver against a local server whose script picks its behaviour by the name asked,
 * with a table of names, routes and expected results. The configuration is loaded from a written
 * file, with a dead server ahead of the live one, so the table's cases also show that the resolver
 * moves on. TLS, the network policy and reverse names are checked apart from the table.
 */
#include <fcntl.h>

#include <csignal>
#include <cstdlib>
#include <iterator>

#include "dns/dns_format.h"
#include "dns/dns_testing.h"
#include "net/netpolicy.h"
#include "net/tls_server.h"
#include "net/tls_testing.h"
#include "selftest/tap.h"

namespace {

// The first label says how the server behaves.
std::vector<std::string> script(const dovrik_dns_msg_t& query, bool tcp) {
  const std::string& name = query.questions[0].name;
  const auto reply = [&](const dovrik_dns_msg_t& to, const char* address) {
    return dovrik_test_reply(to, 0, {dovrik_test_rr(name, DOVRIK_DNS_A, address)});
  };
  const std::string good = reply(query, tcp ? "\2\2\2\2" : "\1\1\1\1");
  if (name == "forged") {
    dovrik_dns_msg_t other_id = query, other_name = query;
    other_id.id++;
    other_name.questions[0].name = "else";
    // Over UDP the three bad messages must be passed over until the good one comes; over TCP the
    // first of them is an error.
    return {reply(other_id, "\6\6\6\6"), reply(other_name, "\6\6\6\6"), "x", good};
  }
  // Over UDP the reply is truncated and has no answers, so an address can come only from a second
  // try over TCP.
  if (name == "big") return {tcp ? good : dovrik_test_reply(query, DOVRIK_DNS_TC)};
  // Over TCP the server announces more than it sends; over UDP these three bytes are no message,
  // and the client waits until its time is up.
  if (name == "cut") return {"cut"};
  if (name == "refused") return {dovrik_test_reply(query, 5)};
  // With the search list, "short" fails as short.first and succeeds as short.second; "short." is
  // asked as it stands and does not exist.
  if (name == "plain" || name == "short.second") return {good};
  return {dovrik_test_reply(query, 3)};
}

constexpr struct {
  const char* name;
  dovrik_dns_route_t route;
  int rc;
  const char* answer = "";
} cases[] = {
    {"plain", {}, 0, "1.1.1.1\n"},
    {"plain", {DOVRIK_DNS_TCP}, 0, "2.2.2.2\n"},
    {"short", {}, 0, "1.1.1.1\n"},
    {"short.", {}, DOVRIK_ERR_DNS_NXDOMAIN},
    {"forged.", {}, 0, "1.1.1.1\n"},
    {"forged.", {DOVRIK_DNS_TCP}, DOVRIK_ERR_DNS_FORMAT},
    {"big.", {}, 0, "2.2.2.2\n"},
    {"big.", {.ignore_tc = true}, 0},
    {"big.", {DOVRIK_DNS_UDP_ONLY}, DOVRIK_ERR_DNS_TRUNCATED},
    {"cut.", {DOVRIK_DNS_TCP}, DOVRIK_ERR_DNS_TRUNCATED},
    {"cut.", {DOVRIK_DNS_UDP_ONLY, 50}, DOVRIK_ERR_DNS_TIMEOUT},
    {"refused.", {}, DOVRIK_ERR_DNS_SERVER},
    {"no..name.", {}, DOVRIK_ERR_DNS_FORMAT},
};

// The certificate of its server is for "localhost" and 127.0.0.1.
void test_tls() {
  // A client that rejects the certificate may hang up while the server writes, and SIGPIPE would
  // end the whole test.
  signal(SIGPIPE, SIG_IGN);
  setenv("DOVRIK_CA_BUNDLE", "cert.pem", 1);
  dovrik_test_make_certificate("cert.pem", "key.pem");
  dovrik_tls_srv_ctx_t* ctx = dovrik_tls_srv_ctx_new("cert.pem", "key.pem", nullptr, 0);
  const std::string query = dovrik_dns_build_query(7, DOVRIK_DNS_RD, {"plain"});
  dovrik_dns_msg_t msg;
  // The message is a query, so parsing must allow a clear QR flag.
  dovrik_dns_message_parse(query, true, &msg);
  const std::string reply = dovrik_test_reply(msg, 0);
  // The braces make a string of two characters, the length prefix of DNS over a stream. The high
  // byte is a fixed 0, so the reply must stay below 256 bytes; here it has 23.
  const std::string framed = std::string{0, char(reply.size())} + reply;
  {
    const dovrik_loopback_t server([&](int fd) {
      // The session gets a duplicate, so closing that leaves fd itself open.
      dovrik_tls_srv_session_t* session = dovrik_tls_srv_open(ctx, fcntl(fd, F_DUPFD_CLOEXEC, 0));
      char data[64];
      if (dovrik_tls_srv_read(session, data, sizeof data) > 0)
        dovrik_tls_srv_write(session, framed.data(), framed.size());
      dovrik_tls_srv_close(session);
    });
    const auto address = dovrik_socket_address_t::parse("127.0.0.1", server.port());
    const auto ask = [&](const char* name, bool verify) {
      return dovrik_dns_query_tls(*address, name, verify, query, &msg, 0);
    };
    dovrik_test_ok(ask("localhost", true) == 0 && ask(nullptr, true) == 0 &&
                       ask("other.test", true) == DOVRIK_ERR_DNS_IO &&
                       ask("other.test", false) == 0,
                   "over TLS, the certificate must have the server's name");
  }
  // The inner block has ended by now, so the server whose handler uses ctx is gone before it is
  // freed.
  dovrik_tls_srv_ctx_free(ctx);
}

}  // namespace

int test_dns_resolv() {
  // The four others are TLS, the configuration's ranges, the network policy and reverse names.
  dovrik_test_plan(std::size(cases) + 4);
  test_tls();
  dovrik_test_write_file("conf",
                         "; a comment\nnameserver 127.0.0.2\nnameserver bad\nnameserver 127.0.0.1\n"
                         "search first second\noptions ndots:20 timeout:99 attempts:0\n");
  const dovrik_test_dns_server_t server(script);
  // Nobody listens at the first of the servers.
  dovrik_dns_resolve_opts_t opts = {.conf = dovrik_dns_resolvconf_load("conf"),
                                    .port = server.address().port(),
                                    .use_search = true};
  // The bad address is dropped, which leaves two servers; ndots 20 becomes 15, 99 seconds become
  // 60, and 0 attempts become 1.
  dovrik_test_ok(opts.conf.servers.size() == 2 && opts.conf.ndots == 15 &&
                     opts.conf.timeout_ms == 60000 && opts.conf.attempts == 1,
                 "the configuration's numbers are brought into their ranges");
  for (const auto& c : cases) {
    dovrik_dns_reply_t reply = {};
    opts.route = c.route;
    const int rc = dovrik_dns_resolve(opts, {c.name}, &reply);
    // With one attempt and the live server last, a failure's code is the one that the live server
    // caused.
    dovrik_test_ok(rc == c.rc && dovrik_dns_format_short(reply.msg) == c.answer, c.name);
  }

  dovrik_dns_reply_t reply;
  dovrik_netpolicy_set(true, nullptr, 0);
  const int offline = dovrik_dns_resolve(opts, {"plain"}, &reply);
  // The block must be lifted again, or the next check would fail for the same reason and prove
  // nothing about private addresses.
  dovrik_netpolicy_set(false, nullptr, 0);
  // refuse_private is applied to an explicit server, so one must be set here.
  opts.server = server.address();
  opts.refuse_private = true;
  dovrik_test_ok(offline == DOVRIK_ERR_DNS_POLICY &&
                     dovrik_dns_resolve(opts, {"plain"}, &reply) == DOVRIK_ERR_DNS_POLICY,
                 "the network policy holds");
  // IPv6 goes by half bytes, the low one first: the last byte 1f becomes "f.1.".
  dovrik_test_ok(dovrik_dns_reverse_name("1.2.3.40") == "40.3.2.1.in-addr.arpa" &&
                     dovrik_dns_reverse_name("2001::1f").starts_with("f.1.0.0.") &&
                     dovrik_dns_reverse_name("2001::1f").ends_with(".0.1.0.0.2.ip6.arpa") &&
                     dovrik_dns_reverse_name("banana").empty(),
                 "reverse names");
  return dovrik_test_done();
}

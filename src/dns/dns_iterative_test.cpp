/*
 * Tests the walk from referral to referral against one local server that plays all the parts: it
 * refers, it answers with authority, and it is the configured server that knows addresses of name
 * servers. A table sets how many referrals come and which name server they name, and the trace
 * callback counts the steps and may stop the walk.
 */
#include <atomic>
#include <iterator>

#include "dns/dns_testing.h"
#include "selftest/tap.h"

using namespace std::literals;

int test_dns_iterative() {
  constexpr struct {
    const char* name_server;  // that the referrals name
    int referrals, rc, steps;
    size_t answers;
    int stop_at = 0;
  } cases[] = {
      {"glued", 2, 0, 3, 1},
      {"known", 1, 0, 2, 1},
      {"unknown", 1, 0, 1, 0},
      {"glued", 99, DOVRIK_ERR_DNS_IO, 16, 0},
      {"glued", 2, DOVRIK_ERR_DNS_IO, 1, 0, 1},
  };
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    std::atomic<int> referrals = c.referrals;
    const dovrik_test_dns_server_t server([&](const dovrik_dns_msg_t& query, bool) {
      const std::string here = "\x7f\0\0\1"s, name = query.questions[0].name;
      // The walk itself asks without RD, so RD marks the lookup of a name server's address, which
      // must not use up a referral.
      if (query.flags & DOVRIK_DNS_RD)
        return std::vector{name == "known"
                               ? dovrik_test_reply(query, 0, {dovrik_test_rr(name, 1, here)})
                               : dovrik_test_reply(query, 3)};
      if (referrals-- <= 0)
        return std::vector{
            dovrik_test_reply(query, DOVRIK_DNS_AA, {dovrik_test_rr(name, 1, "\1\2\3\4")})};
      // The address record's owner is in capitals, so "glued" matches it only if case is ignored.
      return std::vector{dovrik_test_reply(
          query, 0, {},
          {dovrik_test_rr("test", DOVRIK_DNS_NS, dovrik_dns_name_encode(c.name_server))},
          {dovrik_test_rr("GLUED", 1, here)})};
    });
    const dovrik_dns_resolve_opts_t opts = {.conf = {{server.address()}, {}},
                                            .server = server.address(),
                                            .port = server.address().port()};
    dovrik_dns_reply_t reply = {};
    int steps = 0;
    // With stop_at 0 the callback never stops the walk, since steps is at least 1 by then; 99
    // referrals end at the default depth of 16.
    const int rc = dovrik_dns_resolve_iterative(
        opts, {"a.test"}, &reply, [&](const dovrik_dns_reply_t&) { return ++steps == c.stop_at; });
    dovrik_test_ok(rc == c.rc && steps == c.steps && reply.msg.answers.size() == c.answers,
                   (std::to_string(c.referrals) + " referrals to " + c.name_server).c_str());
  }
  return dovrik_test_done();
}

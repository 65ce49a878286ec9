/*
 * Runs full and incremental zone transfers against a local test server that answers from short
 * plans. The server lambda turns a case's plan into reply messages, the client hands each accepted
 * one to a counting callback, and the case passes when both the return code and the record count
 * match. A last transfer checks that the time-out covers the whole exchange.
 */
#include <poll.h>

#include <iterator>
#include <utility>

#include "dns/dns_testing.h"
#include "dns/dns_zonetransfer.h"
#include "selftest/tap.h"

namespace {

// A digit is an SOA record of that serial, "a" an address. A blank ends a message; "?" gives it a
// foreign id, "!" makes it a refusal.
std::vector<std::string> messages(std::string_view plan, dovrik_dns_msg_t query) {
  std::vector<std::string> all;
  dovrik_test_records_t records;
  const uint16_t id = query.id;
  // The added blank closes the last message, so even an empty plan yields one message, without
  // records.
  for (const char c : std::string(plan) + " ") {
    if (c == 'a') records.push_back(dovrik_test_rr("test", DOVRIK_DNS_A, "\1\2\3\4"));
    if (c >= '0' && c <= '9') records.push_back(dovrik_test_soa(c - '0'));
    query.id = id + (c == '?');
    if (c == ' ' || c == '?' || c == '!')
      all.push_back(dovrik_test_reply(query, c == '!' ? 5 : 0, std::exchange(records, {})));
  }
  return all;
}

constexpr struct {
  const char* plan;
  uint32_t ours;  // 0: the whole zone
  int rc;
  size_t records;
} cases[] = {
    {"3aa3", 0, 0, 4},
    {"3 a3?a 3 a", 0, 0, 3},
    {"3aa", 0, DOVRIK_ERR_DNS_TRUNCATED, 3},
    {"3", 0, DOVRIK_ERR_DNS_TRUNCATED, 1},
    {"!", 0, DOVRIK_ERR_DNS_SERVER, 0},
    {"a33", 0, DOVRIK_ERR_DNS_FORMAT, 0},
    {"3 1a2a 2a3 a 3 a", 1, 0, 10},
    {"31a3a", 1, DOVRIK_ERR_DNS_TRUNCATED, 5},
    {"3a 3 a", 1, 0, 3},  // the server chose to send the whole zone
    {"3 a", 3, 0, 1},     // nothing has changed
};

}  // namespace

int test_dns_axfr() {
  dovrik_test_plan(std::size(cases) + 1);
  for (const auto& c : cases) {
    const dovrik_test_dns_server_t server([&](const dovrik_dns_msg_t& query, bool) {
      // An incremental query must carry one authority record and a full one none; otherwise the
      // reply is a single empty message instead of the plan.
      return messages(query.authority.size() == (c.ours != 0) ? c.plan : "", query);
    });
    size_t records = 0;
    const auto count = [&](const dovrik_dns_msg_t& msg) {
      return records += msg.answers.size(), 0;
    };
    const int rc = c.ours ? dovrik_dns_ixfr(server.address(), {}, "test", c.ours, count)
                          : dovrik_dns_axfr(server.address(), {}, "test", count);
    dovrik_test_ok(rc == c.rc && records == c.records, c.plan);
  }

  const dovrik_test_dns_server_t idler([](const dovrik_dns_msg_t& query, bool) {
    // This makes 31 messages: an SOA, 29 empty ones and the closing SOA. At 20 ms each they would
    // need about 620 ms, well over the 200 allowed.
    return messages("3" + std::string(30, ' ') + "3", query);
  });
  const auto slowly = [](const dovrik_dns_msg_t&) { return poll(nullptr, 0, 20), 0; };
  dovrik_test_ok(dovrik_dns_axfr(idler.address(), {.timeout_ms = 200}, "test", slowly) ==
                     DOVRIK_ERR_DNS_TRUNCATED,
                 "messages without records don't put off the time-out");
  return dovrik_test_done();
}

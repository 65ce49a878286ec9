// dig and nslookup against one scripted server.
#include <cstdlib>

#include "dns/dns_testing.h"
#include "selftest/command_cases.h"
#include "selftest/tap.h"

namespace {

// Drives dig and nslookup through shell commands against a scripted server in this process. The
// script picks its reply by the name asked, or by the type for a zone transfer, and each special
// name stands for one kind of failure or odd reply. The order of the tests matters: "secret" and
// "cut" come before the AXFR branch so that they also decide how a transfer ends. Other names get
// one address record, with the query's flags sent back so that a case can see which were set.
std::vector<std::string> script(const dovrik_dns_msg_t& query, bool) {
  const dovrik_dns_question_t& asked = query.questions[0];
  const std::string address = dovrik_test_rr(asked.name, DOVRIK_DNS_A, "\1\2\3\4");
  if (asked.name == "secret") return {dovrik_test_reply(query, 5)};
  if (asked.name == "cut") return {dovrik_test_reply(query, 0, {dovrik_test_soa(7)})};
  if (asked.type == DOVRIK_DNS_AXFR)
    return {dovrik_test_reply(query, 0, {dovrik_test_soa(7), address, dovrik_test_soa(7)})};
  if (asked.name == "long")
    return {dovrik_test_reply(query, 0, {dovrik_test_rr("long", 99, std::string(20000, 'x'))})};
  // The record contains zero bytes, so its length of 11 is passed; a plain literal would end at
  // the first zero.
  if (asked.name == "badvers")
    return {dovrik_test_reply(query, 0, {}, {}, {std::string("\0\0\x29\4\0\1\0\0\0\0\0", 11)})};
  if (asked.name == "none") return {dovrik_test_reply(query, 3)};
  return {dovrik_test_reply(query, query.flags, {address})};
}

// Their namesakes lay things out otherwise.
constexpr command_case_t ours(const char* arguments, std::string_view output, int exit = 0,
                              const char* error = nullptr, std::string_view input = "") {
  // Takes the input last because few cases have any, and puts it back in the second place that
  // command_case_t wants.
  return {arguments, input, output, exit, error, nullptr, false};
}

// A case's text follows the command's name, so "-h > out;" uses up that first call and lets the
// next one start with a variable or a pipe. The cases without $PORT are turned down before a query
// is sent.
constexpr command_case_t dig_cases[] = {
    ours("-p $PORT a.test +short", "1.2.3.4\n"),
    ours("-p $PORT +noall +answer +domain=b a", "a.b.\t300\tIN\tA\t1.2.3.4\n\n"),
    ours("@127.0.0.1 +port=$PORT +tcp +noall +question -x 192.0.2.1",
         ";1.2.0.192.in-addr.arpa.\t\tIN\tPTR\n\n"),
    ours("-p $PORT a mx ch +norecurse +cd | grep -e '<<>>' -e flags",
         ";; <<>> a. CH MX\n;; flags: qr cd; QUERY: 1, ANSWER: 1, AUTHORITY: 0, ADDITIONAL: 0\n"),
    ours("-p $PORT a | grep -c \"SERVER: 127.0.0.1#$PORT\"", "1\n"),
    ours("-p $PORT long +short | wc -c", "60009\n"),
    ours("-p $PORT badvers +edns +short", "", 1, "server returned an error"),
    ours("-p $PORT +noall +answer +multiline a", "a.\t300\tIN\tA\t(\n\t\t\t\t1.2.3.4 )\n\n"),
    ours("-p $PORT +short +identify a | cut -d' ' -f1-5", "1.2.3.4 from server 127.0.0.1 in\n"),
    ours("-p $PORT secret", "", 1, "server returned an error: REFUSED"),
    ours("-p $PORT @127.0.0.1 secret axfr", "", 1, "transfer refused: REFUSED"),
    ours("-p $PORT none", "", 0, "NXDOMAIN"),
    ours("-p $PORT @127.0.0.1 test axfr | cut -f4", "SOA\nA\nSOA\n"),
    ours("-p $PORT @127.0.0.1 cut axfr > out", "", 1, "zone transfer failed"),
    ours("-p $PORT @127.0.0.1 +trace +short a", "1.2.3.4\n"),
    ours("-p $PORT +tls a", "", 1, "DoT query failed"),
    ours("-p $PORT a > /dev/full", "", 1, "No space left"),
    ours("-h > out; DOVRIK_NO_NETWORK=1 dig -p $PORT a", "", 1, "network policy denied"),
    ours("test axfr", "", 1, "AXFR requires an explicit @server"),
    ours("@localhost a", "", 1, "bad server '@localhost'"),
    ours("a +subnet=192.0.2.0", "", 1, "invalid option '+subnet=192.0.2.0'"),
    ours("a BOGUS", "", 1, "unknown type 'BOGUS'"),
};

// Input is not echoed, so the prompts for "set port" and for "a" run together as "> > ". The name
// after QUIT must never be looked up. In the second case 70000 is cut to 65535 and 600 seconds to
// 60.
constexpr command_case_t nslookup_cases[] = {
    ours("-h > out; printf 'set port=%s\\na\\nserver 127.0.0.1\\nls -t a test\\nQUIT\\nb\\n' $PORT "
         "| "
         "nslookup | sed \"s/#$PORT/#PORT/\"",
         "Server:\t\t127.0.0.1\nAddress:\t127.0.0.1#53\n\n"
         "> > Non-authoritative answer:\nName:\ta\nAddress: 1.2.3.4\n"
         "> Server:\t\t127.0.0.1\nAddress:\t127.0.0.1#PORT\n\n> test.\t300\tIN\tA\t1.2.3.4\n> "),
    ours("| grep -e port -e timeout", "Default port:    65535\nDefault timeout: 60 seconds\n", 0,
         "unknown set option 'colour'", "set port=70000\nset timeout=600\nset colour\nset all\n"),
    ours("-h > out; printf 'set port=%s\\nset debug\\na\\nset nodebug\\na\\n' $PORT | nslookup | "
         "grep -c 'ANSWER SECTION'",
         "1\n"),
    ours("a host", "", 1, "bad server 'host'"),
    ours("-q=mx a", "", 1, "unknown option '-q=mx'"),
};

}  // namespace

int test_dig_cmd() {
  dovrik_test_plan(std::size(dig_cases) + std::size(nslookup_cases) + 2);
  const dovrik_test_dns_server_t server(script);
  // The shell commands expand $PORT, so it must be set once the server has its port and before the
  // first case runs.
  setenv("PORT", std::to_string(server.address().port()).c_str(), 1);
  // An empty file keeps the machine's own name servers out of the test; the cases then expect
  // 127.0.0.1.
  setenv("DOVRIK_DNS_RESOLV_CONF", "/dev/null", 1);
  dovrik_test_command_cases("dig", dig_cases);
  dovrik_test_command_cases("nslookup", nslookup_cases);
  return dovrik_test_done();
}

/*
 * Checks the HTTPS query against a loopback server, then the signature functions against a
 * published test vector. The server sends the same three-byte body to each request and varies only
 * the status, so the cap and the status are tested apart.
 */
#include "dns/dns_doh.h"

#include "net/loopback.h"
#include "selftest/tap.h"

using namespace std::literals;

int test_dns_doh() {
  dovrik_test_plan(5);
  const dovrik_loopback_t server([](int fd) {
    const std::string request = dovrik_loopback_request(fd);
    const bool good = request.starts_with("POST /dns-query ") && request.ends_with("\r\n\r\nq\0q"s);
    dovrik_loopback_send(fd, good ? "HTTP/1.1 200 OK" : "HTTP/1.1 202 Accepted");
    // Two chunks, of 2 and 1 bytes, make up "r\0r"; a cap of 3 just fits and a cap of 2 is one
    // short.
    dovrik_loopback_send(fd,
                         "\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nr\0\r\n1\r\nr\r\n0\r\n\r\n"s);
  });
  const std::string url = "http://127.0.0.1:" + std::to_string(server.port());
  std::string reply;
  dovrik_test_ok(dovrik_doh_query(url.c_str(), "q\0q"s, 3, &reply) == 0 && reply == "r\0r"s,
                 "the reply is the body");
  dovrik_test_ok(dovrik_doh_query(url.c_str(), "q\0q"s, 2, &reply) == -1, "never a part of it");
  dovrik_test_ok(dovrik_doh_query((url + "/other").c_str(), "q\0q"s, 3, &reply) == -1,
                 "and only with status 200");

  constexpr std::string_view data = "what do ya want for nothing?";  // RFC 4231, case 2
  std::string mac = dovrik_dns_tsig_sign("Jefe", data);
  dovrik_test_ok(
      mac.starts_with("\x5b\xdc\xc1\x46") && dovrik_dns_tsig_verify("Jefe", data, mac) == 0,
      "a signature is HMAC-SHA256");
  // Taken before the last byte is changed, so this one is wrong in its length alone.
  const std::string start = mac.substr(0, 31);
  mac.back() ^= 1;
  dovrik_test_ok(dovrik_dns_tsig_verify("Jefe", data, mac) == -1 &&
                     dovrik_dns_tsig_verify("Jefe", data, start) == -1,
                 "a changed or shortened one fails");
  return dovrik_test_done();
}

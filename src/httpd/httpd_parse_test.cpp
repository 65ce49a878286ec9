/*
 * Checks what the parser makes of bad, partial and good heads. Each row of a table must be refused
 * with its own status, then each beginning of a good head must count as incomplete, and last the
 * whole head must parse with body bytes behind it. The calls share one arena and one head, which
 * the parser clears at the start of each call.
 */
#include "httpd/httpd_parse.h"

#include <cstring>
#include <iterator>
#include <string>

#include "base/arena.h"
#include "selftest/tap.h"

using namespace std::literals;

int test_httpd_parse() {
  const std::string post = "POST / HTTP/1.1\r\nHost: h\r\n";
  // The length that overflows is 2^64 + 1, which would pass for 1 if it wrapped. The last row is
  // longer than the default cap of 65536 bytes and has no blank line.
  const struct {
    const char* what;
    std::string head;
    int status;
  } refused[] = {
      {"two lengths", post + "Content-Length: 1\r\nContent-Length: 2\r\n\r\n", 400},
      {"a length and a coding", post + "Content-Length: 1\r\nTransfer-Encoding: chunked\r\n\r\n",
       400},
      {"a length with a sign", post + "Content-Length: +1\r\n\r\n", 400},
      {"a length that overflows", post + "Content-Length: 18446744073709551617\r\n\r\n", 400},
      {"a bare CR", post + "A: b\rContent-Length: 5\r\n\r\n", 400},
      {"a blank before the colon", post + "Content-Length : 5\r\n\r\n", 400},
      {"a folded line", post + "A: b\r\n c\r\n\r\n", 400},
      {"a NUL", "GET /a\0b HTTP/1.1\r\nHost: h\r\n\r\n"s, 400},
      {"another version", "GET / HTTP/2.0\r\n\r\n", 505},
      {"no end", post + "A: " + std::string(70000, 'x'), 431},
  };
  dovrik_test_plan(std::size(refused) + 2);
  const dovrik_arena_scope_t arena;
  dovrik_httpd_head_t head;
  const auto parse = [&](std::string_view text) {
    return dovrik_httpd_parse_request(text.data(), text.size(), arena, nullptr, &head);
  };
  for (const auto& c : refused)
    dovrik_test_ok(parse(c.head) == DOVRIK_HTTPD_PARSE_ERROR && head.status == c.status, c.what);

  const std::string whole = post + "content-length:\t2 \r\n\r\n";
  bool waits = true;
  // Runs from no bytes at all to one byte short of the final LF.
  for (size_t size = 0; size < whole.size(); size++)
    waits &= parse(whole.substr(0, size)) == DOVRIK_HTTPD_PARSE_INCOMPLETE;
  dovrik_test_ok(waits, "no beginning of a head is judged");
  dovrik_test_ok(parse(whole + "ab") == DOVRIK_HTTPD_PARSE_OK && head.head_len == whole.size() &&
                     head.content_length == 2 &&
                     strcmp(dovrik_httpd_request_header(&head, "HOST"), "h") == 0,
                 "a whole one is read, up to its body");
  return dovrik_test_done();
}

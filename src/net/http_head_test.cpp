/*
 * Feeds the head parser with text directly, without a connection. Retry-After values come first,
 * measured against a fixed time; then one head takes in line after line. What a line leaves in it
 * is tested after later ones, so the order of those calls matters.
 */
#include "net/http_head.h"

#include <iterator>

#include "selftest/tap.h"

int test_http_head() {
  // The dates below count from here: 09:19:37 is half an hour on and gives 1800, while the same
  // time a day later is 86400 seconds away and too long.
  constexpr time_t now = 784111777;  // Sun, 06 Nov 1994 08:49:37 GMT
  static constexpr struct {
    const char* value;
    int seconds;
  } waits[] = {
      {"7", 7},
      {"86399", 86399},
      {"86400", 0},
      {"-3", 0},
      {"99999999999999999999", 0},
      {"Sun, 06 Nov 1994 09:19:37 GMT", 1800},
      {"Sun, 06 Nov 1994 08:49:37 GMT", 0},
      {"Mon, 07 Nov 1994 08:49:37 GMT", 0},
      {"Sun, 06 Nov 1994 24:00:00 GMT", 0},
      {"Sun, 31 Nov 1994 08:49:37 GMT", 0},
      {"Sun, 06 nov 1994 09:19:37 GMT", 0},
      {"Sun, 06 Nov 1994 09:19:37", 0},
      {"soon", 0},
      {"", 0},
  };
  dovrik_test_plan(std::size(waits) + 4);
  for (const auto& wait : waits)
    dovrik_test_ok(dovrik_http_retry_after(wait.value, now) == wait.seconds, wait.value);

  dovrik_http_head_t head;
  dovrik_test_ok(!dovrik_http_head_status(&head, "ICY 200 OK") &&
                     !dovrik_http_head_status(&head, "HTTP/1.1 OK"),
                 "other status lines are refused");
  dovrik_http_head_status(&head, "HTTP/1.1 200 OK");
  dovrik_http_head_field(&head, "Content-Length:   5 ");
  dovrik_http_head_field(&head, "x-Custom:\t hello ");
  dovrik_http_head_field(&head, "no colon");
  dovrik_test_ok(head.content_length == 5 && head.fields.size() == 1 &&
                     head.fields[0] == std::pair<std::string, std::string>("x-Custom", "hello"),
                 "blanks around values don't count");
  // The length of 5 is still held here, so this line has to wipe it, and the next must not bring
  // it back.
  dovrik_http_head_field(&head, "transfer-encoding: Chunked");
  dovrik_http_head_field(&head, "Content-Length: 5");
  dovrik_test_ok(head.chunked && head.content_length == -1, "chunks win over a length");
  const bool kept = !head.closes;
  dovrik_http_head_field(&head, "Connection: foo, Close");
  const bool closes = head.closes;
  dovrik_http_head_status(&head, "HTTP/1.0 200 OK");
  dovrik_test_ok(kept && closes && head.closes, "a server tells when it will close");
  return dovrik_test_done();
}

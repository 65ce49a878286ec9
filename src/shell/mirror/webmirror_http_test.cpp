/*
 * Talks to a running mirror over real HTTP connections, with one side playing the browser and the
 * other reading the pipe as the program would. The steps share one mirror and build on each other:
 * the places in the ring, the count of interrupts and the open pages carry over. The right
 * password in the last of the table's cases also matters later, because it frees this address from
 * the limit on tries.
 */
#include <atomic>
#include <iterator>
#include <list>

#include "httpd/httpd_testing.h"
#include "selftest/tap.h"
#include "shell/mirror/webmirror.h"

namespace {

std::atomic<int> interrupts;

// Lower case, two blanks and a colon in the password are there on purpose: all three must be
// accepted.
constexpr char right[] = "Authorization: basic  dXNlcjpzOmNyZXQ=\r\n";  // user:s:cret

std::string request(const char* line, const std::string& fields, const std::string& body = "") {
  return std::string(line) + " HTTP/1.1\r\nHost: here:1\r\n" + fields +
         "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

// Never waits: an empty pipe makes read() return -1, which becomes an empty string. So it also
// shows that nothing arrived.
std::string typed(const dovrik_webmirror_t* mirror) {
  char keys[64];
  return {keys,
          size_t(std::max<ssize_t>(0, read(dovrik_webmirror_input_fd(mirror), keys, sizeof keys)))};
}

}  // namespace

int test_webmirror_http() {
  const struct {
    const char* line;
    std::string fields;
    const char* answer;
  } cases[] = {
      {"GET /", "", "realm=\"dovrik webmirror\""},
      {"GET /stream", "Authorization: Basic dXNlcjpzOmNyZQ==\r\n", " 401 "},
      {"POST /input", "Authorization: Basic\r\n", " 401 "},
      {"POST /input", right + std::string("Origin: http://here:2\r\n"), " 403 "},
      {"POST /input", right + std::string("Origin: null\r\n"), " 403 "},
      {"GET /", right, "<title>dovrik terminal</title>"},
  };
  dovrik_test_plan(std::size(cases) + 6);
  dovrik_webmirror_t* mirror = dovrik_webmirror_alloc();
  // The blank password is refused, so the credentials stay empty, and that makes the start fail.
  dovrik_test_ok(dovrik_webmirror_set_credentials(mirror, "user", " \t") == -1 &&
                     dovrik_webmirror_start(mirror, nullptr, 0) == -1,
                 "nothing is served without a password");
  dovrik_webmirror_set_credentials(mirror, "user", "s:cret");
  dovrik_webmirror_set_interrupt_cb(mirror, [] { interrupts++; });
  dovrik_webmirror_start(mirror, nullptr, 0);
  // A stop closes the ring, so everything below also shows that a second start opens it again. The
  // port is asked for afterwards, as the system picks one at each start.
  dovrik_webmirror_stop(mirror);
  dovrik_webmirror_start(mirror, nullptr, 0);
  const int port = dovrik_webmirror_port(mirror);
  // Each request carries the key "x", which must not reach the pipe in any case. Only the second
  // one, with its wrong password, and the last cost a try; the others are refused earlier or for
  // their origin.
  for (const auto& c : cases)
    dovrik_test_ok(dovrik_test_client_t(port, request(c.line, c.fields, "x")).gets(c.answer) &&
                       typed(mirror).empty(),
                   c.line);

  dovrik_webmirror_feed(mirror, "before");
  std::list<dovrik_test_client_t> pages;
  bool shown = true;
  // As many pages as may be open at once. They stay in the list, and so connected, which leaves no
  // place for the one after them.
  for (int i = 0; i < 28; i++)
    shown &= pages.emplace_back(port, request("GET /stream", right)).gets("data: YmVmb3Jl\n\n");
  dovrik_webmirror_feed(mirror, "now");
  dovrik_test_ok(shown && pages.front().gets("data: bm93\n\n") && pages.back().gets("event: size"),
                 "pages see what was and what comes, also after a restart");
  dovrik_test_ok(dovrik_test_client_t(port, request("GET /stream", right)).gets(" 503 "),
                 "one page more would leave the keys no thread");
  const std::string own = right + std::string("Origin: http://here:1\r\n");
  dovrik_test_ok(dovrik_test_client_t(port, request("POST /input", own, "a\3b")).gets(" 204 ") &&
                     typed(mirror) == "ab" && interrupts == 1,
                 "keys arrive, and Ctrl-C interrupts");
  // The ring now holds "before", "now" and "?", which is 6 + 3 + 1 = 10 bytes, so the question
  // ends at 10.
  dovrik_webmirror_feed(mirror, "?");
  dovrik_webmirror_ask(mirror);
  const auto post = [&](const char* line, const char* status) {
    return dovrik_test_client_t(port, request(line, own, "y\3n")).gets(status);
  };
  // A page at 9 is behind and one at 11 is ahead of the ring, so both lose "y" and "n", yet each
  // still interrupts, which takes the count from 1 to 3. At 10, or without a place, the keys go
  // through.
  dovrik_test_ok(pages.front().gets("id: 10\ndata: Pw==\n\n") && post("POST /input?9", " 409 ") &&
                     post("POST /input?11", " 409 ") && typed(mirror).empty() && interrupts == 3 &&
                     post("POST /input?10", " 204 ") && typed(mirror) == "yn" &&
                     post("POST /input", " 204 ") && typed(mirror) == "yn",
                 "keys for another question are dropped, but for Ctrl-C");
  // More than the pipe holds, and nobody reads, so the sender gives up after its two seconds of
  // patience.
  dovrik_test_ok(dovrik_test_client_t(port, request("POST /input", own, std::string(200000, 'x')))
                     .gets(" 503 "),
                 "keys that nobody takes are not reported as taken");
  dovrik_webmirror_stop(mirror);
  dovrik_webmirror_free(mirror);
  return dovrik_test_done();
}

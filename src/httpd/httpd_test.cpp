/*
 * Runs a server on the loopback address and compares what comes back over real connections. One
 * handler serves the tests and picks its behaviour by path. The table sends each request on a
 * connection of its own and checks the status, the end and a part of the reply. After it come a
 * client that waits for leave to send its body, and a crowd of idle clients that must not hold up
 * one more request.
 */
#include <iterator>
#include <list>

#include "base/arena.h"
#include "httpd/httpd_testing.h"
#include "selftest/tap.h"

namespace {

// Echoes the path and body as "<path|body>", so a reply shows how the server understood the
// request. "/fail" gives up before it answers, "/stream/cut" after its first piece.
int handle(const dovrik_httpd_request_t* req, dovrik_httpd_response_t* resp, void*) {
  const std::string_view path = req->path;
  if (path == "/fail") return -1;
  if (!path.starts_with("/stream")) {
    const char* text = dovrik_arena_sprintf(req->arena, "<%s|%.*s>", req->path, int(req->body_len),
                                            req->body ? req->body : "");
    return dovrik_httpd_respond_text(resp, 200, text), 0;
  }
  // The status has to come before dovrik_httpd_stream_begin, which queues the head.
  if (path == "/stream/304") dovrik_httpd_set_status(resp, 304);
  dovrik_httpd_stream_begin(resp);
  dovrik_httpd_stream_write(resp, "piece", 5);
  return path == "/stream/cut" ? -1 : 0;
}

// A custom rest must bring its own blank line; the default is just that line.
std::string last(const std::string& line, const std::string& rest = "\r\n") {
  return line + " HTTP/1.1\r\nHost: h\r\nConnection: close\r\n" + rest;
}

}  // namespace

int test_httpd() {
  // An empty end or holds matches every reply, so such rows check only the status. For HEAD the
  // length is that of "</a|>", 5 bytes.
  const struct {
    const char* what;
    std::string request;
    const char *status, *end;
    const char* holds = "";
  } cases[] = {
      {"a path is decoded", last("GET /a%20b?q"), "200", "</a b|>"},
      {"and has one spelling", last("GET //./%2e/a///.b/./"), "200", "</a/.b/|>"},
      {"requests in one piece",
       "POST /1 HTTP/1.1\r\nHost: h\r\nContent-Length: 2\r\n\r\nab" + last("GET /2"), "200",
       "</2|>", "</1|ab>"},
      {"HEAD has a length and no body", last("HEAD /a"), "200", "\r\n\r\n",
       "Content-Length: 5\r\n"},
      {"a stream ends with its last chunk", "GET /stream HTTP/1.1\r\nHost: h\r\n\r\n", "200",
       "piece\r\n0\r\n\r\n"},
      {"a broken one does not", "GET /stream/cut HTTP/1.1\r\nHost: h\r\n\r\n", "200", "piece\r\n"},
      {"HTTP/1.0 gets no chunks", "GET /stream HTTP/1.0\r\n\r\n", "200", "\r\n\r\npiece"},
      {"304 gets no body", last("GET /stream/304"), "304", "close\r\n\r\n"},
      {"a handler that fails", last("GET /fail"), "500", ""},
      {"a path that climbs", "GET /a/%2e%2E/b HTTP/1.1\r\nHost: h\r\n\r\n", "400", ""},
      {"a path with a NUL", "GET /a%00 HTTP/1.1\r\nHost: h\r\n\r\n", "400", ""},
      {"a refusal outlives the unread body",
       last("POST /", "Content-Length: 9000000\r\n\r\n" + std::string(9000000, 'x')), "413", ""},
  };
  dovrik_test_plan(std::size(cases) + 2);
  dovrik_httpd_config_t config;
  dovrik_httpd_config_default(&config);
  config.threads = 2;
  // Longer than the 30 seconds a test client waits. If idle clients did hold the threads, the last
  // check would fail and not be rescued by a timeout.
  config.timeout_ms = config.keepalive_timeout_ms = 120000;
  const dovrik_test_httpd_t server(&config, handle, nullptr);
  for (const auto& c : cases) {
    const std::string reply = server.ask(c.request);
    const bool good = reply.starts_with(std::string("HTTP/1.1 ") + c.status) &&
                      reply.ends_with(c.end) && reply.find(c.holds) != reply.npos;
    if (!good) printf("# %s\n", reply.c_str());
    dovrik_test_ok(good, c.what);
  }
  dovrik_test_client_t polite(server.port(),
                              last("PUT /", "Expect: 100-continue\r\nContent-Length: 2\r\n\r\n"));
  // The body is held back until the interim reply has come, so a server that waits for it in
  // silence fails here.
  const bool told = polite.until("\r\n\r\n") == "HTTP/1.1 100 Continue\r\n\r\n";
  polite.say("ab");
  dovrik_test_ok(told && polite.until().ends_with("</|ab>"),
                 "a client that asks before it sends its body is told to go on");
  // A list builds each client in place and never moves it.
  std::list<dovrik_test_client_t> idlers;
  // Far more clients than the two threads. Odd ones stop in the middle of the request line, even
  // ones send a whole request and then stay connected.
  for (int i = 0; i < 50; i++)
    idlers.emplace_back(server.port(),
                        i % 2 ? "GET /slow HT" : "GET / HTTP/1.1\r\nHost: h\r\n\r\n");
  dovrik_test_ok(server.ask(last("GET /quick")).ends_with("</quick|>"),
                 "slow and idle clients hold no thread");
  return dovrik_test_done();
}

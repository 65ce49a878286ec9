/*
 * Runs the HTTP client against small servers on the loopback address, whose handlers send fixed
 * answers, echo the request or keep silent. Each group of checks sets up its own servers and
 * connections, and bodies that are kept go into an arena that lasts as long as the group. Some
 * connections serve several requests, so bytes left over from one would show in the next. The
 * interrupt flag is shared by two groups and is set back to 0 before each use.
 */
#include "net/http.h"

#include <arpa/inet.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "net/loopback.h"
#include "platform/shim.h"  // dovrik_fd_t
#include "selftest/tap.h"

namespace {

// Owns one connection for a scope; a failed connect leaves conn NULL, which dovrik_http_close
// accepts. It must not be copied, as both copies would close the same connection.
struct client_t {
  dovrik_http_conn_t* conn = nullptr;
  explicit client_t(const dovrik_loopback_t& server, int timeout_ms = 30'000,
                    dovrik_tick_fn tick = nullptr) {
    dovrik_http_connect("127.0.0.1", server.port(), false, false, timeout_ms, tick, &conn, nullptr);
  }
  ~client_t() { dovrik_http_close(conn); }
  operator dovrik_http_conn_t*() const { return conn; }
};

// Answers every request on a connection with the same bytes, or once and then closes.
dovrik_loopback_t answering(std::string response, bool then_close) {
  // The response is captured by value, since the handler outlives this call.
  return dovrik_loopback_t([response, then_close](int fd) {
    while (!dovrik_loopback_request(fd).empty()) {
      dovrik_loopback_send(fd, response);
      if (then_close) return;
    }
  });
}

int append(const void* data, size_t len, void* user) {
  static_cast<std::string*>(user)->append(static_cast<const char*>(data), len);
  return 0;
}

// Counts its calls in *user. The -77 is none of the DOVRIK_ERR_HTTP codes, so seeing it again
// proves that the receiver's own result is handed through.
int refuse(const void*, size_t, void* user) {
  ++*static_cast<int*>(user);
  return -77;
}

void responses() {
  // A status of 0 with an empty body is expected where no usable answer came, while an error
  // status is still reported. Rows with then_close need the end of the data to be seen. In the
  // others the client must judge from the bytes alone: the server doesn't close after the overlong
  // chunk, and 67108865 is one byte more than 64 MiB, to be refused by the announced length since
  // no body follows.
  static constexpr struct {
    const char* what;
    const char* response;
    int rc;
    int status;
    const char* body;
    bool alive;  // afterwards
    bool then_close = false;
    const char* method = "GET";
  } cases[] = {
      {"a known length", "HTTP/1.1 200 OK\r\nContent-Length:   5\r\n\r\nhello", 0, 200, "hello",
       true},
      {"chunks with extensions and trailers",
       "HTTP/1.1 201 Created\r\nTransfer-Encoding: "
       "chunked\r\n\r\n5;x=y\r\nchunk\r\n3\r\ned!\r\n0\r\n"
       "X-Sum: 1\r\n\r\n",
       0, 201, "chunked!", true},
      {"an empty error", "HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n",
       DOVRIK_ERR_HTTP_STATUS, 404, "", true},
      {"HEAD has no body", "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n", 0, 200, "", true, false,
       "HEAD"},
      {"204 has no body", "HTTP/1.1 204 No Content\r\n\r\n", 0, 204, "", true},
      {"304 has no body", "HTTP/1.1 304 Not Modified\r\nContent-Length: 5\r\n\r\n",
       DOVRIK_ERR_HTTP_STATUS, 304, "", true},
      {"interim heads are passed over",
       "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 103 Early Hints\r\nLink: x\r\n\r\n"
       "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok",
       0, 200, "ok", true},
      {"no length lasts until the server closes", "HTTP/1.1 200 OK\r\n\r\nall", 0, 200, "all",
       false, true},
      {"an announced close", "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 2\r\n\r\nok",
       0, 200, "ok", false},
      {"a cut body", "HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhello",
       DOVRIK_ERR_HTTP_TRUNCATED, 0, "", false, true},
      {"a cut chunk", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n9\r\nhello",
       DOVRIK_ERR_HTTP_TRUNCATED, 0, "", false, true},
      {"no last chunk", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n",
       DOVRIK_ERR_HTTP_TRUNCATED, 0, "", false, true},
      {"a chunk longer than its size",
       "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nhello\r\n0\r\n\r\n",
       DOVRIK_ERR_HTTP_TRUNCATED, 0, "", false},
      {"a cut head", "HTTP/1.1 200 OK\r\nContent-Ty", DOVRIK_ERR_HTTP_TRUNCATED, 0, "", false,
       true},
      {"no answer at all", "", DOVRIK_ERR_HTTP_TRUNCATED, 0, "", false, true},
      {"a control byte in the head", "HTTP/1.1 200 OK\r\nX: \x01\r\n\r\n",
       DOVRIK_ERR_HTTP_MALFORMED, 0, "", false},
      {"another protocol", "SSH-2.0-x\r\n", -EINVAL, 0, "", false},
      {"a body too large to hold", "HTTP/1.1 200 OK\r\nContent-Length: 67108865\r\n\r\n",
       DOVRIK_ERR_HTTP_TOO_LARGE, 0, "", false},
  };
  const dovrik_arena_scope_t arena;
  for (const auto& c : cases) {
    const dovrik_loopback_t server = answering(c.response, c.then_close);
    const client_t client(server);
    dovrik_http_response_t response{};
    // Twice: what is left over of the first answer would spoil the second.
    bool ok = true;
    for (int i = 0; i < (c.alive ? 2 : 1); i++) {
      const int rc = dovrik_http_request(client, {.method = c.method}, arena, &response);
      ok = ok && rc == c.rc && response.status == c.status &&
           std::string_view(response.body ? response.body : "", response.body_len) == c.body &&
           dovrik_http_is_alive(client) == c.alive;
    }
    dovrik_test_ok(ok, c.what);
  }
}

void endless_heads() {
  const dovrik_loopback_t server([](int fd) {
    dovrik_loopback_request(fd);
    // The loop makes 83887 interim heads of 25 bytes, just over 2 MiB, each well formed but with
    // no final one after them. A limit on a single head would not catch this; the sum of them has
    // to count.
    std::string heads;
    while (heads.size() < 2 << 20) heads += "HTTP/1.1 100 Continue\r\n\r\n";
    dovrik_loopback_send(fd, heads);
  });
  dovrik_test_ok(
      dovrik_http_request(client_t(server), {}, nullptr, nullptr) == DOVRIK_ERR_HTTP_MALFORMED,
      "heads without an end are given up");
}

void requests() {
  const dovrik_arena_scope_t arena;
  // Sends back each request as the body of its answer, so that the checks below can compare what
  // went over the wire.
  const dovrik_loopback_t server([](int fd) {
    for (std::string got; !(got = dovrik_loopback_request(fd)).empty();)
      dovrik_loopback_send(fd, "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(got.size()) +
                                   "\r\n\r\n" + got);
  });
  const client_t client(server);
  dovrik_http_response_t echo{};
  const std::string host = "\r\nHost: 127.0.0.1:" + std::to_string(server.port()) + "\r\n";

  dovrik_http_request(client, {.path = "/a?b#c", .extra_headers = "X-A: 1\r\n"}, arena, &echo);
  dovrik_test_ok(echo.body && echo.body == "GET /a?b HTTP/1.1" + host +
                                               "X-A: 1\r\nConnection: keep-alive\r\n\r\n",
                 "a request names host and port, but no fragment");

  // Each of these would change the framing of the request: a line end adds lines or ends the head
  // early, a missing one joins two headers, and a blank adds a word to the request line. The
  // upload below uses the same connection, so a refusal must leave it usable.
  static constexpr struct {
    const char *what, *method, *path, *extra;
  } refused[] = {
      {"a bare line feed", "GET", "/", "X: v\nEvil: yes\r\n"},
      {"an empty header line", "GET", "/", "X: v\r\n\r\n"},
      {"an unfinished header line", "GET", "/", "X: v"},
      {"a blank in the path", "GET", "/a b", nullptr},
      {"a line end in the path", "GET", "/\r\nX: v", nullptr},
      {"a blank in the method", "GET /x", "/", nullptr},
  };
  for (const auto& c : refused)
    dovrik_test_ok(
        dovrik_http_request(client, {.method = c.method, .path = c.path, .extra_headers = c.extra},
                            arena, &echo) == -EINVAL,
        c.what);

  // The 1 can't be mistaken for a first report of 0, which is expected before any of the body is
  // sent.
  size_t progress[3] = {1, 0, 0};  // first, last, calls
  const std::string body(200'000, 'b');
  dovrik_http_request(client,
                      {.method = "POST",
                       .content_type = "text/plain",
                       .body = body.data(),
                       .len = body.size(),
                       .progress =
                           [](size_t sent, size_t total, void* user) {
                             auto* seen = static_cast<size_t*>(user);
                             if (seen[2]++ == 0) seen[0] = sent;
                             // Only a last call with everything sent leaves the total here; a
                             // shortfall leaves 0 and fails the check. More than three calls are
                             // asked for, which a mere report of start and end wouldn't give.
                             seen[1] = sent == total ? total : 0;
                           },
                       .progress_user = progress},
                      arena, &echo);
  dovrik_test_ok(std::string_view(echo.body).ends_with("\r\n\r\n" + body) && progress[0] == 0 &&
                     progress[1] == body.size() && progress[2] > 3,
                 "a large body arrives and reports its progress");

  // Reads no further, so that nothing but its answer can end the upload.
  const dovrik_loopback_t strict([](int fd) {
    char start[100];
    recv(fd, start, sizeof start, 0);
    dovrik_loopback_send(fd, "HTTP/1.1 413 Too Large\r\nContent-Length: 3\r\n\r\nbig");
    // Ends the answer but keeps the socket open for receiving, so the client can read it instead
    // of meeting a reset.
    shutdown(fd, SHUT_WR);
    dovrik_loopback_ignore(fd);
  });
  const client_t early(strict);
  // 64 MiB is far more than the socket buffers take, so the client gets stuck in sending and must
  // look for an answer at the same time.
  const std::string huge(64 << 20, 'b');
  dovrik_http_response_t refusal{};
  dovrik_test_ok(
      dovrik_http_request(early, {.method = "POST", .body = huge.data(), .len = huge.size()}, arena,
                          &refusal) == DOVRIK_ERR_HTTP_STATUS &&
          refusal.status == 413 && strcmp(refusal.body, "big") == 0,
      "a body that is turned away half sent");

  // The quote and the line end in the file name would break out of the part's header, so they are
  // expected as %22, %0D and %0A. The content starts with a zero byte, which shows that the length
  // counts and not a terminator. The second part has no type and gets the default one.
  const dovrik_http_part_t parts[] = {{"file", "a\"b\r\n.png", "image/png", "\0x", 2},
                                      {"purpose", nullptr, nullptr, "test", 4}};
  const int rc = dovrik_http_request(client, {.method = "POST", .parts = parts, .part_count = 2},
                                     arena, &echo);
  // Built with the length, because the zero byte would end a view made from the pointer alone.
  const std::string_view form(echo.body, echo.body_len);
  // The 13 below counts the zero byte, the x, a line end of two and the nine characters of
  // "--dovrik_".
  dovrik_test_ok(
      rc == 0 && form.find("Content-Type: multipart/form-data; boundary=dovrik_") != form.npos &&
          form.find("name=\"file\"; filename=\"a%22b%0D%0A.png\"\r\nContent-Type: "
                    "image/png\r\n\r\n" +
                    std::string("\0x\r\n--dovrik_", 13)) != form.npos &&
          form.find("name=\"purpose\"\r\nContent-Type: application/octet-stream\r\n\r\ntest\r\n") !=
              form.npos,
      "a form arrives with its names made harmless");
}

void streams() {
  static constexpr dovrik_http_request_t small_post = {
      .method = "POST", .content_type = "text/plain", .body = "x", .len = 1};
  const dovrik_arena_scope_t arena;
  const std::string big(300'000, 'x');
  std::string body;
  int status = 0;
  {
    const dovrik_loopback_t server =
        answering("HTTP/1.1 200 OK\r\nContent-Length: 300000\r\n\r\n" + big, false);
    const client_t client(server);
    int64_t length = 0;
    const int rc = dovrik_http_stream(client, {}, {.status = &status, .content_length = &length},
                                      append, &body);
    dovrik_test_ok(rc == 0 && length == 300'000 && body == big && dovrik_http_is_alive(client),
                   "a streamed body is complete");
    // Must end at 1: after a refusal no further piece may arrive, and the unread rest of the body
    // makes the connection useless for another request.
    int calls = 0;
    dovrik_test_ok(dovrik_http_stream(client, {}, {}, refuse, &calls) == -77 && calls == 1 &&
                       !dovrik_http_is_alive(client),
                   "a refused piece ends transfer and connection");
  }
  {
    const dovrik_loopback_t server =
        answering("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\ncut", true);
    // Three of nine bytes come and then the server closes, so each request needs a connection of
    // its own. GET and POST must both report the cut.
    const client_t get(server), post(server);
    dovrik_test_ok(
        dovrik_http_stream(get, {}, {}, append, &body) == DOVRIK_ERR_HTTP_TRUNCATED &&
            dovrik_http_stream(post, small_post, {}, append, &body) == DOVRIK_ERR_HTTP_TRUNCATED,
        "a cut stream is no success");
  }
  {
    const dovrik_loopback_t server =
        answering("HTTP/1.1 302 Found\r\nLocation: /next\r\nContent-Length: 1\r\n\r\nx", false);
    const client_t client(server);
    dovrik_http_response_t response{};
    // Stays 0, since the body of a redirect must not reach the receiver.
    int calls = 0;
    const int rc =
        dovrik_http_stream(client, {}, {.response = &response, .arena = arena}, refuse, &calls);
    const char* location = dovrik_http_header_get(&response, "location");
    dovrik_test_ok(rc == DOVRIK_ERR_HTTP_STATUS && response.status == 302 && calls == 0 &&
                       location && strcmp(location, "/next") == 0,
                   "a redirect is reported, not followed");
  }
  {
    const dovrik_loopback_t server =
        answering("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n", false);
    const client_t client(server);
    dovrik_test_ok(
        dovrik_http_stream(client, small_post, {}, append, &body) == DOVRIK_ERR_HTTP_EMPTY,
        "an empty answer to a streamed POST is a failure");
  }
  {
    // The reason for an error often comes late and in pieces.
    const dovrik_loopback_t server([](int fd) {
      dovrik_loopback_request(fd);
      dovrik_loopback_send(fd,
                           "HTTP/1.1 429 Slow\r\nRetry-After: 7\r\nTransfer-Encoding: "
                           "chunked\r\n\r\n");
      // The pauses keep the pieces apart, so the client has to wait for more after the first; the
      // chunks join to "slow down".
      for (const char* piece : {"4\r\nslow\r\n", "5\r\n down\r\n", "0\r\n\r\n"}) {
        usleep(20'000);
        dovrik_loopback_send(fd, piece);
      }
      dovrik_loopback_linger(fd);
    });
    const client_t client(server), other(server);
    // In `shorter`, six bytes hold five characters and the terminator, so the text is expected as
    // "slow ".
    char error[4096], shorter[6];
    int wait = 0;
    const int rc = dovrik_http_stream(
        client, small_post,
        {.status = &status, .retry_after_secs = &wait, .error = error, .error_size = sizeof error},
        append, &body);
    dovrik_http_stream(other, small_post, {.error = shorter, .error_size = sizeof shorter}, append,
                       &body);
    dovrik_test_ok(rc == DOVRIK_ERR_HTTP_STATUS && status == 429 && wait == 7 &&
                       strcmp(error, "slow down") == 0 && strcmp(shorter, "slow ") == 0,
                   "the text of an error is complete or fills its buffer");
  }
}

int interrupted;

void waits() {
  const dovrik_arena_scope_t arena;
  const dovrik_loopback_t silent(dovrik_loopback_linger);
  {
    const client_t client(silent, 150);
    // The 150 ms were also set as a deadline. Without clearing it, the end of the wait could be
    // noted as DEADLINE instead of READ_IDLE.
    dovrik_http_set_deadline(client, 0);
    const int rc = dovrik_http_request(client, {}, arena, nullptr);
    const dovrik_http_timeout_t* timeout = dovrik_http_timeout_ctx(client);
    dovrik_test_ok(rc == DOVRIK_ERR_HTTP_TIMEOUT &&
                       timeout->type == DOVRIK_HTTP_TIMEOUT_READ_IDLE &&
                       timeout->configured_ms == 150 && timeout->port == silent.port(),
                   "a silent server times out");
  }
  {
    const dovrik_loopback_t trickling([](int fd) {
      dovrik_loopback_request(fd);
      dovrik_loopback_send(fd, "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n");
      // The peek gives 0 once the client has closed, and -1 while there is nothing to read, so the
      // loop runs until then. A chunk about every 20 ms keeps the silence far below the 5000 ms
      // and leaves it to the deadline to end the transfer.
      for (char byte; recv(fd, &byte, 1, MSG_PEEK | MSG_DONTWAIT) != 0; usleep(20'000))
        dovrik_loopback_send(fd, "1\r\nx\r\n");
    });
    client_t client(trickling, 5000);
    dovrik_http_set_deadline(client, 100);
    const int rc = dovrik_http_request(client, {}, arena, nullptr);
    dovrik_test_ok(rc == DOVRIK_ERR_HTTP_TIMEOUT &&
                       dovrik_http_timeout_ctx(client)->type == DOVRIK_HTTP_TIMEOUT_DEADLINE,
                   "a deadline ends a trickle");
    dovrik_http_close(client.conn);
    // Keeps the destructor from closing it a second time.
    client.conn = nullptr;
  }
  {
    interrupted = 0;
    const dovrik_interrupt_scope_t scope(&interrupted);
    // The tick raises the interrupt while the client waits, long before the 60 seconds of the
    // timeout are over.
    const client_t client(silent, 60'000, [] { dovrik_set_interrupted(1); });
    dovrik_test_ok(dovrik_http_request(client, {}, arena, nullptr) == DOVRIK_ERR_HTTP_INTERRUPTED,
                   "an interrupt ends the wait for an answer");
  }
  {
    // More than the socket buffers hold, to a server that never reads.
    const dovrik_loopback_t deaf(dovrik_loopback_ignore);
    // Static, so that the tick can reach it without a capture; it also outlives the connection, as
    // the flag must.
    static int cancel;
    const client_t client(deaf, 60'000, [] { dovrik_flag_set(&cancel, 1); });
    dovrik_http_set_cancel_flag(client, &cancel);
    const std::string body(32 << 20, 'b');
    dovrik_test_ok(
        dovrik_http_request(client, {.method = "POST", .body = body.data(), .len = body.size()},
                            arena, nullptr) == DOVRIK_ERR_HTTP_INTERRUPTED,
        "a cancel flag ends a stuck upload");
  }
}

void connections() {
  // Kept beyond the block: with its server gone, this is the closed port tried below.
  int port;
  {
    const dovrik_loopback_t server([](int) {});
    port = server.port();
    const client_t client(server);
    sockaddr_in peer{};
    socklen_t len = sizeof peer;
    dovrik_test_ok(dovrik_http_peer_addr(client, reinterpret_cast<sockaddr*>(&peer), &len) == 0 &&
                       peer.sin_family == AF_INET &&
                       ntohl(peer.sin_addr.s_addr) == INADDR_LOOPBACK &&
                       ntohs(peer.sin_port) == port,
                   "the peer's address");
  }
  dovrik_http_conn_t* conn = nullptr;
  const int closed = dovrik_http_connect("127.0.0.1", static_cast<uint16_t>(port), false, false,
                                         1000, nullptr, &conn, nullptr);
  // A line end in the host name is refused as a bad argument, and both failures have to leave conn
  // NULL.
  const int unsafe =
      dovrik_http_connect("127.0.0.1\r\n", 80, false, false, 1000, nullptr, &conn, nullptr);
  dovrik_test_ok(closed == DOVRIK_ERR_HTTP_CONNECT && unsafe == -EINVAL && !conn,
                 "closed ports and broken host names are refused");

  // Once its queue is full, a listener lets further connects go unanswered.
  const dovrik_fd_t listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t len = sizeof address;
  // Port 0 lets the system choose a free one, and getsockname then tells which.
  bind(listener.get(), reinterpret_cast<sockaddr*>(&address), len);
  getsockname(listener.get(), reinterpret_cast<sockaddr*>(&address), &len);
  // Nothing accepts here, so connections pile up in the shortest queue that can be asked for.
  listen(listener.get(), 0);
  std::vector<dovrik_http_conn_t*> queue;
  dovrik_http_timeout_t timeout{};
  int rc;
  // Connects succeed until the queue is full; the first that gets no answer ends the loop with a
  // timeout, and the limit of 10 stops it if that doesn't happen.
  do {
    rc = dovrik_http_connect("127.0.0.1", ntohs(address.sin_port), false, false, 150, nullptr,
                             &conn, &timeout);
    if (rc == 0) queue.push_back(conn);
  } while (rc == 0 && queue.size() < 10);
  interrupted = 0;
  const dovrik_interrupt_scope_t scope(&interrupted);
  // The queue is still full, so this connect hangs too, until its tick interrupts it.
  const int stopped = dovrik_http_connect(
      "127.0.0.1", ntohs(address.sin_port), false, false, 60'000, [] { dovrik_set_interrupted(1); },
      &conn, nullptr);
  for (dovrik_http_conn_t* one : queue) dovrik_http_close(one);
  dovrik_test_ok(rc == DOVRIK_ERR_HTTP_CONNECT_TIMEOUT && stopped == DOVRIK_ERR_HTTP_INTERRUPTED &&
                     timeout.type == DOVRIK_HTTP_TIMEOUT_CONNECT && timeout.configured_ms == 150,
                 "an unanswered connect ends in time or by an interrupt");
}

}  // namespace

int test_http() {
  // One number for each group, in the order of the calls; 18 is the rows of the table in
  // responses, and 10 includes the six refused requests.
  dovrik_test_plan(18 + 1 + 10 + 6 + 4 + 3);
  responses();
  endless_heads();
  requests();
  streams();
  waits();
  connections();
  return dovrik_test_done();
}

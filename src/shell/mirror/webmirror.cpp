/*
 * Copies terminal output to browsers and their keys back to the program. Output enters through
 * on_output() or a direct feed, is stamped with the terminal's size and lies in the ring, from
 * which each open stream reads on a server thread with a cursor of its own. Posted keys go through
 * take_input() into a non-blocking pipe, unless they were typed before the page had shown the
 * newest question. The routes all pass through guarded(), which checks origin and password first.
 * The standard streams are process-wide, so one global listener, under its own lock, says which
 * mirror they feed.
 */
#include "shell/mirror/webmirror.h"

#include <fcntl.h>
#include <poll.h>
#include <strings.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>
#include <utility>

#include "base/base64.h"
#include "base/io_interrupt.h"
#include "crypto/sha2.h"
#include "httpd/httpd.h"
#include "httpd/httpd_router.h"
#include "platform/shim.h"
#include "platform/thread.h"
#include "shell/mirror/login_guard.h"
#include "shell/mirror/output_ring.h"
#include "term/keys.h"
#include "term/terminal.h"

// Packs a size into one number, so that it can be atomic and serve as the ring's stamp. Rows and
// reserved rows must each fit in 16 bits; size_event() takes the parts out again.
static constexpr uint64_t size_of(int columns, int rows, int reserved_rows) {
  return uint64_t(columns) << 32 | uint64_t(rows) << 16 | uint64_t(reserved_rows);
}

struct dovrik_webmirror_t {
  dovrik_output_ring_t ring;
  std::mutex input_lock;
  dovrik_fd_t input_read, input_write;
  void (*on_interrupt)() = nullptr;
  std::string credentials;  // "user:password"
  dovrik_login_guard_t logins;
  std::atomic<unsigned> clients = 0;
  std::atomic<uint64_t> size = size_of(80, 24, 0);  // that output is drawn for
  std::atomic<uint64_t> asked = 0;                  // the end of the newest question in the ring
  int ambiguous_width = 1;
  FILE *saved_out = nullptr, *saved_err = nullptr;
  dovrik_httpd_router_t* router = nullptr;
  dovrik_httpd_t* server = nullptr;
  dovrik_thread_t thread = {};
};

namespace {

using request_t = const dovrik_httpd_request_t*;
using response_t = dovrik_httpd_response_t*;

// Every open page holds a thread; some must stay for the keys.
constexpr unsigned threads = 32, max_clients = threads - 4;
constexpr int input_patience_ms = 2000;

constexpr std::string_view page =
#include "webmirror_page.inc"
    ;

// By their hashes, so that the time tells neither where they differ nor how long ours is.
bool same_secret(std::string_view a, std::string_view b) {
  // 64 hex digits and the terminator, whatever the length of the secret.
  char hashes[2][65];
  dovrik_sha256_hex(a.data(), a.size(), hashes[0]);
  dovrik_sha256_hex(b.data(), b.size(), hashes[1]);
  // Being volatile, it keeps the loop from being cut short at the first difference.
  volatile uint8_t difference = 0;
  for (int i = 0; i < 64; i++) difference = difference | uint8_t(hashes[0][i] ^ hashes[1][i]);
  return difference == 0;
}

// 0, or the status that the request gets instead of an answer.
int refusal_of(dovrik_webmirror_t& mirror, request_t req) {
  const char* value = dovrik_httpd_request_header(req->head, "authorization");
  // The scheme's name may be in any case, but at least one blank must follow. A header without a
  // usable password is turned away before the guard is asked, so it costs no try.
  if (!value || strncasecmp(value, "Basic", 5) != 0 || !strspn(value + 5, " \t")) return 401;
  size_t length;
  const void* given =
      dovrik_base64_decode(req->arena, value + 5 + strspn(value + 5, " \t"), &length);
  if (!given) return 401;
  const char* address = req->client_address ?: "";
  if (!mirror.logins.admits(address, dovrik_platform_monotonic_ms())) return 429;
  // The decoded text is compared whole, as "user:password", so a colon within the password needs
  // no care.
  const bool is_right = same_secret({static_cast<const char*>(given), length}, mirror.credentials);
  mirror.logins.note(address, is_right);
  return is_right ? 0 : 401;
}

// A browser adds the stored credentials whichever site has it send the request.
bool is_from_elsewhere(request_t req) {
  const char* origin = dovrik_httpd_request_header(req->head, "origin");
  const char* host = dovrik_httpd_request_header(req->head, "host");
  // Without this header only the password decides.
  if (!origin) return false;
  const char* place = strstr(origin, "://");
  return !place || !host || strcasecmp(place + 3, host) != 0;
}

// Wraps a handler in the checks that all routes share. The router passes just one pointer, which
// carries the mirror, so the handler is a template argument. The origin comes first: a foreign
// request is refused without using up one of the address's tries.
template <int (*handler)(dovrik_webmirror_t&, request_t, response_t)>
int guarded(request_t req, response_t resp, void* user) {
  auto& mirror = *static_cast<dovrik_webmirror_t*>(user);
  if (is_from_elsewhere(req)) return dovrik_httpd_set_status(resp, 403);
  const int refusal = refusal_of(mirror, req);
  if (refusal == 0) return handler(mirror, req, resp);
  if (refusal == 429) {
    dovrik_httpd_respond_text(resp, 429, "Too many passwords at once. Try again in a second.\n");
    return dovrik_httpd_set_header(resp, "Retry-After", "1");
  }
  dovrik_httpd_respond_text(resp, 401, "Unauthorized — HTTP Basic Auth required.\n");
  return dovrik_httpd_set_header(resp, "WWW-Authenticate", "Basic realm=\"dovrik webmirror\"");
}

int send_page(dovrik_webmirror_t&, request_t, response_t resp) {
  dovrik_httpd_set_header(resp, "Content-Type", "text/html; charset=utf-8");
  // Inside another site's frame, the user's keys could be led here unawares.
  dovrik_httpd_set_header(resp, "X-Frame-Options", "DENY");
  return dovrik_httpd_set_body(resp, page.data(), page.size());
}

// Columns, rows, width of ambiguous characters, reserved rows: the default size gives "80,24,1,0"
// when that width is 1.
std::string size_event(const dovrik_webmirror_t& mirror, uint64_t size) {
  char text[80];
  snprintf(text, sizeof text, "event: size\ndata: %d,%d,%d,%d\n\n", int(size >> 32),
           int(size >> 16 & 0xFFFF), mirror.ambiguous_width, int(size & 0xFFFF));
  return text;
}

// Runs for as long as the page stays open and holds its server thread. It ends when a write fails,
// when the ring is closed and read to its end, or when there is no memory to encode with.
void stream_output(dovrik_webmirror_t& mirror, response_t resp) {
  const auto send = [&](const std::string& text) {
    return dovrik_httpd_stream_write(resp, text.data(), text.size()) == 0;
  };
  const dovrik_arena_scope_t arena;
  std::string bytes;
  // A new page starts at the oldest byte still there, so it can rebuild the screen and what
  // scrolled off it.
  uint64_t cursor = mirror.ring.cursor_begin(), size = 0, told = 0;
  for (bool sent = send(": dovrik term\n\n"); sent; dovrik_arena_reset(arena)) {
    // The first round doesn't wait, so that a page learns the size at once even if nothing has
    // been written.
    const int rc = mirror.ring.drain(&cursor, 16384, told ? 1000 : 0, &bytes, &size);
    const char* data = rc > 0 ? dovrik_base64_encode(arena, bytes.data(), bytes.size(), false) : "";
    if (rc < 0 || !data) return;
    // The stamp is 0 until the first feed; a real size never is, since its columns are at least 1.
    if (size == 0) size = mirror.size;
    // The size goes out only when it changes, and ahead of the bytes that were drawn for it.
    const std::string text = std::exchange(told, size) == size ? "" : size_event(mirror, size);
    // The id is the place after these bytes, the same count that take_input() compares with
    // `asked`. With nothing to show, a comment line goes out about once a second, which gives the
    // write a chance to fail when the page is gone.
    sent =
        send(text + (rc ? "id: " + std::to_string(cursor) + "\ndata: " + data : ": ping") + "\n\n");
  }
}

int send_stream(dovrik_webmirror_t& mirror, request_t, response_t resp) {
  // Counting and comparing in one atomic step keeps two requests from both taking the last place.
  // A refused one is counted too, so the decrement below serves both branches.
  if (++mirror.clients > max_clients) {
    dovrik_httpd_respond_text(resp, 503, "Too many viewers.\n");
  } else {
    dovrik_httpd_set_header(resp, "Content-Type", "text/event-stream");
    dovrik_httpd_set_header(resp, "Cache-Control", "no-cache");
    if (dovrik_httpd_stream_begin(resp) == 0) stream_output(mirror, resp);
  }
  mirror.clients--;
  return 0;
}

// The page tells how far it has shown the output: what was typed before the newest question stood
// there is dropped. One that still shows an earlier run may seem to be ahead.
int take_input(dovrik_webmirror_t& mirror, request_t req, response_t resp) {
  const uint64_t seen = strtoull(req->query ?: "", nullptr, 10);
  // With a question that ends at 10, a page at 9 hasn't shown it. One at 11, when the ring ends at
  // 10, counts places of another run. Without a query nothing is held back.
  const bool lags = req->query && (seen < mirror.asked || seen > mirror.ring.cursor_end());
  int status = 204;
  for (std::string_view keys(req->body, req->body_len); !keys.empty();) {
    // Splits the keys at each Ctrl-C. What was typed before it goes into the pipe before the
    // callback runs, and the callback runs even for a page that lags.
    const size_t end = keys.find('\3');
    const std::string_view typed = keys.substr(0, end);
    // The status changes only when a byte is really dropped, so a lone Ctrl-C from a lagging page
    // still gets 204.
    for (size_t i = 0; lags && i < typed.size(); i++, status = 409)
      dovrik_term_dropped(static_cast<unsigned char>(typed[i]));
    if (!lags && dovrik_webmirror_send_bytes(&mirror, typed, req->stop) != 0)
      return dovrik_httpd_set_status(resp, 503);
    if (end == keys.npos) break;
    if (mirror.on_interrupt) mirror.on_interrupt();
    keys.remove_prefix(end + 1);
  }
  return dovrik_httpd_set_status(resp, status);
}

// Another thread may be in the middle of a write when `stdout` is put back. So the streams that
// stood in are never closed, but kept for the next mirror.
FILE *g_tee_out, *g_tee_err;
// Held for the whole of a feed: once set_listener(nullptr) has returned, no writer is still using
// the mirror, and it may be freed. The ring's lock is taken inside this one, never the other way
// round.
std::mutex g_listener_lock;
dovrik_webmirror_t* g_listener;

void set_listener(dovrik_webmirror_t* mirror) {
  const std::lock_guard hold(g_listener_lock);
  g_listener = mirror;
}

void on_output(const char* data, size_t len, void*) {
  const std::lock_guard hold(g_listener_lock);
  if (!g_listener) return;
  // True on the main thread alone. Output of other threads is stamped with the size that was
  // measured last.
  if (gettid() == getpid())
    g_listener->size =
        size_of(dovrik_term_columns() ?: 80, dovrik_term_height(), dovrik_term_reserved_rows());
  dovrik_webmirror_feed(g_listener, {data, len});
}

// The server goes before the router that it dispatches to. The null left in `server` is what marks
// the mirror as not running.
void free_server(dovrik_webmirror_t* mirror) {
  dovrik_httpd_free(std::exchange(mirror->server, nullptr));
  dovrik_httpd_router_free(std::exchange(mirror->router, nullptr));
}

}  // namespace

dovrik_webmirror_t* dovrik_webmirror_alloc() {
  std::unique_ptr<dovrik_webmirror_t> mirror(new (std::nothrow) dovrik_webmirror_t);
  int ends[2];
  // Non-blocking at both ends: a reader finds out at once that nothing was typed, and a sender can
  // give up on a full pipe. Programs that are started don't inherit it.
  if (!mirror || pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return nullptr;
  mirror->input_read.reset(ends[0]);
  mirror->input_write.reset(ends[1]);
  mirror->ambiguous_width = dovrik_term_ambiguous_width();
  return mirror.release();
}

void dovrik_webmirror_free(dovrik_webmirror_t* mirror) {
  // A plain memset() just before the delete could be optimized away.
  if (mirror) explicit_bzero(mirror->credentials.data(), mirror->credentials.size());
  delete mirror;
}

int dovrik_webmirror_set_credentials(dovrik_webmirror_t* mirror, std::string_view user,
                                     std::string_view password) {
  // The search finds nothing in an empty text as in a blank one, so both are refused. The earlier
  // credentials then stay in force.
  const auto fits = [](std::string_view text, size_t most) {
    return text.size() <= most && text.find_first_not_of(" \t\n\v\f\r") != text.npos;
  };
  if (!fits(user, 63) || !fits(password, 127)) return -1;
  mirror->credentials.assign(user).append(":").append(password);
  return 0;
}

void dovrik_webmirror_set_interrupt_cb(dovrik_webmirror_t* mirror, void (*callback)()) {
  mirror->on_interrupt = callback;
}

int dovrik_webmirror_start(dovrik_webmirror_t* mirror, const char* bind_address, int port) {
  if (mirror->server || mirror->credentials.empty()) return -1;
  // Stopping closed the ring. Still closed, it would drop all output and send each new page away.
  mirror->ring.set_closed(false);
  dovrik_httpd_config_t config;
  dovrik_httpd_config_default(&config);
  config.bind_address = bind_address;
  config.port = port;
  config.threads = threads;
  dovrik_httpd_router_t* router = mirror->router = dovrik_httpd_router_alloc();
  const auto serve = [](void* server) -> void* {
    dovrik_httpd_run(static_cast<dovrik_httpd_t*>(server));
    return nullptr;
  };
  // Each step needs the one before. The thread comes last, so when any step fails nothing runs yet
  // that could use what is freed below.
  if (router &&
      dovrik_httpd_router_add(router, "GET", "/stream", 0, guarded<send_stream>, mirror) == 0 &&
      dovrik_httpd_router_add(router, "GET", "/", 0, guarded<send_page>, mirror) == 0 &&
      dovrik_httpd_router_add(router, "POST", "/input", 0, guarded<take_input>, mirror) == 0 &&
      (mirror->server = dovrik_httpd_alloc(&config, dovrik_httpd_router_dispatch, router)) &&
      dovrik_httpd_listen(mirror->server) == 0 &&
      dovrik_thread_create_helper(&mirror->thread, 0, serve, mirror->server) == 0)
    return 0;
  free_server(mirror);
  return -1;
}

void dovrik_webmirror_stop(dovrik_webmirror_t* mirror) {
  if (!mirror->server) return;
  dovrik_httpd_stop(mirror->server);
  // Wakes the streams that wait for output, so that they send what is left and end. Only after the
  // join is nobody inside the server, and it can be freed.
  mirror->ring.set_closed(true);
  dovrik_thread_join(mirror->thread, nullptr);
  free_server(mirror);
}

void dovrik_webmirror_tee_stdio(dovrik_webmirror_t* mirror) {
  if (mirror->saved_out) return;
  if (!g_tee_out) g_tee_out = dovrik_platform_fd_tee_open(STDOUT_FILENO, on_output, nullptr);
  if (!g_tee_err) g_tee_err = dovrik_platform_fd_tee_open(STDERR_FILENO, on_output, nullptr);
  if (!g_tee_out || !g_tee_err) return;
  // What is still buffered in the old streams goes out first, or it could appear after newer text.
  fflush(nullptr);
  // Set before the streams are exchanged, so that the first write to them already finds the
  // mirror.
  set_listener(mirror);
  dovrik_term_set_asked_hook([](bool asked) {
    const std::lock_guard hold(g_listener_lock);
    if (g_listener && asked) dovrik_webmirror_ask(g_listener);
    if (g_listener && !asked) g_listener->asked = 0;  // what is typed now is the next prompt
  });
  mirror->saved_out = std::exchange(stdout, g_tee_out);
  mirror->saved_err = std::exchange(stderr, g_tee_err);
  dovrik_term_set_tty_override(isatty(STDOUT_FILENO));  // these streams have no descriptor to ask
}

void dovrik_webmirror_untee_stdio(dovrik_webmirror_t* mirror) {
  if (!mirror->saved_out) return;
  dovrik_term_set_tty_override(0);
  stdout = std::exchange(mirror->saved_out, nullptr);
  stderr = std::exchange(mirror->saved_err, nullptr);
  set_listener(nullptr);
}

void dovrik_webmirror_feed(dovrik_webmirror_t* mirror, std::string_view bytes) {
  mirror->ring.feed(bytes, mirror->size);
}

void dovrik_webmirror_ask(dovrik_webmirror_t* mirror) {
  // A page must have shown everything up to here before its keys count as an answer.
  mirror->asked = mirror->ring.cursor_end();
}

void dovrik_webmirror_announce_shutdown(dovrik_webmirror_t* mirror, const char* message) {
  // Clears the screen and what scrolled off it, then goes to the top left. This has to come before
  // the stop, as a closed ring drops it.
  dovrik_webmirror_feed(
      mirror, "\x1b[2J\x1b[3J\x1b[H" + (message && *message ? message + std::string("\r\n") : ""));
}

int dovrik_webmirror_input_fd(const dovrik_webmirror_t* mirror) {
  return mirror->input_read.get();
}

int dovrik_webmirror_send_bytes(dovrik_webmirror_t* mirror, std::string_view bytes,
                                const int* stop) {
  if (bytes.empty()) return 0;
  int64_t deadline = dovrik_platform_monotonic_ms() + input_patience_ms;
  // Keeps the bytes of one call together, so that two pages can't mix their key sequences in the
  // pipe.
  const std::lock_guard hold(mirror->input_lock);
  while (!bytes.empty()) {
    if (const ssize_t n = write(mirror->input_write.get(), bytes.data(), bytes.size()); n > 0) {
      bytes.remove_prefix(n);
      // The patience begins anew with each piece taken: a slow reader is fine, only a standstill
      // ends the call.
      deadline = dovrik_platform_monotonic_ms() + input_patience_ms;
    } else if ((stop && dovrik_flag_get(stop)) || dovrik_platform_monotonic_ms() > deadline) {
      return -1;
    } else {
      // Waits in short steps, so that `stop` is noticed within about a tenth of a second.
      pollfd room = {mirror->input_write.get(), POLLOUT, 0};
      poll(&room, 1, 100);
    }
  }
  return 0;
}

int dovrik_webmirror_is_running(const dovrik_webmirror_t* mirror) {
  return mirror->server != nullptr;
}

unsigned dovrik_webmirror_port(const dovrik_webmirror_t* mirror) {
  return mirror->server ? dovrik_httpd_port(mirror->server) : 0;
}

unsigned dovrik_webmirror_client_count(const dovrik_webmirror_t* mirror) {
  return mirror->clients;
}

uint64_t dovrik_webmirror_overrun_count(dovrik_webmirror_t* mirror) {
  return mirror->ring.overrun_count();
}

/*
 * Turns a configuration and a request description into a reply in the caller's arena. One state
 * object carries the run: base URL, body and headers are prepared once, in that order, and nothing
 * is sent if one of them is refused. Each attempt then resets the reply, goes through the worker
 * pool or a connection of this thread, and lets the caller's callbacks judge the result before the
 * retry loop sees it. The words of the last failure stay in strings of the thread, which the next
 * exchange clears. The JSON variant only plugs a parser into the end callback, so errors reported
 * inside a 2xx answer are retried like others.
 */
#include "api/api_exchange.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "api/api_capability.h"
#include "api/api_error.h"
#include "api/api_failure.h"
#include "api/api_peer.h"
#include "api/api_retry.h"
#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "base/random.h"
#include "base/strutils.h"
#include "base/utf8.h"
#include "net/http_pool.h"
#include "net/tls.h"
#include "net/url.h"
#include "net/worker.h"
#include "platform/signals.h"
#include "platform/ui_hooks.h"
#include "term/foreign_text.h"
#include "term/output.h"

namespace {

constexpr size_t max_body = 32 << 20;
constexpr size_t max_auth_line = 8191;  // servers refuse longer header lines
// Ten minutes, used when the configured timeout is zero or negative.
constexpr int default_timeout_ms = 600000;
constexpr int reconnect_pause_ms = 1000;
constexpr size_t error_size = 4096;
constexpr const char* json_type = "application/json";
constexpr dovrik_api_reply_t no_reply = {0, 0, "", "", 0};

// A reply that arrives in pieces, NUL-terminated once it holds anything.
struct dovrik_api_body_buf_t {
  char* data;
  size_t len, cap;
};

// The buffer's length stays within the limit, so the subtraction can't wrap, while adding the two
// lengths first could.
int dovrik_api_body_collect(const void* data, size_t len, dovrik_api_body_buf_t* buf) {
  if (len > DOVRIK_API_MOST_REPLY - buf->len) return DOVRIK_ERR_HTTP_TOO_LARGE;
  // Equality grows too, which keeps a byte for the NUL. With 4095 bytes held in 4096, one more
  // byte asks for 4097 and gets 8192. Doubling keeps the copying low when many small pieces
  // arrive.
  if (buf->len + len >= buf->cap) {
    const size_t cap = std::bit_ceil(std::max<size_t>(buf->len + len + 1, 4096));
    // The old block stays in the buffer when realloc fails, so it is still freed with the call.
    char* grown = static_cast<char*>(realloc(buf->data, cap));
    if (!grown) return -ENOMEM;
    buf->data = grown;
    buf->cap = cap;
  }
  memcpy(buf->data + buf->len, data, len);
  buf->len += len;
  buf->data[buf->len] = '\0';
  return 0;
}

// One run of dovrik_api_exchange.
struct call_t {
  const dovrik_api_config_t* config;
  const dovrik_api_exchange_t* exchange;
  dovrik_arena_t* arena;
  dovrik_url_t url = {};  // the base URL
  std::string path = {};
  std::string headers = {};
  // Belongs to the caller or, after a refusal was answered with another form, to the arena. It is
  // not freed here.
  char* body = nullptr;
  size_t body_len = 0;
  int timeout_ms = 0;

  // Its body may point into the collected buffer, into the arena or at a constant. hand_out sorts
  // that out before the call ends.
  dovrik_api_reply_t reply = no_reply;
  // Keeps its memory from one attempt to the next; only the length is reset.
  dovrik_api_body_buf_t collected = {};
  dovrik_http_conn_t* conn = nullptr;  // of this thread, until its stream has told its end
  bool received = false;               // something of a 2xx body
  int refused = 0;                     // what ended the transfer from this side
  bool unreachable = false;            // the attempt got no connection of its own

  ~call_t() { free(collected.data); }
  int* cancel_flag() const {
    return config->cancel_flag ? config->cancel_flag : &dovrik_interrupted;
  }
  bool cancelled() const { return dovrik_flag_get(cancel_flag()) != 0; }
  dovrik_api_attempt_t attempt(int rc) const {
    return {config, exchange, url, path.c_str(), rc, reply, received};
  }
};

// Receives the pieces from both transports. The mark for received data is set before the piece is
// judged, so on_end also runs when the very first piece is refused.
int take_chunk(const void* data, size_t len, void* user) {
  call_t* call = static_cast<call_t*>(user);
  const dovrik_api_exchange_t* exchange = call->exchange;
  call->received = true;
  const int rc = exchange->on_chunk ? exchange->on_chunk(data, len, exchange->user)
                                    : dovrik_api_body_collect(data, len, &call->collected);
  // Kept apart from the transport's own result, so that run_attempt can return exactly this code.
  if (rc < 0) call->refused = rc;
  // Some servers leave the connection open after the end. The worker pool sees to that by itself.
  if (rc > 0 && call->conn)
    dovrik_http_set_deadline(std::exchange(call->conn, nullptr), DOVRIK_WORKER_REST_MS);
  return rc;
}

// A status only counts when the whole answer came with it.
int keep_error(call_t* call, int rc, const char* error) {
  // Without this, a stream that broke off after a status of 200 would look like an answer with
  // that status.
  if (rc != DOVRIK_ERR_HTTP_STATUS) call->reply.status = call->reply.retry_after_secs = 0;
  // The text lies in a stack buffer of the transport function, so it has to be copied before that
  // returns.
  const char* body = dovrik_arena_strdup(call->arena, error);
  call->reply.body = body ? body : "";
  call->reply.body_len = strlen(call->reply.body);
  return rc;
}

// --- Preparation ---

int dovrik_api_parse_base(call_t* call) {
  const char* base = call->config->api_base;
  if (dovrik_url_parse(base, &call->url) != 0) return DOVRIK_ERR_API_REQUEST;
  // No request line can hold these, however often it is tried.
  if (std::any_of(base, base + strlen(base),
                  [](unsigned char c) { return c <= 0x20 || c == 0x7f; }))
    return DOVRIK_ERR_API_REQUEST;
  // Only the TLS flag changes; host and port stay as they were parsed.
  if (call->config->no_tls) call->url.use_tls = 0;
  // A query, such as the API's version, belongs to each request; a fragment to none.
  std::string_view target = call->url.path;
  // The fragment goes first, since a question mark behind it starts no query. With the path
  // /v1/?v=2#top and the request /models, the steps give /v1/?v=2, then the prefix /v1 and the
  // query ?v=2, and at last /v1/models?v=2.
  target = target.substr(0, target.find('#'));
  std::string_view prefix = target.substr(0, target.find('?'));
  // Has to be cut off before the slashes are trimmed, because it is found by the prefix's full
  // length.
  const std::string_view query = target.substr(prefix.size());
  while (prefix.ends_with('/')) prefix.remove_suffix(1);
  call->path.append(prefix).append(call->exchange->path).append(query);
  return 0;
}

// A control character would let the key write headers of its own.
int dovrik_api_check_key(const char* key, bool silent) {
  // The parameter is unsigned because a byte from 0x80 on would be negative as a signed char and
  // count as a control character.
  const auto is_control = [](unsigned char c) { return c < 0x20 || c == 0x7f; };
  // A missing key passes as an empty one: servers without authorization are allowed.
  const std::string_view text = key ? key : "";
  const auto found = std::find_if(text.begin(), text.end(), is_control);
  if (found == text.end()) return 0;
  if (!silent)
    dovrik_out_printf(stderr,
                      "[api] api_key contains a control character (0x%02x). Edit "
                      "~/.config/dovrik/config or run 'dovrik setup' to reconfigure.\n",
                      static_cast<unsigned char>(*found));
  return DOVRIK_ERR_API_AUTH;
}

// A line break inside a name or value would end the header line early and begin another. The
// argument must not be NULL.
bool dovrik_api_has_crlf(const char* s) {
  return strpbrk(s, "\r\n") != nullptr;
}

// Runs once for an exchange, so its repeated attempts share all headers, the request id included.
// Each line brings its own CRLF.
int make_headers(call_t* call) {
  const dovrik_api_config_t* config = call->config;
  const bool silent = call->exchange->persistence == DOVRIK_API_SILENT;
  if (const int rc = dovrik_api_check_key(config->api_key, silent)) return rc;
  std::string& out = call->headers;
  if (dovrik_is_set(config->api_key)) {
    out = std::string("Authorization: Bearer ") + config->api_key + "\r\n";
    // The limit covers the whole line. The text around the key takes 24 bytes with the CRLF, so a
    // key of 8167 bytes still fits and one of 8168 does not.
    if (out.size() > max_auth_line) {
      if (!silent) dovrik_out_printf(stderr, "[api] api_key too long for header buffer.\n");
      return DOVRIK_ERR_API_AUTH;
    }
  }
  out += "User-Agent: dovrik/0.1\r\n";

  const char* name = config->client_header_name;
  const char* value = config->client_header_value;
  // An empty value still sends the header; a NULL one leaves it out.
  if (call->exchange->client_header && dovrik_is_set(name) && value) {
    if (dovrik_api_has_crlf(name) || dovrik_api_has_crlf(value))
      dovrik_out_printf(stderr, "[api] client_header contains CR/LF, skipped.\n");
    else
      out += std::string(name) + ": " + value + "\r\n";
  }
  name = config->request_id_header_name;
  if (call->exchange->request_id && dovrik_is_set(name)) {
    // Eight digits and the NUL.
    char id[9];
    dovrik_random_id_hex(id, 8);
    if (dovrik_api_has_crlf(name))
      dovrik_out_printf(stderr, "[api] request_id_header_name contains CR/LF, skipped.\n");
    else
      out += std::string(name) + ": " + id + "\r\n";
  }
  return 0;
}

// Servers answer a body that is no JSON with riddles, so the fault is named here.
void check_control_chars(const char* body, size_t len) {
  // This only warns; the body is sent either way. The quick scan comes first so that the full JSON
  // check is spent only on bodies with a suspicious byte. Line breaks and tabs between values pass
  // that check, inside a string they don't.
  const char* const end = body + len;
  const char* at =
      std::find_if(body, end, [](char c) { return static_cast<unsigned char>(c) < 0x20; });
  if (at == end || dovrik_json_is_valid({body, len})) return;  // blanks between values are fine
  // Shows up to 32 bytes before the character and 32 from it on, cut at both ends of the body. For
  // offset 10 in a body of 100 bytes that is the first 42.
  const char* from = at - std::min<ptrdiff_t>(at - body, 32);
  dovrik_out_printf(
      stderr,
      "[api] BUG: unescaped control char 0x%02x at request body offset %zu; context: %.*s\n",
      static_cast<unsigned char>(*at), static_cast<size_t>(at - body),
      static_cast<int>(std::min<ptrdiff_t>(end - from, at - from + 32)), from);
}

// Also runs on a body that on_refusal supplies, so a replacement meets the same repair and size
// limit as the first one.
int prepare_body(call_t* call) {
  char* body = call->body;
  if (!body) return 0;
  // The repair comes before the size check and gives the length that is sent.
  call->body_len = dovrik_utf8_mask(body);
  if (call->body_len > max_body) return DOVRIK_ERR_API_BODY_TOO_LARGE;
  check_control_chars(body, call->body_len);
  return 0;
}

// --- Transports: run one attempt, fill in the reply and return the HTTP client's result ---

int run_direct(call_t* call);

int run_on_worker(call_t* call) {
  const dovrik_api_config_t* config = call->config;
  const dovrik_url_t& url = call->url;
  const char* body = call->body;
  const char* path = call->path.c_str();
  const char* headers = call->headers.c_str();
  const uint64_t task =
      body ? dovrik_worker_submit_post_stream(config->worker_pool, url.host, url.port, url.use_tls,
                                              config->insecure, call->timeout_ms, path, json_type,
                                              body, call->body_len, headers, call->cancel_flag())
           : dovrik_worker_submit_get_stream(config->worker_pool, url.host, url.port, url.use_tls,
                                             config->insecure, call->timeout_ms, path, headers,
                                             call->cancel_flag());
  // The request is not lost then: it runs on this thread instead, with the same state.
  if (task == DOVRIK_WORKER_TASK_INVALID) return run_direct(call);  // the system gives no thread

  dovrik_api_reply_t* reply = &call->reply;
  char error[error_size] = "";
  int rc = 0;
  // A failed wait is told apart from a failed request, whose result arrives in rc.
  if (dovrik_worker_await(config->worker_pool, task, take_chunk, call, &reply->status, &rc,
                          &reply->retry_after_secs, error, sizeof error) != 0)
    return DOVRIK_ERR_API_REQUEST;
  if (rc != 0) return keep_error(call, rc, error);
  // The buffer may still hold bytes of an earlier attempt. With a length of 0 the reply keeps its
  // empty body instead of pointing at them.
  if (call->collected.len > 0) {
    reply->body = call->collected.data;
    reply->body_len = call->collected.len;
  }
  return 0;
}

// A connection for one attempt: from the connection pool, or opened and closed again.
class connection_t {
 public:
  // Check the error member before using the connection: the constructor reports failure only
  // there.
  explicit connection_t(const call_t& call)
      : pool_(call.exchange->keep_alive ? call.config->http_pool : nullptr) {
    const dovrik_url_t& url = call.url;
    const bool insecure = call.config->insecure;
    if (pool_) {
      conn_ = dovrik_http_pool_checkout(pool_, url.host, url.port, url.use_tls, insecure,
                                        call.timeout_ms, dovrik_platform_ui_poll, &error);
    } else {
      error = dovrik_http_connect(url.host, url.port, url.use_tls, insecure, call.timeout_ms,
                                  dovrik_platform_ui_poll, &conn_, nullptr);
    }
  }
  ~connection_t() {
    if (pool_ && conn_)
      dovrik_http_pool_return(pool_, conn_);
    else
      dovrik_http_close(conn_);
  }
  // A copy would return or close the same connection twice.
  connection_t(const connection_t&) = delete;
  connection_t& operator=(const connection_t&) = delete;
  operator dovrik_http_conn_t*() const { return conn_; }

  int error = 0;

 private:
  // NULL means that the connection is closed at the end instead of going back to a pool.
  dovrik_http_pool_t* pool_;
  dovrik_http_conn_t* conn_ = nullptr;
};

// The result only borrows the body and the strings of the call, so these must stay unchanged while
// the request runs.
dovrik_http_request_t request_of(const call_t* call) {
  const dovrik_api_exchange_t* exchange = call->exchange;
  // Form parts make a POST as well, but get no content type here.
  return {.method = call->body || exchange->parts ? "POST" : "GET",
          .path = call->path.c_str(),
          .content_type = call->body ? json_type : nullptr,
          .body = call->body,
          .len = call->body_len,
          .parts = exchange->parts,
          .part_count = exchange->part_count,
          .extra_headers = call->headers.c_str(),
          .progress = exchange->progress,
          .progress_user = exchange->progress_user};
}

int stream_direct(call_t* call, dovrik_http_conn_t* conn) {
  char error[error_size] = "";
  // Lets take_chunk shorten the deadline while the stream still runs.
  call->conn = conn;
  const int rc = dovrik_http_stream(conn, request_of(call),
                                    {.status = &call->reply.status,
                                     .retry_after_secs = &call->reply.retry_after_secs,
                                     .error = error,
                                     .error_size = sizeof error},
                                    take_chunk, call);
  // On success the reply's body stays empty, as its pieces went to on_chunk.
  return rc == 0 ? 0 : keep_error(call, rc, error);
}

int ask_direct(call_t* call, dovrik_http_conn_t* conn) {
  dovrik_http_response_t response = {};
  const int rc = dovrik_http_request(conn, request_of(call), call->arena, &response);
  // Such a failure brought no whole answer, so the reply stays as it was reset, with status 0.
  if (rc != 0 && rc != DOVRIK_ERR_HTTP_STATUS) return rc;
  call->reply = {response.status, response.retry_after_secs,
                 response.content_type ? response.content_type : "",
                 response.body ? response.body : "", response.body_len};
  return rc;
}

// A stale connection is replaced at once, without counting as an attempt for the retry logic. The
// old one is given up at the end of the loop's body, before the next is made.
int run_direct(call_t* call) {
  for (;;) {
    const connection_t conn(*call);
    call->unreachable = conn.error != 0;
    if (call->unreachable) return conn.error;
    const int rc = call->exchange->on_chunk ? stream_direct(call, conn) : ask_direct(call, conn);
    if (!dovrik_http_is_stale(conn)) return rc;
  }
}

bool uses_worker(const call_t& call) {
  const dovrik_api_exchange_t* exchange = call.exchange;
  // The worker's submit functions take neither a progress callback nor form parts, so both keep a
  // request on this thread.
  return call.config->worker_pool && !exchange->direct && !exchange->progress && !exchange->parts;
}

// A server may quote the key that it refuses, and what it says is shown to the user.
void hide_key(call_t* call) {
  constexpr size_t least_secret = 8;  // shorter ones are dummies such as "none"
  const std::string_view key = call->config->api_key ?: "", mask = "[key]";
  // Searching first saves the copy in the usual case. The key comes from a C string, so its data
  // ends with a NUL as strstr needs.
  if (key.size() < least_secret || !strstr(call->reply.body, key.data())) return;
  std::string body = call->reply.body;
  // The search goes on behind the mask: a key found at offset 10 becomes five characters, and the
  // next look starts at 15.
  for (size_t at = 0; (at = body.find(key, at)) != body.npos; at += mask.size())
    body.replace(at, key.size(), mask);
  // If the copy fails, the body is dropped rather than kept with the key in it.
  call->reply.body = dovrik_arena_strdup(call->arena, body.c_str()) ?: "";
  call->reply.body_len = strlen(call->reply.body);
}

int run_attempt(call_t* call) {
  const dovrik_api_exchange_t* exchange = call->exchange;
  // Everything that an attempt leaves behind is reset here, so what is reported and returned
  // belongs to the last one.
  call->reply = no_reply;
  call->collected.len = 0;
  call->received = false;
  call->refused = 0;
  call->unreachable = false;
  if (call->cancelled()) return DOVRIK_ERR_API_INTERRUPTED;
  if (const int rc = exchange->on_begin ? exchange->on_begin(exchange->user) : 0) return rc;
  int rc = uses_worker(*call) ? run_on_worker(call) : run_direct(call);
  // The transport may describe the stop in its own terms; the code that caused it counts.
  if (call->refused) rc = call->refused;
  // Skipped when the attempt failed before any 2xx data came. The callback may turn a success into
  // an error status, or accept a broken transfer by returning 0.
  if (exchange->on_end && (rc == 0 || call->received))
    rc = exchange->on_end(rc, &call->reply, exchange->user);
  // Comes after on_end, so that an error which that found inside a 2xx body is masked too.
  if (rc == DOVRIK_ERR_HTTP_STATUS) hide_key(call);
  return rc;
}

int run_once(call_t* call) {
  const int rc = run_attempt(call);
  if (call->exchange->persistence == DOVRIK_API_SILENT) return rc;
  // After a cancellation the failure is only its consequence, so no error body is shown.
  if (rc != 0 && call->cancelled()) return DOVRIK_ERR_API_INTERRUPTED;
  if (rc != DOVRIK_ERR_HTTP_STATUS) return rc;
  const int code = dovrik_api_classify_error(call->reply.status, call->reply.body);
  dovrik_api_show_error_body(code, call->reply.status, call->reply.body, nullptr);
  return code;
}

// One pair for each thread, so exchanges that run side by side don't mix their messages.
thread_local std::string last_failure, last_words;

// Sends another form of the request where the server's refusal asks for one.
bool asks_otherwise(call_t* call) {
  const dovrik_api_exchange_t* exchange = call->exchange;
  const dovrik_api_reply_t& reply = call->reply;
  // Other kinds of error, such as a refused key, are not cured by another body.
  if (!exchange->on_refusal ||
      dovrik_api_classify_error(reply.status, reply.body) != DOVRIK_ERR_API_INVALID_REQUEST)
    return false;
  char* body = exchange->on_refusal(&reply, call->body, call->arena, exchange->user);
  if (!body) return false;
  call->body = body;
  return prepare_body(call) == 0;
}

// The refusal may name the window. One that is smaller than what was answered before is no window.
void learn_window(const call_t& call) {
  const char* model = call.exchange->model;
  const int known = model ? 0 : dovrik_api_peer_largest(dovrik_api_peer_name(call.config));
  dovrik_api_caps_learn_context(model ? model : call.config->model, call.reply.body, known);
}

int run_with_retries(call_t* call) {
  // Passed by address to the retry decision, which can use it up. At 0, report_answer is told that
  // no such retry is left.
  int auth_retries_left = 1;
  for (int attempt = 0;; attempt++) {
    const int rc = run_attempt(call);
    // Only run_direct sets this flag. The first failure waits a second and tries again; a later
    // one ends the run. A certificate that fails verification is not tried again here but goes on
    // to the reports below.
    if (call->unreachable && rc != DOVRIK_ERR_TLS_VERIFY && !call->cancelled()) {
      if (attempt > 0) return rc;
      dovrik_api_sleep_ms(reconnect_pause_ms);
      continue;
    }
    // What only the user can set right comes first: another request would only hide it.
    const dovrik_api_attempt_t made = call->attempt(rc);
    if (const int code = dovrik_api_failure_report_answer(made, auth_retries_left == 0))
      return code;
    if (rc == DOVRIK_ERR_HTTP_STATUS && !call->cancelled() && asks_otherwise(call)) {
      // Cancels the loop's increment, so another form of the request uses up no attempt: 0 becomes
      // -1 and then 0 again. on_refusal therefore has to return NULL once it has no other form to
      // offer.
      attempt--;
      continue;
    }
    if (attempt == 0 && !call->cancelled())
      if (const int code = dovrik_api_failure_report_tls(made)) return code;
    const dovrik_api_reply_t& reply = call->reply;
    dovrik_api_retry_decision_t decision;
    dovrik_api_retry_decide(rc, reply.status, reply.retry_after_secs, reply.body, attempt,
                            call->cancelled(), &auth_retries_left, &decision);
    // Done before the decision is applied, so the window is learned even when the request is given
    // up.
    if (decision.code == DOVRIK_ERR_API_CONTEXT_OVERFLOW) learn_window(*call);
    const dovrik_api_retry_result_t result =
        dovrik_api_retry_apply(&decision, reply.status, reply.body, call->body);
    if (result.action != DOVRIK_API_AGAIN) return result.code;
  }
}

int run(call_t* call) {
  const dovrik_api_persistence_t persistence = call->exchange->persistence;
  if (const int rc = dovrik_api_parse_base(call)) {
    if (persistence != DOVRIK_API_SILENT) dovrik_api_failure_report_base(call->config->api_base);
    return rc;
  }
  if (const int rc = prepare_body(call)) return rc;
  if (const int rc = make_headers(call)) return rc;
  call->timeout_ms = call->config->timeout_ms > 0 ? call->config->timeout_ms : default_timeout_ms;
  const int rc = persistence == DOVRIK_API_RETRY ? run_with_retries(call) : run_once(call);
  if (persistence == DOVRIK_API_SILENT) return rc;
  // Asked once, after all attempts. An empty text leaves the last failure alone, and a reply with
  // a status overwrites it later in dovrik_api_exchange.
  if (const std::string why = dovrik_api_failure_report_unreachable(call->attempt(rc));
      !why.empty())
    last_failure = "the server can't be reached: " + why;
  return rc;
}

// What was collected dies with the call.
int hand_out(const call_t& call, int rc, dovrik_api_reply_t* reply) {
  *reply = call.reply;
  // Comparing the pointers tells whether the body lies in the buffer that is freed with the call.
  // Other bodies can be passed on as they are.
  if (reply->body != call.collected.data) return rc;
  char* const body = static_cast<char*>(dovrik_arena_push(call.arena, reply->body_len + 1));
  if (!body) {
    *reply = no_reply;
    // An earlier failure outranks the missing memory, but a success without its body can't be
    // reported as one.
    return rc != 0 ? rc : int{DOVRIK_ERR_API_REQUEST};
  }
  memcpy(body, call.collected.data, reply->body_len + 1);
  reply->body = body;
  return rc;
}

// Under whichever name, and as a number or a text. Without one it is the server's failure, but for
// a wrong path, which some servers answer with status 200.
int status_of(const dovrik_json_t* error, const dovrik_json_t* root) {
  // The error object is asked before the root, and the first value from 400 to 599 wins. In an
  // error with code "rate_limit" and status 429, the text converts to 0 and is passed over, and
  // 429 is returned.
  for (const dovrik_json_t* object : {error, root})
    for (const char* key : {"code", "http_status_code", "status_code", "status"}) {
      const dovrik_json_t* value = dovrik_json_object_get(object, key);
      const int64_t code = dovrik_json_int(value, atoi(dovrik_json_str(value, "")));
      if (code >= 400 && code <= 599) return static_cast<int>(code);
    }
  return strcasestr(dovrik_json_str(error, ""), "unexpected endpoint") ? 200 : 500;
}

}  // namespace

int dovrik_api_exchange(const dovrik_api_config_t* config, const dovrik_api_exchange_t* exchange,
                        dovrik_arena_t* arena, dovrik_api_reply_t* reply) {
  // Another form of the request replaces only the pointer in the call; the caller's exchange keeps
  // its own.
  call_t call = {.config = config, .exchange = exchange, .arena = arena, .body = exchange->body};
  dovrik_interrupt_register(call.cancel_flag());
  last_failure.clear();
  last_words.clear();
  const int rc = run(&call);
  // The status may even be 200, when on_end rejected what the answer held. Without a status, the
  // text that run stored stays.
  if (rc != 0 && call.reply.status != 0) {
    // The server's words pass the filter for foreign text before they are kept for display.
    last_words = dovrik_text_filtered(dovrik_api_error_sentence(call.reply.body ?: ""), false);
    last_failure = "HTTP " + std::to_string(call.reply.status) + ": " + last_words;
  }
  return reply ? hand_out(call, rc, reply) : rc;
}

// The pointer leads into this thread's string, so copy the text if it has to outlast the thread's
// next exchange.
const char* dovrik_api_last_failure() {
  return last_failure.c_str();
}

const char* dovrik_api_last_words() {
  return last_words.c_str();
}

// The description is taken by value because user and on_end are replaced. Its other callbacks
// would get the reader as their user too, so they can't count on their own. on_chunk must stay
// unset, or the body to parse would be empty.
int dovrik_api_exchange_json(const dovrik_api_config_t* config, dovrik_api_exchange_t exchange,
                             const std::function<int(const dovrik_json_t* root)>& read) {
  // Tree and body die with this arena on return, so read has to copy what it wants to keep.
  const dovrik_arena_scope_t scratch;
  if (!scratch) return DOVRIK_ERR_API_REQUEST;
  struct reader_t {
    const std::function<int(const dovrik_json_t* root)>& read;
    dovrik_arena_t* arena;
  } reader = {read, scratch};
  exchange.user = &reader;
  // A lambda without captures converts to the plain function pointer needed here; its state comes
  // in through user.
  exchange.on_end = [](int rc, dovrik_api_reply_t* reply, void* user) -> int {
    if (rc != 0) return rc;
    const auto& [read, arena] = *static_cast<const reader_t*>(user);
    dovrik_json_t* root;
    if (dovrik_json_parse({reply->body, reply->body_len}, arena, &root) != 0)
      return DOVRIK_ERR_API_PARSE;
    rc = read(root);
    // Looked at only when read misses what it needs. An answer that read accepts stays a success,
    // whatever else it contains.
    if (rc == DOVRIK_ERR_API_PARSE && dovrik_api_reply_error(root, arena, reply) != 0)
      return DOVRIK_ERR_HTTP_STATUS;
    return rc;
  };
  return dovrik_api_exchange(config, &exchange, scratch, nullptr);
}

int dovrik_api_reply_error(const dovrik_json_t* root, dovrik_arena_t* arena,
                           dovrik_api_reply_t* reply) {
  // Some answers wrap the report in an array of one element. The root must not be NULL.
  if (root->type == DOVRIK_JSON_ARRAY && root->array.count == 1) root = root->array.items;
  const dovrik_json_t* error = dovrik_json_object_get(root, "error");
  // An error member that is null counts as absent here. If the nested response has none either,
  // the pointer becomes NULL and the places below are searched.
  if (!error || error->type == DOVRIK_JSON_NULL)
    error = dovrik_json_object_get(dovrik_json_object_get(root, "response"), "error");
  if (!error) error = dovrik_json_object_get(dovrik_json_object_get(root, "x_groq"), "error");
  if (!error)  // gateways put the failure of the server behind them into the choice
    error = dovrik_json_object_get(
        dovrik_json_array_get(dovrik_json_object_get(root, "choices"), 0), "error");
  // Here the root itself is the report. One with object "error" and code 404 becomes the error,
  // and status_of then finds 404 in it.
  for (const char* key : {"type", "object"})
    if (strcmp(dovrik_json_str(dovrik_json_object_get(root, key), ""), "error") == 0 && !error)
      error = root;
  // Values such as false or a number are no report.
  if (!error || (error->type != DOVRIK_JSON_OBJECT && error->type != DOVRIK_JSON_STRING)) return 0;
  if (!reply) return DOVRIK_ERR_HTTP_STATUS;

  // The error is wrapped anew, so the reply's body has the same outer form wherever the error was
  // found.
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_begin_object(w);
  dovrik_json_buf_key(w, "error");
  dovrik_json_buf_value(w, error);
  dovrik_json_buf_end_object(w);
  // If the text can't be built, the body is empty but the status still tells of the failure.
  const char* text = dovrik_json_buf_finish(w);
  *reply = {.status = status_of(error, root),
            .retry_after_secs = 0,
            .content_type = json_type,
            .body = text ? text : "",
            .body_len = text ? strlen(text) : 0};
  return DOVRIK_ERR_HTTP_STATUS;
}

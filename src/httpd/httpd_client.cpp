/*
 * Takes one connection through its requests as a state machine: step runs the method that state_
 * points to, which does one piece of work and may pick the next. A request goes through read_head,
 * begin_body, read_body and answer; what was queued leaves through send, which goes on to
 * after_sending_, for instance await_request for the next head, or hang_up and drain. refuse cuts
 * in with an error answer and ends the connection. The phases set their deadline with allow, and
 * the states that wait compare it through is_late.
 */
#include "httpd/httpd_client.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "base/io_interrupt.h"
#include "platform/shim.h"

namespace {

using client_t = dovrik_httpd_client_t;

// For the whole of drain, which does not renew it: a client that keeps sending is cut off after a
// second.
constexpr int drain_ms = 1000;

// Judged after decoding, so that no spelling hides a step upward.
bool is_safe(std::string_view path, std::string_view target) {
  // "/a/%2e%2e/b" arrives here as "/a/../b" and is refused, while "/..a" passes. A %00 has to be
  // looked for in the target, since once decoded it would end the C string and hide what follows.
  return path.starts_with('/') && path.find("/../") == path.npos && !path.ends_with("/..") &&
         target.find("%00") == target.npos;
}

// Takes out the steps that lead nowhere, or "//app" and "/./app" would get past a route for "/app".
void squeeze(char* path) {
  char* to = path;
  for (const char* from = path; *from; from++) {
    // "/a/./b//c" becomes "/a/b/c". Only the slash and the dot are skipped, so the slash behind
    // them is judged in its own turn and "/././" shrinks to "/" as well. A "/." at the very end
    // stays.
    if (*from == '/' && from[1] == '.' && from[2] == '/') {
      from++;
    } else if (*from != '/' || from[1] != '/') {
      *to++ = *from;
    }
  }
  *to = '\0';
}

}  // namespace

client_t::dovrik_httpd_client_t(const dovrik_httpd_site_t& site, int socket, std::string address)
    : conn(socket, &site.stop),
      site_(site),
      address_(std::move(address)),
      buffer_(new (std::nothrow) char[site.config.limits.max_head_bytes]) {
  allow(site.config.timeout_ms);
}

client_t::step_t client_t::step() {
  return arena_ && buffer_ && !dovrik_flag_get(&site_.stop) ? (this->*state_)() : done;
}

client_t::step_t client_t::read_head() {
  const dovrik_httpd_config_t& config = site_.config;
  const int parsed =
      dovrik_httpd_parse_request(buffer_.get(), buffered_, arena_, &config.limits, &head_);
  if (parsed == DOVRIK_HTTPD_PARSE_OK) return begin_body();
  if (parsed == DOVRIK_HTTPD_PARSE_ERROR) return refuse(head_.status);
  const ssize_t got = conn.read(&buffer_[buffered_], config.limits.max_head_bytes - buffered_);
  // A late client gets a 408 if it sent part of a head; a connection that stayed silent is closed
  // without an answer.
  if (got == -EAGAIN) return !is_late() ? waits : buffered_ ? refuse(408) : done;
  if (got <= 0) return done;
  if (buffered_ == 0) allow(config.timeout_ms);  // once, or a trickle could go on for days
  buffered_ += got;
  return goes_on;
}

client_t::step_t client_t::begin_body() {
  if (head_.chunked) return refuse(501);
  if (head_.content_length > site_.config.max_body_bytes) return refuse(413);
  body_ = static_cast<char*>(dovrik_arena_push(arena_, head_.content_length));
  if (head_.content_length && !body_) return refuse(500);
  // The buffer may hold less than the body or more. With a head of 100 bytes and a body of 50, 130
  // buffered bytes leave 20 for read_body to fetch; 200 give the whole body, and consume keeps the
  // other 50 for the next request.
  body_len_ = std::min<size_t>(head_.content_length, buffered_ - head_.head_len);
  std::copy_n(&buffer_[head_.head_len], body_len_, body_);
  consume(head_.head_len + body_len_);
  if (body_len_ < head_.content_length && head_.http_minor == 1 &&
      dovrik_httpd_token_list_has(dovrik_httpd_request_header(&head_, "Expect"), "100-continue"))
    conn.queue({"HTTP/1.1 100 Continue\r\n\r\n"});
  return send_then(&client_t::await_body);
}

client_t::step_t client_t::await_body() {
  allow(site_.config.timeout_ms);
  state_ = &client_t::read_body;
  return read_body();
}

client_t::step_t client_t::read_body() {
  if (body_len_ == head_.content_length) return answer();
  const ssize_t got = conn.read(body_ + body_len_, head_.content_length - body_len_);
  if (got <= 0) return got == -EAGAIN && !is_late() ? waits : done;
  body_len_ += got;
  allow(site_.config.timeout_ms);
  return goes_on;
}

client_t::step_t client_t::answer() {
  const char* mark = strchrnul(head_.target, '?');
  char* path = dovrik_httpd_url_decode(arena_, head_.target, mark - head_.target);
  if (!path) return refuse(500);
  if (!is_safe(path, head_.target)) return refuse(400);
  squeeze(path);
  const dovrik_httpd_request_t request = {
      .method = head_.method,
      .path = path,
      .query = *mark ? mark + 1 : nullptr,
      .target = head_.target,
      .http_minor = head_.http_minor,
      .body = body_,
      .body_len = body_len_,
      .head = &head_,
      .client_address = address_.empty() ? nullptr : address_.c_str(),
      .arena = arena_,
      .stop = &site_.stop,
      .server_name = site_.config.bind_address,
      .server_port = site_.config.port,
  };
  // Counted before keeps_alive looks, so that with max_requests at 1 the first answer is already
  // the last.
  answered_++;
  const bool keep_alive = keeps_alive();
  dovrik_httpd_response_t response = fresh_response(200);
  // Settled before the handler runs, because a streamed head goes out during that call. HTTP/1.0
  // knows no chunks, so there the end of the connection marks the end of a streamed body.
  response.chunked = keep_alive && head_.http_minor == 1;
  response.head_only = dovrik_httpd_strieq(head_.method, "HEAD");

  if (site_.handler(&request, &response, site_.user) < 0) {
    if (response.streaming) {
      if (!response.chunked) conn.reset();  // nothing else tells this cut body from a whole one
      return send_then(&client_t::hang_up);
    }
    response = fresh_response(500);
  }
  if (!dovrik_httpd_response_finish(&response, keep_alive)) return done;
  const bool stays = response.streaming ? response.chunked : keep_alive;
  dovrik_arena_reset(arena_);
  return send_then(stays ? &client_t::await_request : &client_t::hang_up);
}

client_t::step_t client_t::refuse(int status) {
  dovrik_httpd_response_t response = fresh_response(status);
  dovrik_httpd_response_finish(&response, false);
  return send_then(&client_t::hang_up);
}

// Sends at once; with nothing queued, as when no 100 Continue is due, the same step goes straight
// on to `next`.
client_t::step_t client_t::send_then(state_t next) {
  after_sending_ = next;
  state_ = &client_t::send;
  allow(DOVRIK_HTTPD_STALL_MS);
  return send();
}

client_t::step_t client_t::send() {
  const int rc = conn.send_some();
  if (rc != 0) return rc == -EAGAIN && !is_late() ? waits : done;
  if (!conn.has_queued()) return (this->*after_sending_)();
  allow(DOVRIK_HTTPD_STALL_MS);
  return goes_on;
}

client_t::step_t client_t::await_request() {
  // Bytes left in the buffer are the beginning of a request, and read_head renews the deadline
  // only while the buffer is empty, so their time has to start here.
  allow(buffered_ ? site_.config.timeout_ms : site_.config.keepalive_timeout_ms);
  state_ = &client_t::read_head;
  return goes_on;
}

// Closing with input unread would reset the connection, and the client might lose its answer.
client_t::step_t client_t::hang_up() {
  conn.end_writing();
  allow(drain_ms);
  state_ = &client_t::drain;
  return goes_on;
}

client_t::step_t client_t::drain() {
  const ssize_t got = recv(conn.socket, buffer_.get(), site_.config.limits.max_head_bytes, 0);
  if (got == 0 || (got < 0 && errno != EAGAIN) || is_late()) return done;
  return got > 0 ? goes_on : waits;
}

void client_t::consume(size_t n) {
  buffered_ -= n;
  memmove(buffer_.get(), buffer_.get() + n, buffered_);
}

void client_t::allow(int ms) {
  deadline_ms_ = dovrik_platform_monotonic_ms() + ms;
}

bool client_t::is_late() const {
  return dovrik_platform_monotonic_ms() >= deadline_ms_;
}

bool client_t::keeps_alive() const {
  const dovrik_httpd_config_t& config = site_.config;
  if (config.keepalive_timeout_ms <= 0 || dovrik_flag_get(&site_.stop) ||
      (config.max_requests > 0 && answered_ >= config.max_requests))
    return false;
  const char* wish = dovrik_httpd_request_header(&head_, "Connection");
  return head_.http_minor == 1 ? !dovrik_httpd_token_list_has(wish, "close")
                               : dovrik_httpd_token_list_has(wish, "keep-alive");
}

dovrik_httpd_response_t client_t::fresh_response(int status) {
  dovrik_httpd_response_t response = {};
  response.arena = arena_;
  response.status = status;
  response.conn = &conn;
  response.stop = &site_.stop;
  return response;
}

// What a handler says, and its framing on the wire.
#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <string_view>

#include "base/arena.h"
#include "httpd/httpd.h"
#include "httpd/httpd_conn.h"

namespace {

constexpr uint64_t max_chunk = 1 << 28;  // its size fits the int of any client

const char* reason(int status) {
  static constexpr struct {
    int status;
    const char* text;
  } reasons[] = {
      {200, "OK"},
      {204, "No Content"},
      {400, "Bad Request"},
      {403, "Forbidden"},
      {404, "Not Found"},
      {405, "Method Not Allowed"},
      {408, "Request Timeout"},
      {411, "Length Required"},
      {413, "Content Too Large"},
      {431, "Request Header Fields Too Large"},
      {500, "Internal Server Error"},
      {501, "Not Implemented"},
      {505, "HTTP Version Not Supported"},
  };
  for (const auto& row : reasons)
    if (row.status == status) return row.text;
  // A status without a row still gets a phrase: 201 goes out as "HTTP/1.1 201 Status".
  return "Status";
}

// A head or the line before a chunk.
class lines_t {
 public:
  lines_t() {}  // leaves the bytes alone
  lines_t& operator<<(std::string_view text) {
    // Text that does not fit is left out but still counted. As the size never shrinks, nothing
    // later can be added either, and fits() tells of it once at the end.
    if (size_ + text.size() <= sizeof bytes_) text.copy(bytes_ + size_, text.size());
    size_ += text.size();
    return *this;
  }
  lines_t& number(uint64_t value, int base = 10) {
    // The largest 64-bit number has 20 decimal digits and fewer in base 16, so to_chars has room
    // in both bases used here.
    char digits[20];
    return *this << std::string_view(digits, std::to_chars(digits, digits + 20, value, base).ptr);
  }
  bool fits() const { return size_ <= sizeof bytes_; }
  // Call it only while fits() holds, since the size may have run past the array.
  std::string_view text() const { return {bytes_, size_}; }

 private:
  char bytes_[8192];
  size_t size_ = 0;
};

void begin_head(const dovrik_httpd_response_t* resp, lines_t* head) {
  (*head << "HTTP/1.1 ").number(resp->status) << " " << reason(resp->status) << "\r\n";
  for (int i = 0; i < resp->header_count; i++) {
    const char* name = resp->header_names[i];
    // These three describe the framing, which is decided here. A handler's own values are dropped
    // so that they can't contradict it.
    if (!dovrik_httpd_strieq(name, "Content-Length") && !dovrik_httpd_strieq(name, "Connection") &&
        !dovrik_httpd_strieq(name, "Transfer-Encoding"))
      *head << name << ": " << resp->header_values[i] << "\r\n";
  }
}

// Closes the head with the blank line and queues it whole or not at all; false means that it
// outgrew the buffer.
bool queue_head(dovrik_httpd_response_t* resp, lines_t* head, bool keep_alive) {
  *head << "Connection: " << (keep_alive ? "keep-alive" : "close") << "\r\n\r\n";
  if (head->fits()) resp->conn->queue({head->text()});
  return head->fits();
}

bool status_has_body(int status) {
  return status >= 200 && status != 204 && status != 304;
}

bool has_body(const dovrik_httpd_response_t* resp) {
  return !resp->head_only && status_has_body(resp->status);
}

}  // namespace

int dovrik_httpd_set_status(dovrik_httpd_response_t* resp, int status) {
  // Once streaming has begun the head is already queued, so a change would come too late; the
  // other setters refuse for the same reason.
  if (resp->streaming) return -EALREADY;
  resp->status = status;
  return 0;
}

int dovrik_httpd_set_header(dovrik_httpd_response_t* resp, const char* name, const char* value) {
  if (resp->streaming) return -EALREADY;
  if (resp->header_count == DOVRIK_HTTPD_MAX_FIELDS) return -E2BIG;
  // A line break would end the field early and let the rest pass for further fields or the body.
  if (strpbrk(name, "\r\n") || strpbrk(value, "\r\n")) return -EINVAL;
  name = dovrik_arena_strdup(resp->arena, name);
  value = dovrik_arena_strdup(resp->arena, value);
  if (!name || !value) return -ENOMEM;
  // Both copies exist by now, so a failure above leaves the list as it was.
  resp->header_names[resp->header_count] = name;
  resp->header_values[resp->header_count++] = value;
  return 0;
}

int dovrik_httpd_set_body(dovrik_httpd_response_t* resp, const void* data, size_t len) {
  if (resp->streaming) return -EALREADY;
  // Only the pointer is kept. The bytes must stay valid at least until
  // dovrik_httpd_response_finish reads them.
  resp->body = data;
  resp->body_len = len;
  return 0;
}

void dovrik_httpd_respond_text(dovrik_httpd_response_t* resp, int status, const char* text) {
  dovrik_httpd_set_status(resp, status);
  dovrik_httpd_set_header(resp, "Content-Type", "text/plain; charset=utf-8");
  dovrik_httpd_set_body(resp, text, strlen(text));
}

int dovrik_httpd_stream_begin(dovrik_httpd_response_t* resp) {
  if (resp->streaming) return -EALREADY;
  lines_t head;
  begin_head(resp, &head);
  // Asks about the status alone, not has_body: a HEAD reply announces the same coding as GET,
  // though its chunks are never written.
  if (resp->chunked && status_has_body(resp->status)) head << "Transfer-Encoding: chunked\r\n";
  // Without chunks only the closed connection can mark the end of the body, so the head then says
  // "close". A head that does not fit leaves streaming off, and the handler can still answer
  // otherwise.
  resp->streaming = queue_head(resp, &head, resp->chunked);
  if (resp->streaming) resp->conn->send_some();
  return resp->streaming && !resp->conn->is_broken() ? 0 : -1;
}

int dovrik_httpd_stream_write(dovrik_httpd_response_t* resp, const void* data, size_t len) {
  if (!resp->streaming) return -EINVAL;
  // An empty write must not reach the wire, because a chunk of size 0 would end the body. For HEAD
  // or a 304 the write succeeds and sends nothing, so handlers need no special case.
  if (len == 0 || !has_body(resp)) return 0;
  const std::string_view bytes(static_cast<const char*>(data), len);
  // Five bytes "piece" go out as "5\r\npiece\r\n", with the size in hex.
  if (resp->chunked)
    resp->conn->queue({(lines_t().number(len, 16) << "\r\n").text(), bytes, "\r\n"});
  else
    resp->conn->queue({bytes});
  return resp->conn->send_all() ? 0 : -1;
}

int dovrik_httpd_stream_file(dovrik_httpd_response_t* resp, int fd, uint64_t len) {
  // Takes the descriptor over before the first check, so that the early returns give it up too.
  // The queued pieces share it.
  const auto file = std::make_shared<dovrik_fd_t>(fd);
  if (!resp->streaming) return -EINVAL;
  if (!has_body(resp)) return 0;
  // A file of 600 MiB goes out as pieces of 256, 256 and 88 MiB. An empty one queues nothing, so
  // no chunk of size 0 ends the body too soon.
  for (uint64_t n; (n = std::min(len, max_chunk)) > 0; len -= n) {
    if (resp->chunked) resp->conn->queue({(lines_t().number(n, 16) << "\r\n").text()});
    resp->conn->queue_file(file, n);
    if (resp->chunked) resp->conn->queue({"\r\n"});
  }
  return 0;
}

bool dovrik_httpd_response_finish(dovrik_httpd_response_t* resp, bool keep_alive) {
  if (resp->streaming) {
    // The chunk of size 0 ends the body. When a stream breaks off and this is not called, the
    // client sees that the end is missing.
    if (resp->chunked && has_body(resp)) resp->conn->queue({"0\r\n\r\n"});
    return true;
  }
  lines_t head;
  begin_head(resp, &head);
  (head << "Content-Length: ").number(resp->body_len) << "\r\n";
  // Nothing has been queued when this fails, so the caller can still send another answer.
  if (!queue_head(resp, &head, keep_alive)) return false;
  if (has_body(resp) && resp->body)
    resp->conn->queue({{static_cast<const char*>(resp->body), resp->body_len}});
  return true;
}

#include "net/http.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "base/random.h"
#include "base/url_escape.h"
#include "net/http_head.h"
#include "net/tls.h"
#include "platform/ui_hooks.h"
#include "term/foreign_text.h"
#include "term/output.h"

namespace {

constexpr size_t max_head = 16384;
constexpr size_t max_lines_size = 1 << 20;  // of heads or trailers in a row
constexpr size_t max_write = 65536;
constexpr size_t max_piece = 4096;
constexpr size_t max_body = 64 << 20;
constexpr int error_body_patience_ms = 5000;

using heap_ptr = std::unique_ptr<char, decltype([](char* data) { free(data); })>;

// --- reading ---

// Reads one response. Head and chunk lines come out of the same large reads as the body.
class reader_t {
 public:
  explicit reader_t(dovrik_http_conn_t* conn) : conn_(conn) {}

  // Everything received and not yet taken, at most `max` bytes; waits for more when there is
  // nothing. Empty at the end of the stream. 0 or a code.
  int take(size_t max, std::string_view* out) {
    if (start_ == end_)
      if (const int rc = refill()) return rc;
    *out = {buffer_ + start_, std::min(max, end_ - start_)};
    start_ += out->size();
    lines_size_ = 0;
    return 0;
  }

  // Reads a line into `line`, without its CR LF, and returns its length. A line of more than cap -
  // 3 bytes is skipped with DOVRIK_ERR_HTTP_TOO_LARGE; a stream that ends inside it is truncated.
  int line(char* line, size_t cap) {
    size_t n = 0;
    bool fits = true;
    for (char c = 0, previous = 0;; previous = c) {
      if (start_ == end_) {
        if (const int rc = refill()) return rc;
        if (end_ == 0) return DOVRIK_ERR_HTTP_TRUNCATED;
      }
      // Else a server could hold a download for ever without a byte of it.
      if (++lines_size_ > max_lines_size) return DOVRIK_ERR_HTTP_MALFORMED;
      c = buffer_[start_++];
      if (c == '\n' && previous == '\r') break;
      const auto byte = static_cast<unsigned char>(c);
      if ((byte < 0x20 && c != '\t' && c != '\r' && c != '\n') || byte == 0x7f)
        return DOVRIK_ERR_HTTP_MALFORMED;
      if (n + 2 < cap)
        line[n++] = c;
      else
        fits = false;
    }
    if (!fits) return DOVRIK_ERR_HTTP_TOO_LARGE;
    line[n - 1] = '\0';
    return static_cast<int>(n - 1);
  }

  bool has_received() const { return received_; }

  // The response is complete. What the server has sent beyond it was not asked for.
  void finish(bool closes) { conn_->alive = !closes && start_ == end_; }

 private:
  int refill() {
    const ssize_t got = conn_->io->read(conn_->io, buffer_, sizeof buffer_);
    start_ = 0;
    end_ = got > 0 ? static_cast<size_t>(got) : 0;
    received_ |= got > 0;
    return got < 0 ? dovrik_http_failure(conn_, got) : 0;
  }

  dovrik_http_conn_t* conn_;
  size_t start_ = 0, end_ = 0;
  size_t lines_size_ = 0;  // since the last byte of the body
  bool received_ = false;
  char buffer_[65536];
};

// Reads the head of the final response; interim ones are passed over.
int read_head(reader_t& reader, dovrik_http_head_t* head) {
  char line[1024];
  do {
    int rc = reader.line(line, sizeof line);
    if (rc < 0 && rc != DOVRIK_ERR_HTTP_TOO_LARGE) return rc;
    if (rc < 0 || !dovrik_http_head_status(head, line)) return -EINVAL;
    while ((rc = reader.line(line, sizeof line)) != 0) {
      if (rc > 0)
        dovrik_http_head_field(head, line);
      else if (rc != DOVRIK_ERR_HTTP_TOO_LARGE)
        return rc;
    }
  } while (head->status / 100 == 1 && head->status != 101);
  return 0;
}

// The body that follows a response head.
class body_t {
 public:
  body_t(reader_t& reader, std::string_view method, const dovrik_http_head_t& head)
      : reader_(reader),
        chunked_(head.chunked),
        closes_(head.closes || head.status == 101),
        left_(head.chunked ? 0 : head.content_length) {
    // These have no body, whatever the head says.
    if (method == "HEAD" || head.status == 101 || head.status == 204 || head.status == 304) {
      chunked_ = false;
      left_ = 0;
    }
  }

  // -1 when unknown.
  int64_t length() const { return chunked_ ? -1 : left_; }

  // The next piece, empty once the body is complete. 0 or a code.
  int next(std::string_view* piece) {
    if (chunked_ && left_ == 0)
      if (const int rc = next_chunk()) return rc;
    *piece = {};
    if (left_ != 0) {
      if (const int rc = reader_.take(left_ < 0 ? SIZE_MAX : static_cast<size_t>(left_), piece))
        return rc;
      if (piece->empty() && left_ > 0) return DOVRIK_ERR_HTTP_TRUNCATED;
      if (left_ > 0) left_ -= static_cast<int64_t>(piece->size());
    }
    if (piece->empty()) reader_.finish(closes_ || left_ < 0);
    return 0;
  }

 private:
  int next_chunk() {
    char line[256];
    int rc = 0;
    if (inside_) rc = reader_.line(line, sizeof line);  // what ends the data of the last one
    if (rc > 0) return DOVRIK_ERR_HTTP_TRUNCATED;
    if (rc == 0) rc = reader_.line(line, sizeof line);
    if (rc < 0) return rc == DOVRIK_ERR_HTTP_TOO_LARGE ? DOVRIK_ERR_HTTP_TRUNCATED : rc;
    inside_ = true;
    const auto [rest, error] = std::from_chars(line, line + rc, left_, 16);
    if (error != std::errc() || left_ < 0 || !strchr("; ", *rest)) return DOVRIK_ERR_HTTP_TRUNCATED;
    return left_ == 0 ? skip_trailers() : 0;
  }

  int skip_trailers() {
    char line[256];
    int rc;
    do rc = reader_.line(line, sizeof line);
    while (rc > 0 || rc == DOVRIK_ERR_HTTP_TOO_LARGE);
    if (rc == DOVRIK_ERR_HTTP_TIMEOUT || rc == DOVRIK_ERR_HTTP_INTERRUPTED) return rc;
    chunked_ = false;
    if (rc < 0) closes_ = true;  // the body is whole all the same
    return 0;
  }

  reader_t& reader_;
  bool chunked_;
  bool closes_;
  bool inside_ = false;
  int64_t left_;  // of the body or the current chunk; -1: until the server closes
};

// --- sending ---

// A name inside the quotes of a Content-Disposition line.
std::string quoted(const char* name) {
  std::string out = "\"";
  for (; *name; name++) {
    if (*name == '"')
      out += "%22";
    else if (*name == '\r')
      out += "%0D";
    else if (*name == '\n')
      out += "%0A";
    else
      out += *name;
  }
  return out + "\"";
}

// A request whose parts have become its body.
struct form_t {
  heap_ptr body;
  std::string content_type;
  dovrik_http_request_t request;
};

int build_form(const dovrik_http_request_t& request, form_t* out) {
  const std::span parts(request.parts, request.part_count);
  if (parts.empty()) return -EINVAL;
  char boundary[40] = "dovrik_";
  dovrik_random_id_hex(boundary + 7, 32);
  std::vector<std::string> heads;
  const std::string last = std::string("--") + boundary + "--\r\n";
  size_t total = last.size();
  for (const dovrik_http_part_t& part : parts) {
    const char* type = part.content_type ? part.content_type : "application/octet-stream";
    if (!part.name || (!part.data && part.len) || strpbrk(type, "\r\n")) return -EINVAL;
    std::string head = std::string("--") + boundary + "\r\nContent-Disposition: form-data; name=";
    head += quoted(part.name);
    if (part.filename) head += "; filename=" + quoted(part.filename);
    heads.push_back(head + "\r\nContent-Type: " + type + "\r\n\r\n");
    if (__builtin_add_overflow(total, heads.back().size() + 2, &total) ||
        __builtin_add_overflow(total, part.len, &total))
      return -ENOMEM;
  }
  heap_ptr body(static_cast<char*>(malloc(total)));
  if (!body) return -ENOMEM;
  char* at = body.get();
  const auto append = [&at](const void* data, size_t len) {
    if (len) at = static_cast<char*>(mempcpy(at, data, len));
  };
  for (size_t i = 0; i < parts.size(); i++) {
    append(heads[i].data(), heads[i].size());
    append(parts[i].data, parts[i].len);
    append("\r\n", 2);
  }
  append(last.data(), last.size());
  out->body = std::move(body);
  out->content_type = std::string("multipart/form-data; boundary=") + boundary;
  out->request = request;
  out->request.parts = nullptr;
  out->request.content_type = out->content_type.c_str();
  out->request.body = out->body.get();
  out->request.len = total;
  return 0;
}

// Complete lines, none of them empty: a caller's header can't end the head or smuggle in another.
bool are_header_lines(std::string_view text) {
  while (!text.empty()) {
    const size_t end = text.find_first_of("\r\n");
    if (end == 0 || end == text.npos || text.substr(end, 2) != "\r\n") return false;
    text.remove_prefix(end + 2);
  }
  return true;
}

std::string host_field(const dovrik_http_conn_t* conn) {
  std::string host = conn->host;
  if (host.find(':') != host.npos) host.insert(0, 1, '[').append(1, ']');
  if (conn->port != (conn->io->tls ? 443 : 80)) host.append(":" + std::to_string(conn->port));
  return host;
}

// 0 with the request's head, or -EINVAL.
int build_head(const dovrik_http_conn_t* conn, const dovrik_http_request_t& request,
               std::string* out) {
  const std::string_view extra = request.extra_headers ? request.extra_headers : "";
  const std::string_view type = request.content_type ? request.content_type : "";
  if (!request.method || !*request.method || !dovrik_http_is_word(request.method) ||
      !request.path || !dovrik_http_is_word(request.path) || !are_header_lines(extra) ||
      (!request.body && request.len) || type.find_first_of("\r\n") != type.npos)
    return -EINVAL;
  std::string_view target = request.path;
  target = target.substr(0, target.find('#'));

  std::string& head = *out;
  head.append(request.method).append(" ").append(target.empty() ? "/" : target);
  head.append(" HTTP/1.1\r\nHost: ").append(host_field(conn)).append("\r\n").append(extra);
  if (request.content_type) head.append("Content-Type: ").append(type).append("\r\n");
  if (request.content_type || request.len)
    head.append("Content-Length: ").append(std::to_string(request.len)).append("\r\n");
  head.append("Connection: keep-alive\r\n\r\n");
  return head.size() < max_head ? 0 : -EINVAL;
}

int send_request(dovrik_http_conn_t* conn, const dovrik_http_request_t& request, std::string head) {
  const char* body = static_cast<const char*>(request.body);
  const size_t total = request.len;
  const auto report = [&](size_t sent) {
    if (request.progress && total) request.progress(sent, total, request.progress_user);
  };
  report(0);
  // A small body travels with the head.
  size_t sent = total <= max_write - head.size() ? total : 0;
  if (sent) head.append(body, sent);
  ssize_t rc = conn->io->write(conn->io, head.data(), head.size());
  if (rc >= 0 && sent) report(sent);
  while (rc >= 0 && sent < total) {
    const size_t n = std::min(total - sent, max_write);
    rc = conn->io->write(conn->io, body + sent, n);
    if (rc < 0) break;
    sent += n;
    report(sent);
  }
  if (rc < 0) return dovrik_http_failure(conn, rc, true);
  // Many a server sends the head alone and its next packet only once that is acknowledged, which
  // the kernel would put off for 40 ms.
  const int on = 1;
  setsockopt(conn->io->socket, IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
  return 0;
}

void print_body(const char* direction, const void* body, size_t len) {
  const std::string_view text(static_cast<const char*>(body), len);
  dovrik_out_printf(stderr, "%s [body %zu bytes]\n%s\n", direction, len,
                    dovrik_text_filtered(text, false).c_str());
}

bool is_broken(int rc) {
  return rc == DOVRIK_ERR_HTTP_TRUNCATED || rc == -EPIPE || rc == -ECONNRESET ||
         rc == DOVRIK_ERR_TLS_IO;
}

// Sends the request and reads the head of its response. From here until the end of the body the
// connection counts as dead, so that nobody takes it up in the middle of a response.
int exchange(dovrik_http_conn_t* conn, const dovrik_http_request_t& request, reader_t& reader,
             dovrik_http_head_t* head) {
  if (!conn) return -EINVAL;
  if (request.parts) {
    form_t form;
    if (const int rc = build_form(request, &form)) return rc;
    return exchange(conn, form.request, reader, head);
  }
  std::string text;
  if (const int rc = build_head(conn, request, &text)) return rc;
  conn->alive = conn->stale = false;
  if (dovrik_http_verbose() >= 2) {
    dovrik_out_printf(stderr, ">> %s %s HTTP/1.1\n>> Host: %s\n", request.method,
                      dovrik_url_shown(request.path).c_str(), host_field(conn).c_str());
    if (request.len) print_body(">>", request.body, request.len);
  }
  const int sent = send_request(conn, request, std::move(text));
  // A server that turns a large body away answers before it has read all of it, and closes.
  const bool answered_early = sent == -EPIPE || sent == -ECONNRESET;
  if (sent != 0 && !answered_early) return sent;
  if (const int rc = read_head(reader, head)) {
    conn->stale = conn->has_served && !reader.has_received() && is_broken(rc);
    return sent != 0 ? sent : rc;
  }
  conn->has_served = true;
  if (answered_early) head->closes = true;
  if (dovrik_http_verbose() == 1)
    dovrik_platform_notice((std::string("HTTP ") + request.method + " " +
                            dovrik_url_shown(request.path) + " -> " + std::to_string(head->status) +
                            "\n")
                               .c_str());
  else if (dovrik_http_verbose() >= 2)
    dovrik_out_printf(stderr, "<< HTTP %d  Content-Type: %s\n", head->status,
                      head->content_type.c_str());
  return 0;
}

bool is_success(int status) {
  return status >= 200 && status <= 299;
}

// --- responses ---

char* keep(dovrik_arena_t* arena, const std::string& text) {
  return dovrik_arena_strndup(arena, text.data(), text.size());
}

void fill_response(const dovrik_http_head_t& head, dovrik_arena_t* arena,
                   dovrik_http_response_t* out) {
  *out = {};
  out->status = head.status;
  if (!arena) return;
  out->retry_after_secs = head.retry_after;
  out->content_type = keep(arena, head.content_type);
  if (!head.etag.empty()) out->etag = keep(arena, head.etag);
  if (!head.last_modified.empty()) out->last_modified = keep(arena, head.last_modified);
  char** names = dovrik_arena_array<char*>(arena, head.fields.size());
  char** values = dovrik_arena_array<char*>(arena, head.fields.size());
  if (!names || !values) return;
  for (const auto& [name, value] : head.fields) {
    names[out->header_count] = keep(arena, name);
    values[out->header_count++] = keep(arena, value);
  }
  out->header_names = names;
  out->header_values = values;
}

// Reads the body into memory of its own, with room for a NUL.
int read_whole(body_t& body, heap_ptr* out, size_t* len) {
  if (body.length() > static_cast<int64_t>(max_body)) return DOVRIK_ERR_HTTP_TOO_LARGE;
  size_t used = 0, cap = body.length() < 0 ? 4096 : static_cast<size_t>(body.length()) + 1;
  heap_ptr data(static_cast<char*>(malloc(cap)));
  for (std::string_view piece; data;) {
    if (const int rc = body.next(&piece)) return rc;
    if (piece.empty()) {
      data.get()[used] = '\0';
      *out = std::move(data);
      *len = used;
      return 0;
    }
    if (used + piece.size() > max_body) return DOVRIK_ERR_HTTP_TOO_LARGE;
    if (used + piece.size() >= cap) {
      cap = 2 * (used + piece.size());
      char* grown = static_cast<char*>(realloc(data.get(), cap));
      if (!grown) break;
      data.release();
      data.reset(grown);
    }
    memcpy(data.get() + used, piece.data(), piece.size());
    used += piece.size();
  }
  return -ENOMEM;
}

// Hands the body to the callback; `*any` tells whether there was one.
int deliver(body_t& body, dovrik_http_chunk_fn on_chunk, void* user, bool* any) {
  for (std::string_view piece;; *any = true) {
    if (const int rc = body.next(&piece)) return rc;
    if (piece.empty()) return 0;
    for (; on_chunk && !piece.empty(); piece.remove_prefix(std::min(piece.size(), max_piece)))
      if (const int rc = on_chunk(piece.data(), std::min(piece.size(), max_piece), user); rc < 0)
        return rc;
  }
}

// Keeps the start of an error's body, which is worth neither a long wait nor a failure of its own.
int read_error(dovrik_http_conn_t* conn, body_t& body, char* error, size_t error_size) {
  int& patience = conn->io->read_timeout_ms;
  patience = patience > 0 ? std::min(patience, error_body_patience_ms) : error_body_patience_ms;
  size_t used = 0;
  int rc = 0;
  for (std::string_view piece; used + 1 < error_size; used += piece.size()) {
    rc = body.next(&piece);
    if (rc != 0 || piece.empty()) break;
    piece = piece.substr(0, error_size - 1 - used);
    memcpy(error + used, piece.data(), piece.size());
  }
  error[used] = '\0';
  conn->alive = false;
  return rc == DOVRIK_ERR_HTTP_INTERRUPTED ? rc : DOVRIK_ERR_HTTP_STATUS;
}

}  // namespace

int dovrik_http_request(dovrik_http_conn_t* conn, const dovrik_http_request_t& request,
                        dovrik_arena_t* arena, dovrik_http_response_t* out) {
  reader_t reader(conn);
  dovrik_http_head_t head;
  if (const int rc = exchange(conn, request, reader, &head)) return rc;
  body_t response(reader, request.method, head);
  heap_ptr data;
  size_t size = 0;
  if (const int rc = read_whole(response, &data, &size)) return rc;
  if (dovrik_http_verbose() >= 2) print_body("<<", data.get(), size);
  if (arena && out) {
    char* copy = static_cast<char*>(dovrik_arena_push(arena, size + 1));
    if (!copy) return -ENOMEM;
    memcpy(copy, data.get(), size + 1);
    fill_response(head, arena, out);
    out->body = copy;
    out->body_len = size;
  }
  return is_success(head.status) ? 0 : DOVRIK_ERR_HTTP_STATUS;
}

int dovrik_http_stream(dovrik_http_conn_t* conn, const dovrik_http_request_t& request,
                       const dovrik_http_outputs_t& out, dovrik_http_chunk_fn on_chunk,
                       void* user) {
  reader_t reader(conn);
  dovrik_http_head_t head;
  if (const int rc = exchange(conn, request, reader, &head)) return rc;
  if (out.status) *out.status = head.status;
  if (out.retry_after_secs) *out.retry_after_secs = head.retry_after;
  if (out.content_length) *out.content_length = head.content_length;
  if (out.response) fill_response(head, out.arena, out.response);
  body_t body(reader, request.method, head);
  if (!is_success(head.status))
    return out.error && out.error_size ? read_error(conn, body, out.error, out.error_size)
                                       : DOVRIK_ERR_HTTP_STATUS;
  bool any = false;
  const int rc = deliver(body, on_chunk, user, &any);
  if (rc != 0 || any || head.status == 204 || strcmp(request.method, "GET") == 0) return rc;
  conn->alive = false;
  return DOVRIK_ERR_HTTP_EMPTY;
}

const char* dovrik_http_header_get(const dovrik_http_response_t* response, const char* name) {
  if (!response || !name) return nullptr;
  for (int i = 0; i < response->header_count; i++)
    if (strcasecmp(response->header_names[i], name) == 0) return response->header_values[i];
  return nullptr;
}

/*
 * Passes a request to a FastCGI application and streams back what it answers. The handler opens a
 * link_t, packs the request's properties with make_params and hands both to relay, which
 * alternates between exchange and the record reader; the reader's callbacks fill in the response,
 * start it once the script's head is complete and write the body on. The link and the reader
 * belong to one call, so concurrent requests share only the backend's settings. Failures go
 * through fail, which knows whether an error text can still be sent.
 */
#include "httpd/httpd_fcgi.h"

#include <sys/un.h>

#include <algorithm>
#include <cstring>
#include <span>

#include "base/io_interrupt.h"
#include "httpd/fcgi_records.h"
#include "platform/shim.h"

namespace {

// The connection to the application. Every wait ends with the timeout or the server.
class link_t {
 public:
  link_t(int timeout_ms, const int* stop) : timeout_ms_(timeout_ms), stop_(stop) {}

  bool open(const std::string& address) {
    if (address.starts_with('/')) {
      sockaddr_un local = {AF_UNIX, {}};
      // copy returns how many characters it took; a path that fills sun_path leaves no room for
      // the final NUL and is refused.
      return address.copy(local.sun_path, sizeof local.sun_path) < sizeof local.sun_path &&
             connect_to(reinterpret_cast<sockaddr*>(&local), sizeof local);
    }
    const size_t colon = address.rfind(':');
    if (colon == address.npos) return false;
    const std::string host = colon ? address.substr(0, colon) : "127.0.0.1";
    addrinfo hints = {}, *list;
    hints.ai_socktype = SOCK_STREAM;
    if (dovrik_platform_getaddrinfo(host.c_str(), &address[colon + 1], &hints, &list) != 0)
      return false;
    const addrinfo* tried = list;
    while (tried && !connect_to(tried->ai_addr, tried->ai_addrlen)) tried = tried->ai_next;
    const bool connected = tried != nullptr;
    dovrik_platform_freeaddrinfo(list);
    return connected;
  }

  // Sends `request` while it waits for the next bytes of the response, for an application may write
  // more than the socket holds before it has read everything. Empty on failure.
  std::string_view exchange(std::string_view* request) {
    // POLLOUT is asked for only while some of the request is left, or poll would return at once
    // for a socket with room and the loop would spin.
    while (const short ready = wait(request->empty() ? POLLIN : POLLIN | POLLOUT)) {
      if (ready & POLLOUT) {
        const ssize_t sent = send(fd_.get(), request->data(), request->size(), MSG_NOSIGNAL);
        if (sent > 0) request->remove_prefix(sent);
        if (sent < 0 && errno != EAGAIN) *request = {};  // it may have answered all the same
      }
      // Other bits, such as a hang-up, go on to recv, which hands over what is still unread before
      // it reports the end.
      if (ready == POLLOUT) continue;
      const ssize_t got = recv(fd_.get(), block_, sizeof block_, 0);
      if (got >= 0 || errno != EAGAIN) return {block_, size_t(std::max<ssize_t>(got, 0))};
    }
    return {};
  }

 private:
  bool connect_to(const sockaddr* address, socklen_t size) {
    fd_.reset(socket(address->sa_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (!fd_) return false;
    if (connect(fd_.get(), address, size) == 0) return true;
    // A refused connection also reports POLLERR or POLLHUP, so only POLLOUT alone counts as
    // connected.
    return errno == EINPROGRESS && wait(POLLOUT) == POLLOUT;
  }

  // What poll reports; 0 when the wait was given up.
  short wait(short events) const {
    const int64_t until_ms = dovrik_platform_monotonic_ms() + timeout_ms_;
    while (!dovrik_flag_get(stop_)) {
      const int64_t left = until_ms - dovrik_platform_monotonic_ms();
      pollfd entry{fd_.get(), events, 0};
      // Slices of at most 100 ms let a stop be noticed. A timeout of 250 ms polls for about 100,
      // 100, 50 and then 0, a last look before giving up.
      const int ready = poll(&entry, 1, std::clamp<int64_t>(left, 0, 100));
      if (ready > 0) return entry.revents;
      if (left <= 0 || (ready < 0 && errno != EINTR)) break;
    }
    return 0;
  }

  const int timeout_ms_;
  const int* const stop_;
  dovrik_fd_t fd_;
  // Makes each link_t larger than 64 KiB, and the handler keeps it on its thread's stack.
  char block_[65536];
};

std::string variable_name(std::string_view field) {
  std::string name = "HTTP_";
  // "Accept-Language" becomes HTTP_ACCEPT_LANGUAGE. With the prefix a name has at most 255
  // characters.
  for (const char c : field.substr(0, 250))
    name += c == '-' ? '_' : c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c;
  return name;
}

// The name that the client asked for, without a port.
std::string_view server_name(const dovrik_httpd_request_t* req) {
  const std::string_view host = dovrik_httpd_request_header(req->head, "Host") ?: "";
  // "h:80" gives "h" and "[::1]:80" gives "[::1]". For a "[" without "]", npos + 1 wraps to 0, so
  // the name is empty and the server's own is used.
  const std::string_view name =
      host.substr(0, host.starts_with('[') ? host.find(']') + 1 : host.find(':'));
  return name.empty() ? req->server_name : name;
}

// False when they don't fit.
bool make_params(const dovrik_httpd_request_t* req, const std::string& docroot, std::string* out) {
  bool fit = true;
  const auto add = [&](std::string_view name, std::string_view value) {
    fit = dovrik_fcgi_param_add(out, name, value) == 0 && fit;
  };
  add("SCRIPT_FILENAME", docroot + req->path);
  add("SCRIPT_NAME", req->path);
  add("DOCUMENT_ROOT", docroot);
  add("REQUEST_METHOD", req->method);
  add("QUERY_STRING", req->query ?: "");
  add("REQUEST_URI", req->target);
  add("SERVER_PROTOCOL", req->http_minor == 1 ? "HTTP/1.1" : "HTTP/1.0");
  add("GATEWAY_INTERFACE", "CGI/1.1");
  add("SERVER_SOFTWARE", "dovrik");
  add("SERVER_NAME", server_name(req));
  add("SERVER_PORT", std::to_string(req->server_port));
  add("REMOTE_ADDR", req->client_address ?: "127.0.0.1");
  if (const char* type = dovrik_httpd_request_header(req->head, "Content-Type"))
    add("CONTENT_TYPE", type);
  if (req->body_len) add("CONTENT_LENGTH", std::to_string(req->body_len));
  for (const auto& header : std::span(req->head->headers, req->head->header_count)) {
    // The comparison below uses this converted form, so the case of the client's spelling doesn't
    // matter. Type and length were added above under their CGI names.
    const std::string name = variable_name(header.name);
    // Applications take HTTP_PROXY for the proxy of their own requests.
    if (name != "HTTP_CONTENT_TYPE" && name != "HTTP_CONTENT_LENGTH" && name != "HTTP_PROXY")
      add(name, header.value);
  }
  return fit;
}

int fail(dovrik_httpd_response_t* resp, int status, const char* text) {
  if (resp->streaming) return -1;
  // Drops the fields that the application's head may have set before it failed.
  resp->header_count = 0;
  dovrik_httpd_respond_text(resp, status, text);
  return 0;
}

int relay(link_t* link, std::string_view request, size_t max_head_bytes,
          dovrik_httpd_response_t* resp) {
  dovrik_fcgi_reader_t reader;
  if (max_head_bytes) reader.max_head_bytes = max_head_bytes;
  reader.on_field = [resp](const char* name, const char* value) {
    dovrik_httpd_set_header(resp, name, value);
  };
  reader.on_head = [resp](int status) {
    // Has to precede the stream, after which the status can no longer change.
    dovrik_httpd_set_status(resp, status);
    return dovrik_httpd_stream_begin(resp) == 0;
  };
  // A script may be ended by the loss of its connection, so it is heard out when the client left.
  reader.on_body = [resp](std::string_view bytes) {
    dovrik_httpd_stream_write(resp, bytes.data(), bytes.size());
    return true;
  };
  // Only an end record counts as success. If the application closes or falls silent before it,
  // exchange returns nothing and the answer is a 502 or, once the body has begun, a broken-off
  // connection.
  for (std::string_view bytes; !(bytes = link->exchange(&request)).empty();) {
    switch (reader.feed(bytes)) {
      case reader.more:
        break;
      case reader.ended:
        return 0;
      case reader.head_missing:
        return fail(resp, 502, "malformed CGI response (no header separator)");
      case reader.head_too_large:
      case reader.refused:
        return fail(resp, 502, "CGI headers too large");
    }
  }
  return fail(resp, 502, "FastCGI backend error");
}

}  // namespace

int dovrik_httpd_fastcgi_handler(const dovrik_httpd_request_t* req, dovrik_httpd_response_t* resp,
                                 void* user) {
  const auto* backend = static_cast<const dovrik_fcgi_backend_t*>(user);
  link_t link(backend->timeout_ms > 0 ? backend->timeout_ms : 30000, req->stop);
  if (!backend->address || !link.open(backend->address))
    return fail(resp, 502, "FastCGI backend connection failed");
  std::string params;
  if (!make_params(req, backend->docroot ?: "", &params))
    return fail(resp, 500, "FastCGI params too large");
  return relay(&link, dovrik_fcgi_request(params, {req->body, req->body_len}),
               backend->max_head_bytes, resp);
}

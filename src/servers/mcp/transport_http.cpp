/*
 * Carries messages to a tool server over HTTP, one POST on a connection of its own for each. A
 * post_t lives for one message: run() checks the address, connects and streams the response
 * through take_chunk(), which has take_head() read the headers once and then gathers a plain body
 * or feeds an event stream. take_message() judges what arrives, and the transfer ends as soon as
 * outcome is decided. What outlasts a message is kept in the server: the session id, sent along
 * with later messages, and the next request id.
 */
#include "servers/mcp/transport_http.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "api/stream.h"
#include "base/io_interrupt.h"
#include "base/strutils.h"
#include "net/http.h"
#include "net/netpolicy.h"
#include "net/url.h"
#include "platform/ui_hooks.h"
#include "servers/mcp/mcp.h"

namespace {

constexpr size_t session_id_max = 1023;
// Positive, so it can't be confused with a decided outcome, which is 0 or a negative code.
constexpr int undecided = 1;
constexpr int enough = -ECANCELED;  // ends a transfer of which no more is needed

int refuse(dovrik_rpc_reply_t* reply, std::string why) {
  return reply->fail(DOVRIK_ERR_MCP_REFUSED, std::move(why));
}

// Runs at open and again before each message. The order counts: a network that is switched off or
// a host that is not listed is refused before the name has to be resolved for the private check.
int dovrik_mcp_http_check_peer(const char* address, dovrik_url_t* url, dovrik_rpc_reply_t* reply) {
  if (const int rc = dovrik_url_parse(address, url))
    return refuse(reply, rc == DOVRIK_ERR_URL_USERINFO
                             ? "its url holds credentials; give them in a header"
                             : "its url is no http:// or https:// address");
  const std::string host = url->host;
  if (dovrik_netpolicy_network_blocked()) return refuse(reply, "the network is switched off");
  if (!dovrik_netpolicy_host_allowed(url->host))
    return refuse(reply, host + " is not in DOVRIK_WEB_ALLOWED_HOSTS");
  if (!dovrik_netpolicy_local_allowed() && dovrik_netpolicy_host_is_private(url->host))
    return refuse(reply, host + " does not resolve, or is private, which needs --allow-local");
  return 0;
}

bool peer_is_private(const dovrik_http_conn_t* conn) {
  // Room for either address family; sa_family tells which member to read.
  union {
    sockaddr any;
    sockaddr_in v4;
    sockaddr_in6 v6;
  } peer;
  socklen_t size = sizeof peer;
  if (dovrik_http_peer_addr(conn, &peer.any, &size) != 0) return false;
  if (peer.any.sa_family == AF_INET)
    return dovrik_netpolicy_ipv4_is_private(peer.v4.sin_addr.s_addr);
  return peer.any.sa_family == AF_INET6 && dovrik_netpolicy_ipv6_is_private(&peer.v6.sin6_addr);
}

// One message and what comes back for it.
struct post_t {
  dovrik_mcp_server_t* server;
  const char* method;
  int64_t id;  // of the awaited reply, 0 for none
  // Absolute, on the monotonic clock in milliseconds, and shared with the answers sent from within
  // take_message().
  int64_t deadline;
  dovrik_rpc_reply_t* reply;

  dovrik_arena_scope_t arena{};
  dovrik_http_response_t response = {};
  bool has_head = false;
  // Null for a plain body. The stream lives in the arena and holds a pointer back to this object,
  // which must therefore stay in place during run().
  dovrik_stream_t* events = nullptr;
  std::string body{};  // unless it is an event stream
  int outcome = undecided;

  int run(const std::string& text);
  int header_block(std::string* block) const;
  void take_head();
  int take_chunk(std::string_view bytes);
  int take_message(std::string_view text);
  int conclude();
  int fail_status(const char* explanation, bool had_session) const;
  int fail_transfer(int rc, const char* what) const;
  int too_large() const {
    return reply->fail(DOVRIK_RPC_TOO_LARGE, "response too large (max 64 MiB)");
  }
};

int post_t::run(const std::string& text) {
  if (text.size() > DOVRIK_RPC_MESSAGE_MAX)
    return reply->fail(DOVRIK_RPC_TOO_LARGE, "the request is larger than 64 MiB");
  if (!arena) return reply->fail(-ENOMEM, "out of memory");
  dovrik_url_t url;
  std::string headers;
  if (const int rc = dovrik_mcp_http_check_peer(server->config.url, &url, reply)) return rc;
  if (const int rc = header_block(&headers)) return rc;

  // At least 1, so that a deadline already past still makes a valid limit rather than zero or a
  // negative one.
  const auto time_left = [this] {
    return int(std::max<int64_t>(deadline - dovrik_platform_monotonic_ms(), 1));
  };
  dovrik_http_conn_t* conn;
  if (const int rc = dovrik_http_connect(url.host, url.port, url.use_tls, false, time_left(),
                                         dovrik_platform_ui_poll, &conn, nullptr))
    return fail_transfer(rc, "connect failed");
  const std::unique_ptr<dovrik_http_conn_t, void (*)(dovrik_http_conn_t*)> owner(conn,
                                                                                 dovrik_http_close);
  // The name may resolve differently now than it did for the check above, so the address really
  // connected to is judged before the message is sent.
  if (!dovrik_netpolicy_local_allowed() && peer_is_private(conn))
    return refuse(reply, "refused private/loopback peer (SSRF)");
  // Worked out afresh, as connecting has used part of the time: of 10000 ms, 3000 spent there
  // leave 7000.
  dovrik_http_set_deadline(conn, time_left());

  // Noted before the exchange, because take_head() may store a new id while it runs, and
  // fail_status() has to know whether this request was sent with one.
  const bool had_session = !server->session_id.empty();
  char explanation[1024] = "";
  const int rc = dovrik_http_stream(
      conn,
      {.method = "POST",
       .path = url.path,
       .content_type = "application/json",
       .body = text.data(),
       .len = text.size(),
       .extra_headers = headers.c_str()},
      {.response = &response,
       .arena = arena,
       .error = explanation,
       .error_size = sizeof explanation},
      [](const void* data, size_t size, void* self) {
        return static_cast<post_t*>(self)->take_chunk({static_cast<const char*>(data), size});
      },
      this);
  if (getenv("DOVRIK_MCP_AUDIT"))
    dovrik_platform_notice(("dovrik: MCP[http] " + dovrik_rpc_line(server->config.name) + ": " +
                            method + " -> HTTP " + std::to_string(response.status) + "\n")
                               .c_str());
  // A decided outcome goes before rc, which may be no more than the `enough` that ended the
  // transfer early.
  if (outcome != undecided) return outcome;
  if (rc == DOVRIK_ERR_HTTP_STATUS) return fail_status(explanation, had_session);
  // An empty response is fine for a notification. For a request, conclude() reports that the reply
  // is missing.
  if (rc != 0 && rc != DOVRIK_ERR_HTTP_EMPTY) return fail_transfer(rc, "the exchange broke off");
  // Without a body no chunk has called it, yet the headers may hold the session id. After a chunk
  // this does nothing.
  take_head();
  return id ? conclude() : 0;
}

int post_t::header_block(std::string* block) const {
  const dovrik_mcp_server_config_t& c = server->config;
  *block = "Accept: application/json, text/event-stream\r\n";
  if (!server->session_id.empty()) *block += "Mcp-Session-Id: " + server->session_id + "\r\n";
  for (size_t i = 0; i < c.header_count; i++) {
    if (!c.header_names[i] || !c.header_values[i]) continue;
    const std::string line = c.header_names[i] + std::string(": ") + c.header_values[i];
    // A line break inside a value would start another header, so the whole message is refused.
    if (line.find_first_of("\r\n") != line.npos)
      return refuse(reply, "a header holds a line break");
    *block += line + "\r\n";
  }
  return 0;
}

void post_t::take_head() {
  if (std::exchange(has_head, true)) return;
  const char* session = dovrik_http_header_get(&response, "Mcp-Session-Id");
  // A missing id leaves the current one in place, and so does one longer than 1023 bytes.
  if (dovrik_is_set(session) && strlen(session) <= session_id_max) server->session_id = session;
  if (!response.content_type || !strcasestr(response.content_type, "text/event-stream")) return;
  const auto on_event = [](const dovrik_stream_event_t* event, void* self) {
    return static_cast<post_t*>(self)->take_message({event->data, event->length});
  };
  events = dovrik_stream_new(arena, on_event, this, DOVRIK_RPC_MESSAGE_MAX, DOVRIK_RPC_MESSAGE_MAX);
}

int post_t::take_chunk(std::string_view bytes) {
  take_head();
  // Nothing is awaited, so the first bytes settle a notification, whatever they say.
  if (!id)
    outcome = 0;
  else if (dovrik_platform_monotonic_ms() >= deadline)  // a flood never makes the reader wait
    return DOVRIK_ERR_HTTP_TIMEOUT;
  else if (dovrik_is_interrupted())
    return DOVRIK_ERR_HTTP_INTERRUPTED;
  else if (events)
    dovrik_stream_feed(events, bytes.data(), bytes.size());
  else
    body += bytes;
  // Measured after the chunk was added, so the body may pass the limit by one chunk before the
  // transfer is ended.
  if (outcome == undecided &&
      (body.size() > DOVRIK_RPC_MESSAGE_MAX || dovrik_stream_oversize_dropped(events)))
    outcome = too_large();
  return outcome == undecided ? 0 : enough;
}

// Called for each event of a stream, or once with a whole plain body. Anything but a result, an
// error or a request leaves the outcome undecided, and the stream is read on.
int post_t::take_message(std::string_view text) {
  const dovrik_rpc_kind_t kind = dovrik_rpc_parse(text, id, reply);
  if (kind == DOVRIK_RPC_RESULT) outcome = 0;
  if (kind == DOVRIK_RPC_ERROR) outcome = DOVRIK_RPC_REFUSED;
  if (kind == DOVRIK_RPC_REQUEST) {
    // The server may ask something before it replies. The answer goes out in a POST of its own
    // while this one waits; with id 0 its response is not parsed, so the nesting goes no deeper. A
    // separate reply keeps its errors out of ours, and a failure is ignored.
    dovrik_rpc_reply_t ignored;
    post_t{server, "(answer)", 0, deadline, &ignored}.run(dovrik_rpc_answer_text(reply->message));
  }
  return outcome == undecided ? 0 : enough;
}

// The body has ended.
int post_t::conclude() {
  // Both branches may still settle the outcome through take_message().
  if (events)
    dovrik_stream_feed(events, "\n\n", 2);  // the last event may lack its empty line
  else
    take_message(body);
  if (outcome != undecided) return outcome;
  if (dovrik_is_interrupted()) return reply->fail(-EINTR, "interrupted");
  // A stream that ended without the reply counts as a timeout, a plain body that isn't the reply
  // as garbled.
  return reply->fail(events ? -ETIMEDOUT : DOVRIK_RPC_GARBLED,
                     "HTTP " + std::to_string(response.status) + " without the reply");
}

int post_t::fail_status(const char* explanation, bool had_session) const {
  std::string why = "HTTP " + std::to_string(response.status);
  // Nobody follows: the server's headers may hold a key.
  const char* place = dovrik_http_header_get(&response, "Location");
  if (response.status >= 301 && response.status <= 308 && place)
    return reply->fail(DOVRIK_ERR_MCP_REFUSED, why + ": the server has moved to " +
                                                   dovrik_rpc_line(place) +
                                                   "; put that address into its configuration");
  // If the explanation is a JSON-RPC error, its message is added after the status, as in "HTTP
  // 500: no such tool".
  dovrik_rpc_parse(explanation, 0, reply);
  const std::string_view message = dovrik_rpc_string(reply->message, "error", "message");
  if (!message.empty()) why += ": " + dovrik_rpc_line(message);
  // Some servers say 400 where 404 is meant.
  const bool forgotten =
      response.status == 404 || (response.status == 400 && strcasestr(explanation, "session"));
  // A request sent without a session id can't have lost one, so its 404 is a plain refusal. With
  // -ESTALE, dovrik_mcp_server_request would try a new handshake for it.
  return reply->fail(forgotten && had_session ? -ESTALE : DOVRIK_ERR_MCP_REFUSED, why);
}

// Sorts transfer errors by what the caller can make of them: interrupted, timed out while waiting
// for the answer, or refused.
int post_t::fail_transfer(int rc, const char* what) const {
  switch (rc) {
    case DOVRIK_ERR_HTTP_INTERRUPTED:
      return reply->fail(-EINTR, "interrupted");
    case DOVRIK_ERR_HTTP_TIMEOUT:
    case DOVRIK_ERR_HTTP_WRITE_TIMEOUT:
      return reply->fail(-ETIMEDOUT, "timed out without an answer");
    // Running out of time here is a refusal and not -ETIMEDOUT, as no connection was made and the
    // server can't have seen the message.
    case DOVRIK_ERR_HTTP_CONNECT_TIMEOUT:
      return refuse(reply, "connect failed: timed out");
    case DOVRIK_ERR_HTTP_DNS:
      return refuse(reply, "connect failed: the host does not resolve");
    case DOVRIK_ERR_HTTP_CONNECT:
      return refuse(reply, what);
    default:
      // The parentheses make a std::string first, since two plain character pointers can't be
      // added.
      return refuse(reply, what + (" (rc=" + std::to_string(rc) + ")"));
  }
}

}  // namespace

// Sends nothing: it checks the address and starts over with no session, so the first traffic is
// the handshake.
int dovrik_mcp_http_open(dovrik_mcp_server_t* server, dovrik_rpc_reply_t* reply) {
  server->session_id.clear();
  server->next_id = 1;
  dovrik_url_t url;
  return dovrik_mcp_http_check_peer(server->config.url, &url, reply);
}

int dovrik_mcp_http_request(dovrik_mcp_server_t* server, const char* method,
                            std::string_view params, int64_t deadline, dovrik_rpc_reply_t* reply) {
  // Ids start at 1, which leaves 0 free to mean that no reply is awaited. A failed request uses up
  // its id too.
  const int64_t id = server->next_id++;
  return post_t{server, method, id, deadline, reply}.run(
      dovrik_rpc_request_text(id, method, params));
}

int dovrik_mcp_http_notify(dovrik_mcp_server_t* server, const char* method, int64_t deadline,
                           dovrik_rpc_reply_t* reply) {
  return post_t{server, method, 0, deadline, reply}.run(dovrik_rpc_notification_text(method, ""));
}

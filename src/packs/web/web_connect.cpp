#include "packs/web/web_connect.h"

#include <netdb.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/clock.h"
#include "base/strutils.h"
#include "net/netpolicy.h"
#include "net/tls.h"
#include "platform/resolver.h"
#include "term/keys.h"
#include "tools/tool_output.h"

namespace {

constexpr int usual_timeout_ms = 600'000;

const char* url_fault(const std::string& url, dovrik_url_t* parsed) {
  switch (dovrik_url_parse(url.c_str(), parsed)) {
    case 0:
      return std::any_of(url.begin(), url.end(),
                         [](unsigned char c) { return c <= ' ' || c == 0x7f; })
                 ? "blanks and control characters must be percent-encoded"
                 : nullptr;
    case DOVRIK_ERR_URL_HOST:
      return "the host is missing, malformed or too long";
    case DOVRIK_ERR_URL_PORT:
      return "the port must be a number from 1 to 65535";
    case DOVRIK_ERR_URL_PATH:
      return "path and query are longer than 1023 bytes";
    case DOVRIK_ERR_URL_USERINFO:
      return "credentials before the host are not supported";
    default:
      return "must be http:// or https://";
  }
}

// All that can be judged without asking anybody.
int admit(const dovrik_pack_call_t& call, const char* tool, const std::string& url,
          dovrik_url_t* parsed) {
  if (dovrik_netpolicy_network_blocked())
    return call.answer(DENY, "%s: network access is disabled (--no-network or DOVRIK_NO_NETWORK=1)",
                       tool);
  if (const char* fault = url_fault(url, parsed))
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "invalid URL (%s): %s", fault, url.c_str());
  if (!dovrik_netpolicy_host_allowed(parsed->host))
    return call.answer(DENY,
                       "%s: host not in allowlist: %s (set DOVRIK_WEB_ALLOWED_HOSTS to permit)",
                       tool, parsed->host);
  return 0;
}

int refuse_private(const dovrik_pack_call_t& call, const char* tool, const dovrik_url_t& url) {
  // A search service at a private address is nothing that the user should permit.
  const bool advise = strcmp(tool, "web_search") != 0;
  return call.answer(
      DENY, "%s: refused to connect to private/loopback target: %s%s", tool, url.host,
      advise ? " (use --allow-local or set DOVRIK_WEB_ALLOW_LOCAL=1 to permit)" : "");
}

int connect_failed(const dovrik_pack_call_t& call, const dovrik_url_t& url, int rc,
                   const char* detail) {
  return call.answer(-1, "connect failed: %s:%u (rc=%d): %s%s%s", dovrik_web_host(url).c_str(),
                     url.port, rc, dovrik_web_reason(rc), *detail ? ": " : "", detail);
}

}  // namespace

void dovrik_web_set_policy(int no_network, const char* allowed_hosts, size_t max_response_bytes) {
  dovrik_netpolicy_set(no_network, allowed_hosts, max_response_bytes);
}

int dovrik_web_connect(const dovrik_pack_call_t& call, const char* tool, const std::string& url,
                       dovrik_web_link_t* link) {
  if (const int rc = admit(call, tool, url, &link->url)) return rc;
  dovrik_http_guard_t guard = {};
  if (!dovrik_netpolicy_local_allowed()) guard.refuses = dovrik_netpolicy_address_is_private;
  const int limit = dovrik_web_timeout_ms(call.args) ?: usual_timeout_ms;
  timespec end;
  dovrik_deadline_set(&end, limit);
  dovrik_http_conn_t* conn = nullptr;
  char tls_error[256] = "";
  const int rc =
      dovrik_http_connect_ex(link->url.host, link->url.port, link->url.use_tls, false, limit,
                             dovrik_term_poll, &conn, nullptr, tls_error, sizeof tls_error, &guard);
  link->conn.reset(conn);
  dovrik_http_set_deadline(conn, std::max(1, static_cast<int>(dovrik_deadline_remaining_ms(&end))));
  if (rc == 0) return 0;
  if (rc == DOVRIK_ERR_HTTP_BARRED) return refuse_private(call, tool, link->url);
  return connect_failed(call, link->url, rc,
                        rc == DOVRIK_ERR_HTTP_CONNECT ? strerror(guard.connect_errno) : tls_error);
}

int dovrik_web_check(const dovrik_pack_call_t& call, const char* tool, const std::string& url,
                     dovrik_url_t* parsed) {
  if (const int rc = admit(call, tool, url, parsed)) return rc;
  if (dovrik_netpolicy_local_allowed()) return 0;
  const addrinfo hints = {};
  addrinfo* list = nullptr;
  if (dovrik_platform_resolve(parsed->host, nullptr, &hints, &list) != 0)
    return connect_failed(call, *parsed, DOVRIK_ERR_HTTP_DNS, "");
  bool is_private = false;
  for (const addrinfo* address = list; address; address = address->ai_next)
    is_private |= dovrik_netpolicy_address_is_private(address->ai_addr);
  dovrik_platform_resolve_free(list);
  return is_private ? refuse_private(call, tool, *parsed) : 0;
}

int dovrik_web_timeout_ms(const dovrik_json_t* args) {
  if (!dovrik_json_object_get(args, "timeout_ms")) return 0;
  return std::clamp(dovrik_tools_arg_int(args, "timeout_ms", 0), 1000, usual_timeout_ms);
}

size_t dovrik_web_cap(const dovrik_json_t* args, size_t usual) {
  const size_t policy = dovrik_netpolicy_max_response_bytes();
  const size_t cap = policy ? policy : usual;
  const int64_t asked = dovrik_tools_arg_int64(args, "max_bytes", 0);
  return asked > 0 ? std::min(cap, static_cast<size_t>(asked)) : cap;
}

const char* dovrik_web_reason(int rc) {
  static constexpr struct {
    int code;
    const char* words;
  } reasons[] = {
      {DOVRIK_ERR_HTTP_CONNECT, "no address accepted the connection"},
      {DOVRIK_ERR_HTTP_DNS, "the name does not resolve"},
      {DOVRIK_ERR_HTTP_CONNECT_TIMEOUT, "timed out"},
      {DOVRIK_ERR_HTTP_TRUNCATED, "the answer ended early"},
      {DOVRIK_ERR_HTTP_TOO_LARGE, "the answer is too large to hold in memory"},
      {DOVRIK_ERR_HTTP_TIMEOUT, "timed out"},
      {DOVRIK_ERR_HTTP_INTERRUPTED, "interrupted"},
      {DOVRIK_ERR_HTTP_MALFORMED, "the answer is malformed"},
      {DOVRIK_ERR_HTTP_EMPTY, "the answer is empty"},
      {DOVRIK_ERR_HTTP_WRITE_TIMEOUT, "the server did not take the request"},
      {DOVRIK_ERR_TLS_HANDSHAKE, "the TLS handshake failed"},
      {DOVRIK_ERR_TLS_VERIFY, "the TLS handshake failed"},
      {DOVRIK_ERR_TLS_IO, "the TLS connection broke"},
      {-EINVAL, "the request is too large or the answer is not HTTP"},
  };
  for (const auto& reason : reasons)
    if (reason.code == rc) return reason.words;
  return strerror(-rc);
}

std::string dovrik_web_host(const dovrik_url_t& url) {
  const std::string host = url.host;
  return host.find(':') == host.npos ? host : "[" + host + "]";
}

std::string dovrik_web_location(const dovrik_url_t& from, std::string location) {
  if (location.empty() || std::any_of(location.begin(), location.end(),
                                      [](unsigned char c) { return c <= ' ' || c == 0x7f; }))
    return "";
  const std::string scheme = from.use_tls ? "https:" : "http:";
  std::string origin = scheme + "//" + dovrik_web_host(from);
  if (from.port != (from.use_tls ? 443 : 80)) origin += ":" + std::to_string(from.port);
  const std::string path(from.path, strcspn(from.path, "?#"));
  const size_t mark = strcspn(location.c_str(), ":/?#");
  if (location[mark] == ':')
    std::transform(&location[0], &location[mark], &location[0], dovrik_ascii_lower);
  else if (location.starts_with("//"))
    location = scheme + location;
  else if (location[0] == '/')
    location = origin + location;
  else
    location = origin + (mark == 0 ? path : path.substr(0, path.rfind('/') + 1)) + location;
  dovrik_url_t parsed;
  return dovrik_url_parse(location.c_str(), &parsed) == 0 ? location : "";
}

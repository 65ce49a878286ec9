/*
 * Splits a URL by cutting pieces off the front of a view: scheme, then authority, then whatever is
 * left as the path. The output is zeroed first, which supplies the default fields and the
 * terminators of both strings. The first piece that does not fit ends the parse with its own code.
 */
#include "net/url.h"

#include <charconv>
#include <cstring>
#include <string_view>

namespace {

bool take(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

int parse_host(std::string_view host, dovrik_url_t* out) {
  if (host.empty() || host.size() >= sizeof out->host) return DOVRIK_ERR_URL_HOST;
  // Adds no terminator: the zeroed array has one, as the check above leaves at least one byte
  // free.
  host.copy(out->host, host.size());
  return 0;
}

int parse_port(std::string_view text, dovrik_url_t* out) {
  const char* end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, out->port);
  // from_chars rejects a sign, an empty text and 65536, which overflows the 16-bit port; rest ==
  // end rejects "80abc".
  return error == std::errc() && rest == end && out->port != 0 ? 0 : DOVRIK_ERR_URL_PORT;
}

}  // namespace

int dovrik_url_parse(const char* url, dovrik_url_t* out) {
  if (!url || !out) return DOVRIK_ERR_URL_ARG;
  *out = {};
  std::string_view rest = url;
  out->use_tls = take(rest, "https://");
  out->port = out->use_tls ? 443 : 80;
  if (!out->use_tls && !take(rest, "http://")) return DOVRIK_ERR_URL_SCHEME;

  // Cutting here first keeps an "@" or ":" in the path from being taken for credentials or a port.
  std::string_view authority = rest.substr(0, rest.find_first_of("/?#"));
  rest.remove_prefix(authority.size());
  if (authority.find('@') != authority.npos) return DOVRIK_ERR_URL_USERINFO;

  // Right for names and IPv4 only; an IPv6 literal contains colons, so the bracket branch replaces
  // it.
  std::string_view host = authority.substr(0, authority.find(':'));
  if (take(authority, "[")) {
    const size_t close = authority.find(']');
    if (close == authority.npos) return DOVRIK_ERR_URL_HOST;
    host = authority.substr(0, close);
    authority.remove_prefix(close + 1);
    if (!authority.empty() && authority[0] != ':') return DOVRIK_ERR_URL_HOST;
  } else {
    authority.remove_prefix(host.size());
  }
  if (const int rc = parse_host(host, out)) return rc;
  if (take(authority, ":"))
    if (const int rc = parse_port(authority, out)) return rc;

  const bool rooted = rest.starts_with('/');
  // One byte more is needed when the slash is missing: "?key=1" is copied from index 1 and becomes
  // "/?key=1".
  if (rest.size() + !rooted >= sizeof out->path) return DOVRIK_ERR_URL_PATH;
  out->path[0] = '/';
  rest.copy(out->path + !rooted, rest.size());
  return 0;
}

/*
 * Tells the user on standard error why a request failed when a setting can cure it, and gives the
 * caller a code to give up with. Each report reads the finished attempt: its result code, its HTTP
 * status and the text of the reply. Where those leave the cause open, a short second connection
 * fetches the missing fact: the new address after a redirect, whether the server speaks TLS, or
 * why a handshake failed. That connection passes no key on, and nothing is kept from one report to
 * the next.
 */
#include "api/api_failure.h"

#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "api/api_error.h"
#include "api/api_peer.h"
#include "base/arena.h"
#include "base/strutils.h"
#include "net/http.h"
#include "net/tls.h"
#include "net/url.h"
#include "platform/ui_hooks.h"
#include "term/foreign_text.h"
#include "term/output.h"

namespace {

// A connection of its own, made only to learn more about a failure of the last one.
class inquiry_t {
 public:
  // Repeats the attempt under its own TLS settings, so that it can run into the same failure and
  // note the reason.
  explicit inquiry_t(const dovrik_api_attempt_t& attempt)
      : inquiry_t(attempt, attempt.url.use_tls, attempt.config->insecure) {}
  // Settings that differ from the attempt's test a guess, as the TLS report does. Both members
  // have their initial values before this body runs, so the call finds conn_ NULL and reason_
  // empty.
  inquiry_t(const dovrik_api_attempt_t& attempt, bool use_tls, bool insecure) {
    dovrik_http_connect_ex(attempt.url.host, attempt.url.port, use_tls, insecure, 5000,
                           dovrik_platform_ui_poll, &conn_, nullptr, reason_, sizeof reason_);
  }
  ~inquiry_t() { dovrik_http_close(conn_); }
  // The object owns conn_ and closes it at its end; a copy would close the same connection twice.
  inquiry_t(const inquiry_t&) = delete;
  inquiry_t& operator=(const inquiry_t&) = delete;

  bool has_answer() const { return conn_ != nullptr; }
  const char* tls_reason() const { return reason_; }

  // Where the server sends a request for that path to; "" when it doesn't.
  std::string new_place(const dovrik_api_attempt_t& attempt) {
    dovrik_http_response_t response = {};
    const dovrik_arena_scope_t arena;
    if (!conn_ || !arena) return "";
    // The return code is not looked at: response starts zeroed, and as long as it holds no headers
    // the loop below finds nothing.
    dovrik_http_request(conn_, {.method = "GET", .path = attempt.path}, arena, &response);
    // Header names come in any case. The returned string is built before the arena scope ends, so
    // it doesn't depend on the response.
    for (int i = 0; i < response.header_count; i++)
      if (strcasecmp(response.header_names[i], "Location") == 0) return response.header_values[i];
    return "";
  }

 private:
  dovrik_http_conn_t* conn_ = nullptr;
  char reason_[256] = "";
};

bool is_redirect(int status) {
  // 304 lies in the range but means "not modified" and names no other address.
  return status >= 301 && status <= 308 && status != 304;
}

// Nobody follows: the key would go to an address that the user has not named.
int report_redirect(const dovrik_api_attempt_t& attempt) {
  std::string place = inquiry_t(attempt).new_place(attempt);
  place = place.substr(0, place.find_first_of("?#"));
  if (place.ends_with(attempt.exchange->path))
    place.resize(place.size() - strlen(attempt.exchange->path));
  // Without a known target the sentence ends after "has moved", and the hint shows the word URL
  // for the user to fill in.
  dovrik_out_printf(stderr,
                    "[api] HTTP %d: %s has moved%s%s.\n  hint: dovrik config set api_base %s\n",
                    attempt.reply.status, dovrik_api_shown_url(attempt.config->api_base).c_str(),
                    place.empty() ? "" : " to ", dovrik_api_shown_url(place).c_str(),
                    place.empty() ? "URL" : dovrik_api_shown_url(place).c_str());
  return DOVRIK_ERR_API_REQUEST;
}

// When the configuration names a key variable that is not set, 401 or 403 is proof enough.
// Otherwise it takes more: a 401 that came again after a retry, no key in the configuration, and a
// body that classifies as an authentication error.
bool lacks_key(const dovrik_api_attempt_t& attempt, bool was_retried) {
  const dovrik_api_reply_t& reply = attempt.reply;
  if (dovrik_is_set(attempt.config->unset_key_variable))
    return reply.status == 401 || reply.status == 403;
  return was_retried && reply.status == 401 && !dovrik_is_set(attempt.config->api_key) &&
         dovrik_api_classify_error(reply.status, reply.body) == DOVRIK_ERR_API_AUTH;
}

int report_missing_key(const dovrik_api_attempt_t& attempt) {
  // A std::string can't be made from NULL, hence the empty text in its place. An empty variable
  // then selects the wording for a key that was not configured at all.
  const std::string variable =
      dovrik_text_filtered(attempt.config->unset_key_variable ?: "", false);
  dovrik_out_printf(
      stderr, "[api] HTTP %d: the server wants a key, and %s.\n", attempt.reply.status,
      variable.empty() ? "none was sent"
                       : (variable + ", which api_key_env names, is not set").c_str());
  if (variable.empty())
    dovrik_out_puts(stderr,
                    "  hint: dovrik config set api_key KEY, or --api-key KEY for one run.\n");
  return DOVRIK_ERR_API_AUTH;
}

// A server that misses a model, or a way to serve it, gives the reason; one that misses the path
// says no more than that.
bool is_wrong_path(const dovrik_api_reply_t& reply) {
  if (reply.status == 405 || reply.status == 200) return true;
  // This has to come before the search for phrases: "model x not found" contains "not found" too,
  // but there the path was right.
  if (reply.status != 404 || strcasestr(reply.body, "model") ||
      strcasestr(reply.body, "deployment"))
    return false;
  const std::string says = dovrik_api_error_sentence(reply.body);
  for (const char* nothing : {"not found", "no such", "invalid url", "unknown", "cannot post"})
    if (strcasestr(says.c_str(), nothing)) return true;
  // A 404 without any explanation counts as a wrong path as well.
  return says.empty();
}

int report_wrong_path(const dovrik_api_attempt_t& attempt) {
  std::string base = dovrik_api_shown_url(attempt.config->api_base);
  base.resize(std::min(base.find('?'), base.find_last_not_of('/') + 1));
  // A login page of the network, or a server's user interface, answers on every path.
  dovrik_out_printf(stderr,
                    "[api] HTTP %d: there is %s at %s%s.\n  hint: Check the path of api_base "
                    "(most end in /v1): dovrik config set api_base URL, or --api-base.\n",
                    attempt.reply.status,
                    attempt.reply.status == 200 ? "something else than a model" : "nothing",
                    base.c_str(), attempt.exchange->path);
  if (const char* hint = dovrik_api_hint(DOVRIK_ERR_API_REQUEST, attempt.exchange->path))
    dovrik_out_printf(stderr, "  hint: Or %s.\n", hint);
  return DOVRIK_ERR_API_REQUEST;
}

}  // namespace

void dovrik_api_failure_report_base(const char* api_base) {
  dovrik_url_t url;
  // Only the parser's verdict counts here, and url itself is not read. Any result but the one for
  // a login gets the general explanation.
  const bool has_login = dovrik_url_parse(api_base, &url) == DOVRIK_ERR_URL_USERINFO;
  dovrik_out_printf(stderr, "[api] api_base \"%s\" %s\n",
                    dovrik_api_shown_url(api_base ?: "").c_str(),
                    has_login ? "has a user name or password before the host, which is never "
                                "sent. Leave it out and set api_key."
                              : "is no URL. It begins with http:// or https:// and holds no "
                                "blanks.");
}

int dovrik_api_failure_report_answer(const dovrik_api_attempt_t& attempt, bool was_retried) {
  const int status = attempt.reply.status;
  const bool essential = attempt.exchange->essential;
  // A 200 that could not be parsed is explained like a wrong path, but the caller still gets the
  // parse error as its code.
  if (attempt.rc == DOVRIK_ERR_API_PARSE && essential && status == 200) {
    report_wrong_path(attempt);
    return attempt.rc;
  }
  if (attempt.rc != DOVRIK_ERR_HTTP_STATUS) return 0;
  // The three reports can't compete: a wrong path needs 200, 404 or 405, a redirect 301 to 308,
  // and a missing key 401 or 403.
  if (essential && is_wrong_path(attempt.reply)) return report_wrong_path(attempt);
  if (is_redirect(status)) return report_redirect(attempt);
  return lacks_key(attempt, was_retried) ? report_missing_key(attempt) : 0;
}

int dovrik_api_failure_report_tls(const dovrik_api_attempt_t& attempt) {
  const int rc = attempt.rc;
  // A server that expects TLS hangs up on a request without, or answers with an alert.
  const bool broke = rc == -ECONNRESET || rc == -EPIPE || rc == DOVRIK_ERR_HTTP_TRUNCATED ||
                     rc == DOVRIK_ERR_HTTP_EMPTY || rc == DOVRIK_ERR_HTTP_MALFORMED;
  // The cheap conditions come first, so the second connection is made only when they leave TLS as
  // a likely cause. A body that had begun to arrive shows that the server does speak plain HTTP.
  // The test goes without the certificate check, because a bad certificate also proves that TLS is
  // spoken.
  if (!broke || attempt.url.use_tls || attempt.received ||
      !inquiry_t(attempt, true, true).has_answer())
    return 0;
  dovrik_out_printf(stderr,
                    "[api] %s was asked without TLS, and expects it.\n  hint: Its address begins "
                    "with https://, and no_tls must be off.\n",
                    dovrik_api_shown_url(attempt.config->api_base).c_str());
  return DOVRIK_ERR_API_REQUEST;
}

std::string dovrik_api_failure_report_unreachable(const dovrik_api_attempt_t& attempt) {
  const int rc = attempt.rc;
  const bool is_tls = rc == DOVRIK_ERR_TLS_VERIFY || rc == DOVRIK_ERR_TLS_HANDSHAKE;
  // The text is copied into reason before the temporary connection and its buffer are gone. It can
  // be empty, for instance when the second try succeeds.
  const std::string reason = is_tls ? inquiry_t(attempt).tls_reason() : "";
  // The detailed reason wins; the fixed sentences below stand in for it, chosen by the code.
  const char* cause = !reason.empty()             ? reason.c_str()
                      : rc == DOVRIK_ERR_HTTP_DNS ? "the host name could not be looked up"
                      : rc == DOVRIK_ERR_HTTP_CONNECT
                          ? "the connection was refused, or no route leads there"
                      : rc == DOVRIK_ERR_HTTP_CONNECT_TIMEOUT ? "the host does not answer"
                      : rc == DOVRIK_ERR_TLS_VERIFY           ? "its certificate is not trusted"
                      : rc == DOVRIK_ERR_TLS_HANDSHAKE        ? "the TLS handshake failed"
                                                              : nullptr;
  if (!cause) return "";
  dovrik_out_printf(stderr, "[api] Cannot reach %s: %s.\n",
                    dovrik_api_shown_url(attempt.config->api_base).c_str(), cause);
  const auto says = [&](const char* text) { return reason.find(text) != reason.npos; };
  // Such texts come from the TLS library when the bytes it got back were no TLS.
  if (says("wrong version number") || says("http request"))
    dovrik_out_puts(stderr, "  hint: A server without TLS has an address with http://.\n");
  // Further certificates don't help against a wrong host name or an expired certificate, so for
  // those the hint names just --insecure.
  if (says("certificate verify failed"))
    dovrik_out_printf(stderr, "  hint: %s--insecure goes without the check.\n",
                      says("mismatch") || says("expired") ? ""
                      : says("local issuer")
                          ? "The package ca-certificates has the usual certificates, and "
                            "DOVRIK_CA_BUNDLE names a file with further ones to trust; "
                          : "DOVRIK_CA_BUNDLE names a file with further certificates to trust; ");
  return cause;
}

// The tool web_fetch: one request, whose answer comes back as text.
#include <strings.h>

#include <cstring>

#include "base/buffer.h"
#include "base/json_scan.h"
#include "base/strutils.h"
#include "base/utf8.h"
#include "net/http_cache.h"
#include "packs/web/web_connect.h"
#include "packs/web/web_tools.h"
#include "text/html_text.h"
#include "tools/tool_output.h"

namespace {

using call_t = const dovrik_pack_call_t&;
using view_t = std::string_view;

constexpr size_t usual_cap = 2 << 20;

// 0: it only reads; 1: it changes something on the server; -1: unknown.
int dovrik_web_method_parse(view_t method) {
  if (method.empty() || method == "GET" || method == "HEAD") return 0;
  return method == "POST" || method == "PUT" || method == "PATCH" || method == "DELETE" ? 1 : -1;
}

bool dovrik_tool_web_fetch_reads(const dovrik_json_t* args) {
  return dovrik_web_method_parse(dovrik_pack_text(args, "method")) == 0;
}

int dovrik_tool_web_fetch_check(const dovrik_json_t* args, const dovrik_tool_ctx_t*) {
  const int kind = dovrik_web_method_parse(dovrik_pack_text(args, "method"));
  return kind == 0 ? 0 : kind == 1 ? ASK : DENY;
}

struct headers_t {
  std::string own;  // the caller's lines
  bool has_agent = false, has_accept = false, has_encoding = false;

  // NULL, or what is wrong with the member.
  const char* add(const dovrik_json_member_t& member) {
    if (member.value.type != DOVRIK_JSON_STRING) return "values must be strings";
    const view_t value(member.value.string.bytes, member.value.string.length);
    if (!*member.key) return "has empty key";
    if (strpbrk(member.key, "\r\n:")) return "key contains illegal character (CR/LF/':')";
    if (strpbrk(member.key, " \t")) return "key contains a blank";
    if (value.find_first_of("\r\n") != value.npos)
      return "value contains CR/LF (header-injection guard)";
    if (value.find('\0') != value.npos) return "value contains a NUL";
    const auto is = [&](const char* name) { return strcasecmp(member.key, name) == 0; };
    if (is("Host") || is("Content-Length") || is("Content-Type") || is("Transfer-Encoding"))
      return nullptr;
    has_agent |= is("User-Agent");
    has_accept |= is("Accept");
    has_encoding |= is("Accept-Encoding");
    own.append(member.key).append(": ").append(value).append("\r\n");
    return nullptr;
  }

  std::string lines() const {
    return std::string(has_encoding ? "" : "Accept-Encoding: identity\r\n") +
           (has_agent ? "" : "User-Agent: dovrik/web_fetch\r\n") +
           (has_accept ? "" : "Accept: text/html,text/plain,*/*\r\n") + own;
  }
};

int read_headers(call_t call, headers_t* headers) {
  const dovrik_json_t* given = dovrik_json_object_get(call.args, "headers");
  if (!given || given->type != DOVRIK_JSON_OBJECT) return 0;
  for (const dovrik_json_member_t& member : std::span(given->object.members, given->object.count))
    if (const char* wrong = headers->add(member))
      return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "web_fetch: 'headers' %s", wrong);
  return 0;
}

struct cache_state_t {
  const char *name, *marker;
};
constexpr cache_state_t unused = {"", ""};
constexpr cache_state_t hit = {"hit", "[dovrik cache: hit (304 not modified)]\n"};
constexpr cache_state_t stored = {"stored", "[dovrik cache: stored]\n"};
constexpr cache_state_t miss = {"miss", "[dovrik cache: miss (no validator)]\n"};

struct page_t {
  const dovrik_http_response_t& response;
  view_t body;
  const cache_state_t& cache;
};

int answer_json(call_t call, const page_t& page, view_t shown) {
  std::string out = R"({"status":)" + std::to_string(page.response.status);
  dovrik_json_append_quoted(out += R"(,"content_type":)", page.response.content_type);
  dovrik_json_append_quoted(out += R"(,"url":)", call.str("url"));
  if (!dovrik_utf8_valid(shown))
    return call.answer(0, R"(%s,"error":"%s","body_bytes":%zu})", out.c_str(),
                       "binary body — use format=text and decode bytes manually; format=json "
                       "requires UTF-8 content per RFC 8259",
                       shown.size());
  out += shown.size() < page.body.size() ? R"(,"truncated":true)" : R"(,"truncated":false)";
  dovrik_json_append_quoted(out += R"(,"cache":)", page.cache.name);
  dovrik_json_append_quoted(out += R"(,"body":)", shown);
  return call.answer(0, "%s}", out.c_str());
}

int answer(call_t call, const page_t& page) {
  const size_t cap = dovrik_web_cap(call.args, usual_cap);
  const view_t shown =
      page.body.size() <= cap
          ? page.body
          : page.body.substr(0, dovrik_utf8_safe_len_n(page.body.data(), page.body.size(), cap));
  if (dovrik_pack_text(call.args, "format") == "json") return answer_json(call, page, shown);
  std::string out = call.flag("cache_info") ? page.cache.marker : "";
  const size_t nul = shown.find('\0');
  out += shown.substr(0, nul);
  if (nul == shown.npos && shown.size() == page.body.size())
    return call.answer(0, "%s", out.c_str());
  const char* hint =
      nul != shown.npos ? "the text ends at a NUL byte; use web_save for binary content"
      : &page.cache == &hit
          ? "raise max_bytes or use a more specific URL (cached body is larger than the cap)"
          : "raise max_bytes or fetch a narrower URL";
  const char* marker = dovrik_tools_truncation_marker(
      call.arena, "output", std::min(nul, shown.size()), page.body.size(), hint);
  return marker ? call.answer(0, "%s\n%s\n", out.c_str(), marker)
                : call.answer(-1, "out of memory");
}

// A text without UTF-8, as browsers read it: the model could not be shown its bytes. "" for any
// other body.
std::string from_latin(const char* type, view_t body) {
  static constexpr uint16_t extras[] = {
      // of Windows, from 0x80 on
      0x20AC, 0x81,   0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
      0x2039, 0x0152, 0x8D,   0x017D, 0x8F,   0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
      0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D,   0x017E, 0x0178};
  const char* charset = strcasestr(type, "charset=");
  const bool is_latin = !charset || strcasestr(charset, "8859-1") ||
                        strcasestr(charset, "latin1") || strcasestr(charset, "windows-1252");
  if (strncasecmp(type, "text/", 5) != 0 || !is_latin || dovrik_utf8_valid(body)) return "";
  std::string text;
  for (const unsigned char c : body) {
    char bytes[4];
    const uint32_t cp = c >= 0x80 && c < 0xA0 ? extras[c - 0x80] : c;
    text.append(bytes, dovrik_utf8_encode(cp, bytes));
  }
  return text;
}

// `cache` is NULL when the answer is not for keeping.
int answer_fresh(call_t call, const dovrik_http_response_t& response, dovrik_http_cache_t* cache) {
  const char* packed = dovrik_http_header_get(&response, "Content-Encoding");
  if (dovrik_is_set(packed) && strcasecmp(packed, "identity") != 0)
    return call.answer(
        -1,
        "web_fetch: the server sent the body packed (%s), which it was not asked to: "
        "take web_save and unpack the file",
        packed);
  view_t body(response.body, response.body_len);
  const std::string text = from_latin(response.content_type, body);
  if (!text.empty()) body = text;
  dovrik_buffer_t reduced;
  if (strstr(response.content_type, "html") || strstr(response.content_type, "xml")) {
    dovrik_html_to_text(body, &reduced);
    if (reduced.failed()) return call.answer(-1, "out of memory");
    body = reduced.size() ? reduced.view() : "";
  }
  if (!cache) return answer(call, {response, body, unused});
  const bool keeps = response.status == 200 && (response.etag || response.last_modified);
  if (keeps)
    dovrik_http_cache_store(cache, call.str("url"), response.etag, response.last_modified,
                            body.data(), body.size());
  return answer(call, {response, body, keeps ? stored : miss});
}

// Adds the lines that ask whether the cache's copy is still good. False when it has none.
bool ask_conditionally(dovrik_http_cache_t* cache, const char* url, dovrik_arena_t* arena,
                       std::string* lines, view_t* copy) {
  const char *etag = nullptr, *modified = nullptr;
  const void* body = nullptr;
  size_t len = 0;
  if (dovrik_http_cache_lookup(cache, url, arena, &etag, &modified, &body, &len) != 0) return false;
  if (etag) lines->append("If-None-Match: ").append(etag).append("\r\n");
  if (modified) lines->append("If-Modified-Since: ").append(modified).append("\r\n");
  *copy = {static_cast<const char*>(body), len};
  return true;
}

// What the server says beside the status: where the page has gone, or what went wrong.
std::string explain(const dovrik_url_t& url, const dovrik_http_response_t& response) {
  constexpr size_t max_shown = 500;
  const char* location = dovrik_http_header_get(&response, "Location");
  const std::string place = dovrik_web_location(url, location ?: "");
  if (response.status / 100 == 3 && !place.empty()) return ", which leads to " + place;
  dovrik_buffer_t text;
  const view_t body(response.body ?: "", response.body_len);
  if (strstr(response.content_type, "html"))
    dovrik_html_to_text(body, &text);
  else
    text.append(body);
  const view_t said = text.size() ? text.view() : "";
  if (said.empty() || said.find('\0') != said.npos || !dovrik_utf8_valid(said)) return "";
  const size_t shown = dovrik_utf8_safe_len_n(said.data(), said.size(), max_shown);
  return ": " + std::string(said.substr(0, shown)) + (shown < said.size() ? "…" : "");
}

int dovrik_tool_web_fetch(call_t call) {
  const std::string url(dovrik_pack_text(call.args, "url"));
  if (url.empty()) return call.missing("url");
  const char* method = *call.str("method") ? call.str("method") : "GET";
  const int kind = dovrik_web_method_parse(method);
  if (kind < 0)
    return call.answer(DOVRIK_ERR_TOOL_SCHEMA, "web_fetch: unsupported method: %s", method);
  headers_t headers;
  if (const int rc = read_headers(call, &headers)) return rc;
  dovrik_web_link_t link;
  if (const int rc = dovrik_web_connect(call, "web_fetch", url, &link)) return rc;

  const dovrik_arena_scope_t scratch;
  if (!scratch) return call.answer(-1, "out of memory");
  // The cache knows a body only by its URL, and headers may ask for another one.
  const bool plain = strcmp(method, "GET") == 0 && headers.own.empty() && !call.flag("no_cache");
  dovrik_http_cache_t* cache = plain ? dovrik_http_cache_global() : nullptr;
  std::string lines = headers.lines();
  view_t copy;
  const bool has_copy = cache && ask_conditionally(cache, url.c_str(), scratch, &lines, &copy);

  const bool sends = kind == 1 && dovrik_json_object_get(call.args, "body");
  const view_t body = sends ? dovrik_pack_text(call.args, "body") : view_t();
  const char* type = *call.str("content_type") ? call.str("content_type") : "application/json";
  dovrik_http_response_t response = {};
  const int rc = dovrik_http_request(link.conn.get(),
                                     {.method = method,
                                      .path = link.url.path,
                                      .content_type = sends ? type : nullptr,
                                      .body = body.data(),
                                      .len = body.size(),
                                      .extra_headers = lines.c_str()},
                                     scratch, &response);
  if (rc == 0) return answer_fresh(call, response, cache);
  if (rc != DOVRIK_ERR_HTTP_STATUS)
    return call.answer(-1, "request to %s failed (rc=%d): %s", url.c_str(), rc,
                       dovrik_web_reason(rc));
  if (response.status == 304 && has_copy) return answer(call, {response, copy, hit});
  return call.answer(-1, "HTTP %d for %s%s", response.status, url.c_str(),
                     explain(link.url, response).c_str());
}

}  // namespace

const dovrik_tool_def_t dovrik_web_fetch_def = {
    .name = "web_fetch",
    .description =
        "Fetch an HTTP(S) URL.  The default method GET returns the body as text, with HTML reduced "
        "to plain text.  POST/PUT/PATCH/DELETE take custom headers and a body, and issue the "
        "approval gate since they modify remote state.  Redirects are not followed.  For binary or "
        "large downloads use web_save.  Subject to network policy: --no-network blocks all calls; "
        "DOVRIK_WEB_ALLOWED_HOSTS may restrict hostnames.",
    .parameters_schema =
        R"({"type":"object","additionalProperties":false,"properties":{)"
        R"("url":{"type":"string","description":"HTTP/HTTPS URL to fetch"},)"
        R"("method":{"type":"string","enum":["GET","POST","PUT","PATCH","DELETE","HEAD"], )"
        R"("description":"Default GET.  All but GET and HEAD trigger the approval gate."},)"
        R"("headers":{"type":"object","additionalProperties":{"type":"string"}, )"
        R"("description":"Extra request headers.  Host / Content-Length / Content-Type are )"
        R"(managed by dovrik and will be overridden if set here."},)"
        R"("body":{"type":"string","description":"Sent verbatim, except with GET and HEAD."},)"
        R"("content_type":{"type":"string","description":"Content-Type of the body (default )"
        R"(application/json)."},)"
        R"("max_bytes":{"type":"integer","description":"Lowers the cap on the returned body )"
        R"((network policy max, otherwise 2 MiB)."},)"
        R"("timeout_ms":{"type":"integer","description":"Most milliseconds for the whole call )"
        R"j((1000-600000, default 600000)"},)j"
        R"("cache_info":{"type":"boolean","description":"Prepend a one-line cache marker to a )"
        R"(text result."},)"
        R"("no_cache":{"type":"boolean","description":"Bypass the response cache: send no )"
        R"(validators, store nothing."},)"
        R"("format":{"type":"string","enum":["text","json"],"description":"Default text.  json )"
        R"(returns a single object {status, content_type, body, truncated, cache}, or for a )"
        R"(body that is not UTF-8 {status, content_type, url, error, body_bytes}.  Errors keep )"
        R"(the standard error envelope whatever the format."})"
        R"(},"required":["url"]})",
    .handler = dovrik_pack_handler<dovrik_tool_web_fetch>,
    .state = NETWORK,
    .brief = {"Get a web page as plain text.{bash:  For a server on this machine use curl.}",
              "url"},
    .concurrency_safe = true,
    .only_reads = dovrik_tool_web_fetch_reads,
    .check_permission = dovrik_tool_web_fetch_check,
    .risk_level = DOVRIK_RISK_WRITE,
    .permission_group = "web",
    .touches = {.fetches = "url"}};

/*
 * Turns the bytes received so far into a request head, or into the status to refuse it with. The
 * search for the blank line comes first; only once it is found does parse_head count the lines,
 * size the field array by that count and pass the lines on in order, the request line before the
 * fields. The helpers cut text off the front of a view into the caller's buffer, and what is kept
 * is copied into the arena. The functions at the end look up a parsed field, decode percent
 * escapes and compare words.
 */
#include "httpd/httpd_parse.h"

#include <algorithm>
#include <charconv>
#include <string_view>

#include "base/arena.h"
#include "base/split.h"
#include "base/strutils.h"
#include "net/http_head.h"

namespace {

using text_t = std::string_view;
constexpr size_t npos = text_t::npos;

bool is_digit(char c) {
  return c >= '0' && c <= '9';
}

// Neither the blank nor the colon is in the set, so "Content-Length " and a folded line such as "
// c: d" fail here as field names.
bool is_token(text_t text) {
  return !text.empty() && std::all_of(text.begin(), text.end(), [](char c) {
    const char lower = dovrik_ascii_lower(c);
    return (lower >= 'a' && lower <= 'z') || is_digit(c) ||
           text_t("-!#$%&'*+.^_|~`").find(c) != npos;
  });
}

bool is_control(unsigned char c) {
  return c < ' ' || c == 0x7f;
}

// Takes what precedes the separator off the text, and the separator too.
text_t take_until(text_t* text, text_t separator) {
  // Without a separator find gives npos, so the whole text is taken and nothing is left over. From
  // "GET / HTTP/1.1" the first call takes "GET" and leaves "/ HTTP/1.1".
  const text_t taken = text->substr(0, text->find(separator));
  text->remove_prefix(std::min(text->size(), taken.size() + separator.size()));
  return taken;
}

// The lines of a head that ends with CR LF; 0 when a CR or LF stands alone.
size_t count_lines(text_t head) {
  size_t lines = 0;
  for (size_t i = 0; i < head.size(); i++) {
    // The step to head[++i] stays inside the text because the head ends with CR LF. The CR LF pair
    // is consumed as one, so its LF is not mistaken for a lone one.
    if (head[i] == '\n' || (head[i] == '\r' && head[++i] != '\n')) return 0;
    lines += head[i] == '\n';
  }
  return lines;
}

// Like the next two it returns 0, or the status to answer with.
int parse_request_line(text_t line, dovrik_arena_t* arena, dovrik_httpd_head_t* out) {
  // The order of the two declarations matters: each call shortens the line, and what remains must
  // be the version. A doubled blank after the method gives an empty target and so 400.
  const text_t method = take_until(&line, " "), target = take_until(&line, " ");
  if (!is_token(method) || target.empty() || std::any_of(target.begin(), target.end(), is_control))
    return 400;
  if (line.size() != 8 || !line.starts_with("HTTP/") || !is_digit(line[5]) || line[6] != '.' ||
      !is_digit(line[7]))
    return 400;
  // The shape was checked above, so "HTTP/2.0" and "HTTP/1.2" are well formed but get 505, not
  // 400.
  if (line[5] != '1' || line[7] > '1') return 505;
  out->http_minor = line[7] - '0';
  out->method = dovrik_arena_strndup(arena, method.data(), method.size());
  out->target = dovrik_arena_strndup(arena, target.data(), target.size());
  return out->method && out->target ? 0 : 500;
}

int parse_field(text_t line, dovrik_arena_t* arena, dovrik_httpd_head_t* out) {
  const size_t colon = line.find(':');
  if (colon == npos) return 400;
  const text_t name = line.substr(0, colon), value = dovrik_trimmed(line.substr(colon + 1));
  if (!is_token(name) ||
      std::any_of(value.begin(), value.end(), [](char c) { return c != '\t' && is_control(c); }))
    return 400;
  if (dovrik_http_same_word(name, "content-length")) {
    const auto number = std::from_chars(value.begin(), value.end(), out->content_length);
    // The counter is still 0 for the first such field, so a second one is refused even if it
    // repeats the same number. The number must fill the value: "+1", "1, 1", an empty value and
    // one beyond 64 bits all fail.
    if (out->has_content_length++ || number.ec != std::errc() || number.ptr != value.end())
      return 400;
  } else if (dovrik_http_same_word(name, "transfer-encoding")) {
    if (out->chunked++ || !dovrik_http_same_word(value, "chunked")) return 400;
  }
  // Needs no bound check, since parse_head calls this at most once for each slot it allocated.
  dovrik_httpd_header_t& header = out->headers[out->header_count++];
  header.name = dovrik_arena_strndup(arena, name.data(), name.size());
  header.value = dovrik_arena_strndup(arena, value.data(), value.size());
  return header.name && header.value ? 0 : 500;
}

int parse_head(text_t head, dovrik_arena_t* arena, size_t max_headers, dovrik_httpd_head_t* out) {
  out->head_len = head.size();
  const size_t lines = count_lines(head);
  if (lines == 0) return 400;
  // The request line and the closing empty line are not fields: a head of three lines has one
  // field.
  const size_t fields = lines - 2;
  if (fields > max_headers) return 431;
  out->headers = dovrik_arena_array<dovrik_httpd_header_t>(arena, fields);
  if (fields && !out->headers) return 500;
  int status = parse_request_line(take_until(&head, "\r\n"), arena, out);
  for (size_t i = 0; i < fields && status == 0; i++)
    status = parse_field(take_until(&head, "\r\n"), arena, out);
  // Can only be judged after the last field, as the two may come in either order.
  return status == 0 && out->chunked && out->has_content_length ? 400 : status;
}

}  // namespace

void dovrik_httpd_limits_default(dovrik_httpd_limits_t* out) {
  *out = {65536, 100};
}

int dovrik_httpd_parse_request(const char* buf, size_t len, dovrik_arena_t* arena,
                               const dovrik_httpd_limits_t* limits, dovrik_httpd_head_t* out) {
  dovrik_httpd_limits_t caps;
  dovrik_httpd_limits_default(&caps);
  if (limits && limits->max_head_bytes) caps.max_head_bytes = limits->max_head_bytes;
  if (limits && limits->max_headers) caps.max_headers = limits->max_headers;

  *out = {};
  // The blank line must lie within the cap too. If it does not, fewer bytes than the cap mean that
  // more may come, while a full cap means 431.
  const size_t end = text_t(buf, std::min(len, caps.max_head_bytes)).find("\r\n\r\n");
  if (end == npos && len < caps.max_head_bytes) return DOVRIK_HTTPD_PARSE_INCOMPLETE;
  const int status = end == npos ? 431 : parse_head({buf, end + 4}, arena, caps.max_headers, out);
  if (status == 0) return DOVRIK_HTTPD_PARSE_OK;
  *out = {};
  // The head was cleared again just before, so a refused one shows no half-filled fields, only its
  // status.
  out->status = status;
  return DOVRIK_HTTPD_PARSE_ERROR;
}

const char* dovrik_httpd_request_header(const dovrik_httpd_head_t* head, const char* name) {
  for (size_t i = 0; i < head->header_count; i++)
    if (dovrik_httpd_strieq(head->headers[i].name, name)) return head->headers[i].value;
  return nullptr;
}

char* dovrik_httpd_url_decode(dovrik_arena_t* arena, const char* src, size_t len) {
  // Decoding never lengthens the text, so len + 1 bytes are enough: "a%20b" shrinks from 5 bytes
  // to 3. A "%00" becomes a NUL inside the copy, where a C string would seem to end.
  char* text = static_cast<char*>(dovrik_arena_push(arena, len + 1));
  if (!text) return nullptr;
  char* out = text;
  for (const char* end = src + len; src < end;) {
    uint8_t byte = 0;
    // Two more bytes must exist before they are read, and both must be hex digits: "%4g" stops the
    // conversion early and is copied as it stands.
    const bool escaped =
        *src == '%' && end - src > 2 && std::from_chars(src + 1, src + 3, byte, 16).ptr == src + 3;
    *out++ = escaped ? static_cast<char>(byte) : *src;
    src += escaped ? 3 : 1;
  }
  *out = 0;
  return text;
}

int dovrik_httpd_token_list_has(const char* value, const char* token) {
  return value && dovrik_http_lists(value, token);
}

int dovrik_httpd_strieq(const char* a, const char* b) {
  return dovrik_http_same_word(a, b);
}

// httpd/httpd_parse.h — the head of a request, read strictly: what two servers could understand
// differently is refused.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_arena_t;

struct dovrik_httpd_limits_t {  // 0 means the default
  size_t max_head_bytes;        // 65536
  size_t max_headers;           // 100
};

struct dovrik_httpd_header_t {
  const char* name;   // in the case it was sent in
  const char* value;  // without blanks around it
};

struct dovrik_httpd_head_t {
  const char* method;
  const char* target;  // not decoded
  int http_minor;      // 0 or 1
  dovrik_httpd_header_t* headers;
  size_t header_count;
  int has_content_length;
  uint64_t content_length;
  int chunked;
  size_t head_len;  // where the body begins
  int status;       // 0, or what to answer a refused head with: 400, 431, 500, 505
};

enum { DOVRIK_HTTPD_PARSE_INCOMPLETE, DOVRIK_HTTPD_PARSE_OK, DOVRIK_HTTPD_PARSE_ERROR };

void dovrik_httpd_limits_default(dovrik_httpd_limits_t* out);

// Looks at the bytes received so far and returns one of the three results above; `limits` may be
// NULL. The strings of *out live in the arena, which an incomplete head leaves untouched.
int dovrik_httpd_parse_request(const char* buf, size_t len, dovrik_arena_t* arena,
                               const dovrik_httpd_limits_t* limits, dovrik_httpd_head_t* out);

// The value of the first field of that name, whatever its case; NULL without one.
const char* dovrik_httpd_request_header(const dovrik_httpd_head_t* head, const char* name);

// A copy with every "%XX" as its byte; other "%" and "+" stay. NULL when memory runs out.
char* dovrik_httpd_url_decode(dovrik_arena_t* arena, const char* src, size_t len);

// These two ignore the case of ASCII letters and return 1 or 0.
int dovrik_httpd_token_list_has(const char* value, const char* token);  // "a, b" has "B"
int dovrik_httpd_strieq(const char* a, const char* b);

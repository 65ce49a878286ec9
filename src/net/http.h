// net/http.h — the HTTP/1.1 client: one kept connection, any number of requests in turn.
//
// A response is read whole into the caller's arena, or streamed to a callback. Redirects are
// reported, not followed; nothing is decompressed; cookies and credentials are the caller's, given
// as extra header lines. Extra headers are complete lines, each ended by CR LF; NULL means none.
#pragma once

#include <cstddef>
#include <cstdint>

#include "net/http_conn.h"

struct dovrik_arena_t;

// Lives in the caller's arena, the record itself with the caller.
struct dovrik_http_response_t {
  int status;
  char* content_type;  // "" when absent
  char* body;          // ends with a NUL that body_len does not count; NULL when not read
  size_t body_len;
  int retry_after_secs;  // 0 when absent or a day and more
  char* etag;            // NULL when absent, as the next
  char* last_modified;
  char** header_names;  // the other headers, at most 32, in the order received
  char** header_values;
  int header_count;
};

// Receives a streamed body in pieces of at most 4096 bytes. A negative result ends the transfer
// and becomes its result.
using dovrik_http_chunk_fn = int (*)(const void* data, size_t len, void* user);

// Follows a request body: first with sent = 0, then after each piece written.
using dovrik_http_progress_fn = void (*)(size_t sent, size_t total, void* user);

// One part of a multipart/form-data body.
struct dovrik_http_part_t {
  const char* name;
  const char* filename;      // NULL for a plain field
  const char* content_type;  // NULL means application/octet-stream
  const void* data;
  size_t len;
};

struct dovrik_http_request_t {
  const char* method = "GET";
  const char* path = "/";
  const char* content_type = nullptr;
  const void* body = nullptr;
  size_t len = 0;
  const dovrik_http_part_t* parts = nullptr;  // instead of content_type, body and len
  size_t part_count = 0;
  const char* extra_headers = nullptr;
  dovrik_http_progress_fn progress = nullptr;
  void* progress_user = nullptr;
};

// Where a streamed request leaves what is not the body of a success; each may be absent.
struct dovrik_http_outputs_t {
  int* status = nullptr;
  int* retry_after_secs = nullptr;
  int64_t* content_length = nullptr;           // -1 when unknown
  dovrik_http_response_t* response = nullptr;  // without the body; its strings need the arena
  dovrik_arena_t* arena = nullptr;
  char* error = nullptr;  // the body of a non-2xx answer, cut to fit and terminated
  size_t error_size = 0;
};

// Reads the whole response. 0 for a 2xx status, DOVRIK_ERR_HTTP_STATUS for any other (*out is
// filled in both cases), else the code of the failure. arena and out may both be NULL.
int dovrik_http_request(dovrik_http_conn_t* conn, const dovrik_http_request_t& request,
                        dovrik_arena_t* arena, dovrik_http_response_t* out);

// Hands the body to the callback. 0 once a 2xx body was delivered whole, DOVRIK_ERR_HTTP_STATUS for
// another status (the callback is not called), the callback's negative result, or the code of the
// failure. The outputs are filled before the first piece is delivered.
int dovrik_http_stream(dovrik_http_conn_t* conn, const dovrik_http_request_t& request,
                       const dovrik_http_outputs_t& out, dovrik_http_chunk_fn on_chunk, void* user);

// The value of a header in header_names, whatever its case; NULL when absent.
const char* dovrik_http_header_get(const dovrik_http_response_t* response, const char* name);

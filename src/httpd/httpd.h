// httpd/httpd.h — a small HTTP/1.1 server with optional TLS, whose one handler answers every
// request.
//
// In this order: config_default, alloc, listen, run (blocks; on a thread of the caller's), stop
// (from another), join, free. A connection takes a thread only while the handler runs: clients that
// are idle, slow to send or slow to read keep nobody waiting, but in stream_write. Chunked request
// bodies and paths that climb upward never reach the handler. The server prints nothing.
#pragma once

#include <cstddef>
#include <cstdint>

#include "httpd/httpd_parse.h"

struct dovrik_httpd_t;
struct dovrik_httpd_conn_t;

struct dovrik_httpd_config_t {  // below 1, or NULL, means the default
  const char* bind_address;     // "127.0.0.1"
  int port;                     // 0: the system picks one
  int threads;                  // 4: so many requests are answered at once
  int backlog;                  // 128
  int timeout_ms;               // 15000: for a whole head, and for each silence in a body
  int keepalive_timeout_ms;     // 0: every connection carries one request
  int max_requests;             // of one connection; 0: no limit
  size_t max_body_bytes;        // 1 MiB
  dovrik_httpd_limits_t limits;
  const char* tls_cert_file;  // PEM; TLS needs both
  const char* tls_key_file;
};

// Valid during the handler's call.
struct dovrik_httpd_request_t {
  const char* method;
  const char* path;    // decoded; begins with "/" and has no ".." step
  const char* query;   // behind the "?", not decoded; NULL without one
  const char* target;  // as it was sent
  int http_minor;
  const char* body;  // NULL when empty
  size_t body_len;
  const dovrik_httpd_head_t* head;
  const char* client_address;  // numeric; may be NULL
  dovrik_arena_t* arena;       // lives until the response is sent
  const int* stop;             // non-zero (dovrik_flag_get) once a long handler should end
  const char* server_name;     // the bind address
  int server_port;
};

constexpr int DOVRIK_HTTPD_MAX_FIELDS = 32;

// Changed through the functions below.
struct dovrik_httpd_response_t {
  dovrik_arena_t* arena;
  int status;  // 200 at first
  const char* header_names[DOVRIK_HTTPD_MAX_FIELDS];
  const char* header_values[DOVRIK_HTTPD_MAX_FIELDS];
  int header_count;
  const void* body;
  size_t body_len;
  dovrik_httpd_conn_t* conn;
  const int* stop;
  int streaming;  // the head has gone out
  int chunked;    // a streamed body is sent in chunks, and the connection outlives it
  int head_only;  // the request's method is HEAD
};

// Called from several threads at once. A negative result makes the answer an empty 500 or, when
// streaming has begun, breaks the connection off so that the client sees the body is not whole.
using dovrik_httpd_handler_fn = int (*)(const dovrik_httpd_request_t* req,
                                        dovrik_httpd_response_t* resp, void* user);

// --- The server ---

void dovrik_httpd_config_default(dovrik_httpd_config_t* config);

// `config` (may be NULL) is copied with its strings. NULL without a handler or memory.
dovrik_httpd_t* dovrik_httpd_alloc(const dovrik_httpd_config_t* config,
                                   dovrik_httpd_handler_fn handler, void* user);

// 0; -EINVAL for a bad certificate or key, with the reason in dovrik_httpd_last_error;
// -EADDRNOTAVAIL for an address that doesn't resolve; else the negated errno.
int dovrik_httpd_listen(dovrik_httpd_t* server);

// Serves until it is stopped: 0. -EINVAL when not listening, -EAGAIN when no thread starts.
int dovrik_httpd_run(dovrik_httpd_t* server);

// These four take NULL.
void dovrik_httpd_stop(dovrik_httpd_t* server);  // from any thread; does not wait
int dovrik_httpd_port(const dovrik_httpd_t* server);
const char* dovrik_httpd_last_error(const dovrik_httpd_t* server);  // NULL for none
void dovrik_httpd_free(dovrik_httpd_t* server);  // stops a running one and waits for it

// --- The response: 0, or -EALREADY once streaming has begun ---

int dovrik_httpd_set_status(dovrik_httpd_response_t* resp, int status);

// Copies both. -E2BIG for one field too many, -EINVAL for CR or LF, -ENOMEM. Content-Length,
// Connection and Transfer-Encoding are the server's and never sent from here.
int dovrik_httpd_set_header(dovrik_httpd_response_t* resp, const char* name, const char* value);

// Not copied: the bytes belong in the arena or in static storage. For HEAD `data` may be NULL.
int dovrik_httpd_set_body(dovrik_httpd_response_t* resp, const void* data, size_t len);

// Status, type and body of a plain text, which is not copied.
void dovrik_httpd_respond_text(dovrik_httpd_response_t* resp, int status, const char* text);

// --- A streamed body: 0, or -1 when the client is gone, took nothing for 60 s or the server stops

// Sends the head; -1 also when that has more than 8192 bytes, -EALREADY the second time.
int dovrik_httpd_stream_begin(dovrik_httpd_response_t* resp);

// -EINVAL before the head. What HEAD, 204 and 304 may not carry is dropped.
int dovrik_httpd_stream_write(dovrik_httpd_response_t* resp, const void* data, size_t len);

// The next `len` bytes of a regular file, which it takes over and closes. Returns at once: they go
// out as the client takes them, and the connection is broken off when the file has fewer.
int dovrik_httpd_stream_file(dovrik_httpd_response_t* resp, int fd, uint64_t len);

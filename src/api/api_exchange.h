// api/api_exchange.h — one HTTP exchange with the model endpoint, repeated where that helps. Every
// call of the client goes through here; nobody else does.
//
// It checks base URL and key, writes the headers, picks the transport (a thread of the worker pool,
// or a connection of this thread), retries, and reports the final failure to the user.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

#include "api/api.h"
#include "net/http.h"

struct dovrik_json_t;

inline constexpr size_t DOVRIK_API_MOST_REPLY = 64 << 20;  // bytes, whole or streamed

// What the server answered.
struct dovrik_api_reply_t {
  int status;                // 0 when there was no answer
  int retry_after_secs;      // 0 when not given
  const char* content_type;  // "" when unknown, which it always is on the worker pool
  const char* body;          // NUL-terminated, "" when empty or streamed
  size_t body_len;
};

enum dovrik_api_persistence_t : int {
  DOVRIK_API_RETRY,   // try again where it may help; report the final failure
  DOVRIK_API_ONCE,    // one attempt; report an error status
  DOVRIK_API_SILENT,  // one attempt without a word; the result is the HTTP client's own code
};

struct dovrik_api_exchange_t {
  const char* path{};  // below the base URL's own path, from its "/" on: "/models"

  // What to send: a JSON text, which is repaired in place where it is no UTF-8; or form parts,
  // always on a connection of this thread; or neither, for a GET.
  char* body{};
  const dovrik_http_part_t* parts{};
  size_t part_count{};

  const char* model{};  // learns its context window from an error; NULL: the configured one
  dovrik_api_persistence_t persistence{};
  bool direct{};         // keep off the worker pool
  bool keep_alive{};     // use the configured connection pool when off the worker pool
  bool client_header{};  // send the configured client header,
  bool request_id{};     // and a request id
  bool essential{};      // every endpoint has this path: a plain 404 means a wrong base URL
  dovrik_http_progress_fn progress{};  // keeps off the worker pool too; may be NULL
  void* progress_user{};

  // All optional. `on_refusal` may answer the refusal of a request with another body in `arena`,
  // which is sent at once. `on_begin` comes before each attempt. `on_chunk` takes the body of a 2xx
  // answer in pieces, which is collected into the reply otherwise; its negative result ends the
  // transfer, a positive one says that nothing that matters will follow.
  //
  // `on_end` judges what came of a 2xx answer: `rc` is 0, the negative result of on_chunk, or that
  // of a transfer that broke off. It returns 0 to accept; `rc`; a code of api.h to give up with; or
  // DOVRIK_ERR_HTTP_STATUS after it has put status and body of an error into the reply, to have it
  // treated as if the server had answered with that.
  char* (*on_refusal)(const dovrik_api_reply_t* reply, const char* sent, dovrik_arena_t* arena,
                      void* user) = nullptr;
  int (*on_begin)(void* user) = nullptr;
  dovrik_http_chunk_fn on_chunk{};
  int (*on_end)(int rc, dovrik_api_reply_t* reply, void* user) = nullptr;
  void* user{};
};

// Runs the exchange. 0 with *reply (may be NULL) in the arena, which may hold large bodies: hand in
// a scratch arena when only a part of them is to stay. After a failure *reply holds the last
// answer.
int dovrik_api_exchange(const dovrik_api_config_t* config, const dovrik_api_exchange_t* exchange,
                        dovrik_arena_t* arena, dovrik_api_reply_t* reply);

// The same for an answer in JSON, which goes to `read` while it lasts. `read` returns 0, another
// code of api.h to give up with, or DOVRIK_ERR_API_PARSE for an answer without what it should hold:
// if that turns out to report an error, it is treated as one.
int dovrik_api_exchange_json(const dovrik_api_config_t* config, dovrik_api_exchange_t exchange,
                             const std::function<int(const dovrik_json_t* root)>& read);

// Why this thread's last exchange failed: the status and the server's words, or what kept it from
// being reached. "" when it did not fail.
const char* dovrik_api_last_failure();

// Of that only the server's words; "" when it said nothing.
const char* dovrik_api_last_words();

// Servers report failures under any status. When a parsed body is such a report, stores the error
// that it stands for in *reply, with its text in the arena, and returns DOVRIK_ERR_HTTP_STATUS;
// else 0. For on_end. Without a reply it only tells.
int dovrik_api_reply_error(const dovrik_json_t* root, dovrik_arena_t* arena,
                           dovrik_api_reply_t* reply);

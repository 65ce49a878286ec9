// servers/rpc_message.h — JSON-RPC 2.0 messages, whatever carries them: writing ours, telling what
// a server's is, and answering what a server asks.
#pragma once

#include <cerrno>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/json.h"

// How an exchange fails, besides -EINTR, -ETIMEDOUT and -ENOMEM.
enum {
  DOVRIK_RPC_REFUSED = -EREMOTEIO,  // the server replied with an error
  DOVRIK_RPC_GONE = -EPIPE,         // the server has ended
  DOVRIK_RPC_TOO_LARGE = -EMSGSIZE,
  DOVRIK_RPC_GARBLED = -EPROTO,
};

// One message of a server, or why there is none. The tree dies with the record or its next use.
struct dovrik_rpc_reply_t {
  dovrik_arena_scope_t arena{4096};
  const dovrik_json_t* message = nullptr;
  const dovrik_json_t* result = nullptr;  // set after a successful call
  std::string error;                      // fit for a terminal; "" when the server gave no words

  int fail(int rc, std::string why) {
    error = std::move(why);
    return rc;
  }
};

// `params` is JSON text. Without any a request has "{}" and a notification none.
std::string dovrik_rpc_request_text(int64_t id, const char* method, std::string_view params);
std::string dovrik_rpc_notification_text(const char* method, std::string_view params);

enum dovrik_rpc_kind_t {
  DOVRIK_RPC_NOT_JSON,
  DOVRIK_RPC_STRAY,    // a reply that nobody waits for, or no message at all
  DOVRIK_RPC_NOTICE,   // a notification
  DOVRIK_RPC_REQUEST,  // to be answered with dovrik_rpc_answer_text
  DOVRIK_RPC_RESULT,   // the reply to `id`, in reply->result
  DOVRIK_RPC_ERROR,    // the same with an error, or with no result; in reply->error
};

// Parses the text into `reply`. Servers number their own requests too, so a message with a method
// is never a reply.
dovrik_rpc_kind_t dovrik_rpc_parse(std::string_view text, int64_t id, dovrik_rpc_reply_t* reply);

// Our reply to a request of the server.
std::string dovrik_rpc_answer_text(const dovrik_json_t* request);

// The member at the end of a way of keys, or NULL.
template <class... Keys>
const dovrik_json_t* dovrik_rpc_get(const dovrik_json_t* node, Keys... keys) {
  ((node = dovrik_json_object_get(node, keys)), ...);
  return node;
}

// The same for a string with its full length; empty for everything else.
template <class... Keys>
std::string_view dovrik_rpc_string(const dovrik_json_t* node, Keys... keys) {
  node = dovrik_rpc_get(node, keys...);
  if (!node || node->type != DOVRIK_JSON_STRING) return "";
  return {node->string.bytes, node->string.length};
}

inline bool dovrik_rpc_is(const dovrik_json_t* node, dovrik_json_type_t type) {
  return node && node->type == type;
}

// The elements of an array and the members of an object; none for everything else.
std::span<const dovrik_json_t> dovrik_rpc_items(const dovrik_json_t* node);
std::span<const dovrik_json_member_t> dovrik_rpc_members(const dovrik_json_t* node);

// A tree as JSON text ("" when memory runs out); a text as a JSON string.
std::string dovrik_rpc_json(const dovrik_json_t* node);
std::string dovrik_rpc_quote(std::string_view text);

// A name or message of a server as one line of at most `max` bytes that can't drive a terminal.
std::string dovrik_rpc_line(std::string_view text, size_t max = 500);

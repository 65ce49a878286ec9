/*
 * Writes JSON-RPC messages by joining text, and sorts incoming ones by parsing them into the arena
 * of the reply. An incoming text is parsed as it stands and, if that fails, once more after
 * mending. dovrik_rpc_parse() leaves the tree in reply->message, from which
 * dovrik_rpc_answer_text() builds the answer to a request, so the answer must be made before the
 * same reply is used again. The remaining functions read trees and turn trees or foreign text into
 * strings.
 */
#include "servers/rpc_message.h"

#include <algorithm>
#include <charconv>

#include "base/utf8.h"
#include "term/foreign_text.h"

namespace {

// The code unit of the "\uXXXX" that the text begins with, or -1.
int escaped_unit(std::string_view text) {
  if (text.size() < 6 || !text.starts_with("\\u")) return -1;
  uint16_t unit = 0;
  return std::from_chars(&text[2], text.data() + 6, unit, 16).ptr == text.data() + 6 ? unit : -1;
}

// Copies the escape that the text begins with and returns its length.
size_t copy_escape(std::string_view text, std::string* out) {
  // Clearing the low ten bits maps every first half to 0xD800 and every second half to 0xDC00; -1
  // becomes neither.
  const int half = escaped_unit(text) & ~0x3FF;
  // substr(6) would throw on a shorter text, but it is reached only after a complete first escape.
  const bool is_pair = half == 0xD800 && (escaped_unit(text.substr(6)) & ~0x3FF) == 0xDC00;
  const bool is_lone = !is_pair && (half == 0xD800 || half == 0xDC00);
  const size_t length = is_pair ? 12 : is_lone ? 6 : 2;
  out->append(is_lone ? "\\uFFFD" : text.substr(0, length));
  return length;
}

// The same for a number.
size_t copy_number(std::string_view text, std::string* out) {
  text = text.substr(0, text.find_first_not_of("0123456789+-.eE"));
  int64_t value;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value);
  // Only a whole integer outside int64_t gets ".0", so 18446744073709551615 becomes
  // 18446744073709551615.0. In "1.5" or "1e400" from_chars stops before the end, and the text
  // stays as it is.
  out->append(text).append(error == std::errc::result_out_of_range && end == text.end() ? ".0"
                                                                                        : "");
  return text.size();
}

// Servers write JSON that our parser refuses: "maximum":18446744073709551615 in a schema, and half
// a surrogate pair where they have cut a text. Neither may cost the whole message, so the one
// becomes a real number and the other U+FFFD.
std::string mended(std::string_view text) {
  std::string out;
  for (bool in_string = false; !text.empty();) {
    const char c = text[0];
    size_t length = 1;
    in_string ^= c == '"';
    if (c == '\\')
      length = copy_escape(text, &out);
    else if (!in_string && (c == '-' || (c >= '0' && c <= '9')))
      length = copy_number(text, &out);
    else
      out += c;
    // A backslash at the very end reports a length of 2 with one byte left.
    text.remove_prefix(std::min(length, text.size()));
  }
  return out;
}

bool parse_json(std::string_view text, dovrik_arena_t* arena, dovrik_json_t** out) {
  if (dovrik_json_parse(text, arena, out) == 0) return true;
  // Only a text that begins with a brace is worth the copy; log lines of a server stop here.
  if (!text.starts_with('{')) return false;
  const std::string again = mended(text);
  return dovrik_json_parse(again, arena, out) == 0;
}

}  // namespace

// Neither method nor params is escaped or checked: the method must need no escaping, and params
// must be valid JSON, without raw newlines if it goes out as a line.
std::string dovrik_rpc_request_text(int64_t id, const char* method, std::string_view params) {
  std::string text = R"({"jsonrpc":"2.0","id":)" + std::to_string(id) + R"(,"method":")" + method;
  return text.append(R"(","params":)").append(params.empty() ? "{}" : params).append("}");
}

std::string dovrik_rpc_notification_text(const char* method, std::string_view params) {
  std::string text = std::string(R"({"jsonrpc":"2.0","method":")") + method + '"';
  if (!params.empty()) text.append(R"(,"params":)").append(params);
  return text.append("}");
}

dovrik_rpc_kind_t dovrik_rpc_parse(std::string_view text, int64_t id, dovrik_rpc_reply_t* reply) {
  // Ends the life of every node from the previous message, so both pointers are cleared before
  // anything can fail.
  dovrik_arena_reset(reply->arena);
  reply->message = reply->result = nullptr;
  dovrik_json_t* message;
  if (!parse_json(text, reply->arena, &message)) return DOVRIK_RPC_NOT_JSON;
  reply->message = message;
  const dovrik_json_t* own_id = dovrik_rpc_get(message, "id");
  // Must come before the comparison of ids: a server's own request may carry the very id we wait
  // for. A null id counts as none, so it gets no answer.
  if (dovrik_rpc_get(message, "method"))
    return own_id && own_id->type != DOVRIK_JSON_NULL ? DOVRIK_RPC_REQUEST : DOVRIK_RPC_NOTICE;
  // wait() and catch_up() lead here with id 0, which makes every reply a stray.
  if (id <= 0 || dovrik_json_num(own_id, 0) != double(id)) return DOVRIK_RPC_STRAY;
  const dovrik_json_t* error = dovrik_rpc_get(message, "error");
  // "error":null counts as no error, so the result beside it is still taken. A reply with neither
  // falls through to DOVRIK_RPC_ERROR.
  if (!error || error->type == DOVRIK_JSON_NULL) reply->result = dovrik_rpc_get(message, "result");
  if (reply->result) return DOVRIK_RPC_RESULT;
  reply->error = dovrik_text_filtered(dovrik_rpc_string(error, "message"), false);
  return DOVRIK_RPC_ERROR;
}

std::string dovrik_rpc_answer_text(const dovrik_json_t* request) {
  const std::string_view method = dovrik_rpc_string(request, "method");
  // The id is written back from the tree, so "w" stays a string and 0 a number.
  std::string text = R"({"jsonrpc":"2.0","id":)" + dovrik_rpc_json(dovrik_rpc_get(request, "id"));
  if (method == "ping") return text + R"(,"result":{}})";
  if (method == "window/workDoneProgress/create" || method.starts_with("client/") ||
      method.ends_with("/refresh"))
    return text + R"(,"result":null})";
  // Unknown methods get an error reply, so that the server does not wait for an answer.
  if (method != "workspace/configuration")
    return text + R"(,"error":{"code":-32601,"message":"Method not found"}})";
  text += R"(,"result":[)";
  // One null for each item asked about: two items give [null,null], none give [].
  const size_t count = dovrik_rpc_items(dovrik_rpc_get(request, "params", "items")).size();
  for (size_t i = 0; i < count; i++) text += i ? ",null" : "null";
  return text + "]}";
}

// The span points into the tree and is valid only as long as that is.
std::span<const dovrik_json_t> dovrik_rpc_items(const dovrik_json_t* node) {
  if (!dovrik_rpc_is(node, DOVRIK_JSON_ARRAY)) return {};
  return {node->array.items, node->array.count};
}

std::span<const dovrik_json_member_t> dovrik_rpc_members(const dovrik_json_t* node) {
  if (!dovrik_rpc_is(node, DOVRIK_JSON_OBJECT)) return {};
  return {node->object.members, node->object.count};
}

std::string dovrik_rpc_json(const dovrik_json_t* node) {
  const dovrik_arena_scope_t scratch(4096);
  dovrik_json_buf_t* w = scratch ? dovrik_json_buf_new(scratch) : nullptr;
  dovrik_json_buf_value(w, node);
  const char* text = dovrik_json_buf_finish(w);
  // The text is copied into the string before scratch is destroyed.
  return text ? text : "";
}

std::string dovrik_rpc_quote(std::string_view text) {
  constexpr size_t piece = 2048;
  char escaped[6 * piece + 7];
  std::string quoted = "\"";
  for (size_t at = 0; at < text.size(); at += piece)
    quoted.append(escaped, dovrik_json_escape_n(escaped, sizeof escaped, text.data() + at,
                                                std::min(piece, text.size() - at)));
  return quoted + '"';
}

std::string dovrik_rpc_line(std::string_view text, size_t max) {
  std::string line = dovrik_text_filtered(text, false);
  // Cutting after the filter makes max count the bytes that are returned; the replacement below
  // swaps byte for byte and keeps the length.
  line.resize(dovrik_utf8_safe_len_n(line.data(), line.size(), max));
  std::replace_if(
      line.begin(), line.end(), [](char c) { return c == '\n' || c == '\t'; }, ' ');
  return line;
}

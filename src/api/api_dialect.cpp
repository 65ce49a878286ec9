/*
 * Holds what both dialects share. A request's body starts with the model's name, the dialect
 * writes the rest, and helpers here write the members common to both. A reply is read node by node
 * into a response record whose texts and tool calls grow in the arena; their room is worked out
 * from their length, so only the functions here may grow them. Once the reply has ended,
 * dovrik_api_tool_calls_finish tidies the calls, and nothing may be added to them after that.
 */
#include "api/api_dialect.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cstring>
#include <string>
#include <string_view>

#include "api/api_mend.h"
#include "base/arena.h"
#include "base/json.h"
#include "base/strutils.h"

namespace {

constexpr size_t max_tool_calls = 1024;

// The room that a text or an array of this length has; nothing else remembers it.
size_t room_for(size_t used, size_t least) {
  // The result stays the same while a text fills up, so it can be worked out again from the
  // length: with a least size of 64, lengths up to 64 give 64, and 65 gives 128.
  return std::bit_ceil(std::max(used, least));
}

// Models forget to escape line breaks and tabs. What was meant is beyond doubt.
void repair_arguments(dovrik_arena_t* arena, dovrik_api_tool_call_t* call) {
  const std::string text = dovrik_api_escape_controls({call->arguments, call->arguments_len});
  // Text that is still no JSON after the escaping, or that can't be copied, leaves the call as it
  // was, marked invalid. The copy isn't made by dovrik_api_str_append, so nothing may be appended
  // to it later.
  char* copy = dovrik_json_is_valid(text) ? dovrik_arena_strdup(arena, text.c_str()) : nullptr;
  if (!copy) return;
  call->arguments = copy;
  call->arguments_len = text.size();
  call->invalid_json = 0;
}

}  // namespace

char* dovrik_api_build_body(dovrik_arena_t* arena, const dovrik_api_dialect_t* dialect,
                            const dovrik_api_config_t* config,
                            const dovrik_api_request_t* request) {
  return dovrik_api_make_body(arena, [=](const dovrik_api_writer_t& w) {
    w.text("model", config->model);
    dialect->write_request(w, *config, *request);
  });
}

void dovrik_api_write_content(const dovrik_api_writer_t& w, const dovrik_api_message_t& message,
                              dovrik_api_part_writer_fn write_part) {
  if (!message.parts || message.part_count == 0) return w.text("content", message.content);
  w.open_array("content");
  for (size_t i = 0; i < message.part_count; i++) {
    w.open();
    write_part(w, message.parts[i]);
    w.close();
  }
  w.close_array();
}

void dovrik_api_write_function(const dovrik_api_writer_t& w, const dovrik_api_tool_call_t& call) {
  w.text("name", call.name);
  w.text("arguments", call.arguments ? call.arguments : "{}");
}

bool dovrik_api_has_schema(const dovrik_api_request_t& request) {
  return strcmp(request.response_format, "json_schema") == 0 && dovrik_is_set(request.json_schema);
}

void dovrik_api_write_schema(const dovrik_api_writer_t& w, const dovrik_api_request_t& request) {
  w.opt_text("name", request.json_schema_name);
  w.json("schema", request.json_schema);
  w.opt_true("strict", request.json_schema_strict);
}

void dovrik_api_write_parallel(const dovrik_api_writer_t& w, const dovrik_api_config_t& config,
                               const dovrik_api_request_t& request) {
  // A request of 0 says nothing, 1 writes true and -1 writes false. A negative support setting in
  // the config keeps the member out altogether.
  if (request.parallel_tool_calls != 0 && config.supports_parallel_tool_calls >= 0)
    w.boolean("parallel_tool_calls", request.parallel_tool_calls > 0);
}

void dovrik_api_write_choice(const dovrik_api_writer_t& w, const dovrik_api_request_t& request) {
  if (!request.omit_tool_choice)
    w.text("tool_choice", request.tool_choice ? request.tool_choice : "auto");
}

char* dovrik_api_str_append(dovrik_arena_t* arena, char** text, size_t* len, const char* piece,
                            size_t n) {
  constexpr size_t least_size = 64;
  const size_t need = *len + n + 1;
  char* out = *text;
  // With 63 bytes and a piece of 1, need is 65 but the room is 64, so 128 bytes are taken and the
  // old text is copied over.
  if (!out || need > room_for(*len + 1, least_size)) {
    out = static_cast<char*>(dovrik_arena_push(arena, room_for(need, least_size)));
    if (!out) return nullptr;
    if (*len) memcpy(out, *text, *len);
  }
  char* const place = out + *len;
  memcpy(place, piece, n);
  place[n] = '\0';
  *text = out;
  *len += n;
  return place;
}

int dovrik_api_tool_calls_reserve(dovrik_arena_t* arena, dovrik_api_response_t* response,
                                  size_t n) {
  constexpr size_t least_size = 4;
  const size_t count = response->tool_call_count;
  if (n <= count) return 0;
  if (n > max_tool_calls) return -1;
  // With a count of 0 there is no array to reuse. Otherwise 4 calls fill a room of 4, and a fifth
  // moves them to a room of 8; pointers to slots taken before then still lead to the old array.
  if (count == 0 || n > room_for(count, least_size)) {
    auto* grown = dovrik_arena_array<dovrik_api_tool_call_t>(arena, room_for(n, least_size));
    if (!grown) return -1;
    std::copy_n(response->tool_calls, count, grown);
    response->tool_calls = grown;
  }
  response->tool_call_count = n;
  return 0;
}

void dovrik_api_tool_calls_finish(dovrik_arena_t* arena, dovrik_api_response_t* response) {
  const bool cut = strcmp(response->finish_reason ?: "", "length") == 0;
  dovrik_api_tool_call_t* const begin = response->tool_calls;
  // If slots 0 and 2 were filled and 1 was not, the call in slot 2 moves to 1. What lies behind
  // the new end is unspecified, so no slots may be reserved afterwards.
  dovrik_api_tool_call_t* const end =
      std::remove_if(begin, begin + response->tool_call_count,
                     [](const auto& call) { return !call.id && !call.name && !call.arguments; });
  response->tool_call_count = end - begin;
  for (dovrik_api_tool_call_t* call = begin; call < end; call++) {
    call->stream_index = 0;
    // A cut reply may end before the arguments of its last call.
    const std::string_view none = cut && call + 1 == end ? "" : "{}";
    // Only the last call of a cut reply goes without the empty object, which would pass for a
    // complete set of arguments.
    if (!call->arguments)
      dovrik_api_str_append(arena, &call->arguments, &call->arguments_len, none.data(),
                            none.size());
    call->invalid_json = !dovrik_json_is_valid({call->arguments, call->arguments_len});
    if (call->invalid_json) repair_arguments(arena, call);
  }
}

void dovrik_api_send_along(dovrik_arena_t* arena, dovrik_api_response_t* response,
                           const dovrik_json_t* value) {
  const dovrik_arena_scope_t scratch;
  dovrik_json_buf_t* w = dovrik_json_buf_new(scratch);
  dovrik_json_buf_value(w, value);
  const char* text = dovrik_json_buf_finish(w);
  if (!text) return;
  char** all = &response->sent_along;
  size_t* len = &response->sent_along_len;
  if (*len > 0) dovrik_api_str_append(arena, all, len, ",", 1);
  dovrik_api_str_append(arena, all, len, text, strlen(text));
}

void dovrik_api_append_text(dovrik_arena_t* arena, char** text, size_t* len,
                            const dovrik_json_t* node) {
  if (!node || node->type != DOVRIK_JSON_STRING) return;
  // An escaped NUL would hide what follows it.
  char* const begin = node->string.bytes;
  // Moves the bytes together inside the node itself, whose length stays as it was. A node must
  // therefore be read only once: a second time would bring up the bytes left over at its end as
  // well.
  char* const end = std::remove(begin, begin + node->string.length, '\0');
  if (end > begin) dovrik_api_str_append(arena, text, len, begin, end - begin);
}

void dovrik_api_append_arguments(dovrik_arena_t* arena, dovrik_api_tool_call_t* call,
                                 const dovrik_json_t* node) {
  if (!node || node->type != DOVRIK_JSON_OBJECT)
    return dovrik_api_append_text(arena, &call->arguments, &call->arguments_len, node);
  // Written out, it would put {} in front of the text that follows, and the whole would be no
  // JSON. If nothing follows, dovrik_api_tool_calls_finish fills in the arguments.
  if (node->object.count == 0) return;  // may only announce pieces of text
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_value(w, node);
  if (const char* text = dovrik_json_buf_finish(w))
    dovrik_api_str_append(arena, &call->arguments, &call->arguments_len, text, strlen(text));
}

void dovrik_api_copy_text(dovrik_arena_t* arena, char** text, const dovrik_json_t* node) {
  const char* value = dovrik_json_str(node, "");
  if (!*value) return;
  if (char* copy = dovrik_arena_strdup(arena, value)) *text = copy;
}

int dovrik_api_to_int(const dovrik_json_t* node) {
  const double value = dovrik_json_num(node, 0);
  // NaN fails the comparisons and gives 0. Casting a number beyond the range of int would be
  // undefined, so the check comes first; 2.9 becomes 2.
  return value > INT_MIN && value < INT_MAX ? static_cast<int>(value) : 0;
}

void dovrik_api_read_usage(const dovrik_json_t* usage, const dovrik_api_usage_keys_t* keys,
                           dovrik_api_response_t* response) {
  const auto read = [](const dovrik_json_t* object, const char* key, int* count) {
    const int value = dovrik_api_to_int(dovrik_json_object_get(object, key));
    if (value > 0) *count = value;
  };
  read(usage, keys->prompt, &response->prompt_tokens);
  read(usage, keys->completion, &response->completion_tokens);
  read(dovrik_json_object_get(usage, keys->prompt_details), "cached_tokens",
       &response->cached_tokens);
  read(dovrik_json_object_get(usage, keys->completion_details), "reasoning_tokens",
       &response->reasoning_tokens);
}

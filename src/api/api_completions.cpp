// The chat-completions API.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "api/api_dialect.h"
#include "api/api_exchange.h"
#include "api/api_writer.h"
#include "base/arena.h"
#include "base/json.h"
#include "base/strutils.h"

namespace {

// --- Request ---

// Servers take the bare base64 text and the short name of its format.
void write_audio(const dovrik_api_writer_t& w, const char* uri) {
  const char* comma = strchr(uri, ',');
  const std::string_view head(uri, comma ? comma - uri : 0);  // "data:audio/mpeg;base64"
  const size_t slash = head.find('/');
  std::string format(slash == head.npos ? "" : head.substr(slash + 1));
  format.resize(std::min(format.find(';'), format.size()));
  if (format.starts_with("x-")) format.erase(0, 2);
  if (format == "mpeg") format = "mp3";
  if (format == "wave" || format == "vnd.wave") format = "wav";
  w.open("input_audio");
  w.text("data", comma ? comma + 1 : uri);
  w.text("format", format.c_str());
  w.close();
}

void write_part(const dovrik_api_writer_t& w, const dovrik_api_part_t& part) {
  switch (part.kind) {
    case DOVRIK_API_PART_TEXT:
      w.text("type", "text");
      w.text("text", part.text);
      break;
    case DOVRIK_API_PART_IMAGE_URL:
      w.text("type", "image_url");
      w.open("image_url");
      w.text("url", part.url);
      w.opt_text("detail", part.detail);
      w.close();
      break;
    case DOVRIK_API_PART_FILE_DATA:
    case DOVRIK_API_PART_FILE_ID:
      w.text("type", "file");
      w.open("file");
      if (part.kind == DOVRIK_API_PART_FILE_DATA) {
        w.text("filename", "attachment.pdf");
        w.text("file_data", part.url);
      } else {
        w.text("file_id", part.file_id);
      }
      w.close();
      break;
    case DOVRIK_API_PART_INPUT_AUDIO:
      w.text("type", "input_audio");
      write_audio(w, part.url);
      break;
  }
}

// What came along with a message or a call.
class echo_t {
 public:
  explicit echo_t(const char* text) {
    if (dovrik_is_set(text)) dovrik_json_parse(text, arena_, &root_);
  }
  operator const dovrik_json_t*() const { return root_; }

 private:
  dovrik_arena_scope_t arena_;
  dovrik_json_t* root_ = nullptr;
};

// All but the content.
void write_members(const dovrik_api_writer_t& w, const dovrik_json_t* object) {
  if (!object || object->type != DOVRIK_JSON_OBJECT) return;
  for (const auto& [key, value] : std::span(object->object.members, object->object.count)) {
    if (strcmp(key, "content") == 0) continue;
    dovrik_json_buf_key(w.w, key);
    dovrik_json_buf_value(w.w, &value);
  }
}

void write_tool_call(const dovrik_api_writer_t& w, const dovrik_api_tool_call_t& call) {
  w.open();
  w.text("id", call.id);
  w.text("type", "function");
  w.open("function");
  dovrik_api_write_function(w, call);
  w.close();
  write_members(w, echo_t(call.echo));
  w.close();
}

// Some servers send their thoughts as parts of the content, and so they go back.
void write_thoughts(const dovrik_api_writer_t& w, const dovrik_json_t* parts, const char* text) {
  w.open_array("content");
  for (size_t i = 0; const dovrik_json_t* part = dovrik_json_array_get(parts, i); i++)
    dovrik_json_buf_value(w.w, part);
  if (dovrik_is_set(text)) {
    w.open();
    w.text("type", "text");
    w.text("text", text);
    w.close();
  }
  w.close_array();
}

void write_message(const dovrik_api_writer_t& w, const dovrik_api_message_t& message) {
  const bool known =
      message.role >= 0 && message.role < static_cast<int>(std::size(DOVRIK_API_ROLES));
  w.open();
  w.text("role", known ? DOVRIK_API_ROLES[message.role] : "user");
  const echo_t echo(message.echo);
  if (const dovrik_json_t* thoughts = dovrik_json_object_get(echo, "content"))
    write_thoughts(w, thoughts, message.content);
  else
    dovrik_api_write_content(w, message, write_part);
  if (message.role == DOVRIK_API_ROLE_ASSISTANT) {
    write_members(w, echo);
    if (message.tool_call_count > 0) {
      w.open_array("tool_calls");
      for (size_t i = 0; i < message.tool_call_count; i++)
        write_tool_call(w, message.tool_calls[i]);
      w.close_array();
    }
  }
  if (message.role == DOVRIK_API_ROLE_TOOL && message.tool_call_id)
    w.text("tool_call_id", message.tool_call_id);
  w.close();
}

void write_tools(const dovrik_api_writer_t& w, const dovrik_api_request_t& request) {
  if (!request.tools || request.tool_count == 0) return;
  w.open_array("tools");
  for (size_t i = 0; i < request.tool_count; i++) {
    const dovrik_api_tool_t& tool = request.tools[i];
    w.open();
    w.text("type", "function");
    w.open("function");
    w.text("name", tool.name);
    w.text("description", tool.description);
    w.json("parameters", tool.parameters);
    w.close();
    w.close();
  }
  w.close_array();
  dovrik_api_write_choice(w, request);
}

void write_response_format(const dovrik_api_writer_t& w, const dovrik_api_request_t& request) {
  if (!request.response_format) return;
  w.open("response_format");
  w.text("type", request.response_format);
  if (dovrik_api_has_schema(request)) {
    w.open("json_schema");
    dovrik_api_write_schema(w, request);
    w.close();
  }
  w.close();
}

void write_request(const dovrik_api_writer_t& w, const dovrik_api_config_t& config,
                   const dovrik_api_request_t& request) {
  w.open_array("messages");
  for (size_t i = 0; i < request.message_count; i++) write_message(w, request.messages[i]);
  w.close_array();
  write_tools(w, request);
  dovrik_api_write_parallel(w, config, request);
  w.boolean("stream", !request.no_stream);
  if (!request.no_stream && !request.no_stream_options) {
    w.open("stream_options");
    w.boolean("include_usage", true);
    w.close();
  }
  if (!std::isnan(request.temperature)) w.number("temperature", request.temperature);
  if (request.max_completion_tokens > 0)
    w.integer("max_completion_tokens", request.max_completion_tokens);
  else
    w.opt_count("max_tokens", request.max_tokens);
  if (request.seed >= 0) w.integer("seed", request.seed);
  w.opt_text("reasoning_effort", request.reasoning_effort);
  write_response_format(w, request);
  w.opt_true("store", request.store);
  w.opt_json("metadata", request.metadata);
  w.opt_number("frequency_penalty", request.frequency_penalty);
  w.opt_number("presence_penalty", request.presence_penalty);
  w.opt_json("logit_bias", request.logit_bias);
  w.opt_true("logprobs", request.logprobs);
  w.opt_count("top_logprobs", request.top_logprobs);
  w.opt_count("n", request.n);
  w.opt_text("stop", request.stop);
  w.opt_number("top_p", request.top_p);
  w.opt_text("user", request.user);
  w.opt_text("service_tier", request.service_tier);
}

// --- Reply ---

constexpr dovrik_api_usage_keys_t usage_keys = {
    "prompt_tokens", "completion_tokens", "prompt_tokens_details", "completion_tokens_details"};

bool is_something(const dovrik_json_t* node) {
  return *dovrik_json_str(node, "") ||
         (node && node->type == DOVRIK_JSON_OBJECT && node->object.count > 0);
}

// The signature of a call, where the server put it.
void add_signature(dovrik_arena_t* arena, dovrik_api_tool_call_t* call, const dovrik_json_t* item) {
  if (call->echo) return;
  for (const char* key : {"extra_content", "thought_signature", "thoughtSignature"}) {
    const dovrik_json_t* value = dovrik_json_object_get(item, key);
    if (!is_something(value)) continue;
    dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
    dovrik_json_buf_begin_object(w);
    dovrik_json_buf_key(w, key);
    dovrik_json_buf_value(w, value);
    dovrik_json_buf_end_object(w);
    call->echo = dovrik_json_buf_finish(w);
    return;
  }
}

// Does a piece that brings a name begin another call than the one that is being collected?
bool begins_call(const dovrik_api_tool_call_t& call, const dovrik_json_t* item) {
  const dovrik_json_t* function = dovrik_json_object_get(item, "function");
  const char* name = dovrik_json_str(dovrik_json_object_get(function, "name"), "");
  const char* id = dovrik_json_str(dovrik_json_object_get(item, "id"), "");
  if (!*name) return false;
  if (*id && call.id) return strcmp(call.id, id) != 0;
  if (!call.name) return false;
  if (!dovrik_json_object_get(item, "index") && strcmp(call.name, name) != 0) return true;
  // Some servers repeat the name with every piece: only new arguments behind whole ones tell.
  const dovrik_json_t* next = dovrik_json_object_get(function, "arguments");
  const bool opens =
      next && (next->type == DOVRIK_JSON_OBJECT || *dovrik_json_str(next, "") == '{');
  return opens && call.arguments && dovrik_json_is_valid({call.arguments, call.arguments_len});
}

// The slot that collects the call with this index. Some servers send several whole calls under one
// index, or under none.
dovrik_api_tool_call_t* find_slot(dovrik_arena_t* arena, dovrik_api_response_t* response, int index,
                                  const dovrik_json_t* item) {
  if (index < 0) return nullptr;
  const size_t count = response->tool_call_count;
  for (size_t i = count; i-- > 0;) {
    dovrik_api_tool_call_t* call = &response->tool_calls[i];
    if (call->stream_index != index + 1) continue;
    if (begins_call(*call, item)) break;
    return call;
  }
  size_t place = index;
  if (place < count && response->tool_calls[place].stream_index != 0) place = count;
  if (dovrik_api_tool_calls_reserve(arena, response, place + 1) != 0) return nullptr;
  response->tool_calls[place].stream_index = index + 1;
  return &response->tool_calls[place];
}

void add_tool_call(dovrik_arena_t* arena, dovrik_api_response_t* response,
                   const dovrik_json_t* item, int index) {
  const dovrik_json_t* id = dovrik_json_object_get(item, "id");
  const dovrik_json_t* function = dovrik_json_object_get(item, "function");
  const dovrik_json_t* name = dovrik_json_object_get(function, "name");
  dovrik_api_tool_call_t* call = find_slot(arena, response, index, item);
  if (!call) return;
  if (!call->id) dovrik_api_copy_text(arena, &call->id, id);
  if (!call->name) dovrik_api_copy_text(arena, &call->name, name);
  dovrik_api_append_arguments(arena, call, dovrik_json_object_get(function, "arguments"));
  add_signature(arena, call, item);
}

constexpr char thinking_part[] = "thinking";  // of the content

void add_reasoning(dovrik_arena_t* arena, dovrik_api_response_t* response, const char* key,
                   const dovrik_json_t* text) {
  const bool blank = !*dovrik_json_str(text, "");
  if (!response->reasoning_key || (!response->reasoning && !blank)) response->reasoning_key = key;
  dovrik_api_append_text(arena, &response->reasoning, &response->reasoning_len, text);
}

void add_part(dovrik_arena_t* arena, dovrik_api_response_t* response, const dovrik_json_t* part) {
  const dovrik_json_t* thoughts = dovrik_json_object_get(part, thinking_part);
  for (size_t i = 0; const dovrik_json_t* thought = dovrik_json_array_get(thoughts, i); i++)
    add_reasoning(arena, response, thinking_part, dovrik_json_object_get(thought, "text"));
  if (!thoughts)
    dovrik_api_append_text(arena, &response->content, &response->content_len,
                           dovrik_json_object_get(part, "text") ?: part);
}

// Adds a whole message or the next piece of one.
void add_message(dovrik_arena_t* arena, dovrik_api_response_t* response,
                 const dovrik_json_t* message, bool whole) {
  const dovrik_json_t* content = dovrik_json_object_get(message, "content");
  dovrik_api_append_text(arena, &response->content, &response->content_len, content);
  for (size_t i = 0; const dovrik_json_t* part = dovrik_json_array_get(content, i); i++)
    add_part(arena, response, part);
  if (whole && !response->content && dovrik_json_str(content, nullptr))
    dovrik_api_str_append(arena, &response->content, &response->content_len, "", 0);
  dovrik_api_append_text(arena, &response->refusal, &response->refusal_len,
                         dovrik_json_object_get(message, "refusal"));
  for (const char* key : {"reasoning", "reasoning_content"}) {  // some send both, with one text
    const dovrik_json_t* reasoning = dovrik_json_object_get(message, key);
    if (!dovrik_json_str(reasoning, nullptr)) continue;
    add_reasoning(arena, response, key, reasoning);
    if (*dovrik_json_str(reasoning, "")) break;
  }
  const dovrik_json_t* details = dovrik_json_object_get(message, "reasoning_details");
  for (size_t i = 0; const dovrik_json_t* detail = dovrik_json_array_get(details, i); i++)
    dovrik_api_send_along(arena, response, detail);
  const dovrik_json_t* calls = dovrik_json_object_get(message, "tool_calls");
  for (int i = 0; const dovrik_json_t* item = dovrik_json_array_get(calls, i); i++)
    add_tool_call(arena, response, item,
                  whole ? i : dovrik_api_to_int(dovrik_json_object_get(item, "index")));
}

int add_reply(const dovrik_json_t* root, dovrik_arena_t* arena, dovrik_api_response_t* response) {
  const dovrik_json_t* choices = dovrik_json_object_get(root, "choices");
  const dovrik_json_t* choice = dovrik_json_array_get(choices, 0);
  const dovrik_json_t* delta = dovrik_json_object_get(choice, "delta");
  const bool empty = !response->content && response->tool_call_count == 0;
  if (delta)
    add_message(arena, response, delta, false);
  else if (empty)  // some servers end a stream with a copy of the whole message
    add_message(arena, response, dovrik_json_object_get(choice, "message"), true);
  if (!response->system_fingerprint)
    dovrik_api_copy_text(arena, &response->system_fingerprint,
                         dovrik_json_object_get(root, "system_fingerprint"));
  dovrik_api_copy_text(arena, &response->finish_reason,
                       dovrik_json_object_get(choice, "finish_reason"));
  dovrik_api_read_usage(dovrik_json_object_get(root, "usage"), &usage_keys, response);
  return choices && choices->type == DOVRIK_JSON_ARRAY ? 0 : DOVRIK_ERR_API_PARSE;
}

// --- What goes back ---

// Is it the next piece of the same reasoning? Encrypted ones come whole.
bool continues(const dovrik_json_t* last, const dovrik_json_t* next) {
  const auto number = [](const dovrik_json_t* detail) {
    return dovrik_json_int(dovrik_json_object_get(detail, "index"), 0);
  };
  const auto type = [](const dovrik_json_t* detail) {
    return std::string_view(dovrik_json_str(dovrik_json_object_get(detail, "type"), ""));
  };
  return number(last) == number(next) && type(last) == type(next) &&
         !dovrik_json_object_get(next, "data");
}

// One object of its pieces: texts are joined, of other members the last value counts.
void write_joined(dovrik_json_buf_t* w, std::span<const dovrik_json_t> pieces) {
  std::vector<std::pair<std::string_view, const dovrik_json_t*>> members;
  std::string text;
  for (const dovrik_json_t& piece : pieces)
    for (size_t i = 0; piece.type == DOVRIK_JSON_OBJECT && i < piece.object.count; i++) {
      const auto& [key, value] = piece.object.members[i];
      const std::string_view name = key;
      if (name == "text" || name == "summary") text += dovrik_json_str(&value, "");
      const auto known = std::find_if(members.begin(), members.end(),
                                      [name](const auto& member) { return member.first == name; });
      if (known == members.end())
        members.emplace_back(name, &value);
      else if (value.type != DOVRIK_JSON_NULL)
        known->second = &value;
    }
  dovrik_json_buf_begin_object(w);
  for (const auto& [name, value] : members) {
    dovrik_json_buf_key(w, name.data());
    if (name == "text" || name == "summary")
      dovrik_json_buf_string(w, text.c_str());
    else
      dovrik_json_buf_value(w, value);
  }
  dovrik_json_buf_end_object(w);
}

void write_details(const dovrik_api_writer_t& w, const dovrik_api_response_t& response) {
  if (response.sent_along_len == 0) return;
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* all;
  const std::string text = "[" + std::string(response.sent_along, response.sent_along_len) + "]";
  if (!scratch || dovrik_json_parse(text, scratch, &all) != 0) return;
  w.open_array("reasoning_details");
  const std::span<const dovrik_json_t> details(all->array.items, all->array.count);
  for (size_t from = 0, to; from < details.size(); from = to) {
    for (to = from + 1; to < details.size() && continues(&details[from], &details[to]);) to++;
    write_joined(w.w, details.subspan(from, to - from));
  }
  w.close_array();
}

void write_reasoning(const dovrik_api_writer_t& w, const dovrik_api_response_t& response) {
  if (!response.reasoning_key) return;
  if (response.reasoning_key != thinking_part)
    return w.text(response.reasoning_key, response.reasoning);
  w.open_array("content");
  w.open();
  w.text("type", thinking_part);
  w.open_array(thinking_part);
  w.open();
  w.text("type", "text");
  w.text("text", response.reasoning);
  w.close();
  w.close_array();
  w.close();
  w.close_array();
}

void make_echo(dovrik_arena_t* arena, dovrik_api_response_t* response) {
  if (!response->reasoning_key && response->sent_along_len == 0) return;
  response->echo = dovrik_api_make_body(arena, [response](const dovrik_api_writer_t& w) {
    write_reasoning(w, *response);
    write_details(w, *response);
  });
}

}  // namespace

int dovrik_stream_accumulate(const dovrik_stream_event_t* event, dovrik_arena_t* arena,
                             dovrik_api_response_t* response) {
  if (strcmp(event->data, "[DONE]") == 0) return 1;
  if (event->name && strcmp(event->name, "error") == 0) return DOVRIK_ERR_HTTP_STATUS;
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* root;
  if (!scratch || dovrik_json_parse({event->data, event->length}, scratch, &root) != 0)
    return DOVRIK_ERR_API_PARSE;
  if (const int rc = dovrik_api_reply_error(root, nullptr, nullptr)) return rc;
  add_reply(root, arena, response);
  return 0;
}

constinit const dovrik_api_dialect_t dovrik_api_completions_dialect = {
    .path = "/chat/completions",
    .truncated =
        "dovrik: stream truncated by internal parser limits (64 KiB line / 512 KiB event) "
        "— assistant output may be incomplete for this turn\n",
    .keep_alive = true,
    .request_id = true,
    .hands_out_whole = false,
    .write_request = write_request,
    .add_event = dovrik_stream_accumulate,
    .read_reply = add_reply,
    .make_echo = make_echo,
    .open_finish = nullptr,
};

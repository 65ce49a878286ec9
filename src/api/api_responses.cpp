// The responses API.
#include <cmath>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "api/api_dialect.h"
#include "api/api_exchange.h"
#include "base/arena.h"
#include "base/json.h"
#include "base/strutils.h"

namespace {

using json_t = dovrik_json_t;

const json_t* get(const json_t* object, const char* key) {
  return dovrik_json_object_get(object, key);
}
// A missing member reads as "", so callers can compare the result or look at its first character
// without a check for null.
const char* text_of(const json_t* object, const char* key) {
  return dovrik_json_str(get(object, key), "");
}

// --- Request ---

void write_instructions(const dovrik_api_writer_t& w, const dovrik_api_request_t& request) {
  // This API takes system and developer messages as one text beside the input. They are joined in
  // order, so "A" and "B" become "A\n\nB"; write_input skips the same two roles, and both places
  // must agree or a message is lost or sent twice.
  std::string text;
  for (size_t i = 0; i < request.message_count; i++) {
    const dovrik_api_message_t& message = request.messages[i];
    if (message.role != DOVRIK_API_ROLE_SYSTEM && message.role != DOVRIK_API_ROLE_DEVELOPER)
      continue;
    if (!dovrik_is_set(message.content)) continue;
    if (!text.empty()) text += "\n\n";
    text += message.content;
  }
  w.opt_text("instructions", text.c_str());
}

void write_part(const dovrik_api_writer_t& w, const dovrik_api_part_t& part) {
  switch (part.kind) {
    case DOVRIK_API_PART_TEXT:
      w.text("type", "input_text");
      w.text("text", part.text);
      break;
    case DOVRIK_API_PART_IMAGE_URL:
      w.text("type", "input_image");
      w.text("image_url", part.url);
      w.opt_text("detail", part.detail);
      break;
    case DOVRIK_API_PART_FILE_DATA:
      w.text("type", "input_file");
      w.text("filename", "attachment.pdf");
      w.text("file_data", part.url);
      break;
    case DOVRIK_API_PART_FILE_ID:
      w.text("type", "input_file");
      w.text("file_id", part.file_id);
      break;
    case DOVRIK_API_PART_INPUT_AUDIO:
      w.text("type", "input_audio");
      w.text("audio", part.url);
      break;
  }
}

void write_user_message(const dovrik_api_writer_t& w, const dovrik_api_message_t& message) {
  w.open();
  w.text("role", "user");
  dovrik_api_write_content(w, message, write_part);
  w.close();
}

// Marks in an echo, between the items of reasoning: where the message's text stood, and where its
// next call.
char text_mark[] = "text", call_mark[] = "call";

void write_answer(const dovrik_api_writer_t& w, const char* text) {
  w.open();
  w.text("role", "assistant");
  w.text("content", text);
  w.close();
}

// The call_id must be the one that the tool's result carries in write_input, as the server pairs
// the two by it.
void write_call(const dovrik_api_writer_t& w, const dovrik_api_tool_call_t& call) {
  w.open();
  w.text("type", "function_call");
  w.text("call_id", call.id);
  dovrik_api_write_function(w, call);
  w.close();
}

// Servers refuse reasoning that does not stand right before what it led to.
void write_assistant_message(const dovrik_api_writer_t& w, const dovrik_api_message_t& message) {
  const char* text = dovrik_is_set(message.content) ? message.content : nullptr;
  const auto *call = message.tool_calls, *end = call + message.tool_call_count;
  const dovrik_arena_scope_t scratch;
  json_t* echo = nullptr;
  // The echo is the array that make_echo built from an earlier reply: objects of reasoning, with
  // the strings "text" and "call" marking where the rest stood.
  if (dovrik_is_set(message.echo)) dovrik_json_parse(message.echo, scratch, &echo);
  std::vector<const json_t*> reasoning;
  // Replays the old order. For [R1, "text", R2, "call"] with the text "Hi" and one call, R1 waits
  // until "text", where R1 and "Hi" are written; then R2 waits until "call" and goes out right
  // before the call.
  for (size_t i = 0; const json_t* item = dovrik_json_array_get(echo, i); i++) {
    const std::string_view mark = dovrik_json_str(item, "");
    // An object has no string value, so an empty mark means an item of reasoning. It is held back
    // until it is known that something follows it.
    if (mark.empty()) reasoning.push_back(item);
    // Goes on to the next item for reasoning itself, for unknown marks, and for marks whose text
    // or call is used up or gone. Reasoning that waits is kept for the next mark that does fit. A
    // second "text" mark writes nothing, because the first took the whole text.
    if (mark == text_mark ? !text : mark != call_mark || call == end) continue;
    for (const json_t* led_here : reasoning) dovrik_json_buf_value(w.w, led_here);
    reasoning.clear();
    if (mark == call_mark)
      write_call(w, *call++);
    else
      write_answer(w, std::exchange(text, nullptr));
  }
  // Whatever no mark placed follows here, the text before the calls, which is also the order for a
  // message without an echo. Reasoning still waiting at this point is dropped, since nothing that
  // it led to comes after it.
  if (text) write_answer(w, text);
  for (; call < end; call++) write_call(w, *call);
}

void write_input(const dovrik_api_writer_t& w, const dovrik_api_request_t& request) {
  w.open_array("input");
  for (size_t i = 0; i < request.message_count; i++) {
    const dovrik_api_message_t& message = request.messages[i];
    switch (message.role) {
      case DOVRIK_API_ROLE_SYSTEM:
      case DOVRIK_API_ROLE_DEVELOPER:
        break;  // among the instructions
      case DOVRIK_API_ROLE_ASSISTANT:
        write_assistant_message(w, message);
        break;
      case DOVRIK_API_ROLE_TOOL:
        w.open();
        // A tool's result is an item of its own here, not a message with a role.
        w.text("type", "function_call_output");
        w.text("call_id", message.tool_call_id);
        w.text("output", message.content);
        w.close();
        break;
      // Any role not named above is sent as the user's.
      default:
        write_user_message(w, message);
    }
  }
  w.close_array();
}

// The text holds a JSON array whose elements must join the "tools" array that is already open, so
// it is parsed and written element by element instead of being pasted in. Text that does not parse
// adds nothing.
void write_builtin_tools(const dovrik_api_writer_t& w, const char* text) {
  if (!dovrik_is_set(text)) return;
  const dovrik_arena_scope_t scratch;
  json_t* tools;
  if (!scratch || dovrik_json_parse(text, scratch, &tools) != 0) return;
  for (size_t i = 0; const json_t* tool = dovrik_json_array_get(tools, i); i++)
    dovrik_json_buf_value(w.w, tool);
}

void write_tools(const dovrik_api_writer_t& w, const dovrik_api_request_t& request) {
  const size_t count = request.tools ? request.tool_count : 0;
  // Without tools of either kind the choice of tool is left out too, as it is written at the end
  // of this function.
  if (count == 0 && !dovrik_is_set(request.builtin_tools)) return;
  w.open_array("tools");
  for (size_t i = 0; i < count; i++) {
    const dovrik_api_tool_t& tool = request.tools[i];
    w.open();
    w.text("type", "function");
    w.text("name", tool.name);
    w.opt_text("description", tool.description);
    w.json("parameters", tool.parameters);
    w.boolean("strict", false);  // required; strict schemas would allow no optional argument
    w.close();
  }
  write_builtin_tools(w, request.builtin_tools);
  w.close_array();
  dovrik_api_write_choice(w, request);
}

void write_reasoning(const dovrik_api_writer_t& w, const dovrik_api_request_t& request) {
  if (!dovrik_is_set(request.reasoning_effort)) return;
  w.open("reasoning");
  w.text("effort", request.reasoning_effort);
  w.close();
}

void write_text_format(const dovrik_api_writer_t& w, const dovrik_api_request_t& request) {
  if (!request.response_format) return;
  w.open("text");
  w.open("format");
  w.text("type", request.response_format);
  // Written while "format" is still open, so that the schema lands inside it.
  if (dovrik_api_has_schema(request)) dovrik_api_write_schema(w, request);
  w.close();
  w.close();
}

void write_request(const dovrik_api_writer_t& w, const dovrik_api_config_t& config,
                   const dovrik_api_request_t& request) {
  write_instructions(w, request);
  write_input(w, request);
  write_tools(w, request);
  dovrik_api_write_parallel(w, config, request);
  w.boolean("stream", !request.no_stream);
  // Only a request that continues an earlier response by its id is stored. All others carry their
  // whole history, and reasoning comes back encrypted so that keep_item can put it aside for the
  // next request.
  const bool stored = dovrik_is_set(request.previous_response_id);
  w.boolean("store", stored);
  w.opt_text("previous_response_id", request.previous_response_id);
  if (!stored && !request.no_encrypted_reasoning)  // the server forgets it, so it must come along
    w.json("include", R"(["reasoning.encrypted_content"])");
  // NaN stands for "not set", which leaves 0 free as a real temperature.
  if (!std::isnan(request.temperature)) w.number("temperature", request.temperature);
  // This API has one limit for both settings. The newer one wins when it is positive: 4096 and
  // 1000 give 4096, while 0 and 1000 give 1000.
  w.opt_count("max_output_tokens", request.max_completion_tokens > 0 ? request.max_completion_tokens
                                                                     : request.max_tokens);
  write_reasoning(w, request);
  write_text_format(w, request);
}

// --- Reply ---

constexpr dovrik_api_usage_keys_t usage_keys = {"input_tokens", "output_tokens",
                                                "input_tokens_details", "output_tokens_details"};

// Values read from an event lie in a scratch arena that ends with the event, so they must be
// copied into the arena of the reply.
void set_text(dovrik_arena_t* arena, char** text, const char* value) {
  *text = dovrik_arena_strdup(arena, value);
}

void add_content(dovrik_arena_t* arena, dovrik_api_response_t* response, const json_t* node) {
  dovrik_api_append_text(arena, &response->content, &response->content_len, node);
}

void add_reasoning(dovrik_arena_t* arena, dovrik_api_response_t* response, const json_t* node) {
  dovrik_api_append_text(arena, &response->reasoning, &response->reasoning_len, node);
  // Set only once there is text, so a reply without reasoning names no key.
  if (response->reasoning) response->reasoning_key = "reasoning";
}

// Keeps reasoning that the server can read again, and the place of all else.
void keep_item(const json_t* item, dovrik_arena_t* arena, dovrik_api_response_t* response) {
  const std::string_view type = text_of(item, "type");
  json_t mark;
  if (type == "reasoning") {
    // Needs either encrypted content or at least one entry of plain content. An item with nothing
    // but a summary is left out of the echo.
    if (*text_of(item, "encrypted_content") || dovrik_json_array_get(get(item, "content"), 0))
      dovrik_api_send_along(arena, response, item);
  } else if (type == "message" || type == "function_call") {
    // One length serves both marks, because "text" and "call" have four letters each; a mark of
    // another length would need its own. The node lives on the stack and is of use only during the
    // call below.
    mark.string = {DOVRIK_JSON_STRING, sizeof text_mark - 1,
                   type == "message" ? text_mark : call_mark};
    dovrik_api_send_along(arena, response, &mark);
  }
}

// What stands around the output of a reply, and of that what was not told before.
void read_frame(const json_t* root, dovrik_arena_t* arena, dovrik_api_response_t* response) {
  dovrik_api_copy_text(arena, &response->response_id, get(root, "id"));
  // In a stream, on_whole_item may have put the items aside already, and reading the output again
  // would double each of them. In a reply in one piece nothing is put aside yet, so the whole
  // output is walked here.
  const json_t* output = response->sent_along ? nullptr : get(root, "output");
  for (size_t i = 0; const json_t* item = dovrik_json_array_get(output, i); i++)
    keep_item(item, arena, response);
  dovrik_api_read_usage(get(root, "usage"), &usage_keys, response);
}

dovrik_api_tool_call_t* slot_of(const json_t* event, dovrik_arena_t* arena,
                                dovrik_api_response_t* response) {
  // The index counts all items of the output, not just calls. With reasoning at 0 and a call at 1,
  // two slots are reserved and the call goes into slot 1, leaving slot 0 without id or name.
  // Events of one call find the same slot again through this index.
  const int index = dovrik_api_to_int(get(event, "output_index"));
  if (index < 0 || dovrik_api_tool_calls_reserve(arena, response, size_t(index) + 1) != 0)
    return nullptr;
  return &response->tool_calls[index];
}

// The status of a reply does not tell whether the model wants tools run, so the calls gathered so
// far decide.
const char* open_finish(const dovrik_api_response_t* response) {
  return response->tool_call_count > 0 ? "tool_calls" : "stop";
}

// Like all the event handlers, this returns 0 to read on, 1 when the reply is complete, or an
// error code.
int on_text(const json_t* event, dovrik_arena_t* arena, dovrik_api_response_t* response) {
  add_content(arena, response, get(event, "delta"));
  return 0;
}

int on_reasoning(const json_t* event, dovrik_arena_t* arena, dovrik_api_response_t* response) {
  add_reasoning(arena, response, get(event, "delta"));
  return 0;
}

// Kept apart from the content, so that a refusal can be told from an answer.
int on_refusal(const json_t* event, dovrik_arena_t* arena, dovrik_api_response_t* response) {
  dovrik_api_append_text(arena, &response->refusal, &response->refusal_len, get(event, "delta"));
  return 0;
}

// An item is told as it begins and again when it is done; from some servers only that has
// arguments.
int on_item(const json_t* event, dovrik_arena_t* arena, dovrik_api_response_t* response) {
  const json_t* item = get(event, "item");
  if (strcmp(text_of(item, "type"), "function_call") != 0) return 0;
  if (dovrik_api_tool_call_t* call = slot_of(event, arena, response)) {
    dovrik_api_copy_text(arena, &call->id, get(item, "call_id"));
    dovrik_api_copy_text(arena, &call->name, get(item, "name"));
    // Only when no delta brought any. Otherwise arguments streamed as {"a":1} and repeated in the
    // finished item would end up as {"a":1}{"a":1}.
    if (!call->arguments) dovrik_api_append_arguments(arena, call, get(item, "arguments"));
  }
  return 0;
}

int on_whole_item(const json_t* event, dovrik_arena_t* arena, dovrik_api_response_t* response) {
  // Done only for the finished item, not when it is announced: the echo needs the complete
  // reasoning, and each item must leave one mark, not two.
  keep_item(get(event, "item"), arena, response);
  return on_item(event, arena, response);
}

int on_arguments(const json_t* event, dovrik_arena_t* arena, dovrik_api_response_t* response) {
  // An empty delta must change nothing: the check in on_item takes the whole arguments only while
  // there are none.
  if (!*text_of(event, "delta")) return 0;
  if (dovrik_api_tool_call_t* call = slot_of(event, arena, response))
    dovrik_api_append_arguments(arena, call, get(event, "delta"));
  return 0;
}

int on_completed(const json_t* event, dovrik_arena_t* arena, dovrik_api_response_t* response) {
  // The closing event wraps the full response object, which brings the id, the usage and, if
  // nothing was put aside on the way, the output.
  read_frame(get(event, "response"), arena, response);
  set_text(arena, &response->finish_reason, open_finish(response));
  return 1;
}

bool is_filtered(const json_t* root) {
  return strcmp(text_of(get(root, "incomplete_details"), "reason"), "content_filter") == 0;
}

int on_incomplete(const json_t* event, dovrik_arena_t* arena, dovrik_api_response_t* response) {
  read_frame(get(event, "response"), arena, response);
  // Any reason but the filter counts as a limit on length, and so does a missing one.
  set_text(arena, &response->finish_reason,
           is_filtered(get(event, "response")) ? "content_filter" : "length");
  return 1;
}

// The failure comes inside a stream that had begun, so it can only be reported through the return
// value.
int on_failure(const json_t*, dovrik_arena_t*, dovrik_api_response_t*) {
  return DOVRIK_ERR_HTTP_STATUS;
}

// Names must match exactly. Three kinds of events carry reasoning, depending on the server, and
// all lead to the same text.
constexpr struct {
  std::string_view name;
  int (*handle)(const json_t* event, dovrik_arena_t* arena, dovrik_api_response_t* response);
} event_readers[] = {
    {"response.output_text.delta", on_text},
    {"response.reasoning_summary_text.delta", on_reasoning},
    {"response.reasoning_text.delta", on_reasoning},
    {"response.reasoning.delta", on_reasoning},
    {"response.refusal.delta", on_refusal},
    {"response.output_item.added", on_item},
    {"response.output_item.done", on_whole_item},
    {"response.function_call_arguments.delta", on_arguments},
    {"response.completed", on_completed},
    {"response.incomplete", on_incomplete},
    {"response.failed", on_failure},
    {"response.error", on_failure},
    {"error", on_failure},
};

// --- Reply in one piece ---

using reply_t = dovrik_api_response_t;

// Parts of other types are passed over; several parts of text run together without a separator.
void read_message(const json_t* item, dovrik_arena_t* arena, reply_t* response) {
  const json_t* content = get(item, "content");
  for (size_t i = 0; const json_t* part = dovrik_json_array_get(content, i); i++) {
    const std::string_view type = text_of(part, "type");
    if (type == "output_text") add_content(arena, response, get(part, "text"));
    if (type == "refusal")
      dovrik_api_append_text(arena, &response->refusal, &response->refusal_len,
                             get(part, "refusal"));
  }
}

void read_reasoning(const json_t* item, dovrik_arena_t* arena, reply_t* response) {
  const json_t* summary = get(item, "summary");
  for (size_t i = 0; const json_t* part = dovrik_json_array_get(summary, i); i++) {
    if (!*text_of(part, "text")) continue;
    // Parts are set apart by one line break, so "A" and "B" give "A\nB". As the test looks at the
    // whole reply, this also holds between two items of reasoning.
    if (response->reasoning)
      dovrik_api_str_append(arena, &response->reasoning, &response->reasoning_len, "\n", 1);
    add_reasoning(arena, response, get(part, "text"));
  }
}

void read_call(const json_t* item, dovrik_arena_t* arena, reply_t* response) {
  // Calls are packed here, one slot after the other, unlike in a stream: with two calls present,
  // three are reserved and the new one has index 2.
  if (dovrik_api_tool_calls_reserve(arena, response, response->tool_call_count + 1) != 0) return;
  dovrik_api_tool_call_t* call = &response->tool_calls[response->tool_call_count - 1];
  set_text(arena, &call->id, text_of(item, "call_id"));
  set_text(arena, &call->name, text_of(item, "name"));
  dovrik_api_append_arguments(arena, call, get(item, "arguments"));
}

void read_image_url(const json_t* item, dovrik_arena_t* arena, reply_t* response) {
  const json_t* image = get(item, "image");
  // The address stands either in an "image" object or directly in the item.
  const bool wrapped = image && image->type == DOVRIK_JSON_OBJECT;
  add_content(arena, response, get(wrapped ? image : item, "url"));
}

// Base64 data goes aside, a marker stands in the text for it.
void add_artifact(dovrik_arena_t* arena, reply_t* response, int kind, const json_t* data,
                  std::string_view marker) {
  dovrik_api_artifact_t artifact = {kind, nullptr, 0};
  dovrik_api_append_text(arena, &artifact.b64_data, &artifact.b64_len, data);
  // There is no check of the bounds here: read_reply reserves one place for each item of the
  // output, so a reader may add at most one artifact for its item. An item without data takes no
  // place, yet its marker is still written.
  if (artifact.b64_data) response->artifacts[response->artifact_count++] = artifact;
  dovrik_api_str_append(arena, &response->content, &response->content_len, marker.data(),
                        marker.size());
}

void read_generated_image(const json_t* item, dovrik_arena_t* arena, reply_t* response) {
  add_artifact(arena, response, DOVRIK_API_ARTIFACT_IMAGE, get(item, "result"),
               "[image generated]");
}

void read_audio(const json_t* item, dovrik_arena_t* arena, reply_t* response) {
  // The data may be wrapped in an "audio" object or stand in the item itself.
  const json_t* audio = get(item, "audio");
  add_artifact(arena, response, DOVRIK_API_ARTIFACT_AUDIO, get(audio ? audio : item, "data"),
               "[audio generated]");
}

void read_program_output(const json_t* item, dovrik_arena_t* arena, reply_t* response) {
  const json_t* results = get(item, "results");
  for (size_t i = 0; const json_t* result = dovrik_json_array_get(results, i); i++)
    add_content(arena, response, get(result, "text"));
}

// Types are unique in this table, so an item goes to one reader at most, and items of unknown
// types are skipped.
constexpr struct {
  std::string_view type;
  void (*read)(const json_t* item, dovrik_arena_t* arena, reply_t* response);
} item_readers[] = {
    {"message", read_message},
    {"reasoning", read_reasoning},
    {"function_call", read_call},
    {"image", read_image_url},
    {"image_generation_call", read_generated_image},
    {"output_audio", read_audio},
    {"code_interpreter", read_program_output},
};

const char* finish_reason(const json_t* root, const reply_t* response) {
  // A reply without a status counts as completed.
  const std::string_view status = dovrik_json_str(get(root, "status"), "completed");
  if (status == "completed") return open_finish(response);
  if (status == "failed") return "error";
  // An unknown status is passed on as it came. The view was made from a C string, so data() ends
  // with a zero.
  if (status != "incomplete") return status.data();
  return is_filtered(root) ? "content_filter" : "length";
}

int read_reply(const json_t* root, dovrik_arena_t* arena, reply_t* response) {
  const json_t* output = get(root, "output");
  // A missing output is an error, but an empty one is not: if completed, it gives a reply without
  // content that finishes with "stop".
  if (!output || output->type != DOVRIK_JSON_ARRAY) return DOVRIK_ERR_API_PARSE;
  if (output->array.count > 0) {
    // One place for each item is the upper limit that add_artifact relies on.
    response->artifacts = dovrik_arena_array<dovrik_api_artifact_t>(arena, output->array.count);
    if (!response->artifacts) return DOVRIK_ERR_API_PARSE;
  }
  for (size_t i = 0; const json_t* item = dovrik_json_array_get(output, i); i++) {
    const std::string_view type = text_of(item, "type");
    for (const auto& known : item_readers)
      if (known.type == type) known.read(item, arena, response);
  }
  // Null, not an empty array, tells that there are no artifacts.
  if (response->artifact_count == 0) response->artifacts = nullptr;
  // Must follow the readers, since the reason depends on how many calls they found.
  set_text(arena, &response->finish_reason, finish_reason(root, response));
  read_frame(root, arena, response);
  return 0;
}

void make_echo(dovrik_arena_t* arena, reply_t* response) {
  const std::string_view all(response->sent_along ?: "", response->sent_along_len);
  // Marks hold no brace, so a brace means that at least one item of reasoning is there. For marks
  // alone, such as "text","call", no echo is needed: write_assistant_message puts the text before
  // the calls anyway.
  if (all.find('{') != all.npos)  // more than marks
    response->echo = dovrik_arena_sprintf(arena, "[%s]", response->sent_along);
}

}  // namespace

// Takes one event of the stream and adds it to the reply. The parsed event lives in scratch memory
// until the return, so handlers must copy into `arena` whatever they keep.
int dovrik_stream_on_responses_event(const dovrik_stream_event_t* event, dovrik_arena_t* arena,
                                     dovrik_api_response_t* response) {
  std::string_view name = event->name ? event->name : "";
  const dovrik_arena_scope_t scratch;
  json_t* root;
  // An event named "error" tells of a failure even when its data cannot be read; for any other,
  // unreadable data is an error of parsing.
  if (!scratch || dovrik_json_parse({event->data, event->length}, scratch, &root) != 0)
    return name == "error" ? DOVRIK_ERR_HTTP_STATUS : DOVRIK_ERR_API_PARSE;
  if (name.empty()) name = text_of(root, "type");  // gateways leave the "event:" lines out
  // Checked for each event before its handler, so an error in the body counts whatever the event
  // is called.
  if (const int rc = dovrik_api_reply_error(root, nullptr, nullptr)) return rc;
  for (const auto& known : event_readers)
    if (known.name == name) return known.handle(root, arena, response);
  // Named events that no handler knows are skipped, so a server may send more kinds than are
  // listed. One with neither name nor type is malformed.
  return name.empty() ? DOVRIK_ERR_API_PARSE : 0;
}

// A stream comes in through add_event and a reply in one piece through read_reply; both fill the
// same response. make_echo reads what they put aside, so it belongs after the last of it. Being
// constinit, the table is ready before any code runs at startup.
constinit const dovrik_api_dialect_t dovrik_api_responses_dialect = {
    .path = "/responses",
    .truncated =
        "dovrik: responses stream truncated by internal parser limits (64 KiB line / 512 "
        "KiB event)\n",
    .keep_alive = false,
    .request_id = false,
    .hands_out_whole = true,
    .write_request = write_request,
    .add_event = dovrik_stream_on_responses_event,
    .read_reply = read_reply,
    .make_echo = make_echo,
    .open_finish = open_finish,
};

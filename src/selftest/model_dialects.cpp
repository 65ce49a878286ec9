/*
 * Plays the server side of many chat APIs for tests, from a table of how each one streams
 * reasoning and calls and words its errors. A speaker turns a reply into server-sent events and
 * notes in sent_, under the call's id, what the client has to send back with it. When a later
 * request arrives, the same speaker judges it: what the dialect doesn't accept becomes a refusal
 * with a status, and reasoning that came back changed or lost becomes a line in complaint_. So a
 * reply's events must be made before a request that contains its calls is judged.
 */
#include "selftest/model_dialects.h"

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <set>
#include <string_view>

#include "base/arena.h"
#include "base/json.h"
#include "selftest/model_server.h"

namespace {

// The @ stands for the reply's number, which numbered() fills in. The plain forms are whole
// objects to stream. The _back forms are bare members without braces, because extras_of() writes
// what came back in that shape and the two are compared as text. The secret item needs no such
// twin: it has to come back as it was sent.
constexpr char
    thought[] = R"({"reasoning_content":"thought @"})",
    thought_back[] = R"("reasoning_content":"thought @")",
    reasoning[] = R"({"reasoning":"thought @"})", reasoning_back[] = R"("reasoning":"thought @")",
    secret_item[] =
        R"({"type":"reasoning","id":"rs_@","summary":[],"encrypted_content":"secret @"})";

// The pieces of .thinking are streamed one by one, and .returned is what they must have become in
// the next request: "thou" and "ght @" of llama.cpp return as a single "thought @". As the
// comparison is between strings, the order of the members in .returned counts. In .full, $sent and
// $window give way to token counts. .missing is the refusal for a call that comes back with
// nothing beside it. A .full_status of 200 makes the error arrive under a status of success, so a
// client has to find it in the body.
constexpr dovrik_model_dialect_t dialects[] =
    {
        // Those that one runs oneself
        {.name = "llama.cpp",
         .thinking = {R"({"role":"assistant","content":null})", R"({"reasoning_content":"thou"})",
                      R"({"reasoning_content":"ght @"})"},
         .returned = thought_back,
         .traits = DOVRIK_DIALECT_COMMENTS | DOVRIK_DIALECT_SMALL_BOUNDS,
         .full =
             R"({"error":{"code":400,"message":"request ($sent tokens) exceeds the available context size ($window tokens), try increasing it","type":"exceed_context_size_error","n_prompt_tokens":$sent,"n_ctx":$window}})"},
        {.name = "llama.cpp of 2025",
         .full =
             R"({"error":{"code":400,"message":"the request exceeds the available context size. try increasing the context size or enable context shift","type":"invalid_request_error"}})",
         .full_status = 200},
        {.name = "Ollama",
         .thinking = {reasoning},
         .returned = reasoning_back,
         .traits = DOVRIK_DIALECT_WHOLE_CALLS,
         .full =
             R"({"error":{"message":"the prompt is longer than the context length currently available to the model; shorten the prompt, adjust the context length in settings, or use a model with a longer context length","type":"invalid_request_error","param":null,"code":null}})"},
        {.name = "Ollama before llama.cpp",
         .traits = DOVRIK_DIALECT_WHOLE_CALLS,
         .full =
             R"({"error":{"message":"{\"error\":{\"code\":400,\"message\":\"request ($sent tokens) exceeds the available context size ($window tokens), try increasing it\",\"type\":\"exceed_context_size_error\",\"n_prompt_tokens\":$sent,\"n_ctx\":$window}}","type":"api_error","param":null,"code":null}})"},
        {.name = "vLLM",
         .thinking = {R"({"reasoning":"thought "})", R"({"reasoning":"@"})"},
         .returned = reasoning_back,
         .full =
             R"({"error":{"message":"This model's maximum context length is $window tokens. However, your prompt contains at least $sent input tokens, which exceeds this limit even without any output tokens. Please reduce the length of the input prompt.","type":"BadRequestError","param":"input_tokens","code":400}})"},
        {.name = "vLLM of 2025 with a Mistral template",
         .thinking = {thought},
         .returned = thought_back,
         .id = "vllm@",
         .traits = DOVRIK_DIALECT_SHORT_IDS | DOVRIK_DIALECT_TAKES_TURNS,
         .full =
             R"({"object":"error","message":"This model's maximum context length is $window tokens. However, you requested $sent tokens ($sent in the messages, 0 in the completion). Please reduce the length of the messages or completion.","type":"BadRequestError","param":null,"code":400})"},
        {.name = "LM Studio",
         .thinking = {reasoning},
         .returned = reasoning_back,
         .id = "3651@",
         .full =
             R"({"error":"Trying to keep the first $sent tokens when context the overflows. However, the model is loaded with context length of only $window tokens, which is not enough. Try to load the model with a larger context length, or provide a shorter input"})"},
        {.name = "LM Studio 0.4",
         .id = "3651@",
         .full =
             R"({"error":"The number of tokens to keep from the initial prompt is greater than the context length. Try to load the model with a larger context length, or provide a shorter input"})",
         .full_status = 200},
        {.name = "LiteLLM", .thinking = {thought}, .returned = thought_back, .full = R"({"error":{"message":"litellm.ContextWindowExceededError: litellm.BadRequestError: OpenAIException - This model's maximum context length is $window tokens. However, your messages resulted in $sent tokens.","type":null,"param":null,"code":"400"}})"},
        {.name = "LiteLLM on /responses",
         .thinking = {secret_item},
         .traits = DOVRIK_DIALECT_RESPONSES,
         .full =
             R"({"error":{"message":"litellm.ContextWindowExceededError: litellm.BadRequestError: Input tokens exceed the configured limit of $window tokens. Your messages resulted in $sent tokens.","type":"invalid_request_error","param":"messages","code":"context_length_exceeded"}})"},
        {.name = "LiteLLM before Mistral",
         .thinking = {thought},
         .returned = thought_back,
         .traits = DOVRIK_DIALECT_NO_ECHO},
        {.name = "SGLang",
         .thinking = {thought},
         .returned = thought_back,
         .full =
             R"({"error":{"object":"error","message":"The input ($sent tokens) is longer than the model's context length ($window tokens).","type":"BadRequestError","param":null,"code":400}})",
         .full_status = 200},
        {.name = "TGI",
         .traits = DOVRIK_DIALECT_SAME_INDEX,
         .full =
             R"({"error":{"message":"Input validation error: `inputs` tokens + `max_new_tokens` must be <= $window. Given: $sent `inputs` tokens and 100 `max_new_tokens`","http_status_code":422}})",
         .full_status = 200},
        {.name = "TabbyAPI",
         .thinking = {thought},
         .returned = thought_back,
         .traits = DOVRIK_DIALECT_WHOLE_CALLS,
         .full =
             R"({"error":{"message":"Prompt length $sent exceeds the available context size of $window tokens","type":"invalid_request_error","param":null,"code":"context_length_exceeded"}})",
         .full_status = 200},

        // Those that others run
        {.name = "OpenAI",
         .full =
             R"({"error":{"message":"This model's maximum context length is $window tokens. However, your messages resulted in $sent tokens. Please reduce the length of the messages.","type":"invalid_request_error","param":"messages","code":"context_length_exceeded"}})"},
        {.name = "OpenAI on /responses",
         .thinking = {secret_item},
         .traits = DOVRIK_DIALECT_RESPONSES | DOVRIK_DIALECT_NAMED_EVENTS,
         .full =
             R"({"type":"error","error":{"code":"context_length_exceeded","message":"Input tokens exceed the configured limit of $window tokens. Your messages resulted in $sent tokens."}})",
         .full_status = 200},
        {.name = "OpenRouter with Gemini 3",
         .thinking =
             {R"({"role":"assistant","content":"","reasoning":"thou","reasoning_details":[{"type":"reasoning.text","text":"thou","format":"google-gemini-v1","index":0}]})",
              R"({"reasoning":"ght @","reasoning_details":[{"type":"reasoning.text","text":"ght @","format":"google-gemini-v1","index":0}]})",
              R"({"reasoning_details":[{"type":"reasoning.encrypted","data":"secret @","format":"google-gemini-v1","index":0}]})"},
         .returned =
             R"("reasoning":"thought @","reasoning_details":[{"type":"reasoning.text","text":"thought @","format":"google-gemini-v1","index":0},{"type":"reasoning.encrypted","data":"secret @","format":"google-gemini-v1","index":0}])",
         .traits = DOVRIK_DIALECT_COMMENTS | DOVRIK_DIALECT_INSISTS,
         .full =
             R"({"error":{"code":400,"message":"The input token count ($sent) exceeds the maximum number of tokens allowed ($window).","metadata":{"error_type":"context_length_exceeded","provider_code":"400"}}})",
         .missing =
             R"({"error":{"code":400,"message":"Function call is missing a thought_signature in functionCall parts.","metadata":{"error_type":"invalid_request"}}})"},
        {.name = "Anthropic",
         .full =
             R"({"type":"error","error":{"type":"invalid_request_error","message":"prompt is too long: $sent tokens > $window maximum"}})"},
        {.name = "Gemini",
         .signature = R"("extra_content":{"google":{"thought_signature":"secret @"}})",
         .traits = DOVRIK_DIALECT_WHOLE_CALLS | DOVRIK_DIALECT_NO_INDEX | DOVRIK_DIALECT_STOPS |
                   DOVRIK_DIALECT_INSISTS,
         .full =
             R"([{"error":{"code":400,"message":"The input token count ($sent) exceeds the maximum number of tokens allowed ($window).","status":"INVALID_ARGUMENT"}}])",
         .missing =
             R"([{"error":{"code":400,"message":"Function call is missing a thought_signature in functionCall parts.","status":"INVALID_ARGUMENT"}}])"},
        {.name = "DeepSeek",
         .thinking = {R"({"role":"assistant","content":null,"reasoning_content":""})", thought},
         .returned = thought_back,
         .traits = DOVRIK_DIALECT_COMMENTS | DOVRIK_DIALECT_INSISTS,
         .full =
             R"({"error":{"message":"This model's maximum context length is $window tokens. However, you requested $sent tokens ($sent in the messages, 0 in the completion). Please reduce the length of the messages or completion.","type":"invalid_request_error","param":null,"code":"invalid_request_error"}})",
         .missing =
             R"({"error":{"message":"The `reasoning_content` in the thinking mode must be passed back to the API.","type":"invalid_request_error","param":null,"code":"invalid_request_error"}})"},
        {.name = "Azure OpenAI", .thinking = {R"({"role":"assistant","content":""})"}, .traits = DOVRIK_DIALECT_NEW_LIMIT, .full = R"({"error":{"message":"Input tokens exceed the configured limit of $window tokens. Your messages resulted in $sent tokens. Please reduce the length of the messages.","type":"invalid_request_error","param":"messages","code":"context_length_exceeded"}})"},
        {.name = "Mistral",
         .thinking =
             {R"({"content":[{"type":"thinking","thinking":[{"type":"text","text":"thou"}]}]})",
              R"({"content":[{"type":"thinking","thinking":[{"type":"text","text":"ght @"}]}]})"},
         .returned =
             R"("content":[{"type":"thinking","thinking":[{"type":"text","text":"thought @"}]}])",
         .id = "Mstr@",
         .traits = DOVRIK_DIALECT_WHOLE_CALLS | DOVRIK_DIALECT_NO_USAGE | DOVRIK_DIALECT_SHORT_IDS |
                   DOVRIK_DIALECT_TAKES_TURNS,
         .full =
             R"({"object":"error","message":"Prompt contains $sent tokens and 0 draft tokens, too large for model with $window maximum context length","type":"invalid_request_prompt","param":null,"code":"3051"})"},
        {.name = "xAI",
         .traits = DOVRIK_DIALECT_WHOLE_CALLS,
         .full =
             R"({"code":"Client specified an invalid argument","error":"This model's maximum prompt length is $window but the request contains $sent tokens."})"},
        {.name = "Moonshot",
         .thinking = {thought},
         .returned = thought_back,
         .full =
             R"({"error":{"type":"invalid_request_error","message":"Your request exceeded model token limit : $window"}})"},
        {.name = "Moonshot, the other text",
         .full =
             R"({"error":{"type":"invalid_request_error","message":"Input token length too long"}})"},
        {.name = "Zhipu",
         .thinking = {thought},
         .returned = thought_back,
         .full = R"({"error":{"code":"1261","message":"Prompt"}})"},
        {.name = "Alibaba",
         .thinking = {thought},
         .returned = thought_back,
         .full =
             R"({"error":{"message":"Range of input length should be [1, $window]","type":"invalid_request_error","param":null,"code":"invalid_parameter_error"}})"},
        {.name = "Together",
         .thinking = {reasoning},
         .returned = reasoning_back,
         .full =
             R"({"error":{"message":"Input validation error: `inputs` tokens + `max_new_tokens` must be <= $window. Given: $sent `inputs` tokens and 100 `max_new_tokens`","type":"invalid_request_error","param":"max_tokens","code":null}})"},
        {.name = "Fireworks",
         .full =
             R"({"error":{"object":"error","type":"invalid_request_error","code":"invalid_request_error","message":"The prompt is too long: $sent, model maximum context length: $window"}})"},
        {.name = "Cerebras",
         .thinking = {reasoning},
         .returned = reasoning_back,
         .full =
             R"({"message":"Please reduce the length of the messages or completion. Current length is $sent while limit is $window","type":"invalid_request_error","param":"messages","code":"context_length_exceeded"})"},
        {.name = "Groq",
         .thinking = {reasoning},
         .returned = reasoning_back,
         .full = R"({"error":{"message":"Request Entity Too Large"}})",
         .full_status = 413},
        {.name = "NVIDIA", .traits = DOVRIK_DIALECT_NO_SYSTEM},
        {.name = "GitHub Models",
         .full =
             R"({"error":{"code":"tokens_limit_reached","message":"Request body too large for gpt-4.1 model. Max size: $window tokens.","details":"Request body too large for gpt-4.1 model. Max size: $window tokens."}})",
         .full_status = 413},
        {.name = "Perplexity",
         .full =
             R"({"error":{"message":"The total length of all messages is too long.","type":"invalid_request_error","code":400}})"},
};

// Goes on behind each inserted value, so a value that contains the mark isn't filled again. The
// mark must not be empty, as that would match at every position and the loop would not end.
std::string filled(std::string text, std::string_view mark, const std::string& value) {
  for (size_t at = 0; (at = text.find(mark, at)) != text.npos; at += value.size())
    text.replace(at, mark.size(), value);
  return text;
}

// Number 120 becomes 00120, so "Mstr@" gives Mstr00120, just the nine characters that the dialects
// with short ids demand. From 100000 on the digits, and with them the id, grow longer. A null text
// gives an empty string, which lets callers pass fields that a dialect leaves out.
std::string numbered(const char* text, int number) {
  char digits[16];
  snprintf(digits, sizeof digits, "%05d", number);
  return filled(text ? text : "", "@", digits);
}

const dovrik_json_t* get(const dovrik_json_t* object, const char* key) {
  return dovrik_json_object_get(object, key);
}

// The empty default lets callers compare a type or role without first testing that the member
// exists.
std::string_view text_of(const dovrik_json_t* object, const char* key) {
  return dovrik_json_str(get(object, key), "");
}

// The result is copied into a string before the arena's scope ends, and a null result becomes an
// empty string.
std::string written(const dovrik_json_t* value) {
  const dovrik_arena_scope_t arena;
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_value(w, value);
  return dovrik_json_buf_finish(w) ?: "";
}

// Adds the surrounding quotes to the escaped text, so that the result can stand as a JSON value as
// it is.
std::string quoted(std::string_view text) {
  const dovrik_arena_scope_t arena;
  return '"' + std::string(dovrik_json_arena_escape_n(arena, text.data(), text.size())) + '"';
}

// The members of an object that are not among the usual ones, as JSON.
std::string others(const dovrik_json_t* object, std::set<std::string_view> usual) {
  std::string text;
  // A null object gives an empty string. Otherwise members keep their order and get no braces:
  // {"role":"assistant","reasoning":"thought 00012"} without its role is "reasoning":"thought
  // 00012".
  for (size_t i = 0; object && i < object->object.count; i++) {
    const auto& [key, value] = object->object.members[i];
    if (!usual.contains(key))
      text += (text.empty() ? "\"" : ",\"") + (key + ("\":" + written(&value)));
  }
  return text;
}

// What an assistant's message holds beside its text and its calls.
std::string extras_of(const dovrik_json_t* message) {
  std::string text = others(message, {"role", "content", "tool_calls"});
  // The comma goes between two parts that both hold something, so empty ones leave no trace in the
  // compared text.
  const auto add = [&text](const std::string& more) {
    text += (text.empty() || more.empty() ? "" : ",") + more;
  };
  std::string parts;
  // Where the content is a list, its parts other than text are gathered under "content" again. A
  // thinking part followed by a text part thus yields a list of the thinking part alone, the form
  // that Mistral's .returned has.
  for (size_t i = 0; const dovrik_json_t* part = dovrik_json_array_get(get(message, "content"), i);
       i++)
    if (text_of(part, "type") != "text") parts += (parts.empty() ? "" : ",") + written(part);
  if (!parts.empty()) add("\"content\":[" + parts + "]");
  // Members of the calls come last, since events() also puts the signature behind the reasoning
  // when it notes what it expects.
  for (size_t i = 0;
       const dovrik_json_t* call = dovrik_json_array_get(get(message, "tool_calls"), i); i++)
    add(others(call, {"id", "type", "function"}));
  return text;
}

// The largest bound in a schema.
int64_t largest_bound(const dovrik_json_t* node) {
  // Walks arrays and objects to any depth. A maxItems of 5 whose items have a maxLength of 4000
  // gives 4000, and a schema without bounds gives 0. The node must not be null, which judge()
  // makes sure of.
  int64_t largest = 0;
  if (node->type == DOVRIK_JSON_ARRAY)
    for (size_t i = 0; i < node->array.count; i++)
      largest = std::max(largest, largest_bound(&node->array.items[i]));
  if (node->type == DOVRIK_JSON_OBJECT)
    for (size_t i = 0; i < node->object.count; i++) {
      const auto& [key, value] = node->object.members[i];
      const std::string_view name = key;
      const bool bounds =
          name == "maxItems" || name == "maxLength" || name == "minItems" || name == "minLength";
      largest = std::max(largest, bounds ? dovrik_json_int(&value, 0) : largest_bound(&value));
    }
  return largest;
}

// The message is quoted as JSON because it may carry text from the request, such as a call's id.
dovrik_model_speaker_t::refusal_t refused(std::string_view message) {
  return {400, "{\"error\":{\"message\":" + quoted(message) + ",\"code\":400}}"};
}

}  // namespace

std::span<const dovrik_model_dialect_t> dovrik_model_dialects() {
  return dialects;
}

dovrik_model_speaker_t::dovrik_model_speaker_t(const dovrik_model_dialect_t& dialect)
    : dialect_(dialect), first_([] {
        // Each speaker takes the next 50 reply numbers: the first begins at 0, the third at 100.
        // Reasoning and ids of two speakers thus differ as long as neither numbers 50 replies or
        // more, and one that reaches the wrong server shows up as a mismatch. The counter is
        // atomic, so speakers may be made on several threads.
        static std::atomic<int> servers;
        return 50 * servers++;
      }()) {}

dovrik_model_speaker_t::refusal_t dovrik_model_speaker_t::judge_message(
    const dovrik_json_t* message) {
  // The first call stands for the whole message, because events() files a chat reply's reasoning
  // and signature under the id of its first call.
  const dovrik_json_t* call = dovrik_json_array_get(get(message, "tool_calls"), 0);
  const std::string id(text_of(call, "id")), extras = extras_of(message);
  const auto known = sent_.find(id);
  // Nothing is expected beside a message without a call, or beside a call that this speaker didn't
  // send. Reasoning that comes back there is therefore a mismatch too.
  const std::string expected = call && known != sent_.end() ? known->second : "";
  // Refuses only if nothing at all came back. Wrong extras go on to the comparison below and end
  // in a complaint.
  if (call && extras.empty() && dialect_.missing) return {400, dialect_.missing};
  // Returns before the comparison: here the reasoning that was streamed must not come back,
  // although events() has noted it in sent_ as for the others.
  if (dialect_.traits & DOVRIK_DIALECT_NO_ECHO) {
    if (extras.empty()) return {};
    return {
        422,
        R"({"detail":[{"type":"extra_forbidden","loc":["body","messages",2,"assistant","reasoning_content"],"msg":"Extra inputs are not permitted","input":"stream_options"}]})"};
  }

  // A mismatch is noted but refuses nothing, so the conversation goes on and further mismatches
  // are gathered as well.
  if (extras != expected)
    complaint_ += "not \"" + expected + "\" but \"" + extras + "\" came with call \"" + id + "\"\n";
  if ((dialect_.traits & DOVRIK_DIALECT_SHORT_IDS) && call &&
      (id.size() != 9 || !std::all_of(id.begin(), id.end(), isalnum)))
    return refused("Tool call id was " + id + " but must be a-z, A-Z, 0-9, with a length of 9.");
  return {};
}

// Each reasoning item stands before the call that it led to, and each such call behind it.
dovrik_model_speaker_t::refusal_t dovrik_model_speaker_t::judge_items(
    const dovrik_json_t* request) {
  // Holds the reasoning item directly before the current one, as JSON, or nothing if something
  // else stood there. For reasoning, call A, call B it is filled at A and empty at B, which
  // matches what events() noted for the two.
  std::string before;
  for (size_t i = 0; const dovrik_json_t* item = dovrik_json_array_get(get(request, "input"), i);
       i++) {
    const bool calls = text_of(item, "type") == "function_call";
    // A reasoning item may be followed by a call and by nothing else, not even a second reasoning
    // item.
    if (!before.empty() && !calls)
      return refused("Item of type 'reasoning' was provided without its required following item.");
    const auto known = sent_.find(std::string(text_of(item, "call_id")));
    const std::string expected = calls && known != sent_.end() ? known->second : "";
    if (calls && before != expected)
      complaint_ += "not \"" + expected + "\" but \"" + before + "\" stands before a call\n";
    // The item is kept whole, so a client that drops the empty summary or reorders the members
    // differs from what was sent.
    before = text_of(item, "type") == "reasoning" ? written(item) : "";
  }
  return {};
}

dovrik_model_speaker_t::refusal_t dovrik_model_speaker_t::judge(const dovrik_json_t* request,
                                                                size_t tokens, size_t window) {
  // The checks go from the request as a whole to its single messages, and the first that applies
  // decides. A refusal with status 0 means that the request is accepted.
  const unsigned traits = dialect_.traits;
  if ((traits & DOVRIK_DIALECT_NO_USAGE) && get(request, "stream_options"))
    return {
        422,
        R"({"object":"error","message":{"detail":[{"type":"extra_forbidden","loc":["body","stream_options"],"msg":"Extra inputs are not permitted","input":{"include_usage":true}}]},"type":"invalid_request_error","param":null,"code":null})"};
  if ((traits & DOVRIK_DIALECT_NEW_LIMIT) && get(request, "max_tokens"))
    return refused(
        "Unsupported parameter: 'max_tokens' is not supported with this model. Use "
        "'max_completion_tokens' instead.");
  // Looks at the first message only, the usual place of a system prompt.
  if ((traits & DOVRIK_DIALECT_NO_SYSTEM) &&
      text_of(dovrik_json_array_get(get(request, "messages"), 0), "role") == "system")
    return {422, R"({"title":"Unprocessable","status":422,"detail":"System role not supported"})"};
  // The bound may be anywhere in the tools' schemas. Exactly 2000 still passes.
  if ((traits & DOVRIK_DIALECT_SMALL_BOUNDS) && get(request, "tools") &&
      largest_bound(get(request, "tools")) > 2000)
    return refused("failed to parse grammar: number of repetitions exceeds sane defaults");
  // A window of 0 sets no limit, and a request that just fills the window passes. With 9000 tokens
  // and a window of 8192 the first entry's message reads "request (9000 tokens) exceeds the
  // available context size (8192 tokens)". The order of the two replacements doesn't matter, since
  // digits can't form a mark.
  if (window > 0 && tokens > window && dialect_.full)
    return {dialect_.full_status, filled(filled(dialect_.full, "$sent", std::to_string(tokens)),
                                         "$window", std::to_string(window))};
  // These requests carry a list of input items instead of messages, so the checks that follow
  // don't fit them.
  if (traits & DOVRIK_DIALECT_RESPONSES) return judge_items(request);
  std::string_view last;
  for (size_t i = 0;
       const dovrik_json_t* message = dovrik_json_array_get(get(request, "messages"), i); i++) {
    const std::string_view role = text_of(message, "role");
    // Between a user's message and an earlier one of the user or a tool, an assistant's must
    // stand. User, assistant, user passes; user, assistant, tool, user is refused.
    if ((traits & DOVRIK_DIALECT_TAKES_TURNS) && role == "user" && (last == role || last == "tool"))
      return refused("Unexpected role 'user' after role '" + std::string(last) + "'");
    last = role;
    if (role != "assistant") continue;
    if (refusal_t refusal = judge_message(message); refusal.status != 0) return refusal;
  }
  return {};
}

std::string dovrik_model_speaker_t::events(const dovrik_model_reply_t& reply, int number,
                                           size_t tokens) {
  // From here on the number is unique among speakers and goes into the reasoning, the signature
  // and the ids.
  number += first_;
  const unsigned traits = dialect_.traits;
  const bool responses = traits & DOVRIK_DIALECT_RESPONSES;
  std::string out;
  const auto send = [&](const std::string& type, const std::string& members) {
    // In an event stream a line that begins with a colon is a comment. It comes before each event
    // with a blank line of its own, so a client must not take that blank line for the end of an
    // event with data.
    if (traits & DOVRIK_DIALECT_COMMENTS) out += ": keep-alive\n\n";
    if (traits & DOVRIK_DIALECT_NAMED_EVENTS) out += "event: " + type + "\n";
    // The responses API repeats the type inside the data. The chat form has none, and its callers
    // pass an empty type that is dropped here.
    out += "data: {" + (responses ? "\"type\":\"" + type + "\"," : "") + members + "}\n\n";
  };
  const auto send_delta = [&](const std::string& delta, const char* finish = nullptr) {
    send("", "\"choices\":[{\"index\":0,\"delta\":" + delta +
                 ",\"finish_reason\":" + (finish ? quoted(finish) : "null") + "}]");
  };
  // Reply 12 gives its first two calls the numbers 120 and 121, so up to ten calls in a reply have
  // ids that no other reply uses.
  const auto id_of = [&](size_t i) { return numbered(dialect_.id, number * 10 + int(i)); };

  int place = 0;  // in the output of the responses API
  const auto send_item = [&](const char* when, const std::string& item) {
    send(std::string("response.output_item.") + when,
         "\"output_index\":" + std::to_string(place) + ",\"item\":" + item);
  };
  // Collects what the client has to return with the first call.
  std::string along;
  for (const char* piece : dialect_.thinking) {
    if (!piece) break;
    if (responses) {
      along = numbered(piece, number);
      // The first event shows the item with "half" in place of "secret", and the second has the
      // final content. A client that keeps the early version sends back the wrong item, which
      // judge_items() notices.
      send_item("added", filled(along, "secret", "half"));
      send_item("done", along);
      place++;
    } else {
      send_delta(numbered(piece, number));
    }
  }
  // In the chat form the pieces were fragments, so the joined form from the table is what has to
  // come back.
  if (!responses) along = numbered(dialect_.returned, number);
  if (!reply.text.empty()) {
    // Cut in two so that the client has to join the pieces. A text of one byte makes the first
    // piece empty, which a client must bear as well.
    const size_t half = reply.text.size() / 2;
    for (const std::string& piece : {reply.text.substr(0, half), reply.text.substr(half)})
      responses ? send("response.output_text.delta", "\"delta\":" + quoted(piece))
                : send_delta("{\"content\":" + quoted(piece) + "}");
    // The text takes a place in the output too: after a reasoning item at 0 and text at 1, the
    // first call is at 2.
    place++;
  }
  for (size_t i = 0; i < reply.calls.size(); i++, place++) {
    const auto& [name, arguments, own_id] = reply.calls[i];
    const std::string id = id_of(i);
    if (responses) {
      // Only the first call has the reasoning item in front of it; the others expect nothing
      // there.
      sent_[id] = i == 0 ? along : "";
      // The arguments are empty in the first event, whole in the delta and whole again in the last
      // event. A client that appends the last to the delta would have them twice.
      const std::string head = R"({"type":"function_call","id":"fc","call_id":")" + id +
                               "\",\"name\":" + quoted(name) + ",\"arguments\":";
      send_item("added", head + "\"\"}");
      send("response.function_call_arguments.delta",
           "\"output_index\":" + std::to_string(place) + ",\"delta\":" + quoted(arguments));
      send_item("done", head + quoted(arguments) + "}");
      continue;
    }
    const std::string signature = i == 0 ? numbered(dialect_.signature, number) : "";
    // Joined in the order in which extras_of() reads them back, with a comma only if both exist.
    // Later calls need no entry, since judge_message() looks up the first one alone.
    if (i == 0) sent_[id] = along + (along.empty() || signature.empty() ? "" : ",") + signature;
    // A dialect may leave the index out or give every call index 0. In the latter case two calls
    // can be told apart by their id alone, which is why the second half of the arguments repeats
    // it below.
    const std::string index =
        traits & DOVRIK_DIALECT_NO_INDEX
            ? ""
            : "\"index\":" + std::to_string(traits & DOVRIK_DIALECT_SAME_INDEX ? 0 : i) + ",";
    // Whole calls put all arguments into the first delta, and the second is left out. Otherwise {}
    // is sent as { and }, neither of which is valid JSON until they are joined. Empty arguments
    // need one delta either way.
    const size_t half =
        traits & DOVRIK_DIALECT_WHOLE_CALLS ? arguments.size() : arguments.size() / 2;
    send_delta("{\"tool_calls\":[{" + index + "\"id\":\"" + id +
               R"(","type":"function","function":{"name":)" + quoted(name) +
               ",\"arguments\":" + quoted(arguments.substr(0, half)) + "}" +
               (signature.empty() ? "" : ",") + signature + "}]}");
    if (half < arguments.size())
      send_delta("{\"tool_calls\":[{" + index +
                 (traits & DOVRIK_DIALECT_SAME_INDEX ? "\"id\":\"" + id + "\"," : "") +
                 "\"function\":{\"arguments\":" + quoted(arguments.substr(half)) + "}}]}");
  }
  const std::string count = std::to_string(tokens);
  if (responses) {
    send("response.completed",
         R"("response":{"id":"r","output":[],"usage":{"output_tokens":20,"input_tokens":)" + count +
             "}}");
    return out;
  }
  // Some dialects report "stop" even when the reply holds calls, so a client has to look at the
  // calls and not at the reason. A finish given in the reply overrides both.
  const bool calls = !reply.calls.empty() && !(traits & DOVRIK_DIALECT_STOPS);
  send_delta("{}", reply.finish ? reply.finish : calls ? "tool_calls" : "stop");
  // The usage comes after the finish, in an event whose list of choices is empty, so a client must
  // not count on a first choice in each event.
  if (!(traits & DOVRIK_DIALECT_NO_USAGE))
    send("", R"("choices":[],"usage":{"completion_tokens":20,"prompt_tokens":)" + count + "}");
  // Without the end mark the stream just stops after its last event, and the client has to accept
  // the reply as complete by the finish reason.
  return traits & DOVRIK_DIALECT_NO_END ? out : out + "data: [DONE]\n\n";
}

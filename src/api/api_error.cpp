/*
 * Turns a failed HTTP reply into an error code and into words for the user. The body counts first:
 * a table of phrases is compared with the error's own code and then searched for in the text, and
 * the status decides only when neither is known, apart from 413. The report on stderr goes through
 * the same table again for advice, then through one by error code and parameter, then through a
 * general one. The table by code also serves failures without a reply, such as those of DNS or
 * TLS. Text from a server passes through printable() before it is printed.
 */
#include "api/api_error.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "base/json.h"
#include "base/runtime.h"
#include "base/strutils.h"
#include "base/utf8.h"
#include "net/http.h"
#include "net/tls.h"
#include "term/foreign_text.h"
#include "term/output.h"

namespace {

// Where a row's text counts.
enum place_t : uint8_t {
  IN_BODY,  // anywhere, in any case; of pictures and the like only where the status fits
  AT_ANY_STATUS,
  IN_CODE,  // only as the whole of error.code
};

// What servers say, and what it means. A row whose text is the error's code comes before all
// others, then the first one found decides.
struct phrase_t {
  // Compared with case when it is held against error.code, but without case when it is searched
  // for in the body.
  const char* text;
  int code;
  place_t place = IN_BODY;
  const char* hint = nullptr;  // where there is a better one than for the code in general
  const char* also = nullptr;  // must be in the body too
};

// A macro and not a constant, because it is joined to the string literals beside it when
// compiling. It brings its own leading space.
#define IN_SECTION " into its [provider …] section in ~/.config/dovrik/config"

constexpr char no_tools[] =
    "the server refuses tools, without which the model can only talk: choose another model with "
    "/models, or write \"supports_tools = false\"" IN_SECTION;

// The order matters. "Too many tokens per minute" has to meet the rate limit rows before the plain
// "too many tokens" row further down, which would call it a context overflow and suggest a shorter
// prompt for a limit that only time lifts.
constexpr phrase_t phrases[] = {
    // Of a limit by time, which a shorter conversation doesn't lift.
    {"tokens per day", DOVRIK_ERR_API_QUOTA_EXHAUSTED},
    {"too many tokens", DOVRIK_ERR_API_RATELIMIT, IN_BODY, nullptr, "please wait"},
    {"too many tokens", DOVRIK_ERR_API_RATELIMIT, IN_BODY, nullptr, "per minute"},

    {"context_length_exceeded", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"context length", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"context size", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"context window", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"maximum prompt length", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"range of input length", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"input token length", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"input tokens exceed", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"exceeded model token limit", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"`inputs` tokens + ", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"total length of all messages", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"request body too large", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"prompt is too long", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"too many tokens", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"input is too long", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"input too large", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"request too large", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"message too long", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"exceeds the maximum", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"exceeds maximum", DOVRIK_ERR_API_CONTEXT_OVERFLOW},
    {"1261", DOVRIK_ERR_API_CONTEXT_OVERFLOW, IN_CODE},  // of a server that explains it in Chinese

    {"ModelError", DOVRIK_ERR_API_MODEL_UNAVAIL},
    {"model_not_found", DOVRIK_ERR_API_MODEL_UNAVAIL},
    {"model_not_supported", DOVRIK_ERR_API_MODEL_UNAVAIL, IN_CODE},
    {"unknown_model", DOVRIK_ERR_API_MODEL_UNAVAIL, IN_CODE},
    {"only supported in v1/responses", DOVRIK_ERR_API_MODEL_UNAVAIL, IN_BODY,
     "the server wants another kind of request for this model: write \"api_mode = "
     "responses\"" IN_SECTION},
    {"model not found", DOVRIK_ERR_API_MODEL_UNAVAIL},
    {"model not supported", DOVRIK_ERR_API_MODEL_UNAVAIL},
    {"unknown model", DOVRIK_ERR_API_MODEL_UNAVAIL},
    {"invalid model", DOVRIK_ERR_API_MODEL_UNAVAIL},
    {"no such model", DOVRIK_ERR_API_MODEL_UNAVAIL},

    {"token_expired", DOVRIK_ERR_API_AUTH_EXPIRED},
    {"expired_token", DOVRIK_ERR_API_AUTH_EXPIRED},
    {"invalid_api_key", DOVRIK_ERR_API_AUTH},
    {"incorrect api key", DOVRIK_ERR_API_AUTH},

    {"not in request.tools", DOVRIK_ERR_API_INVALID_REQUEST},
    {"failed_generation", DOVRIK_ERR_API_SERVER, IN_BODY,
     "The model wrote a call of a tool that its server can't read. Ask again, or choose another "
     "model with --model; in a conversation, /models lists them."},
    {"does not support tools", DOVRIK_ERR_API_INVALID_REQUEST, IN_BODY, no_tools},
    {" requires --", DOVRIK_ERR_API_INVALID_REQUEST, IN_BODY,
     "Start the server again with the flags that it names: it takes no tools without."},

    {"account is suspended", DOVRIK_ERR_API_QUOTA_EXHAUSTED},
    {"insufficient_quota", DOVRIK_ERR_API_QUOTA_EXHAUSTED},
    {"exceeded_current_quota", DOVRIK_ERR_API_QUOTA_EXHAUSTED},
    {"billing_hard_limit_reached", DOVRIK_ERR_API_QUOTA_EXHAUSTED},
    {"free-models-per-day", DOVRIK_ERR_API_QUOTA_EXHAUSTED},
    {"requests per day", DOVRIK_ERR_API_QUOTA_EXHAUSTED},
    {"Arrearage", DOVRIK_ERR_API_QUOTA_EXHAUSTED, IN_CODE},
    {"1113", DOVRIK_ERR_API_QUOTA_EXHAUSTED, IN_CODE},

    {"was flagged", DOVRIK_ERR_API_FILTERED},
    {"safety system", DOVRIK_ERR_API_FILTERED},
    {"content_filter", DOVRIK_ERR_API_FILTERED, IN_CODE},
    {"data_inspection_failed", DOVRIK_ERR_API_FILTERED, IN_CODE},

    {"Unterminated string", DOVRIK_ERR_API_SERVER, IN_BODY,
     "The proxy failed to parse the model's streaming output (likely a literal newline inside a "
     "JSON string field from a model with thinking/reasoning mode enabled).  Connect directly to "
     "the model endpoint instead of through the proxy, or try disabling streaming: dovrik "
     "--no-stream",
     "Model Group"},

    // Shorter, they may stand for a failure that passes.
    {"image input is not supported", DOVRIK_ERR_API_MODALITY, AT_ANY_STATUS},
    {"No endpoints found that support image input", DOVRIK_ERR_API_MODALITY, AT_ANY_STATUS},
    {"image_url", DOVRIK_ERR_API_MODALITY},
    {"image input", DOVRIK_ERR_API_MODALITY},
    {"image_content", DOVRIK_ERR_API_MODALITY},
    {"vision is not supported", DOVRIK_ERR_API_MODALITY},
    {"does not support vision", DOVRIK_ERR_API_MODALITY},
    {"does not support image", DOVRIK_ERR_API_MODALITY},
    {"does not support multi-modal", DOVRIK_ERR_API_MODALITY},
    {"does not support multimodal", DOVRIK_ERR_API_MODALITY},
    {"input_image", DOVRIK_ERR_API_MODALITY},
    {"no vision capability", DOVRIK_ERR_API_MODALITY},
    {"does not support pdf", DOVRIK_ERR_API_MODALITY},
    {"pdf input", DOVRIK_ERR_API_MODALITY},
    {"input_pdf", DOVRIK_ERR_API_MODALITY},
    {"does not support audio", DOVRIK_ERR_API_MODALITY},
    {"audio input", DOVRIK_ERR_API_MODALITY},
    {"input_audio", DOVRIK_ERR_API_MODALITY},
};

bool is_said(const phrase_t& phrase, const char* body) {
  // Rows marked IN_CODE are left out because their texts are too short to search for: "1113" would
  // also be found in a count such as 11132. The text and its companion may stand anywhere in the
  // body, in either order.
  return phrase.place != IN_CODE && strcasestr(body, phrase.text) &&
         (!phrase.also || strcasestr(body, phrase.also));
}

int code_of_body(int status, const char* body) {
  if (*body) {
    const dovrik_arena_scope_t scratch;
    dovrik_api_error_detail_t detail;
    // The first pass looks at error.code alone and ignores a row's place and companion text. A
    // body with the code "invalid_api_key" is thus an authentication failure even when its message
    // mentions the context length. A body that can't be parsed just goes on to the search below.
    if (scratch && dovrik_api_parse_error_detail(body, scratch, &detail) == 0)
      for (const phrase_t& phrase : phrases)
        if (strcmp(detail.code, phrase.text) == 0) return phrase.code;
  }
  // Stands between the two passes: an exact error.code still beats the status 413, but phrases in
  // the text don't. It also holds for an empty body.
  if (status == 413) return DOVRIK_ERR_API_CONTEXT_OVERFLOW;
  const bool may_be_media = status == 400 || status == 415 || status == 422;
  // A row about media that doesn't fit the status is skipped, and the search goes on. With status
  // 500, "image_url" in the body doesn't count, while "image input is not supported" does because
  // of its place.
  for (const phrase_t& phrase : phrases)
    if (is_said(phrase, body) &&
        (may_be_media || phrase.code != DOVRIK_ERR_API_MODALITY || phrase.place == AT_ANY_STATUS))
      return phrase.code;
  return 0;
}

// Text of a server must not steer the terminal.
std::string printable(std::string_view text) {
  return dovrik_text_filtered(text, false);
}

void dovrik_api_print_excerpt(std::string_view text, size_t limit) {
  if (text.empty()) {
    dovrik_out_printf(stderr, "  (empty)\n");
    return;
  }
  // The cut is made before the filtering, so the sizes count bytes as the server sent them. Of
  // 1000 bytes with 256 shown, 744 are reported as left out.
  const size_t shown = dovrik_utf8_safe_len_n(text.data(), text.size(), limit);
  dovrik_out_printf(stderr, "  %s\n", printable(text.substr(0, shown)).c_str());
  if (shown < text.size())
    dovrik_out_printf(stderr, "  ... (truncated, %zu bytes more)\n", text.size() - shown);
}

void print_response(const char* body, size_t limit) {
  if (!dovrik_is_set(body)) {
    dovrik_out_printf(stderr, "  server response: (none — server returned an empty body)\n");
    return;
  }
  const dovrik_arena_scope_t scratch;
  dovrik_api_error_detail_t detail;
  // This line is an extra for bodies that name a type, code or parameter. The message isn't
  // repeated here, since the excerpt below shows the body itself, and a body that is no JSON gets
  // only the excerpt.
  if (scratch && dovrik_api_parse_error_detail(body, scratch, &detail) == 0 &&
      (*detail.type || *detail.code || *detail.param)) {
    std::string line = "  error detail:";
    if (*detail.type) line += " type=" + printable(detail.type);
    if (*detail.code) line += " code=" + printable(detail.code);
    if (*detail.param) line += " param=" + printable(detail.param);
    dovrik_out_printf(stderr, "%s\n", line.c_str());
  }
  const std::string_view text = body;
  dovrik_out_printf(stderr, "  server response (%zu bytes):\n", text.size());
  dovrik_api_print_excerpt(text, limit);
}

// The first message of the request that carries tool calls, which servers reject most.
void print_tool_calls(const char* request_body) {
  // A plain search spares a long request without any calls the parsing.
  if (!strstr(request_body, "\"tool_calls\"")) return;
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* root;
  if (!scratch || dovrik_json_parse(request_body, scratch, &root) != 0) return;
  const dovrik_json_t* messages = dovrik_json_object_get(root, "messages");
  const dovrik_json_t* calls = nullptr;
  // Stops at the first message that has calls. Running past the last message ends the whole
  // function, so the heading below is printed only when something was found.
  for (size_t i = 0; !calls; i++) {
    const dovrik_json_t* message = dovrik_json_array_get(messages, i);
    if (!message) return;
    calls = dovrik_json_object_get(message, "tool_calls");
  }
  dovrik_out_printf(stderr, "  tool calls in request:\n");
  for (size_t i = 0; const dovrik_json_t* call = dovrik_json_array_get(calls, i); i++) {
    const dovrik_json_t* function = dovrik_json_object_get(call, "function");
    const char* name = dovrik_json_str(dovrik_json_object_get(function, "name"), "");
    // The index still counts the calls skipped here, so the number printed is the call's place in
    // the request.
    if (!*name) continue;
    const char* id = dovrik_json_str(dovrik_json_object_get(call, "id"), "");
    const std::string_view args =
        dovrik_json_str(dovrik_json_object_get(function, "arguments"), "");
    const size_t shown = dovrik_utf8_safe_len_n(args.data(), args.size(), 80);
    dovrik_out_printf(stderr, "    [%zu] id=%s name=%s args=%s%s\n", i, printable(id).c_str(),
                      printable(name).c_str(), printable(args.substr(0, shown)).c_str(),
                      shown < args.size() ? "..." : "");
  }
}

// The text that stands for the whole, wherever the server put it.
const char* first_text(const dovrik_json_t* node) {
  // Goes down through first elements and known keys until it meets a text: {"error":{"message":"No
  // credit"}} gives "No credit", and {"detail":[{"msg":"bad"}]} gives "bad". A key that leads to
  // an empty text doesn't end the search, the next one is tried. The result belongs to the parsed
  // tree and must be copied before its arena goes.
  if (!node) return "";
  if (const dovrik_json_t* first = dovrik_json_array_get(node, 0)) return first_text(first);
  for (const char* key : {"error", "message", "detail", "msg", "title"})
    if (const char* text = first_text(dovrik_json_object_get(node, key)); *text) return text;
  return dovrik_json_str(node, "");
}

struct report_t {
  int code;
  const char* label;
  const char* hint;
};

// A code without a row, such as DOVRIK_ERR_API_SERVER, gets its words from the status in
// print_header. A label has to end the sentence begun there, as in "[api] HTTP 429 rate limit
// exceeded."
constexpr report_t reports[] = {
    {DOVRIK_ERR_API_AUTH, "authentication failed",
     "Check api_key in ~/.config/dovrik/config or run 'dovrik setup' to reconfigure."},
    {DOVRIK_ERR_API_RATELIMIT, "rate limit exceeded",
     "The API provider is throttling requests — wait a moment before trying again."},
    {DOVRIK_ERR_API_CONTEXT_OVERFLOW, "context window exceeded",
     "The prompt (system prompt + user message) is too large for this model.  Use --minimal to "
     "strip AGENTS.md, instructions, memory and skills from the system prompt, or "
     "--no-system-prompt to omit it entirely."},
    {DOVRIK_ERR_API_AUTH_EXPIRED, "API key expired",
     "Refresh or replace the key in ~/.config/dovrik/config."},
    {DOVRIK_ERR_API_QUOTA_EXHAUSTED, "quota exhausted",
     "No credit is left, or a limit is reached: see the provider's billing page."},
    {DOVRIK_ERR_API_TIMEOUT, "the server gave up waiting",
     "The model took too long or is busy. Try again, or ask for less at once."},
    {DOVRIK_ERR_API_MODEL_UNAVAIL, "model not available",
     "Pass --model to choose an available model; in a conversation, /models lists them."},
    {DOVRIK_ERR_API_FILTERED, "blocked by the provider's content filter",
     "Something in the conversation set the filter off. Word it differently; in a conversation, "
     "/undo takes the last prompt back."},
    {DOVRIK_ERR_API_INVALID_REQUEST, "request rejected by server",
     "The server's own words say why. Where they don't, it may be the model's name (--model), or "
     "project documents beyond the provider's limit (--minimal)."},
};

const char* cure_for(const char* body) {
  // Only the body is looked at, not the code that was chosen, and rows without a hint are passed
  // over. A hint on a row marked IN_CODE would not be found here, because is_said refuses such
  // rows.
  for (const phrase_t& phrase : phrases)
    if (phrase.hint && is_said(phrase, body)) return phrase.hint;
  return nullptr;
}

void print_header(int code, int status, const char* body) {
  const auto* known = std::find_if(std::begin(reports), std::end(reports),
                                   [code](const report_t& r) { return r.code == code; });
  const bool listed = known != std::end(reports);
  char param[64] = "";
  const bool named =
      code == DOVRIK_ERR_API_INVALID_REQUEST && dovrik_api_error_param(body, param, sizeof param);
  // From the most particular to the most general: advice tied to a phrase of the server, then
  // advice for the parameter it names, then that of the error code. For a rejected request with
  // the parameter "temperature" and no phrase that has a hint, the second step tells how to leave
  // the temperature out.
  const char* hint = cure_for(body ?: "");
  if (!hint && named) hint = dovrik_api_hint(code, param);
  if (!hint && listed) hint = known->hint;
  dovrik_out_printf(stderr, "[api] HTTP %d %s.\n", status,
                    listed          ? known->label
                    : status >= 500 ? "server error"
                                    : "the server refused the request");
  if (hint) dovrik_out_printf(stderr, "  hint: %s\n", hint);
}

// The first row whose code fits and whose second member is part of what the error is about.
constexpr struct {
  int code;
  // Searched for with case, as part of the longer text that the caller passes. Narrow rows must
  // come before wide ones: "parallel_tool_calls" and "tool_choice" both contain "tool", and behind
  // that row they would get the advice to do without tools at all.
  std::string_view about;
  const char* text;
} hints[] = {
    {DOVRIK_ERR_API_INVALID_REQUEST, "stream",
     "the server refuses stream_options: write \"supports_stream_usage = false\"" IN_SECTION},
    {DOVRIK_ERR_API_INVALID_REQUEST, "parallel",
     "the server refuses parallel calls: write \"supports_parallel_tool_calls = "
     "false\"" IN_SECTION},
    {DOVRIK_ERR_API_INVALID_REQUEST, "tool_choice",
     "the server refuses tool_choice: write \"supports_tool_choice = false\"" IN_SECTION},
    {DOVRIK_ERR_API_INVALID_REQUEST, "tool", no_tools},
    {DOVRIK_ERR_API_INVALID_REQUEST, "temperature",
     "the server refuses the temperature: leave --temperature out, or write "
     "\"supports_temperature = false\"" IN_SECTION},
    {DOVRIK_ERR_API_INVALID_REQUEST, "reasoning_effort",
     "the server refuses the reasoning effort: leave --reasoning-effort out, or write "
     "\"supports_reasoning_effort = false\"" IN_SECTION},
    {DOVRIK_ERR_API_INVALID_REQUEST, "",
     "what the server says above is the reason; it may be the model's name (/models), or a prompt "
     "beyond the provider's limit (--minimal)"},
    {DOVRIK_ERR_API_AUTH, "", "check the API key: /setup"},
    {DOVRIK_ERR_API_AUTH_EXPIRED, "", "renew the API key: /setup"},
    {DOVRIK_ERR_API_MODEL_UNAVAIL, "", "check the model's name: /models, then /model NAME"},
    {DOVRIK_ERR_API_REQUEST, "/responses",
     "a server that has only chat completions needs \"api_mode = chat\": write it" IN_SECTION},
    {DOVRIK_ERR_API_CONNECT, "", "check address and network: /config get api_base"},
    {DOVRIK_ERR_HTTP_CONNECT, "", "check address and network: /config get api_base"},
    {DOVRIK_ERR_HTTP_DNS, "", "check address and network: /config get api_base"},
    {DOVRIK_ERR_HTTP_CONNECT_TIMEOUT, "", "check address and network: /config get api_base"},
    {DOVRIK_ERR_TLS_VERIFY, "",
     "its certificate is not trusted; to try without that check: /config set insecure true"},
};

}  // namespace

int dovrik_api_classify_error(int status, const char* body) {
  // What the body says is more exact than the status: a 429 with "insufficient_quota" means that
  // the quota is used up, not that waiting a moment helps. The switch is reached only when the
  // body gave 0.
  if (const int code = code_of_body(status, body ? body : "")) return code;
  switch (status) {
    case 400:
    case 412:
    case 415:
    case 422:
      return DOVRIK_ERR_API_INVALID_REQUEST;
    case 402:
      return DOVRIK_ERR_API_QUOTA_EXHAUSTED;
    case 408:
      return DOVRIK_ERR_API_TIMEOUT;
    case 401:
    case 403:
      return DOVRIK_ERR_API_AUTH;
    case 404:
      return DOVRIK_ERR_API_MODEL_UNAVAIL;
    case 429:
    case 498:  // of one server, when it has no capacity left
      return DOVRIK_ERR_API_RATELIMIT;
    default:
      // So 503 is a failure of the server, while 405 is one of the request.
      return status >= 500 ? DOVRIK_ERR_API_SERVER : DOVRIK_ERR_API_REQUEST;
  }
}

int dovrik_api_parse_error_detail(const char* body, dovrik_arena_t* arena,
                                  dovrik_api_error_detail_t* out) {
  // A missing argument returns before the result is touched; later failures leave it reset. Its
  // members are meant to be read only after a return of 0, and they may point into what was
  // parsed, so they must not outlive the arena.
  if (!body || !arena || !out) return -22;
  *out = {};
  dovrik_json_t* root;
  if (dovrik_json_parse(body, arena, &root) != 0) return DOVRIK_ERR_API_PARSE;
  // Some replies wrap the error in an array; its first element then stands for the whole.
  if (dovrik_json_t* first = dovrik_json_array_get(root, 0)) root = first;
  const dovrik_json_t* error = dovrik_json_object_get(root, "error");
  // Some servers leave the frame out.
  if (!error && dovrik_json_object_get(root, "message")) error = root;
  // An error that is a bare text, as in {"error":"busy"}, has no members to offer and counts as a
  // failure here. dovrik_api_error_sentence can still read it.
  if (!error || error->type != DOVRIK_JSON_OBJECT) return DOVRIK_ERR_API_PARSE;
  const auto member = [error, arena](const char* key) {
    const dovrik_json_t* value = dovrik_json_object_get(error, key);
    // Some codes come as numbers. They are turned into text so that {"code":1113} can match the
    // row "1113" in the table of phrases. Callers read the members without a check for NULL, hence
    // the empty text when memory runs out.
    if (!value || value->type != DOVRIK_JSON_INT) return dovrik_json_str(value, "");
    return static_cast<const char*>(
        dovrik_arena_sprintf(arena, "%lld", static_cast<long long>(value->integer)) ?: "");
  };
  *out = {member("code"), member("type"), member("param"), member("message")};
  return 0;
}

std::string dovrik_api_error_sentence(const char* body) {
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* root;
  if (!body || !scratch) return "";
  // A body that is no JSON is used as it is when it is short, such as "Bad gateway". A '<'
  // suggests a page of HTML, and neither that nor more than 200 bytes would do as a sentence.
  if (dovrik_json_parse(body, scratch, &root) != 0)
    return strchr(body, '<') || strlen(body) > 200 ? "" : printable(body);
  // Makes a string of its own before the scratch arena, which holds the parsed text, goes away.
  return printable(first_text(root));
}

char* dovrik_api_error_param(const char* body, char* out, size_t cap) {
  if (!body || !out || cap == 0) return nullptr;
  const char* p = nullptr;
  // Searches the raw text without parsing, so a body that was cut off will do and no arena is
  // needed. The quotes belong to the key: without them "param" would also be found at the start of
  // "parameter", which is tried only when the first key is absent.
  for (const char* key : {"\"param\"", "\"parameter\""})
    if (!p && (p = strstr(body, key))) p += strlen(key);
  if (!p) return nullptr;
  p += strspn(p, "\t :");
  // Steps over the opening quote. A value such as null has none and ends the search; at the end of
  // the body this returns too, before anything behind it is read.
  if (*p++ != '"') return nullptr;
  // Keeps one byte for the NUL: "tools" fits a buffer of 6, while one of 4 gets "too". An empty
  // name returns NULL and leaves the buffer untouched.
  const size_t len = std::min(strcspn(p, "\""), cap - 1);
  if (len == 0) return nullptr;
  memcpy(out, p, len);
  out[len] = '\0';
  return out;
}

void dovrik_api_show_error_body(int code, int status, const char* body, const char* request_body) {
  const bool verbose = dovrik_runtime_verbose() > 0;
  const size_t limit = verbose ? 8192 : 256;
  print_header(code, status, body);
  print_response(body, limit);
  if (!dovrik_is_set(request_body)) return;

  const bool rejected = code == DOVRIK_ERR_API_INVALID_REQUEST;
  // The request itself may be long, so it is shown only on demand, and only for the two errors
  // where its content is likely to be the cause. The list of tool calls below doesn't depend on
  // verbosity.
  if (verbose && (rejected || code == DOVRIK_ERR_API_CONTEXT_OVERFLOW)) {
    const std::string_view text = request_body;
    dovrik_out_printf(stderr, "  sent request (%zu bytes):\n", text.size());
    dovrik_api_print_excerpt(text, limit);
  }
  if (rejected) print_tool_calls(request_body);
  char model[128];
  // The buffer has no initial value, so it may be read only after the peek has reported a length
  // above 0.
  if (code == DOVRIK_ERR_API_MODEL_UNAVAIL &&
      dovrik_json_peek_str(request_body, "model", model, sizeof model) > 0)
    dovrik_out_printf(stderr, "  requested model: %s\n", printable(model).c_str());
}

const char* dovrik_api_hint(int code, std::string_view about) {
  // The text returned is a literal from the table: it stays valid for good and must not be freed.
  for (const auto& hint : hints)
    if (hint.code == code && about.find(hint.about) != about.npos) return hint.text;
  return nullptr;
}

std::vector<const char*> dovrik_api_hints() {
  std::vector<const char*> all;
  for (const phrase_t& phrase : phrases)
    if (phrase.hint) all.push_back(phrase.hint);
  // Rows here are added without a check, so each needs a hint, unlike those of the phrases. The
  // list may hold the same text more than once, as no_tools stands in two tables.
  for (const report_t& report : reports) all.push_back(report.hint);
  for (const auto& hint : hints) all.push_back(hint.text);
  return all;
}

void dovrik_api_print_fix_hints(const char* label, int code) {
  // The label is what the hints are matched against: DOVRIK_ERR_API_REQUEST with "/responses" in
  // the label brings the advice about api_mode. Without a fitting row nothing is printed. This
  // goes to stdout, while the report on an error body goes to stderr.
  if (const char* hint = dovrik_api_hint(code, label ? label : ""))
    dovrik_out_printf(stdout, "  → %s\n", hint);
}

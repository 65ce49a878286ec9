// api/api.h — the model client: one call sends a conversation to an OpenAI-compatible endpoint and
// brings back one reply.
//
// Every result lives in the arena of the call. Calls run on the caller's thread, any number of them
// side by side, each with its own arena and response. More of the client: api_capability.h (what a
// model can do), api_models.h (which models there are), api_media.h (images, speech, files, …),
// api_error.h (what went wrong).
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_arena_t;
struct dovrik_http_pool_t;
struct dovrik_session_t;
struct dovrik_worker_t;

// Besides these a call may return a code of net/http.h or net/tls.h for a server out of reach.
enum {
  DOVRIK_ERR_STREAM_ABORTED = -1201,  // a callback asked to stop, or an event was too big

  DOVRIK_ERR_API_REQUEST = -1210,           // unusable base URL or request, unexpected status
  DOVRIK_ERR_API_PARSE = -1211,             // the answer is no reply of a model endpoint
  DOVRIK_ERR_API_AUTH = -1212,              // the key is malformed or refused
  DOVRIK_ERR_API_RATELIMIT = -1213,         // still limited after all retries
  DOVRIK_ERR_API_SERVER = -1214,            // the server keeps failing
  DOVRIK_ERR_API_CONNECT = -1215,           // no connection
  DOVRIK_ERR_API_INTERRUPTED = -1216,       // the user stopped the call
  DOVRIK_ERR_API_CONTEXT_OVERFLOW = -1217,  // the conversation exceeds the model's window
  DOVRIK_ERR_API_AUTH_EXPIRED = -1218,
  DOVRIK_ERR_API_QUOTA_EXHAUSTED = -1219,
  DOVRIK_ERR_API_MODEL_UNAVAIL = -1220,
  DOVRIK_ERR_API_INVALID_REQUEST = -1221,  // the server calls the request invalid
  DOVRIK_ERR_API_TIMEOUT = -1222,          // the server went silent
  DOVRIK_ERR_API_MULTIPART = -1223,        // content parts that cannot be sent
  DOVRIK_ERR_API_MODALITY = -1224,         // the model takes no such input
  DOVRIK_ERR_API_BODY_TOO_LARGE = -1225,   // more than 32 MiB to send
  DOVRIK_ERR_API_FILTERED = -1226,         // the provider's content filter cut the reply off
};

// Where and how to ask. Made by dovrik_build_api_config_sess of state/run_config.h; the client only
// reads it. The ten switches are 1 yes, -1 no, 0 unknown, as the provider was configured.
struct dovrik_api_config_t {
  const char* api_base{};
  const char* api_key{};
  const char* unset_key_variable{};  // the variable that should hold the key, but is not set
  const char* model{};
  int timeout_ms{};    // 0 or less: 600000
  uint8_t no_tls{};    // plain HTTP, even to an https base
  uint8_t insecure{};  // skip the certificate check
  const char* client_header_name{};
  const char* client_header_value{};
  const char* request_id_header_name{};  // gets a random value for each round
  int supports_stream_usage{};
  int supports_tools{};
  int supports_tool_choice{};
  int supports_json_mode{};
  int supports_json_schema{};
  int supports_parallel_tool_calls{};
  int supports_temperature{};
  int supports_reasoning_effort{};
  int uses_developer_role{};
  int uses_max_completion_tokens{};
  int context_tokens{};  // the configured window, 0 for the model's own
  int context_bytes_per_token{};
  int api_mode{};                   // 1: the responses API, 0: chat completions
  dovrik_worker_t* worker_pool{};   // does the network work when set
  dovrik_http_pool_t* http_pool{};  // keeps connections for calls outside the worker pool; or NULL
  dovrik_session_t* session{};
  int* cancel_flag{};        // non-zero stops every call; NULL: the process's interrupt flag
  size_t stream_line_max{};  // limits of the event parser, see stream.h
  size_t stream_event_max{};
  const char* media_output_dir{};
  const char* media_image_model{};
  const char* media_tts_model{};
  const char* media_tts_voice{};
};

enum dovrik_api_role_t : int {
  DOVRIK_API_ROLE_SYSTEM = 0,
  DOVRIK_API_ROLE_USER = 1,
  DOVRIK_API_ROLE_ASSISTANT = 2,
  DOVRIK_API_ROLE_TOOL = 3,
  DOVRIK_API_ROLE_DEVELOPER = 4,
};
// Their names, in requests as in transcripts.
inline constexpr const char* DOVRIK_API_ROLES[] = {"system", "user", "assistant", "tool",
                                                   "developer"};

enum dovrik_api_part_kind_t : int {
  DOVRIK_API_PART_TEXT = 0,
  DOVRIK_API_PART_IMAGE_URL = 1,
  DOVRIK_API_PART_FILE_DATA = 2,
  DOVRIK_API_PART_FILE_ID = 3,
  DOVRIK_API_PART_INPUT_AUDIO = 4,
};

// One piece of a user message.
struct dovrik_api_part_t {
  int kind{};
  const char* text{};       // TEXT: not NULL
  const char* url{};        // IMAGE_URL, FILE_DATA: http, https or data URI; INPUT_AUDIO: data URI
  const char* detail{};     // IMAGE_URL: "low", "high", …, or NULL
  const char* file_id{};    // FILE_ID: of dovrik_api_upload_file
  const char* mime_type{};  // FILE_DATA, INPUT_AUDIO; not sent
};

// A call that the model made. It goes back to the server with the conversation.
struct dovrik_api_tool_call_t {
  char* id{};         // NULL or empty when the server gave none
  char* name{};       // NULL when the server gave none
  char* arguments{};  // JSON text as received, "{}" when none came
  size_t arguments_len{};
  int invalid_json{};  // 1: `arguments` is no JSON
  char* echo{};        // as in dovrik_api_message_t: what came with this very call
  int stream_index{};  // for the client while a reply arrives, 0 otherwise
};

struct dovrik_api_message_t {
  int role{};
  const char* content{};  // NULL counts as ""
  // Of a user's message in a stored conversation: what the model is told before it, and is not the
  // user's. The client itself doesn't send it.
  const char* note{};
  const dovrik_api_part_t* parts{};  // user messages only, with `content` NULL
  size_t part_count{};               // 0: plain text
  // Assistant messages.
  const dovrik_api_tool_call_t* tool_calls{};
  size_t tool_call_count{};
  // With calls: the reasoning and signatures that came along, as JSON. They go back as they came,
  // but only to the server and model that sent them.
  const char* echo{};
  const char* origin{};
  const char* tool_call_id{};  // tool messages: the call that this answers
};

struct dovrik_api_tool_t {
  const char* name;
  const char* description;  // or NULL
  const char* parameters;   // JSON Schema as text
};

struct dovrik_api_response_t;

// Receives the new end of the reply's text, up to its NUL. A negative result stops the call with
// DOVRIK_ERR_STREAM_ABORTED.
using dovrik_api_delta_fn = int (*)(const char* delta, const dovrik_api_response_t* response,
                                    void* user);

// One question. A zeroed record asks for a streamed reply at temperature 0 with seed 0. Fields
// named "JSON" hold finished JSON text, which is sent unchecked. Texts are not sent when NULL or
// empty, numbers and switches not when 0, unless the field says otherwise.
struct dovrik_api_request_t {
  const dovrik_api_message_t* messages{};  // system prompt first
  size_t message_count{};
  const dovrik_api_tool_t* tools{};
  size_t tool_count{};
  double temperature{};  // NaN: not sent
  int max_tokens{};
  int max_completion_tokens{};  // wins over max_tokens
  int64_t seed{};               // negative: not sent
  bool no_stream{};
  bool no_stream_options{};       // do not ask for usage in the stream
  const char* response_format{};  // "json_object", "json_schema", …; NULL: not sent
  const char* json_schema_name{};
  const char* json_schema{};  // JSON
  bool json_schema_strict{};
  const char* reasoning_effort{};
  const char* tool_choice{};  // NULL: "auto"
  bool omit_tool_choice{};
  int parallel_tool_calls{};  // 1 yes, -1 no
  bool store{};
  const char* metadata{};  // JSON object
  double frequency_penalty{};
  double presence_penalty{};
  const char* logit_bias{};  // JSON object
  bool logprobs{};
  int top_logprobs{};
  int n{};
  const char* stop{};
  double top_p{};
  const char* user{};
  const char* service_tier{};
  // Responses API only.
  const char* previous_response_id{};
  bool no_encrypted_reasoning{};  // do not ask for what `echo` is made of
  const char* builtin_tools{};    // JSON array of server-side tools, added to `tools`

  // Follows the upload of the request; see dovrik_http_progress_fn.
  void (*progress)(size_t sent, size_t total, void* user) = nullptr;
  void* progress_user{};

  // Called with the `user` of the call when a broken reply is asked for again: everything that the
  // two delta callbacks received so far is void. `partial` still holds it.
  void (*on_restart)(const dovrik_api_response_t* partial, void* user) = nullptr;
};

enum dovrik_api_artifact_kind_t : int {
  DOVRIK_API_ARTIFACT_IMAGE = 0,
  DOVRIK_API_ARTIFACT_AUDIO = 1,
};

struct dovrik_api_artifact_t {
  int kind;
  char* b64_data;
  size_t b64_len;
};

// One reply. Texts that did not come are NULL, counts that were not reported 0.
struct dovrik_api_response_t {
  char* content;
  size_t content_len;
  char* reasoning;
  size_t reasoning_len;
  char* refusal;
  size_t refusal_len;
  char* system_fingerprint;
  dovrik_api_tool_call_t* tool_calls;
  size_t tool_call_count;
  char* finish_reason;  // "stop", "length", "tool_calls", …
  char* echo;           // for the message of this reply, as `origin`; NULL without calls
  const char* origin;
  char* response_id;  // responses API only, as the artifacts
  int prompt_tokens;
  int completion_tokens;
  int cached_tokens;
  int reasoning_tokens;
  dovrik_api_artifact_t* artifacts;
  size_t artifact_count;
  // For the client while a reply arrives.
  const char* reasoning_key;
  char* sent_along;
  size_t sent_along_len;
};

// Sends the request and returns 0 with the reply, or a negative code after telling the user on
// standard error what to do about it, where there is something to do. Limits, failing servers and
// broken connections are retried, each time from an empty response. Waits serve the terminal and
// end at once when the cancel flag is set.
//
// Streamed replies reach the callbacks as they arrive, reasoning apart from content. Either may be
// NULL, and so may `response`: the reply is then read and dropped, without callbacks. After a
// failure `response` holds what had arrived.
//
// The thread's interrupt flag (base/io_interrupt.h) stays bound to the cancel flag afterwards.
int dovrik_api_chat(const dovrik_api_config_t* config, const dovrik_api_request_t* request,
                    dovrik_arena_t* arena, dovrik_api_delta_fn on_content,
                    dovrik_api_delta_fn on_reasoning, void* user, dovrik_api_response_t* response);

// The bytes that dovrik_api_chat would send as the request's body. Nothing stays in the arena. 0 or
// DOVRIK_ERR_API_REQUEST.
int dovrik_api_request_body_size(const dovrik_api_config_t* config,
                                 const dovrik_api_request_t* request, dovrik_arena_t* arena,
                                 size_t* out);

// api/api_dialect.h — the two languages that model endpoints speak: how a request becomes a body in
// either of them, and a reply a response record. Internal to the model client.
//
// Parsed JSON dies after each piece of a reply, so whatever enters the record is copied to `arena`.
#pragma once

#include "api/api.h"
#include "api/api_writer.h"
#include "api/stream.h"

struct dovrik_api_dialect_t {
  const char* path;       // below the base URL
  const char* truncated;  // tells the user that a reply exceeded the parser's limits
  bool keep_alive, request_id;
  bool hands_out_whole;  // unstreamed replies reach the callbacks too

  // The members of the request's body that follow the model's name.
  void (*write_request)(const dovrik_api_writer_t& w, const dovrik_api_config_t& config,
                        const dovrik_api_request_t& request);

  // Adds an event of a streamed reply. 1 when it ends the reply, 0 when not,
  // DOVRIK_ERR_HTTP_STATUS when it tells of a failure, DOVRIK_ERR_API_PARSE when it is no JSON.
  int (*add_event)(const dovrik_stream_event_t* event, dovrik_arena_t* arena,
                   dovrik_api_response_t* response);

  // Takes a whole reply. 0, or DOVRIK_ERR_API_PARSE when it is none.
  int (*read_reply)(const dovrik_json_t* root, dovrik_arena_t* arena,
                    dovrik_api_response_t* response);

  // Makes `echo` of what the reply, which has calls, brought along.
  void (*make_echo)(dovrik_arena_t* arena, dovrik_api_response_t* response);

  // What a stream that just ended is taken to have finished with; NULL leaves it open.
  const char* (*open_finish)(const dovrik_api_response_t* response);
};

extern const dovrik_api_dialect_t dovrik_api_completions_dialect;  // chat completions
extern const dovrik_api_dialect_t dovrik_api_responses_dialect;    // the responses API

// The request as JSON text in the arena; NULL without memory.
char* dovrik_api_build_body(dovrik_arena_t* arena, const dovrik_api_dialect_t* dialect,
                            const dovrik_api_config_t* config, const dovrik_api_request_t* request);

// The event handlers of the two.
int dovrik_stream_accumulate(const dovrik_stream_event_t* event, dovrik_arena_t* arena,
                             dovrik_api_response_t* response);
int dovrik_stream_on_responses_event(const dovrik_stream_event_t* event, dovrik_arena_t* arena,
                                     dovrik_api_response_t* response);

// Members that the bodies of both have in common.
using dovrik_api_part_writer_fn = void (*)(const dovrik_api_writer_t& w,
                                           const dovrik_api_part_t& part);
// The message's parts when it has any, else its text.
void dovrik_api_write_content(const dovrik_api_writer_t& w, const dovrik_api_message_t& message,
                              dovrik_api_part_writer_fn write_part);
// Name and arguments.
void dovrik_api_write_function(const dovrik_api_writer_t& w, const dovrik_api_tool_call_t& call);
bool dovrik_api_has_schema(const dovrik_api_request_t& request);
void dovrik_api_write_schema(const dovrik_api_writer_t& w, const dovrik_api_request_t& request);
void dovrik_api_write_parallel(const dovrik_api_writer_t& w, const dovrik_api_config_t& config,
                               const dovrik_api_request_t& request);
// The tool choice, which only goes with tools.
void dovrik_api_write_choice(const dovrik_api_writer_t& w, const dovrik_api_request_t& request);

// Appends to a text that only this function has made so far, or that is NULL. Its room doubles, so
// that small pieces cost no more than large ones. Returns the piece in its new place, NULL without
// memory (the text then stays as it was).
char* dovrik_api_str_append(dovrik_arena_t* arena, char** text, size_t* len, const char* piece,
                            size_t n);

// Gives the response at least `n` slots for tool calls, new ones zeroed. Slots must not come from
// anywhere else. 0; -1 without memory or for more than 1024.
int dovrik_api_tool_calls_reserve(dovrik_arena_t* arena, dovrik_api_response_t* response, size_t n);

// Once a reply has ended: drops empty slots and sets what a call must have.
void dovrik_api_tool_calls_finish(dovrik_arena_t* arena, dovrik_api_response_t* response);

// Adds finished JSON to what came along with the reply, with a comma between.
void dovrik_api_send_along(dovrik_arena_t* arena, dovrik_api_response_t* response,
                           const dovrik_json_t* value);

// Readers of JSON members. A text that is absent or empty leaves the target alone.
void dovrik_api_append_text(dovrik_arena_t* arena, char** text, size_t* len,
                            const dovrik_json_t* node);
// A call's arguments: a piece of their text, or from some servers the object itself.
void dovrik_api_append_arguments(dovrik_arena_t* arena, dovrik_api_tool_call_t* call,
                                 const dovrik_json_t* node);
void dovrik_api_copy_text(dovrik_arena_t* arena, char** text, const dovrik_json_t* node);
int dovrik_api_to_int(const dovrik_json_t* node);  // 0 for what is no int

// Usage counts under the names that a dialect gives them; 0 changes nothing.
struct dovrik_api_usage_keys_t {
  const char *prompt, *completion, *prompt_details, *completion_details;
};
void dovrik_api_read_usage(const dovrik_json_t* usage, const dovrik_api_usage_keys_t* keys,
                           dovrik_api_response_t* response);

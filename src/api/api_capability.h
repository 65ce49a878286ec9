// api/api_capability.h — what a model can do, by its name.
//
// The first look at a name fills its record from built-in knowledge and the environment; models
// lists and error messages correct it later. Safe from any thread.
#pragma once

struct dovrik_json_t;

// Flags are 0 or 1.
struct dovrik_api_caps_t {
  char model_id[128];  // the name, cut to fit
  int context_limit;   // tokens
  int supports_tool_calls;
  int supports_stream_usage;  // the request may ask for usage in the stream
  int supports_tools;
  int supports_tool_choice;
  int supports_json_mode;
  int supports_json_schema;
  int supports_parallel_tool_calls;
  int uses_max_completion_tokens;  // instead of max_tokens
  int uses_developer_role;         // instead of the system role
  int supports_temperature;
  int supports_reasoning_effort;
  int api_mode_responses;  // the responses API suits the model better
  int supports_vision;
  int supports_pdf;
  int supports_audio_input;
  int supports_image_generation;
  int supports_audio_output;
  int supports_video;
};

// The record of a model, never NULL and valid for the life of the process. No name gives defaults
// without any input but text.
dovrik_api_caps_t* dovrik_api_capabilities(const char* model);

// A copy, which nothing that is learned meanwhile changes.
dovrik_api_caps_t dovrik_api_caps_now(const char* model);

// Has any model that was looked at this flag? The endpoint's list makes all of its models known.
bool dovrik_api_caps_any(int dovrik_api_caps_t::*flag);

// Does the model take content parts of this kind (dovrik_api_part_kind_t)?
bool dovrik_api_caps_take_part(const dovrik_api_caps_t* caps, int part_kind);

// Takes over what an entry of a models list tells about the model. 1 when it told anything, else 0.
int dovrik_api_caps_learn_models(const char* model, const dovrik_json_t* entry);

// Takes over the context window that an error message names, if that is larger than `answered`
// tokens, for which the model has had room. 1 when it does, else 0.
int dovrik_api_caps_learn_context(const char* model, const char* error_text, int answered = 0);

// The parts that a first look is made of, and forgetting all of it; for tests.
void dovrik_api_caps_builtin(const char* model, dovrik_api_caps_t* caps);  // all but model_id
void dovrik_api_caps_env_override(dovrik_api_caps_t* caps);
dovrik_api_caps_t* dovrik_api_caps_cache_get(const char* model);  // NULL without a name
void dovrik_api_caps_cache_clear();

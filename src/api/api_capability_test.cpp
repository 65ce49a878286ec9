#include "api/api_capability.h"

#include <cstring>
#include <string>

#include "base/arena.h"
#include "base/env.h"
#include "base/json.h"
#include "selftest/tap.h"

namespace {

// What sets a model apart, one letter each: r reasoning profile (no temperature, completion tokens,
// developer role, effort), a responses API, t no tools, v no vision, I images, S speech, V video.
std::string traits(const dovrik_api_caps_t* caps) {
  std::string out;
  if (!caps->supports_temperature && caps->uses_max_completion_tokens &&
      caps->uses_developer_role && caps->supports_reasoning_effort)
    out += 'r';
  if (caps->api_mode_responses) out += 'a';
  if (!caps->supports_tools && !caps->supports_tool_choice) out += 't';
  if (!caps->supports_vision && !caps->supports_pdf && !caps->supports_audio_input) out += 'v';
  if (caps->supports_image_generation) out += 'I';
  if (caps->supports_audio_output) out += 'S';
  if (caps->supports_video) out += 'V';
  return out;
}

constexpr struct {
  const char* model;
  int context;
  const char* traits;
} known_models[] = {
    {nullptr, 131072, "v"},
    {"", 131072, "v"},
    {"mystery-finetune-x", 131072, ""},
    {"o4-mini", 204800, "ra"},
    {"o1-mini", 131072, "ra"},
    {"o1", 204800, "ra"},
    {"gpt-5.5-pro", 1048576, "a"},
    {"gpt-5-mini", 409600, "a"},
    {"gpt-4.1-2025-04-14", 1048576, "a"},
    {"gpt-4o-mini", 131072, ""},
    {"gpt-4-32k", 32768, ""},
    {"gpt-4", 8192, ""},
    {"gpt-3.5-turbo", 16384, "v"},
    {"gpt-image-1", 131072, "tvI"},
    {"tts-1", 131072, "tvS"},
    {"sora-2", 131072, "tvV"},
    {"claude-opus-4-8-20250514", 1048576, ""},
    {"claude-haiku-4-5-20251001", 204800, ""},
    {"claude-3-5-haiku-20241022", 204800, "v"},
    {"gemini-2.5-pro", 2097152, ""},
    {"gemini-2.0-flash-lite", 1048576, ""},
    {"gemini-1.0-pro", 131072, ""},
    {"deepseek-r1-distill", 131072, "v"},
    {"llama-4-scout", 10485760, ""},
    {"llama-3.3-70b-instruct", 131072, ""},
    {"llama-2-7b", 32768, ""},
    {"qwen3.5-72b-instruct", 131072, ""},
    {"qwen3-70b-instruct", 262144, ""},
    {"qwen-3.6-plus", 1048576, ""},
    {"qwen2.5-coder-32b", 131072, "v"},
    {"open-mistral-nemo", 131072, ""},
    {"moonshot-v1-32k", 32768, "v"},
    {"minimax-text-01", 4194304, ""},
};

void builtin() {
  for (const auto& c : known_models) {
    const dovrik_api_caps_t* caps = dovrik_api_capabilities(c.model);
    dovrik_test_ok(caps->context_limit == c.context && traits(caps) == c.traits,
                   c.model ? c.model : "no name");
  }
}

void records() {
  const dovrik_api_caps_t* first = dovrik_api_capabilities("gpt-4");
  for (int i = 0; i < 1000; i++) {
    const std::string name = "some-model-" + std::to_string(i);
    const std::string error = "maximum context length is " + std::to_string(2000 + i);
    dovrik_api_caps_learn_context(name.c_str(), error.c_str());
  }
  dovrik_test_ok(dovrik_api_capabilities("gpt-4") == first && first->context_limit == 8192 &&
                     dovrik_api_capabilities("some-model-999")->context_limit == 2999,
                 "records stay where they are, however many there are");
  const std::string name(300, 'x');
  dovrik_test_ok(dovrik_api_capabilities(name.c_str()) == dovrik_api_capabilities(name.c_str()) &&
                     strlen(dovrik_api_capabilities(name.c_str())->model_id) == 127,
                 "a long name has one record");
}

void environment() {
  constexpr struct {
    const char* value;
    const char* model;
    int vision;
  } cases[] = {{"off", "gpt-4o", 0},
               {"on", "gpt-3.5-turbo", 1},
               {"auto", "gpt-3.5-turbo", 0},
               {"auto", "gpt-4o", 1}};
  for (const auto& c : cases) {
    dovrik_api_caps_cache_clear();
    dovrik_env_set("DOVRIK_VISION", c.value);
    const int vision = dovrik_api_capabilities(c.model)->supports_vision;
    dovrik_test_ok(vision == c.vision, (std::string(c.model) + " with vision " + c.value).c_str());
  }
  dovrik_env_set("DOVRIK_VISION", "on");
  const dovrik_arena_scope_t arena;
  dovrik_json_t* entry;
  dovrik_json_parse(R"({"modalities":["text"]})", arena, &entry);
  dovrik_api_caps_learn_models("gpt-4o", entry);
  dovrik_test_ok(dovrik_api_capabilities("gpt-4o")->supports_vision == 1,
                 "a models list doesn't overrule the user");
  dovrik_env_unset("DOVRIK_VISION");
}

void models_list() {
  constexpr struct {
    const char* entry;
    int learned;
    const char* model;
    int context;
    const char* traits;
  } cases[] = {
      {R"({"id":"x","object":"model","owned_by":"y"})", 0, "gpt-4", 8192, ""},
      {R"({"context_length":262144,"max_model_len":200000,"context_window":1})", 1, "new-1", 200000,
       ""},
      {R"({"supported_parameters":["tools","tool_choice","x"]})", 1, "gpt-image-1", 131072, "vI"},
      {R"({"modalities":["text","image"]})", 1, "qwen2.5-coder-32b", 131072, ""},
      {R"({"input_modalities":[]})", 0, "gpt-3.5-turbo", 16384, "v"},
      {R"(["context_length"])", 0, "gpt-4o", 131072, ""},
  };
  for (const auto& c : cases) {
    dovrik_api_caps_cache_clear();
    const dovrik_arena_scope_t arena;
    dovrik_json_t* entry;
    dovrik_json_parse(c.entry, arena, &entry);
    const int learned = dovrik_api_caps_learn_models(c.model, entry);
    const dovrik_api_caps_t* caps = dovrik_api_capabilities(c.model);
    dovrik_test_ok(
        learned == c.learned && caps->context_limit == c.context && traits(caps) == c.traits,
        c.entry);
  }
}

void error_texts() {
  constexpr struct {
    const char* text;
    int context;  // 0: nothing to learn
  } cases[] = {
      {"This model's maximum context length is 65536 tokens. However, you sent 70000.", 65536},
      {R"({"error":{"message":"Request exceeds context window of 32,768 tokens"}})", 32768},
      {"Maximum Context Length is 1,048,576", 1048576},
      {"the maximum context length is 4096, 200 of them for the answer", 4096},
      {"maximum context length for 4 images exceeded", 0},
      {"maximum context length is 99999999999 tokens", 0},
      {"Internal server error: something went wrong", 0},
      {nullptr, 0},
  };
  for (const auto& c : cases) {
    dovrik_api_caps_cache_clear();
    const int learned = dovrik_api_caps_learn_context("mystery", c.text);
    dovrik_test_ok(
        learned == (c.context != 0) &&
            dovrik_api_capabilities("mystery")->context_limit == (c.context ? c.context : 131072),
        c.text ? c.text : "no text");
  }
  dovrik_test_ok(dovrik_api_caps_learn_context(nullptr, cases[0].text) == 0, "no model");
}

}  // namespace

int test_api_capability() {
  dovrik_test_plan(std::size(known_models) + 2 + 5 + 6 + 9);
  dovrik_env_unset("DOVRIK_VISION");
  dovrik_api_caps_cache_clear();
  builtin();
  records();
  environment();
  models_list();
  error_texts();
  dovrik_api_caps_cache_clear();
  return dovrik_test_done();
}

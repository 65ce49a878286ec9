#include "state/run_config.h"

#include <strings.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "api/api.h"
#include "api/api_capability.h"
#include "config/config.h"
#include "net/url.h"
#include "state/run_args.h"
#include "state/session.h"

namespace {

constexpr int64_t line_cap = 64 << 20;
constexpr int64_t event_cap = 128 << 20;

const char* first_set(const char* a, const char* b, const char* fallback) {
  if (a && *a) return a;
  return b && *b ? b : fallback;
}

size_t limit_from_env(const char* name, int64_t fallback, int64_t cap) {
  const char* text = getenv(name);
  const long long wanted = text ? strtoll(text, nullptr, 10) : 0;
  return static_cast<size_t>(wanted > 0 ? std::min<int64_t>(wanted, cap) : fallback);
}

// A reply can be as long as the window, each token several bytes, escaped in JSON; some servers
// repeat the whole text in their last event.
void set_stream_limits(dovrik_api_config_t* out) {
  int64_t line = 794624, event = 1581056;
  if (out->context_tokens > 0) {
    const int64_t window = std::min<int64_t>(out->context_tokens, line_cap);
    line = std::min(6 * window + 8192, line_cap);
    event = std::min(12 * window + 8192, event_cap);
  }
  out->stream_line_max = limit_from_env("DOVRIK_STREAM_LINE_MAX", line, line_cap);
  out->stream_event_max = limit_from_env("DOVRIK_STREAM_EVENT_MAX", event, event_cap);
}

bool is_default_endpoint(const char* api_base) {
  dovrik_url_t here, built_in;
  return dovrik_url_parse(api_base, &here) == 0 &&
         dovrik_url_parse(DOVRIK_DEFAULT_API_BASE, &built_in) == 0 &&
         strcasecmp(here.host, built_in.host) == 0;
}

// OPENAI_API_KEY is exported for other programs and other servers. The configuration file always
// holds an api_base, so the built-in one there is nobody's choice.
bool key_would_stray(const dovrik_config_t* config, const dovrik_run_args_t& given) {
  const char* exported = getenv("OPENAI_API_KEY");
  return exported && *exported && !config->endpoint_chosen &&
         !first_set(given.api_base, given.api_key, nullptr) &&
         strncmp(config->api_key, exported, sizeof config->api_key - 1) == 0 &&
         (!*config->api_base || strcmp(config->api_base, DOVRIK_DEFAULT_API_BASE) == 0);
}

void tell_key_withheld() {
  static std::atomic<bool> told;
  if (!told.exchange(true))
    fputs(
        "dovrik: OPENAI_API_KEY is not sent to the built-in gateway; name its endpoint with "
        "OPENAI_API_BASE, --api-base or `dovrik config set api_base URL`.\n",
        stderr);
}

}  // namespace

void dovrik_build_api_config_sess(dovrik_api_config_t* out, const dovrik_config_t* config,
                                  const dovrik_run_args_t* args, dovrik_session_t* session) {
  const dovrik_run_args_t given = args ? *args : dovrik_run_args_t{};
  const dovrik_provider_caps_t& caps = config->caps;
  *out = {};
  out->api_base = first_set(given.api_base, config->api_base, DOVRIK_DEFAULT_API_BASE);
  out->api_key = first_set(given.api_key, config->api_key, "");
  if (key_would_stray(config, given)) {
    out->api_key = "";
    tell_key_withheld();
  }
  out->model = first_set(given.model, config->model, "");
  out->timeout_ms = config->timeout_ms > 0 ? config->timeout_ms : 3600000;
  out->no_tls = given.no_tls || config->no_tls;
  out->insecure = given.insecure || config->insecure;
  if (is_default_endpoint(out->api_base)) {
    out->client_header_name = "x-opencode-client";
    out->client_header_value = "dovrik";
    out->request_id_header_name = "x-opencode-request";
  }
  out->supports_stream_usage = caps.supports_stream_usage;
  out->supports_tools = caps.supports_tools;
  out->supports_tool_choice = caps.supports_tool_choice;
  out->supports_json_mode = caps.supports_json_mode;
  out->supports_json_schema = caps.supports_json_schema;
  out->supports_parallel_tool_calls = caps.supports_parallel_tool_calls;
  out->supports_temperature = caps.supports_temperature;
  out->supports_reasoning_effort = caps.supports_reasoning_effort;
  out->uses_developer_role = caps.uses_developer_role;
  out->uses_max_completion_tokens = caps.uses_max_completion_tokens;
  out->context_tokens = config->context_limit;
  out->context_bytes_per_token = config->context_bytes_per_token;
  dovrik_api_config_set_model(out, config, out->model);
  out->worker_pool = session ? session->run.worker : nullptr;
  out->session = session;
  out->cancel_flag = session ? &session->interrupt : nullptr;
  out->media_output_dir = config->media_output_dir;
  out->media_image_model = config->media_image_model;
  out->media_tts_model = config->media_tts_model;
  out->media_tts_voice = config->media_tts_voice;
}

void dovrik_api_config_set_model(dovrik_api_config_t* api, const dovrik_config_t* config,
                                 const char* model) {
  api->model = model;
  api->api_mode =
      config->api_mode ? config->api_mode > 0 : dovrik_api_caps_now(model).api_mode_responses;
  set_stream_limits(api);
}

int dovrik_effective_max_rounds(const dovrik_config_t* config, const dovrik_run_args_t* args) {
  if (args && args->max_rounds > 0) return args->max_rounds;
  return config && config->max_rounds > 0 ? config->max_rounds : 100;
}

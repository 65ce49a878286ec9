/*
 * Turns configuration and session into the settings of the model client, and settles which model
 * and how many rounds a turn gets. The builder fills in endpoint, key and capabilities, then
 * leaves the model to the same setter that later switches models, which also picks API mode and
 * stream limits. The check of a project's model builds such settings without a session, just to
 * ask the server.
 */
#include "state/run_config.h"

#include <strings.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "api/api.h"
#include "api/api_capability.h"
#include "api/api_models.h"
#include "config/config.h"
#include "net/url.h"
#include "state/run_args.h"
#include "state/session.h"
#include "term/foreign_text.h"
#include "term/output.h"

namespace {

constexpr int64_t line_cap = 64 << 20;
constexpr int64_t event_cap = 128 << 20;

// Unset, zero, negative or unreadable text gives the fallback; a larger number is cut to the cap.
// strtoll stops at the largest long long, so even an overflowing number ends at the cap.
size_t limit_from_env(const char* name, int64_t fallback, int64_t cap) {
  const char* text = getenv(name);
  const long long wanted = text ? strtoll(text, nullptr, 10) : 0;
  return static_cast<size_t>(wanted > 0 ? std::min<int64_t>(wanted, cap) : fallback);
}

// A reply can be as long as the window, each token several bytes, escaped in JSON; some servers
// repeat the whole text in their last event.
void set_stream_limits(dovrik_api_config_t* out) {
  // For an unknown window these equal the formulas below at 131072 tokens: 6 * 131072 + 8192 =
  // 794624 and 12 * 131072 + 8192 = 1581056.
  int64_t line = 794624, event = 1581056;
  if (out->context_tokens > 0) {
    // The window is bounded before it is multiplied, so the products stay far from overflow. 1000
    // tokens give 14192 and 20192 bytes.
    const int64_t window = std::min<int64_t>(out->context_tokens, line_cap);
    line = std::min(6 * window + 8192, line_cap);
    event = std::min(12 * window + 8192, event_cap);
  }
  out->stream_line_max = limit_from_env("DOVRIK_STREAM_LINE_MAX", line, line_cap);
  out->stream_event_max = limit_from_env("DOVRIK_STREAM_EVENT_MAX", event, event_cap);
}

// Compares hosts alone, without regard to case: another path or port on the same host still counts
// as built in. An address that doesn't parse does not.
bool is_default_endpoint(const char* api_base) {
  dovrik_url_t here, built_in;
  return dovrik_url_parse(api_base, &here) == 0 &&
         dovrik_url_parse(DOVRIK_DEFAULT_API_BASE, &built_in) == 0 &&
         strcasecmp(here.host, built_in.host) == 0;
}

void tell_key_withheld() {
  static std::atomic<bool> told;
  // exchange returns the old value, so one caller prints this even when several threads get here
  // together.
  if (!told.exchange(true))
    fputs(
        "dovrik: prompts go to the built-in gateway, without your OPENAI_API_KEY. To use that, "
        "name its server: OPENAI_API_BASE, --api-base or `dovrik config set api_base URL`.\n",
        stderr);
}

}  // namespace

void dovrik_build_api_config_sess(dovrik_api_config_t* out, const dovrik_config_t* config,
                                  dovrik_session_t* session) {
  const dovrik_provider_caps_t& caps = config->caps;
  *out = {};
  out->api_base = config->api_base;
  out->api_key = config->long_key ? config->long_key : config->api_key;
  if (config->from.api_key == DOVRIK_ORIGIN_PROVIDER && !*config->api_key)
    out->unset_key_variable = config->key_variable;
  if (config->key_withheld) tell_key_withheld();
  out->model = config->model;
  // One hour where nothing positive is configured.
  out->timeout_ms = config->timeout_ms > 0 ? config->timeout_ms : 3600000;
  out->no_tls = config->no_tls;
  out->insecure = config->insecure;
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
  // Needs context_tokens from above, since the stream limits are worked out from it.
  dovrik_api_config_set_model(out, config, out->model);
  out->worker_pool = session ? session->run.worker : nullptr;
  out->session = session;
  // Points into the session, which must therefore outlive these settings.
  out->cancel_flag = session ? &session->interrupt : nullptr;
  out->media_output_dir = config->media_output_dir;
  out->media_image_model = config->media_image_model;
  out->media_tts_model = config->media_tts_model;
  out->media_tts_voice = config->media_tts_voice;
}

void dovrik_settle_project_model(dovrik_config_t* config) {
  const std::string other = dovrik_config_model_instead(config);
  if (other.empty()) return;
  dovrik_api_config_t api;
  dovrik_build_api_config_sess(&api, config, nullptr);
  // Replaces the configured limit, which can be an hour, so that a silent server holds this up for
  // about two seconds.
  api.timeout_ms = 2000;
  if (dovrik_api_offers_model(&api, config->model)) return;
  dovrik_out_printf(stderr,
                    "dovrik: the server doesn't know %s, the model of this project; using %s.\n",
                    dovrik_text_filtered(config->model, false).c_str(),
                    dovrik_text_filtered(other, false).c_str());
  // Drops what the project said and decides again, instead of writing the model directly. The
  // message comes before this because it names the model given up.
  config->said[DOVRIK_ORIGIN_PROJECT].model[0] = 0;
  dovrik_config_decide(config);
}

void dovrik_api_config_set_model(dovrik_api_config_t* api, const dovrik_config_t* config,
                                 const char* model) {
  api->model = model;
  // A configured mode wins: positive turns it on, negative off. Zero asks the capabilities of this
  // model, so the answer can change with each switch.
  api->api_mode =
      config->api_mode ? config->api_mode > 0 : dovrik_api_caps_now(model).api_mode_responses;
  set_stream_limits(api);
}

int dovrik_effective_max_rounds(const dovrik_config_t* config, const dovrik_run_args_t* args) {
  // Zero and negative limits count as not set, so the next source is asked.
  if (args && args->max_rounds > 0) return args->max_rounds;
  return config && config->max_rounds > 0 ? config->max_rounds : 100;
}

/*
 * Prepares and prints what is needed to try out a provider's endpoint. A probe object keeps its
 * own copy of the config and builds the API settings from it, either for the running provider or
 * for another one put in its place. The functions beside it make a small request that fits the
 * model's capabilities, print lists of models, and let the user pick one. Text from the server,
 * such as model ids, goes through dovrik_text_line before it reaches the terminal.
 */
#include "shell/setup/provider_probe.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>
#include <vector>

#include "agent/harness.h"
#include "api/api_capability.h"
#include "base/io_interrupt.h"
#include "base/url_escape.h"
#include "shell/agent_error.h"
#include "shell/setup/setup_input.h"
#include "state/run_config.h"
#include "term/output.h"
#include "term/text_layout.h"

namespace {

// Works on a copy, so the running config stays as it is. The overrides are dropped first, so that
// settings given for the running provider do not carry over to the one being probed.
dovrik_config_t with_provider(dovrik_config_t config, const dovrik_provider_t& provider) {
  dovrik_config_drop_overrides(&config);
  dovrik_config_use_provider(&config, &provider, 1, provider.name);
  return config;
}

}  // namespace

// The settings are built from the member and not from the argument, because the other constructor
// passes a temporary that is gone once the object is made.
dovrik_provider_probe_t::dovrik_provider_probe_t(const dovrik_config_t& running) : config(running) {
  dovrik_build_api_config_sess(&api, &config, nullptr);
  // An endpoint without a configured model is still probed, under the name "auto".
  if (!*api.model) api.model = "auto";
  api.timeout_ms = 15000;
  // The flag that is current for the caller at this moment, so a probe should be made inside the
  // interrupt scope that is to cancel it.
  api.cancel_flag = dovrik_interrupt_current();
}

dovrik_provider_probe_t::dovrik_provider_probe_t(const dovrik_config_t& running,
                                                 const dovrik_provider_t& provider)
    : dovrik_provider_probe_t(with_provider(running, provider)) {}

// Prints endpoint and model with the place each setting comes from. Of the key it tells only the
// variable's name, or the origin and the length, never the text. `unset` is added when a variable
// is named but gave no key.
void dovrik_provider_probe_t::print_target(const char* unset) const {
  const auto print = [this](const char* label, const std::string& value, const char* key) {
    dovrik_out_printf(stdout, "  %-10s %s   (%s)\n", label,
                      dovrik_text_line(stdout, value, false).c_str(),
                      dovrik_config_origin_name(&config, key).c_str());
  };
  print("endpoint:", dovrik_url_shown(api.api_base), "api_base");
  print("model:", api.model, "model");
  const size_t length = strlen(api.api_key);
  const bool by_provider = config.from.api_key == DOVRIK_ORIGIN_PROVIDER;
  dovrik_out_puts(stdout, "  auth:      ");
  if (by_provider && *config.key_variable)
    dovrik_out_printf(stdout, "api_key_env=%s%s\n", config.key_variable, length ? "" : unset);
  else if (length > 0)
    dovrik_out_printf(
        stdout, "api_key (%s, %zu bytes)\n",
        by_provider ? "literal" : dovrik_config_origin_name(&config, "api_key").c_str(), length);
  else
    dovrik_out_puts(stdout, "none\n");
  dovrik_out_flush(stdout);
}

void dovrik_provider_probe_t::print_capabilities() const {
  // The config's switches have three states, so one left to itself shows as "auto" and not as
  // "off".
  dovrik_out_printf(stdout, "  capability: tools=%s, temperature=%s, api_mode=%s\n",
                    dovrik_probe_switch_name(config.caps.supports_tools),
                    dovrik_probe_switch_name(config.caps.supports_temperature),
                    config.api_mode > 0   ? "responses"
                    : config.api_mode < 0 ? "chat"
                                          : "auto");
}

// The request only points to the message, which must therefore outlive it.
dovrik_api_request_t dovrik_probe_request(const dovrik_api_config_t* api,
                                          const dovrik_api_message_t* message, int max_tokens) {
  // The capabilities decide which of the two token limits is filled in, and which options are left
  // out because the model does not support them.
  dovrik_api_caps_t caps;
  dovrik_harness_model_caps(api, &caps);
  dovrik_api_request_t request;
  request.messages = message;
  request.message_count = 1;
  request.temperature = NAN;
  request.seed = -1;
  (caps.uses_max_completion_tokens ? request.max_completion_tokens : request.max_tokens) =
      max_tokens;
  request.omit_tool_choice = !caps.supports_tool_choice;
  request.no_stream_options = !caps.supports_stream_usage;
  return request;
}

// Falls back only on a null result, so callers can print what they get without a check.
const char* dovrik_probe_strerror(int code) {
  return dovrik_agent_strerror(code) ?: "(unknown error)";
}

// Shows five at most: of 8 models it prints 5 and then "... (+3 more)".
void dovrik_probe_print_some_models(const dovrik_api_model_list_t& list) {
  const size_t shown = std::min<size_t>(list.count, 5);
  for (const char* id : std::span(list.ids, shown))
    dovrik_out_printf(stdout, "    - %s\n", dovrik_text_line(stdout, id, false).c_str());
  if (list.count > shown) dovrik_out_printf(stdout, "    ... (+%zu more)\n", list.count - shown);
}

void dovrik_probe_print_models(const dovrik_api_model_list_t& list) {
  dovrik_out_printf(stdout, "Available models (%zu):\n", list.count);
  for (const char* id : std::span(list.ids, list.count)) {
    const dovrik_api_caps_t c = dovrik_api_caps_now(id);
    // Pairs a condition with the word printed when it holds. Temperature is the other way round:
    // "no-temp" appears for models that lack it.
    const std::pair<int, const char*> abilities[] = {
        {c.supports_tools, "tools"},
        {c.supports_tool_choice, "tool_choice"},
        {c.supports_vision, "vision"},
        {c.supports_pdf, "pdf"},
        {c.supports_audio_input, "audio"},
        {c.supports_json_mode, "json"},
        {c.supports_json_schema, "json_schema"},
        {c.supports_parallel_tool_calls, "parallel"},
        {!c.supports_temperature, "no-temp"},
        {c.supports_reasoning_effort, "reasoning"},
        {c.uses_max_completion_tokens, "completion_tokens"},
        {c.uses_developer_role, "dev_role"},
        {c.api_mode_responses, "responses_api"}};
    std::string words;
    for (const auto& [holds, word] : abilities)
      if (holds) words.append("  ").append(word);
    dovrik_out_printf(stdout, "  %s\n      ctx=%d%s\n", dovrik_text_line(stdout, id, false).c_str(),
                      c.context_limit, words.c_str());
  }
}

int dovrik_probe_pick_model(const dovrik_api_model_list_t& list, const char* present,
                            const char* mark, const char* hint, int extra_fd) {
  // Given its full size at once, because the items keep pointers into these strings. If the vector
  // grew later, the pointers would dangle.
  std::vector<std::string> labels(list.count);
  std::vector<dovrik_picker_item_t> items;
  // Stays at the first model when `present` is not in the list.
  int initial = 0;
  for (size_t i = 0; i < list.count; i++) {
    // Compares the raw id and not the label, which may differ from it after filtering. `present`
    // must not be null.
    const bool is_present = strcmp(list.ids[i], present) == 0;
    if (is_present) initial = static_cast<int>(i);
    labels[i] = dovrik_text_line(stdout, list.ids[i], false);
    items.push_back({labels[i].c_str(), is_present ? mark : nullptr, nullptr, 0, 0});
  }
  // There is one item for each id in the same order, so the result can be used as an index into
  // list.ids once it is known not to be negative.
  return dovrik_setup_pick("Select a model", hint, items, initial, extra_fd);
}

// Any positive number is "on", any negative one "off", and 0 means that nothing was decided.
const char* dovrik_probe_switch_name(int value) {
  return value > 0 ? "on" : value < 0 ? "off" : "auto";
}

// shell/setup/provider_probe.h — tries an endpoint as a turn would, and words what it finds on
// standard output. Ctrl-C ends every request.
#pragma once

#include <string>

#include "api/api_models.h"
#include "config/config.h"

// The settings that turns have, but little patience.
struct dovrik_provider_probe_t {
  explicit dovrik_provider_probe_t(const dovrik_config_t& running);
  // As if this section were the active one, and neither options nor the project had a say.
  dovrik_provider_probe_t(const dovrik_config_t& running, const dovrik_provider_t& provider);
  dovrik_provider_probe_t(const dovrik_provider_probe_t&) = delete;
  dovrik_provider_probe_t& operator=(const dovrik_provider_probe_t&) = delete;

  // "endpoint:", "model:" and "auth:", with whose word each is; `unset` follows the name of a
  // variable that holds no key.
  void print_target(const char* unset) const;
  void print_capabilities() const;

  dovrik_config_t config;
  dovrik_api_config_t api;  // points into the record
};

// A request of one user message with the options that a turn gives this model.
dovrik_api_request_t dovrik_probe_request(const dovrik_api_config_t* api,
                                          const dovrik_api_message_t* message, int max_tokens);

// The text of a failed request's code.
const char* dovrik_probe_strerror(int code);

// The first five ids; all of them with what each can do.
void dovrik_probe_print_some_models(const dovrik_api_model_list_t& list);
void dovrik_probe_print_models(const dovrik_api_model_list_t& list);

// Lets the user choose, starting at `present`, which `mark` describes. The index, or a code of
// term/picker.h.
int dovrik_probe_pick_model(const dovrik_api_model_list_t& list, const char* present,
                            const char* mark, const char* hint, int extra_fd);

// "on", "off" or "auto" for a capability's switch.
const char* dovrik_probe_switch_name(int value);

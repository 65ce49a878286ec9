#include "shell/repl_endpoint.h"

#include <cstring>

#include "agent/compact/compaction.h"
#include "api/api_capability.h"
#include "api/api_models.h"
#include "base/strutils.h"
#include "config/cli_options.h"
#include "config/config.h"
#include "shell/footer.h"
#include "shell/repl_state.h"
#include "state/context.h"
#include "state/run_config.h"
#include "state/session.h"

namespace {

template <size_t N>
bool fold(const char* option, const char* value, char (&field)[N]) {
  if (!dovrik_is_set(value)) return true;
  const size_t length = strlen(value);
  if (length >= N) {
    fprintf(stderr, "dovrik: the value of %s is longer than %zu bytes.\n", option, N - 1);
    return false;
  }
  memcpy(field, value, length + 1);
  return true;
}

}  // namespace

bool dovrik_repl_fold_options(const dovrik_cli_options_t* options, dovrik_config_t* config) {
  config->no_tls |= options->no_tls;
  config->insecure |= options->insecure;
  config->endpoint_chosen |= options->api_base || options->api_key;
  return fold("--api-base", options->api_base, config->api_base) &&
         fold("--api-key", options->api_key, config->api_key) &&
         fold("--model", options->model, config->model);
}

void dovrik_slash_endpoint_refresh() {
  dovrik_repl_state_t* state = dovrik_repl_current;
  dovrik_http_pool_t* pool = state->api.http_pool;
  dovrik_build_api_config_sess(&state->api, state->config, nullptr, state->session);
  state->api.http_pool = pool;
  state->session->config = *state->config;
  dovrik_api_prefetch_models(&state->api);
  dovrik_slash_refresh_model_limits();
  dovrik_footer_set_api_status(0);
}

void dovrik_slash_refresh_model_limits() {
  const dovrik_repl_state_t* state = dovrik_repl_current;
  dovrik_context_t* conversation = state->session->context;
  dovrik_context_set_bytes_per_token(conversation, state->config->context_bytes_per_token);
  dovrik_compact_measure(conversation, &state->turn_config);
}

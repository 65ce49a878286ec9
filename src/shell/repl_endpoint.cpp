#include "shell/repl_endpoint.h"

#include <cstring>
#include <string>

#include "agent/compact/compaction.h"
#include "api/api_capability.h"
#include "api/api_models.h"
#include "config/config.h"
#include "config/runtime_config.h"
#include "shell/footer.h"
#include "shell/repl_state.h"
#include "shell/setup/providers.h"
#include "state/context.h"
#include "state/run_config.h"
#include "state/session.h"

void dovrik_slash_endpoint_refresh() {
  dovrik_repl_state_t* state = dovrik_repl_current;
  dovrik_http_pool_t* pool = state->api.http_pool;
  dovrik_build_api_config_sess(&state->api, state->config, state->session);
  state->api.http_pool = pool;
  state->session->config = *state->config;
  dovrik_api_prefetch_models(&state->api);
  dovrik_slash_refresh_model_limits();
  dovrik_footer_set_api_status(0);
}

void dovrik_slash_endpoint_reread() {
  dovrik_config_t* config = dovrik_repl_current->config;
  dovrik_endpoint_t& said = config->said[DOVRIK_ORIGIN_PROVIDER];
  const std::string model = said.model;
  dovrik_startup_reload_providers();
  if (!dovrik_providers_use(config, config->provider)) return;
  strcpy(said.model, model.c_str());
  dovrik_config_decide(config);
  dovrik_slash_endpoint_refresh();
}

void dovrik_slash_refresh_model_limits() {
  const dovrik_repl_state_t* state = dovrik_repl_current;
  dovrik_context_t* conversation = state->session->context;
  dovrik_context_set_bytes_per_token(conversation, state->config->context_bytes_per_token);
  dovrik_compact_measure(conversation, &state->turn_config);
}

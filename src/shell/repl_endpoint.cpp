#include "shell/repl_endpoint.h"

#include <cstring>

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
  const dovrik_repl_state_t* state = dovrik_repl_current;
  // The user was told that prompts go nowhere: not to the built-in gateway, either.
  if (!*state->config->api_base) return;
  dovrik_config_t stored, fresh = *state->config;
  dovrik_config_load_file(nullptr, &stored);
  dovrik_startup_reload_providers();
  // The first key that is saved makes the first section.
  dovrik_providers_use(&fresh, *fresh.provider ? fresh.provider : stored.provider);
  strcpy(fresh.said[DOVRIK_ORIGIN_PROVIDER].model,
         state->config->said[DOVRIK_ORIGIN_PROVIDER].model);
  if (const char* plain_key = stored.said[DOVRIK_ORIGIN_FILE].api_key; *plain_key)
    strcpy(fresh.said[DOVRIK_ORIGIN_FILE].api_key, plain_key);
  dovrik_config_decide(&fresh);
  // An address that has answered was right: another one is for another conversation.
  if (dovrik_context_upkeep(state->session->context)->answered_here &&
      strcmp(fresh.api_base, state->config->api_base) != 0)
    return;
  // Where all is as before, what the conversation has learnt of the model's tokens stays.
  if (memcmp(&fresh, state->config, sizeof fresh) == 0) return;
  *state->config = fresh;
  dovrik_slash_endpoint_refresh();
}

void dovrik_slash_refresh_model_limits() {
  const dovrik_repl_state_t* state = dovrik_repl_current;
  dovrik_context_t* conversation = state->session->context;
  dovrik_context_set_bytes_per_token(conversation, state->config->context_bytes_per_token);
  dovrik_compact_measure(conversation, &state->turn_config);
}

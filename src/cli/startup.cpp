#include "cli/startup.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "base/strutils.h"
#include "cli/options.h"
#include "config/config.h"
#include "config/runtime_providers.h"

namespace {

void refine(dovrik_config_t* config) {
  dovrik_config_apply_env(config);
  size_t count;
  const dovrik_provider_t* providers = dovrik_runtime_providers(&count);
  if (count > 0 && config->provider[0])
    dovrik_config_use_provider(config, providers, count, config->provider);
}

bool ask(const char* question) {
  fprintf(stderr, "%s [y/N] ", question);
  char answer[16];
  return fgets(answer, sizeof(answer), stdin) && (answer[0] == 'y' || answer[0] == 'Y');
}

}  // namespace

void dovrik_startup_reload_providers() {
  dovrik_provider_t providers[DOVRIK_CONFIG_MAX_PROVIDERS];
  size_t count = DOVRIK_CONFIG_MAX_PROVIDERS;
  dovrik_config_load_providers(nullptr, providers, &count);
  dovrik_runtime_set_providers(providers, count);
}

int dovrik_startup_configure(dovrik_config_t* config) {
  const int loaded = dovrik_config_load(nullptr, config);
  dovrik_startup_reload_providers();
  if (!dovrik_runtime_providers(nullptr)) {
    dovrik_config_seed_default_provider(nullptr, config);
    dovrik_startup_reload_providers();
  }
  refine(config);
  return loaded;
}

bool dovrik_startup_is_first_run(int load_result, const dovrik_config_t* config,
                                 const dovrik_cli_options_t* options) {
  return load_result == DOVRIK_ERR_CONFIG_NOT_FOUND && !config->provider[0] &&
         !config->api_key[0] && !options->api_key && !options->api_base;
}

void dovrik_startup_confirm_project(const dovrik_cli_options_t* options, dovrik_config_t* config) {
  dovrik_config_t fresh;
  dovrik_config_project_t held;
  if (dovrik_config_load(nullptr, &fresh) != 0 || !dovrik_config_project_pending(&fresh, &held))
    return;
  const bool approved = options->auto_approve || dovrik_parse_bool(getenv("DOVRIK_YES")) == 1;
  if (!approved) {
    const bool can_ask = isatty(STDIN_FILENO) && isatty(STDERR_FILENO);
    fprintf(stderr, "dovrik: %s asks for more than a project may by itself:\n", held.path);
    dovrik_config_project_print(stderr, &held);
    if (!can_ask) {
      fputs("  Held back. Run dovrik here in a terminal to confirm, or pass --auto-approve.\n",
            stderr);
      return;
    }
    if (!ask("Let these settings act in this project?")) return;
    if (dovrik_config_project_confirm(&held) != 0)
      fputs("dovrik: the answer could not be saved and holds for this run only.\n", stderr);
  }
  dovrik_config_project_apply(&held, &fresh);
  *config = fresh;
  refine(config);
}

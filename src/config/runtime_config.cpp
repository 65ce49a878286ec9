#include "config/runtime_config.h"

#include <cstdio>
#include <string>

#include "config/config.h"
#include "config/config_check.h"
#include "config/runtime_providers.h"

namespace {

struct {
  dovrik_perm_rule_t* rules;
  size_t count;
  bool read;
} g_permissions;

bool g_config_unread;  // a part of the configuration file is missing from what we know

// Having no file is fine.
void note_config_read(int rc) {
  if (rc != 0 && rc != DOVRIK_ERR_CONFIG_NOT_FOUND) g_config_unread = true;
}

// The first line of the file that may hold an address, but mistyped; empty when there is none.
std::string mistyped_address() {
  for (const std::string& fault : dovrik_config_check(nullptr))
    if (fault.starts_with(dovrik_config_path()) && fault.find("api_base") != fault.npos)
      return fault;
  return "";
}

}  // namespace

int dovrik_startup_load_config(dovrik_config_t* config) {
  const int rc = dovrik_config_load(nullptr, config);
  note_config_read(rc);
  return rc;
}

void dovrik_startup_reload_providers() {
  dovrik_provider_t providers[DOVRIK_CONFIG_MAX_PROVIDERS];
  size_t count = DOVRIK_CONFIG_MAX_PROVIDERS;
  note_config_read(dovrik_config_load_providers(nullptr, providers, &count));
  dovrik_runtime_set_providers(providers, count);
}

void dovrik_startup_decide(dovrik_config_t* config) {
  size_t count;
  const dovrik_provider_t* providers = dovrik_runtime_providers(&count);
  dovrik_config_decide_with(config, providers, count);
}

bool dovrik_startup_has_endpoint(const dovrik_config_t* config) {
  if (*config->api_base) {
    const bool is_chosen = config->from.api_base != DOVRIK_ORIGIN_BUILT_IN;
    const std::string fault = is_chosen ? "" : mistyped_address();
    if (!fault.empty())
      fprintf(stderr, "dovrik: %s\n  Until this is mended nothing is sent: it would go to %s.\n",
              fault.c_str(), config->api_base);
    return fault.empty();
  }
  size_t count;
  const dovrik_provider_t* providers = dovrik_runtime_providers(&count);
  fprintf(stderr, "dovrik: %s\n", dovrik_config_why_undecided(config, providers, count).c_str());
  return false;
}

bool dovrik_startup_settle(dovrik_config_t* config, const dovrik_cli_options_t* options) {
  dovrik_config_apply_env(config);
  const bool fits = !options || dovrik_config_take_options(config, options);
  dovrik_startup_decide(config);
  return fits;
}

bool dovrik_startup_configure(dovrik_config_t* config, const dovrik_cli_options_t* options) {
  dovrik_config_defaults(config);
  dovrik_startup_reload_providers();
  if (!dovrik_runtime_providers(nullptr)) {
    dovrik_config_seed_default_provider(nullptr, config);
    dovrik_startup_reload_providers();
  }
  // Only now: another program may have made the first provider, and the file names it.
  dovrik_startup_load_config(config);
  return dovrik_startup_settle(config, options);
}

const dovrik_perm_rule_t* dovrik_startup_permissions(size_t* count) {
  if (!g_permissions.read) {
    note_config_read(
        dovrik_config_load_permissions(nullptr, &g_permissions.rules, &g_permissions.count));
    g_permissions.read = true;
  }
  *count = g_permissions.count;
  return g_permissions.rules;
}

void dovrik_startup_forget_permissions() {
  dovrik_config_free_permissions(g_permissions.rules);
  g_permissions = {};
}

bool dovrik_startup_config_is_whole() {
  size_t count;
  dovrik_startup_permissions(&count);
  return !g_config_unread;
}

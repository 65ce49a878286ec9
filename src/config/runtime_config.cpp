/*
 * Builds the configuration of the running process and decides whether prompts may be sent with it.
 * Startup sets defaults, loads the providers, reads the file, then applies environment and
 * options, and last decides on the endpoint. Each read of the file reports into one shared flag,
 * and while that is set the endpoint check refuses. The check also refuses the built-in address
 * when something suggests that the user meant another, and says on standard error what to mend.
 * Permission rules are read on first use and kept until they are forgotten.
 */
#include "config/runtime_config.h"

#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "base/url_escape.h"
#include "config/cli_options.h"
#include "config/config.h"
#include "config/config_check.h"
#include "config/runtime_providers.h"
#include "text/likeness.h"

namespace {

// `read` is separate from `count` so that a file without rules isn't read again at each call.
struct {
  dovrik_perm_rule_t* rules;
  size_t count;
  bool read;
} g_permissions;

// Nothing here sets it back: after one failed read the process counts its configuration as
// incomplete, even if a later read succeeds.
bool g_config_unread;  // a part of the configuration file is missing from what we know

// Having no file is fine.
void note_config_read(int rc) {
  if (rc != 0 && rc != DOVRIK_ERR_CONFIG_NOT_FOUND) g_config_unread = true;
}

// A variable that other programs read, or a mistyped one, with an address; empty when none is set.
std::string stray_variable() {
  const auto is_like = [](std::string_view name, std::string_view other) {
    return dovrik_match_name_distance(name, other) <= 2;
  };
  for (char** entry = environ; *entry; entry++) {
    const std::string_view text = *entry, name = text.substr(0, text.find('='));
    // For "OPENAI_HOST=x" the name has 11 characters and the value starts at 12. An entry without
    // "=" is all name; the min keeps substr within the text, and the value is empty.
    const std::string_view value = text.substr(std::min(name.size() + 1, text.size()));
    if (dovrik_config_may_be_address(name, value) &&
        (strncasecmp(*entry, "OPENAI_", 7) == 0 || is_like(name, "OPENAI_API_BASE") ||
         is_like(name, "DOVRIK_API_BASE")))
      return std::string(name);
  }
  return "";
}

// Why the address that the user has probably named doesn't act; empty when there is none.
std::string stray_address(const dovrik_config_t& config) {
  // The first reason found is the one told: a fault in the configuration, then a stray variable,
  // then an unconfirmed project, then a missing file.
  for (const std::string& fault : dovrik_config_check(nullptr))
    if (fault.find("api_base") != fault.npos) return fault;
  if (const std::string name = stray_variable(); !name.empty())
    return name + " does nothing; the address of the model server is OPENAI_API_BASE";
  dovrik_config_project_t held;
  // At a terminal the user was asked, and has declined.
  if (!(isatty(STDIN_FILENO) && isatty(STDERR_FILENO)) &&
      dovrik_config_project_pending(&config, &held) && *held.api_base)
    return "the server of this project, " + dovrik_url_shown(held.api_base) +
           ", is not confirmed: run dovrik here in a terminal";
  const char* path = getenv("DOVRIK_CONFIG_PATH");
  if (path && *path && access(path, F_OK) != 0)
    return std::string("DOVRIK_CONFIG_PATH names ") + path + ", which is not there";
  return "";
}

// The provider's address comes first, which nobody expects who names another one for a single run.
void tell_of_other_address(const dovrik_config_t& config) {
  const char* named = config.said[DOVRIK_ORIGIN_ENVIRONMENT].api_base;
  const auto bare = [](std::string_view url) {
    return url.substr(0, url.find_last_not_of('/') + 1);
  };
  if (config.from.api_base != DOVRIK_ORIGIN_PROVIDER || !*named ||
      bare(named) == bare(config.api_base))
    return;
  fprintf(stderr,
          "dovrik: OPENAI_API_BASE names %s, but [provider %s] comes first: prompts go to %s. To "
          "ask the other: --api-base URL\n",
          dovrik_url_shown(named).c_str(), config.provider,
          dovrik_url_shown(config.api_base).c_str());
}

}  // namespace

int dovrik_startup_load_config(dovrik_config_t* config) {
  const int rc = dovrik_config_load(nullptr, config);
  note_config_read(rc);
  return rc;
}

void dovrik_startup_reload_providers() {
  dovrik_provider_t providers[DOVRIK_CONFIG_MAX_PROVIDERS];
  // Goes in as the room in the array and is then used as the number of records read. The list is
  // installed whatever the result; a failure shows in the flag.
  size_t count = DOVRIK_CONFIG_MAX_PROVIDERS;
  note_config_read(dovrik_config_load_providers(nullptr, providers, &count));
  dovrik_runtime_set_providers(providers, count);
}

void dovrik_startup_decide(dovrik_config_t* config) {
  size_t count;
  const dovrik_provider_t* providers = dovrik_runtime_providers(&count);
  dovrik_config_decide_with(config, providers, count);
}

bool dovrik_startup_has_endpoint(const dovrik_config_t* config,
                                 const dovrik_cli_options_t* options) {
  // Comes before any look at the address: one worked out from a partly read file may be the wrong
  // one.
  if (!dovrik_startup_config_is_whole()) return false;
  if (*config->api_base) {
    const bool is_chosen = config->from.api_base != DOVRIK_ORIGIN_BUILT_IN;
    // Perhaps a shell variable that isn't set.
    const bool is_empty = options && options->api_base && !*options->api_base;
    if (is_empty && is_chosen)
      fprintf(stderr, "dovrik: --api-base has no value: prompts go to %s.\n",
              dovrik_url_shown(config->api_base).c_str());
    // A chosen address is no fault, even beside an empty option, which got its notice above. Only
    // the built-in one needs a search for what the user may have meant.
    const std::string fault = is_chosen  ? ""
                              : is_empty ? "--api-base has no value"
                                         : stray_address(*config);
    if (!fault.empty())
      fprintf(stderr,
              "dovrik: %s\n  Until this is mended nothing is sent: it would go to %s. If you want "
              "that, name it by --api-base or api_base.\n",
              fault.c_str(), config->api_base);
    // Speaks only when the address comes from a provider, so never together with a fault, which
    // needs the built-in one.
    tell_of_other_address(*config);
    return fault.empty();
  }
  size_t count;
  const dovrik_provider_t* providers = dovrik_runtime_providers(&count);
  fprintf(stderr, "dovrik: %s\n", dovrik_config_why_undecided(config, providers, count).c_str());
  return false;
}

// The decision comes last because it works on what environment and options have put into the
// record. It is made even when an option doesn't fit, so the record is settled in either case.
bool dovrik_startup_settle(dovrik_config_t* config, const dovrik_cli_options_t* options) {
  dovrik_config_apply_env(config);
  const bool fits = !options || dovrik_config_take_options(config, options);
  dovrik_startup_decide(config);
  return fits;
}

bool dovrik_startup_configure(dovrik_config_t* config, const dovrik_cli_options_t* options) {
  dovrik_config_defaults(config);
  dovrik_startup_reload_providers();
  // Null means an empty list. The second reload brings the seeded provider into the process-wide
  // list, which the decision at the end uses.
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
    // Set after a failed read too: the flag keeps the failure, and the file isn't tried again
    // until the rules are forgotten.
    g_permissions.read = true;
  }
  *count = g_permissions.count;
  return g_permissions.rules;
}

void dovrik_startup_forget_permissions() {
  // Pointers handed out before are dead from here on. Clearing the whole struct also resets
  // `read`, which makes the next use load again.
  dovrik_config_free_permissions(g_permissions.rules);
  g_permissions = {};
}

bool dovrik_startup_config_is_whole() {
  size_t count;
  // Called for its effect: it makes sure the rules have been read, so that a failure there counts
  // in the flag below.
  dovrik_startup_permissions(&count);
  if (g_config_unread)
    fprintf(stderr, "dovrik: cannot read the configuration file %s\n", dovrik_config_path());
  return !g_config_unread;
}

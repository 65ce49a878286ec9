/*
 * Finds, prints, checks, saves and removes provider sections, on top of the configuration's own
 * functions. Three states are involved: the file, the process's list of sections, and the caller's
 * record of what is in use. Saving and removing change the file and then reload the list, so later
 * lookups see the result. The record changes only in the functions that take it as non-const, and
 * the file's choice of provider is written separately by dovrik_providers_save_active().
 */
#include "shell/setup/providers.h"

#include <cstring>

#include "base/url_escape.h"
#include "config/config.h"
#include "config/runtime_config.h"
#include "config/runtime_providers.h"
#include "term/output.h"
#include "term/text_layout.h"

// A view of the process's list, not a copy: fetch it again after a reload instead of keeping it.
std::span<const dovrik_provider_t> dovrik_providers() {
  size_t count;
  const dovrik_provider_t* first = dovrik_runtime_providers(&count);
  return {first, count};
}

// Compares names exactly, with case, and returns a pointer into the list. The name must not be
// null.
const dovrik_provider_t* dovrik_providers_find(const char* name) {
  for (const dovrik_provider_t& provider : dovrik_providers())
    if (strcmp(provider.name, name) == 0) return &provider;
  return nullptr;
}

void dovrik_providers_not_found(FILE* stream, const char* name, const char* hint) {
  const auto all = dovrik_providers();
  const dovrik_provider_t* meant = dovrik_config_provider_suggest(all.data(), all.size(), name);
  // The strings built here are temporaries that live until the call has ended, so their c_str()
  // pointers hold while it prints.
  dovrik_out_printf(stream, "provider '%s' not found%s\n",
                    dovrik_text_line(stream, name, false).c_str(),
                    meant ? (std::string(". Did you mean '") + meant->name + "'?").c_str() : hint);
}

std::string dovrik_providers_key_source(const dovrik_provider_t& provider) {
  char source[96];
  dovrik_config_key_source(&provider, source, sizeof source, nullptr);
  return source;
}

namespace {

// What is sent to a provider that says nothing of a key; "" when there is none either.
const char* inherited_key(const dovrik_provider_t& provider, const dovrik_config_t& config) {
  // Any word of the section's own about keys, even the name of an unset variable, rules out an
  // inherited key.
  if (*provider.api_key || *provider.api_key_env || provider.no_key) return "";
  // The environment's key is looked at before the file's, so with both present the line names
  // OPENAI_API_KEY.
  return *config.said[DOVRIK_ORIGIN_ENVIRONMENT].api_key ? " (sends OPENAI_API_KEY)"
         : *config.said[DOVRIK_ORIGIN_FILE].api_key      ? " (sends the plain api_key)"
                                                         : "";
}

}  // namespace

void dovrik_providers_print(const dovrik_config_t* config) {
  for (const dovrik_provider_t& p : dovrik_providers()) {
    char source[96];
    int available;
    dovrik_config_key_source(&p, source, sizeof source, &available);
    const char* inherited = inherited_key(p, *config);
    const bool active = strcmp(p.name, config->provider) == 0;
    // Only the active line is coloured: red when there is no key available, none is inherited and
    // the section doesn't say that it needs none.
    if (active)
      dovrik_style_put(stdout, available || *inherited || p.no_key ? DOVRIK_STYLE_BOLD_CYAN
                                                                   : DOVRIK_STYLE_BOLD_RED);
    dovrik_out_printf(stdout, "%s%-16s %-32s %-16s %s%s%s\n", active ? "* " : "  ", p.name,
                      *p.api_base ? dovrik_url_shown(p.api_base).c_str() : "(unset)",
                      dovrik_text_line(stdout, p.model, false).c_str(), source, inherited,
                      dovrik_style_reset());
  }
}

const char* dovrik_providers_refusal(const char* name) {
  if (!dovrik_config_provider_name_valid(name))
    return "a provider's name is 1 to 63 letters, digits, '-', '.' and '_'.";
  // The limit counts only for new names. Saving over an existing section adds none, so it stays
  // possible when the list is full.
  if (!dovrik_providers_find(name) && dovrik_providers().size() >= DOVRIK_CONFIG_MAX_PROVIDERS)
    return "there are 16 providers already; remove one first.";
  return nullptr;
}

int dovrik_providers_save(const dovrik_provider_t& provider) {
  const int rc = dovrik_config_save_provider(nullptr, &provider);
  // Reloads after a failure too, so the list follows whatever the file holds now; the caller gets
  // the result of the write.
  dovrik_startup_reload_providers();
  return rc;
}

int dovrik_providers_save_active(const dovrik_config_t* config) {
  return dovrik_run_config_save_key(dovrik_config_key_find("provider"), config);
}

// The record and the file may name different active providers, so each is compared with the name
// and cleared separately. `name` must not point into config->provider or the list, as the one is
// emptied and the other reloaded while it is still needed.
int dovrik_providers_remove(dovrik_config_t* config, const char* name) {
  const int rc = dovrik_config_provider_remove(nullptr, name, false, nullptr);
  dovrik_startup_reload_providers();
  dovrik_config_t stored;
  if (rc != 0 || dovrik_config_load_file(nullptr, &stored) != 0) return rc;
  if (strcmp(config->provider, name) == 0) {
    config->provider[0] = '\0';
    // The removal has changed the file, so the record takes over what the file says now, before
    // dovrik_startup_decide() settles the provider again.
    config->said[DOVRIK_ORIGIN_FILE] = stored.said[DOVRIK_ORIGIN_FILE];
    dovrik_startup_decide(config);
  }
  if (strcmp(stored.provider, name) != 0) return 0;
  stored.provider[0] = '\0';
  // Saves from the file's own copy, so that a different provider in use by the record doesn't
  // become the file's choice.
  return dovrik_providers_save_active(&stored);
}

// Returns 0 without doing anything unless there is exactly one section, the file's active name
// matches none, and neither file nor environment gives an api_base. Adding a second provider
// therefore changes nothing here.
int dovrik_providers_use_first(dovrik_config_t* config) {
  const auto all = dovrik_providers();
  dovrik_config_t stored;
  if (all.size() != 1 || dovrik_config_load_file(nullptr, &stored) != 0 ||
      dovrik_providers_find(stored.provider) || *stored.said[DOVRIK_ORIGIN_FILE].api_base ||
      *config->said[DOVRIK_ORIGIN_ENVIRONMENT].api_base)
    return 0;
  dovrik_providers_use(config, all[0].name);
  const int rc = dovrik_providers_save_active(config);
  if (rc == 0) dovrik_out_printf(stdout, "Active provider → %s\n", all[0].name);
  return rc;
}

// Prints nothing when an address is set, `always` is false and the address doesn't come from the
// project.
void dovrik_providers_tell_target(const dovrik_config_t* config, bool always) {
  if (!*config->api_base) {
    const auto all = dovrik_providers();
    dovrik_out_printf(stdout, "Prompts go nowhere now: %s\n",
                      dovrik_config_why_undecided(config, all.data(), all.size()).c_str());
  } else if (always || config->from.api_base == DOVRIK_ORIGIN_PROJECT) {
    dovrik_out_printf(stdout, "%s go to %s   (%s)\n",
                      always ? "Prompts now" : "In this project prompts",
                      dovrik_text_line(stdout, dovrik_url_shown(config->api_base), false).c_str(),
                      dovrik_config_origin_name(config, "api_base").c_str());
  }
}

bool dovrik_providers_use(dovrik_config_t* config, const char* name) {
  const auto all = dovrik_providers();
  return dovrik_config_use_provider(config, all.data(), all.size(), name) == 0;
}

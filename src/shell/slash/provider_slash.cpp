// /provider: the sections of the configuration file, and which of them the conversation uses.
#include <unistd.h>

#include <cstring>
#include <string>
#include <vector>

#include "base/arena.h"
#include "base/strutils.h"
#include "base/url_escape.h"
#include "config/runtime_config.h"
#include "shell/repl_endpoint.h"
#include "shell/repl_state.h"
#include "shell/setup/provider_probe.h"
#include "shell/setup/provider_wizard.h"
#include "shell/setup/providers.h"
#include "shell/setup/setup_input.h"
#include "shell/setup/setup_presets.h"
#include "shell/slash.h"
#include "term/editor/readline.h"
#include "term/output.h"
#include "term/terminal.h"
#include "term/text_layout.h"

namespace {

// Lists, switches, edits and tests the provider sections. The handler reloads the list, takes the
// first word and looks it up among the verbs; a verb then gets the section that the rest of the
// line names, while a word that is no command is itself taken as a section name. Whatever changes
// the active provider ends in dovrik_slash_endpoint_refresh, so that the conversation follows the
// configuration. Switching and saving are separate steps, which lets a switch hold for the session
// without being written.
dovrik_config_t* config() {
  return dovrik_repl_current->config;
}

// Read from the configuration after a switch, so the messages name the new section's model.
std::string model() {
  return dovrik_text_line(stdout, config()->model, false);
}

void dovrik_slash_provider_list() {
  if (dovrik_providers().empty())
    dovrik_out_puts(stdout, "No providers registered. Run /provider add to create one.\n");
  dovrik_providers_print(config());
}

// Overrides are dropped first, or the command line's values would go on hiding the section's own.
// The refresh comes last because it has to see the finished choice.
void switch_to(const dovrik_provider_t& provider) {
  dovrik_config_drop_overrides(config());
  dovrik_providers_use(config(), provider.name);
  dovrik_slash_endpoint_refresh();
}

// Nothing is saved here, so the choice ends with the session.
void try_out(const dovrik_provider_t& provider) {
  switch_to(provider);
  dovrik_out_printf(stdout,
                    "provider → %s (model=%s)  [session only — use /provider use %s to persist]\n",
                    provider.name, model().c_str(), provider.name);
}

// The switch comes before the save and is not undone when saving fails; the messages tell the user
// which of the two held.
void dovrik_slash_provider_use(const dovrik_provider_t& provider) {
  switch_to(provider);
  if (const int rc = dovrik_providers_save_active(config()); rc == 0)
    dovrik_out_printf(stdout, "Active provider → %s (model=%s) [persisted]\n", provider.name,
                      model().c_str());
  else if (rc == DOVRIK_ERR_CONFIG_PARSE)
    dovrik_out_puts(stdout, "Switched in-memory but config load failed — not persisted.\n");
  else
    dovrik_out_puts(stdout, "Switched in-memory but config save failed.\n");
}

void pick() {
  const auto providers = dovrik_providers();
  // Without sections or without line editing there is nothing to pick with, so the plain list is
  // printed.
  if (providers.empty() || !dovrik_readline_edits()) return dovrik_slash_provider_list();
  // Sized once and never grown: the items keep c_str() pointers into these strings, and a
  // reallocation would leave them dangling.
  std::vector<std::string> texts(providers.size());
  std::vector<dovrik_picker_item_t> items;
  int initial = 0;
  for (size_t i = 0; i < providers.size(); i++) {
    const dovrik_provider_t& p = providers[i];
    const bool active = strcmp(p.name, config()->provider) == 0;
    // The picker opens on the active section, or on the first when none is active.
    if (active) initial = static_cast<int>(i);
    texts[i] = std::string(active ? "(current) " : "") +
               (*p.api_base ? dovrik_url_shown(p.api_base) : "(unset)") + "  " +
               (*p.model ? p.model : "(unset)") + "  " + dovrik_providers_key_source(p);
    items.push_back({p.name, texts[i].c_str(), nullptr, 0, 0});
  }
  const int choice = dovrik_setup_pick("Select a provider", DOVRIK_SETUP_HINT, items, initial,
                                       dovrik_repl_extra_fd());
  // Items were added in the order of the providers, so the choice is an index into both.
  if (choice >= 0) dovrik_slash_provider_use(providers[static_cast<size_t>(choice)]);
  // Below DOVRIK_PICKER_CANCELLED the picker did not run, so the list is printed instead; a plain
  // cancel prints nothing.
  if (choice < DOVRIK_PICKER_CANCELLED) dovrik_slash_provider_list();
}

void add() {
  dovrik_setup_provider_add(config(), dovrik_term_is_tty(STDIN_FILENO), false,
                            dovrik_repl_extra_fd());
  dovrik_slash_endpoint_refresh();  // it may have replaced the active one
}

// Only a successful edit of the active section is applied at once, and being a switch it drops the
// overrides too. Edits to other sections leave the conversation alone.
void edit(const dovrik_provider_t& provider) {
  if (dovrik_setup_provider_edit(config(), provider.name, dovrik_term_is_tty(STDIN_FILENO),
                                 dovrik_repl_extra_fd()) == 0 &&
      strcmp(config()->provider, provider.name) == 0)
    switch_to(provider);
}

void remove(const dovrik_provider_t& provider) {
  // Asked before the removal, because the configuration may no longer name this section
  // afterwards.
  const bool was_active = strcmp(config()->provider, provider.name) == 0;
  if (const int rc = dovrik_providers_remove(config(), provider.name)) {
    dovrik_out_printf(stdout, "remove failed (%d): %s\n", rc, dovrik_config_strerror(rc));
    return;
  }
  dovrik_out_printf(stdout, "Removed [provider %s]\n", provider.name);
  // Removing a section that is not in use leaves the endpoint unchanged, so no refresh is needed.
  if (!was_active) return;
  dovrik_providers_tell_target(config(), true);
  dovrik_slash_endpoint_refresh();
}

void test(const dovrik_provider_t& provider) {
  // The requests go through the probe's own API settings, so testing a section does not switch to
  // it.
  const dovrik_provider_probe_t probe(*config(), provider);
  dovrik_out_printf(stdout, "Testing [provider %s]\n", provider.name);
  probe.print_target(" (NOT SET)");
  const dovrik_arena_scope_t arena;
  dovrik_api_model_list_t list;
  // Any failure ends the test before the capabilities are printed.
  if (const int rc = dovrik_api_list_models(&probe.api, arena, &list)) {
    dovrik_out_printf(stdout, "  /v1/models FAILED (rc=%d, %s)\n", rc, dovrik_probe_strerror(rc));
    return;
  }
  dovrik_out_printf(stdout, "  /v1/models OK — %zu model(s)\n", list.count);
  dovrik_probe_print_some_models(list);
  probe.print_capabilities();
}

void show(const dovrik_provider_t& provider) {
  dovrik_config_provider_show(stdout, &provider);
}

// A verb always gets an existing section; run_verb deals with missing and unknown names before
// calling it.
struct verb_t {
  const char* word;
  void (*run)(const dovrik_provider_t& provider);
  // Set for the verbs that only look, test and show. Those that switch or change a section need
  // its name spelled out.
  bool defaults_to_active = false;
};

// These words win over section names: a section called "test" can't be tried as "/provider test",
// but "/provider use test" reaches it.
constexpr verb_t verbs[] = {{"use", dovrik_slash_provider_use},
                            {"edit", edit},
                            {"remove", remove},
                            {"test", test, true},
                            {"show", show, true}};

void run_verb(const verb_t& verb, const char* name) {
  // With no active provider the name stays empty, the lookup finds nothing and the usage line
  // below is printed.
  if (!*name && verb.defaults_to_active) name = config()->provider;
  // The verb works on a copy, since a reload during its run could take away the entry that found
  // points to. The copy lives until the verb returns.
  if (const dovrik_provider_t* found = dovrik_providers_find(name))
    verb.run(dovrik_provider_t(*found));  // the list is read again after a change
  else if (*name)
    dovrik_providers_not_found(stdout, name);
  else
    dovrik_out_printf(
        stdout, "Usage: /provider %s %s\n", verb.word,
        verb.defaults_to_active ? "[<name>]   (no active provider — pass a name)" : "<name>");
}

int dovrik_slash_cmd_provider(const char* args, void*) {
  dovrik_startup_reload_providers();  // another window may have changed them
  const char* name = args;
  // Takes the first word and moves name on to what follows: "use local" gives the word "use" and
  // leaves "local".
  const std::string word = dovrik_slash_take_word(&name);
  for (const verb_t& verb : verbs) {
    if (word != verb.word) continue;
    run_verb(verb, name);
    return 0;
  }
  // An empty line opens the picker. Whatever matches no word here is tried as a section name,
  // using args in full and not the remainder in name.
  if (word.empty())
    pick();
  else if (word == "list")
    dovrik_slash_provider_list();
  else if (word == "presets")
    dovrik_setup_provider_presets_print(stdout);
  else if (word == "add")
    add();
  else
    run_verb({"", try_out}, args);
  return 0;
}

}  // namespace

// The dropped options in the last help line come from switch_to, so they also go when the active
// section is edited.
DOVRIK_SLASH(provider) = {.name = "provider",
                          .synopsis = "[name]",
                          .description = "Show/change active provider",
                          .help = R"(Manage [provider <name>] sections.

  /provider             Choose the active one from a list
  /provider <name>      Switch for this session only
  /provider use <name>  Switch and save the choice
  /provider list        All sections; "*" marks the active one
  /provider presets     The providers that dovrik knows
  /provider add         Add a section, step by step
  /provider edit <name> Change its address, key or model
  /provider show [name] Print a section, without its key
  /provider test [name] Ask it for its models
  /provider remove <name>
                        Delete a section

A switch drops --api-base, --api-key, --model, --no-tls and --insecure.)",
                          .handler = dovrik_slash_cmd_provider};

/*
 * Asks the user for one provider section, question by question, and writes it to the configuration
 * only after the last answer. Both flows fill a form_t: adding starts from a preset, editing from
 * a copy of the stored section. The questions are chained with &&, so the first one that returns
 * false ends the flow through cancel(), before save() has run. Their order matters: the model list
 * is fetched with the address and credentials just given, and the context limit on offer depends
 * on the model. After saving, the running record takes the section over when it already uses that
 * name or is told to.
 */
#include "shell/setup/provider_wizard.h"

#include <unistd.h>

#include <charconv>
#include <climits>
#include <cstring>
#include <vector>

#include "api/api_capability.h"
#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/strutils.h"
#include "base/url_escape.h"
#include "base/utf8.h"
#include "config/config_check.h"
#include "config/runtime_config.h"
#include "shell/setup/provider_probe.h"
#include "shell/setup/providers.h"
#include "shell/setup/setup_input.h"
#include "shell/setup/setup_presets.h"
#include "term/output.h"

namespace {

constexpr char store_key[] = "Store the key in the config file (api_key)";
constexpr char name_variable[] = "Reference the value at request time via api_key_env";

// Gives false so that a question can explain and end the wizard in one return expression; the
// flow's cancel() then adds its own line.
bool refuse(const char* why) {
  dovrik_out_puts(stderr, why);
  return false;
}

int cancel() {
  dovrik_out_puts(stdout, "Cancelled.\n");
  return -1;
}

// The section that is being filled. Every question returns false when the wizard is to end.
struct form_t {
  const dovrik_config_t* config;
  int extra_fd;
  // A working copy: the process's list and the file keep their old section until save().
  dovrik_provider_t p = {};

  // The items are built in the order of dovrik_setup_presets(), so the picked index also finds the
  // preset. The whole section is assigned here, so this has to come before the questions that
  // change single fields.
  bool ask_preset() {
    std::vector<dovrik_picker_item_t> items;
    for (const dovrik_setup_preset_t& preset : dovrik_setup_presets())
      items.push_back({preset.label, preset.description, nullptr, 0, 0});
    const int choice =
        dovrik_setup_pick("Pick a provider preset", DOVRIK_SETUP_HINT, items, 0, extra_fd);
    if (choice < 0) return false;
    const dovrik_setup_preset_t& preset = dovrik_setup_presets()[static_cast<size_t>(choice)];
    p = dovrik_setup_preset_to_provider(preset);
    dovrik_out_printf(stdout, "\nPreset: %s\n", preset.label);
    if (*preset.key_page) dovrik_out_printf(stdout, "  Get a key: %s\n", preset.key_page);
    return true;
  }

  bool ask_name() {
    const std::string proposed = p.name;
    for (int attempt = 0; attempt < 3; attempt++) {
      // An earlier attempt has overwritten the field; putting the proposal back makes it the
      // bracketed default again.
      dovrik_utf8_copy(p.name, sizeof p.name, proposed);
      if (!dovrik_setup_ask_field("Profile name", "", p.name, extra_fd)) return false;
      if (const char* why = dovrik_providers_refusal(p.name)) {
        dovrik_out_printf(stderr, "Not possible: %s\n", why);
        continue;
      }
      if (!dovrik_providers_find(p.name)) return true;
      const int replace = dovrik_setup_confirm(
          std::string("[provider ") + p.name + "] already exists — replace?", extra_fd);
      // Yes (1) accepts the name and a cancelled question (-1) ends the wizard. No (0) goes round
      // again for another name, which uses up one of the three attempts.
      if (replace != 0) return replace > 0;
    }
    dovrik_out_puts(stdout, "Too many name conflicts — cancelling.\n");
    return false;
  }

  // A refused address is replaced by the one proposed at first, so Enter then accepts that one. An
  // empty field can't be mended by Enter and ends the wizard at once instead of using up the
  // attempts.
  bool ask_address(const char* none) {
    const std::string proposed = p.api_base;
    for (int attempt = 0; attempt < 3; attempt++) {
      if (!dovrik_setup_ask_field("API base URL", none, p.api_base, extra_fd)) return false;
      // A preset for a local server has no_tls set; an https address typed over it must not keep
      // that.
      if (dovrik_config_is_https(p.api_base)) p.no_tls = false;
      if (!*p.api_base) break;
      const std::string why = dovrik_config_doubt("api_base", p.api_base);
      if (why.empty()) return true;
      dovrik_out_printf(stderr, "Not possible: %s.\n", why.c_str());
      dovrik_utf8_copy(p.api_base, sizeof p.api_base, proposed);
    }
    return refuse("API base URL is required.\n");
  }

  // Leaves one credential setting in force: the key replaces any variable name, and an empty key
  // sets no_key, which is how "no auth" is stored.
  bool set_key(const std::string& key) {
    dovrik_utf8_copy(p.api_key, sizeof p.api_key, key);
    p.api_key_env[0] = '\0';
    p.no_key = key.empty();
    return true;
  }

  // Read without echo. Enter alone is accepted too and stores no_key, by way of set_key("").
  bool ask_key() {
    std::string key;
    return dovrik_setup_read_line("API key: ", &key, sizeof p.api_key, false, extra_fd) &&
           set_key(key);
  }

  // "API_KEY" is only shown in the brackets of an empty field. Enter does not store it, so the
  // field stays empty and the wizard ends.
  bool ask_variable() {
    if (!dovrik_setup_ask_field("Env var name", "API_KEY", p.api_key_env, extra_fd)) return false;
    p.api_key[0] = '\0';
    p.no_key = false;
    return *p.api_key_env || refuse("Env var name required.\n");
  }

  bool check_variable() {
    if (dovrik_is_set(getenv(p.api_key_env))) return true;
    dovrik_out_printf(stdout, "\n%s is not currently set in the environment.\n", p.api_key_env);
    static constexpr dovrik_picker_item_t items[] = {
        {"Save section without testing (set the env var later)",
         "The probe is skipped; export the variable before next request", nullptr, '1', 0},
        {"Enter a literal key now (replaces api_key_env)",
         "Stores api_key in the config file; api_key_env is dropped", nullptr, '2', 0}};
    const int choice = dovrik_setup_pick("Env var unset — choose how to proceed",
                                         DOVRIK_SETUP_HINT_NUMBERS, items, 0, extra_fd);
    // Item 0 keeps the variable's name for later. Item 1 goes through set_key(), which empties
    // api_key_env. A negative code from the picker fits neither and gives false.
    return choice == 0 || (choice == 1 && ask_key());
  }

  bool ask_new_credentials() {
    static constexpr dovrik_picker_item_t items[] = {
        {"Enter literal key now", store_key, nullptr, '1', 0},
        {"Use environment variable", name_variable, nullptr, '2', 0},
        {"Skip — no auth needed (local server)", "Send no Authorization header", nullptr, '3', 0}};
    // Preselects the likeliest item. With the groq preset and GROQ_API_KEY set this is 1, the
    // variable; with it unset, 0, a literal key. The local preset names no variable and has
    // no_tls, so it gets 2, no auth.
    const int likely = *p.api_key_env ? dovrik_is_set(getenv(p.api_key_env)) : p.no_tls ? 2 : 0;
    const int choice =
        dovrik_setup_pick("Credential source", DOVRIK_SETUP_HINT_NUMBERS, items, likely, extra_fd);
    if (choice == 1) return ask_variable() && check_variable();
    return choice == 0 ? ask_key() : choice == 2 && set_key("");
  }

  // "Keep existing" returns true without touching api_key, api_key_env or no_key. A negative
  // picker code ends up at choice == 0, which is false, and so cancels the edit.
  bool ask_other_credentials() {
    static constexpr dovrik_picker_item_t items[] = {
        {"Keep existing", "No change to credentials", nullptr, '1', 0},
        {"Enter literal key now (replaces existing)", store_key, nullptr, '2', 0},
        {"Use environment variable", name_variable, nullptr, '3', 0},
        {"Remove credentials (no auth header)",
         "Clear both api_key and api_key_env from this section", nullptr, '4', 0}};
    const int choice =
        dovrik_setup_pick("Credentials", DOVRIK_SETUP_HINT_NUMBERS, items, 0, extra_fd);
    if (choice == 1) return ask_key();
    if (choice == 2) return ask_variable();
    return choice == 3 ? set_key("") : choice == 0;
  }

  // Tries the unsaved section against the server. A failed query or an empty list doesn't end the
  // wizard: the name can still be typed, and so it can after leaving the picker with Esc. Only an
  // interrupt, a cancelled line or an empty name gives false.
  bool choose_model() {
    const dovrik_provider_probe_t probe(*config, p);
    const dovrik_arena_scope_t arena;
    dovrik_api_model_list_t list;
    dovrik_out_printf(stdout, "Querying /v1/models from %s ...\n",
                      dovrik_url_shown(p.api_base).c_str());
    // The request may take a while, so the line has to be on the screen before it starts.
    dovrik_out_flush(stdout);
    const int rc = dovrik_api_list_models(&probe.api, arena, &list);
    // Ctrl-C also makes the request fail; checked first, it ends the wizard instead of being
    // reported as a failed query.
    if (dovrik_is_interrupted()) return false;
    if (rc != 0)
      dovrik_out_printf(stdout,
                        "Model list query failed (%d, %s) — type the model name directly.\n", rc,
                        dovrik_probe_strerror(rc));
    const int choice = list.count == 0 ? -1
                                       : dovrik_probe_pick_model(
                                             list, p.model, "(preset default)",
                                             "↑↓/jk move · Enter select · q/Esc skip", extra_fd);
    if (choice >= 0) dovrik_utf8_copy(p.model, sizeof p.model, list.ids[choice]);
    // The picker's negative result alone would lead on to the typed name; after Ctrl-C there must
    // be no further question.
    if (dovrik_is_interrupted()) return false;
    return choice >= 0 ||
           (dovrik_setup_ask_field("Model name", "(none)", p.model, extra_fd) && *p.model);
  }

  // The number in brackets is the section's own limit, else the one known for the model, else
  // 131072. It is only shown: Enter leaves context_limit as it was, so a section with 0 stays at
  // 0.
  bool ask_context_limit() {
    const int shown =
        p.context_limit > 0 ? p.context_limit : dovrik_api_caps_now(p.model).context_limit ?: 131072;
    std::string answer;
    dovrik_out_puts(stdout, "The model's context window, not the length of its answers:\n");
    if (!dovrik_setup_read_line("Max tokens [" + std::to_string(shown) + "] (0 = auto): ", &answer,
                                64, true, extra_fd))
      return false;
    if (answer.empty()) return true;
    int32_t limit = -1;
    const char* end = answer.data() + answer.size();
    // The whole answer must be a number: "128k" stops at the k and is refused. For "3000000000",
    // which doesn't fit, from_chars leaves limit at -1, so it is refused as well.
    if (std::from_chars(answer.data(), end, limit).ptr != end || limit < 0)
      return refuse("Max tokens must be 0 or a positive integer.\n");
    // The largest int32_t, 2147483647, is stored as 0, like a typed 0.
    p.context_limit = limit == INT32_MAX ? 0 : limit;
    return true;
  }

  int save() const {
    const int rc = dovrik_providers_save(p);
    if (rc != 0)
      dovrik_out_printf(stderr, "Provider save failed: %s\n", dovrik_config_strerror(rc));
    return rc;
  }
};

}  // namespace

// Reloads first, so that ask_name() looks for conflicts in the current sections.
int dovrik_setup_add_provider_flow(dovrik_config_t* config, bool set_active, int extra_fd) {
  dovrik_startup_reload_providers();
  form_t form = {config, extra_fd};
  if (!(form.ask_preset() && form.ask_name() && form.ask_address("(none)") &&
        form.ask_new_credentials() && form.choose_model() && form.ask_context_limit()))
    return cancel();
  if (const int rc = form.save()) return rc;
  const char* name = form.p.name;
  dovrik_out_printf(stdout, "Saved provider [%s] to %s\n", name, dovrik_config_path());
  // Needed even without set_active: if the section just replaced is the one in use, the record
  // would otherwise keep its old settings.
  if (set_active || strcmp(config->provider, name) == 0) dovrik_providers_use(config, name);
  // Without set_active the file's choice changes only if this is the sole provider and nothing
  // else names an address.
  if (!set_active) return dovrik_providers_use_first(config);
  if (dovrik_providers_save_active(config) != 0) {
    dovrik_out_puts(stderr, "Provider section saved but active_provider could not be persisted.\n");
    return -1;
  }
  dovrik_out_printf(stdout, "Active provider → %s\n", name);
  return 0;
}

int dovrik_setup_provider_add(dovrik_config_t* config, bool interactive, bool set_active,
                              int extra_fd) {
  if (!interactive) {
    dovrik_out_puts(stderr,
                    "dovrik provider add: requires an interactive terminal.\n"
                    "  Tip: edit ~/.config/dovrik/config and add a [provider <name>] section "
                    "directly,\n  or run this command from a TTY.\n");
    return -1;
  }
  dovrik_out_puts(stdout, "Add a provider\n\n");
  return dovrik_setup_add_provider_flow(config, set_active, extra_fd);
}

int dovrik_setup_provider_edit(dovrik_config_t* config, const char* name, bool interactive,
                               int extra_fd) {
  dovrik_startup_reload_providers();
  const dovrik_provider_t* stored = dovrik_providers_find(name);
  if (!interactive)
    dovrik_out_puts(stderr, "dovrik provider edit: requires an interactive terminal.\n");
  else if (access(dovrik_config_path(), R_OK) != 0)
    dovrik_out_printf(stderr, "No config file at %s — nothing to edit.\n", dovrik_config_path());
  else if (!stored)
    dovrik_providers_not_found(stderr, name);
  if (!interactive || !stored) return -1;

  // Copies the section, so stored still holds the old model for the comparison below. It points
  // into the list that save() reloads and is not used after that. The name is never asked for, so
  // saving goes to the same section.
  form_t form = {config, extra_fd, *stored};
  dovrik_out_printf(stdout,
                    "Edit [provider %s]\n(Press Enter to keep the bracketed default for any field; "
                    "Esc to cancel)\n\n",
                    name);
  if (!(form.ask_address("(unset)") && form.ask_other_credentials() && form.choose_model()))
    return cancel();
  // Has to come before the question: with 0 the prompt offers the new model's known window or
  // 131072, and Enter leaves the limit at 0 instead of carrying the old number over.
  if (strcmp(form.p.model, stored->model) != 0) form.p.context_limit = 0;  // it was the other's
  if (!form.ask_context_limit()) return cancel();
  if (const int rc = form.save()) return rc;
  if (strcmp(config->provider, form.p.name) == 0) dovrik_providers_use(config, form.p.name);
  dovrik_out_printf(stdout, "Updated [provider %s]\n", form.p.name);
  return 0;
}

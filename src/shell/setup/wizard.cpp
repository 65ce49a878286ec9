/*
 * Asks for the provider, a tool server, the permission mode and other keys in turn, then saves
 * what was changed. dovrik_setup_run leads, and a provider or tool server step that returns false
 * ends the run there. Making a provider active is saved at once. The answers to the later
 * questions go into the config record alone, while their keys gather in a set that is written out
 * after the last question. Cancelling one of these later questions skips it without ending the
 * run.
 */
#include "shell/setup/wizard.h"

#include <cstring>
#include <set>
#include <string>
#include <vector>

#include "base/io_interrupt.h"
#include "base/strutils.h"
#include "config/config.h"
#include "config/runtime_config.h"
#include "shell/setup/mcp_wizard.h"
#include "shell/setup/provider_wizard.h"
#include "shell/setup/providers.h"
#include "shell/setup/setup_input.h"
#include "state/instructions.h"
#include "term/output.h"
#include "term/text_layout.h"

namespace {

using setting_t = const dovrik_config_key_t*;

// A raw string keeps the backslashes at the line ends, so the printed commands can be pasted into
// a shell as they stand.
constexpr char scripted_hint[] =
    R"(dovrik setup: requires a terminal (TTY) for interactive prompts.

For scripted setup, use the non-interactive flag form:
  dovrik provider add --preset openai --api-key-env OPENAI_API_KEY
  dovrik provider add --preset local --api-base http://localhost:11434/v1 \
                       --model llama3.2 --no-tls
  dovrik provider add --name custom --api-base URL --api-key-env VAR \
                       --model MODEL

See 'dovrik provider --help' or 'dovrik setup --help' for all options.
Re-run 'dovrik setup' from a terminal for the interactive wizard.
)";

// Returns false so that a step can tell the user and end the wizard with `return cancel();`.
bool cancel() {
  dovrik_out_puts(stdout, "Cancelled.\n");
  return false;
}

// Turns a result code, with 0 for success, into the true or false that the steps hand on, after
// telling stderr the reason for a failure.
bool saved(int rc) {
  if (rc != 0) dovrik_out_printf(stderr, "Config save failed: %s\n", dovrik_config_strerror(rc));
  return rc == 0;
}

// --- The provider ---

// An index into the providers; their count for a new one.
int pick_provider(const dovrik_config_t* config, int extra_fd) {
  const auto providers = dovrik_providers();
  // Has its full size from the start, because the items keep pointers into these strings, and
  // growing the vector could move them.
  std::vector<std::string> labels(providers.size());
  std::vector<dovrik_picker_item_t> items;
  int initial = 0;
  for (size_t i = 0; i < providers.size(); i++) {
    const dovrik_provider_t& p = providers[i];
    const bool active = strcmp(p.name, config->provider) == 0;
    // The cursor starts on the active provider, or on the first row when no name matches.
    if (active) initial = static_cast<int>(i);
    labels[i] = std::string(p.name) + (active ? "  (active)" : "");
    items.push_back({labels[i].c_str(), *p.model ? p.model : "(unset)", nullptr, 0, 0});
  }
  // This row comes last, so its index equals the number of providers: with three of them it is 3,
  // which set_up_provider compares with its count.
  items.push_back({"[ Add new provider ]", "Pick a preset or Custom", nullptr, 0, 0});
  return dovrik_setup_pick("Which provider?", "↑↓/jk move · Enter · q/Esc cancel", items, initial,
                           extra_fd);
}

// True when a provider was added, edited or made active. False ends the whole wizard, whether by
// cancelling or by a failed save.
bool set_up_provider(dovrik_config_t* config, int extra_fd) {
  dovrik_startup_reload_providers();
  const int count = static_cast<int>(dovrik_providers().size());
  // Without providers there is nothing to pick: choice and count are both 0, which leads straight
  // to adding one. The count is taken after the reload, from the list that pick_provider shows.
  const int choice = count == 0 ? 0 : pick_provider(config, extra_fd);
  if (choice < 0) return cancel();
  if (choice == count) return dovrik_setup_add_provider_flow(config, true, extra_fd) == 0;

  static constexpr dovrik_picker_item_t actions[] = {
      {"Edit settings", "Update URL, credentials, or model", nullptr, '1', 0},
      {"Set as active", "Make this the active provider without editing", nullptr, '2', 0}};
  // A copy, so the name does not hang on the list entry while the calls below work on the
  // providers.
  const std::string name = dovrik_providers()[static_cast<size_t>(choice)].name;
  const int action =
      name == config->provider
          ? 0
          : dovrik_setup_pick(("What do you want to do with '" + name + "'?").c_str(),
                              DOVRIK_SETUP_HINT_NUMBERS, actions, 0, extra_fd);
  if (action < 0) return cancel();
  if (action == 0) return dovrik_setup_provider_edit(config, name.c_str(), true, extra_fd) == 0;
  dovrik_providers_use(config, name.c_str());
  if (!saved(dovrik_providers_save_active(config))) return false;
  dovrik_out_printf(stdout, "Active provider → %s\n", name.c_str());
  return true;
}

// --- Other keys. Each question returns whether the key was set. ---

std::string value_of(setting_t key, const dovrik_config_t* config) {
  // The text made here serves as the label in the list, as the present value in a question and,
  // for endpoint keys, as what is saved.
  char value[512];
  dovrik_config_format_value(key, config, 1, value, sizeof value);
  return value;
}

// The index of the row is the mode that gets stored, so the rows must keep the order of the mode
// numbers: "plan", the fifth, stores 4. Cancelling leaves the mode as it was.
bool dovrik_setup_pick_permission_mode(dovrik_config_t* config, int extra_fd) {
  static constexpr dovrik_picker_item_t modes[] = {
      {"ask", "Always ask before executing tools (recommended)", nullptr, '1', 0},
      {"allow", "Auto-approve all tool execution", nullptr, '2', 0},
      {"deny", "Deny all tool execution", nullptr, '3', 0},
      {"bypass", "Skip permission checks entirely (--yes equivalent)", nullptr, '4', 0},
      {"plan", "Plan mode: reject all non-read-only tools", nullptr, '5', 0}};
  const int choice = dovrik_setup_pick("Select permission mode", DOVRIK_SETUP_HINT_NUMBERS, modes,
                                       config->permission_mode, extra_fd);
  if (choice >= 0) config->permission_mode = choice;
  return choice >= 0;
}

// The type of the key decides the form of the question: the list of modes, true or false, or a
// line of text. A true result makes edit_behaviour mark the key for saving.
bool ask_value(setting_t key, dovrik_config_t* config, int extra_fd) {
  if (key->type == DOVRIK_CONFIG_PERM_MODE)
    return dovrik_setup_pick_permission_mode(config, extra_fd);
  const std::string present = value_of(key, config);
  if (key->type == DOVRIK_CONFIG_BOOL) {
    static constexpr dovrik_picker_item_t words[] = {{"true", nullptr, nullptr, 0, 0},
                                                     {"false", nullptr, nullptr, 0, 0}};
    // The comparison gives the starting row: 0 for "true", 1 for anything else. The label of the
    // chosen row is then itself the value to set.
    const int choice =
        dovrik_setup_pick(key->name, "↑↓/jk · Enter · Esc", words, present != "true", extra_fd);
    return choice >= 0 && dovrik_config_set_value(key, config, words[choice].label) == 0;
  }
  // Shortened for the prompt alone. An empty answer returns false below and keeps the full value,
  // so the shortened text is never stored.
  const std::string shown =
      present.empty() ? "(unset)" : dovrik_text_fit(stdout, present, false, 60);
  std::string answer;
  if (!dovrik_setup_read_line(key->name + (" [" + shown + "]: "), &answer, 4200, true, extra_fd) ||
      answer.empty())
    return false;
  if (dovrik_config_set_value(key, config, answer.c_str()) == 0) return true;
  dovrik_out_printf(stdout, "  Invalid value for %s — ignored.\n", key->name);
  return false;
}

// Shows the list again after each question until the user leaves it. It changes the record and
// notes the keys; saving is left to dovrik_setup_run.
void edit_behaviour(dovrik_config_t* config, int extra_fd, std::set<setting_t>* changed) {
  size_t count;
  const setting_t table = dovrik_config_keys(&count);
  // Endpoint keys stay in the list only if they are integers, and keys with provider scope are
  // left out whatever their type.
  std::vector<setting_t> keys;
  // Address, key, model and TLS were the questions before.
  for (setting_t key = table; key != table + count; key++)
    if ((!dovrik_config_is_endpoint_key(key->name) || key->type == DOVRIK_CONFIG_INT) &&
        key->scope != DOVRIK_CONFIG_PROVIDER)
      keys.push_back(key);
  // The choice outlives each pass, so the list opens again on the row just edited. The labels are
  // built anew to show its new value.
  for (int choice = 0;;) {
    std::vector<std::string> labels(keys.size());
    std::vector<dovrik_picker_item_t> items;
    for (size_t i = 0; i < keys.size(); i++) {
      labels[i] = keys[i]->name;
      // Pads short names so that the equals signs line up: a name of 10 characters gets 16 blanks.
      // Taking the maximum keeps resize from cutting a name longer than 26.
      labels[i].resize(std::max<size_t>(26, labels[i].size()), ' ');
      labels[i] += " = " + value_of(keys[i], config);
      items.push_back({labels[i].c_str(), keys[i]->description, nullptr, 0, 0});
    }
    items.push_back({"[ Done — save and exit ]", nullptr, nullptr, 0, 0});
    choice =
        dovrik_setup_pick("Configure dovrik behavior",
                          "Enter to edit · q/Esc/Done to save and exit", items, choice, extra_fd);
    // Esc and the last row leave in the same way, and neither takes back an edit.
    if (choice < 0 || choice == static_cast<int>(keys.size())) return;
    const setting_t key = keys[static_cast<size_t>(choice)];
    // A set, so a key edited twice is saved once, with the value it has at the end.
    if (ask_value(key, config, extra_fd)) changed->insert(key);
  }
}

// "No" lets the wizard go on, cancelling ends it. What comes of adding the server has no influence
// on the steps that follow.
bool offer_tool_server(int extra_fd) {
  const int wanted = dovrik_setup_confirm("Configure an MCP server now?", extra_fd);
  if (wanted < 0) return cancel();
  if (wanted) dovrik_setup_mcp_add(1, extra_fd);
  return true;
}

}  // namespace

void dovrik_setup_run(dovrik_config_t* config, bool interactive, bool first_run, int extra_fd) {
  if (!interactive) return dovrik_out_puts(stderr, scripted_hint);
  dovrik_out_puts(stdout, first_run ? "dovrik initial setup\n\n" : "dovrik setup\n\n");
  if (!set_up_provider(config, extra_fd) || !offer_tool_server(extra_fd)) return;

  std::set<setting_t> changed;
  if (first_run && dovrik_setup_pick_permission_mode(config, extra_fd))
    changed.insert(dovrik_config_key_find("permission_mode"));
  // On a first run this is asked only if a permission mode was chosen. Cancelling counts as "no"
  // here, so a mode already chosen is still saved below.
  if ((!first_run || !changed.empty()) &&
      dovrik_setup_confirm("Configure dovrik behavior (gate timeouts, hooks, instructions, UI)?",
                           extra_fd) > 0)
    edit_behaviour(config, extra_fd, &changed);
  const dovrik_config_t chosen = *config;  // what a provider has of its own is read anew each time
  // Values come from the copy, because saving an endpoint key works on `config` itself. The first
  // failure ends the run, and keys saved before it stay saved.
  for (const setting_t key : changed)
    if (!saved(dovrik_config_is_endpoint_key(key->name)
                   ? dovrik_config_set_and_save(nullptr, config, key->name,
                                                value_of(key, &chosen).c_str())
                   : dovrik_run_config_save_key(key, &chosen)))
      return;
  dovrik_startup_reload_providers();

  // The message names a path below the home directory, so HOME is checked first. A result of 0 or
  // less prints nothing.
  if (dovrik_is_set(getenv("HOME")) && dovrik_instructions_init_global(nullptr) > 0)
    dovrik_out_puts(stdout,
                    "Created ~/.config/dovrik/instructions/, agents/, memories/, skills/ — see "
                    "README.md for the templates.\n");
  if (first_run && !dovrik_is_interrupted())
    dovrik_out_puts(stdout, "\nSetup complete. Type a question to start, or /help for commands.\n");
}

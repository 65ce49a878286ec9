// /config: single keys of the configuration, in the running conversation and in the file.
#include <cerrno>
#include <cstring>
#include <span>
#include <string>
#include <string_view>

#include "base/strutils.h"
#include "config/config.h"
#include "config/config_check.h"
#include "config/runtime_config.h"
#include "shell/repl_endpoint.h"
#include "shell/repl_state.h"
#include "shell/setup/providers.h"
#include "shell/slash.h"
#include "term/output.h"
#include "term/text_layout.h"

namespace {

using setting_t = const dovrik_config_key_t*;

dovrik_config_t* config() {
  return dovrik_repl_current->config;
}

// The count is filled in by the call, so the call must come before the span is built. The span
// views the table itself, which lets callers pass on the address of an element as a setting_t.
std::span<const dovrik_config_key_t> all_keys() {
  size_t count;
  const setting_t first = dovrik_config_keys(&count);
  return {first, count};
}

// Returns a string of its own, so the result outlives the buffer on the stack and can be used
// inside a printf argument through c_str().
std::string value_of(setting_t key) {
  char value[4 * 4096];  // each byte of the longest value may show as four
  dovrik_config_format_value(key, config(), 1, value, sizeof value);
  return value;
}

// Gives an empty string for keys that act at once, so the caller can print the result without a
// test. The name "instructions" matters only within the NEXT_START scope.
const char* note_for(setting_t key) {
  if (key->scope == DOVRIK_CONFIG_NEXT_SESSION_END) return "   (runs on next session exit)";
  if (key->scope != DOVRIK_CONFIG_NEXT_START) return "";
  return strcmp(key->name, "instructions") == 0
             ? "   (takes effect on next dovrik start — system prompt is built once at startup)"
             : "   (takes effect on next dovrik start)";
}

// Saves a key that was changed in the record, and lets it act.
void dovrik_slash_config_report(setting_t key, const char* verb) {
  // Expects the new value to be in the record already, since the save and the printed value both
  // come from there. A failed save doesn't take the value out of the record again.
  if (dovrik_run_config_save_key(key, config()) != 0)
    dovrik_out_puts(stdout, "save failed\n");
  else
    dovrik_out_printf(stdout, "%s: %s = %s%s\n", verb, key->name, value_of(key).c_str(),
                      note_for(key));
  // This test stands outside the branch above, so a key of this scope acts in the running session
  // even if the file could not be written.
  if (key->scope == DOVRIK_CONFIG_REBUILD_API) dovrik_slash_endpoint_refresh();
}

// After a change of a key that the active provider has of its own.
void report_endpoint(setting_t key, const char* verb, int rc) {
  // Here the change and the save have already been tried, and rc is their result.
  if (rc != 0) {
    // These three codes mean that the value itself was turned down; other codes get the text of
    // dovrik_config_strerror.
    const bool refused = rc == -EINVAL || rc == -ERANGE || rc == -ENAMETOOLONG;
    dovrik_out_printf(stdout, "save failed: %s\n",
                      refused ? "(invalid value)" : dovrik_config_strerror(rc));
    return;
  }
  // The providers are loaded again before the endpoint is refreshed, and both come before
  // value_of, so the line printed shows the value after the reload. On failure the return above
  // skips all of this.
  dovrik_startup_reload_providers();
  dovrik_slash_endpoint_refresh();
  dovrik_out_printf(stdout, "%s: %s = %s", verb, key->name, value_of(key).c_str());
  if (dovrik_providers_find(config()->provider))
    dovrik_out_printf(stdout, "   (in [provider %s])", config()->provider);
  dovrik_out_putc(stdout, '\n');
}

// The order of the tests matters: api_key and the provider key are turned away before anything is
// changed, then the doubts about the value are heard, and only then is the record touched. The
// api_key branch doesn't repeat the value on the screen.
void set(setting_t key, const char* value) {
  // This one-line form is for messages only; the checks and the setters get the value as it was
  // typed.
  const std::string shown = dovrik_text_line(stdout, value, false);
  // For a key that is no endpoint key, the dovrik_config_set_value inside the condition below is
  // what changes the record, and dovrik_slash_config_report then saves it. An endpoint key goes to
  // dovrik_config_set_and_save instead; one of integer type passes both, so a bad number gets the
  // message that lists the permitted values.
  const bool is_endpoint = dovrik_config_is_endpoint_key(key->name);
  if (strcmp(key->name, "api_key") == 0)
    dovrik_out_puts(stdout,
                    "Refusing to set api_key in REPL (would leak to scrollback).\n"
                    "Use:  dovrik setup                          (interactive, no echo)\n"
                    "      dovrik config set api_key <token>     (writes to file directly)\n"
                    "      or set OPENAI_API_KEY env var and restart.\n");
  else if (key->scope == DOVRIK_CONFIG_PROVIDER)
    dovrik_out_printf(stdout,
                      "Use /provider %s   (sets active provider and applies its endpoint/key/model "
                      "in this session).\n",
                      shown.c_str());
  else if (const std::string doubt = dovrik_config_doubt(key->name, value); !doubt.empty())
    dovrik_out_printf(stdout, "Not saved: %s\n", doubt.c_str());
  else if ((!is_endpoint || key->type == DOVRIK_CONFIG_INT) &&
           dovrik_config_set_value(key, config(), value) != 0)
    dovrik_out_printf(stdout, "Invalid value for %s: %s  (it takes %s)\n", key->name, shown.c_str(),
                      dovrik_config_values(key).c_str());
  else if (is_endpoint)
    report_endpoint(key, "saved", dovrik_config_set_and_save(nullptr, config(), key->name, value));
  else
    dovrik_slash_config_report(key, "saved");
}

// Follows the same split as set: the provider key gets advice only, endpoint keys are reset and
// saved in one call, and the others go through the record.
void unset(setting_t key) {
  if (key->scope == DOVRIK_CONFIG_PROVIDER) {
    dovrik_out_puts(stdout,
                    "Use:  dovrik config unset provider   (then restart dovrik to fall back to "
                    "global api_base/api_key/model).\n");
  } else if (dovrik_config_is_endpoint_key(key->name)) {
    report_endpoint(key, "reset", dovrik_config_reset_and_save(nullptr, config(), key->name));
  } else {
    // The reset has to come first, because the report saves and prints whatever the record holds.
    dovrik_config_reset_value(key, config());
    dovrik_slash_config_report(key, "reset");
  }
}

int dovrik_slash_cmd_config(const char* rest, void*) {
  // Each call takes a word off rest, and the verb is taken before the name. After "set model a b"
  // the verb is "set", the name is "model", and what remains, both words of it, is the value.
  const std::string verb = dovrik_slash_take_word(&rest), name = dovrik_slash_take_word(&rest);
  // The lookup runs even for an empty name or for a verb that needs no key; the null it may give
  // is tested further down, before the key is used.
  const setting_t key = dovrik_config_key_find(name.c_str());
  if (verb.empty() || verb == "list") {
    for (const auto& each : all_keys())
      dovrik_out_printf(stdout, "%-25s = %s\n", each.name, value_of(&each).c_str());
  } else if (verb == "keys") {
    for (const auto& each : all_keys()) dovrik_out_printf(stdout, "%s\n", each.name);
  } else if (verb != "get" && verb != "set" && verb != "unset") {
    // Past this branch the verb is get, set or unset, which is why the last else can stand for
    // unset without a test.
    dovrik_out_puts(stdout, "Usage: /config [list|keys|get <key>|set <key> <value>|unset <key>]\n");
  } else if (name.empty() || (verb == "set" && !*rest)) {
    // For set an empty remainder counts as a missing value, so "/config set model" prints the
    // usage and does not store an empty text.
    dovrik_out_printf(stdout, "Usage: /config %s <key>%s\n", verb.c_str(),
                      verb == "set" ? " <value>" : "");
  } else if (!key) {
    // The name is what the user typed, so it is made into a single line before it is printed.
    dovrik_out_printf(stdout, "Unknown key: %s%s\n", dovrik_text_line(stdout, name, false).c_str(),
                      dovrik_config_key_hint(name, rest).c_str());
  } else if (verb == "get") {
    dovrik_out_printf(stdout, "%s\n", value_of(key).c_str());
  } else if (verb == "set") {
    set(key, rest);
  } else {
    unset(key);
  }
  return 0;
}

}  // namespace

DOVRIK_SLASH(config) = {.name = "config",
                        .synopsis = "[get|set|unset|list|keys] [key] [val]",
                        .description = "Get/set config keys",
                        .help = R"(Read/write the config file.

  /config [list]        All keys with the values in effect
  /config keys          Their names alone
  /config get <key>     One value
  /config set <key> <value>
                        Change and save one key
  /config unset <key>   Put its default back

Keys that act only later say so.  For the API key use /setup.)",
                        .handler = dovrik_slash_cmd_config};

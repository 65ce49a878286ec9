// The subcommands config, model and api-base: the configuration from a shell.
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string>

#include "cli/startup.h"
#include "cli/subcmd.h"
#include "config/config.h"
#include "config/config_check.h"
#include "config/runtime_config.h"
#include "shell/setup/providers.h"

namespace {

// Scripts can tell a wrong word (2) from a file that could not be written (70) or read (78), so
// these numbers are part of the interface; the test checks 2 and 70.
constexpr int usage_error = 2, save_failed = 70, load_failed = 78;
// An escape byte 0x1b, for example, is shown as the four characters \x1b, so 4096 bytes may need
// 16384.
constexpr size_t value_size = 4 * 4096;  // each byte of the longest value may show as four

// Codes that blame the value rather than the file. report_save turns them into a usage error and
// any other failure into save_failed.
bool is_refusal(int rc) {
  return rc == -EINVAL || rc == -ERANGE || rc == -ENAMETOOLONG;
}

// The active section, or null when the plain keys hold.
const char* active_provider(const dovrik_config_t* config) {
  return dovrik_providers_find(config->provider) ? config->provider : nullptr;
}

// The format must hold exactly two string places, first the name and then the value. If the value
// can't be formatted, nothing is printed.
void print_value(const char* format, const dovrik_config_key_t* key,
                 const dovrik_config_t* config) {
  char value[value_size];
  if (dovrik_config_format_value(key, config, 1, value, sizeof(value)) == 0)
    printf(format, key->name, value);
}

// A file that does not exist is no failure: the callers go on with what the load has left in their
// configuration, so the first `config set` can work in an empty home.
int report_load(int rc) {
  if (rc == 0 || rc == DOVRIK_ERR_CONFIG_NOT_FOUND) return 0;
  fprintf(stderr, "dovrik config: load failed: %s\n", dovrik_config_strerror(rc));
  return load_failed;
}

int report_save(const char* command, int rc, const dovrik_config_key_t* key, const char* value) {
  if (rc == 0) return 0;
  if (is_refusal(rc)) {
    // A refused value is repeated to the user, but a sensitive one only as ***, so that a mistyped
    // key does not end up in a terminal log.
    fprintf(stderr, "dovrik %s: invalid value for %s: %s; it takes %s\n", command, key->name,
            key->sensitive ? "***" : value, dovrik_config_values(key).c_str());
    return usage_error;
  }
  fprintf(stderr, "dovrik %s: save failed: %s\n", command, dovrik_config_strerror(rc));
  return save_failed;
}

int save_endpoint(const char* command, const dovrik_config_key_t* key, const char* value,
                  dovrik_config_t* config) {
  // The doubt is asked for before anything is written, so a dubious value leaves both the file and
  // the running configuration as they were.
  if (const std::string doubt = dovrik_config_doubt(key->name, value); !doubt.empty()) {
    fprintf(stderr, "dovrik %s: not saved: %s\n", command, doubt.c_str());
    return usage_error;
  }
  return report_save(command, dovrik_config_set_and_save(nullptr, config, key->name, value), key,
                     value);
}

// What the files say, with everything that the project asks for, but the endpoint that prompts
// really go to.
int load_to_show(const dovrik_config_t& running, dovrik_config_t* config) {
  if (const int code = report_load(dovrik_config_load(nullptr, config)); code != 0) return code;
  // The wishes of the project are applied to this local copy only, so get and list show them while
  // no save can pick them up.
  dovrik_config_project_t held;
  if (dovrik_config_project_pending(config, &held)) dovrik_config_project_apply(&held, config);
  // dovrik_startup_decide may put another provider into the field, so the name is kept and put
  // back. It came from the same array, so the strcpy fits.
  const std::string active = config->provider;
  dovrik_startup_decide(config);
  strcpy(config->provider, active.c_str());  // what the file says, not which one is meant
  size_t count;
  const dovrik_config_key_t* keys = dovrik_config_keys(&count);
  // Endpoint keys are taken from the running configuration, whatever the file says, so that get
  // agrees with where a prompt would go.
  for (size_t i = 0; i < count; i++)
    if (dovrik_config_is_endpoint_key(keys[i].name))
      dovrik_config_copy_value(&keys[i], config, &running);
  return 0;
}

int get(const dovrik_config_key_t* key, const dovrik_config_t& running) {
  dovrik_config_t config;
  if (const int code = load_to_show(running, &config); code != 0) return code;
  char value[value_size];
  dovrik_config_format_value(key, &config, 1, value, sizeof(value));
  puts(value);
  return 0;
}

int list(const dovrik_config_t& running) {
  dovrik_config_t config;
  if (const int code = load_to_show(running, &config); code != 0) return code;
  size_t count;
  const dovrik_config_key_t* keys = dovrik_config_keys(&count);
  for (size_t i = 0; i < count; i++) print_value("%-25s = %s\n", &keys[i], &config);
  return 0;
}

// A saved value of the endpoint that does not act here.
void tell_overruled(const dovrik_config_key_t* key) {
  // Works out the configuration anew, as a start without options would, and asks where the key now
  // comes from. If the environment sets the model, `dovrik model b` still saves b, and this line
  // then says what wins over it. Keys that aren't strings, such as a numeric limit, get no notice.
  dovrik_config_t next;
  dovrik_startup_configure(&next, nullptr);
  const dovrik_origin_t origin = dovrik_config_origin(&next, key->name);
  if (key->type == DOVRIK_CONFIG_STRING &&
      (origin == DOVRIK_ORIGIN_PROJECT || origin == DOVRIK_ORIGIN_ENVIRONMENT))
    printf("but here %s comes first\n", dovrik_config_origin_name(&next, key->name).c_str());
}

int set(const dovrik_config_key_t* key, const char* value, dovrik_config_t* config) {
  if (dovrik_config_is_endpoint_key(key->name)) {
    if (const int code = save_endpoint("config", key, value, config); code != 0) return code;
    const char* provider = active_provider(config);
    // With an active provider the line is left open, and the next statement completes it: "saved:
    // model = b   (in [provider p])".
    print_value(provider ? "saved: %s = %s   " : "saved: %s = %s\n", key, config);
    if (provider) printf("(in [provider %s])\n", provider);
    tell_overruled(key);
    return 0;
  }
  // Other keys start from a fresh load of the file alone. The running configuration may also hold
  // values from the environment or the project, and saving from it could write those into the
  // user's file.
  dovrik_config_t fresh;
  if (const int code = report_load(dovrik_config_load_file(nullptr, &fresh)); code != 0)
    return code;
  // The name of a provider must have a section, but an empty value passes, as it means that none
  // is chosen.
  if (key->scope == DOVRIK_CONFIG_PROVIDER && *value && !dovrik_providers_find(value)) {
    dovrik_providers_not_found(stderr, value, ". Run `dovrik provider list`.");
    return usage_error;
  }
  // The value is tried on the copy first, so a refused one never gets as far as the file.
  int rc = dovrik_config_set_value(key, &fresh, value);
  if (rc == 0) rc = dovrik_run_config_save_key(key, &fresh);
  if (const int code = report_save("config", rc, key, value); code != 0) return code;
  print_value("saved: %s = %s\n", key, &fresh);
  return 0;
}

int unset(const dovrik_config_key_t* key, dovrik_config_t* config) {
  dovrik_config_t fresh;
  if (const int code = report_load(dovrik_config_load_file(nullptr, &fresh)); code != 0)
    return code;
  dovrik_config_reset_value(key, &fresh);
  // An endpoint key is reset through the running configuration, which knows the active section.
  // The reset copy in fresh then serves only for the message, so the line shows the built-in
  // default even if a plain key of that name remains above the sections.
  const int rc = dovrik_config_is_endpoint_key(key->name)
                     ? dovrik_config_reset_and_save(nullptr, config, key->name)
                     : dovrik_run_config_save_key(key, &fresh);
  if (const int code = report_save("config", rc, key, ""); code != 0) return code;
  print_value("reset: %s = %s\n", key, &fresh);
  return 0;
}

int run_config(const dovrik_subcmd_call_t& call) {
  // Counts the words after the subcommand, the verb included: `dovrik config set model b` has argc
  // 5 and index 1, which makes 3. The lambda compares the count first, so the verb is looked at
  // only if there is one.
  const int words = call.argc - call.index - 1;
  const auto is = [&](const char* verb, int count) {
    return words == count && strcmp(call.word(1), verb) == 0;
  };
  if (is("list", 1)) return list(*call.config);
  if (is("keys", 1)) {
    size_t count;
    const dovrik_config_key_t* keys = dovrik_config_keys(&count);
    for (size_t i = 0; i < count; i++) puts(keys[i].name);
    return 0;
  }
  if (!is("get", 2) && !is("set", 3) && !is("unset", 2)) {
    fputs(
        "Usage: dovrik config get <key>\n       dovrik config set <key> <value>\n"
        "       dovrik config unset <key>\n       dovrik config list\n       dovrik config keys\n",
        stderr);
    return usage_error;
  }
  const dovrik_config_key_t* key = dovrik_config_key_find(call.word(2));
  if (!key) {
    // The third word exists only for set; for get and unset the hint receives an empty string
    // instead of null.
    fprintf(stderr, "dovrik config: unknown key: %s%s\n", call.word(2),
            dovrik_config_key_hint(call.word(2), call.word(3) ?: "").c_str());
    return usage_error;
  }
  if (is("get", 2)) return get(key, *call.config);
  // With get dealt with, three words can only be set and two only unset.
  return words == 3 ? set(key, call.word(3), call.config) : unset(key, call.config);
}

// model and api-base: shows or sets one endpoint key, which `unset` stands for when it is empty.
int run_endpoint(const dovrik_subcmd_call_t& call, const char* name, const char* unset) {
  // Messages use the word as it was typed, api-base, while the key in the file is spelled
  // api_base.
  const char* command = call.argv[call.index];
  const char* value = call.word(1);
  if (call.word(2)) {
    fprintf(stderr, "dovrik %s: unexpected argument: %s\n", command, call.word(2));
    return usage_error;
  }
  const dovrik_config_key_t* key = dovrik_config_key_find(name);
  if (value) {
    if (const int code = save_endpoint(command, key, value, call.config); code != 0) return code;
  }
  // Read after the save, from the configuration that the save has updated, so the output shows
  // what is now in force there and not merely the argument.
  char shown[value_size];
  dovrik_config_format_value(key, call.config, 1, shown, sizeof(shown));
  if (!*shown) snprintf(shown, sizeof(shown), "%s", unset);
  const char* provider = active_provider(call.config);
  if (!value) {
    // Relies on the order of the origins: everything up to the file counts as global, and what
    // ranks above it, like a provider's section, is named, as in "b   (from [provider p])".
    const bool is_plain = dovrik_config_origin(call.config, name) <= DOVRIK_ORIGIN_FILE;
    const std::string origin = dovrik_config_origin_name(call.config, name);
    printf("%s   (%s)\n", shown, is_plain ? "global" : ("from " + origin).c_str());
    return 0;
  }
  if (provider)
    printf("%s = %s   (saved to [provider %s])\n", name, shown, provider);
  else
    printf("%s = %s   (saved)\n", name, shown);
  tell_overruled(key);
  return 0;
}

int run_model(const dovrik_subcmd_call_t& call) {
  return run_endpoint(call, "model", "(unset)");
}

int run_api_base(const dovrik_subcmd_call_t& call) {
  // Runs zero times if no address is given. The byte is unsigned so that those from 0x80 up don't
  // turn negative and look like control characters; a tab, 0x09, is refused with exit code 2
  // before anything is saved.
  for (const char* c = call.word(1); c && *c; c++) {
    const unsigned char byte = *c;
    if (byte >= 0x20 && byte != 0x7f) continue;
    fprintf(stderr, "api-base contains a control character (0x%02x).\n", byte);
    return usage_error;
  }
  return run_endpoint(call, "api_base", DOVRIK_DEFAULT_API_BASE);
}

}  // namespace

DOVRIK_SUBCMD(config) = {.name = "config",
                         .help = R"(Usage: %s config <verb> [key] [value]

Verbs:
  list                    Print all keys = values (api_key masked)
  keys                    Print just the key names
  get <key>               Print one key's value
  set <key> <value>       Update one key
  unset <key>             Restore the built-in default

Examples:
  %s config list
  %s config set timeout_ms 600000
  %s config set permission_mode plan
  %s config set parallel true
  %s config unset hook_pre_tool_use
  %s config set parallel false

Permission rules (permission.<tool>.<pattern>) are managed by
direct editing of ~/.config/dovrik/config.  When a provider is
active, api_base/api_key/model writes go to the [provider X]
section, not the global keys.
)",
                         .run = run_config,
                         .takes_args = true};

DOVRIK_SUBCMD(model) = {.name = "model",
                        .help = R"(Usage: %s model [name]
  No arg : print the effective model (active provider, else global).
  With name: set on the active provider, falling back to the
             global key when no provider is active.
)",
                        .run = run_model,
                        .takes_args = true};

// An identifier can't contain a hyphen, so the word that users type stands in .name.
DOVRIK_SUBCMD(api_base) = {.name = "api-base",
                           .help = R"(Usage: %s api-base [url]
  No arg : print the effective api_base URL.
  With url: set on the active provider, falling back to the
            global key when no provider is active.
)",
                           .run = run_api_base,
                           .takes_args = true};

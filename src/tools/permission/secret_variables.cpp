/*
 * Picks the variables to withhold, by what their names sound like, by being named in the
 * configuration as holders of a key, or by holding such a key under another name. own_secrets()
 * collects the configured names and passes the keys to dovrik_config_say_key(). Both callers run
 * it before they ask dovrik_config_holds_key() about a value, and that order must stay.
 */
#include "tools/permission/secret_variables.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <iterator>

#include "config/config_endpoint.h"
#include "config/config_provider.h"
#include "tools/tool_output.h"

namespace {

using text_t = std::string_view;
using words_t = std::vector<std::string>;

// Those that none of the words below gives away.
constexpr text_t secret_names[] = {"OPENAI_ORG_ID", "OPENAI_ORGANIZATION", "AWS_ACCESS_KEY_ID",
                                   "AZURE_OPENAI_KEY"};

template <class Names>
bool is_in(text_t name, const Names& names) {
  return std::find(std::begin(names), std::end(names), name) != std::end(names);
}

bool has(text_t name, std::initializer_list<text_t> parts) {
  return std::any_of(parts.begin(), parts.end(),
                     [&](text_t part) { return name.find(part) != name.npos; });
}

// The variables that hold a provider's key or the mirror's password, whatever they are called.
// Their values are as secret elsewhere.
words_t own_secrets() {
  words_t names = {"DOVRIK_WEB_PASS", getenv("DOVRIK_WEB_PASS_ENV") ?: ""};
  std::vector<dovrik_provider_t> providers(DOVRIK_CONFIG_MAX_PROVIDERS);
  // Goes in as the room there is and comes back as the number loaded. On failure just the names of
  // the mirror's password are left.
  size_t count = providers.size();
  if (dovrik_config_load_providers(nullptr, providers.data(), &count) != 0) count = 0;
  dovrik_endpoint_t said;
  for (size_t i = 0; i < count; i++) {
    names.emplace_back(providers[i].api_key_env);
    dovrik_config_say_key(&said, providers[i].api_key);
  }
  for (const std::string& name : names) dovrik_config_say_key(&said, getenv(name.c_str()) ?: "");
  return names;
}

bool sounds_secret(text_t name) {
  return is_in(name, secret_names) ||
         has(name, {"TOKEN", "SECRET", "PASSWORD", "PASSWD", "PASSPHRASE", "API_KEY", "PRIVATE_KEY",
                    "CREDENTIAL", "BEARER", "OAUTH", "MNEMONIC"});
}

// A program that logs in gets GITHUB_TOKEN, which sounds secret but has none of the three parts,
// while OPENAI_API_KEY stays blocked. The two prefixes are blocked either way.
bool is_blocked(text_t name, bool logs_in = false) {
  if (name.starts_with("DOVRIK_") || name.starts_with("LD_")) return true;
  return sounds_secret(name) && (!logs_in || has(name, {"API_KEY", "OPENAI", "ANTHROPIC"}));
}

}  // namespace

bool dovrik_bash_env_passthrough() {
  // Read once: a later change of the variable has no effect in this process.
  static const bool on = dovrik_tools_switched_on("DOVRIK_BASH_ENV_PASSTHROUGH");
  return on;
}

std::vector<std::string> dovrik_withheld_variables(bool logs_in) {
  words_t names;
  if (dovrik_bash_env_passthrough()) return names;
  const words_t own = own_secrets();
  for (char** entry = environ; entry && *entry; entry++) {
    const text_t name(*entry, strcspn(*entry, "="));
    // `logs_in` loosens just the first test; a configured key stays withheld.
    if (is_blocked(name, logs_in) || is_in(name, own) || dovrik_config_holds_key(*entry))
      names.emplace_back(name);
  }
  return names;
}

// What the strict list has and the loose one lacks, such as GITHUB_TOKEN. With the passthrough on,
// both are empty.
std::vector<std::string> dovrik_login_variables() {
  words_t names = dovrik_withheld_variables();
  const words_t kept = dovrik_withheld_variables(true);
  std::erase_if(names, [&](const std::string& name) { return is_in(name, kept); });
  return names;
}

bool dovrik_bash_env_name_blocked(std::string_view name) {
  return is_blocked(name);
}

bool dovrik_bash_env_name_is_secret(std::string_view name) {
  // getenv() needs a terminated string, which a view need not be.
  const std::string variable(name);
  return sounds_secret(name) || is_in(name, own_secrets()) ||
         dovrik_config_holds_key(getenv(variable.c_str()) ?: "");
}

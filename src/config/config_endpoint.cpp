/*
 * Decides which source supplies the address, key, model and TLS switches of a run, and explains
 * the choice. Sources write their words into `said`; dovrik_config_decide picks an origin for each
 * field on its own and copies the winner's word into the record, so address and key may come from
 * different sources. dovrik_config_decide_with does so after looking up the active provider, and
 * the origin functions read what was recorded in `from`. Changing `said` has no effect until a
 * decision is made again. Named keys also go into one set behind a mutex, shared by the process.
 */
#include "config/config_endpoint.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <functional>
#include <mutex>
#include <set>

#include "config/cli_options.h"
#include "config/config.h"

namespace {

// Who decides a field, when `speaks` tells for each source whether it says something about it.
template <class Speaks>
dovrik_origin_t choose(Speaks speaks) {
  // Each field is weighed alone. A project's word can turn the order round: with provider P and
  // environment E the address is P, but once the project names J as well, E wins, because it then
  // ranks above both.
  if (speaks(DOVRIK_ORIGIN_OPTION)) return DOVRIK_ORIGIN_OPTION;
  // The provider holds for every project: what this one wants comes before it, but not before what
  // the user has set for this run.
  if (speaks(DOVRIK_ORIGIN_PROJECT))
    return speaks(DOVRIK_ORIGIN_ENVIRONMENT) ? DOVRIK_ORIGIN_ENVIRONMENT : DOVRIK_ORIGIN_PROJECT;
  for (const dovrik_origin_t origin :
       {DOVRIK_ORIGIN_PROVIDER, DOVRIK_ORIGIN_ENVIRONMENT, DOVRIK_ORIGIN_FILE})
    if (speaks(origin)) return origin;
  return DOVRIK_ORIGIN_BUILT_IN;
}

bool decide_switch(const dovrik_config_t& config, int8_t dovrik_endpoint_t::*field) {
  // What was switched off for one address, say a local one, must not follow a key to another.
  const auto holds = [&](dovrik_origin_t origin) {
    // The comparison uses the order of dovrik_origin_t, so its values can't be rearranged freely.
    // A provider's switch counts while the address comes from the provider or a source below it;
    // with --api-base the address has the higher origin and the switch is dropped. Needs
    // from.api_base to be decided already.
    return config.said[origin].*field != 0 &&
           (origin == DOVRIK_ORIGIN_OPTION || origin == DOVRIK_ORIGIN_ENVIRONMENT ||
            config.from.api_base <= origin);
  };
  // The first source that holds ends the search, also when it says off: a provider with -1 beats
  // an environment with 1.
  for (const dovrik_origin_t origin :
       {DOVRIK_ORIGIN_OPTION, DOVRIK_ORIGIN_PROVIDER, DOVRIK_ORIGIN_ENVIRONMENT})
    if (holds(origin)) return config.said[origin].*field > 0;
  // A plain key may be left over from a time before there were providers.
  return !*config.provider && holds(DOVRIK_ORIGIN_FILE) &&
         config.said[DOVRIK_ORIGIN_FILE].*field > 0;
}

bool names_address(const dovrik_config_t& config) {
  // The provider and the built-in address are left out: the question is whether somebody else has
  // named one.
  for (const dovrik_origin_t origin :
       {DOVRIK_ORIGIN_FILE, DOVRIK_ORIGIN_ENVIRONMENT, DOVRIK_ORIGIN_PROJECT, DOVRIK_ORIGIN_OPTION})
    if (*config.said[origin].api_base) return true;
  return false;
}

template <size_t N>
bool take(const char* option, const char* value, char (&field)[N]) {
  // Emptied first, so that a missing or refused value leaves nothing from before.
  field[0] = 0;
  if (!value) return true;
  const size_t length = strlen(value);
  // Room is kept for the null byte: a field of 512 takes 511 bytes and refuses 512. Refusing is
  // better than cutting, which would give another address or model.
  if (length >= N) {
    fprintf(stderr, "dovrik: the value of %s is longer than %zu bytes.\n", option, N - 1);
    return false;
  }
  memcpy(field, value, length + 1);
  return true;
}

// All keys that were named. Never freed: threads may still send one while the program exits.
struct keys_t {
  std::mutex mutex;
  std::set<std::string, std::less<>> all;
};

keys_t& keys() {
  // The reference keeps the object out of destruction at exit, and the static makes its creation
  // safe between threads.
  static auto& kept = *new keys_t;
  return kept;
}

}  // namespace

void dovrik_config_say_key(dovrik_endpoint_t* said, const char* key) {
  const std::lock_guard lock(keys().mutex);
  // emplace returns the entry whether it is new or was there before. Entries of a std::set don't
  // move and none is erased, so the pointer taken from it stays valid.
  const std::string& kept = *keys().all.emplace(key).first;
  // A key of 511 bytes still fits with its null byte. From 512 on long_key points to the whole,
  // and api_key holds only the first 511.
  said->long_key = kept.size() >= sizeof(said->api_key) ? kept.c_str() : nullptr;
  snprintf(said->api_key, sizeof(said->api_key), "%s", key);
}

bool dovrik_config_holds_key(std::string_view text) {
  // A key of 15 bytes is passed over, one of 16 counts. This also skips the empty strings that
  // dovrik_config_decide puts into the set.
  constexpr size_t least = 16;
  const std::lock_guard lock(keys().mutex);
  return std::any_of(keys().all.begin(), keys().all.end(), [text](const std::string& key) {
    return key.size() >= least && text.find(key) != text.npos;
  });
}

void dovrik_config_decide(dovrik_config_t* config) {
  const dovrik_endpoint_t* said = config->said;
  auto& from = config->from;
  from.api_base = choose([said](int origin) { return *said[origin].api_base != 0; });
  from.model = choose([said](int origin) { return *said[origin].model != 0; });
  // no_key counts as a word on the key though the string is empty. The empty key then wins, and no
  // lower source's key is sent in its place.
  from.api_key =
      choose([said](int origin) { return *said[origin].api_key || said[origin].no_key; });
  {
    const std::lock_guard lock(keys().mutex);
    // Catches keys that were written into the record without dovrik_config_say_key. The block ends
    // the lock before the copying starts.
    for (const dovrik_endpoint_t& source : config->said) keys().all.emplace(source.api_key);
  }
  strcpy(config->api_base, said[from.api_base].api_base);
  strcpy(config->model, said[from.model].model);
  // OPENAI_API_KEY is exported for other programs and other servers.
  config->key_withheld =
      from.api_key == DOVRIK_ORIGIN_ENVIRONMENT && from.api_base == DOVRIK_ORIGIN_BUILT_IN;
  strcpy(config->api_key, config->key_withheld ? "" : said[from.api_key].api_key);
  config->long_key = config->key_withheld ? nullptr : said[from.api_key].long_key;
  // The switches come last, because decide_switch reads the origin of the address set above.
  config->no_tls = decide_switch(*config, &dovrik_endpoint_t::no_tls);
  config->insecure = decide_switch(*config, &dovrik_endpoint_t::insecure);
}

void dovrik_config_decide_with(dovrik_config_t* config, const dovrik_provider_t* providers,
                               size_t count) {
  // A single provider is taken unasked only when no name is set and no other source gives an
  // address; otherwise that address would be passed over without a word.
  const bool is_meant = !*config->provider && count == 1 && !names_address(*config);
  const char* name = is_meant ? providers->name : config->provider;
  if (dovrik_config_use_provider(config, providers, count, name) == 0) return;
  // The lookup failed, so nothing of an earlier provider may stay in the record when the others
  // are weighed.
  config->said[DOVRIK_ORIGIN_PROVIDER] = {};
  config->key_variable[0] = 0;
  dovrik_config_decide(config);
  // With a provider named or at least one defined, falling back to the built-in address would send
  // prompts where nobody chose. Only a setup with neither keeps it.
  if (!names_address(*config) && (*config->provider || count > 0))
    config->api_base[0] = config->api_key[0] = 0, config->long_key = nullptr;
}

std::string dovrik_config_why_undecided(const dovrik_config_t* config,
                                        const dovrik_provider_t* providers, size_t count) {
  std::string names;
  for (size_t i = 0; i < count; i++) names.append(i ? ", " : "").append(providers[i].name);
  const std::string choice =
      count ? " Choose one: dovrik provider use NAME   (" + names + ")"
            : " Run `dovrik setup`, or `dovrik config unset provider` for the built-in gateway.";
  if (!*config->provider) return "no provider is active." + choice;
  return std::string("there is no [provider ") + config->provider + "]." + choice;
}

bool dovrik_config_take_options(dovrik_config_t* config, const dovrik_cli_options_t* options) {
  dovrik_endpoint_t& said = config->said[DOVRIK_ORIGIN_OPTION];
  said.no_tls = options->no_tls;
  said.insecure = options->insecure;
  // A null key becomes "", which clears the one from before. Long keys are kept whole, so this
  // can't fail as the other two can.
  dovrik_config_say_key(&said, options->api_key ? options->api_key : "");
  // A refused address ends it here: the model isn't taken then.
  return take("--api-base", options->api_base, said.api_base) &&
         take("--model", options->model, said.model);
}

void dovrik_config_drop_overrides(dovrik_config_t* config) {
  // Only the sources are cleared. The decided fields keep their values until the next decision,
  // and the keys stay known to dovrik_config_holds_key.
  config->said[DOVRIK_ORIGIN_OPTION] = config->said[DOVRIK_ORIGIN_PROJECT] = {};
}

dovrik_origin_t dovrik_config_origin(const dovrik_config_t* config, std::string_view key) {
  // Every name but "api_key" and "model" is answered with the origin of the address.
  return key == "api_key" ? config->from.api_key
         : key == "model" ? config->from.model
                          : config->from.api_base;
}

std::string dovrik_config_origin_name(const dovrik_config_t* config, std::string_view key) {
  const bool is_key = key == "api_key", is_model = key == "model";
  const auto word = [&](const char* base, const char* secret, const char* model) {
    return is_key ? secret : is_model ? model : base;
  };
  switch (dovrik_config_origin(config, key)) {
    case DOVRIK_ORIGIN_OPTION:
      return word("--api-base", "--api-key", "--model");
    case DOVRIK_ORIGIN_PROJECT:
      return ".dovrik/settings.json";
    case DOVRIK_ORIGIN_PROVIDER:
      return std::string("[provider ") + config->provider + "]";
    case DOVRIK_ORIGIN_ENVIRONMENT:
      return word("OPENAI_API_BASE", "OPENAI_API_KEY", "OPENAI_MODEL");
    case DOVRIK_ORIGIN_FILE:
      return "configuration file";
    default:
      return "built in";
  }
}

std::string dovrik_config_model_instead(const dovrik_config_t* config) {
  // A project with a server of its own knows that server's models.
  if (config->from.model != DOVRIK_ORIGIN_PROJECT || config->from.api_base == DOVRIK_ORIGIN_PROJECT)
    return "";
  // The environment needn't be asked: had it named a model, that would have come before the
  // project's. The first model found settles it, and "" is returned if it equals the one in use,
  // as there is nothing else to try.
  for (const dovrik_origin_t origin :
       {DOVRIK_ORIGIN_PROVIDER, DOVRIK_ORIGIN_FILE, DOVRIK_ORIGIN_BUILT_IN}) {
    const char* model = config->said[origin].model;
    if (*model) return strcmp(model, config->model) == 0 ? "" : model;
  }
  return "";
}

// config/config_endpoint.h — where prompts go: address, key, model and TLS switches of a run, and
// whose word each of them is.
//
// Every source keeps what it says in the record, in `said`. Only dovrik_config_decide weighs one
// against the other; nothing else merges these fields. For address, key and model the order is:
//
//   options, the active provider, the environment, plain keys of the file, what is built in
//
// A project's word stands in the provider's place, but behind the environment.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

struct dovrik_cli_options_t;
struct dovrik_config_t;
struct dovrik_provider_t;

enum dovrik_origin_t : uint8_t {
  DOVRIK_ORIGIN_BUILT_IN,
  DOVRIK_ORIGIN_FILE,
  DOVRIK_ORIGIN_ENVIRONMENT,
  DOVRIK_ORIGIN_PROVIDER,
  DOVRIK_ORIGIN_PROJECT,
  DOVRIK_ORIGIN_OPTION,
  DOVRIK_ORIGIN_COUNT,
};

// What one source says. Empty strings and 0: nothing.
struct dovrik_endpoint_t {
  char api_base[512];
  char api_key[512];
  const char* long_key;  // the whole of a key that doesn't fit there; lasts for ever
  bool no_key;           // none is sent, whatever others say
  char model[128];
  int8_t no_tls;    // 1 on, -1 off
  int8_t insecure;  // likewise
};

// Sets the key of a source. Tokens of option and environment may have thousands of bytes.
void dovrik_config_say_key(dovrik_endpoint_t* said, const char* key);

// Does the text hold a key that any source has named? Such a text is as secret, whatever it is
// called. Keys too short to be told from an ordinary word don't count.
bool dovrik_config_holds_key(std::string_view text);

// Fills the endpoint fields of the record, and their origins, from what the sources say.
void dovrik_config_decide(dovrik_config_t* config);

// The same after the active provider has been looked up. Where none is named, a single one is
// active. Nothing is decided, and api_base empty, when it can't be told which provider is meant
// and nobody else names an address: dovrik_config_why_undecided says what to do then.
void dovrik_config_decide_with(dovrik_config_t* config, const dovrik_provider_t* providers,
                               size_t count);
std::string dovrik_config_why_undecided(const dovrik_config_t* config,
                                        const dovrik_provider_t* providers, size_t count);

// Takes what the command line says. False, with a message, when a value is too long.
bool dovrik_config_take_options(dovrik_config_t* config, const dovrik_cli_options_t* options);

// Forgets what options and project say: the user has chosen a provider for the running
// conversation.
void dovrik_config_drop_overrides(dovrik_config_t* config);

// Whose word the address, key or model is; the same for people: "--model", "[provider a]" …
dovrik_origin_t dovrik_config_origin(const dovrik_config_t* config, std::string_view key);
std::string dovrik_config_origin_name(const dovrik_config_t* config, std::string_view key);

// The model that is asked where the server doesn't know the project's; "" when the model is not the
// project's.
std::string dovrik_config_model_instead(const dovrik_config_t* config);

// config/config_provider.h — named endpoint profiles: the [provider <name>] sections of the
// configuration file, of which the plain key "provider" names the active one.
//
// A null path always means the configuration file. Results are 0, -22 for a bad argument or value,
// or a DOVRIK_ERR_CONFIG_ code.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string_view>

struct dovrik_config_t;

// What a server can do where it differs from the common case: +1 on, -1 off, 0 not set.
struct dovrik_provider_caps_t {
  int32_t supports_stream_usage;
  int32_t supports_tools;
  int32_t supports_tool_choice;
  int32_t supports_json_mode;
  int32_t supports_json_schema;
  int32_t supports_parallel_tool_calls;
  int32_t supports_temperature;
  int32_t supports_reasoning_effort;
  int32_t uses_developer_role;
  int32_t uses_max_completion_tokens;
};

struct dovrik_provider_t {
  char name[64];
  char api_base[512];
  char api_key[512];
  char api_key_env[64];  // environment variable that holds the key
  bool no_key;  // an empty "api_key =": send none, whatever plain keys and environment hold
  char model[128];
  int32_t no_tls;    // as the capabilities: +1 on, -1 off, 0 not set
  int32_t insecure;  // likewise
  dovrik_provider_caps_t caps;
  int32_t api_mode;  // 1 responses API, -1 chat completions, 0 not set
  // 0 means not set; in the two for the context -1 is the built-in value:
  int32_t context_limit;            // tokens
  int32_t connection_pool_size;     // 1 to 8
  int32_t connection_idle_timeout;  // seconds, 1 to 3599
  int32_t context_bytes_per_token;
};

inline constexpr size_t DOVRIK_CONFIG_MAX_PROVIDERS = 16;

// Reads the sections in file order. *count holds the capacity on entry and the number read on
// return. Over-long values are cut with a warning.
int dovrik_config_load_providers(const char* path, dovrik_provider_t* providers, size_t* count);

// Makes the named section the active one of the record in memory, whatever was active before, and
// decides anew (config_endpoint.h). Where it names no endpoint, key, model or context size, the
// environment and the plain keys hold; a section whose variable is unset has no key. -2 when there
// is no such section, with the record unchanged.
int dovrik_config_use_provider(dovrik_config_t* config, const dovrik_provider_t* providers,
                               size_t count, const char* name);

// Adds the section, or replaces the settings of the one of that name; other lines in it stay.
int dovrik_config_save_provider(const char* path, const dovrik_provider_t* provider);

// Removes a section; rules and server lines inside it stay. An absent section is no error. With
// `dry_run` nothing is written and *message (may be null) gets a text to free() that tells what
// would happen.
int dovrik_config_provider_remove(const char* path, const char* name, bool dry_run, char** message);

// Whether it is a key that a provider can have of its own: api_base, api_key, model, no_tls,
// insecure, context_limit, context_bytes_per_token.
bool dovrik_config_is_endpoint_key(const char* key);

// Whether a line of that key says something inside a provider's section.
bool dovrik_config_is_provider_setting(std::string_view key);
// What such a key takes, when it does not understand the value; else null.
const char* dovrik_config_provider_takes(std::string_view key, std::string_view value);

// Changes an endpoint key (any other: -22), in the file and in the record: in the active provider's
// section when it exists, else as a plain key. An https address switches no_tls off.
int dovrik_config_set_and_save(const char* path, dovrik_config_t* config, const char* key,
                               const char* value);

// Puts the default of an endpoint key back, in the active section and for the plain key. A plain
// API key stays, and the section says by itself that it has none.
int dovrik_config_reset_and_save(const char* path, dovrik_config_t* config, const char* key);

// Files from before there were sections: turns plain endpoint keys that differ from the defaults
// into an active section "default", which takes the API key over. Does nothing when the file has a
// section.
int dovrik_config_seed_default_provider(const char* path, dovrik_config_t* config);

// The section whose name is closest to the typed one, or null when none is close.
const dovrik_provider_t* dovrik_config_provider_suggest(const dovrik_provider_t* providers,
                                                        size_t count, const char* name);

// Where the key comes from: "literal", "env=NAME(set)", "env=NAME(unset)" or "none". *available
// (may be null) tells whether there is one.
void dovrik_config_key_source(const dovrik_provider_t* provider, char* out, size_t size,
                              int* available);

// Prints a section for people, the key only as its length.
void dovrik_config_provider_show(FILE* stream, const dovrik_provider_t* provider);

bool dovrik_config_is_https(const char* url);

// 1 for 1 to 63 letters, digits, "-", "." and "_".
int dovrik_config_provider_name_valid(const char* name);

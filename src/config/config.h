// config/config.h — the configuration of a run: the record, the table of its keys, and the file.
//
// The record is filled in this order, the later source winning: defaults, configuration file, the
// project's settings, environment, active provider, command line. Only the first two ever reach the
// file again: to save a change, set it on a record and hand that to dovrik_run_config_save_key. To
// whom prompts go is decided in config_endpoint.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "config/config_endpoint.h"
#include "config/config_file.h"
#include "config/config_permission.h"
#include "config/config_project.h"
#include "config/config_provider.h"

enum {
  DOVRIK_ERR_CONFIG_NOT_FOUND = -1010,
  DOVRIK_ERR_CONFIG_PARSE = -1011,  // the file exists but can't be read
  DOVRIK_ERR_CONFIG_WRITE = -1012,
  DOVRIK_ERR_CONFIG_NOMEM = -1013,
  DOVRIK_ERR_CONFIG_MKDIR = -1014,
};

// What happens to a call that no permission rule decides.
enum dovrik_permission_mode_t : int32_t {
  DOVRIK_PERMISSION_MODE_ASK = 0,
  DOVRIK_PERMISSION_MODE_ALLOW = 1,
  DOVRIK_PERMISSION_MODE_DENY = 2,
  DOVRIK_PERMISSION_MODE_BYPASS = 3,
  DOVRIK_PERMISSION_MODE_PLAN = 4,
};
// "ask", "allow", "deny", "bypass" or "plan"; "ask" for anything else.
const char* dovrik_permission_mode_name(int mode);

enum dovrik_sandbox_mode_t : int32_t {
  DOVRIK_SANDBOX_AUTO = 0,
  DOVRIK_SANDBOX_OFF = 1,
  DOVRIK_SANDBOX_ON = 2,
};

// Fields carry the names of their keys, whose meaning the key table tells.
struct dovrik_config_t {
  char api_base[512];
  char api_key[512];
  char model[128];
  int32_t timeout_ms;
  int32_t max_rounds;
  bool no_tls;
  bool insecure;
  bool auto_approve;
  bool parallel;
  int32_t permission_mode;  // dovrik_permission_mode_t
  bool no_color;
  bool mouse;
  bool project_instructions;
  bool tool_prompt_compat;
  char tool_schema_mode[16];  // "full" or "compact"
  char instructions[4096];
  char verify_command[256];
  char review_prompt[512];
  bool review_inherit_safety;
  char hook_pre_tool_use[512];
  char hook_post_tool_use[512];
  char hook_file_change[512];
  char hook_session_start[512];
  char hook_session_end[512];
  char hook_user_prompt_submit[512];
  char hook_stop[512];
  dovrik_config_gate_table_t gates;
  int32_t sandbox;    // dovrik_sandbox_mode_t
  char provider[64];  // the active section, "" for none

  // Set only by the active provider; no keys.
  dovrik_provider_caps_t caps;
  int32_t api_mode;  // 1 responses API, -1 chat completions, 0 not set

  int32_t map_tokens;
  int32_t context_bytes_per_token;
  int32_t context_limit;
  char lsp_disable[256];
  int32_t connection_pool_size;     // by the provider only, 0 not set
  int32_t connection_idle_timeout;  // likewise, seconds
  bool compact_auto_continue;
  bool max_tokens_auto_continue;
  bool stop_auto_continue;
  int32_t stop_auto_continue_max;
  int32_t compact_threshold;
  int32_t compact_keep_tokens;
  bool compact_essence_verify;
  bool compact_enabled;
  bool compact_preemptive;
  bool compact_double_buffer;
  int32_t compact_checkpoint_at;
  int32_t compact_swap_at;
  int32_t compact_tier1_pct;
  int32_t compact_tier2_pct;
  int32_t compact_tier3_pct;
  int32_t compact_tier4_pct;
  int32_t compact_summary_token_limit;
  int32_t compact_restore_file_count;
  int32_t compact_circuit_breaker;
  bool compact_tier4_essence;
  int32_t compact_recent_zone_turns;
  int32_t compact_middle_zone_turns;
  int32_t compact_medium_compression;
  int32_t compact_high_compression;
  char media_output_dir[512];
  char media_image_model[128];
  char media_tts_model[128];
  char media_tts_voice[64];

  // Of the endpoint fields above; kept by config_endpoint.h.
  dovrik_endpoint_t said[DOVRIK_ORIGIN_COUNT];
  struct {
    dovrik_origin_t api_base, api_key, model;
  } from;
  const char* long_key;   // what is sent in place of api_key, where it doesn't fit there
  bool key_withheld;      // the exported one, from a gateway that nobody has chosen
  char key_variable[64];  // the provider's api_key_env, where its key comes from there

  bool chose_double_buffer;  // compact_double_buffer was set, whichever way

  // The values of the plain keys, for providers that have none of their own.
  struct {
    int32_t context_limit;
    int32_t context_bytes_per_token;
  } plain;
};

enum dovrik_config_type_t : int {
  DOVRIK_CONFIG_STRING = 0,
  DOVRIK_CONFIG_INT = 1,
  DOVRIK_CONFIG_BOOL = 2,
  DOVRIK_CONFIG_PERM_MODE = 3,
  DOVRIK_CONFIG_SANDBOX = 4,
};

// When a changed value takes effect in a running session.
enum dovrik_config_scope_t : int {
  DOVRIK_CONFIG_LIVE = 0,              // read from the record every turn
  DOVRIK_CONFIG_REBUILD_API = 1,       // once the API settings are built again from the record
  DOVRIK_CONFIG_PROVIDER = 2,          // through the choice of a provider
  DOVRIK_CONFIG_NEXT_START = 3,        // read once at start-up
  DOVRIK_CONFIG_NEXT_SESSION_END = 4,  // read when the session ends
};

// Where the file holds a key: paragraphs in this order, each with its keys in the table's order.
enum class dovrik_config_paragraph_t {
  ENDPOINT,
  LIMITS,
  TLS,
  SANDBOX,
  APPROVAL,
  TIMERS,
  COMPACTION,
  SCREEN,  // no empty line behind it
  TOOL_PROMPTS,
  INSTRUCTIONS,
  HOOKS,
  MEDIA,
  PROVIDER,
};

struct dovrik_config_key_t {
  const char* name;
  dovrik_config_type_t type;
  size_t offset;  // of the field in dovrik_config_t
  size_t size;    // of a string field, else 0
  int sensitive;  // listings mask the value
  dovrik_config_scope_t scope;
  const char* description;
  dovrik_config_paragraph_t paragraph;
  bool always_written;               // others only where they differ from the default
  int32_t preset = 0;                // the default of what is no string
  int32_t min = 0, max = INT32_MAX;  // of a number
};

void dovrik_config_defaults(dovrik_config_t* config);

const dovrik_config_key_t* dovrik_config_keys(size_t* count);         // `count` may be null
const dovrik_config_key_t* dovrik_config_key_find(const char* name);  // exact; null when unknown

// Parses one value into the record. 0, -22 invalid, -34 out of range, -36 too long; the record is
// unchanged then.
int dovrik_config_set_value(const dovrik_config_key_t* key, dovrik_config_t* config,
                            const char* text);

// What a key takes, for people: "true or false", "a number from 1 to 99" …
std::string dovrik_config_values(const dovrik_config_key_t* key);

// Writes a value as text. With `mask` the text is for people: a sensitive one is masked, and what
// would steer a terminal shows as "\x1b". 0, -22, or -75 when a string was cut to fit.
int dovrik_config_format_value(const dovrik_config_key_t* key, const dovrik_config_t* config,
                               int mask, char* out, size_t size);

// Puts the default back.
void dovrik_config_reset_value(const dovrik_config_key_t* key, dovrik_config_t* config);

// Copies the value of one key, and nothing else, between records.
void dovrik_config_copy_value(const dovrik_config_key_t* key, dovrik_config_t* to,
                              const dovrik_config_t* from);

// Callbacks of the process, 16 at most: more and null are ignored. Run hands `what` to each in the
// order of their adding, and returns how many of them answered 0.
void dovrik_config_hook_add(int (*hook)(void* what));
int dovrik_config_hooks_run(void* what);

// The text of a DOVRIK_ERR_CONFIG_ code.
const char* dovrik_config_strerror(int code);

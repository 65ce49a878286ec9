// config/cli_options.h — what the command line said; cli/options.h fills the record.
#pragma once

#include <cstddef>
#include <cstdint>

// Fields carry the names of their options. Strings belong to the argument vector; null, 0 and NaN
// mean: not given.
struct dovrik_cli_options_t {
  uint8_t interactive;  // neither a prompt nor a subcommand was given
  const char* prompt;   // the -p text, or the first word: a prompt or a subcommand
  uint8_t setup_mode;   // the word "setup"
  const char* api_base;
  const char* api_key;
  const char* model;
  uint8_t no_tls;
  uint8_t insecure;
  const char** files;  // the -f values, in order
  size_t file_count;
  const char* session_id;
  uint8_t auto_approve;
  uint8_t no_tools;
  uint8_t no_stream;
  uint8_t no_color;
  int32_t max_rounds;
  int32_t verbose;      // how many -v
  int32_t output_json;  // --output json
  uint8_t minimal;
  uint8_t no_system_prompt;
  uint8_t no_footer;
  uint8_t no_network;
  uint8_t allow_local;
  int32_t terminal_right_margin;
  uint8_t no_auto_compact;
  int32_t compact_threshold;
  int32_t compact_keep_tokens;
  uint8_t no_compact_auto_continue;
  uint8_t no_max_tokens_auto_continue;
  uint8_t no_compact_essence_verify;
  uint8_t no_compact_preemptive;
  uint8_t no_compact_double_buffer;
  int32_t compact_checkpoint_at;
  int32_t compact_swap_at;
  uint8_t tool_prompt_compat;
  const char* tool_schema_mode;
  uint8_t review;
  double temperature;
  int32_t max_tokens;
  const char* system_prompt;
  const char* reasoning_effort;
  const char* provider_name;  // these five belong to the provider subcommand
  const char* provider_preset;
  const char* provider_api_key_env;
  uint8_t provider_force;
  uint8_t provider_with_chat;
  const char* serve_bind;  // and these to serve, which reads them
  const char* serve_port;
  const char* serve_docroot;
  const char* serve_threads;
  const char* serve_keepalive_timeout;
  const char* serve_cert;
  const char* serve_key;
  const char* serve_fcgi;
  int32_t prompt_idx;  // of the first word in argv; -1 when there is none or the prompt is -p's
};

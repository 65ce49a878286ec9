// state/run_args.h — what the command line says about a run. Overrides the configuration where set;
// the strings belong to the argument vector.
#pragma once

#include <cstddef>
#include <cstdint>

struct dovrik_cli_options_t;

struct dovrik_run_args_t {
  uint8_t interactive;
  uint8_t no_tools;
  uint8_t no_network;
  uint8_t no_system_prompt;
  uint8_t minimal;  // a system prompt without instruction files, documents and memories
  uint8_t tool_prompt_compat;
  const char* tool_schema_mode;  // "full" or "compact"; nullptr: as configured
  uint8_t review;
  uint8_t one_shot;    // the inverse of interactive
  int32_t max_rounds;  // 0: as configured
  const char** files;  // attached with -f
  size_t file_count;
};

// The part of the options that a run reads. The files stay the options' own.
void dovrik_cli_run_args_fill(dovrik_run_args_t* out, const dovrik_cli_options_t* options);

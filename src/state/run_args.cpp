/*
 * Copies what a run needs from the parsed options into a plain record, which is cleared first so
 * that null options leave zeros.
 */
#include "state/run_args.h"

#include "config/cli_options.h"

void dovrik_cli_run_args_fill(dovrik_run_args_t* out, const dovrik_cli_options_t* options) {
  if (!out) return;
  *out = {};
  if (!options) return;
  out->interactive = options->interactive;
  out->no_tools = options->no_tools;
  out->no_network = options->no_network;
  out->no_system_prompt = options->no_system_prompt;
  out->minimal = options->minimal;
  out->tool_prompt_compat = options->tool_prompt_compat;
  out->tool_schema_mode = options->tool_schema_mode;
  out->review = options->review;
  out->one_shot = !options->interactive;
  out->max_rounds = options->max_rounds;
  // The array is shared, so the options must outlive the record.
  out->files = options->files;
  out->file_count = options->file_count;
}

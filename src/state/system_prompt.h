// state/system_prompt.h — the text that tells the model who it is, where it works and by which
// rules.
//
// Sections are headed "=== NAME ===". What changes least comes first, so that servers can reuse
// their work on the beginning of a request.
#pragma once

#include <cstddef>

struct dovrik_arena_t;
struct dovrik_config_t;
struct dovrik_run_args_t;

// Null when the arguments ask for no system prompt, and without memory. `args` may be null.
char* dovrik_sp_build(dovrik_arena_t* arena, const dovrik_config_t* config,
                      const dovrik_run_args_t* args);

// The attached files alone, for runs that bring a prompt of their own or none; null when there are
// none. Files that can't be read are named on standard error.
char* dovrik_sp_files(dovrik_arena_t* arena, const dovrik_run_args_t* args);

// Turns "=== " at the start of lines into "___ ", so that text from elsewhere can't pass for a
// section.
void dovrik_cli_defuse_rule_lines(char* text, size_t len);

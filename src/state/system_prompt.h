// state/system_prompt.h — the text that tells the model who it is, where it works and by which
// rules.
//
// Sections are headed "=== NAME ===". What changes least comes first, and what differs from start
// to start stands in the first message of the user, so that servers can reuse their work on the
// beginning of a request: on many of them the tools' descriptions follow this text.
#pragma once

#include <cstddef>
#include <string>

struct dovrik_arena_t;
struct dovrik_config_t;
struct dovrik_run_args_t;

// Null when the arguments ask for no system prompt, and without memory. `args` may be null.
char* dovrik_sp_build(dovrik_arena_t* arena, const dovrik_config_t* config,
                      const dovrik_run_args_t* args);

// What holds for this run alone: the date, the scratch directory, what is missing; "" when there is
// nothing to say. Without dovrik's own system prompt, only what concerns the tools.
std::string dovrik_sp_run_facts(const dovrik_run_args_t& args, bool own_prompt);

// The short map of the repository, which nearly every change of its files changes; "" for none.
std::string dovrik_sp_map(const dovrik_run_args_t& args);

// The attached files alone, for runs that bring a prompt of their own or none; null when there are
// none. Files that can't be read are named on standard error.
char* dovrik_sp_files(dovrik_arena_t* arena, const dovrik_run_args_t* args);

// Turns "=== " at the start of lines into "___ ", so that text from elsewhere can't pass for a
// section.
void dovrik_cli_defuse_rule_lines(char* text, size_t len);

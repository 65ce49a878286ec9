// cli/subcmd.h — the subcommands of the program: `dovrik diff a b`, or a link named after one.
#pragma once

#include <span>

#include "config/subcmd_row.h"

// The row of a name, or null; exact.
const dovrik_subcmd_info_t* dovrik_subcmd_find(const char* name);
int dovrik_subcmd_is_known(const char* name);

// All subcommands, in the order of their names.
std::span<const dovrik_subcmd_info_t* const> dovrik_subcmd_all();

// Runs the subcommand that the options name. `argv` is the vector that dovrik_cli_parse left. The
// exit code, or -1 when there is no such subcommand or it refuses its words.
int dovrik_cli_dispatch(int argc, char** argv, dovrik_config_t* config,
                        const dovrik_cli_options_t* options);

// Output that was lost on the way (a full disk, say) is a failure of the command: turns the exit
// code 0 into 70 then, with a message.
int dovrik_cli_check_output(int code);

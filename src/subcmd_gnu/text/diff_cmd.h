// subcmd_gnu/text/diff_cmd.h — the diff command, for commands that prepare its operands.
#pragma once

#include <span>
#include <vector>

#include "base/option_scan.h"

struct dovrik_cli_options_t;

// Runs diff on the words behind argv[index]: 0 the same, 1 different, 2 trouble. Operands may be
// pipes or "/dev/fd/N"; two "--label" give them other names.
int dovrik_cmd_diff_main(const dovrik_cli_options_t* options, int argc, char** argv, int index);

// diff's option table. Options that have a letter have it as their id.
std::span<const dovrik_option_t> dovrik_diff_cli_options();

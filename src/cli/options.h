// cli/options.h — the program's own options, its usage, version and help texts.
#pragma once

#include <cstdio>
#include <string>

#include "config/cli_options.h"

enum {
  DOVRIK_ERR_CLI_UNKNOWN_FLAG = -1501,  // or a value that the option doesn't take
  DOVRIK_ERR_CLI_MISSING_ARG = -1502,
  DOVRIK_ERR_CLI_DUPLICATE_PROMPT = -1503,
};

// Parses the command line. Returns 0; 1 when help or the version was printed and the program is
// done; or a DOVRIK_ERR_CLI_ code after its message. Reorders argv: options first, then the words.
// The options of a tool that stands on its own (`grep -i x`) are left to it. Free the record in any
// case.
int dovrik_cli_parse(int argc, char** argv, dovrik_cli_options_t* options);
void dovrik_cli_options_free(dovrik_cli_options_t* options);

// The prompt of a run that no subcommand took: the -p text, or all words of the line with blanks
// between them, without a leading "chat". Empty when there is none.
std::string dovrik_cli_prompt(int argc, char** argv, const dovrik_cli_options_t* options);

// `program` is argv[0]; null means "dovrik".
void dovrik_cli_print_usage(FILE* stream, const char* program);
void dovrik_cli_print_version(FILE* stream);
// After dovrik_cli_parse has failed: the usage on standard error, and below it the reason again,
// which it would push off the screen.
void dovrik_cli_print_misuse(const char* program);

// Prints the help of one subcommand. 0, or -1 when there is none.
int dovrik_cli_subcmd_usage(FILE* stream, const char* program, const char* name);

// config/subcmd_row.h — how a subcommand makes itself known to the dispatcher (cli/subcmd.h).
//
// A subcommand lives in a file of its own folder, which also defines its row:
//
//   DOVRIK_SUBCMD(wc) = {.name = "wc", .help = "Usage: %s wc …\n", .main = dovrik_cmd_wc_main};
//
// The identifier is the name with "_" in place of "-". A name without a row is no subcommand.
#pragma once

#include <string>
#include <string_view>

struct dovrik_cli_options_t;
struct dovrik_config_t;

struct dovrik_subcmd_call_t {
  int argc;
  char** argv;
  int index;  // of the subcommand's name in argv
  dovrik_config_t* config;
  const dovrik_cli_options_t* options;

  // The nth word after the name, from 1; null when there are fewer. The program's options are
  // already taken out, so a word may begin with "-".
  const char* word(int n) const { return index + n < argc ? argv[index + n] : nullptr; }
};

struct dovrik_subcmd_info_t {
  const char* name;
  // "%s" stands for the program's name, "%%" for "%".
  const char* help;

  // One of the two runs the command and returns the exit code.
  //
  // `main` is a tool of its own, which needs no configuration: every word after its name is its
  // own, "-h" and "--help" included. Signals act as for any Unix tool;
  // dovrik_startup_install_signals is there for one that wants to end in good order.
  int (*main)(const dovrik_cli_options_t* options, int argc, char** argv, int index) = nullptr;
  // `run` belongs to the agent. -1 refuses the words: the line is a prompt then. What it prints is
  // checked to have arrived.
  int (*run)(const dovrik_subcmd_call_t& call) = nullptr;

  bool takes_args = false;   // for `run`: words may follow the name
  bool own_options = false;  // for `run`: options after the name are words
};

// A help text as it is shown, with the program's name filled in.
std::string dovrik_subcmd_help_text(std::string_view help, const char* program);

#define DOVRIK_SUBCMD(id)                               \
  extern const dovrik_subcmd_info_t dovrik_subcmd_##id; \
  const dovrik_subcmd_info_t dovrik_subcmd_##id

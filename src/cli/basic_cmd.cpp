// The small subcommands.
#include <cstdio>

#include "cli/options.h"
#include "cli/subcmd.h"
#include "selftest/selftest.h"
#include "state/instructions.h"

// Each %s in a help text stands for the name of the program. Their number differs by command, two
// here, three in help and one in init, so whoever prints them can't count on a fixed one.
DOVRIK_SUBCMD(version) = {
    .name = "version",
    .help = "Usage: %s version\n  Print version string and exit.  Same as `%s --version`.\n",
    .run = [](const dovrik_subcmd_call_t&) {
      dovrik_cli_print_version(stdout);
      return 0;
    }};

DOVRIK_SUBCMD(help) = {
    .name = "help",
    .help =
        "Usage: %s help\n  Print the global help and exit.  Same as `%s --help`.\n"
        "  For subcommand-specific help, use `%s <sub> --help`.\n",
    .run = [](const dovrik_subcmd_call_t& call) {
      // The usage gets the name under which the program was called, so the text fits a link or a
      // renamed binary.
      dovrik_cli_print_usage(stdout, call.argv[0]);
      return 0;
    }};

DOVRIK_SUBCMD(init) = {
    .name = "init",
    .help = R"(Usage: %s init
  Scaffold ./.dovrik/instructions/ in the current directory.
  Drop .md files there to inject project-local instructions into
  the system prompt each session.  Idempotent — does not clobber
  existing files.

  Set project_instructions = false in config to ignore the
  directory (e.g. when cloning untrusted repos).
)",
    .run = [](const dovrik_subcmd_call_t&) {
      // Below zero is a failure and ends with exit code 2; zero means that nothing had to be made,
      // which is a success too, so init can be repeated.
      const int made = dovrik_instructions_init_project("./.dovrik");
      if (made < 0) {
        fputs("dovrik init: could not create ./.dovrik/instructions\n", stderr);
        return 2;
      }
      puts(made == 0 ? "./.dovrik/instructions/ already present."
                     : "Initialized ./.dovrik/instructions/ — add .md files there for project "
                       "instructions (see README.md).");
      return 0;
    }};

// Its words are a prompt.
DOVRIK_SUBCMD(chat) = {.name = "chat",
                       .help = R"(Usage: %s chat [prompt]
  Explicit alias for default agent mode.  With no prompt, enters
  the interactive REPL just like running %s with no arguments.
)",
                       .run = [](const dovrik_subcmd_call_t&) { return -1; },
                       .takes_args = true};

// Uses main instead of run: the self test gets the raw argument vector and the position in it, not
// a prepared call.
DOVRIK_SUBCMD(selftest) = {
    .name = "selftest",
    .help = "",
    .main = [](const dovrik_cli_options_t*, int argc, char** argv, int index) {
      return dovrik_selftest_main(argc, argv, index);
    }};

// The subcommands that only print what the program knows of itself.
#include <cstdio>

#include "cli/options.h"
#include "cli/subcmd.h"
#include "selftest/selftest.h"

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
      dovrik_cli_print_usage(stdout, call.argv[0]);
      return 0;
    }};

DOVRIK_SUBCMD(selftest) = {
    .name = "selftest",
    .help = "",
    .main = [](const dovrik_cli_options_t*, int argc, char** argv, int index) {
      return dovrik_selftest_main(argc, argv, index);
    }};

#include <cstdio>
#include <cstring>
#include <vector>

#include "base/runtime.h"
#include "cli/options.h"
#include "cli/startup.h"
#include "cli/subcmd.h"
#include "config/config.h"
#include "net/http.h"
#include "term/terminal.h"

namespace {

// A link named "gzip" or "dovrik-gzip" runs that subcommand: its name goes in front of the
// arguments.
std::vector<char*> words_of(int argc, char** argv) {
  std::vector<char*> words(argv, argv + argc);
  if (argc > 0) {
    char* slash = strrchr(argv[0], '/');
    char* name = slash ? slash + 1 : argv[0];
    if (strncmp(name, "dovrik-", 7) == 0) name += 7;
    if (dovrik_subcmd_is_known(name)) words.insert(words.begin() + 1, name);
  }
  words.push_back(nullptr);
  return words;
}

int run(int argc, char** argv, const dovrik_cli_options_t& options) {
  if (options.no_color) dovrik_term_disable_color();
  dovrik_runtime_set_verbose(options.verbose > 2 ? 2 : options.verbose);
  dovrik_http_set_verbose(options.verbose);

  const dovrik_subcmd_info_t* command =
      options.prompt_idx > 0 ? dovrik_subcmd_find(options.prompt) : nullptr;
  if (command && command->main)
    return dovrik_cli_dispatch(argc, argv, nullptr, &options);  // needs no configuration

  dovrik_config_t config;
  dovrik_startup_configure(&config);
  const int code = dovrik_cli_dispatch(argc, argv, &config, &options);
  if (code >= 0) return code;
  dovrik_cli_print_usage(stderr, argv[0]);
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<char*> words = words_of(argc, argv);
  const int count = static_cast<int>(words.size()) - 1;
  dovrik_cli_options_t options;
  int code = dovrik_cli_parse(count, words.data(), &options);
  if (code == 0) {
    code = run(count, words.data(), options);
  } else if (code < 0) {
    dovrik_cli_print_usage(stderr, argv[0]);
    code = 1;
  } else {
    code = 0;
  }
  dovrik_cli_options_free(&options);
  return code;
}

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <list>
#include <string>
#include <string_view>
#include <vector>

#include "base/runtime.h"
#include "cli/agent_run.h"
#include "cli/options.h"
#include "cli/startup.h"
#include "cli/subcmd.h"
#include "config/config.h"
#include "config/runtime_config.h"
#include "net/http.h"
#include "servers/lsp/lsp_servers.h"
#include "shell/oneshot.h"
#include "term/term_setup.h"
#include "term/terminal.h"

namespace {

// Where a standard stream is closed, the next file to be opened would take its place, and messages
// would end up in that file. Here they fail.
void occupy_standard_streams() {
  for (const int fd : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
    if (fcntl(fd, F_GETFD) < 0) open("/dev/null", fd == STDIN_FILENO ? O_WRONLY : O_RDONLY);
}

// Whoever shares a stream with us may have made it non-blocking: what doesn't fit into a pipe at
// once would be lost.
void block_on_standard_streams() {
  for (const int fd : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
    if (const int flags = fcntl(fd, F_GETFL); flags >= 0 && flags & O_NONBLOCK)
      fcntl(fd, F_SETFL, flags & ~O_NONBLOCK);
}

// Worker threads, watchers and children all take descriptors.
void raise_descriptor_limit() {
  constexpr rlim_t wanted = 8192;
  rlimit limit;
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= wanted) return;
  limit.rlim_cur = std::min(wanted, limit.rlim_max);
  setrlimit(RLIMIT_NOFILE, &limit);
}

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

// Every process of the machine can read our arguments: the key moves out of them.
void hide_key(std::vector<char*>* words) {
  static std::list<std::string> copies;
  constexpr std::string_view joined = "--api-key=";
  for (size_t i = 1; i + 1 < words->size(); i++) {
    char* word = (*words)[i];
    const bool is_joined = std::string_view(word).starts_with(joined);
    if (!is_joined && strcmp((*words)[i - 1], "--api-key") != 0) continue;
    (*words)[i] = copies.emplace_back(word).data();
    char* key = word + (is_joined ? joined.size() : 0);
    memset(key, 0, strlen(key));
  }
}

// Nor does the environment that we were started with, keys and all, stay where /proc shows it: root
// could read it there, and so the model's commands. It holds on from a copy.
void hide_environment() {
  for (char** entry = environ; entry && *entry; entry++) {
    char* copy = strdup(*entry);
    if (!copy) continue;
    memset(*entry, 0, strlen(*entry));
    *entry = copy;
  }
}

void read_terminal_margin() {
  const char* text = getenv("DOVRIK_TERMINAL_RIGHT_MARGIN");
  if (!text || !*text) return;
  char* end;
  const long margin = strtol(text, &end, 10);
  if (*end || margin < 0 || margin > 10) return;
  dovrik_term_set_right_margin(static_cast<int>(margin));
  dovrik_term_right_margin_explicit = 1;
}

// The words may well be meant as a prompt, but it costs money to find that out.
void tell_of_prompt(const dovrik_subcmd_info_t* command, const char* program) {
  std::string help = dovrik_subcmd_help_text(command->help, program);
  help.resize(std::min(help.size() - 1, help.find("\n\n", help.find("Verbs:"))));
  fprintf(stderr,
          "dovrik: these words are no \"%s\" command and go to the model as a prompt.\n%s\n",
          command->name, help.c_str());
}

int run_prompt(const std::string& prompt, dovrik_cli_options_t* options, dovrik_config_t* config) {
  if (options->prompt_idx > 0) {
    options->prompt = prompt.empty() ? nullptr : prompt.c_str();
    options->prompt_idx = -1;
  }
  options->interactive = !options->prompt && isatty(STDIN_FILENO);
  if (options->session_id && !options->interactive)
    fputs("dovrik: a single prompt starts a conversation of its own; --session is ignored.\n",
          stderr);
  return dovrik_agent_run(options, config);
}

int run(int argc, char** argv, dovrik_cli_options_t* options) {
  if (options->no_color) dovrik_term_disable_color();
  dovrik_runtime_set_verbose(std::min(options->verbose, 2));
  dovrik_http_set_verbose(options->verbose);
  dovrik_startup_set_network_policy(options);

  const dovrik_subcmd_info_t* command =
      options->prompt_idx > 0 ? dovrik_subcmd_find(options->prompt) : nullptr;
  if (command && command->main)
    return dovrik_cli_dispatch(argc, argv, nullptr, options);  // needs no configuration

  hide_environment();
  dovrik_startup_install_signals();
  dovrik_config_t config;
  if (!dovrik_startup_configure(&config, options))
    return command ? 1 : dovrik_oneshot_refuse(options);
  if (config.no_color) dovrik_term_disable_color();
  dovrik_lsp_set_disabled(config.lsp_disable);
  int code = options->setup_mode
                 ? dovrik_subcmd_find("setup")->run({argc, argv, 0, &config, options})
                 : dovrik_cli_dispatch(argc, argv, &config, options);
  if (code < 0 && command && strcmp(command->name, "chat") != 0) tell_of_prompt(command, argv[0]);
  if (code < 0) code = run_prompt(dovrik_cli_prompt(argc, argv, options), options, &config);
  dovrik_startup_shutdown();
  return code;
}

}  // namespace

int main(int argc, char** argv) {
  occupy_standard_streams();
  block_on_standard_streams();
  // Whoever started us may ignore it, and then no exit code of a child reaches us.
  signal(SIGCHLD, SIG_DFL);
  raise_descriptor_limit();
  read_terminal_margin();
  dovrik_term_install_hooks();
  std::vector<char*> words = words_of(argc, argv);
  hide_key(&words);
  const int count = static_cast<int>(words.size()) - 1;
  dovrik_cli_options_t options;
  int code = dovrik_cli_parse(count, words.data(), &options);
  if (code == 0) {
    code = run(count, words.data(), &options);
  } else if (code < 0) {
    dovrik_cli_print_misuse(argv[0]);
    code = 1;
  } else {
    code = dovrik_cli_check_output(0);  // help or the version was asked for
  }
  dovrik_cli_options_free(&options);
  return code;
}

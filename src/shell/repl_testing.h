// shell/repl_testing.h — for self-tests: a running conversation with a scripted model and without a
// terminal, to which the test hands lines.
//
//   dovrik_test_repl_t repl({{.text = "hello"}});
//   repl.run("a prompt");
//   dovrik_test_ok(repl.run("/undo") == "Undone.\n", "…");
#pragma once

#include <unistd.h>

#include <cstdio>
#include <string>
#include <vector>

#include "api/api_models.h"
#include "config/cli_options.h"
#include "config/config.h"
#include "selftest/model_server.h"
#include "shell/presenter_terminal.h"
#include "shell/repl_session.h"
#include "shell/repl_state.h"
#include "shell/repl_turn.h"
#include "shell/slash.h"
#include "state/context.h"
#include "state/rollout.h"
#include "state/session.h"
#include "term/live_region.h"

// What `work` writes to standard output and standard error.
template <class Work>
std::string dovrik_test_output_of(Work work) {
  FILE* file = tmpfile();
  fflush(nullptr);
  const int saved[] = {dup(STDOUT_FILENO), dup(STDERR_FILENO)};
  for (const int fd : {STDOUT_FILENO, STDERR_FILENO}) dup2(fileno(file), fd);
  work();
  fflush(nullptr);
  for (const int fd : {STDOUT_FILENO, STDERR_FILENO}) dup2(saved[fd - 1], fd), close(saved[fd - 1]);
  std::string text;
  rewind(file);
  for (int c; (c = getc(file)) != EOF;) text += static_cast<char>(c);
  fclose(file);
  return text;
}

// One at a time. `config` and `options` may be changed between lines.
struct dovrik_test_repl_t {
  explicit dovrik_test_repl_t(std::vector<dovrik_model_reply_t> replies = {{.text = "ok"}})
      : server(std::move(replies)) {
    dovrik_config_defaults(&config);
    dovrik_endpoint_t& said = config.said[DOVRIK_ORIGIN_OPTION];
    snprintf(said.api_base, sizeof said.api_base, "%s", server.base());
    snprintf(said.model, sizeof said.model, "scripted");
    dovrik_config_decide(&config);
    options.interactive = options.auto_approve = 1;
    options.temperature = __builtin_nan("");
    dovrik_repl_state_init(&state, session, &options, "system", &config, nullptr);
    dovrik_presenter_terminal_init(&presenter, region);
    state.turn_config.presenter = state.presenter = &presenter;
    state.turn_config.lr = region;
    dovrik_repl_current = &state;
    dovrik_repl_session_new();
  }
  ~dovrik_test_repl_t() {
    dovrik_api_prefetch_wait(5000);  // it reads the environment, which the next test may change
    dovrik_rollout_close();
    dovrik_repl_current = nullptr;
    dovrik_presenter_terminal_reset(&presenter);
    dovrik_lr_free(region);
    dovrik_session_free(session);
  }

  // Runs a command or a prompt and returns all that it printed; its result is in `result`.
  std::string run(const std::string& line) {
    return dovrik_test_output_of([&] {
      result = line.starts_with('/') ? dovrik_slash_dispatch(line.c_str(), nullptr)
                                     : dovrik_repl_run_turn(line.c_str(), nullptr);
    });
  }

  dovrik_model_server_t server;
  dovrik_session_t* session = dovrik_session_alloc(nullptr);
  dovrik_lr_t* region = dovrik_lr_alloc();
  dovrik_config_t config;
  dovrik_cli_options_t options = {};
  dovrik_presenter_terminal_t presenter;
  dovrik_repl_state_t state;
  int result = 0;
};

/*
 * Checks the settings built for the model client (stream limits, headers, API mode) and the round
 * limit. One static configuration goes through all the blocks, so each sees what the earlier ones
 * left in it and their order matters.
 */
#include "state/run_config.h"

#include <cstdlib>
#include <cstring>
#include <string>

#include "api/api.h"
#include "base/env.h"
#include "config/config.h"
#include "selftest/tap.h"
#include "state/run_args.h"
#include "state/session.h"

int test_run_config() {
  // 5 limits, 2 endpoints, 3 modes and 3 round limits; a new row in a table must raise this
  // number.
  dovrik_test_plan(13);
  static constexpr struct {
    int window;
    const char *line_env, *event_env;
    size_t line, event;
    const char* name;
  } limits[] = {
      {0, nullptr, nullptr, 794624, 1581056, "limits without a known window"},
      {1000, nullptr, "", 14192, 20192, "limits grow with the window"},
      {2000000000, nullptr, nullptr, 67108864, 134217728, "a huge window stays bounded"},
      {1000, "500", "-3", 500, 20192, "the environment sets a limit, nonsense does not"},
      {1000, "99999999999", "999999999999", 67108864, 134217728, "nor does it lift the caps"},
  };
  static dovrik_config_t config;
  dovrik_config_defaults(&config);
  dovrik_api_config_t api;
  for (const auto& c : limits) {
    // Both variables are set anew for each row, so that none inherits a limit from the row before.
    dovrik_env_set("DOVRIK_STREAM_LINE_MAX", c.line_env);
    dovrik_env_set("DOVRIK_STREAM_EVENT_MAX", c.event_env);
    config.context_limit = c.window;
    dovrik_build_api_config_sess(&api, &config, nullptr);
    dovrik_test_ok(api.stream_line_max == c.line && api.stream_event_max == c.event, c.name);
  }

  // Must run while api_base still holds its default, as the headers depend on the host. The zero
  // timeout checks the fallback of one hour.
  config.timeout_ms = 0;
  dovrik_build_api_config_sess(&api, &config, nullptr);
  dovrik_test_ok(api.request_id_header_name && api.timeout_ms == 3600000 && !api.cancel_flag,
                 "the built-in endpoint gets its headers");
  strcpy(config.api_base, "https://example.com/v1");
  // Static storage starts zeroed, which is enough here: the builder reads the worker pointer and
  // takes the address of the interrupt flag.
  static dovrik_session_t session;
  dovrik_build_api_config_sess(&api, &config, &session);
  dovrik_test_ok(api.api_base == config.api_base && !api.client_header_name &&
                     !api.request_id_header_name && api.cancel_flag == &session.interrupt,
                 "other endpoints get no headers");

  // 1 and -1 force the mode whatever the model is; with 0 the model's capabilities decide.
  static constexpr struct {
    int configured;
    const char* model;
    int mode;
  } modes[] = {{1, "gpt-4o", 1}, {-1, "gpt-5", 0}, {0, "llama3", 0}};
  for (const auto& c : modes) {
    config.api_mode = c.configured;
    strcpy(config.model, c.model);
    dovrik_build_api_config_sess(&api, &config, nullptr);
    dovrik_test_ok(api.api_mode == c.mode, c.model);
  }

  dovrik_run_args_t args = {};
  // The argument beats the configuration, which beats the built-in 100.
  static constexpr struct {
    int argument, configured, expected;
  } rounds[] = {{7, 20, 7}, {0, 20, 20}, {0, 0, 100}};
  for (const auto& c : rounds) {
    args.max_rounds = c.argument;
    config.max_rounds = c.configured;
    dovrik_test_ok(dovrik_effective_max_rounds(&config, &args) == c.expected, "round limit");
  }
  return dovrik_test_done();
}

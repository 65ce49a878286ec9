/*
 * Applies single keys, good and bad, and then sends the whole table through apply and the
 * configuration's store, so that a new row is tested without a change here.
 */
#include "servers/mcp/mcp_presets.h"

#include <cstring>

#include "selftest/tap.h"

int test_mcp_presets() {
  dovrik_test_plan(3);
  dovrik_mcp_server_config_t server;
  dovrik_test_ok(
      dovrik_mcp_preset_apply("github", &server) == 0 && server.include_count == 2 &&
          strcmp(server.command, "cd && npx -y @modelcontextprotocol/server-github") == 0,
      "a preset brings its command and its filter");
  dovrik_test_ok(dovrik_mcp_preset_apply("custom", &server) == -1 &&
                     dovrik_mcp_preset_apply("nope", &server) == -1 &&
                     dovrik_mcp_preset_apply(nullptr, &server) == -1,
                 "what has no command can't be applied");
  // "custom" adds 0 because it can't be applied, so the sum has to equal the count without it.
  // Variable and hint must be both set or both null.
  int stored = 0;
  for (const dovrik_mcp_preset_t& preset : dovrik_mcp_preset_table())
    stored += dovrik_mcp_preset_apply(preset.key, &server) == 0 &&
              dovrik_mcp_config_add(&server) == 0 && !preset.env_key == !preset.env_hint;
  dovrik_test_ok(stored == dovrik_mcp_preset_count(),
                 "every preset has a key of its own, can be stored, and explains its variable");
  return dovrik_test_done();
}

/*
 * Takes one tool server through the /mcp commands, from an entry in the configuration to a call by
 * the model. The table is a sequence, not a set of separate cases: env and include edit the entry,
 * the prompt in the middle makes the REPL notice the changed file, and the later rows query the
 * server that this started. Afterwards PLAN mode must refuse a change but still list.
 */
#include "servers/mcp/mcp.h"
#include "servers/mcp/mcp_loader.h"
#include "servers/mcp/mcp_testing.h"
#include "shell/repl_testing.h"

int test_mcp_slash() {
  static constexpr struct {
    const char *line, *output;
  } steps[] = {
      {"/mcp", "No MCP servers registered\n"},
      {"/mcp env mock MOCK_RESULT=a=b c", "Updated env for 'mock' (1 vars)."},
      {"/mcp env mock X", "(missing '=')"},
      {"/mcp env nope X=1", "env 'nope' failed (server not found)"},
      {"/mcp include mock a,mock_* a", "(2 patterns)"},
      {"call the tool", "[mcp.json change detected"},
      {"/mcp list", "MCP servers (1):\n  mock\n"},
      {"/mcp tools mock", "mock:mock_tool\n"},
      {"/mcp tools moc", "No tools found for server 'moc'."},
      {"/mcp refresh", "1 tools re-registered"},
      {"/mcp healthcheck", "0 servers restarted"},
      {"/mcp frobnicate", "Usage: /mcp [list|"},
  };
  dovrik_test_plan(int(std::size(steps)) + 2);
  dovrik_mcp_loader_load_config();
  const std::string command = dovrik_mcp_test_server();
  const dovrik_mcp_server_config_t mock = {.name = "mock", .command = command.c_str()};
  // Added after the loader has read the file, so the first row still finds no server.
  dovrik_mcp_config_add(&mock);
  dovrik_test_repl_t repl({{.calls = {{"mock__mock_tool", "{}"}}}, {.text = "done"}});
  for (const auto& step : steps)
    dovrik_test_ok(repl.run(step.line).find(step.output) != std::string::npos, step.line);
  const std::vector<std::string> requests = repl.server.requests();
  // Only the prompt reaches the model: one request for the tool call and one that carries back its
  // result, with the variable set by /mcp env.
  dovrik_test_ok(requests.size() == 2 && requests[1].find("a=b c") != std::string::npos,
                 "a new server serves the very next turn");
  repl.config.permission_mode = DOVRIK_PERMISSION_MODE_PLAN;
  dovrik_test_ok(repl.run("/mcp remove mock").starts_with("MCP config changes are blocked") &&
                     !dovrik_mcp_loader_mtime_changed() &&
                     repl.run("/mcp").starts_with("MCP servers"),
                 "plan mode looks but does not change");
  dovrik_mcp_shutdown();
  dovrik_mcp_loader_cleanup();
  return dovrik_test_done();
}

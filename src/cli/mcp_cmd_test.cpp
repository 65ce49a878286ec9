#include <iterator>

#include "selftest/shell.h"
#include "servers/mcp/mcp_config.h"
#include "servers/mcp/mcp_testing.h"

int test_mcp_cmd() {
  static constexpr struct {
    const char *words, *output;
    int code;
  } steps[] = {
      {"list", "mock             ", 0},
      {"", "pg://u:***@h  (running)\n", 0},
      {"tools mock", "mock__mock_tool\n", 0},
      {"add nope", "unknown preset 'nope'", 2},
      {"add sqlite db", "It still needs an argument: Database file path", 0},
      {"add linear", "dovrik mcp env linear LINEAR_API_KEY=<value>", 0},
      {"add linear", "failed (File exists)", 2},
      {"env db A=b=c", "Updated env for 'db' (1 vars).", 0},
      {"env db B", "missing '=' in 'B'", 2},
      {"env nope A=b", "server 'nope' not found", 2},
      {"include db 'a, b,,list_tables'", "Updated include filter for 'db' (4 patterns).", 0},
      {"exclude db a,b,c,d,e,f,g,h,i,j,k,l,m,n,o,p,q", "at most 16 entries", 2},
      {"remove db", "Removed MCP server 'db'", 0},
      {"remove db", "'db' failed", 2},
  };
  char program[4096];
  dovrik_test_bin_path(program, sizeof program);
  const std::string command = dovrik_mcp_test_server("pg://u:secret@h");
  const dovrik_mcp_server_config_t mock = {.name = "mock", .command = command.c_str()};
  dovrik_mcp_config_add(&mock);
  dovrik_test_plan(std::size(steps));
  for (const auto& step : steps) {
    int code;
    const std::string output = dovrik_test_shell(
        std::string("LINEAR_API_KEY= '") + program + "' mcp " + step.words + " 2>&1", &code);
    dovrik_test_ok(code == step.code && output.find(step.output) != output.npos,
                   (std::string("mcp ") + step.words).c_str());
  }
  return dovrik_test_done();
}

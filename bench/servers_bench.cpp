// The clients of tool and language servers. Peers: the client of @modelcontextprotocol/sdk with
// server-everything, both from npm, and `clangd --check`.
// needs: clangd nodejs npm
#include <malloc.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <vector>

#include "base/arena.h"
#include "base/clock.h"
#include "bench.h"
#include "platform/fileio.h"
#include "servers/lsp/lsp_queries.h"
#include "servers/mcp/mcp.h"
#include "tools/tool_testing.h"

namespace {

double seconds_of(const std::function<void()>& work) {
  timespec start, end;
  dovrik_clock_now(&start);
  work();
  dovrik_clock_now(&end);
  return double(end.tv_sec - start.tv_sec) + double(end.tv_nsec - start.tv_nsec) / 1e9;
}

double median_of(int runs, const std::function<double()>& measure) {
  std::vector<double> times;
  while (runs-- > 0) times.push_back(measure());
  std::sort(times.begin(), times.end());
  return times[times.size() / 2];
}

void echo(int count) {
  dovrik_tool_ctx_t ctx = {};
  ctx.perm.auto_approve = true;
  while (count-- > 0) {
    const dovrik_arena_scope_t arena;
    dovrik_tool_result_t result;
    if (dovrik_test_tool_call(&result, "s:echo", R"({"message":"hi"})", arena, &ctx)->is_error)
      abort();
  }
}

constexpr const char* everything = "node_modules/.bin/mcp-server-everything";
constexpr std::string_view sdk_client = R"(
import {Client} from "@modelcontextprotocol/sdk/client/index.js";
import {StdioClientTransport} from "@modelcontextprotocol/sdk/client/stdio.js";
const client = new Client({name: "bench", version: "0"});
await client.connect(new StdioClientTransport({command: process.argv[2], stderr: "ignore"}));
await client.listTools();
const start = performance.now();
for (let i = 0; i < 1000; i++) await client.callTool({name: "echo", arguments: {message: "hi"}});
console.log((performance.now() - start) / 1000);
await client.close();
)";

// Servers that take a second to start and no processor.
double start_and_stop(size_t count) {
  constexpr const char* command =
      R"(sleep 1; read x; echo '{"id":1,"result":{}}'; read x; read x; echo '{"id":2,"result":{}}'; read x; sleep 0.2)";
  const std::vector<dovrik_mcp_server_config_t> servers(count, {.name = "s", .command = command});
  return seconds_of([&] {
    dovrik_mcp_start(servers.data(), count);
    if (size_t(dovrik_mcp_server_count()) != count) abort();
    dovrik_mcp_shutdown();
  });
}

}  // namespace

DOVRIK_BENCH(mcp) {
  signal(SIGPIPE, SIG_IGN);
  dovrik_bench_row("start and stop 8 tool servers", "one alone", start_and_stop(8),
                   start_and_stop(1));

  dovrik_bench_shell(
      "npm install --silent --prefer-offline --no-audit --prefix . "
      "@modelcontextprotocol/server-everything");
  dovrik_fileio_write_buf("client.mjs", sdk_client.data(), sdk_client.size(), false);
  const dovrik_mcp_server_config_t server = {.name = "s", .command = everything};
  const double ours = median_of(3, [&] {
    dovrik_mcp_shutdown();
    dovrik_mcp_start(&server, 1);
    return seconds_of([] { echo(1000); });
  });
  const size_t before = mallinfo2().uordblks;
  echo(10000);
  printf("heap after 10,000 more calls: %+td bytes\n", ptrdiff_t(mallinfo2().uordblks - before));
  dovrik_mcp_shutdown();
  const double theirs = median_of(3, [] {
    dovrik_bench_shell(std::string("node client.mjs ") + everything + " > seconds");
    std::string text;
    dovrik_fileio_read_text("seconds", 100, &text);
    return atof(text.c_str());
  });
  dovrik_bench_row("1,000 echo calls", "MCP SDK client", ours, theirs);
}

DOVRIK_BENCH(lsp) {
  signal(SIGPIPE, SIG_IGN);
  dovrik_bench_shell(
      R"(printf '#include <regex>\nint main() { return std::regex("a").flags(); }\n' > a.cpp)");
  const std::string path = std::filesystem::absolute("a.cpp");
  const auto diagnose = [&] {
    dovrik_lsp_answer_t answer;
    if (dovrik_lsp_init() != 0 || dovrik_lsp_diagnostics(path.c_str(), nullptr, &answer) != 0)
      abort();
  };
  const double cold = median_of(3, [&] { return dovrik_lsp_shutdown(), seconds_of(diagnose); });
  const double warm = seconds_of(diagnose);
  dovrik_lsp_shutdown();
  const double check = median_of(3, [] {
    return seconds_of([] { dovrik_bench_shell("clangd --check=a.cpp 2>/dev/null || :"); });
  });
  dovrik_bench_row("diagnostics, cold", "clangd --check", cold, check);
  dovrik_bench_row("diagnostics, unchanged", "clangd --check", warm, check);
}

// /tools and /usage.
#include "shell/slash.h"
#include "shell/tools_listing.h"
#include "shell/usage_report.h"
#include "term/output.h"
#include "term/text_layout.h"

namespace {

// Hands /tools and /usage on to the listing and report code; only an unknown tool name is answered
// here, and it passes through dovrik_text_line before being echoed.
int dovrik_slash_cmd_tools(const char* name, void*) {
  if (!*name)
    dovrik_slash_tools_print();
  else if (!dovrik_slash_tool_print(name))
    dovrik_out_printf(stdout, "No such tool: %s\n", dovrik_text_line(stdout, name, false).c_str());
  return 0;
}

}  // namespace

DOVRIK_SLASH(tools) = {.name = "tools",
                       .synopsis = "[name]",
                       .description = "List tools / show one",
                       .help = R"(List / inspect builtin and MCP tools.

  /tools                All tools, with what each may do
  /tools <name>         One tool with its parameters

Tab completes the name.)",
                       .handler = dovrik_slash_cmd_tools};

// The handler is a lambda without captures, so it converts to a plain function pointer. It passes
// the days on as typed, leaving an empty or odd value to the report, and returns the report's
// result, where /tools returns 0 in every case.
DOVRIK_SLASH(usage) = {
    .name = "usage",
    .synopsis = "[days]",
    .description = "Aggregate token usage from rollouts",
    .help = R"(Aggregate per-model + per-day token usage from saved rollouts.

  /usage [days]         The last 30 days, or that many

Logs are kept for 7 days after their last use.  DOVRIK_PRICE_<MODEL>_IN, _OUT
and _CACHED (dollars per 1M tokens) add a column with the cost.)",
    .handler = [](const char* days, void*) { return dovrik_slash_usage_report(days); }};

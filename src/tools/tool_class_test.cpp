/*
 * Checks how bash calls are sorted into those that only read and the rest, and what a tool's state
 * means for parallel runs and for the network. The first part is a table of argument texts, the
 * second compares records that differ in their state alone.
 */
#include "tools/tool_class.h"

#include "selftest/tap.h"

int test_tool_class() {
  // One changing command spoils the whole line. "lsof" begins like "ls" but is another command,
  // "\n" in the JSON becomes a line break that starts a second command, and in the row with "env"
  // only the outer "command" counts, which is "rm x".
  static constexpr struct {
    const char* args;
    bool only_reads;
  } cases[] = {
      {R"({"command":"ls -la /tmp"})", true},
      {R"({"command":"cat foo | wc -l"})", true},
      {R"({"command":"ls > out.txt"})", false},
      {R"({"command":"ls && rm x"})", false},
      {R"({"command":"lsof"})", false},
      {R"({"command":"ls\nrm x"})", false},
      {R"({"command":"cd . && cat a.c; git --no-pager log -3 | head"})", true},
      {R"({"command":"grep -l old a.c | xargs sed -i s/old/new/"})", false},
      {R"({"command":"find . -name '*.c' -exec sed -i s/a/b/ {} +"})", false},
      {R"({"command":"find . -name '*.c' -exec wc -l {} +"})", true},
      {R"({"command":"find . -name x -delete"})", false},
      {R"({"command":"sed -n 1,5p a; uniq a"})", true},
      {R"({"command":"sed -n '/x/w b' a"})", false},
      {R"({"command":"uniq a b"})", false},
      {R"({"command":"sort a | uniq -c | sort -rn 2>/dev/null"})", true},
      {R"({"command":"git branch next"})", false},
      {R"({"command":"make -n"})", false},
      {R"({"env":{"command":"ls"},"command":"rm x"})", false},
      {nullptr, false},
  };
  dovrik_test_plan(std::size(cases) + 2);
  for (const auto& c : cases)
    dovrik_test_ok(dovrik_tools_bash_is_simple_read(c.args) == c.only_reads,
                   c.args ? c.args : "no arguments");

  constexpr dovrik_tool_def_t fetch = {.name = "fetch",
                                       .description = "",
                                       .parameters_schema = "",
                                       .handler = nullptr,
                                       .state = NETWORK,
                                       .concurrency_safe = true};
  // Copies of fetch stay marked as safe for concurrency, so a different answer can come from the
  // state alone.
  dovrik_tool_def_t memory = fetch, unclassed = fetch;
  memory.state = SESSION;
  unclassed.state = DOVRIK_TOOL_UNCLASSED;
  dovrik_test_ok(
      dovrik_tools_is_parallel_candidate(&fetch) && !dovrik_tools_is_parallel_candidate(&memory),
      "what works on the conversation never runs beside others");
  dovrik_test_ok(!dovrik_tools_is_parallel_candidate(&unclassed) &&
                     dovrik_tools_uses_network(&unclassed) && !dovrik_tools_uses_network(&memory),
                 "a tool that names no class is trusted with nothing");
  return dovrik_test_done();
}

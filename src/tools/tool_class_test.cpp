#include "tools/tool_class.h"

#include "selftest/tap.h"

int test_tool_class() {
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
      {R"({"env":{"command":"ls"},"command":"rm x"})", false},
      {nullptr, false},
  };
  dovrik_test_plan(std::size(cases) + 2);
  for (const auto& c : cases)
    dovrik_test_ok(dovrik_tools_bash_is_simple_read(c.args) == c.only_reads,
                   c.args ? c.args : "no arguments");

  dovrik_tool_def_t def = {};
  def.name = "web_fetch";
  def.is_read_only = def.concurrency_safe = true;
  const bool fetch = dovrik_tools_is_parallel_candidate(&def);
  def.name = "memory_read";
  const bool memory = dovrik_tools_is_parallel_candidate(&def);
  def.name = "server:tool";
  def.is_read_only = false;
  dovrik_test_ok(fetch && !memory && !dovrik_tools_is_parallel_candidate(&def),
                 "only reads without session state run side by side");
  dovrik_test_ok(state_class(nullptr) == PURE && state_class(&def) == PURE, "unknown tools");
  return dovrik_test_done();
}

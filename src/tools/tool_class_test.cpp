#include "tools/tool_class.h"

#include "selftest/tap.h"

int test_tool_class() {
  static constexpr struct {
    const char *tool, *args;
    int verbosity;
    bool shown;
  } cases[] = {
      {"bash", R"({"command":"ls -la /tmp"})", 1, false},
      {"bash", R"({"command":"cat foo | wc -l"})", 0, false},
      {"bash", R"({"command":"ls > out.txt"})", 0, true},
      {"bash", R"({"command":"ls && rm x"})", 0, true},
      {"bash", R"({"command":"lsof"})", 0, true},
      {"bash", R"({"command":"ls\nrm x"})", 0, true},
      {"bash", R"({"env":{"command":"ls"},"command":"rm x"})", 0, true},
      {"bash", R"({"command":"ls"})", 2, true},
      {"bash", nullptr, 0, true},
      {"read_file", "{}", 0, false},
      {"write_file", "{}", 0, true},
  };
  dovrik_test_plan(std::size(cases) + 2);
  for (const auto& c : cases)
    dovrik_test_ok(should_display_result_body(c.tool, c.args, c.verbosity) == c.shown,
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

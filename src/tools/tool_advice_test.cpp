/*
 * Checks that advice texts name only tools that the model can call. Each template is expanded once
 * without a context and once under a whitelist that leaves out adv_two, and both results are
 * compared with the table. The same whitelist then goes through the error builder and the
 * dispatcher. The tools must be registered before the first expansion, and they are taken out
 * again at the end.
 */
#include "tools/tool_advice.h"

#include <cstring>
#include <iterator>

#include "base/arena.h"
#include "selftest/tap.h"
#include "tools/tool_dispatch.h"
#include "tools/tool_registry.h"

namespace {

int nothing(const dovrik_json_t*, dovrik_arena_t*, dovrik_tool_ctx_t*, char**, void*) {
  return 0;
}

constexpr dovrik_tool_def_t tools[] = {
    {.name = "adv:one",
     .description = nullptr,
     .parameters_schema = "{}",
     .handler = nothing,
     .is_mcp = true},
    {.name = "adv_two", .description = nullptr, .parameters_schema = "{}", .handler = nothing},
    {.name = "ask_user_question",
     .description = nullptr,
     .parameters_schema = "{}",
     .handler = nothing},
};

// Two nulls are equal and a null differs from a text; strcmp takes neither.
bool same(const char* a, const char* b) {
  return a && b ? strcmp(a, b) == 0 : a == b;
}

}  // namespace

int test_tool_advice() {
  // In the third row `open` keeps a, b and e. `limited` turns to the part behind the bar, c, loses
  // {none:d}, and so gives "ace".
  static constexpr struct {
    const char *text, *open, *limited;
  } cases[] = {
      {"Retry{adv_two: — call adv_two}.", "Retry — call adv_two.", "Retry."},
      {"{adv_two:Ask|Guess} again", "Ask again", "Guess again"},
      {"{adv__one:a{adv_two:b|c{none:d}}e|f}", "abe", "ace"},
      {"{none:Call it.}", nullptr, nullptr},
      {"{adv__one:open", "open", "open"},
      {R"({a,b} {"adv_two":1})", R"({a,b} {"adv_two":1})", R"({a,b} {"adv_two":1})"},
  };
  dovrik_test_plan(std::size(cases) + 2);
  // Asked before the loop registers its own, because afterwards the name would be found either
  // way.
  const bool can_ask = dovrik_tools_find("ask_user_question");
  for (const auto& tool : tools) dovrik_tools_register(&tool);
  const char* names[] = {nullptr, "adv__one"};
  dovrik_tool_ctx_t limited = {};
  limited.whitelist = names;
  limited.whitelist_count = 2;

  const dovrik_arena_scope_t arena;
  for (const auto& c : cases)
    dovrik_test_ok(same(dovrik_tools_advice(nullptr, arena, c.text), c.open) &&
                       same(dovrik_tools_advice(&limited, arena, c.text), c.limited),
                   c.text);

  dovrik_tool_result_t result = {};
  dovrik_tools_result_set_error(&result, arena, nullptr, "E", "h", "d");
  const bool suggests = same(result.content, R"({"error_code":"E","hint":"h","detail":"d",)"
                                             R"("suggested_next_tool":"ask_user_question"})");
  dovrik_tools_result_set_error(&result, arena, &limited, "E", "{adv_two:h}", "d");
  dovrik_test_ok(suggests && same(result.content, R"({"error_code":"E","detail":"d"})"),
                 "errors leave out what can't be done");
  const dovrik_tool_call_t call = {"1", "adv_tw", "{}"};
  // "adv_tw" is one edit from adv_two, within the limit of two, so only the whitelist keeps that
  // name out of the hint.
  dovrik_tools_dispatch(&call, arena, &limited, &result);
  dovrik_test_ok(result.is_error && !strstr(result.content, "adv_two"),
                 "a misspelt name is not corrected to that of a tool that may not run");
  for (const auto& tool : tools)
    if (&tool != std::end(tools) - 1 || !can_ask) dovrik_tools_unregister(tool.name);
  return dovrik_test_done();
}

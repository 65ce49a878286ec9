// What the user is asked and told in the middle of a turn, with and without a terminal.
#include <cstdio>
#include <string>

#include "base/arena.h"
#include "packs/builtins.h"
#include "selftest/pty.h"
#include "selftest/tap.h"
#include "term/presenter.h"
#include "tools/tool_testing.h"

namespace {

// Checks the question and message tools first on a pseudo-terminal, then by direct calls. For each
// case of the table the test sets g_case, starts a terminal that runs on_terminal(), waits for the
// prompt, types the keys and looks for the expected result. on_terminal() puts "| " before what
// the presenter gets and "=> " before the tool's result, and the expected strings rely on these
// marks. g_case has to be set before the terminal is made, as on_terminal() takes no arguments.
constexpr int ask = DOVRIK_PERMISSION_MODE_ASK, plan = DOVRIK_PERMISSION_MODE_PLAN,
              bypass = DOVRIK_PERMISSION_MODE_BYPASS;
// The object is left open here and in options, so that a case can add members before it closes the
// brace itself.
const std::string question = R"({"question":"Co\u001b]0;x\u0007lour?")";
const std::string options =
    question + R"(,"options":[{"label":"Alpha","value":"a"},{"label":"Beta"}])";
const std::string memory = R"({"scope":"global","type":"user","name":"n","body":"first\nsecond"})";

// A null prompt means there is nothing to wait for, and null keys that nothing is typed.
struct case_t {
  const char* name;
  std::string arguments;
  int mode;
  const char *prompt, *keys;  // typed once the prompt is there
  const char* result;
  const char* tool = "ask_user_question";
};
const case_t cases[] = {
    {"free text", question + "}", ask, "❓ Co<U+001B>]0;x<U+0007>lour?", "red\n", "=> red"},
    {"an empty line is the default", question + R"(,"default":"blue"})", bypass, "default: blue",
     "\n", "=> blue"},
    {"so is silence", question + R"(,"default":"blue","timeout_ms":50})", ask, nullptr, nullptr,
     "=> blue"},
    {"which fails without one", question + R"(,"timeout_ms":50})", ask, nullptr, nullptr,
     "timed out (no default)"},
    {"plan mode takes the default unasked", question + R"(,"default":"blue"})", plan, nullptr,
     nullptr, "=> blue"},
    {"the picker begins on the default", options + R"(,"default":"Beta"})", ask, "Beta", "\r",
     "=> Beta"},
    {"and gives the value", options + "}", plan, "Beta", "\r", "=> a"},
    {"leaving it fails", options + "}", ask, "Beta", "q", "ask_user_question: cancelled"},
    {"a memory is shown and asked for once", memory, ask, "| second", "y", "=> Saved",
     "memory_write"},
    {"a message shows at every verbosity", R"({"message":"Lo\u001b[2Jok"})", plan, nullptr, nullptr,
     "\a| ⚠  Look", "notify_user"},
};
const case_t* g_case;

int on_terminal() {
  const dovrik_arena_scope_t arena;
  dovrik_presenter_t screen = {};
  screen.tool_line = [](const char* text, size_t length, int, void*) {
    fprintf(stderr, "| %.*s\n", static_cast<int>(length), text);
  };
  dovrik_tool_ctx_t ctx = {};
  ctx.perm.mode = g_case->mode;
  // Without this, ask mode would end at "non-interactive context" and no question would appear.
  ctx.interactive = 1;
  ctx.presenter = &screen;
  dovrik_tool_result_t result;
  dovrik_test_tool_call(&result, g_case->tool, g_case->arguments.c_str(), arena, &ctx);
  fprintf(stderr, "=> %s\n", result.content);
  return 0;
}

}  // namespace

int test_interaction_pack() {
  const dovrik_arena_scope_t arena;
  dovrik_tools_register_builtins();
  // The two extra are the checks after the loop; the plan has to change along with them.
  dovrik_test_plan(std::size(cases) + 2);
  for (const case_t& c : cases) {
    g_case = &c;
    dovrik_test_pty terminal(24, 80, on_terminal);
    const bool asked = !c.prompt || (terminal.expect(c.prompt) && terminal.reads_keys());
    if (c.keys) terminal.type(c.keys);
    dovrik_test_ok(asked && terminal.expect(c.result), c.name);
  }

  dovrik_tool_ctx_t ctx = {};
  const auto answer = [&](const std::string& arguments) -> std::string {
    dovrik_tool_result_t result;
    return dovrik_test_tool_call(&result, "ask_user_question", arguments.c_str(), arena, &ctx)
        ->content;
  };
  ctx.perm.auto_approve = true;
  dovrik_test_ok(
      answer(options + R"(,"default":"a"})") == "a" &&
          answer(options + "}").find("auto_approve is on; no default") != std::string::npos,
      "with auto-approval the default is the only answer");
  // With auto-approval off, the reason depends on whether the test itself has a terminal, so only
  // the end common to all reasons is compared.
  ctx.perm = {};
  dovrik_test_ok(answer(question + R"(,"default":"green"})") == "green" &&
                     answer(question + "}").find("; no default provided") != std::string::npos,
                 "also where nobody can answer");
  return dovrik_test_done();
}

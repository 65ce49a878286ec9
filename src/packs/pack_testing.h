// packs/pack_testing.h — tests of tools as tables: a line of the shell prepares, a call goes
// through the dispatcher, a line of the shell looks at what it has done.
#pragma once

#include <unistd.h>

#include <span>
#include <string>
#include <string_view>

#include "base/json.h"
#include "packs/builtins.h"
#include "selftest/shell.h"
#include "selftest/tap.h"
#include "term/presenter.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_registry.h"
#include "tools/tool_testing.h"

struct dovrik_pack_case_t {
  const char* what;
  const char* before;  // may be ""
  const char *tool, *arguments;
  // A part of the result. One that begins with "!" is that of an error; "-" in front of either says
  // that the text must not be there.
  std::string_view answer;
  const char* after = "";  // must succeed
  int mode = -1;           // that of the table
};

// Makes a new folder below the working one the project, and in the end forgets it.
class dovrik_pack_project_t {
 public:
  dovrik_tool_ctx_t ctx = {};

  explicit dovrik_pack_project_t(const std::string& setup = "true") {
    dovrik_tools_register_builtins();
    ctx.perm.mode = DOVRIK_PERMISSION_MODE_BYPASS;
    ctx.sandbox = DOVRIK_SANDBOX_OFF;
    ready_ = shell("mkdir project") && chdir("project") == 0 && shell(setup);
    dovrik_tools_project_forget();
  }
  ~dovrik_pack_project_t() { dovrik_tools_project_forget(); }

  static bool shell(const std::string& line) {
    if (line.empty()) return true;
    int code;
    const std::string output = dovrik_test_shell(
        R"sh(is() { [ "$(cat "$1"; echo .)" = "$(printf -- "$2"; echo .)" ]; }; exec 2>&1; )sh" +
            line,
        &code);
    if (code != 0) fprintf(stderr, "%s: %s\n", line.c_str(), output.c_str());
    return code == 0;
  }

  // The result's text, behind a "!" when it is an error.
  std::string call(const char* tool, const std::string& arguments) {
    const dovrik_arena_scope_t arena;
    dovrik_tool_result_t result;
    dovrik_test_tool_call(&result, tool, arguments.c_str(), arena, &ctx);
    std::string text = (result.is_error ? "!" : "") + std::string(result.content);
    char id[17];
    if (dovrik_test_parse_spill_marker(result.content, id, nullptr))
      text = text + dovrik_test_read_result_head(arena, &ctx, &result) +
             dovrik_test_read_result_tail(arena, &ctx, &result);
    return text;
  }

  // 0, DENY, ASK or MUST_ASK.
  int decide(const char* tool, const char* arguments, int mode = DOVRIK_PERMISSION_MODE_BYPASS) {
    const dovrik_arena_scope_t arena;
    dovrik_json_t* args = nullptr;
    dovrik_json_parse(arguments, arena, &args);
    dovrik_tool_ctx_t own = ctx;
    own.perm.mode = mode;
    return dovrik_tools_check_permission(dovrik_tools_find(tool), args, &own);
  }

  // What the user sees before the question.
  std::string shown_first(const char* tool, const char* arguments) {
    std::string shown;
    dovrik_presenter_t screen = {};
    screen.user = &shown;
    screen.tool_line = [](const char* text, size_t length, int, void* user) {
      static_cast<std::string*>(user)->append(text, length) += '\n';
    };
    dovrik_tool_ctx_t own = ctx;
    own.presenter = &screen;
    const dovrik_arena_scope_t arena;
    dovrik_json_t* args = nullptr;
    dovrik_json_parse(arguments, arena, &args);
    dovrik_tools_find(tool)->preview(args, arena, &own);
    return shown;
  }

  // One assertion a case, in order and in the same folder. `is FILE FORMAT` compares a file with
  // what printf makes of the format.
  void run(std::span<const dovrik_pack_case_t> cases, int mode = DOVRIK_PERMISSION_MODE_BYPASS) {
    for (const dovrik_pack_case_t& c : cases) {
      const bool prepared = ready_ && shell(c.before);
      ctx.perm.mode = c.mode < 0 ? mode : c.mode;
      const std::string got = call(c.tool, c.arguments);
      std::string_view part = c.answer;
      const bool absent = part.starts_with('-'), fails = part.substr(absent).starts_with('!');
      part.remove_prefix(absent + fails);
      const bool fits = got.starts_with('!') == fails && (got.find(part) == got.npos) == absent;
      if (!fits) fprintf(stderr, "%s: %s\n", c.what, got.c_str());
      dovrik_test_ok(prepared && fits && shell(c.after), c.what);
    }
    ctx.perm.mode = DOVRIK_PERMISSION_MODE_BYPASS;
  }

 private:
  bool ready_;
};

#include "tools/user_editor.h"

#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <string>

#include "base/shell_word.h"
#include "platform/process.h"
#include "platform/shim.h"
#include "term/line_input.h"
#include "term/output.h"
#include "term/terminal.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

// The user's choice, unless it would do more than start a program.
const char* editor() {
  for (const char* name : {"VISUAL", "EDITOR"})
    if (const char* value = getenv(name); value && *value)
      return strpbrk(value, "\n\r$&;<>`|") ? "vi" : value;
  return "vi";
}

void repair_terminal() {
  if (dovrik_platform_is_tty(STDERR_FILENO) == 1) {
    dovrik_term_cursor_save(stderr);
    dovrik_term_scroll_region_reset(stderr);
    if (!dovrik_term_is_dumb()) fputs("\33[0m", stderr);
    dovrik_term_cursor_restore(stderr);
    dovrik_term_cursor_show(stderr);
  }
  fflush(stderr);
}

}  // namespace

int dovrik_tools_run_editor(const char* path, const dovrik_tool_ctx_t* ctx) {
  dovrik_term_keywatch_t watch;
  const bool raw = dovrik_term_raw_active(&watch);
  if (raw) dovrik_term_raw_leave();
  dovrik_tools_terminal_suspend();
  fflush(stdout);
  fflush(stderr);
  char shell[] = "/bin/sh", flag[] = "-c";
  std::string script = std::string(editor()) + " " + dovrik_shell_quote(path);
  char* const argv[] = {shell, flag, script.data(), nullptr};
  const int exit_code = dovrik_platform_run_foreground(argv);
  repair_terminal();
  dovrik_tools_terminal_resume();
  if (raw && dovrik_term_raw_enter(&watch) != 0)
    dovrik_tools_progress_printf(ctx,
                                 "dovrik: warning — could not re-arm key watcher after $EDITOR; "
                                 "ESC / Shift-Tab may not work this session.");
  return exit_code;
}

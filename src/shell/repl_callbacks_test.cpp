/*
 * Runs the callbacks and the error line with standard error sent to a temporary file, then
 * compares the captured text or the returned value. The redirection also takes the terminal away,
 * which the review test relies on. Each test function reports one result, and test_repl_callbacks
 * runs them in turn.
 */
#include "shell/repl_callbacks.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <string>

#include "selftest/tap.h"
#include "shell/agent_error.h"
#include "shell/presenter_terminal.h"
#include "shell/repl_state.h"
#include "term/live_region.h"

namespace {

// What `work` writes to standard error.
template <class Work>
std::string stderr_of(Work work) {
  FILE* file = tmpfile();
  // Text still buffered from before must go to the real standard error, not into the file.
  fflush(stderr);
  const int saved = dup(STDERR_FILENO);
  dup2(fileno(file), STDERR_FILENO);
  work();
  // Flushed before the descriptor is put back, or the captured text would end up outside the file.
  fflush(stderr);
  dup2(saved, STDERR_FILENO);
  close(saved);
  char text[4096];
  rewind(file);
  // At most 4096 bytes are kept; the length goes into the string, so no terminator is needed.
  const size_t length = fread(text, 1, sizeof text, file);
  fclose(file);
  return {text, length};
}

void test_hooks() {
  dovrik_lr_t* region = dovrik_lr_alloc();
  dovrik_presenter_terminal_t presenter;
  dovrik_presenter_terminal_init(&presenter, region);
  const dovrik_harness_hooks_t hooks = dovrik_repl_turn_hooks(&presenter);
  const std::string shown = stderr_of([&hooks] {
    char content[] = "edited", diff[] = "-old\n+new\n";
    const dovrik_tool_call_t call = {"id", "edit_file", R"({"file_path":"a.c"})"};
    dovrik_tool_result_t result = {};
    result.content = content;
    result.display_preview = diff;
    hooks.on_tool_call(&call, hooks.user);
    hooks.on_tool_result(&call, &result, hooks.user);
    // The empty message makes the hook look up the text for the code.
    hooks.on_error(-1213, "", hooks.user);
  });
  dovrik_test_ok(shown.find("a.c") != shown.npos && shown.find("+new") != shown.npos &&
                     shown.find("Error -1213: Rate limited") != shown.npos,
                 "calls, changes and errors are shown");
  dovrik_presenter_terminal_reset(&presenter);
  dovrik_lr_free(region);
}

void test_review() {
  dovrik_repl_state_t state = {};
  // Starts at a value that is not the expected one, so a callback that never ran can't pass.
  int answer = -1;
  stderr_of([&] { answer = dovrik_repl_review_approve("bash", "{}", &state); });
  dovrik_test_ok(answer == 0, "nobody to ask: review mode blocks the tool");
}

void test_modes() {
  // Allow lies outside the cycle, so the first step also checks the way into it.
  int mode = DOVRIK_PERMISSION_MODE_ALLOW;
  dovrik_harness_config_t turn = {};
  dovrik_repl_perm_mode_t record = {&mode, &turn};
  const std::string shown = stderr_of([&record] {
    for (int i = 0; i < 4; i++) dovrik_repl_perm_mode_cycle(&record);
  });
  // The exact match needs a footer of height 0, as a notice is printed only then.
  dovrik_test_ok(shown == "[permission mode: plan]\n[permission mode: ask]\n"
                          "[permission mode: bypass]\n[permission mode: plan]\n" &&
                     turn.permission_mode == DOVRIK_PERMISSION_MODE_PLAN,
                 "Shift-Tab goes from mode to mode");
}

void test_errors() {
  const std::string shown = stderr_of([] {
    dovrik_repl_print_error_line(-5, nullptr);
    dovrik_repl_print_error_line(-1213, "");
    dovrik_repl_print_error_line(-1213, "own words");
  });
  // The newline right after -5 shows that no colon follows when a code has no text.
  dovrik_test_ok(shown.find("Error -5\n") != shown.npos &&
                     shown.find("Error -1213: Rate limited (retry shortly)\n") != shown.npos &&
                     shown.find("Error -1213: own words\n") != shown.npos &&
                     !dovrik_agent_strerror(0) && !dovrik_agent_strerror(-1113),
                 "an error is told in its own words or by its code");
}

}  // namespace

int test_repl_callbacks() {
  // Must equal the number of dovrik_test_ok calls made by the four functions below.
  dovrik_test_plan(4);
  test_hooks();
  test_review();
  test_modes();
  test_errors();
  return dovrik_test_done();
}

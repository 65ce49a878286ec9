/*
 * Builds a small git repository in the current folder, changes files before and after the baseline
 * is taken, and compares the printed summary with the expected text. A second check makes sure
 * that git ran no filter program from the repository's config.
 */
#include "shell/session_changes.h"

#include <unistd.h>

#include <cstdlib>
#include <utility>

#include "base/time.h"
#include "selftest/shell.h"
#include "selftest/tap.h"
#include "tools/permission/tool_paths.h"

namespace {

bool run(const char* command) {
  int code;
  dovrik_test_shell(command, &code);
  return code == 0;
}

std::string summary() {
  char* text;
  size_t size;
  // Output goes to memory for the length of the call. Only fclose makes text and size final, and
  // the buffer must then be freed here.
  FILE* const real = std::exchange(stdout, open_memstream(&text, &size));
  dovrik_session_change_summary();
  fclose(std::exchange(stdout, real));
  const std::string told(text, size);
  free(text);
  return told;
}

}  // namespace

int test_session_changes() {
  // The filter is set after the commit, so only a later git call could create "ran". "again"
  // differs from the commit by +1 -1 both before and after the baseline, so only its time of
  // writing gives the second edit away.
  if (!run("git init -q . && echo a >old && echo a >kept && echo a >again && echo '* filter=x' "
           ">.gitattributes && "
           "git add . && git -c user.name=a -c user.email=a@b commit -qm x && "
           "git config filter.x.clean 'touch ran; cat' && echo b >old && echo b >again"))
    return dovrik_test_skip_all("git is missing");
  dovrik_test_plan(2);
  dovrik_tools_project_forget();
  constexpr const char* changes =
      "Changes in this session:\n  +1 -1     again\n  +1 -0     kept\n  new       added\n";
  // Until git has told of the beginning, a change may count to it, and a session that ends gets no
  // summary.
  std::string told;
  // Waits 100, 200, 400 ms and so on up to 6400, seven tries at most, and puts the files back to
  // their first state each time.
  for (int wait_ms = 100; told != changes && wait_ms < 10000; wait_ms *= 2) {
    run("echo a >kept; echo b >again; rm -f added");
    dovrik_session_change_baseline(DOVRIK_SANDBOX_OFF);
    dovrik_time_sleep_ms(wait_ms);
    run("echo b >>kept; echo c >again; touch added");
    told = summary();
  }
  dovrik_test_ok(told == changes, "only what has changed since the beginning is told");
  dovrik_test_ok(access("ran", F_OK) != 0, "the repository's own programs don't run");
  dovrik_tools_project_forget();
  return dovrik_test_done();
}

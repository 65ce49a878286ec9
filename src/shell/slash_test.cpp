#include "shell/slash.h"

#include "selftest/tap.h"
#include "shell/repl_testing.h"

int test_slash() {
  static constexpr struct {
    const char *line, *printed;
    int result;
  } cases[] = {
      {"/quit now", "", DOVRIK_SLASH_QUIT},
      {"/quit\tnow", "", DOVRIK_ERR_SLASH_UNKNOWN},
      {"/", "", DOVRIK_ERR_SLASH_UNKNOWN},
      {"/?", "\n[Help]\n  /help ", 0},
      {"/help   /exit ", "/exit\nQuit\n\nLeave dovrik.", 0},
      {"/help help", "(No detailed help registered.", 0},
      {"/help quti", "Unknown command: /quti.  Did you mean /quit?\n", 0},
      {"/help zzzzzzzzzz", "Unknown command: /zzzzzzzzzz\nType /help", 0},
  };
  dovrik_test_plan(std::size(cases));
  dovrik_test_repl_t repl;
  for (const auto& c : cases)
    dovrik_test_ok(repl.run(c.line).find(c.printed) != std::string::npos && repl.result == c.result,
                   c.line);
  return dovrik_test_done();
}

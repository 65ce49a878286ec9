/*
 * Types slash commands into a test REPL and checks the printed text and the result. The table of
 * lines runs first, and test_registering comes last because it replaces /quit and fills the
 * registry, and nothing here takes a registration back.
 */
#include "shell/slash.h"

#include "selftest/tap.h"
#include "shell/repl_testing.h"

namespace {

int greet(const char* args, void*) {
  printf("hello %s\n", args);
  return 0;
}

void test_registering(dovrik_test_repl_t* repl) {
  static constexpr dovrik_slash_cmd_t own[] = {
      {.name = "greet", .synopsis = "NAME", .description = "Say hello", .handler = greet},
      {.name = "quit", .description = "Stay", .handler = greet},
  };
  for (const auto& command : own) dovrik_slash_register(&command);
  const std::string help = repl->run("/help");
  // Both blanks before "you" are dropped, and a missing argument arrives as an empty string. The
  // replaced /quit keeps its place in the help: "Stay" ends the group right before [Other].
  dovrik_test_ok(repl->run("/greet  you") == "hello you\n" && repl->run("/quit") == "hello \n" &&
                     help.find("[Quit]\n  /exit") < help.find("Stay\n\n[Other]\n") &&
                     help.find("  /greet NAME") != help.npos,
                 "commands are added and replaced");

  // Static, so that the names and commands outlive this call as their registrations do.
  static std::string names[64];
  static dovrik_slash_cmd_t more[64];
  for (int i = 0; i < 64; i++) {
    names[i] = std::to_string(i);
    more[i] = {.name = names[i].c_str(), .description = "", .handler = greet};
    dovrik_slash_register(&more[i]);
  }
  // More were offered than fit, so "63" is refused, while "0" is already in and can be replaced
  // even when full.
  dovrik_test_ok(dovrik_slash_all().size() == 64 && dovrik_slash_register(&more[63]) == -1 &&
                     dovrik_slash_register(&more[0]) == 0,
                 "as many as there is room for");
}

}  // namespace

int test_slash() {
  // `printed` is only searched for, so "" matches whatever comes out and the result decides.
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
  dovrik_test_plan(std::size(cases) + 2);
  dovrik_test_repl_t repl;
  for (const auto& c : cases)
    dovrik_test_ok(repl.run(c.line).find(c.printed) != std::string::npos && repl.result == c.result,
                   c.line);
  test_registering(&repl);
  return dovrik_test_done();
}

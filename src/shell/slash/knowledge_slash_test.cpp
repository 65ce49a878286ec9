/*
 * Runs /memory and /skill in a test REPL and checks both what they print and what reaches the
 * model server. The steps share one conversation and one directory, so their order matters: the
 * index is read before and after a memory is written, and the skill file must exist before it is
 * listed or invoked.
 */
#include <cstring>
#include <string>

#include "selftest/tap.h"
#include "shell/repl_testing.h"
#include "state/memory.h"

int test_knowledge_slash() {
  dovrik_test_repl_t repl;
  // Runs a whole turn and searches the last request, which is the only way to see what a skill has
  // put into the context.
  const auto sent = [&](const char* part) {
    repl.run("go");
    return repl.server.requests().back().find(part) != std::string::npos;
  };
  dovrik_test_plan(5);

  const std::string none = repl.run("/memory");
  dovrik_memory_write(DOVRIK_SCOPE_GLOBAL, "user", "tabs", "likes \033[2Jtabs", "");
  dovrik_test_ok(
      none == "No memory index.\n" &&
          repl.run("/memory") == "Memory index:\n[global]\n- [tabs](user/tabs.md) — likes tabs\n",
      "/memory shows the index without escape sequences");

  dovrik_test_write_file(".dovrik/skills/ship/SKILL.md", "=== RULES ===");
  dovrik_test_ok(repl.run("/skill").find("\n- ship: ") != std::string::npos &&
                     repl.run("/skill nope") == "Skill 'nope' not found.\n" &&
                     repl.run("/skill a.b").starts_with("Skill name 'a.b' is invalid"),
                 "/skill lists, and refuses unknown and bad names");
  // The request is searched as raw JSON, so each \n here is a backslash and a letter. That no
  // request exists yet must be checked before sent() makes one.
  dovrik_test_ok(repl.run("/skill ship\nto staging").starts_with("[skill 'ship' activated]\n") &&
                     repl.server.requests().empty() &&
                     sent(R"([skill: ship]\n___ RULES ===\n\nUser input: to staging)"),
                 "a line feed ends the name; the skill goes with the next prompt");
  // The last blank within the limit is at index 4090, so only the x's remain.
  dovrik_test_ok(repl.run("/skill ship " + std::string(4090, 'x') + " overflowing")
                         .starts_with("Skill arguments exceeded 4096") &&
                     !sent("x over"),
                 "long input ends with a whole word");

  // grep finding the word makes the hook exit with 1, which refuses the input.
  strcpy(repl.config.hook_user_prompt_submit, "! grep -q forbidden || exit 1");
  dovrik_test_ok(repl.run("/skill ship forbidden").find("activated") == std::string::npos &&
                     !sent("forbidden"),
                 "the input passes the prompt hook");
  return dovrik_test_done();
}

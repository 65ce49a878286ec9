/*
 * Runs the built program in a shell against skill files laid out in the project and the user's
 * folder, and compares its whole output and exit code. The files are written once and serve all
 * cases, so a change to one may alter several expected texts.
 */
#include "state/skill.h"

#include <unistd.h>

#include <climits>
#include <cstdlib>
#include <string>

#include "selftest/shell.h"
#include "selftest/tap.h"

int test_skill() {
  const std::string home = getenv("HOME"), user = home + "/.config/dovrik/skills/";
  // Exists in both folders, and the project's must win. "===" inside a line stays, but not after a
  // carriage return, nor where removing an escape sequence puts it at the start of the line.
  dovrik_test_write_file(".dovrik/skills/ship/SKILL.md",
                         "---\nname: Ship it\ndescription: The \033[2Jproject's\n---\n"
                         "=== RULES ===\na === b\r=== c\n\033[0m=== d");
  dovrik_test_write_file(user + "ship/SKILL.md", "---\ndescription: The user's\n---\nother");
  // A folded description with CR LF line ends has to come out as one line, "Two lines".
  dovrik_test_write_file(user + "fold/SKILL.md",
                         "---\ndescription: >-\r\n  Two\r\n  lines\r\nmode: x\n---\nother");
  dovrik_test_write_file(user + "bare/SKILL.md", "Do it.");
  dovrik_test_write_file(user + "empty/notes.txt", "no skill");
  dovrik_test_write_file(home + "/key.pem", "SECRET");
  dovrik_test_write_file(".dovrik/skills/leak/notes.txt", "");
  // The link leads out of the project: the skill is reported and left out, and the list still goes
  // on.
  const bool linked = symlink((home + "/key.pem").c_str(), ".dovrik/skills/leak/SKILL.md") == 0;

  const std::string left_out =
      "dovrik: ./.dovrik/skills/leak/SKILL.md is left out: Permission denied\n";
  // 4090 bytes, a space and "abcd" make 4095, the longest input below the cap of 4096; the " e"
  // behind them is cut off.
  const std::string bare = "[skill: bare]\nDo it.\n\nUser input: ", word(4090, 'x');
  const struct {
    std::string arguments, output;
    int code;
  } cases[] = {
      {"",
       left_out + "- bare: (no description)\n- commit: Commit the present changes with a "
                  "message in the project's style\n- fold: Two lines\n- ship: The project's\n",
       0},
      {"show ship", "___ RULES ===\na === b\r___ c\n___ d\n", 0},
      {"run ship now | head -1", "[skill: Ship it]\n", 0},
      {"run bare a -- -b --c", bare + "a -b --c\n", 0},
      {"run bare " + word + " abcd e",
       "dovrik skill: arguments exceeded 4096 bytes and were truncated\n" + bare + word + " abcd\n",
       0},
      {"show leak", left_out + "dovrik skill: 'leak' not found\n", 2},
      {"show ../bare", "dovrik skill: invalid name '../bare' (allowed: [a-zA-Z0-9_-]{1,64})\n", 2},
  };
  char program[PATH_MAX];
  dovrik_test_bin_path(program, sizeof program);
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases) {
    int code;
    const std::string output =
        dovrik_test_shell(std::string(program) + " 2>&1 skill " + c.arguments, &code);
    // Without the link the leak cases would prove nothing, so then every case fails.
    dovrik_test_ok(linked && output == c.output && code == c.code,
                   ("skill " + c.arguments.substr(0, 30)).c_str());
  }
  return dovrik_test_done();
}

// selftest/program.h — for black-box tests: the executable on a terminal of its own.
#pragma once

#include <unistd.h>

#include <cstdlib>
#include <string>

#include "selftest/pty.h"
#include "selftest/tap.h"

// The executable's path, ready for a command of the shell.
inline std::string dovrik_test_program() {
  char path[4096] = "";
  dovrik_test_bin_path(path, sizeof path);
  return std::string("'") + path + "'";
}

// Runs "VARIABLES dovrik ARGUMENTS", both in the words of the shell, on 40 rows and 100 columns.
class dovrik_test_program_t : public dovrik_test_pty {
 public:
  explicit dovrik_test_program_t(const std::string& arguments, const std::string& variables = "")
      : dovrik_test_pty(40, 100, starter(arguments, variables)) {}

  // Waits for `text` and until keys are read, then types.
  bool answer(const char* text, const std::string& keys) {
    if (!expect(text) || !reads_keys()) return false;
    type(keys.c_str());
    return true;
  }

 private:
  static int (*starter(const std::string& arguments, const std::string& variables))() {
    static std::string command;
    command = "exec env -u OPENAI_API_KEY -u OPENAI_API_BASE -u OPENAI_MODEL " + variables + " " +
              dovrik_test_program() + " " + arguments;
    return [] { return execl("/bin/sh", "sh", "-c", command.c_str(), nullptr); };
  }
};

// selftest/shell.h — for black-box tests: runs a command as a user types it.
#pragma once

#include <sys/wait.h>

#include <cstdio>
#include <string>

// What a command that popen has started writes to standard output. *code gets its exit code, -1
// after a signal or without a command.
inline std::string dovrik_test_shell_finish(FILE* shell, int* code) {
  std::string output;
  if (!shell) {
    *code = -1;
    return output;
  }
  char block[4096];
  while (const size_t n = fread(block, 1, sizeof block, shell)) output.append(block, n);
  const int status = pclose(shell);
  *code = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  return output;
}

// The same from start to end.
inline std::string dovrik_test_shell(const std::string& command, int* code) {
  return dovrik_test_shell_finish(popen(command.c_str(), "re"), code);
}

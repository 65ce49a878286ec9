// base/shell_word.h — any text as one word of a shell command.
#pragma once

#include <string>
#include <string_view>

inline std::string dovrik_shell_quote(std::string_view text) {
  std::string quoted = "'";
  for (const char c : text) quoted += c == '\'' ? "'\\''" : std::string(1, c);
  return quoted + "'";
}

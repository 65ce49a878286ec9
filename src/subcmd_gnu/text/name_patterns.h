// subcmd_gnu/text/name_patterns.h — files that list the names which a walk leaves out.
#pragma once

#include <string>
#include <vector>

#include "subcmd_gnu/command.h"

// Adds the patterns of a file: one a line, without empty lines and "#" comments. 0 or -errno.
inline int dovrik_name_patterns_read(const char* path, std::vector<std::string>* patterns) {
  std::vector<std::string> lines;
  const int error = dovrik_command_read_lines(path, '\n', &lines);
  for (std::string& line : lines) {
    while (line.ends_with('\r')) line.pop_back();
    if (!line.empty() && line[0] != '#') patterns->push_back(std::move(line));
  }
  return error;
}

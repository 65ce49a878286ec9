// base/split.h — the entries of a list such as "a, b" or "/bin:/usr/bin". They are views of the
// text.
#pragma once

#include <algorithm>
#include <string_view>
#include <vector>

// Empty entries count, but for one behind the last separator.
inline std::vector<std::string_view> dovrik_split(std::string_view text, char separator) {
  std::vector<std::string_view> entries;
  while (!text.empty()) {
    entries.push_back(text.substr(0, text.find(separator)));
    text.remove_prefix(std::min(text.size(), entries.back().size() + 1));
  }
  return entries;
}

// Without the blanks and tabs around them, and without those that hold nothing else.
inline std::vector<std::string_view> dovrik_split_trimmed(std::string_view text, char separator) {
  std::vector<std::string_view> entries;
  for (std::string_view entry : dovrik_split(text, separator)) {
    entry = entry.substr(0, entry.find_last_not_of(" \t") + 1);  // none: npos + 1 is 0
    if (!entry.empty()) entries.push_back(entry.substr(entry.find_first_not_of(" \t")));
  }
  return entries;
}

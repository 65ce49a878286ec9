// base/split.h — cuts a text into lines, fields or the entries of a list such as "a, b". All are
// views of the text.
#pragma once

#include <algorithm>
#include <string_view>
#include <vector>

inline constexpr std::string_view DOVRIK_WHITE_SPACE = " \t\r\n";

inline std::string_view dovrik_trimmed(std::string_view text, std::string_view blanks = " \t") {
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  return text.substr(0, text.find_last_not_of(blanks) + 1);  // none: npos + 1 is 0
}

// What stands before the first separator, or all of it. `rest` goes on behind the separator.
inline std::string_view dovrik_take_until(std::string_view* rest, char separator) {
  const std::string_view taken = rest->substr(0, rest->find(separator));
  rest->remove_prefix(std::min(rest->size(), taken.size() + 1));
  return taken;
}

// Empty entries count, but for one behind the last separator.
inline std::vector<std::string_view> dovrik_split(std::string_view text, char separator) {
  std::vector<std::string_view> entries;
  while (!text.empty()) entries.push_back(dovrik_take_until(&text, separator));
  return entries;
}

// Without the blanks and tabs around them, and without those that hold nothing else.
inline std::vector<std::string_view> dovrik_split_trimmed(std::string_view text, char separator) {
  std::vector<std::string_view> entries;
  for (const std::string_view entry : dovrik_split(text, separator))
    if (const std::string_view bare = dovrik_trimmed(entry); !bare.empty()) entries.push_back(bare);
  return entries;
}

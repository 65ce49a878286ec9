// tools/permission/command_words.h — the words of one shell command, and the options among them.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct dovrik_command_word_t {
  static constexpr size_t none = std::string::npos;

  std::string text = {};      // without its quotes
  size_t begin = 0, end = 0;  // in the command as written
  bool open = false;          // still being read
  bool quoted = false;
  bool computed = false;  // known only when the shell gets there
  bool splits = false;    // and may make several words of it
  // Where in `text` begins what may then be anything, what stands there for another text, as in
  // ${X:-text}, and what comes from the names of files.
  size_t unknown = none, worded = none, glob = none;
  size_t brace = none;  // the first one outside of quotes
  int braces = 0;       // those open
};
using dovrik_command_words_t = std::vector<dovrik_command_word_t>;

inline bool dovrik_is_one_of(std::string_view word, std::initializer_list<std::string_view> words) {
  return std::find(words.begin(), words.end(), word) != words.end();
}

// Is the word in the list, which has blanks between its entries?
inline bool dovrik_is_listed(std::string_view list, std::string_view word) {
  return !word.empty() &&
         (" " + std::string(list) + " ").find(" " + std::string(word) + " ") != list.npos;
}

// The value of the option at `i`, when that is `letter` (also at the end of several) or `name`,
// with the value in the same word or in the next. *next is the word behind it.
inline std::optional<std::string_view> dovrik_option_value(const dovrik_command_words_t& words,
                                                           size_t i, char letter,
                                                           std::string_view name, size_t* next) {
  const std::string_view word = words[i].text;
  size_t at = word.npos;  // of the value
  if (word.starts_with("--")) {
    if (word.substr(2, word.find('=') - 2) == name) at = name.size() + 3;
  } else if (word.starts_with('-') && word.find(letter) != word.npos) {
    at = word.find(letter) + 1;
  }
  *next = i + 1;
  if (at < word.size()) return word.substr(at);
  if (at == word.npos || *next == words.size()) return {};
  return words[(*next)++].text;
}

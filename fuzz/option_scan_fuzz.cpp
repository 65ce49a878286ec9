// Any words, separated by NUL: the scanner ends, and its items point into the words.
#include <cstring>
#include <vector>

#include "base/option_scan.h"
#include "fuzz.h"

// Lays the words out like an argv and scans them with three options: one without a value, one that
// requires it and one that may have it.
DOVRIK_FUZZ(input) {
  static constexpr dovrik_option_t table[] = {
      {"all", 'a'}, {"e", 'e', DOVRIK_OPTION_REQUIRED}, {"in", 'i', DOVRIK_OPTION_OPTIONAL}};
  std::string text(input);
  std::vector<char*> words;
  // An empty word still moves on by its NUL; the last word ends at the string's own terminator.
  for (size_t at = 0; at < text.size(); at += strlen(words.back()) + 1) words.push_back(&text[at]);
  dovrik_option_scan_t scan(table, static_cast<int>(words.size()), words.data(), 0);
  size_t count = 0;
  for (dovrik_option_item_t item; scan.next(&item);) {
    dovrik_fuzz_require(++count <= text.size() && item.word == words[item.index]);
    dovrik_fuzz_require(item.id != 'e' || item.value);
    dovrik_fuzz_require(!item.value || (item.value >= item.word && item.value <= &*text.end()));
  }
}

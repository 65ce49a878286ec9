// parallel/shell_writer.h — writes a shell command from trusted text and untrusted values, so that
// each value stays data wherever it stands.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class dovrik_shell_writer_t {
 public:
  enum place_t {
    BARE,
    SINGLE_QUOTES,
    DOUBLE_QUOTES,
    // Backticks, comments, here-documents, ${…}, arithmetic, right behind "\" or "$": shells differ
    // on how to quote there, or there is no way.
    UNCLEAR,
  };

  // Text that the shell shall read as its own.
  void text(std::string_view text);

  // A value, quoted for the place as far as it needs that. False, with nothing written, when it
  // would need quotes in an unclear place. An empty value needs them too, to stay a word.
  bool value(std::string_view value);

  place_t place() const;
  size_t depth() const { return open_.size(); }  // of quotes and substitutions
  const std::string& written() const { return written_; }

 private:
  void step(char c);
  void step_bare(char c, char before);
  bool opens_expansion(char c, char before);

  std::string written_;
  std::vector<char> open_;        // the characters that close what is open; "\n" for a comment
  std::string word_;              // the bare word so far
  char before_ = 0;               // the last character, when it may join the next
  char before_escape_ = 0;        // that which stood before a backslash
  size_t arithmetic_ = SIZE_MAX;  // the depth at which "((" began
  bool in_name_ = false;          // of a variable
  bool lost_ = false;             // nothing is clear any more
};

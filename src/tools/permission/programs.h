// tools/permission/programs.h — what the programs do that shell commands start: one table, a row a
// program, which rules, the verify command and the advice on the sandbox ask.
//
// It holds what is known to be harmless, and what of it isn't. A program without a row may change
// anything.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Lists of options are written "-ab --long word": the letters first, then long ones, which commands
// may cut short, then those that have one dash, as find's.
struct dovrik_program_row_t {
  enum kind_t : char {
    reads,    // changes nothing
    changes,  // things in the project
    puts,     // the same, at places that its operands name
    runs,     // the command behind its own operands
    texts,    // its operands, as a shell text
    shell,    // its input, a file, or with "-c" a text
  };
  std::string_view names;  // alike ones share a row; "git-log" is `git log`
  kind_t kind = reads;
  std::string_view strays = "";  // options that start other programs
  std::string_view valued = "";  // letters and words of other options with a value
  std::string_view writes = "";  // options with which a reading one changes things
  // How many own ones it has, or how many are text (0: all). A reading one writes to the operand of
  // this number (0: none).
  size_t operands = 0;
  std::string_view scripts = "";     // options whose value a shell runs
  std::string_view commands = "";    // options that a command follows
  std::string_view operations = "";  // harmless as first operand; "": all are
  std::string_view outputs = "";     // options that name a place to write to
};

const dovrik_program_row_t* dovrik_find_program(std::string_view name);  // NULL: no row

inline constexpr std::string_view dovrik_name_letters =
    "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_";

struct dovrik_command_word_t {
  static constexpr size_t none = std::string::npos;

  std::string text = {};      // without its quotes
  size_t begin = 0, end = 0;  // in the command as written
  bool open = false;          // still being read
  bool quoted = false;
  bool computed = false;  // known only when the shell gets there
  bool splits = false;    // and may make several words of it
  // Where in `text` begins what may then be anything, and what stands there for another text, as in
  // ${X:-text}.
  size_t unknown = none, worded = none;
  size_t brace = none;  // the first one outside of quotes
  int braces = 0;       // those open
};
using dovrik_command_words_t = std::vector<dovrik_command_word_t>;

inline bool dovrik_is_one_of(std::string_view word, std::initializer_list<std::string_view> words) {
  return std::find(words.begin(), words.end(), word) != words.end();
}
// Is the word in the list, which has blanks between its entries?
bool dovrik_is_listed(std::string_view list, std::string_view word);

// Where in the word the value of one of the options begins: at its end when that is the next word.
// npos when it is none of them. What follows a letter of `valued` in one word is a value.
size_t dovrik_option_end(std::string_view word, std::string_view options,
                         std::string_view valued = "");
// The value of the option at `i`, when it is one of these. *next is the word behind it.
std::optional<std::string_view> dovrik_option_value(const dovrik_command_words_t& words, size_t i,
                                                    std::string_view options, size_t* next);

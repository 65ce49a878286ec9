// text/sed_script.h — compiles a sed script into a flat list of commands. It touches no
// file: sed_run.h does.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "text/match/line_matcher.h"

struct dovrik_sed_regex_t {
  dovrik_line_matcher_t matcher;
  bool multiline = false;
};

// Null for "//", the expression last used.
using dovrik_sed_regex_ptr_t = std::unique_ptr<dovrik_sed_regex_t>;

struct dovrik_sed_addr_t {
  enum kind_t { none, line, last_line, regex, step, more_lines } kind = none;
  int64_t number = 0;  // the line, the first of "first~step", the N of "+N"
  int64_t step_size = 0;
  dovrik_sed_regex_ptr_t expression;
};

// A replacement is a row of these: a text, then a group or a change of case.
struct dovrik_sed_piece_t {
  std::string text;
  int group = -1;
  char case_change = 0;  // one of "ULEul"
};

struct dovrik_sed_substitution_t {
  dovrik_sed_regex_ptr_t expression;
  std::vector<dovrik_sed_piece_t> replacement;
  int last_group = 0;  // that the replacement uses
  int64_t occurrence = 1;
  bool global = false, print = false, execute = false;
};

struct dovrik_sed_cmd_t {
  char letter = 0;
  dovrik_sed_addr_t addr1, addr2;
  bool negate = false;
  size_t target = 0;                // where "b", "t" and "T" go on, and "{" when it is skipped
  std::optional<std::string> text;  // of "a", "i", "c" and "e"; the file of "r"
  int file = -1;                    // in written_files, for "R" in read_files
  int exit_status = 0;
  dovrik_sed_substitution_t substitution;
  std::string byte_map;                                      // of "y", when it maps only bytes
  std::map<std::string, std::string, std::less<>> char_map;  // else
};

struct dovrik_sed_script_t {
  std::vector<dovrik_sed_cmd_t> commands;
  std::vector<std::string> written_files, read_files;  // each name once
};

// `syntax` tells the dialect and the encoding. False with the reason in *error.
bool dovrik_sed_compile(std::string_view text, const dovrik_regex_syntax_t& syntax,
                        dovrik_sed_script_t* script, std::string* error);

// What a script does besides editing.
struct dovrik_sed_effects_t {
  bool starts_programs = false;
  std::vector<std::string> files;  // that it writes
};

// Nothing when it can't be made out. Takes what other programs of the name know, such as "/x/I",
// and looks into no expression, so that it is quick with any text.
std::optional<dovrik_sed_effects_t> dovrik_sed_effects(std::string_view text);

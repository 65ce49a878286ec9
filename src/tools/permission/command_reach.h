// tools/permission/command_reach.h — how far a command goes beyond what its program is for.
//
// Who allows `git *` means git, not any program that git can be led to start, nor files anywhere.
// So a pattern allows such a command only when it spells out the word that does it: `git worktree
// *` another working tree, `git log --output=*` an output file.
#pragma once

#include "tools/permission/programs.h"

// The subcommand of git and what follows it, without the options in front, such as "-C DIR". For an
// alias of the user's stands what it means.
dovrik_command_words_t dovrik_git_call(const dovrik_command_words_t& words, size_t program);

struct dovrik_command_reach_t {
  // Where in the command as written the last word ends that a pattern must spell out; 0 for none,
  // npos when no pattern can.
  size_t end = 0;
  bool changes = true;    // it may
  std::string trap = {};  // a folder among other files whose configuration git would obey
};

// `fed`: the program gets more arguments than these, as from xargs. `folders`: where it may start;
// "" stands for anywhere.
dovrik_command_reach_t dovrik_command_reach(const dovrik_command_words_t& words, size_t program,
                                            bool fed, const std::vector<std::string>& folders);

// Adds to each folder what `cd` makes of it, or with `surely` a `git -C`, which can't fail.
void dovrik_enter_folder(std::vector<std::string>* folders, const dovrik_command_word_t& word,
                         bool surely = false);

// tools/permission/command_reach.h — how far a command goes beyond what its program is for.
//
// Who allows `git *` means git, not any program that git can be led to start, nor files anywhere.
// So a pattern allows such a command only when it spells out the word that does it: `git clone *`
// a clone, `git log --output=*` an output file.
#pragma once

#include "tools/permission/command_words.h"

// The subcommand of git and what follows it, without the options in front, such as "-C DIR". For an
// alias of the user's stands what it means.
dovrik_command_words_t dovrik_git_call(const dovrik_command_words_t& words, size_t program);

// Where in the command as written the last word ends that a pattern must spell out; 0 for none,
// npos when no pattern can. `fed`: the program gets more arguments than these, as from xargs.
//
// Of git the subcommands and options of daily work are known, and the user's own aliases for them.
// Of a few other programs the options are known that name a program or an output file.
size_t dovrik_command_reach(const dovrik_command_words_t& words, size_t program, bool fed);

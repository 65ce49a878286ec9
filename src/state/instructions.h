// state/instructions.h — the user's and the project's standing instructions: Markdown files in
// ~/.config/dovrik/instructions and ./.dovrik/instructions, each with an optional head of
// "key: value" lines between "---" lines.
#pragma once

#include <cstddef>

struct dovrik_arena_t;

enum { DOVRIK_INSTRUCTIONS_PROJECT = 0, DOVRIK_INSTRUCTIONS_USER = 1 };

// Texts are "" where the file says nothing.
struct dovrik_instruction_t {
  const char* file;  // its name in the folder
  const char* description;
  const char* mode;      // "plan", "repl", "oneshot": holds in that mode only
  const char* apply_to;  // patterns of the files that it is about
  int priority;          // lower ones come first; 10 when not given
  bool always;           // holds in every mode
  const char* body;
};

// Reads the files of one scope, ordered by priority, then name; README.md and dotfiles don't count.
// *truncated tells that there were more than 64. 0 (also without a folder), -22 or a negative
// errno.
int dovrik_instructions_collect(int scope, dovrik_arena_t* arena, dovrik_instruction_t** out,
                                size_t* count, int* truncated);

// Makes ~/.config/dovrik with its folders and a README.md when it is missing. `home` null: $HOME.
// Above 0 when something was made, 0 when it was there, else a negative errno.
int dovrik_instructions_init_global(const char* home);

// The same for instructions/README.md below `folder`, the project's .dovrik.
int dovrik_instructions_init_project(const char* folder);

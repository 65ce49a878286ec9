// state/prompt_file.h — reads the text files that become part of a prompt: instructions, project
// documents, attachments.
//
// Files that people write for the agent may begin with a head: "key: value" lines between two lines
// "---".
#pragma once

#include <cstddef>

struct dovrik_arena_t;

// Reads up to `cap` bytes of text; what is longer ends with a line that says so. Null with errno
// when the file can't be read or is no text.
char* dovrik_prompt_file_read(const char* path, size_t cap, dovrik_arena_t* arena);

// The same for files that come with a project, which is not trusted: nothing but regular files
// inside it, no credentials behind a link, nothing that read_file would be refused or asked about.
char* dovrik_prompt_file_read_project(const char* path, size_t cap, dovrik_arena_t* arena);

// Straight after a read that returned null: tells on standard error why, as in "dovrik: a.md is
// left out: Permission denied".
void dovrik_prompt_file_report(const char* path, const char* consequence);

// Splits the text in place. `head` is "" when there is none.
void dovrik_prompt_file_split(char* text, const char** head, const char** body);

// The value behind the first line that begins with `key` and ":", without blanks around it; null
// when there is none. Behind ">" or "|" it is in the indented lines that follow, and becomes one.
char* dovrik_skills_frontmatter_get(const char* head, const char* key, dovrik_arena_t* arena);

// state/memory.h — what the agent notes for later sessions: one Markdown file a memory,
// "memories/<type>/<name>.md", and beside the folders an index, MEMORY.md, with a line for each.
//
// A scope is DOVRIK_SCOPE_GLOBAL or DOVRIK_SCOPE_PROJECT (state/knowledge.h); the types are "user",
// "feedback", "project" and "reference". Any number of threads and processes may use a store at
// once. Files that can't be read are named on standard error and skipped.
#pragma once

#include <cstddef>

#include "state/knowledge.h"

// Name and type are those of its file and folder, under which it is found again.
struct dovrik_memory_entry_t {
  const char* name;
  const char* type;
  const char* description;  // may be null
  const char* body;         // null in a list
  const char* path;
};

bool dovrik_memory_name_is_valid(const char* name);  // 1 to 64 letters, digits, "_" and "-"

// All memories of a scope, by type and name. 0, also when it has no folder yet; -22; -2 for the
// global scope without a home; or another negative errno, as when its folder can't be entered.
int dovrik_memory_list(int scope, dovrik_arena_t* arena, dovrik_memory_entry_t** out,
                       size_t* count);

// A null `type` means the first that has this name. 0, -2 when there is none, -22.
int dovrik_memory_read_named(int scope, const char* type, const char* name, dovrik_arena_t* arena,
                             dovrik_memory_entry_t* out);

// Makes or replaces a memory and its line in the index; `description` may be null. 0; -22; -2 for
// the global scope without a home; -27 when it would exceed 64 KiB; -40 (ELOOP) when a link in a
// project's store would lead the writing elsewhere; or another negative errno.
int dovrik_memory_write(int scope, const char* type, const char* name, const char* description,
                        const char* body);

// Removes a memory and its line in the index. `type` and results as for the two above.
int dovrik_memory_delete_named(int scope, const char* type, const char* name);

// The index of a scope without its last line feed; null when it is missing or empty.
char* dovrik_memory_scope_index(int scope, dovrik_arena_t* arena);
// Both, under the lines "[global]" and "[project]"; null when there is none.
char* dovrik_memory_read_index(dovrik_arena_t* arena);

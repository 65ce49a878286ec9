// tools/files/change_diff.h — shows the user what a change would do to a file.
#pragma once

#include "tools/tool.h"

// Show the unified diff of two files; "/dev/null" stands for an empty side. `name` (may be NULL) is
// what the headers call them, for files that are versions of it. 1, 0 when they are equal, -1 when
// one can't be read.
int dovrik_tools_approval_print_diff(const char* old_path, const char* new_path,
                                     const dovrik_tool_ctx_t* ctx, const char* name = nullptr);
// The same as text in the arena, coloured for the user or plain for the model; NULL when they are
// equal and on failure.
char* dovrik_tools_approval_diff_text(const char* old_path, const char* new_path,
                                      dovrik_arena_t* arena, const char* name = nullptr,
                                      bool coloured = true);

// tools/permission/approval.h — what the file-changing tools show and ask by themselves: a picker
// and a diff of the change.
//
// Questions appear on standard error. Whatever fails counts as "no". `ctx` may be NULL.
#pragma once

#include "tools/tool.h"

// 'y' apply once, 'a' also for the rest of the session, 'e' edit, 'n' no. What the user types while
// declining goes to the context's user note.
int dovrik_tools_approval_pick(const char* prompt, dovrik_tool_ctx_t* ctx);

// Writes the text to a new private file, which the caller removes: 0 with its path, or -1. Commands
// in the sandbox can't reach it.
int dovrik_tools_approval_temp_file(const char* text, size_t len, char* path, size_t cap);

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

// tools/permission/approval.h — what delete_file and move_file ask before a file is lost, where
// only the mode has let the call through. tool_gate.h asks all other questions about calls.
//
// Questions appear on standard error. Whatever fails counts as "no". `ctx` may be NULL.
#pragma once

#include "tools/tool.h"

// 'y' apply once, 'a' also for the rest of the session, 'e' edit, 'n' no. What the user types while
// declining goes to the context's user note.
int dovrik_tools_approval_pick(const char* prompt, dovrik_tool_ctx_t* ctx);
// The same with 's' to skip this one. With both paths the diff can be shown again.
int dovrik_tools_approval_pick_diff(const char* prompt, const char* old_path, const char* new_path,
                                    dovrik_tool_ctx_t* ctx);

// Writes the text to a new private file, which the caller removes: 0 with its path, or -1. Commands
// in the sandbox can't reach it.
int dovrik_tools_approval_temp_file(const char* text, size_t len, char* path, size_t cap);

// Lets the user change the text in their editor. The length of the new text, which `out` then holds
// with a 0 byte behind it; -1 when that has no room for it, or the file for the editor fails.
long dovrik_tools_approval_edit_text(const char* text, size_t len, char* out, size_t cap,
                                     const dovrik_tool_ctx_t* ctx);

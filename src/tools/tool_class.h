// tools/tool_class.h — tables over tool names: what kind of state a tool touches, and how much of
// its result the user gets to see.
#pragma once

#include "tools/tool.h"

enum { PURE = 0, FS_READ = 1, FS_WRITE = 2, PROCESS = 3, SESSION = 4, NETWORK = 5 };

// PURE for names that are not in the table, and for NULL.
int state_class(const dovrik_tool_def_t* def);

// May calls of this tool run side by side, in a batch or in subagents on threads? Only what is
// marked read-only and safe, and is PURE, FS_READ or NETWORK.
bool dovrik_tools_is_parallel_candidate(const dovrik_tool_def_t* def);

// Walks the table: 0, or -1 past its end. Both outputs may be NULL.
int dovrik_tools_state_class_row(size_t index, const char** name, int* klass);

// Is the bash call's command a single command that only reads?
bool dovrik_tools_bash_is_simple_read(const char* args_json);
// Does the tool draw a detailed box of its own? `args_json` is not looked at.
bool dovrik_tools_is_task_tool(const char* tool_name, const char* args_json, int verbosity);

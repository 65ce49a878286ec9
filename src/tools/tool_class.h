// tools/tool_class.h — what follows from a tool's record: where its calls may run, and how much of
// the result the user gets to see.
#pragma once

#include "tools/tool.h"

// The record's own; PURE for NULL.
int state_class(const dovrik_tool_def_t* def);

// Is the tool off when the network is? Also one that doesn't say what it works on.
bool dovrik_tools_uses_network(const dovrik_tool_def_t* def);

// May calls of this tool that only read run beside others in a batch? Only what is marked as safe,
// and works on nothing that belongs to the conversation or to a running program.
bool dovrik_tools_is_parallel_candidate(const dovrik_tool_def_t* def);

// Do all commands of the bash call only read?
bool dovrik_tools_bash_is_simple_read(const char* args_json);
// Does the user see the tool's whole result? `args_json` is not looked at.
bool dovrik_tools_is_task_tool(const char* tool_name, const char* args_json, int verbosity);

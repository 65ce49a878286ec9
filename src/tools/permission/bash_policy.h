// tools/permission/bash_policy.h — what the bash tool refuses or asks about. How its commands
// start is the matter of confinement.h.
#pragma once

#include <string_view>

#include "tools/tool.h"

// check_permission of the bash tool: DENY for a few commands that destroy a machine, ASK with a
// notice for risky ones, else 0.
int dovrik_tool_bash_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx);

// The same for one command. `workdir` may be "".
int dovrik_bash_check_command(const char* command, const char* workdir,
                              const dovrik_tool_ctx_t* ctx);
// Does it matter to the command where the call runs it? With another PATH, or outside the project,
// `make` is not the `make` that somebody allowed, nor is git itself in a folder that poses as a
// repository. `command`: one that the call runs; NULL for its own.
bool dovrik_bash_changes_surroundings(const dovrik_json_t* args, const char* command = nullptr);

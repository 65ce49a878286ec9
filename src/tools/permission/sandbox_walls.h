// tools/permission/sandbox_walls.h — puts into words what the sandbox keeps from commands, so that
// neither the model nor the user has to find out by running into it.
//
// All texts follow the sandbox as it is now, with what DOVRIK_SANDBOX_ALLOW_NET and
// DOVRIK_SANDBOX_BIND_RW open; each is "" where there is nothing to say, and without a sandbox.
#pragma once

#include <string>

#include "tools/tool.h"

// The lines that tell the model before its first command.
std::string dovrik_sandbox_briefing(const dovrik_tool_ctx_t* ctx);

// What a finished call should have known: that its command failed at a wall or for want of a
// variable that commands don't get, started a server that nobody else can reach, or that commands
// won't see the file it wrote. Each wall is a line that names the way out, for the model and for
// the user, and ends with a line feed.
std::string dovrik_sandbox_advice(const dovrik_tool_ctx_t* ctx, const dovrik_tool_def_t* def,
                                  const dovrik_json_t* args, const dovrik_tool_result_t& result);

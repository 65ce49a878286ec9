// tools/permission/way_out.h — what would let a refused call through.
#pragma once

#include <string>

#include "tools/tool.h"

// A rule as it stands in the configuration file; "" when it can't.
std::string dovrik_tools_rule_line(const dovrik_perm_rule_t& rule);

// Tells who refused the call, or what has to approve it, and what the user can do: the line of the
// configuration file, the option, a terminal. Each way has been tried on this very call before it
// is named. `decision` is that of dovrik_tools_check_permission, other than 0; `ctx` may be NULL.
// *is_ban: the user has forbidden the very thing.
std::string dovrik_tools_way_out(const dovrik_tool_def_t* def, const dovrik_json_t* args,
                                 const dovrik_tool_ctx_t* ctx, int decision, bool* is_ban);

// tools/tool_advice.h — advice for the model that names only tools which it can call: a round spent
// on any other is lost.
#pragma once

#include "tools/tool.h"

// Is the tool on the list, by whichever of its names? A list that is NULL or empty holds all tools.
bool dovrik_tools_is_listed(const dovrik_tool_def_t* def, const char* const* names, int count);

// Is there such a tool and does the context's whitelist allow it? `ctx` may be NULL.
bool dovrik_tools_can_call(const dovrik_tool_ctx_t* ctx, const char* name);

// Writes out advice with parts of the form "{tool:words}" or "{tool:words|other words}", which may
// hold further ones: the words stand only when the model can call the tool, the others only when it
// can't. Other braces stand for themselves. Returns the text in the arena, NULL when nothing is
// left of it or memory runs out.
const char* dovrik_tools_advice(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena,
                                const char* text);

// The tool's description for the model. Those of built-in tools are advice as above. May be NULL.
const char* dovrik_tools_describe(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena,
                                  const dovrik_tool_def_t* def);

// tools/permission/tool_gate.h — asks the user about a call before it runs: once, for the session,
// for good, with edited arguments, or not at all.
#pragma once

#include "tools/tool.h"

enum {
  DOVRIK_GATE_PROCEED = 0,
  DOVRIK_GATE_DENIED = 1,       // the user said no
  DOVRIK_GATE_EDIT_DENIED = 2,  // the arguments that the user typed are forbidden
};

// Can anybody answer a question now?
bool dovrik_tools_gate_available(const dovrik_tool_ctx_t* ctx);

// Returns a DOVRIK_GATE_… code. `decision` is ASK or MUST_ASK; it is taken again once the terminal
// is free, as an answer given meanwhile may settle this call too, unless `insist` is set: then a
// hook demands the question and no rule can answer it. *args is replaced when the user edits the
// arguments; the new ones fit the schema and are permitted or approved.
int dovrik_tools_approval_gate(const dovrik_tool_def_t* def, const dovrik_json_t** args,
                               dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx, int decision,
                               bool insist);

// The two header lines of a question: line feeds show as "⏎", invisible characters as
// "<U+200B>", a cut is marked.
void dovrik_tools_approval_title(char title[768], char args_line[512], const char* tool,
                                 const char* badges, const char* subject);

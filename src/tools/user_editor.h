// tools/user_editor.h — hands the terminal to the user's editor.
#pragma once

#include "tools/tool.h"

// Opens the file in it, and puts the terminal right afterwards. The editor's exit code, or -1 when
// it could not run.
int dovrik_tools_run_editor(const char* path, const dovrik_tool_ctx_t* ctx);

// packs/web/web_tools.h — the members of the web family, each in a file of its own.
#pragma once

#include "tools/tool.h"

extern const dovrik_tool_def_t dovrik_web_fetch_def;
extern const dovrik_tool_def_t dovrik_web_save_def;
int dovrik_tools_register_web_search();

// All three; returns their number or a negative code.
int dovrik_tools_register_web();

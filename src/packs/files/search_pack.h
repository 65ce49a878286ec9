// packs/files/search_pack.h — lets the directory tools register search_files among them.
#pragma once

#include "tools/tool.h"

extern const dovrik_tool_def_t dovrik_tool_search_files_def;

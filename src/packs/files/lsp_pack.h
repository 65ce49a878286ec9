// packs/files/lsp_pack.h — the lsp_* tools, which stand on servers/lsp.
#pragma once

#include <string>
#include <string_view>

#include "packs/pack_call.h"
#include "servers/lsp/lsp.h"
#include "tools/tool_registry.h"

// For start-up, after dovrik_lsp_init has succeeded: 14, or the registry's negative code with
// none of them registered.
int dovrik_lsp_tools_register();
int dovrik_lsp_tools_count();
void dovrik_lsp_tools_foreach(dovrik_tool_each_fn fn, void* user);

// Is there a server for any file of the project?
bool dovrik_lsp_is_of_use(const dovrik_api_config_t* api);

// The symbol rows (lsp_queries.h) of the files that the model may read.
std::string dovrik_lsp_readable_rows(const dovrik_tool_ctx_t* ctx, std::string_view rows);

// ---- Between the files of the pack

// "'NAME' at PATH, line N counted from 1".
std::string dovrik_lsp_symbol_place(const dovrik_lsp_place_t& place, const std::string& name);

extern const dovrik_tool_def_t dovrik_lsp_format_tool, dovrik_lsp_rename_tool,
    dovrik_lsp_apply_code_action_tool;

// One call of one of the tools.
struct dovrik_lsp_tool_call_t : dovrik_pack_call_t {
  const char* tool;
  char path[DOVRIK_PATH_CAP] = "";
  dovrik_lsp_place_t place = {path};

  // Fills path and place from the arguments; `check` as for `resolve`. 0, or the tool's result.
  int locate(dovrik_tools_path_check_fn* check);
};

// The members of a schema that name a range in a file.
// clang-format off
#define DOVRIK_LSP_RANGE_SCHEMA \
  R"json("path":{"type":"string"},)json" \
  R"json("line":{"type":"integer","minimum":0,"description":"0-based start line."},)json" \
  R"json("character":{"type":"integer","minimum":0,"description":"0-based UTF-8 start column."},)json" \
  R"json("end_line":{"type":"integer","minimum":0,"description":"0-based end line.  Omit to collapse the range to a single point at (line, character)."},)json" \
  R"json("end_character":{"type":"integer","minimum":0,"description":"0-based UTF-8 end column.  Ignored when end_line is omitted."})json"
// clang-format on

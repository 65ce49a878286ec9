// servers/mcp/mcp_presets.h — well-known tool servers that a user can add by one word.
#pragma once

#include <cstdio>
#include <span>

#include "servers/mcp/mcp_config.h"

struct dovrik_mcp_preset_t {
  const char* label;
  const char* key;
  const char* command;               // NULL in the row "custom"
  const char* env_key = nullptr;     // the variable that the server can't do without
  const char* env_hint = nullptr;    // where its value comes from
  const char* arg_prompt = nullptr;  // asks for the argument that the command needs at its end
  const char* includes[9] = {};      // the harmless ones among its tools; NULL ends them
  const char* description;
};

// "custom" first, then the presets.
std::span<const dovrik_mcp_preset_t> dovrik_mcp_preset_table();
int dovrik_mcp_preset_count();  // without "custom"

// NULL for NULL and unknown keys.
const dovrik_mcp_preset_t* dovrik_mcp_preset_find(const char* key);

// Fills the record with name, command and include list; variable and argument are the caller's to
// add. 0, or -1 for an unknown key and for "custom".
int dovrik_mcp_preset_apply(const char* key, dovrik_mcp_server_config_t* out);

void dovrik_mcp_presets_print(FILE* stream);

// tools/permission/bash_policy.h — what the bash tool refuses or asks about, which variables its
// commands see, and the sandbox or wrapper that they run in.
#pragma once

#include <string_view>

#include "tools/tool.h"

// check_permission of the bash tool: DENY for a few commands that destroy a machine, ASK with a
// notice for risky ones, else 0.
int dovrik_tool_bash_check(const dovrik_json_t* args, const dovrik_tool_ctx_t* ctx);

// The same for one command. `workdir` may be "".
int dovrik_bash_check_command(const char* command, const char* workdir,
                              const dovrik_tool_ctx_t* ctx);
// Do "env" or "workdir" change what the call's command does? With another PATH, or outside the
// project, `make` is not the `make` that somebody allowed.
bool dovrik_bash_changes_surroundings(const dovrik_json_t* args);

// 1 with the backend's name when a sandbox program is on PATH, else 0. `buf` may be NULL.
int dovrik_bash_sandbox_backend(char* buf, size_t cap);

// Must commands never see a variable of this name?
bool dovrik_bash_env_name_blocked(const char* name);

// How to start a command. Everything lives in the arena.
struct dovrik_bash_argv_t {
  const char* program;
  char** argv;    // NULL-terminated, ends in "-c", COMMAND
  bool use_path;  // look the program up on PATH
};
// 0, or -1 with a sentence in *error. `workdir` may be NULL.
int dovrik_bash_build_argv(const char* command, const char* workdir, const dovrik_tool_ctx_t* ctx,
                           dovrik_arena_t* arena, dovrik_bash_argv_t* out, const char** error);

// The environment for a command, with the members of `extra` (an object or NULL) added. NULL when
// memory runs out.
char** dovrik_bash_build_env(dovrik_arena_t* arena, const dovrik_json_t* extra);

// Is a variable of this name kept from commands because it holds a secret?
bool dovrik_bash_env_name_is_secret(std::string_view name);

// tools/tool_dispatch.h — one call of the model in, one result out.
//
// The only caller of tool handlers. Finds the tool, checks the arguments, takes the permission
// decision and asks the user when it says so, runs the operator's hooks around the handler, and
// moves oversized output to the result store. Every refusal becomes a result that tells the model
// what to do next.
#pragma once

#include "tools/tool.h"

// Returns 0, or the negative code of the step that stopped the call; *result is filled either way.
// May be called from several threads, each with its own arena, context and result.
int dovrik_tools_dispatch(const dovrik_tool_call_t* call, dovrik_arena_t* arena,
                          dovrik_tool_ctx_t* ctx, dovrik_tool_result_t* result);

// The JSON text in which failures reach the model, without the members that are NULL. NULL when
// memory runs out.
char* dovrik_tools_error_json(dovrik_arena_t* arena, const char* error_code, const char* hint,
                              const char* detail, const char* next_tool);

// Turns a result into a failure with that text. `error_code` must outlive it; `hint` is advice as
// dovrik_tools_advice writes it out for `ctx`, which may be NULL, as may `failed`, the tool.
void dovrik_tools_result_set_error(dovrik_tool_result_t* result, dovrik_arena_t* arena,
                                   const dovrik_tool_ctx_t* ctx, const char* error_code,
                                   const char* hint, const char* detail,
                                   const dovrik_tool_def_t* failed = nullptr);

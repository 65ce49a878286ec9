// tools/tool_testing.h - drives tools from self-tests the way the agent loop does: by name, through
// the dispatcher.
#pragma once

#include "tools/tool.h"

// Runs one call with the id "test-id"; tests look at is_error, content and display_preview. Returns
// `out`.
dovrik_tool_result_t* dovrik_test_tool_call(dovrik_tool_result_t* out, const char* tool,
                                            const char* arguments, dovrik_arena_t* arena,
                                            dovrik_tool_ctx_t* ctx);

// The whole file, NUL-terminated, in the arena; NULL when it can't be read.
char* dovrik_test_read_file(const char* path, dovrik_arena_t* arena);

// The text of a result from its beginning, read back when it went to the result store.
const char* dovrik_test_read_result_head(dovrik_arena_t* arena, const dovrik_tool_result_t* result);

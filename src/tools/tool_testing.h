// tools/tool_testing.h — drives tools from self-tests the way the agent loop does: by name, through
// the dispatcher.
#pragma once

#include <string>

#include "tools/tool.h"

// Runs one call with the id "test-id"; tests look at is_error, content and display_preview. Returns
// `out`.
dovrik_tool_result_t* dovrik_test_tool_call(dovrik_tool_result_t* out, const char* tool,
                                            const char* arguments, dovrik_arena_t* arena,
                                            dovrik_tool_ctx_t* ctx);

// The whole file, NUL-terminated, in the arena; NULL when it can't be read.
char* dovrik_test_read_file(const char* path, dovrik_arena_t* arena);

// Finds the marker that stands in for a stored result and returns its place, its id and, when
// `bytes` isn't NULL, the size (else 0). NULL without a marker: `id` is then untouched.
const char* dovrik_test_parse_spill_marker(const char* text, char id[17], size_t* bytes);

// What read_tool_result answers for 12000 bytes of a stored result from the offset on.
const char* dovrik_test_read_result(const char* id, size_t offset, dovrik_arena_t* arena,
                                    dovrik_tool_ctx_t* ctx);

// The same for the beginning and the end of a result that went to the store; the content itself
// when it did not.
const char* dovrik_test_read_result_head(dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx,
                                         const dovrik_tool_result_t* result);
const char* dovrik_test_read_result_tail(dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx,
                                         const dovrik_tool_result_t* result);

// The first argument of the schema that looks like a path, a command or a URL and stands in no
// slot, or a name in a slot that the schema lacks. "" when the record is in order.
std::string dovrik_test_touches_mismatch(const dovrik_tool_def_t* def);

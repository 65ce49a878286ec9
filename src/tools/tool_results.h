// tools/tool_results.h — the store for results that are too long for a conversation: one private
// file each under ~/.local/share/dovrik/tool_results, named by a hash of its content.
#pragma once

#include <string_view>

#include "tools/tool.h"

inline constexpr size_t DOVRIK_TOOL_RESULT_MAX = 16000;

// Moves content of more than DOVRIK_TOOL_RESULT_MAX bytes to the store and leaves its id, size,
// beginning and end in the result. 0, also when nothing was to do; -1 when it could not be stored:
// the content then stays, but for the middle of one that would fill the conversation.
int dovrik_tools_spill_result(dovrik_tool_result_t* result, dovrik_arena_t* arena);

// Stores content of any size and returns what stands for it, with at most `excerpt` bytes of each
// end. NULL when it could not be stored.
char* dovrik_tools_store_result(std::string_view content, size_t excerpt, dovrik_arena_t* arena);

// The file behind an id of 16 hexadecimal digits, there or not. 0; -22 for anything else; -36 when
// the path is too long.
int dovrik_tools_tool_result_path(const char* id, char* buf, size_t cap);

// Deletes results of at least that age in seconds, all with a negative one. Returns their number.
long dovrik_tools_results_prune(int64_t max_age_s);

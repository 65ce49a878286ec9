// tools/tool_diag.h — explains to model and user why a text match or an argument name failed.
//
// Each report shows a few progress lines and leaves one sentence for the tool's result. Every
// pointer may be NULL; without an arena the sentence is a fixed text.
#pragma once

#include "tools/tool.h"

// Reports that `needle` does not occur in the haystack, and where the longest beginning of it does.
// `noun` is the argument that held it ("old_string").
void diag_not_found(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena, const char* label,
                    const char* noun, const char* path, const char* needle, size_t needle_len,
                    const char* haystack, size_t haystack_len, const char** out_msg);

// Reports how often it occurs, and on which lines first.
void diag_ambiguous(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena, const char* label,
                    const char* noun, const char* path, const char* needle, size_t needle_len,
                    const char* haystack, size_t haystack_len, const char** out_msg);

// Reports an unknown argument name, and suggests the nearest valid one.
void diag_unknown_key(const dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena, const char* label,
                      const char* key, const char* const* valid, size_t n_valid,
                      const char** out_msg);

// Single-byte edits that turn one text into the other; the difference in length beyond 32 bytes.
int edit_distance(const char* a, const char* b);

// Number of the line that holds the byte at `offset`, from 1.
size_t line_of_offset(const char* text, size_t len, size_t offset);

// The first 60 bytes on one line, with "…" when there are more.
void dovrik_tools_diag_preview(char out[64], const char* s, size_t len);

// tools/tool_output.h — what all tools share to look and behave alike: notices, neutral terminal
// text, binary previews, the marker of cut output, the dry_run argument.
//
// Everything here may be called from any thread.
#pragma once

#include <cstdarg>
#include <string>

#include "tools/tool.h"

// For handlers: makes the text the call's result and returns `rc`, or -1 when memory runs out.
int dovrik_tools_answer(dovrik_arena_t* arena, char** out_text, int rc, const char* format, ...)
    __attribute__((format(printf, 4, 5)));
int dovrik_tools_answer_list(dovrik_arena_t* arena, char** out_text, int rc, const char* format,
                             va_list values);

// One line in the box of the running tool, when the context's verbosity is at least `level`.
void dovrik_tools_notice(const dovrik_tool_ctx_t* ctx, int level, const char* icon,
                         const char* text);

// Rewrites text from outside in place so that it can colour a terminal but not drive it. It never
// grows; buf[*len] must be writable.
void dovrik_tools_sanitize_terminal(char* buf, size_t* len);

// Looks at no more than the first 512 bytes.
bool dovrik_tools_looks_binary(const unsigned char* data, size_t len);
// Size and hex dump of the first 256 bytes, in the arena.
const char* dovrik_tools_binary_preview(const unsigned char* data, size_t len,
                                        dovrik_arena_t* arena);

// The one form in which tools say that output was cut:
// [dovrik-truncated: kind=results captured=3 total=9 hint="raise max_results"]
// `total` 0 reads "unknown"; `kind` defaults to "output"; `hint` may be NULL. NULL without memory.
const char* dovrik_tools_truncation_marker(dovrik_arena_t* arena, const char* kind, size_t captured,
                                           size_t total, const char* hint);
// The kind that the last marker of the text names, or NULL. Markers start a line.
const char* dovrik_tools_marker_kind(const char* text);
// The static string for a known kind, NULL for anything else.
const char* dovrik_tools_truncation_kind(const char* name);
// For handlers: makes dispatch mark the result as cut. The strings must outlive the call.
void dovrik_tools_note_truncation(dovrik_tool_ctx_t* ctx, const char* kind, size_t captured,
                                  size_t total, bool total_known, const char* hint);
// For handlers that change files which the arguments don't name: makes the conversation note one as
// changed, also when the call then fails. `ctx` may be NULL.
void dovrik_tools_note_changed(dovrik_tool_ctx_t* ctx, dovrik_arena_t* arena, const char* path);

// Has the user interrupted the turn, or where there is none, the thread or the process?
bool dovrik_tools_interrupted(const dovrik_tool_ctx_t* ctx);

// Is a switch of the environment on: "1", "true" or what else begins like them?
bool dovrik_tools_switched_on(const char* variable);

// Arguments of a call: the boolean "dry_run", false when it is missing; a text, "" when it is
// missing; a number of either kind, cut to an integer that fits.
bool dovrik_tools_arg_dry_run(const dovrik_json_t* args);
const char* dovrik_tools_arg_str(const dovrik_json_t* args, const char* key);
int dovrik_tools_arg_int(const dovrik_json_t* args, const char* key, int fallback);
int64_t dovrik_tools_arg_int64(const dovrik_json_t* args, const char* key, int64_t fallback);

// Where a shell with these `folders` (may be NULL) as its PATH finds the program or path, else "".
std::string dovrik_tools_find_program(const char* name, const char* folders);
// Does it find it on our own PATH?
bool dovrik_tools_command_on_path(const char* name);

// One line that tells a call from others: its command, path, pattern …, else the arguments' text.
void dovrik_tools_arg_summary(char* out, size_t cap, const char* args_json);

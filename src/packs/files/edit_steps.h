// packs/files/edit_steps.h — what the tools that edit existing files have in common.
#pragma once

#include <sys/stat.h>

#include "base/buffer.h"
#include "packs/pack_call.h"

inline constexpr size_t DOVRIK_EDIT_MAX_FILE = size_t{1} << 30;

// Why the file must not be edited before it was read, or NULL. One that has changed since is fine:
// the edit itself must still fit.
const char* dovrik_edit_unread(const dovrik_tool_ctx_t* ctx, const char* path);

// Steps for one file. The first finds what forbids an edit without looking into the file. A dry run
// may preview an unread file: *warning is then the line to begin its answer with.
int dovrik_edit_check_file(const dovrik_pack_call_t& call, const char* tool, const char* path,
                           const char** warning);
int dovrik_edit_load(const dovrik_pack_call_t& call, const char* path, dovrik_buffer_t* content,
                     struct stat* seen);

// For previews: shows the user the diff between the file and a text. False when it can't.
bool dovrik_edit_show_change(const dovrik_tool_ctx_t* ctx, const char* path,
                             std::string_view after);

// The members "match_options" and "location" of a schema.
// clang-format off
#define DOVRIK_EDIT_MATCH_SCHEMA \
  R"json("match_options":{"type":"object","additionalProperties":false,"properties":{)json" \
  R"json("case_sensitive":{"type":"boolean","default":true},)json" \
  R"json("ignore_whitespace":{"type":"boolean","default":false},)json" \
  R"json("ignore_indent":{"type":"boolean","default":false},)json" \
  R"json("normalize_unicode":{"type":"boolean","default":false},)json" \
  R"json("normalize_crlf":{"type":"boolean","default":true},)json" \
  R"json("normalize_escape":{"type":"boolean","default":false},)json" \
  R"json("fuzzy_threshold":{"type":"integer","minimum":50,"maximum":100,"default":85},)json" \
  R"json("regex_flags":{"type":"string","default":"","description":"POSIX ERE flags: 'i' (case-insensitive), 'm' (multi-line, ^/$ match line boundaries)"}}},)json" \
  R"json("location":{"type":"object","additionalProperties":false,"properties":{)json" \
  R"json("line_start":{"type":"integer","minimum":1},)json" \
  R"json("line_end":{"type":"integer","minimum":1},)json" \
  R"json("after_marker":{"type":"string"},)json" \
  R"json("before_marker":{"type":"string"},)json" \
  R"json("nth_occurrence":{"type":"integer","minimum":1}}})json"
// clang-format on

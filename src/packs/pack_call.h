// packs/pack_call.h — all that a handler is given, in one record that its steps can pass on:
//
//   int dovrik_tool_mkdir(const dovrik_pack_call_t& call) { … return call.answer(0, "…"); }
//   .handler = dovrik_pack_handler<dovrik_tool_mkdir>,
//
// By convention a step returns 0 to go on, or the result of the call with its text set. A family
// that knows more of a call derives a record of its own from this one.
#pragma once

#include <span>
#include <string_view>

#include "base/json.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool.h"

// A text argument with its full length, NUL-terminated; empty when it is missing.
std::string_view dovrik_pack_text(const dovrik_json_t* args, const char* key);
// The elements of an array argument; none when it is missing.
std::span<const dovrik_json_t> dovrik_pack_items(const dovrik_json_t* args, const char* key);
bool dovrik_pack_flag(const dovrik_json_t* args, const char* key, bool fallback = false);

// Shows the user the first 40 lines of a text and the size of the rest.
void dovrik_pack_show_head(const dovrik_tool_ctx_t* ctx, std::string_view text);

struct dovrik_pack_call_t {
  const dovrik_json_t* args;
  dovrik_arena_t* arena;
  dovrik_tool_ctx_t* ctx;  // may be NULL
  char** out_text;

  // Makes the text the call's result and returns `rc`, or -1 when memory runs out.
  int answer(int rc, const char* format, ...) const __attribute__((format(printf, 3, 4)));
  int missing(const char* key) const { return answer(DOVRIK_ERR_TOOL_SCHEMA, "missing '%s'", key); }

  const char* str(const char* key) const { return dovrik_pack_text(args, key).data(); }
  bool flag(const char* key, bool fallback = false) const {
    return dovrik_pack_flag(args, key, fallback);
  }
  bool dry_run() const { return flag("dry_run"); }

  // Turns the argument `key`, or what is `written` in its place, into the path that the tool opens.
  // `check` is dovrik_tools_path_check_proc for tools that read, dovrik_tools_path_check_write for
  // others. 0, or the call's result when the path is missing or refused.
  int resolve(const char* tool, const char* key, dovrik_tools_path_check_fn* check,
              char path[DOVRIK_PATH_CAP], const char* written = nullptr) const;
};

// Runs a handler that only reads in a child, where it can be ended: for patterns that may match for
// years (dovrik_regex_refers_back).
int dovrik_pack_run_apart(const dovrik_pack_call_t& call, const char* tool,
                          int (*run)(const dovrik_pack_call_t&));

template <int (*run)(const dovrik_pack_call_t&)>
int dovrik_pack_handler(const dovrik_json_t* args, dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx,
                        char** out_text, void*) {
  return run({args, arena, ctx, out_text});
}

// The same for a preview, whose answer goes nowhere.
template <void (*show)(const dovrik_pack_call_t&)>
int dovrik_pack_preview(const dovrik_json_t* args, dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx) {
  char* unused = nullptr;
  show({args, arena, ctx, &unused});
  return 0;
}

#include "tools/tool_testing.h"

#include "base/arena.h"
#include "tools/tool_dispatch.h"
#include "tools/tool_results.h"

#include <stdio.h>
#include <string.h>

dovrik_tool_result_t* dovrik_test_tool_call(dovrik_tool_result_t* out, const char* tool,
                                            const char* arguments, dovrik_arena_t* arena,
                                            dovrik_tool_ctx_t* ctx) {
  const dovrik_tool_call_t call = {"test-id", tool, arguments};
  dovrik_tools_dispatch(&call, arena, ctx, out);
  return out;
}

char* dovrik_test_read_file(const char* path, dovrik_arena_t* arena) {
  FILE* file = path ? fopen(path, "rbe") : nullptr;
  if (!file) return nullptr;
  char* text = nullptr;
  if (fseek(file, 0, SEEK_END) == 0) {
    const long size = ftell(file);
    rewind(file);
    if (size >= 0) text = static_cast<char*>(dovrik_arena_push_zero(arena, size_t(size) + 1));
    if (text && fread(text, 1, size_t(size), file) != size_t(size)) text = nullptr;
  }
  fclose(file);
  return text;
}

const char* dovrik_test_read_result_head(dovrik_arena_t* arena,
                                         const dovrik_tool_result_t* result) {
  constexpr char marker[] = "[dovrik-tool-result: id=";
  const char* mark = strstr(result->content, marker);
  if (!mark) return result->content;
  char path[4096];
  const char* id = dovrik_arena_strndup(arena, mark + strlen(marker), 16);
  const bool found = dovrik_tools_tool_result_path(id, path, sizeof path) == 0;
  const char* text = found ? dovrik_test_read_file(path, arena) : nullptr;
  return text ? text : "";
}

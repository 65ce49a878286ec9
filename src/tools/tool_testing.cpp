#include "tools/tool_testing.h"

#include "base/arena.h"
#include "tools/tool_dispatch.h"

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

const char* dovrik_test_read_result_head(dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx,
                                         const dovrik_tool_result_t* result) {
  const char* mark =
      result->content ? strstr(result->content, "[dovrik-tool-result: id=") : nullptr;
  unsigned long id = 0;
  if (!mark || sscanf(mark, "[dovrik-tool-result: id=%16lx", &id) != 1) return "";
  const char* arguments =
      dovrik_arena_sprintf(arena, "{\"id\":\"%016lx\",\"offset\":0,\"max_bytes\":65536}", id);
  dovrik_tool_result_t head;
  return dovrik_test_tool_call(&head, "read_tool_result", arguments, arena, ctx)->content;
}

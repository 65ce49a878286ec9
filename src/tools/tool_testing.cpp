#include "tools/tool_testing.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "base/arena.h"
#include "tools/tool_dispatch.h"

static constexpr size_t page_bytes = 12000;  // of a stored result, when tests read it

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

const char* dovrik_test_parse_spill_marker(const char* text, char id[17], size_t* bytes) {
  constexpr char lead[] = "[dovrik-tool-result: id=", size[] = " bytes=";
  if (bytes) *bytes = 0;
  const char* marker = text ? strstr(text, lead) : nullptr;
  if (!marker) return nullptr;
  const char* digits = marker + strlen(lead);
  snprintf(id, 17, "%s", digits);
  const char* rest = digits + strlen(id);
  if (bytes && strncmp(rest, size, strlen(size)) == 0)
    *bytes = strtoull(rest + strlen(size), nullptr, 10);
  return marker;
}

const char* dovrik_test_read_result(const char* id, size_t offset, dovrik_arena_t* arena,
                                    dovrik_tool_ctx_t* ctx) {
  if (!id) return nullptr;
  const char* args = dovrik_arena_sprintf(arena, R"({"id":"%s","offset":%zu,"max_bytes":%zu})", id,
                                          offset, page_bytes);
  dovrik_tool_result_t result;
  return dovrik_test_tool_call(&result, "read_tool_result", args, arena, ctx)->content;
}

const char* dovrik_test_read_result_head(dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx,
                                         const dovrik_tool_result_t* result) {
  char id[17];
  const bool stored = dovrik_test_parse_spill_marker(result->content, id, nullptr);
  return stored ? dovrik_test_read_result(id, 0, arena, ctx) : result->content;
}

const char* dovrik_test_read_result_tail(dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx,
                                         const dovrik_tool_result_t* result) {
  char id[17];
  size_t bytes;
  if (!dovrik_test_parse_spill_marker(result->content, id, &bytes)) return result->content;
  return dovrik_test_read_result(id, bytes > page_bytes ? bytes - page_bytes : 0, arena, ctx);
}

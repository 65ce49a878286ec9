#include "tools/tool_testing.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <set>
#include <span>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "base/json.h"
#include "tools/permission/tool_touches.h"
#include "tools/tool_dispatch.h"

static constexpr size_t page_bytes = 12000;  // of a stored result, when tests read it

namespace {

using text_t = std::string_view;

bool looks_touched(text_t key) {
  constexpr text_t words[] = {
      "path",   "paths",     "file",     "files", "filename", "dir",     "dirs",
      "folder", "directory", "workdir",  "cwd",   "source",   "sources", "destination",
      "dest",   "command",   "commands", "url",   "urls",     "joblog",  "patch"};
  const auto is_one = [&](text_t word) {
    return std::find(std::begin(words), std::end(words), word) != std::end(words);
  };
  // The last word says what a thing is: "file_pattern" is no file, "path_a" is a path.
  if (key.size() > 2 && key[key.size() - 2] == '_') key.remove_suffix(2);
  return is_one(key.substr(key.rfind('_') + 1));  // none: npos + 1 is 0
}

struct argument_t {
  std::string name;
  bool is_text;
};

void list_arguments(const dovrik_json_t* schema, const std::string& name,
                    std::vector<argument_t>* out) {
  if (!schema) return;
  const dovrik_json_t* type = dovrik_json_object_get(schema, "type");
  bool is_text = text_t(dovrik_json_str(type, "")) == "string";
  for (size_t i = 0; dovrik_json_array_get(type, i); i++)
    is_text |= text_t(dovrik_json_str(dovrik_json_array_get(type, i), "")) == "string";
  out->push_back({name, is_text && !dovrik_json_object_get(schema, "enum")});
  list_arguments(dovrik_json_object_get(schema, "items"), name, out);
  for (const char* key : {"oneOf", "anyOf", "allOf"})
    for (size_t i = 0; auto* one = dovrik_json_array_get(dovrik_json_object_get(schema, key), i);
         i++)
      list_arguments(one, name, out);
  const dovrik_json_t* members = dovrik_json_object_get(schema, "properties");
  if (!members || members->type != DOVRIK_JSON_OBJECT) return;
  for (const auto& member : std::span(members->object.members, members->object.count))
    list_arguments(&member.value, name.empty() ? member.key : name + "." + member.key, out);
}

}  // namespace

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

std::string dovrik_test_touches_mismatch(const dovrik_tool_def_t* def) {
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* schema = nullptr;
  dovrik_json_parse(def->parameters_schema, scratch, &schema);
  std::vector<argument_t> arguments;
  list_arguments(schema, "", &arguments);
  const std::set<text_t> declared = dovrik_tools_touch_names(def->touches);
  for (const auto& [name, is_text] : arguments)
    if (is_text && looks_touched(text_t(name).substr(name.rfind('.') + 1)) && !declared.count(name))
      return name;
  for (const text_t name : declared)
    if (std::none_of(arguments.begin(), arguments.end(),
                     [&](const argument_t& argument) { return argument.name == name; }))
      return std::string(name);
  return "";
}

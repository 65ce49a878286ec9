#include "tools/tool_class.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>

#include "base/arena.h"
#include "base/json.h"
#include "tools/tool_registry.h"

namespace {

bool any_of(std::string_view name, std::initializer_list<std::string_view> names) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

}  // namespace

int state_class(const dovrik_tool_def_t* def) {
  return def ? def->state : +PURE;
}

bool dovrik_tools_uses_network(const dovrik_tool_def_t* def) {
  return def && (def->state == NETWORK || def->state == DOVRIK_TOOL_UNCLASSED);
}

bool dovrik_tools_is_parallel_candidate(const dovrik_tool_def_t* def) {
  if (!def || !def->concurrency_safe || def->hidden) return false;
  return def->state == PURE || def->state == FS_READ || def->state == NETWORK;
}

bool dovrik_tools_bash_is_simple_read(const char* args_json) {
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* args = nullptr;
  if (!args_json || dovrik_json_parse(args_json, scratch, &args) != 0) return false;
  std::string_view command = dovrik_json_str(dovrik_json_object_get(args, "command"), "");
  if (command.find_first_of(">;`\n") != command.npos) return false;
  for (const char* joint : {"&&", "||", "$("})
    if (command.find(joint) != command.npos) return false;
  command.remove_prefix(std::min(command.size(), command.find_first_not_of(" \t")));
  return any_of(
      command.substr(0, command.find_first_of(" \t|")),
      {"cat",      "head", "tail",   "ls",    "find",    "grep",   "rg",   "wc",    "file",
       "stat",     "du",   "df",     "which", "whereis", "type",   "env",  "uname", "date",
       "hostname", "id",   "whoami", "pwd",   "echo",    "printf", "true", "false", "tree"});
}

bool dovrik_tools_is_task_tool(const char* tool_name, const char*, int verbosity) {
  const dovrik_tool_def_t* def = dovrik_tools_find(tool_name);
  return verbosity >= 2 || (def && def->shows_whole_result);
}

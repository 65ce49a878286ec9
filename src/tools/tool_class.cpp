/*
 * Answers questions about a tool from the fields of its record, and about a bash call from its
 * parsed command.
 */
#include "tools/tool_class.h"

#include "base/arena.h"
#include "base/json.h"
#include "tools/permission/shell_commands.h"
#include "tools/tool_registry.h"

int state_class(const dovrik_tool_def_t* def) {
  return def ? def->state : +PURE;
}

bool dovrik_tools_uses_network(const dovrik_tool_def_t* def) {
  return def && (def->state == NETWORK || def->state == DOVRIK_TOOL_UNCLASSED);
}

bool dovrik_tools_is_parallel_candidate(const dovrik_tool_def_t* def) {
  // A hidden tool is left out even when it is marked as safe.
  if (!def || !def->concurrency_safe || def->hidden) return false;
  return def->state == PURE || def->state == FS_READ || def->state == NETWORK;
}

bool dovrik_tools_bash_is_simple_read(const char* args_json) {
  // Holds the parsed arguments until the answer is known. Arguments that are missing or no JSON
  // count as not reading, so the doubtful case gets the stricter answer.
  const dovrik_arena_scope_t scratch;
  dovrik_json_t* args = nullptr;
  if (!args_json || dovrik_json_parse(args_json, scratch, &args) != 0) return false;
  return dovrik_shell_only_reads(dovrik_json_str(dovrik_json_object_get(args, "command"), ""));
}

bool dovrik_tools_is_task_tool(const char* tool_name, const char*, int verbosity) {
  const dovrik_tool_def_t* def = dovrik_tools_find(tool_name);
  return verbosity >= 2 || (def && def->shows_whole_result);
}

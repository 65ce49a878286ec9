#include "tools/tool_class.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <iterator>
#include <string_view>

#include "base/arena.h"
#include "base/json.h"

namespace {

constexpr struct {
  const char* name;
  int klass;
} classes[] = {
    {"read_file", FS_READ},
    {"hex_dump", FS_READ},
    {"list_dir", FS_READ},
    {"tree", FS_READ},
    {"glob", FS_READ},
    {"search_files", FS_READ},
    {"diff_files", FS_READ},
    {"diff_dirs", FS_READ},
    {"file_stat", FS_READ},
    {"file_hash", FS_READ},
    {"resolve_path", FS_READ},
    {"watch_files", FS_READ},
    {"file_meta", FS_READ},
    {"wc", FS_READ},
    {"archive_list", FS_READ},
    {"pdf_read", FS_READ},
    {"pdf_metadata", FS_READ},
    {"pdf_info", FS_READ},
    {"pdf_image_extract", FS_READ},
    {"pdf_convert", FS_READ},
    {"image_convert", FS_WRITE},
    {"repository_map", FS_READ},
    {"attach_file", FS_READ},
    {"git_blame", FS_READ},
    {"git_diff", FS_READ},
    {"git_log", FS_READ},
    {"git_show", FS_READ},
    {"git_status", FS_READ},
    {"svn_diff", FS_READ},
    {"svn_info", FS_READ},
    {"svn_status", FS_READ},
    {"write_file", FS_WRITE},
    {"edit_file", FS_WRITE},
    {"multi_edit", FS_WRITE},
    {"edit_files", FS_WRITE},
    {"apply_context_patch", FS_WRITE},
    {"apply_unified_diff", FS_WRITE},
    {"delete_file", FS_WRITE},
    {"move_file", FS_WRITE},
    {"copy_file", FS_WRITE},
    {"mkdir", FS_WRITE},
    {"chmod", FS_WRITE},
    {"symlink", FS_WRITE},
    {"json_patch", FS_WRITE},
    {"archive_create", FS_WRITE},
    {"archive_extract", FS_WRITE},
    {"pdf_create", FS_WRITE},
    {"pdf_embed_image", FS_WRITE},
    {"git_add", FS_WRITE},
    {"git_branch", FS_WRITE},
    {"git_checkout", FS_WRITE},
    {"git_commit", FS_WRITE},
    {"git_merge", FS_WRITE},
    {"git_reset", FS_WRITE},
    {"git_stash", FS_WRITE},
    {"git_tag", FS_WRITE},
    {"git_remote", FS_WRITE},
    {"svn_add", FS_WRITE},
    {"svn_cleanup", FS_WRITE},
    {"svn_copy", FS_WRITE},
    {"svn_delete", FS_WRITE},
    {"svn_move", FS_WRITE},
    {"svn_revert", FS_WRITE},
    {"bash", PROCESS},
    {"parallel", PROCESS},
    {"build", PROCESS},
    {"run_tests", PROCESS},
    {"process_list", PROCESS},
    {"process_output", PROCESS},
    {"process_status", PROCESS},
    {"process_wait", PROCESS},
    {"process_kill", PROCESS},
    {"process_input", PROCESS},
    {"memory_read", SESSION},
    {"memory_write", SESSION},
    {"memory_delete", SESSION},
    {"memory_search", SESSION},
    {"context_compact", SESSION},
    {"todo_write", SESSION},
    {"session_status", SESSION},
    {"list_tools", SESSION},
    {"tool_info", SESSION},
    {"read_tool_result", SESSION},
    {"search_tool_result", SESSION},
    {"ask_user_question", SESSION},
    {"notify_user", SESSION},
    {"tool_task_run", SESSION},
    {"tool_task_run_batch", SESSION},
    {"tool_task_run_chain", SESSION},
    {"agent_shared_memory_set", SESSION},
    {"agent_shared_memory_get", SESSION},
    {"agent_broadcast", SESSION},
    {"agent_barrier", SESSION},
    {"agent_reduce", SESSION},
    {"web_search", NETWORK},
    {"web_fetch", NETWORK},
    {"web_save", NETWORK},
    {"image_generate", NETWORK},
    {"audio_speak", NETWORK},
    {"video_generate", NETWORK},
    {"git_fetch", NETWORK},
    {"git_push", NETWORK},
    {"svn_commit", NETWORK},
    {"svn_log", NETWORK},
    {"svn_update", NETWORK},
    {"now", PURE},
    {"read_env", PURE},
    {"string_hash", PURE},
    {"crc_string", PURE},
    {"random_bytes", PURE},
    {"uuid_v4", PURE},
    {"calculate", PURE},
    {"json_extract", PURE},
    {"json_validate", PURE},
    {"yaml_validate", PURE},
    {"yaml_to_json", PURE},
    {"text_transform", PURE},
    {"regex_test", PURE},
    {"regex_replace", PURE},
    {"suggestion", PURE},
};

bool any_of(std::string_view name, std::initializer_list<std::string_view> names) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

}  // namespace

int state_class(const dovrik_tool_def_t* def) {
  if (def && def->name)
    for (const auto& row : classes)
      if (strcmp(row.name, def->name) == 0) return row.klass;
  return PURE;
}

bool dovrik_tools_is_parallel_candidate(const dovrik_tool_def_t* def) {
  if (!def || !def->is_read_only || !def->concurrency_safe) return false;
  const int klass = state_class(def);
  return klass == PURE || klass == FS_READ || klass == NETWORK;
}

int dovrik_tools_state_class_row(size_t index, const char** name, int* klass) {
  if (index >= std::size(classes)) return -1;
  if (name) *name = classes[index].name;
  if (klass) *klass = classes[index].klass;
  return 0;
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
  if (verbosity >= 2) return true;
  return tool_name && any_of(tool_name, {"tool_task_run", "tool_task_run_batch",
                                         "tool_task_run_chain", "todo_write"});
}

// watch_files: the model subscribes to paths and later asks what has changed there.
//
// The watcher is the session's, and the file-change hook has it watch ".". This tool hands it
// nothing but absolute paths, so it can't take away a watch that is not its own.
#include <cstring>
#include <vector>

#include "base/json.h"
#include "platform/fswatch.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

struct call_t {
  const dovrik_json_t* args;
  dovrik_arena_t* arena;
  dovrik_tool_ctx_t* ctx;
  char** out_text;

  std::vector<const char*> paths() const;
  int subscribe() const;
  int changes() const;
  int unsubscribe() const;
};

std::vector<const char*> call_t::paths() const {
  std::vector<const char*> found;
  const dovrik_json_t* list = dovrik_json_object_get(args, "paths");
  for (size_t i = 0; const dovrik_json_t* item = dovrik_json_array_get(list, i); i++)
    if (const char* path = dovrik_json_str(item, ""); *path) found.push_back(path);
  return found;
}

int call_t::subscribe() const {
  const int recursive = dovrik_json_bool(dovrik_json_object_get(args, "recursive"), 1);
  dovrik_json_buf_t* failures = dovrik_json_buf_new(arena);
  dovrik_json_buf_begin_array(failures);
  int added = 0, failed = 0;
  for (const char* path : paths()) {
    char real[DOVRIK_PATH_CAP];
    const char* reason = "denied by path policy";
    const bool allowed = dovrik_tools_path_check_watch(path, &reason) == 0 &&
                         dovrik_tools_path_normalize(path, real) == 0 &&
                         dovrik_tools_perm_may_read(ctx, real, nullptr);
    const int rc = allowed ? dovrik_fswatch_add(ctx->fswatch, real, recursive) : -1;
    (rc == 0 ? added : failed)++;
    if (rc == 0) continue;
    dovrik_json_buf_begin_object(failures);
    dovrik_json_buf_key(failures, "path");
    dovrik_json_buf_string(failures, path);
    dovrik_json_buf_key(failures, "rc");
    dovrik_json_buf_int(failures, rc);
    if (!allowed) {
      dovrik_json_buf_key(failures, "reason");
      dovrik_json_buf_string(failures, reason ?: "denied by path policy");
    }
    dovrik_json_buf_end_object(failures);
  }
  dovrik_json_buf_end_array(failures);
  const char* list = dovrik_json_buf_finish(failures);
  if (!list) return -1;
  return dovrik_tools_answer(
      arena, out_text, added == 0 && failed > 0 ? -1 : 0,
      R"({"action":"subscribe","added":%d,"failed":%d,"backend":"%s","failures":%s})", added,
      failed, dovrik_fswatch_kind(ctx->fswatch) == DOVRIK_FSWATCH_INOTIFY ? "inotify" : "polling",
      list);
}

int call_t::changes() const {
  const int64_t since = dovrik_tools_arg_int64(args, "token", 0);
  if (since < 0)
    return dovrik_tools_answer(arena, out_text, -1, "fs_watch: 'token' must be >= 0 (got %ld)",
                               since);
  dovrik_fswatch_event_t* events;
  size_t count;
  uint64_t token;
  if (const int rc = dovrik_fswatch_scan(ctx->fswatch, arena, static_cast<uint64_t>(since), &events,
                                         &count, &token))
    return dovrik_tools_answer(arena, out_text, -1, "fs_watch: changes_since failed: rc=%d", rc);
  const char* list = dovrik_fswatch_events_json(events, count, arena);
  if (!list) return -1;
  return dovrik_tools_answer(arena, out_text, 0,
                             R"({"action":"changes","token":%lu,"event_count":%zu,"events":%s})",
                             token, count, list);
}

int call_t::unsubscribe() const {
  int removed = 0;
  for (const char* path : paths()) {
    char real[DOVRIK_PATH_CAP];
    bool watched = false;
    if (dovrik_tools_path_normalize(path, real) == 0)
      while (dovrik_fswatch_remove(ctx->fswatch, real) == 0) watched = true;  // as often as added
    removed += watched;
  }
  return dovrik_tools_answer(arena, out_text, 0, R"({"action":"unsubscribe","removed":%d})",
                             removed);
}

int dovrik_tool_watch_files(const dovrik_json_t* args, dovrik_arena_t* arena,
                            dovrik_tool_ctx_t* ctx, char** out_text, void*) {
  if (!ctx || !ctx->fswatch)
    return dovrik_tools_answer(arena, out_text, -1,
                               "fs_watch: no watcher configured for this session "
                               "(dovrik_harness_config_t.fswatch is NULL)");
  const call_t call = {args, arena, ctx, out_text};
  const char* action = dovrik_tools_arg_str(args, "action");
  if (!*action) return dovrik_tools_answer(arena, out_text, -1, "fs_watch: 'action' is required");
  if (strcmp(action, "subscribe") == 0) return call.subscribe();
  if (strcmp(action, "changes") == 0) return call.changes();
  if (strcmp(action, "unsubscribe") == 0) return call.unsubscribe();
  return dovrik_tools_answer(
      arena, out_text, -1, "fs_watch: unknown action '%s' (expected subscribe|changes|unsubscribe)",
      action);
}

constexpr dovrik_tool_def_t watch_tool = {
    .name = "watch_files",
    .description =
        "Watch files or directories between calls, through inotify or by polling. subscribe adds "
        "paths. changes without a token gives the first token; with the previous token it drains "
        "the created, modified and deleted events since, and gives a new one. A move is a deletion "
        "and a creation.",
    .parameters_schema = R"json({"type":"object","properties":{
"action":{"type":"string","enum":["subscribe","changes","unsubscribe"]},
"paths":{"type":"array","items":{"type":"string"},"description":"To subscribe or unsubscribe"},
"recursive":{"type":"boolean","default":true,"description":"subscribe: all that is below a directory"},
"token":{"type":"integer","description":"changes: the previous token"}
},"required":["action"],"additionalProperties":false})json",
    .handler = dovrik_tool_watch_files,
    .state = FS_READ,
    .place = DOVRIK_PLACE_RARE,
    .main_thread_only = true,
    .is_read_only = true,
    .permission_group = "read",
    .touches = {.others = "paths"},  // judged one by one: a refused path does not stop the others
};

}  // namespace

int dovrik_tools_register_watch() {
  return dovrik_tools_register_all(&watch_tool, 1);
}

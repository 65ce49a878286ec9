// watch_files: the model subscribes to paths and later asks what has changed there.
//
// The watcher is the session's, and the file-change hook has it watch ".". This tool hands it
// nothing but absolute paths, so it can't take away a watch that is not its own.
#include <cstring>
#include <vector>

#include "base/json.h"
#include "packs/pack_call.h"
#include "platform/fswatch.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using call_t = dovrik_pack_call_t;

// Entries that are empty or no strings are dropped without an error. The pointers are borrowed
// from the arguments and must not outlive the call.
std::vector<const char*> paths_of(const call_t& call) {
  std::vector<const char*> found;
  for (const dovrik_json_t& item : dovrik_pack_items(call.args, "paths"))
    if (const char* path = dovrik_json_str(&item, ""); *path) found.push_back(path);
  return found;
}

// Judges each path by itself, so one refused path does not keep the others from being watched. The
// call fails only when nothing was added and something failed: one of two paths refused gives 0,
// both refused give -1, and an empty list gives 0.
int subscribe(const call_t& call) {
  const bool recursive = call.flag("recursive", true);
  dovrik_json_buf_t* failures = dovrik_json_buf_new(call.arena);
  dovrik_json_buf_begin_array(failures);
  int added = 0, failed = 0;
  for (const char* path : paths_of(call)) {
    char real[DOVRIK_PATH_CAP];
    // Only the first check can replace this text. It stands for a refusal by the later two.
    const char* reason = "denied by path policy";
    // The order matters: `real` holds nothing until the path is normalized, and the read
    // permission is then asked for the same absolute path that will be watched.
    const bool allowed = dovrik_tools_path_check_watch(path, &reason) == 0 &&
                         dovrik_tools_path_normalize(path, real) == 0 &&
                         dovrik_tools_perm_may_read(call.ctx, real, nullptr);
    // A refused path never reaches the watcher and gets -1. Otherwise the code is the watcher's
    // own.
    const int rc = allowed ? dovrik_fswatch_add(call.ctx->fswatch, real, recursive) : -1;
    (rc == 0 ? added : failed)++;
    if (rc == 0) continue;
    dovrik_json_buf_begin_object(failures);
    dovrik_json_buf_key(failures, "path");
    dovrik_json_buf_string(failures, path);
    dovrik_json_buf_key(failures, "rc");
    dovrik_json_buf_int(failures, rc);
    // The reason is what tells a refusal from a failure of the watcher, which has a code alone.
    if (!allowed) {
      dovrik_json_buf_key(failures, "reason");
      dovrik_json_buf_string(failures, reason ?: "denied by path policy");
    }
    dovrik_json_buf_end_object(failures);
  }
  dovrik_json_buf_end_array(failures);
  const char* list = dovrik_json_buf_finish(failures);
  if (!list) return -1;
  // The list of failures is finished JSON already, so it goes into the answer without quotes.
  return call.answer(
      added == 0 && failed > 0 ? -1 : 0,
      R"({"action":"subscribe","added":%d,"failed":%d,"backend":"%s","failures":%s})", added,
      failed,
      dovrik_fswatch_kind(call.ctx->fswatch) == DOVRIK_FSWATCH_INOTIFY ? "inotify" : "polling",
      list);
}

// Reports the events since the given token and hands out the token for the next call. Without one
// it starts from 0.
int changes(const call_t& call) {
  const int64_t since = dovrik_tools_arg_int64(call.args, "token", 0);
  // Must come before the cast below, which would turn -1 into 18446744073709551615.
  if (since < 0) return call.answer(-1, "fs_watch: 'token' must be >= 0 (got %ld)", since);
  dovrik_fswatch_event_t* events;
  size_t count;
  uint64_t token;
  // The three outputs have no initial values and are read only after a scan that returned 0.
  if (const int rc = dovrik_fswatch_scan(call.ctx->fswatch, call.arena,
                                         static_cast<uint64_t>(since), &events, &count, &token))
    return call.answer(-1, "fs_watch: changes_since failed: rc=%d", rc);
  const char* list = dovrik_fswatch_events_json(events, count, call.arena);
  if (!list) return -1;
  return call.answer(0, R"({"action":"changes","token":%lu,"event_count":%zu,"events":%s})", token,
                     count, list);
}

// Counts paths, not single removals: a path that was added three times counts as one. Paths that
// are not watched or can't be normalized are passed over silently.
int unsubscribe(const call_t& call) {
  int removed = 0;
  for (const char* path : paths_of(call)) {
    char real[DOVRIK_PATH_CAP];
    bool watched = false;
    // Subscribing normalizes in the same way, so a relative path finds the watch that it made.
    if (dovrik_tools_path_normalize(path, real) == 0)
      // As often as it was added.
      while (dovrik_fswatch_remove(call.ctx->fswatch, real) == 0) watched = true;
    removed += watched;
  }
  return call.answer(0, R"({"action":"unsubscribe","removed":%d})", removed);
}

// Checks the context and its watcher before it picks an action, because the three functions above
// use both without looking.
int dovrik_tool_watch_files(const call_t& call) {
  if (!call.ctx || !call.ctx->fswatch)
    return call.answer(-1,
                       "fs_watch: no watcher configured for this session "
                       "(dovrik_harness_config_t.fswatch is NULL)");
  const char* action = call.str("action");
  if (!*action) return call.answer(-1, "fs_watch: 'action' is required");
  if (strcmp(action, "subscribe") == 0) return subscribe(call);
  if (strcmp(action, "changes") == 0) return changes(call);
  if (strcmp(action, "unsubscribe") == 0) return unsubscribe(call);
  return call.answer(-1, "fs_watch: unknown action '%s' (expected subscribe|changes|unsubscribe)",
                     action);
}

// The schema requires only the action, since paths and token each belong to some of the actions
// and not to others.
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
    .handler = dovrik_pack_handler<dovrik_tool_watch_files>,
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

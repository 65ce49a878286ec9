/*
 * Keeps the conversations of subagents as JSON files, one for each id. Saving writes a header and
 * the messages; loading checks the version and appends the messages to a context that the caller
 * provides. Both check the id before it becomes part of a path. Listing and pruning work on a
 * folder that is passed in, and pruning goes by the files' times, not by the "created" field.
 */
#include "agent/subagents/subagent_store.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "api/api.h"
#include "base/arena.h"
#include "base/clock.h"
#include "base/json.h"
#include "base/time.h"
#include "platform/data_dir.h"
#include "platform/dir.h"
#include "platform/fileio.h"
#include "platform/shim.h"
#include "state/context.h"
#include "state/knowledge.h"
#include "state/transcript.h"
#include "state/transcript_json.h"

namespace {

constexpr std::string_view suffix = ".json";
// 256 MiB, the limit given to the reader when a transcript is loaded.
constexpr size_t file_max = 256 << 20;

// Joins without checking: "/a" and "x1" give "/a/x1.json".
std::string path_of(const std::string& folder, std::string_view id) {
  return (folder + "/").append(id).append(suffix);
}

// The text lives in the arena, so it must be written out before that ends. Null header texts
// become "".
const char* to_json(const dovrik_subagent_header_t& header, const dovrik_context_t* context,
                    dovrik_arena_t* arena) {
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  const auto text = [w](const char* key, const char* value) {
    dovrik_json_buf_key(w, key);
    dovrik_json_buf_string(w, value ?: "");
  };
  const auto number = [w](const char* key, int64_t value) {
    dovrik_json_buf_key(w, key);
    dovrik_json_buf_int(w, value);
  };
  dovrik_json_buf_begin_object(w);
  number("version", 1);
  text("id", header.id);
  text("agent", header.agent);
  text("model", header.model);
  number("created", dovrik_time_now());
  number("rc", header.rc);
  dovrik_json_buf_key(w, "messages");
  dovrik_json_buf_begin_array(w);
  for (size_t i = 0; const auto* message = dovrik_context_message(context, i); i++)
    dovrik_session_write_message(w, message);
  dovrik_json_buf_end_array(w);
  dovrik_json_buf_end_object(w);
  return dovrik_json_buf_finish(w);
}

}  // namespace

int dovrik_subagent_store_dir(char* buf, size_t cap) {
  const std::string folder = dovrik_data_dir("subagents");
  // The size must stay below `cap` to leave room for the closing zero: 10 characters need a buffer
  // of 11. A folder that does not fit is not made either.
  if (folder.size() >= cap || dovrik_data_dir_make(folder) != 0) return -1;
  memcpy(buf, folder.c_str(), folder.size() + 1);
  return 0;
}

int dovrik_subagent_store_save(const dovrik_subagent_header_t& header,
                               const dovrik_context_t* context) {
  char folder[4096];
  if (!dovrik_knowledge_name_is_valid(header.id)) return -EINVAL;
  if (dovrik_subagent_store_dir(folder, sizeof folder) != 0) return -EACCES;
  const dovrik_arena_scope_t arena;
  const char* text = arena ? to_json(header, context, arena) : nullptr;
  if (!text) return -ENOMEM;
  return dovrik_fileio_write_buf(path_of(folder, header.id).c_str(), text, strlen(text), false);
}

int dovrik_subagent_store_load(const char* id, dovrik_context_t* context) {
  if (!dovrik_knowledge_name_is_valid(id)) return DOVRIK_ERR_SESSION_ARG;
  const std::string path = path_of(dovrik_data_dir("subagents"), id);
  struct stat info;
  // lstat does not follow links, so a symbolic link counts as not found, whatever it points to.
  if (lstat(path.c_str(), &info) != 0 || !S_ISREG(info.st_mode))
    return DOVRIK_ERR_SESSION_NOT_FOUND;
  const dovrik_arena_scope_t arena;
  std::string text;
  dovrik_json_t* root;
  // A file that cannot be read is reported like one that is not valid JSON; the caller cannot tell
  // them apart.
  if (!arena || dovrik_fileio_read_text(path.c_str(), file_max, &text) != 0 ||
      dovrik_json_parse(text, arena, &root) != 0)
    return DOVRIK_ERR_SESSION_PARSE;
  const dovrik_json_t* messages = dovrik_json_object_get(root, "messages");
  // A missing version reads as 0 and is refused like a wrong one.
  if (dovrik_json_int(dovrik_json_object_get(root, "version"), 0) != 1 || !messages ||
      messages->type != DOVRIK_JSON_ARRAY)
    return DOVRIK_ERR_SESSION_PARSE;
  for (size_t i = 0; const dovrik_json_t* message = dovrik_json_array_get(messages, i); i++)
    if (!dovrik_session_read_message(message, arena, context)) return DOVRIK_ERR_SESSION_PARSE;
  return 0;
}

int dovrik_subagent_store_list(const char* folder, std::vector<std::string>* ids) {
  dovrik_platform_dir_t dir(folder);
  if (!dir) return -1;
  // Only now that the folder is open: after -1 the caller's list is as it was.
  ids->clear();
  while (const auto* entry = dir.next()) {
    std::string_view id = entry->name;
    if (!id.ends_with(suffix)) continue;
    id.remove_suffix(suffix.size());
    struct stat info;
    if (lstat(path_of(folder, id).c_str(), &info) == 0 && S_ISREG(info.st_mode))
      ids->emplace_back(id);
  }
  std::sort(ids->begin(), ids->end());
  return 0;
}

int dovrik_subagent_store_prune(const char* folder, size_t keep) {
  std::vector<std::string> ids;
  if (dovrik_subagent_store_list(folder, &ids) != 0) return -1;
  if (ids.size() <= keep) return 0;
  std::vector<std::pair<int64_t, std::string>> files;  // by the time of their last change
  for (const std::string& id : ids) {
    const std::string path = path_of(folder, id);
    // A file that has vanished since it was listed is skipped.
    if (struct stat info; lstat(path.c_str(), &info) == 0)
      files.emplace_back(dovrik_clock_ns(info.st_mtim), path);
  }
  // Sorting through reverse iterators puts the newest first. Equal times are ordered by path, so
  // the choice does not depend on the folder's order.
  std::sort(files.rbegin(), files.rend());
  int removed = 0;
  bool failed = false;
  // With 103 files and keep 100, the entries 100 to 102 go and the result is 3. A failure does not
  // stop the loop; the rest is still tried.
  for (size_t i = keep; i < files.size(); i++) {
    const bool gone = unlink(files[i].second.c_str()) == 0;
    // A file that something else deleted meanwhile is neither a failure nor counted as removed.
    failed |= !gone && errno != ENOENT;
    removed += gone;
  }
  return failed ? -1 : removed;
}

#include "agent/compact/file_snapshots.h"

#include <sys/stat.h>

#include <algorithm>
#include <optional>
#include <string_view>
#include <tuple>

#include "agent/harness.h"
#include "base/arena.h"
#include "state/context.h"
#include "state/prompt_file.h"
#include "tools/files/read_paths.h"
#include "tools/permission/tool_permission.h"

namespace {

constexpr size_t file_max = 51200;
constexpr size_t frame_max = 150;  // mark, fences and the note of a cut, without the path

// One that nothing in the text can close.
std::string fence_for(std::string_view text) {
  size_t longest = 2, run = 0;
  for (const char c : text) {
    run = c == '`' ? run + 1 : 0;
    longest = std::max(longest, run);
  }
  return std::string(longest + 1, '`');
}

bool may_show(const dovrik_harness_config_t* config, const char* path) {
  dovrik_tool_ctx_t ctx = {};
  ctx.perm = dovrik_harness_permissions(config);
  return dovrik_tools_path_check_proc(path, nullptr) == 0 &&
         dovrik_tools_perm_may_read(&ctx, path, nullptr);
}

std::optional<dovrik_snapshot_t> take(const dovrik_harness_config_t* config,
                                      const std::string& path, size_t bytes) {
  struct stat info;
  const size_t frame = frame_max + path.size();
  if (bytes < 2 * frame || lstat(path.c_str(), &info) != 0 || !S_ISREG(info.st_mode) ||
      !may_show(config, path.c_str()))
    return {};
  const dovrik_arena_scope_t arena;
  const char* text =
      dovrik_prompt_file_read(path.c_str(), std::min(file_max, bytes - frame), arena);
  if (!text || !*text) return {};
  const std::string fence = fence_for(text);
  std::string message = DOVRIK_SNAPSHOT_MARK + path + "]\n" + fence + "\n" + text + "\n" + fence;
  if (message.size() > bytes) return {};
  return dovrik_snapshot_t{path, info.st_mtime, std::move(message)};
}

}  // namespace

std::vector<dovrik_snapshot_t> dovrik_snapshots_take(const dovrik_context_t* context,
                                                     const dovrik_harness_config_t* config,
                                                     int count, size_t bytes) {
  size_t noted;
  const dovrik_context_file_t* files = dovrik_context_files(context, &noted);
  std::vector<const dovrik_context_file_t*> order;
  while (noted > 0) order.push_back(&files[--noted]);  // the newest wins among equals
  std::stable_sort(order.begin(), order.end(), [](const auto* a, const auto* b) {
    return std::tuple(a->modified, a->modified || a->read, a->touches) >
           std::tuple(b->modified, b->modified || b->read, b->touches);
  });
  std::vector<dovrik_snapshot_t> snapshots;
  for (const dovrik_context_file_t* file : order) {
    if (std::ssize(snapshots) >= count) break;
    // The hook may guard a file against reading, and has no say here.
    if (config->hook_pre && !file->read) continue;
    std::optional<dovrik_snapshot_t> snapshot = take(config, file->path, bytes);
    if (!snapshot) continue;
    bytes -= snapshot->message.size();
    snapshots.push_back(std::move(*snapshot));
  }
  return snapshots;
}

void dovrik_snapshot_note_seen(const dovrik_snapshot_t& snapshot, dovrik_context_t* context,
                               const dovrik_harness_config_t* config) {
  dovrik_read_paths_record(config->read_paths, snapshot.path.c_str(), snapshot.mtime);
  dovrik_context_note_file(context, snapshot.path.c_str(), DOVRIK_NOTED_READ);
}

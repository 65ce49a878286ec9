/*
 * Puts the text of files that a conversation has noted back before the model, as fenced messages
 * within a byte budget. Both public takers share one loop: it ranks the noted files, passes over
 * what may not or cannot be shown, and hands the rest to a callback that reads either the start of
 * a file or the lines around its last change. Where a change lies can be learned beforehand from a
 * unified diff. Taking leaves the context as it is; a snapshot counts as read only once it is
 * reported as seen, which belongs after it has gone into the conversation.
 */
#include "agent/compact/file_snapshots.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>
#include <tuple>

#include "agent/harness.h"
#include "base/arena.h"
#include "base/clock.h"
#include "base/split.h"
#include "state/context.h"
#include "state/prompt_file.h"
#include "tools/files/read_paths.h"
#include "tools/permission/tool_permission.h"

namespace {

constexpr size_t file_max = 51200, searched_max = 4 << 20;
constexpr size_t frame_max = 150;  // mark, fences and the note of a cut, without the path

// One that nothing in the text can close.
std::string fence_for(std::string_view text) {
  // Starting at 2 gives a fence of at least three backticks; a text with a run of four gets a
  // fence of five.
  size_t longest = 2, run = 0;
  for (const char c : text) {
    run = c == '`' ? run + 1 : 0;
    longest = std::max(longest, run);
  }
  return std::string(longest + 1, '`');
}

bool may_show(const dovrik_harness_config_t* config, const char* path) {
  dovrik_tool_ctx_t ctx = {};
  // Only the permissions are filled in, the rest of the tool context stays zero. Both the path
  // check and the read permission must agree.
  ctx.perm = dovrik_harness_permissions(config);
  return dovrik_tools_path_check_proc(path, nullptr) == 0 &&
         dovrik_tools_perm_may_read(&ctx, path, nullptr);
}

std::optional<dovrik_snapshot_t> make(const std::string& path, const std::string& title,
                                      std::string_view text, const struct stat& info,
                                      size_t bytes) {
  const std::string fence = fence_for(text);
  std::string message =
      DOVRIK_SNAPSHOT_MARK + title + "]\n" + fence + "\n" + std::string(text) + "\n" + fence;
  // The budget is checked again on the finished message, because a long fence can outgrow the room
  // that was set aside for the frame.
  if (text.empty() || message.size() > bytes) return {};
  // The time was taken before the text was read, so a write in between leaves an older time here
  // than the file has.
  return dovrik_snapshot_t{path, dovrik_clock_ns(info.st_mtim), std::move(message)};
}

std::optional<dovrik_snapshot_t> take_start(const dovrik_context_file_t& file,
                                            const struct stat& info, size_t bytes,
                                            const dovrik_read_paths_t*) {
  const std::string path = file.path;
  const dovrik_arena_scope_t arena;
  const size_t frame = frame_max + path.size();
  // The subtraction cannot wrap, since take() asks for twice the frame: a path of 50 bytes needs
  // 200 for the frame, so at least 400 are left and the text gets 200 or more.
  const char* text = dovrik_prompt_file_read(file.path, std::min(file_max, bytes - frame), arena);
  return make(path, path, text ?: "", info, bytes);
}

std::optional<dovrik_snapshot_t> take_change(const dovrik_context_file_t& file,
                                             const struct stat& info, size_t bytes,
                                             const dovrik_read_paths_t* read) {
  constexpr int around = 15;  // lines
  // Noted line numbers fit only the file as it was then. Once it counts as outdated they could
  // point at other text, so nothing is shown.
  if (!file.modified || file.line_count == 0 ||
      dovrik_read_paths_is_outdated(read, file.path, dovrik_clock_ns(info.st_mtim)))
    return {};
  const dovrik_arena_scope_t arena;
  std::string_view rest = dovrik_prompt_file_read(file.path, searched_max, arena) ?: "";
  const int first = std::max(1, file.first_line - around);
  const int last = file.first_line + file.line_count - 1 + around;
  std::string text;
  int number = 1;
  // The number ends one past the last line taken, so the title stays true when the file ends
  // early. If it ends before the first wanted line, the text is empty and make() refuses it.
  for (; number <= last && !rest.empty(); number++) {
    const std::string_view line = dovrik_take_until(&rest, '\n');
    if (number >= first) text.append(number == first ? "" : "\n").append(line);
  }
  const std::string path = file.path;
  return make(path, path + ", lines " + std::to_string(first) + " to " + std::to_string(number - 1),
              text, info, bytes);
}

std::vector<dovrik_snapshot_t> take(const dovrik_context_t* context,
                                    const dovrik_harness_config_t* config, int count, size_t bytes,
                                    decltype(take_start)* take_file) {
  size_t noted;
  const dovrik_context_file_t* files = dovrik_context_files(context, &noted);
  std::vector<const dovrik_context_file_t*> order;
  while (noted > 0) order.push_back(&files[--noted]);  // the newest wins among equals
  // Compares modified first, then modified or read, then touches: a modified file with one touch
  // comes before a file that was only read, whatever its touches. The sort must be stable to keep
  // the newest first among equals.
  std::stable_sort(order.begin(), order.end(), [](const auto* a, const auto* b) {
    return std::tuple(a->modified, a->modified || a->read, a->touches) >
           std::tuple(b->modified, b->modified || b->read, b->touches);
  });
  std::vector<dovrik_snapshot_t> snapshots;
  for (const dovrik_context_file_t* file : order) {
    if (std::ssize(snapshots) >= count) break;
    // The hook may guard a file against reading, and has no say here.
    if (config->hook_pre && !file->read) continue;
    struct stat info;
    // A file that fails is skipped without ending the loop, as one with a shorter path may still
    // fit. lstat does not follow symbolic links, so a link is no regular file here.
    if (bytes < 2 * (frame_max + strlen(file->path)) || lstat(file->path, &info) != 0 ||
        !S_ISREG(info.st_mode) || !may_show(config, file->path))
      continue;
    std::optional<dovrik_snapshot_t> snapshot = take_file(*file, info, bytes, config->read_paths);
    if (!snapshot) continue;
    // make() has kept the message within the budget, so this cannot go below zero.
    bytes -= snapshot->message.size();
    snapshots.push_back(std::move(*snapshot));
  }
  return snapshots;
}

}  // namespace

std::vector<dovrik_snapshot_t> dovrik_snapshots_take(const dovrik_context_t* context,
                                                     const dovrik_harness_config_t* config,
                                                     int count, size_t bytes) {
  return take(context, config, count, bytes, take_start);
}

std::vector<dovrik_snapshot_t> dovrik_snapshots_take_changes(const dovrik_context_t* context,
                                                             const dovrik_harness_config_t* config,
                                                             int count, size_t bytes) {
  return take(context, config, count, bytes, take_change);
}

void dovrik_snapshots_note_diff(dovrik_context_t* context, std::string_view diff) {
  std::string path;
  while (!diff.empty()) {
    const std::string line(dovrik_take_until(&diff, '\n'));
    // A hunk header may leave out the count, which then means one line: "@@ -3 +4 @@" gives 4 and
    // 1. A hunk that only deletes has a count of 0 and is noted as 1, since take_change() takes 0
    // for an unknown place. Nine digits at most keep the numbers within an int.
    int first, count = 1;
    if (line.starts_with("+++ "))
      path = line.substr(4);
    else if (sscanf(line.c_str(), "@@ -%*[0-9,] +%9d,%9d @@", &first, &count) >= 1)
      dovrik_context_note_lines(context, path.c_str(), first, std::max(count, 1));
  }
}

void dovrik_snapshot_note_seen(const dovrik_snapshot_t& snapshot, dovrik_context_t* context,
                               const dovrik_harness_config_t* config) {
  // It may hold a part of the file only.
  dovrik_read_paths_record_lines(config->read_paths, snapshot.path.c_str(), snapshot.mtime_ns);
  dovrik_context_note_file(context, snapshot.path.c_str(), DOVRIK_NOTED_READ);
}

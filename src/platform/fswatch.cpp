/*
 * Holds the part of the file watcher that does not depend on the back end: choosing one, counting
 * roots, ignoring names and handing out events. A back end's update() appends numbered records to
 * the log, and a scan copies those newer than the caller's token. Tokens are plain sequence
 * numbers, so the watcher keeps no state per consumer. When old records have been dropped, `lost`
 * tells which consumers missed something.
 */
#include "platform/fswatch.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "base/arena.h"
#include "base/env.h"
#include "base/json.h"
#include "platform/fswatch_backend.h"

namespace {

constexpr size_t max_log = size_t(1) << 20;

// Unset, empty and unknown values all end in inotify; the last also prints a warning.
int backend_from_environment() {
  const char* name = dovrik_env_get("DOVRIK_FSWATCH_BACKEND");
  if (!name || !*name || strcmp(name, "inotify") == 0) return DOVRIK_FSWATCH_INOTIFY;
  if (strcmp(name, "polling") == 0) return DOVRIK_FSWATCH_POLLING;
  if (strcmp(name, "kqueue") == 0)
    fprintf(stderr,
            "dovrik: DOVRIK_FSWATCH_BACKEND=kqueue but kqueue backend was not compiled in; "
            "ignoring.\n");
  else
    fprintf(stderr,
            "dovrik: DOVRIK_FSWATCH_BACKEND=%s unrecognised (expected polling|inotify|kqueue); "
            "ignoring.\n",
            name);
  return DOVRIK_FSWATCH_INOTIFY;
}

}  // namespace

// Numbers start at 2, as seq begins at 1. A full log holds 2 to 1048577; the next record drops 2
// and sets `lost` to 2, so a consumer with token 1 gets an overflow and one with token 2 does not.
// The max keeps a higher mark set by record_loss.
void dovrik_fswatch_t::record(std::string path, uint32_t event, bool is_dir) {
  if (log.size() == max_log) {
    lost = std::max(lost, log.front().seq);
    log.pop_front();
  }
  log.push_back({std::move(path), event, is_dir, ++seq});
}

bool dovrik_fswatch_t::is_ignored_name(std::string_view name) const {
  return std::find(ignored.begin(), ignored.end(), name) != ignored.end();
}

// The environment counts only for AUTO. The caller owns the result and gives it to
// dovrik_fswatch_free.
dovrik_fswatch_t* dovrik_fswatch_new(int kind) {
  if (kind == DOVRIK_FSWATCH_AUTO) kind = backend_from_environment();
  if (kind == DOVRIK_FSWATCH_POLLING) return dovrik_fswatch_polling_new().release();
  if (kind == DOVRIK_FSWATCH_INOTIFY) return dovrik_fswatch_inotify_new().release();
  return nullptr;
}

void dovrik_fswatch_free(dovrik_fswatch_t* w) {
  delete w;
}

int dovrik_fswatch_kind(const dovrik_fswatch_t* w) {
  return w ? w->kind : 0;
}

int dovrik_fswatch_add(dovrik_fswatch_t* w, const char* path, int recursive) {
  if (!w || !path || !*path) return DOVRIK_ERR_FSWATCH_ARG;
  return w->add(path, recursive & 1);
}

int dovrik_fswatch_remove(dovrik_fswatch_t* w, const char* path) {
  if (!w || !path) return DOVRIK_ERR_FSWATCH_ARG;
  const auto root = w->roots.find(path);
  if (root == w->roots.end()) return DOVRIK_ERR_FSWATCH_NOT_FOUND;
  // A path with two uses survives the first remove. After the last, the root leaves the map before
  // the back end is told, so that root_removed no longer finds it there.
  if (--root->second.uses > 0) return 0;
  w->roots.erase(root);
  w->root_removed(path);
  return 0;
}

int dovrik_fswatch_add_ignore(dovrik_fswatch_t* w, const char* name) {
  if (!w || !name || !*name) return DOVRIK_ERR_FSWATCH_ARG;
  if (!w->is_ignored_name(name)) w->ignored.emplace_back(name);
  w->ignore_added();
  return 0;
}

void dovrik_fswatch_add_default_ignores(dovrik_fswatch_t* w) {
  for (const char* name : dovrik_fswatch_default_ignores) dovrik_fswatch_add_ignore(w, name);
}

// Compares whole components, the last included: "src/build/x" matches "build", "src/builds" does
// not. Doubled slashes give empty names, which match nothing because add_ignore refuses them.
int dovrik_fswatch_is_ignored(const dovrik_fswatch_t* w, const char* path) {
  if (!w || !path) return 0;
  for (std::string_view rest = path; !rest.empty();) {
    const std::string_view name = rest.substr(0, rest.find('/'));
    if (w->is_ignored_name(name)) return 1;
    // The last component has no slash after it, so min keeps the cut inside the string.
    rest.remove_prefix(std::min(rest.size(), name.size() + 1));
  }
  return 0;
}

int dovrik_fswatch_fd(const dovrik_fswatch_t* w) {
  return w ? w->fd() : -1;
}

// The siblings through which this program replaces files: they are gone before anybody could look.
static bool is_own_temporary(std::string_view path) {
  path.remove_prefix(path.rfind('/') + 1);  // none: npos + 1 is 0
  return (path.starts_with(".dovrik_") && path.ends_with(".tmp")) ||
         path.find(".dovrik-tmp-") != path.npos;
}

int dovrik_fswatch_scan(dovrik_fswatch_t* w, dovrik_arena_t* arena, uint64_t since,
                        dovrik_fswatch_event_t** events, size_t* count, uint64_t* token) {
  // `events` and `count` must be both null or both given.
  if (!w || !arena || !token || !events != !count) return DOVRIK_ERR_FSWATCH_ARG;
  if (const int error = w->update()) return error;

  dovrik_fswatch_event_t* list = nullptr;
  size_t n = 0;
  // Token 0 asks only for a starting point and gets no events. As seq starts at 1, no returned
  // token is 0.
  if (events && since != 0) {
    const auto first =
        std::upper_bound(w->log.begin(), w->log.end(), since,
                         [](uint64_t seq, const auto& record) { return seq < record.seq; });
    // A consumer whose token equals `lost` is already past the gap. This scan returns a token of
    // at least `lost`, so the same gap is told once.
    const bool overflow = since < w->lost;
    // An upper bound: own temporaries are skipped below, so fewer entries may be filled.
    const size_t total = size_t(w->log.end() - first) + overflow;
    if (total > 0) {
      list = dovrik_arena_array<dovrik_fswatch_event_t>(arena, total);
      if (!list) return DOVRIK_ERR_FSWATCH_NOMEM;
    }
    if (overflow) list[n++] = {"", DOVRIK_FSWATCH_OVERFLOW, 0};
    for (auto record = first; record != w->log.end(); ++record) {
      if (is_own_temporary(record->path)) continue;
      // Copied because a later update may drop the record from the log.
      const char* path = dovrik_arena_strdup(arena, record->path.c_str());
      if (!path) return DOVRIK_ERR_FSWATCH_NOMEM;
      list[n++] = {path, record->kind, record->is_dir};
    }
  }
  // Written only after every step that can fail, so an error leaves the caller's values alone. The
  // token also moves past skipped temporaries.
  if (events) {
    *events = list;
    *count = n;
  }
  *token = w->seq;
  return 0;
}

static const char* kind_name(uint32_t kind) {
  switch (kind) {
    case DOVRIK_FSWATCH_CREATED:
      return "created";
    case DOVRIK_FSWATCH_MODIFIED:
      return "modified";
    case DOVRIK_FSWATCH_DELETED:
      return "deleted";
    case DOVRIK_FSWATCH_MOVED:
      return "moved";
    case DOVRIK_FSWATCH_OVERFLOW:
      return "overflow";
    default:
      return "unknown";
  }
}

// With a count of 0 `events` is not read, so the null list of a quiet scan gives an empty array.
char* dovrik_fswatch_events_json(const dovrik_fswatch_event_t* events, size_t count,
                                 dovrik_arena_t* arena) {
  dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
  dovrik_json_buf_begin_array(w);
  for (size_t i = 0; i < count; i++) {
    dovrik_json_buf_begin_object(w);
    dovrik_json_buf_key(w, "path");
    dovrik_json_buf_string(w, events[i].path);
    dovrik_json_buf_key(w, "kind");
    dovrik_json_buf_string(w, kind_name(events[i].kind));
    dovrik_json_buf_key(w, "is_dir");
    dovrik_json_buf_bool(w, events[i].is_dir != 0);
    dovrik_json_buf_end_object(w);
  }
  dovrik_json_buf_end_array(w);
  return dovrik_json_buf_finish(w);
}

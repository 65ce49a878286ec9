#include "tools/files/read_paths.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>

#include "platform/thread.h"
#include "tools/permission/tool_paths.h"

namespace {

// The normalised path, or the path as written when it has none.
struct path_key_t {
  char buf[DOVRIK_PATH_CAP];
  const char* path;
  explicit path_key_t(const char* written)
      : path(dovrik_tools_path_normalize(written, buf) == 0 ? buf : written) {}
};

dovrik_read_path_t* find(const dovrik_read_paths_t* r, const char* path) {
  for (auto& entry : std::span(r->entries, r->count))
    if (strcmp(entry.path, path) == 0) return &entry;
  return nullptr;
}

bool grow(dovrik_read_paths_t* r) {
  const size_t capacity = std::max<size_t>(16, r->capacity * 2);
  void* entries = realloc(r->entries, capacity * sizeof *r->entries);
  if (!entries) return false;
  r->entries = static_cast<dovrik_read_path_t*>(entries);
  r->capacity = capacity;
  return true;
}

}  // namespace

dovrik_read_paths_t* dovrik_read_paths_alloc() {
  auto* r = static_cast<dovrik_read_paths_t*>(calloc(1, sizeof(dovrik_read_paths_t)));
  if (r && !(r->lock = dovrik_mutex_new(0))) {
    free(r);
    return nullptr;
  }
  return r;
}

void dovrik_read_paths_free(dovrik_read_paths_t* r) {
  if (!r) return;
  dovrik_read_paths_clear(r);
  free(r->entries);
  dovrik_mutex_free(r->lock);
  free(r);
}

void dovrik_read_paths_clear(dovrik_read_paths_t* r) {
  if (!r) return;
  dovrik_mutex_scope_t hold(r->lock);
  for (auto& entry : std::span(r->entries, r->count)) free(entry.path);
  r->count = 0;
}

void dovrik_read_paths_record(dovrik_read_paths_t* r, const char* path, int64_t mtime_ns) {
  if (!r || !path || !*path) return;
  const path_key_t key(path);
  dovrik_mutex_scope_t hold(r->lock);
  if (auto* entry = find(r, key.path)) {
    entry->mtime_ns = mtime_ns;
    return;
  }
  if (r->count == r->capacity && !grow(r)) return;
  if (char* copy = strdup(key.path)) r->entries[r->count++] = {copy, mtime_ns};
}

void dovrik_read_paths_forget(dovrik_read_paths_t* r, const char* path) {
  if (!r || !path || !*path) return;
  const path_key_t key(path);
  dovrik_mutex_scope_t hold(r->lock);
  auto* entry = find(r, key.path);
  if (!entry) return;
  free(entry->path);
  std::copy(entry + 1, r->entries + r->count--, entry);
}

int dovrik_read_paths_check(dovrik_read_paths_t* r, const char* path, int64_t mtime_ns,
                            const char** reason) {
  if (!r || !path || !*path) return 0;
  const path_key_t key(path);
  dovrik_mutex_scope_t hold(r->lock);
  const auto* entry = find(r, key.path);
  if (entry && entry->mtime_ns == mtime_ns) return 0;
  if (reason)
    *reason = entry ? "file changed since last read; read it again first with read_file"
                    : "not read in its present state; read it first with read_file";
  return entry ? -2 : -1;
}

size_t dovrik_read_paths_count(const dovrik_read_paths_t* r) {
  if (!r) return 0;
  dovrik_mutex_scope_t hold(r->lock);
  return r->count;
}

int dovrik_read_paths_entry(const dovrik_read_paths_t* r, size_t i, const char** path,
                            int64_t* mtime_ns) {
  if (!r) return -1;
  dovrik_mutex_scope_t hold(r->lock);
  if (i >= r->count) return -1;
  if (path) *path = r->entries[i].path;
  if (mtime_ns) *mtime_ns = r->entries[i].mtime_ns;
  return 0;
}

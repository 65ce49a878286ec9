/*
 * Keeps a recursive mutex for each path in a map that has a mutex of its own. Operations find the
 * entry under the registry's mutex; a blocking acquire lets go of that before it waits, while the
 * others merely try the entry's mutex and so may keep it. Depth counts the acquisitions and tells
 * a held path from a free one after a successful try. For several paths, the sorted calls take
 * them one by one in the order of their hashes and undo everything on failure.
 */
#include "platform/file_lock.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <unordered_map>

#include "base/arena.h"
#include "base/fnv1a.h"
#include "base/io_interrupt.h"

namespace {

// Depth and owner belong to the thread that holds the mutex.
struct entry_t {
  std::string path;
  dovrik_mutex_t* mutex;
  int depth = 0;
  dovrik_thread_t owner = 0;

  explicit entry_t(const char* p) : path(p), mutex(dovrik_mutex_new(1)) {}
  ~entry_t() { dovrik_mutex_free(mutex); }
  entry_t(const entry_t&) = delete;
  entry_t& operator=(const entry_t&) = delete;

  void take() {
    depth++;
    owner = dovrik_thread_self();
  }
};

// The seed is this order's own; threads only have to agree on one.
uint64_t lock_order(const char* path) {
  // A null path sorts like an empty one; it is the acquiring that refuses it.
  constexpr uint64_t seed = 0x14650fb0739d0383;
  return path ? dovrik_fnv1a64(seed, path, strlen(path)) : seed;
}

}  // namespace

// Entries stay until the registry is freed: a waiting thread may hold a pointer to one.
struct dovrik_file_lock_manager_t {
  dovrik_mutex_t* mutex;  // guards the map, and is never held while waiting for a path
  std::unordered_map<std::string_view, std::unique_ptr<entry_t>> entries;

  // The caller holds `mutex`, here and in find_or_add.
  entry_t* find(const char* path) const {
    const auto found = entries.find(path);
    return found == entries.end() ? nullptr : found->second.get();
  }

  entry_t* find_or_add(const char* path) {
    if (entry_t* entry = find(path)) return entry;
    std::unique_ptr<entry_t> entry(new (std::nothrow) entry_t(path));
    if (!entry || !entry->mutex) return nullptr;
    // The key is a view of the entry's own string. That works because the entry sits on the heap
    // and is never copied or moved: a short string may keep its characters inside the object, and
    // moving it would leave the key dangling.
    const std::string_view key = entry->path;
    return entries.emplace(key, std::move(entry)).first->second.get();
  }
};

dovrik_file_lock_manager_t* dovrik_file_lock_manager_alloc() {
  std::unique_ptr<dovrik_file_lock_manager_t> mgr(new (std::nothrow) dovrik_file_lock_manager_t);
  if (!mgr || !(mgr->mutex = dovrik_mutex_new(0))) return nullptr;
  return mgr.release();
}

void dovrik_file_lock_manager_free(dovrik_file_lock_manager_t* mgr) {
  if (!mgr) return;
  dovrik_mutex_lock(mgr->mutex);
  for (auto& [path, entry] : mgr->entries) {
    // The try fails only if another thread holds the path. Locks of the calling thread are undone
    // below: at depth 2 the loop unlocks twice, and the last unlock undoes the try itself.
    if (dovrik_mutex_trylock(entry->mutex) != 0) {
      fprintf(stderr,
              "dovrik: file_lock_manager_free: entry \"%s\" still locked, skipping (contract "
              "violation)\n",
              entry->path.c_str());
      entry.release();  // its holder will still unlock it
      continue;
    }
    for (; entry->depth > 0; entry->depth--) dovrik_mutex_unlock(entry->mutex);
    dovrik_mutex_unlock(entry->mutex);
  }
  dovrik_mutex_unlock(mgr->mutex);
  dovrik_mutex_free(mgr->mutex);
  delete mgr;
}

int dovrik_file_lock_acquire(dovrik_file_lock_manager_t* mgr, const char* path,
                             dovrik_mutex_t** lock) {
  if (lock) *lock = nullptr;
  if (!mgr || !path) return -1;
  dovrik_mutex_lock(mgr->mutex);
  entry_t* entry = mgr->find_or_add(path);
  // Waiting with the registry locked would be a deadlock, since the holder of the path needs the
  // registry to release it. The pointer stays good because entries aren't removed.
  dovrik_mutex_unlock(mgr->mutex);
  if (!entry) return -ENOMEM;
  dovrik_mutex_lock(entry->mutex);
  entry->take();
  if (lock) *lock = entry->mutex;
  return 0;
}

int dovrik_file_lock_try_acquire(dovrik_file_lock_manager_t* mgr, const char* path) {
  if (!mgr || !path) return -1;
  dovrik_mutex_scope_t registry(mgr->mutex);
  entry_t* entry = mgr->find_or_add(path);
  if (!entry) return -ENOMEM;
  if (dovrik_mutex_trylock(entry->mutex) != 0) return 0;
  entry->take();
  return 1;
}

void dovrik_file_lock_release(dovrik_file_lock_manager_t* mgr, const char* path) {
  if (!mgr || !path) return;
  dovrik_mutex_scope_t registry(mgr->mutex);
  entry_t* entry = mgr->find(path);
  // The mutex is recursive, so the try succeeds when the caller holds the path or nobody does; the
  // depth then tells which.
  if (!entry || dovrik_mutex_trylock(entry->mutex) != 0) return;  // another thread holds it
  if (entry->depth > 0) {
    if (--entry->depth == 0) entry->owner = 0;
    // This gives back the acquisition, the unlock after it the try. Held once, the mutex is at 2
    // here and ends at 0; with a depth of 0 only the try is undone.
    dovrik_mutex_unlock(entry->mutex);
  }
  dovrik_mutex_unlock(entry->mutex);
}

int dovrik_file_lock_is_locked(dovrik_file_lock_manager_t* mgr, const char* path) {
  if (!mgr || !path) return 0;
  dovrik_mutex_scope_t registry(mgr->mutex);
  entry_t* entry = mgr->find(path);
  if (!entry) return 0;
  if (dovrik_mutex_trylock(entry->mutex) != 0) return 1;
  // The try has succeeded, so a depth above 0 means that the caller itself holds the path.
  const int locked = entry->depth > 0;
  dovrik_mutex_unlock(entry->mutex);
  return locked;
}

dovrik_thread_t dovrik_file_lock_get_owner(dovrik_file_lock_manager_t* mgr, const char* path) {
  if (!mgr || !path) return 0;
  dovrik_mutex_scope_t registry(mgr->mutex);
  entry_t* entry = mgr->find(path);
  if (!entry || dovrik_mutex_trylock(entry->mutex) != 0) return 0;
  // 0 when nobody holds it, as the last release clears the owner.
  const dovrik_thread_t owner = entry->owner;
  dovrik_mutex_unlock(entry->mutex);
  return owner;
}

const char** dovrik_file_lock_sort_paths(dovrik_arena_t* arena, const char** paths, size_t n) {
  if (!arena || !paths || n == 0) return nullptr;
  struct keyed_t {
    uint64_t order;
    size_t index;
  };
  auto* keyed = dovrik_arena_array<keyed_t>(arena, n);
  auto** sorted = dovrik_arena_array<const char*>(arena, n);
  if (!keyed || !sorted) return nullptr;
  for (size_t i = 0; i < n; i++) keyed[i] = {lock_order(paths[i]), i};
  std::sort(keyed, keyed + n, [](const keyed_t& a, const keyed_t& b) {
    // std::sort doesn't keep equal elements in order; the index does, so repeated paths stay as
    // they were given.
    return a.order != b.order ? a.order < b.order : a.index < b.index;
  });
  for (size_t i = 0; i < n; i++) sorted[i] = paths[keyed[i].index];
  return sorted;
}

int dovrik_file_lock_acquire_sorted(dovrik_file_lock_manager_t* mgr, const char** paths, size_t n,
                                    dovrik_mutex_t** locks) {
  if (!mgr || !paths || !locks || n == 0) return -1;
  // Comes before anything that can fail, so that running out of memory also leaves only nulls.
  std::fill_n(locks, n, nullptr);
  dovrik_arena_scope_t scratch;
  const char** sorted = scratch ? dovrik_file_lock_sort_paths(scratch, paths, n) : nullptr;
  if (!sorted) return -ENOMEM;
  for (size_t i = 0; i < n; i++) {
    // The flag is looked at before each path, not during the wait for one.
    const int error = dovrik_is_interrupted()                                    ? -EINTR
                      : dovrik_file_lock_acquire(mgr, sorted[i], &locks[i]) != 0 ? -1
                                                                                 : 0;
    if (error == 0) continue;
    // Exactly the first i paths are held at this point. locks[i] is already null, so clearing
    // those before it is enough.
    dovrik_file_lock_release_sorted(mgr, sorted, i);
    std::fill_n(locks, i, nullptr);
    return error;
  }
  return 0;
}

void dovrik_file_lock_release_sorted(dovrik_file_lock_manager_t* mgr, const char** paths,
                                     size_t n) {
  if (!mgr || !paths) return;
  // The order doesn't matter for releasing, so the caller's unsorted array will do. A path listed
  // twice was taken twice and is given up twice.
  for (size_t i = 0; i < n; i++) dovrik_file_lock_release(mgr, paths[i]);
}

/*
 * Keeps response bodies and their validators in a flat vector, where an entry is found by
 * comparing URLs one after another. A store builds its entry before it takes the mutex, then drops
 * an older entry of the same URL, evicts the least recently used until both limits hold, and
 * appends. A lookup copies into the caller's arena while it holds the mutex, so its results don't
 * depend on what later happens to the entry. A counter raised by every successful lookup and store
 * gives the order of use.
 */
#include "net/http_cache.h"

#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <string_view>
#include <utility>
#include <vector>

#include "base/arena.h"
#include "platform/thread.h"

namespace {

// All texts of an entry lie in one block, each with a NUL, so that an entry is there or isn't.
struct entry_t {
  // The block comes from malloc, hence free as the deleter. Moving an entry moves only the
  // pointer, so the views below stay valid when the vector grows or remove() swaps entries.
  std::unique_ptr<char, decltype([](char* data) { free(data); })> data;
  std::string_view url, etag, last_modified, body;
  uint64_t stamp = 0;  // of the last use
};

bool fill(entry_t* entry, std::string_view url, std::string_view etag,
          std::string_view last_modified, std::string_view body) {
  const std::pair<std::string_view*, std::string_view> texts[] = {
      {&entry->url, url},
      {&entry->etag, etag},
      {&entry->last_modified, last_modified},
      {&entry->body, body}};
  // One NUL is counted per text: URL "u", a five-character etag, no date and the body "ONE" take 2
  // + 6 + 1 + 4 = 13 bytes.
  size_t total = 0;
  for (const auto& [copy, text] : texts) total += text.size() + 1;
  entry->data.reset(static_cast<char*>(malloc(total)));
  char* at = entry->data.get();
  if (!at) return false;
  for (const auto& [copy, text] : texts) {
    text.copy(at, text.size());
    at[text.size()] = '\0';
    *copy = {at, text.size()};
    at += text.size() + 1;
  }
  return true;
}

std::string_view view(const char* text) {
  return text ? text : "";
}

dovrik_http_cache_t* global;

}  // namespace

struct dovrik_http_cache_t {
  dovrik_mutex_t* mutex;
  size_t max_entries, max_bytes;
  size_t bytes = 0;  // of the bodies
  uint64_t clock = 0;
  std::vector<entry_t> entries;

  entry_t* find(std::string_view url) {
    for (entry_t& entry : entries)
      if (entry.url == url) return &entry;
    return nullptr;
  }

  // The size is subtracted first, because after the swap the pointer refers to what was the last
  // entry. Order in the vector means nothing, so filling the gap from the back is enough; pointers
  // from find() must not be used afterwards.
  void remove(entry_t* entry) {
    bytes -= entry->body.size();
    std::swap(*entry, entries.back());
    entries.pop_back();
  }

  // Needs at least one entry, since front() of an empty vector is undefined.
  entry_t* oldest() {
    entry_t* found = &entries.front();
    for (entry_t& entry : entries)
      if (entry.stamp < found->stamp) found = &entry;
    return found;
  }
};

dovrik_http_cache_t* dovrik_http_cache_alloc(size_t max_entries, size_t max_bytes) {
  if (max_entries == 0 || max_bytes == 0) return nullptr;
  dovrik_mutex_t* mutex = dovrik_mutex_new(0);
  if (!mutex) return nullptr;
  dovrik_http_cache_t* cache =
      new (std::nothrow) dovrik_http_cache_t{mutex, max_entries, max_bytes, 0, 0, {}};
  if (!cache) dovrik_mutex_free(mutex);
  return cache;
}

void dovrik_http_cache_free(dovrik_http_cache_t* cache) {
  if (!cache) return;
  dovrik_mutex_free(cache->mutex);
  delete cache;
}

int dovrik_http_cache_lookup(dovrik_http_cache_t* cache, const char* url, dovrik_arena_t* arena,
                             const char** etag, const char** last_modified, const void** body,
                             size_t* len) {
  if (!cache || !url || !*url || !arena) return -EINVAL;
  const dovrik_mutex_scope_t lock(cache->mutex);
  entry_t* entry = cache->find(url);
  if (!entry) return -ENOENT;
  char* copy = nullptr;
  if (body) {
    copy = static_cast<char*>(dovrik_arena_push(arena, entry->body.size() + 1));
    if (!copy) return -ENOMEM;
    // The extra byte is the NUL that fill() put behind the body.
    memcpy(copy, entry->body.data(), entry->body.size() + 1);
  }
  const char* tags[2] = {};
  const std::string_view stored[2] = {entry->etag, entry->last_modified};
  for (int i = 0; i < 2; i++) {
    if (stored[i].empty()) continue;
    tags[i] = dovrik_arena_strndup(arena, stored[i].data(), stored[i].size());
    if (!tags[i]) return -ENOMEM;
  }
  // Reached only when every copy succeeded, so a lookup that runs out of memory changes neither
  // the outputs nor the order of eviction.
  entry->stamp = ++cache->clock;
  if (etag) *etag = tags[0];
  if (last_modified) *last_modified = tags[1];
  if (body) *body = copy;
  if (len) *len = entry->body.size();
  return 0;
}

int dovrik_http_cache_store(dovrik_http_cache_t* cache, const char* url, const char* etag,
                            const char* last_modified, const void* body, size_t len) {
  if (!cache || !url || !*url || (view(etag).empty() && view(last_modified).empty()) ||
      (len && !body))
    return -EINVAL;
  // With this check the eviction below can always make room: an emptied cache holds 0 bytes, and
  // len alone fits.
  if (len > cache->max_bytes) return -E2BIG;
  entry_t entry;
  if (!fill(&entry, url, view(etag), view(last_modified), {static_cast<const char*>(body), len}))
    return -ENOMEM;

  const dovrik_mutex_scope_t lock(cache->mutex);
  // The old entry goes first so that its bytes and its place don't count against the new one. With
  // a limit of 16 bytes and 8 held by another URL, 9 new bytes make 17, and the other entry is
  // evicted.
  if (entry_t* old = cache->find(url)) cache->remove(old);
  while (!cache->entries.empty() &&
         (cache->entries.size() >= cache->max_entries || cache->bytes + len > cache->max_bytes))
    cache->remove(cache->oldest());
  entry.stamp = ++cache->clock;
  cache->bytes += len;
  cache->entries.push_back(std::move(entry));
  return 0;
}

void dovrik_http_cache_invalidate(dovrik_http_cache_t* cache, const char* url) {
  if (!cache || !url) return;
  const dovrik_mutex_scope_t lock(cache->mutex);
  if (entry_t* entry = cache->find(url)) cache->remove(entry);
}

size_t dovrik_http_cache_count(dovrik_http_cache_t* cache) {
  if (!cache) return 0;
  const dovrik_mutex_scope_t lock(cache->mutex);
  return cache->entries.size();
}

void dovrik_http_cache_global_init(size_t max_entries, size_t max_bytes) {
  if (!global) global = dovrik_http_cache_alloc(max_entries, max_bytes);
}

dovrik_http_cache_t* dovrik_http_cache_global() {
  return global;
}

void dovrik_http_cache_global_cleanup() {
  dovrik_http_cache_free(global);
  global = nullptr;
}

// net/http_cache.h — response bodies by URL, with the validators for a conditional request.
//
// Bounded by a number of entries and their bytes; the least recently used goes first. Safe from any
// thread.
#pragma once

#include <cstddef>

struct dovrik_arena_t;
struct dovrik_http_cache_t;

// NULL when a limit is 0 or without memory.
dovrik_http_cache_t* dovrik_http_cache_alloc(size_t max_entries, size_t max_bytes);
void dovrik_http_cache_free(dovrik_http_cache_t* cache);

// Copies the entry of exactly this URL into the arena. 0; -ENOENT when there is none; -EINVAL for
// bad arguments; -ENOMEM. Each output may be NULL; an absent validator is NULL, a body ends with a
// NUL that *len does not count.
int dovrik_http_cache_lookup(dovrik_http_cache_t* cache, const char* url, dovrik_arena_t* arena,
                             const char** etag, const char** last_modified, const void** body,
                             size_t* len);

// Keeps a copy. 0; -EINVAL without a URL or any validator; -E2BIG for a body above the cache's
// bytes; -ENOMEM.
int dovrik_http_cache_store(dovrik_http_cache_t* cache, const char* url, const char* etag,
                            const char* last_modified, const void* body, size_t len);

void dovrik_http_cache_invalidate(dovrik_http_cache_t* cache, const char* url);
size_t dovrik_http_cache_count(dovrik_http_cache_t* cache);

// The cache of the process: made while there is one thread, freed when the others are gone. A
// second init keeps the first cache.
void dovrik_http_cache_global_init(size_t max_entries, size_t max_bytes);
dovrik_http_cache_t* dovrik_http_cache_global();
void dovrik_http_cache_global_cleanup();

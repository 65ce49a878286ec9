/*
 * Runs the cache through its limits, replacement, eviction and the process-wide instance, with one
 * arena for all lookups. The small cache holds 2 entries and 16 bytes, so that a few short bodies
 * reach either limit. The steps build on each other: each lookup that succeeds also changes which
 * entry is evicted next.
 */
#include "net/http_cache.h"

#include <cerrno>
#include <cstring>
#include <initializer_list>

#include "base/arena.h"
#include "selftest/tap.h"

int test_http_cache() {
  dovrik_test_plan(7);
  const dovrik_arena_scope_t arena;
  const char *etag, *modified;
  const void* body;
  size_t len;
  const auto has = [&](dovrik_http_cache_t* cache, const char* url) {
    return dovrik_http_cache_lookup(cache, url, arena, &etag, &modified, &body, &len) == 0;
  };

  dovrik_http_cache_t* cache = dovrik_http_cache_alloc(2, 16);
  dovrik_test_ok(
      cache && !dovrik_http_cache_alloc(0, 1) && !dovrik_http_cache_alloc(1, 0) && !has(cache, "u"),
      "a new cache is empty");
  // The length of 17 is refused before the body is read, so the literal may be shorter than it
  // claims.
  dovrik_test_ok(dovrik_http_cache_store(cache, "u", "", nullptr, "x", 1) == -EINVAL &&
                     dovrik_http_cache_store(cache, "u", "e", nullptr, "", 17) == -E2BIG &&
                     dovrik_http_cache_count(cache) == 0,
                 "no entry without a validator or above the limit");

  dovrik_http_cache_store(cache, "u", "\"abc\"", nullptr, "ONE", 3);
  dovrik_http_cache_store(cache, "u", nullptr, "today", "T\0O", 3);
  const bool found = has(cache, "u");
  dovrik_http_cache_invalidate(cache, "u");
  // Comparing 4 bytes for a length of 3 covers the terminating NUL as well as the one inside the
  // body.
  dovrik_test_ok(found && !etag && strcmp(modified, "today") == 0 && len == 3 &&
                     memcmp(body, "T\0O", 4) == 0 && !has(cache, "u"),
                 "the latest entry counts, and what was looked up outlives it");

  for (const char* url : {"a", "b"})
    dovrik_http_cache_store(cache, url, "e", nullptr, "12345678", 8);
  // Two bodies of 8 bytes fill the 16 exactly. This lookup makes "b" the older one, so "b" has to
  // give way to "c".
  has(cache, "a");
  dovrik_http_cache_store(cache, "c", "e", nullptr, nullptr, 0);
  dovrik_test_ok(has(cache, "a") && !has(cache, "b") && has(cache, "c") && len == 0,
                 "too many entries: the least recently used goes");
  has(cache, "a");
  // The empty "c" is replaced, and 8 + 9 = 17 bytes exceed 16, so "a" goes although it was just
  // used.
  dovrik_http_cache_store(cache, "c", "e", nullptr, "123456789", 9);
  dovrik_test_ok(!has(cache, "a") && has(cache, "c"), "too many bytes: likewise");
  dovrik_http_cache_free(cache);

  dovrik_http_cache_global_init(16, 1024);
  cache = dovrik_http_cache_global();
  dovrik_http_cache_global_init(1, 1);
  dovrik_test_ok(cache && dovrik_http_cache_global() == cache, "the process has one cache");
  dovrik_http_cache_global_cleanup();
  // The first cleanup left a null pointer, which a second one must accept.
  dovrik_http_cache_global_cleanup();
  dovrik_test_ok(!dovrik_http_cache_global(), "which can be given up");
  return dovrik_test_done();
}

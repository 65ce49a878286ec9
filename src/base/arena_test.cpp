/*
 * Exercises one arena of 64-byte blocks through reuse, oversized requests, refusals, the string
 * functions and reset.
 */
#include "base/arena.h"

#include <cstdint>
#include <cstring>

#include "selftest/tap.h"

int test_arena() {
  dovrik_test_plan(7);
  dovrik_arena_scope_t arena(64);

  // Memory that the heap hands out again must come back clean.
  memset(dovrik_arena_push(arena, 64), 0xFF, 64);
  // Keeps the block that was just filled with 0xFF, so the zeros below have to come from
  // push_zero.
  dovrik_arena_reset(arena);
  auto* zeros = static_cast<char*>(dovrik_arena_push_zero(arena, 33));
  dovrik_test_ok(
      zeros && zeros[0] == 0 && memcmp(zeros, zeros + 1, 32) == 0 && dovrik_arena_used(arena) == 40,
      "zeroed bytes, rounded up to 8");

  auto* big = static_cast<char*>(dovrik_arena_push(arena, 1000));
  memset(big, 'x', 1000);
  // The big block is exactly full, so this string starts another one.
  char* after = dovrik_arena_strdup(arena, "after");
  dovrik_test_ok(
      big[999] == 'x' && strcmp(after, "after") == 0 && reinterpret_cast<uintptr_t>(after) % 8 == 0,
      "a request above the block size gets a block of its own");

  const size_t used = dovrik_arena_used(arena);
  // SIZE_MAX is stopped by the check in push, SIZE_MAX - 64 only by the limit on block sizes. The
  // array count times 8 would wrap around to 8 bytes if it were not checked first.
  dovrik_test_ok(!dovrik_arena_push(arena, 0) && !dovrik_arena_push(arena, SIZE_MAX) &&
                     !dovrik_arena_push(arena, SIZE_MAX - 64) &&
                     !dovrik_arena_alloc(SIZE_MAX - 8) &&
                     !dovrik_arena_array<uint64_t>(arena, SIZE_MAX / 8 + 2),
                 "impossible sizes are refused");
  dovrik_test_ok(dovrik_arena_used(arena) == used && dovrik_arena_push(arena, 8),
                 "a refusal leaves the arena usable");

  dovrik_test_ok(strcmp(dovrik_arena_strndup(arena, "world!", 5), "world") == 0 &&
                     strcmp(dovrik_arena_strndup(arena, "ab\0cd", 5), "ab") == 0 &&
                     !dovrik_arena_strdup(arena, nullptr) &&
                     !dovrik_arena_strndup(arena, nullptr, 3),
                 "strings are copied up to their end");
  // "x=" and a field 300 wide make 302 characters, with 42 in the last two.
  const char* text = dovrik_arena_sprintf(arena, "%s=%*d", "x", 300, 42);
  dovrik_test_ok(strlen(text) == 302 && strcmp(text + 300, "42") == 0, "formatted text fits whole");

  dovrik_arena_reset(arena);
  dovrik_test_ok(dovrik_arena_used(arena) == 0 && dovrik_arena_push(arena, 8), "reset and reuse");
  return dovrik_test_done();
}

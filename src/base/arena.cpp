/*
 * Hands out memory by moving a fill mark through heap blocks that are chained from newest to
 * oldest. A push takes from the newest block or puts a new one in front of it; the string
 * functions all get their memory through push. There is always a newest block, because creation
 * fails without one and reset keeps it. In AddressSanitizer builds, block data is poisoned until a
 * push hands it out.
 */
#include "base/arena.h"

#include <sanitizer/asan_interface.h>

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

constexpr size_t default_block_size = 65536;

// AddressSanitizer is told what was handed out, and sees who writes beyond it by the gap behind.
#if __has_feature(address_sanitizer) || defined(__SANITIZE_ADDRESS__)
constexpr size_t gap = 16;
#else
constexpr size_t gap = 0;
#endif

// Header of a heap block; its data follows at once.
struct block_t {
  block_t* older;
  size_t capacity;
  size_t used;

  char* data() { return reinterpret_cast<char*>(this + 1); }
};
// malloc aligns the header, so this keeps the data behind it aligned to 8 as well.
static_assert(sizeof(block_t) % 8 == 0);

block_t* make_block(size_t capacity, block_t* older) {
  // No object may be larger than pointers can count.
  if (capacity > PTRDIFF_MAX - sizeof(block_t)) return nullptr;
  auto* block = static_cast<block_t*>(malloc(sizeof(block_t) + capacity));
  if (!block) return nullptr;
  *block = {older, capacity, 0};
  ASAN_POISON_MEMORY_REGION(block->data(), capacity);
  return block;
}

void free_chain(block_t* block) {
  while (block) {
    // Read before the free, since the link lies inside the block.
    block_t* older = block->older;
    free(block);
    block = older;
  }
}

}  // namespace

struct dovrik_arena_t {
  block_t* newest;  // the only block that still hands out memory
  size_t block_size;
  // Sum of the rounded requests, without headers, gaps or unused block ends.
  size_t used;
};

dovrik_arena_t* dovrik_arena_alloc(size_t block_size) {
  if (block_size == 0) block_size = default_block_size;
  auto* arena = static_cast<dovrik_arena_t*>(malloc(sizeof(dovrik_arena_t)));
  if (!arena) return nullptr;
  *arena = {make_block(block_size, nullptr), block_size, 0};
  if (arena->newest) return arena;
  free(arena);
  return nullptr;
}

void dovrik_arena_free(dovrik_arena_t* arena) {
  if (!arena) return;
  free_chain(arena->newest);
  free(arena);
}

void dovrik_arena_reset(dovrik_arena_t* arena) {
  if (!arena) return;
  free_chain(arena->newest->older);
  arena->newest->older = nullptr;
  arena->newest->used = 0;
  // Poisoned anew, so that AddressSanitizer catches the use of pointers from before the reset.
  ASAN_POISON_MEMORY_REGION(arena->newest->data(), arena->newest->capacity);
  arena->used = 0;
}

void* dovrik_arena_push(dovrik_arena_t* arena, size_t n) {
  // Keeps the rounding and the gap from wrapping around to a small size.
  if (n == 0 || n > SIZE_MAX - 7 - gap) return nullptr;
  // 33 bytes become 40, plus the gap if there is one.
  const size_t rounded = (n + 7) & ~size_t{7}, taken = rounded + gap;
  block_t* block = arena->newest;
  if (block->capacity - block->used < taken) {
    // What is left of the old block stays unused from here on.
    block = make_block(taken > arena->block_size ? taken : arena->block_size, block);
    if (!block) return nullptr;
    // Linked in only once it exists, so a failed push changes nothing.
    arena->newest = block;
  }
  char* result = block->data() + block->used;
  // Opens just the n bytes asked for; the rounding and the gap stay poisoned.
  ASAN_UNPOISON_MEMORY_REGION(result, n);
  block->used += taken;
  arena->used += rounded;
  return result;
}

void* dovrik_arena_push_zero(dovrik_arena_t* arena, size_t n) {
  void* result = dovrik_arena_push(arena, n);
  return result ? memset(result, 0, n) : nullptr;
}

char* dovrik_arena_strdup(dovrik_arena_t* arena, const char* s) {
  if (!s) return nullptr;
  const size_t size = strlen(s) + 1;
  void* copy = dovrik_arena_push(arena, size);
  return copy ? static_cast<char*>(memcpy(copy, s, size)) : nullptr;
}

char* dovrik_arena_strndup(dovrik_arena_t* arena, const char* s, size_t n) {
  if (!s) return nullptr;
  // Looks at no more than n bytes, so s needs no NUL within them.
  const size_t length = strnlen(s, n);
  auto* copy = static_cast<char*>(dovrik_arena_push(arena, length + 1));
  if (!copy) return nullptr;
  memcpy(copy, s, length);
  copy[length] = '\0';
  return copy;
}

char* dovrik_arena_sprintf(dovrik_arena_t* arena, const char* format, ...) {
  va_list args;
  va_start(args, format);
  const int length = vsnprintf(nullptr, 0, format, args);
  va_end(args);
  if (length < 0) return nullptr;
  const size_t size = static_cast<size_t>(length) + 1;
  auto* text = static_cast<char*>(dovrik_arena_push(arena, size));
  if (!text) return nullptr;
  // The measuring pass has used up args, so they are started again for the writing pass.
  va_start(args, format);
  vsnprintf(text, size, format, args);
  va_end(args);
  return text;
}

size_t dovrik_arena_used(const dovrik_arena_t* arena) {
  return arena->used;
}

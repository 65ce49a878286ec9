// base/arena.h — region allocator: push many objects, free them all at once.
//
// Whoever starts a piece of work (a request, a tool call, a parse) makes an arena, lets everything
// that the work produces live in it and frees it at the end. Nothing is freed one by one, so only
// trivially destructible types belong here. An arena serves one thread at a time.
#pragma once

#include <cstddef>
#include <limits>
#include <type_traits>

struct dovrik_arena_t;

// Makes an arena that asks the heap for blocks of `block_size` bytes (0: 65536). Larger requests
// get a block of their own. NULL when memory runs out.
dovrik_arena_t* dovrik_arena_alloc(size_t block_size);

// Frees the arena and everything in it. NULL is fine.
void dovrik_arena_free(dovrik_arena_t* arena);

// Empties the arena for reuse and keeps its newest block; all earlier pointers die. NULL is fine.
void dovrik_arena_reset(dovrik_arena_t* arena);

// Returns `n` uninitialised bytes, aligned to 8. NULL for n == 0 or when memory runs out; the arena
// then stays as it was and can serve smaller requests.
void* dovrik_arena_push(dovrik_arena_t* arena, size_t n);

// As dovrik_arena_push, with the bytes set to zero.
void* dovrik_arena_push_zero(dovrik_arena_t* arena, size_t n);

// Copies a string into the arena. NULL for a NULL string or when memory runs out.
char* dovrik_arena_strdup(dovrik_arena_t* arena, const char* s);

// Copies at most `n` bytes, ends early at a NUL and always terminates. NULL as above.
char* dovrik_arena_strndup(dovrik_arena_t* arena, const char* s, size_t n);

// Formats into a new string of the arena. NULL on a format error or when memory runs out.
char* dovrik_arena_sprintf(dovrik_arena_t* arena, const char* format, ...)
    __attribute__((format(printf, 2, 3)));

// Bytes handed out since creation or the last reset, each request rounded up to 8.
size_t dovrik_arena_used(const dovrik_arena_t* arena);

// Returns `count` zeroed objects of type T. NULL for count == 0, an impossible size or no memory.
template <class T>
T* dovrik_arena_array(dovrik_arena_t* arena, size_t count) {
  static_assert(std::is_trivially_destructible_v<T> && std::is_trivially_copyable_v<T>);
  static_assert(alignof(T) <= 8);
  if (count > std::numeric_limits<size_t>::max() / sizeof(T)) return nullptr;
  return static_cast<T*>(dovrik_arena_push_zero(arena, count * sizeof(T)));
}

// Scratch arena of a scope: made on entry, freed on every way out. Test it before use; it is false
// when memory ran out.
class dovrik_arena_scope_t {
 public:
  explicit dovrik_arena_scope_t(size_t block_size = 0) : arena_(dovrik_arena_alloc(block_size)) {}
  ~dovrik_arena_scope_t() { dovrik_arena_free(arena_); }
  dovrik_arena_scope_t(const dovrik_arena_scope_t&) = delete;
  dovrik_arena_scope_t& operator=(const dovrik_arena_scope_t&) = delete;
  operator dovrik_arena_t*() const { return arena_; }

 private:
  dovrik_arena_t* arena_;
};

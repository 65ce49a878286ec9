// base/container.h — an array, a table and a text on the heap that report exhausted memory instead
// of ending the process. After a failure they are as they were. Null in place of a container is an
// empty one that takes nothing.
#pragma once

#include <cstddef>

// ---- An array of elements of one size. Pointers to elements hold until the next push.

struct dovrik_da_t;

dovrik_da_t* dovrik_da_alloc(size_t elem_size, size_t capacity);  // capacity 0: 16
void dovrik_da_free(dovrik_da_t* array);

// The stored copy, or null.
void* dovrik_da_push(dovrik_da_t* array, const void* element);
void* dovrik_da_push_zero(dovrik_da_t* array);
void dovrik_da_pop(dovrik_da_t* array);
void dovrik_da_clear(dovrik_da_t* array);
void dovrik_da_sort(dovrik_da_t* array, int (*compare)(const void*, const void*));

void* dovrik_da_get(const dovrik_da_t* array, size_t index);  // null when there is none
void* dovrik_da_last(const dovrik_da_t* array);
size_t dovrik_da_count(const dovrik_da_t* array);
size_t dovrik_da_capacity(const dovrik_da_t* array);

// ---- A table from texts, which it copies, to pointers, which stay the caller's and may be null.

struct dovrik_ht_t;

dovrik_ht_t* dovrik_ht_alloc(size_t capacity);  // capacity 0: 64
void dovrik_ht_free(dovrik_ht_t* table);

int dovrik_ht_set(dovrik_ht_t* table, const char* key, void* value);  // 0 or -1
int dovrik_ht_delete(dovrik_ht_t* table, const char* key);            // 1 when it was there
void dovrik_ht_clear(dovrik_ht_t* table);

void* dovrik_ht_get(const dovrik_ht_t* table, const char* key);
int dovrik_ht_has(const dovrik_ht_t* table, const char* key);
size_t dovrik_ht_count(const dovrik_ht_t* table);
size_t dovrik_ht_capacity(const dovrik_ht_t* table);

struct dovrik_ht_iter_t {
  const dovrik_ht_t* table;
  size_t index;
};
struct dovrik_ht_pair_t {
  const char* key;
  void* value;
};

// Visits the pairs in no particular order; next returns 0 and a null pair at the end. Keys may be
// deleted meanwhile, but not added.
void dovrik_ht_iter_init(const dovrik_ht_t* table, dovrik_ht_iter_t* iter);
int dovrik_ht_iter_next(dovrik_ht_iter_t* iter, dovrik_ht_pair_t* out);
int dovrik_ht_iter_done(const dovrik_ht_iter_t* iter);

// ---- A growing text, for callers that look at every step. base/buffer.h looks once, at the end.

struct dovrik_sb_t {
  char* buf;  // NUL-terminated once there is any
  size_t len, cap;
};

void dovrik_sb_init(dovrik_sb_t* builder);
void dovrik_sb_free(dovrik_sb_t* builder);

// 0 or -1.
int dovrik_sb_append(dovrik_sb_t* builder, const char* text, size_t len);
int dovrik_sb_append_c(dovrik_sb_t* builder, int c);
int dovrik_sb_append_fmt(dovrik_sb_t* builder, const char* format, ...)
    __attribute__((format(printf, 2, 3)));

// Hands the text to the caller, who frees it, and leaves the builder empty.
char* dovrik_sb_release(dovrik_sb_t* builder);

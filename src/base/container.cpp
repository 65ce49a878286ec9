#include "base/container.h"

#include <algorithm>
#include <bit>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <span>
#include <utility>

#include "base/fnv1a.h"

struct dovrik_da_t {
  size_t elem_size, count, capacity;
  char* data;
};

struct dovrik_ht_entry_t {
  char* key;  // null in empty and deleted slots
  void* value;
  bool deleted;
};

// Open addressing. A quarter of the slots stays empty, so that every search ends early.
struct dovrik_ht_t {
  dovrik_ht_entry_t* slots;
  size_t capacity;  // a power of two
  size_t count, deleted;
};

namespace {

constexpr size_t max_bytes = PTRDIFF_MAX;

bool resize(dovrik_da_t* array, size_t capacity) {
  if (capacity > max_bytes / array->elem_size) return false;
  void* data = realloc(array->data, capacity * array->elem_size);
  if (!data) return false;
  array->data = static_cast<char*>(data);
  array->capacity = capacity;
  return true;
}

// The slot that holds the key, else the one that should take it; null when there is neither.
dovrik_ht_entry_t* find(const dovrik_ht_t* table, const char* key) {
  const size_t home = dovrik_fnv1a32(DOVRIK_FNV1A32_BASIS, key, strlen(key));
  dovrik_ht_entry_t* vacant = nullptr;
  for (size_t step = 0; step < table->capacity; step++) {
    dovrik_ht_entry_t* slot = &table->slots[(home + step) & (table->capacity - 1)];
    if (slot->key && strcmp(slot->key, key) == 0) return slot;
    if (!slot->key && !vacant) vacant = slot;
    if (!slot->key && !slot->deleted) break;
  }
  return vacant;
}

dovrik_ht_entry_t* find_used(const dovrik_ht_t* table, const char* key) {
  dovrik_ht_entry_t* slot = table && key ? find(table, key) : nullptr;
  return slot && slot->key ? slot : nullptr;
}

bool rehash(dovrik_ht_t* table, size_t capacity) {
  if (capacity > max_bytes / sizeof(dovrik_ht_entry_t)) return false;
  auto* slots = static_cast<dovrik_ht_entry_t*>(calloc(capacity, sizeof(dovrik_ht_entry_t)));
  if (!slots) return false;
  const dovrik_ht_t old = std::exchange(*table, {slots, capacity, table->count, 0});
  for (const dovrik_ht_entry_t& entry : std::span(old.slots, old.capacity))
    if (entry.key) *find(table, entry.key) = entry;
  free(old.slots);
  return true;
}

// Makes room for `more` bytes and a NUL.
bool reserve(dovrik_sb_t* builder, size_t more) {
  if (more < builder->cap - builder->len) return true;
  if (more >= max_bytes / 2 || builder->len >= max_bytes / 2 - more) return false;
  const size_t cap = std::max<size_t>(64, std::bit_ceil(builder->len + more + 1));
  void* buf = realloc(builder->buf, cap);
  if (!buf) return false;
  builder->buf = static_cast<char*>(buf);
  builder->buf[builder->len] = '\0';
  builder->cap = cap;
  return true;
}

}  // namespace

dovrik_da_t* dovrik_da_alloc(size_t elem_size, size_t capacity) {
  auto* array = elem_size ? new (std::nothrow) dovrik_da_t{elem_size, 0, 0, nullptr} : nullptr;
  if (array && resize(array, capacity ? capacity : 16)) return array;
  delete array;
  return nullptr;
}

void dovrik_da_free(dovrik_da_t* array) {
  if (array) free(array->data);
  delete array;
}

void* dovrik_da_push_zero(dovrik_da_t* array) {
  if (!array || (array->count == array->capacity && !resize(array, 2 * array->capacity)))
    return nullptr;
  return memset(array->data + array->count++ * array->elem_size, 0, array->elem_size);
}

void* dovrik_da_push(dovrik_da_t* array, const void* element) {
  if (!array || !element) return nullptr;
  // The element may be one of the array's own, and move with it.
  const size_t offset = uintptr_t(element) - uintptr_t(array->data);
  const bool own = offset < array->count * array->elem_size;
  void* place = dovrik_da_push_zero(array);
  return place ? memcpy(place, own ? array->data + offset : element, array->elem_size) : nullptr;
}

void dovrik_da_pop(dovrik_da_t* array) {
  if (dovrik_da_count(array)) array->count--;
}

void dovrik_da_clear(dovrik_da_t* array) {
  if (array) array->count = 0;
}

void dovrik_da_sort(dovrik_da_t* array, int (*compare)(const void*, const void*)) {
  if (array && compare) qsort(array->data, array->count, array->elem_size, compare);
}

void* dovrik_da_get(const dovrik_da_t* array, size_t index) {
  return index < dovrik_da_count(array) ? array->data + index * array->elem_size : nullptr;
}

void* dovrik_da_last(const dovrik_da_t* array) {
  return dovrik_da_get(array, dovrik_da_count(array) - 1);
}

size_t dovrik_da_count(const dovrik_da_t* array) {
  return array ? array->count : 0;
}

size_t dovrik_da_capacity(const dovrik_da_t* array) {
  return array ? array->capacity : 0;
}

dovrik_ht_t* dovrik_ht_alloc(size_t capacity) {
  auto* table = capacity <= max_bytes ? new (std::nothrow) dovrik_ht_t{} : nullptr;
  if (table && rehash(table, capacity ? std::bit_ceil(capacity) : 64)) return table;
  delete table;
  return nullptr;
}

void dovrik_ht_free(dovrik_ht_t* table) {
  dovrik_ht_clear(table);
  if (table) free(table->slots);
  delete table;
}

int dovrik_ht_set(dovrik_ht_t* table, const char* key, void* value) {
  if (!table || !key) return -1;
  if (dovrik_ht_entry_t* slot = find_used(table, key)) {
    slot->value = value;
    return 0;
  }
  const size_t threshold = table->capacity - table->capacity / 4;
  if (table->count + table->deleted >= threshold) {
    // Where sweeping out the deleted slots frees enough of them, the size stays.
    const bool crowded = 2 * table->count >= table->capacity;
    if (!rehash(table, crowded ? 2 * table->capacity : table->capacity)) return -1;
  }
  char* copy = strdup(key);
  if (!copy) return -1;
  dovrik_ht_entry_t* slot = find(table, key);
  table->deleted -= slot->deleted;
  table->count++;
  *slot = {copy, value, false};
  return 0;
}

int dovrik_ht_delete(dovrik_ht_t* table, const char* key) {
  dovrik_ht_entry_t* slot = find_used(table, key);
  if (!slot) return 0;
  free(slot->key);
  *slot = {nullptr, nullptr, true};
  table->count--;
  table->deleted++;
  return 1;
}

void dovrik_ht_clear(dovrik_ht_t* table) {
  if (!table) return;
  for (dovrik_ht_entry_t& slot : std::span(table->slots, table->capacity))
    free(std::exchange(slot, {}).key);
  table->count = table->deleted = 0;
}

void* dovrik_ht_get(const dovrik_ht_t* table, const char* key) {
  const dovrik_ht_entry_t* slot = find_used(table, key);
  return slot ? slot->value : nullptr;
}

int dovrik_ht_has(const dovrik_ht_t* table, const char* key) {
  return find_used(table, key) != nullptr;
}

size_t dovrik_ht_count(const dovrik_ht_t* table) {
  return table ? table->count : 0;
}

size_t dovrik_ht_capacity(const dovrik_ht_t* table) {
  return table ? table->capacity : 0;
}

void dovrik_ht_iter_init(const dovrik_ht_t* table, dovrik_ht_iter_t* iter) {
  if (iter) *iter = {table, 0};
}

int dovrik_ht_iter_next(dovrik_ht_iter_t* iter, dovrik_ht_pair_t* out) {
  if (!out) return 0;
  *out = {};
  while (!out->key && !dovrik_ht_iter_done(iter)) {
    const dovrik_ht_entry_t& slot = iter->table->slots[iter->index++];
    *out = {slot.key, slot.value};
  }
  return out->key != nullptr;
}

int dovrik_ht_iter_done(const dovrik_ht_iter_t* iter) {
  return !iter || iter->index >= dovrik_ht_capacity(iter->table);
}

void dovrik_sb_init(dovrik_sb_t* builder) {
  if (builder) *builder = {};
}

void dovrik_sb_free(dovrik_sb_t* builder) {
  if (builder) free(std::exchange(*builder, {}).buf);
}

int dovrik_sb_append(dovrik_sb_t* builder, const char* text, size_t len) {
  if (!builder) return -1;
  if (!text || !len) return 0;
  if (!reserve(builder, len)) return -1;
  memcpy(builder->buf + builder->len, text, len);
  builder->buf[builder->len += len] = '\0';
  return 0;
}

int dovrik_sb_append_c(dovrik_sb_t* builder, int c) {
  const char byte = char(c);
  return dovrik_sb_append(builder, &byte, 1);
}

int dovrik_sb_append_fmt(dovrik_sb_t* builder, const char* format, ...) {
  va_list args;
  va_start(args, format);
  const int len = vsnprintf(nullptr, 0, format, args);
  va_end(args);
  if (!builder || len < 0 || !reserve(builder, size_t(len))) return -1;
  va_start(args, format);
  vsnprintf(builder->buf + builder->len, size_t(len) + 1, format, args);
  va_end(args);
  builder->len += size_t(len);
  return 0;
}

char* dovrik_sb_release(dovrik_sb_t* builder) {
  return builder && reserve(builder, 0) ? std::exchange(*builder, {}).buf : nullptr;
}

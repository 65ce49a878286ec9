/*
 * Compares screen cells and keeps their text in a growing byte pool. Intern appends a record and
 * returns its offset, which a cell holds as its cluster; get turns the offset back into bytes.
 * Offsets are handed out instead of pointers because growth may move the buffer.
 */
#include "term/tcell.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

void dovrik_tcell_clear(dovrik_tcell_t* cell) {
  *cell = {};
  cell->width = 1;
}

int dovrik_sgr_equal(const dovrik_sgr_t* a, const dovrik_sgr_t* b) {
  // All members are single bytes, so there is no padding that could differ.
  return memcmp(a, b, sizeof *a) == 0;
}

int dovrik_tcell_equal(const dovrik_tcell_t* a, const dovrik_tcell_t* b) {
  // Clusters are compared by offset, not by text: the same bytes interned twice make unequal
  // cells.
  return a->cluster == b->cluster && a->width == b->width && dovrik_sgr_equal(&a->sgr, &b->sgr);
}

void dovrik_tcell_pool_init(dovrik_tcell_pool_t* pool) {
  *pool = {};
}

void dovrik_tcell_pool_fini(dovrik_tcell_pool_t* pool) {
  free(pool->buffer);
  *pool = {};
}

void dovrik_tcell_pool_reset(dovrik_tcell_pool_t* pool) {
  if (pool->buffer) pool->length = 1;
}

// A cluster is a 16-bit length and its bytes. The first byte of the buffer belongs to none, so that
// no cluster has offset 0.
uint32_t dovrik_tcell_pool_intern(dovrik_tcell_pool_t* pool, const char* bytes, size_t length) {
  if (!bytes || length == 0 || length > UINT16_MAX) return 0;
  const size_t start = std::max<size_t>(pool->length, 1);
  const size_t end = start + sizeof(uint16_t) + length;
  if (end > UINT32_MAX) return 0;
  if (end > pool->capacity) {
    const size_t capacity = std::max({size_t{256}, pool->capacity * 2, end + 64});
    auto* grown = static_cast<char*>(realloc(pool->buffer, capacity));
    if (!grown) return 0;
    pool->buffer = grown;
    pool->capacity = capacity;
  }
  const auto stored = static_cast<uint16_t>(length);
  // Copied bytewise, since a record may start at an odd address.
  memcpy(pool->buffer + start, &stored, sizeof stored);
  memcpy(pool->buffer + start + sizeof stored, bytes, length);
  pool->length = end;
  return static_cast<uint32_t>(start);
}

const char* dovrik_tcell_pool_get(const dovrik_tcell_pool_t* pool, uint32_t offset,
                                  size_t* length) {
  *length = 0;
  uint16_t stored;
  if (offset == 0 || !pool->buffer || offset + sizeof stored > pool->length) return nullptr;
  memcpy(&stored, pool->buffer + offset, sizeof stored);
  // An offset inside a record reads text as a length; this check keeps the result within the used
  // part.
  if (stored > pool->length - offset - sizeof stored) return nullptr;
  *length = stored;
  return pool->buffer + offset + sizeof stored;
}

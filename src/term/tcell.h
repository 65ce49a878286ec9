// term/tcell.h — one cell of a screen: its text, width, colours and attributes.
#pragma once

#include <cstddef>
#include <cstdint>

enum {  // kinds of a colour
  DOVRIK_COLOR_DEFAULT,
  DOVRIK_COLOR_BASIC,    // index 0 to 15
  DOVRIK_COLOR_INDEXED,  // index 0 to 255
  DOVRIK_COLOR_RGB,
};
enum {  // attributes
  DOVRIK_SGR_BOLD = 1,
  DOVRIK_SGR_DIM = 2,
  DOVRIK_SGR_ITALIC = 4,
  DOVRIK_SGR_UNDERLINE = 8,
  DOVRIK_SGR_BLINK = 16,
  DOVRIK_SGR_REVERSE = 32,
};

struct dovrik_sgr_t {
  uint8_t fg_r, fg_g, fg_b;  // an index stands in the first
  uint8_t bg_r, bg_g, bg_b;
  uint8_t fg_kind, bg_kind;
  uint8_t flags;
};

struct dovrik_tcell_t {
  uint32_t cluster;  // offset in a pool; 0 for a blank
  uint8_t width;     // 0: the second half of a wide character
  dovrik_sgr_t sgr;
};

void dovrik_tcell_clear(dovrik_tcell_t* cell);
int dovrik_sgr_equal(const dovrik_sgr_t* a, const dovrik_sgr_t* b);
int dovrik_tcell_equal(const dovrik_tcell_t* a, const dovrik_tcell_t* b);

// Stores the bytes of the cells' grapheme clusters.
struct dovrik_tcell_pool_t {
  char* buffer;
  size_t length, capacity;
};
void dovrik_tcell_pool_init(dovrik_tcell_pool_t* pool);
void dovrik_tcell_pool_fini(dovrik_tcell_pool_t* pool);

// Forgets all clusters and keeps the memory.
void dovrik_tcell_pool_reset(dovrik_tcell_pool_t* pool);

// Returns the offset of a new copy; 0 for no bytes, more than 65535 or exhausted memory.
uint32_t dovrik_tcell_pool_intern(dovrik_tcell_pool_t* pool, const char* bytes, size_t length);

// The bytes at an offset, valid until the next intern; NULL and length 0 when there are none.
const char* dovrik_tcell_pool_get(const dovrik_tcell_pool_t* pool, uint32_t offset, size_t* length);

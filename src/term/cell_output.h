// term/cell_output.h — an output that cells and bytes can be sent to: a terminal, nothing, or
// several others.
#pragma once

#include <cstddef>

#include "term/tcell.h"

typedef void (*dovrik_output_resize_fn)(int rows, int cols, void* user);

// Rows and columns count from 0. Callers skip an empty slot.
struct dovrik_output_t {
  void (*query_size)(dovrik_output_t* out, int* rows, int* cols);
  void (*set_resize_cb)(dovrik_output_t* out, dovrik_output_resize_fn callback, void* user);
  void (*mode_begin)(dovrik_output_t* out);  // full-screen mode
  void (*mode_end)(dovrik_output_t* out);
  void (*frame_begin)(dovrik_output_t* out);
  void (*put_cell)(dovrik_output_t* out, int row, int col, const dovrik_tcell_t* cell);
  void (*put_cells)(dovrik_output_t* out, int row, int col, const dovrik_tcell_t* cells, int count);
  void (*set_cursor)(dovrik_output_t* out, int row, int col, int visible);
  void (*frame_end)(dovrik_output_t* out);
  void (*write_raw)(dovrik_output_t* out, const char* bytes, size_t length);  // standard output's
  void (*write_err)(dovrik_output_t* out, const char* bytes, size_t length);  // standard error's
  // Goes up that many rows and erases below, before a redraw.
  void (*reflow_begin)(dovrik_output_t* out, int rows);
  void (*reflow_end)(dovrik_output_t* out);
  void (*destroy)(dovrik_output_t* out);
};

// All return NULL when memory is exhausted, and end through their `destroy`.

// Takes everything and does nothing; 24 rows and 80 columns.
dovrik_output_t* dovrik_output_null_new();

// Passes everything to each child in order; the size is the first one's. The children stay the
// caller's. NULL without children.
dovrik_output_t* dovrik_output_fanout_new(dovrik_output_t* const* children, int count);

// Draws on the terminal behind a descriptor, which is closed with it.
dovrik_output_t* dovrik_output_ansi_new(int fd);

// The pool that holds the text of the cells drawn on an ANSI output; none at first.
void dovrik_output_ansi_set_pool(dovrik_output_t* out, const dovrik_tcell_pool_t* pool);

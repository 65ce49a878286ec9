/*
 * Checks the exact bytes of the ANSI output, once on a pseudo-terminal, where draw_cells runs, and
 * once on a pipe, where no escape sequence may appear.
 */
#include <unistd.h>

#include <string>

#include "selftest/pty.h"
#include "selftest/tap.h"
#include "term/cell_output.h"

namespace {

int draw_cells() {
  dovrik_tcell_pool_t pool;
  dovrik_tcell_pool_init(&pool);
  // destroy closes the descriptor it was given, so it gets a copy and standard output stays open.
  dovrik_output_t* out = dovrik_output_ansi_new(dup(STDOUT_FILENO));
  dovrik_output_ansi_set_pool(out, &pool);
  dovrik_tcell_t cells[4];
  for (dovrik_tcell_t& cell : cells) dovrik_tcell_clear(&cell);
  cells[0].cluster = dovrik_tcell_pool_intern(&pool, "가", 3);
  cells[0].width = 2;
  cells[1].width = 0;
  // Foreground 9 is bright colour 1, hence 91 in the expected text. The next cell has the same
  // style and adds just a blank.
  cells[2].sgr = {9, 0, 0, 1, 2, 3, DOVRIK_COLOR_BASIC, DOVRIK_COLOR_RGB, DOVRIK_SGR_BOLD};
  cells[3].sgr = cells[2].sgr;
  int rows, cols;
  out->query_size(out, &rows, &cols);
  out->frame_begin(out);
  out->put_cells(out, 1, 4, cells, 4);
  out->set_cursor(out, 0, 0, 1);
  out->frame_end(out);
  out->reflow_begin(out, 2);
  out->reflow_end(out);
  out->destroy(out);
  dovrik_tcell_pool_fini(&pool);
  return rows == 12 && cols == 39 ? 0 : 1;
}

}  // namespace

int test_output_ansi() {
  dovrik_test_plan(2);
  dovrik_test_pty terminal(12, 40, draw_cells);
  // Row 1 and column 4 turn into 2;5. \x37 and \x38 are the digits 7 and 8, spelled so because a
  // hex escape would swallow a digit that follows \x1b.
  dovrik_test_ok(terminal.finish() == 0 && terminal.output ==
                                               "\x1b[?25l\x1b[?2026h\x1b[2;5H\x1b[0m가"
                                               "\x1b[0m\x1b[1m\x1b[91m\x1b[48;2;1;2;3m  \x1b[0m"
                                               "\x1b[1;1H\x1b[?25h\x1b[?2026l\x1b[2F"
                                               "\x1b\x37\x1b[K\x1b[C\x1b[J\x1b\x38",
                 "cells are drawn with one style for each run");

  int ends[2];
  const bool piped = pipe(ends) == 0;
  dovrik_output_t* out = dovrik_output_ansi_new(ends[1]);
  out->mode_begin(out);
  out->frame_begin(out);
  out->write_raw(out, "raw", 3);
  out->mode_end(out);
  out->destroy(out);
  char bytes[64];
  // destroy has closed the writing end, so this returns even if nothing was written.
  const ssize_t n = read(ends[0], bytes, sizeof bytes);
  close(ends[0]);
  dovrik_test_ok(piped && std::string(bytes, n > 0 ? static_cast<size_t>(n) : 0) == "raw" &&
                     !dovrik_output_ansi_new(-1),
                 "a pipe gets the bytes and no escape sequence");
  return dovrik_test_done();
}

/*
 * Draws terminal cells as ANSI escape sequences on a stdio stream. dovrik_output_ansi_new copies
 * the table ansi_output into an ansi_t, so callers go through its function pointers and self()
 * gets back to the stream and pool behind them. A frame runs from frame_begin through put_cells
 * and set_cursor to frame_end, which flushes it; mode_begin and mode_end enclose a full-screen
 * session. Sizes come from the terminal functions, not from the stream.
 */
#include <cstdio>
#include <new>

#include "term/cell_output.h"
#include "term/output.h"
#include "term/screen.h"
#include "term/terminal.h"

namespace {

// The table has to stay the base, as self() casts from it. on_resize may be null, but then the
// widget isn't registered and nothing calls it.
struct ansi_t : dovrik_output_t {
  FILE* stream;
  const dovrik_tcell_pool_t* pool;
  dovrik_output_resize_fn on_resize;
  void* resize_user;
};

ansi_t* self(dovrik_output_t* out) {
  return static_cast<ansi_t*>(out);
}

constexpr dovrik_screen_widget_ops_t widget = {[](void* user) {
  auto* ansi = static_cast<ansi_t*>(user);
  ansi->on_resize(dovrik_term_height(), dovrik_term_content_width(), ansi->resize_user);
}};

// Unregistering first keeps a second call from registering `out` twice, and is all that a null
// callback needs.
void set_resize_cb(dovrik_output_t* out, dovrik_output_resize_fn callback, void* user) {
  dovrik_screen_unregister(&widget, out);
  self(out)->on_resize = callback;
  self(out)->resize_user = user;
  if (callback) dovrik_screen_register(&widget, out);
}

// One of the two colours of a cell; `base` is 30 for the foreground, 40 for the background.
void write_color(FILE* stream, int base, int kind, int r, int g, int b) {
  // base + 8 gives 38 or 48, the codes that introduce an extended colour. A kind that is none of
  // the three writes nothing, which after the reset in write_sgr leaves the terminal's default.
  if (kind == DOVRIK_COLOR_INDEXED) fprintf(stream, "\x1b[%d;5;%dm", base + 8, r);
  if (kind == DOVRIK_COLOR_RGB) fprintf(stream, "\x1b[%d;2;%d;%d;%dm", base + 8, r, g, b);
  if (kind != DOVRIK_COLOR_BASIC) return;
  // A foreground of 9 goes out as bright 1; a background is passed on undivided.
  if (base == 40)
    dovrik_style_put_bg(stream, r);
  else if (r < 8)
    dovrik_style_put_fg(stream, r);
  else
    dovrik_style_put_bright_fg(stream, r - 8);
}

void write_sgr(FILE* stream, const dovrik_sgr_t& sgr) {
  if (!dovrik_term_has_color()) return;
  constexpr struct {
    int flag;
    const char* escape;
  } attributes[] = {
      {DOVRIK_SGR_BOLD, "\x1b[1m"},      {DOVRIK_SGR_DIM, "\x1b[2m"},
      {DOVRIK_SGR_REVERSE, "\x1b[7m"},   {DOVRIK_SGR_ITALIC, "\x1b[3m"},
      {DOVRIK_SGR_UNDERLINE, "\x1b[4m"}, {DOVRIK_SGR_BLINK, "\x1b[5m"},
  };
  // Attributes add up on a terminal, so a style starts from a reset; without it bold would run on
  // into the next cells.
  dovrik_style_put_reset(stream);
  for (const auto& attribute : attributes)
    if (sgr.flags & attribute.flag) fputs(attribute.escape, stream);
  write_color(stream, 30, sgr.fg_kind, sgr.fg_r, sgr.fg_g, sgr.fg_b);
  write_color(stream, 40, sgr.bg_kind, sgr.bg_r, sgr.bg_g, sgr.bg_b);
}

// Places the cursor once, at the first cell that has a width, and lets the terminal advance from
// there. Cells of width 0 have no column of their own to fill and are skipped. `current` points
// into `cells`, and a style goes out where it differs from the last one drawn.
void put_cells(dovrik_output_t* out, int row, int col, const dovrik_tcell_t* cells, int count) {
  const ansi_t& ansi = *self(out);
  const dovrik_sgr_t* current = nullptr;
  for (int i = 0; i < count; i++) {
    const dovrik_tcell_t& cell = cells[i];
    if (cell.width == 0) continue;
    if (!current) dovrik_term_cursor_to(ansi.stream, row + 1, col + i + 1);
    if (!current || !dovrik_sgr_equal(current, &cell.sgr)) write_sgr(ansi.stream, cell.sgr);
    current = &cell.sgr;
    size_t length = 0;
    // Without a pool, or without bytes for the cluster, the cell becomes as many blanks as it is
    // wide.
    const char* bytes =
        ansi.pool ? dovrik_tcell_pool_get(ansi.pool, cell.cluster, &length) : nullptr;
    if (bytes)
      fwrite(bytes, 1, length, ansi.stream);
    else
      fprintf(ansi.stream, "%*s", cell.width, "");
  }
  if (current) dovrik_style_put_reset(ansi.stream);
}

void set_cursor(dovrik_output_t* out, int row, int col, int visible) {
  dovrik_term_cursor_to(self(out)->stream, row + 1, col + 1);
  (visible ? dovrik_term_cursor_show : dovrik_term_cursor_hide)(self(out)->stream);
}

void write_if_tty(FILE* stream, const char* sequence) {
  if (dovrik_term_stream_is_tty(stream)) fputs(sequence, stream);
}

constexpr dovrik_output_t ansi_output = {
    .query_size =
        [](dovrik_output_t*, int* rows, int* cols) {
          *rows = dovrik_term_height();
          *cols = dovrik_term_content_width();
        },
    .set_resize_cb = set_resize_cb,
    // The alternate screen with reports of the mouse.
    .mode_begin =
        [](dovrik_output_t* out) {
          write_if_tty(self(out)->stream, "\x1b[?1049h\x1b[?1006h\x1b[?1003h");
          fflush(self(out)->stream);
        },
    .mode_end =
        [](dovrik_output_t* out) {
          // Undone in the reverse order of mode_begin. The cursor is shown because a frame may
          // have left it hidden.
          write_if_tty(self(out)->stream, "\x1b[?1003l\x1b[?1006l\x1b[?1049l");
          dovrik_term_cursor_show(self(out)->stream);
          fflush(self(out)->stream);
        },
    .frame_begin =
        [](dovrik_output_t* out) {
          // Stays hidden until set_cursor shows it, so a frame without that call ends with no
          // cursor.
          dovrik_term_cursor_hide(self(out)->stream);
          dovrik_term_sync_begin(self(out)->stream);
        },
    .put_cell = [](dovrik_output_t* out, int row, int col,
                   const dovrik_tcell_t* cell) { put_cells(out, row, col, cell, 1); },
    .put_cells = put_cells,
    .set_cursor = set_cursor,
    .frame_end =
        [](dovrik_output_t* out) {
          dovrik_term_sync_end(self(out)->stream);
          fflush(self(out)->stream);
        },
    .write_raw = [](dovrik_output_t* out, const char* bytes,
                    size_t length) { dovrik_out_write(self(out)->stream, bytes, length); },
    .write_err = [](dovrik_output_t*, const char* bytes,
                    size_t length) { dovrik_out_write(stderr, bytes, length); },
    .reflow_begin =
        [](dovrik_output_t* out, int rows) {
          dovrik_term_cursor_prev_line(self(out)->stream, rows);
          dovrik_term_erase_below(self(out)->stream);
        },
    .reflow_end = [](dovrik_output_t* out) { fflush(self(out)->stream); },
    .destroy =
        [](dovrik_output_t* out) {
          // Has to come before the delete, or a later resize would reach a freed object.
          dovrik_screen_unregister(&widget, out);
          fclose(self(out)->stream);
          delete self(out);
        },
};

}  // namespace

// On success the stream owns fd and destroy closes it. On failure, as with fd -1, the result is
// null and fd is still the caller's to close.
dovrik_output_t* dovrik_output_ansi_new(int fd) {
  auto* ansi = new (std::nothrow) ansi_t{ansi_output, nullptr, nullptr, nullptr, nullptr};
  if (!ansi) return nullptr;
  ansi->stream = fdopen(fd, "a");
  if (ansi->stream) return ansi;
  delete ansi;
  return nullptr;
}

// The pool is borrowed: destroy doesn't free it, and it must live as long as cells are drawn.
void dovrik_output_ansi_set_pool(dovrik_output_t* out, const dovrik_tcell_pool_t* pool) {
  self(out)->pool = pool;
}

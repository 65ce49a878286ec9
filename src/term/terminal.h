// term/terminal.h — what the terminal can do, how big it is, and the escape sequences that steer
// it. Includes the rest of the terminal base: text widths, keys, ticker and spinner.
//
// Decisions about the terminal are taken on first use and kept.
#pragma once

#include <cstdio>

#include "term/keys.h"
#include "term/spinner.h"
#include "term/text_width.h"

// 1 for a terminal, else 0. A descriptor below 0 (a stream without one) follows the override.
int dovrik_term_is_tty(int fd);
void dovrik_term_set_tty_override(int on);
int dovrik_term_stream_is_tty(FILE* stream);

// Colour is on when NO_COLOR is unset, TERM isn't "dumb" and standard output is a terminal.
int dovrik_term_has_color();
void dovrik_term_disable_color();

// 16, 256 or 16777216 colours; 0 while colour is off.
int dovrik_term_detect_color_depth();

// Whether glyphs are written in UTF-8 or in their ASCII forms.
int dovrik_term_utf8_enabled();

// Columns an East Asian ambiguous character takes: 1, or 2 when DOVRIK_AMBIGUOUS_WIDTH says so.
int dovrik_term_ambiguous_width();

// 1 for TERM "dumb", which gets no escape sequence at all.
int dovrik_term_is_dumb();

// Whether known glyphs in text for this stream are to be replaced by their ASCII forms: where UTF-8
// isn't wanted and a user reads it. Text that a pipe takes on stays as it is, unless DOVRIK_ASCII
// asks for more.
int dovrik_term_wants_ascii(FILE* stream);

// Capabilities, judged by the environment alone: an answer of the terminal would mix with the keys.
struct dovrik_term_caps_t {
  int kitty_keyboard;   // the extended keyboard protocol
  int sync_output;      // synchronized updates
  int title_utf8_safe;  // titles may hold UTF-8
};
const dovrik_term_caps_t* dovrik_term_caps();
void dovrik_term_caps_detect();

// Takes all decisions above again from the present environment; for tests.
void dovrik_term_forget_decisions();

// --- Geometry ---

// Columns kept free at the right, 0 to 10 (clamped). The second is set beside an explicit margin.
void dovrik_term_set_right_margin(int margin);
extern int dovrik_term_right_margin_explicit;

// While sizes are watched (term/screen.h) they change only when dovrik_term_drain_resize says so,
// which keeps everything drawn in between consistent. Otherwise the terminal is asked every time.
void dovrik_term_watch_size(int on);
void dovrik_term_refresh_size();

// Rows of standard output, 24 when unknown.
int dovrik_term_height();

// Columns less the right margin, at least 1; 0 when unknown. The width of what is laid out.
int dovrik_term_content_width();

// Columns where the terminal itself wraps; 0 when unknown. The width to count drawn rows with.
int dovrik_term_columns();

// Rows kept at the bottom (the footer's). Usable rows are the others, at least 1.
int dovrik_term_reserved_rows();
void dovrik_term_set_reserved_rows(int rows);
int dovrik_term_usable_rows();

// Non-zero asks the next dovrik_term_drain_resize for a redraw; set by SIGWINCH and SIGCONT.
extern int dovrik_term_resize_pending;

// Takes in a changed window size and tells the screen widgets. Cheap when nothing changed. Main
// thread only.
void dovrik_term_drain_resize();

// --- Glyphs ---

// User-interface glyph 0 to 41 in its UTF-8 or ASCII form; "" for other numbers.
const char* dovrik_term_glyph(int index);

// The ASCII form of a glyph that dovrik draws, given as its code point; NULL for other characters.
const char* dovrik_term_glyph_fallback(uint32_t codepoint);

// Erases all from the cursor on, and may leave the cursor a column further. tmux puts the screen
// into its history when it is erased from the first cell on, so the first row goes by itself.
inline constexpr char dovrik_term_erase_rest[] = "\x1b[K\x1b[C\x1b[J";

// --- Escape writers: nothing is written when the stream is no terminal or TERM is "dumb" ---

void dovrik_term_sync_begin(FILE* stream);
void dovrik_term_sync_end(FILE* stream);
void dovrik_term_bracketed_paste_on(FILE* stream);
void dovrik_term_bracketed_paste_off(FILE* stream);
void dovrik_term_kitty_keyboard_push(FILE* stream);
void dovrik_term_kitty_keyboard_pop(FILE* stream);
void dovrik_term_cursor_save(FILE* stream);
void dovrik_term_cursor_restore(FILE* stream);
void dovrik_term_cursor_to(FILE* stream, int row, int column);  // from 1
void dovrik_term_cursor_prev_line(FILE* stream, int n);
void dovrik_term_cursor_show(FILE* stream);
void dovrik_term_cursor_hide(FILE* stream);
void dovrik_term_erase_to_eol(FILE* stream);
void dovrik_term_erase_below(FILE* stream);
// Some terminals keep what they clear: what is below the cursor goes first.
void dovrik_term_clear_screen(FILE* stream);
void dovrik_term_scroll_region_reset(FILE* stream);

// Control characters in the title are dropped.
void dovrik_term_set_title(FILE* stream, const char* title);

// Shell-integration mark 'A', 'B', 'C' or 'D'; DOVRIK_NO_PROMPT_MARKS switches them off.
void dovrik_term_emit_prompt_mark(FILE* stream, char letter);

// The same sequences when the caller's condition holds, whatever the stream is.
void dovrik_term_cursor_prev_line_if(FILE* stream, int n, int condition);
void dovrik_term_erase_below_if(FILE* stream, int condition);

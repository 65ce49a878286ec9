// term/output.h — how visible text is written: stream writers that know whether a line is open, and
// the styles.
//
// Standard output and standard error carry a mid-line flag: 1 when the last byte written was no CR
// or LF, so that boxes, spinners and messages can start on a fresh line. Other streams are written
// the same way without one.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdio>
#include <string>
#include <string_view>

// The flag of standard output or standard error, NULL for other streams.
int* dovrik_out_midline_flag(FILE* stream);

// Write text, with the ASCII forms of known glyphs where UTF-8 isn't wanted. NULL writes nothing.
void dovrik_out_puts(FILE* stream, const char* text);

// The text as the writers above would send it, for those who measure before they write.
std::string dovrik_out_glyphs(FILE* stream, std::string_view text);

// Write bytes as they are.
void dovrik_out_putc(FILE* stream, int ch);
void dovrik_out_write(FILE* stream, const void* bytes, size_t n);

// Formats like printf and writes like dovrik_out_puts. Returns the length formatted, -1 on failure.
int dovrik_out_printf(FILE* stream, const char* format, ...) __attribute__((format(printf, 2, 3)));
int dovrik_out_vprintf(FILE* stream, const char* format, va_list args)
    __attribute__((format(printf, 2, 0)));

// Sends a drawing to the terminal behind standard output in one write, to appear all at once.
void dovrik_out_frame(std::string_view bytes);

// Returns 0, or EOF when the bytes could not be written.
int dovrik_out_flush(FILE* stream);

// Empties the current line of a terminal and goes to its start.
void dovrik_out_clear_line(FILE* stream);

// --- Styles: the escape text, "" while colour is off ---

const char* dovrik_style_reset();
const char* dovrik_style_dim();
const char* dovrik_style_bold();
const char* dovrik_style_normal_intensity();
const char* dovrik_style_default_fg();
const char* dovrik_style_strike();
const char* dovrik_style_bar();  // text on a background of its own, readable in any theme
const char* dovrik_style_theme_dim();
const char* dovrik_style_theme_added();
const char* dovrik_style_theme_removed();
const char* dovrik_style_theme_cyan();
const char* dovrik_style_theme_success();
const char* dovrik_style_theme_error();
const char* dovrik_style_theme_cyan_alt();
const char* dovrik_style_theme_bold_yellow();
const char* dovrik_style_theme_green();

// A style made from colour 0 to 7. Converts to text: printf needs `.text`.
struct dovrik_style_code_t {
  char text[16];
  operator const char*() const { return text; }
};
dovrik_style_code_t dovrik_style_fg(int color);
dovrik_style_code_t dovrik_style_bright_fg(int color);
dovrik_style_code_t dovrik_style_bg(int color);  // bright where the terminal can
dovrik_style_code_t dovrik_style_bg_plain(int color);

// --- Style writers: silent while colour is off ---

// Styles of dovrik_style_put and dovrik_style_puts.
enum {
  DOVRIK_STYLE_DIM,
  DOVRIK_STYLE_BOLD_RED,
  DOVRIK_STYLE_BOLD_GREEN,
  DOVRIK_STYLE_YELLOW,
  DOVRIK_STYLE_BLUE,
  DOVRIK_STYLE_BOLD_CYAN,
  DOVRIK_STYLE_GREEN,
  DOVRIK_STYLE_CYAN,
  DOVRIK_STYLE_MAGENTA,
  DOVRIK_STYLE_BOLD,
};
void dovrik_style_put(FILE* stream, int style);

// Style, text and reset; without colour the text alone.
void dovrik_style_puts(FILE* stream, int style, const char* text);

void dovrik_style_put_reset(FILE* stream);
void dovrik_style_put_fg(FILE* stream, int color);
void dovrik_style_put_bright_fg(FILE* stream, int color);
void dovrik_style_put_bg(FILE* stream, int color);

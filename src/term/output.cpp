/*
 * Writes text, styles and whole frames to C streams. Text goes through put_text, which swaps
 * glyphs for ASCII where the stream wants it, and then through put, which also notes whether
 * standard output or standard error was left in the middle of a line. Raw bytes go to put
 * directly, while style escapes use fputs and so leave that note as it is. The style functions
 * return an empty string when there is no colour, so callers can print the result without asking
 * first.
 */
#include "term/output.h"

#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "base/io_interrupt.h"
#include "base/utf8.h"
#include "term/terminal.h"

namespace {

int g_midline[2];  // standard output, standard error

// Writes bytes as they are and keeps the flag. False when not all went out.
bool put(FILE* stream, std::string_view bytes) {
  if (bytes.empty()) return true;
  const bool complete = fwrite(bytes.data(), 1, bytes.size(), stream) == bytes.size();
  // The last byte decides, even when the write fell short. Streams other than the two standard
  // ones have no flag.
  if (int* flag = dovrik_out_midline_flag(stream))
    dovrik_flag_set(flag, bytes.back() != '\n' && bytes.back() != '\r');
  return complete;
}

bool put_text(FILE* stream, std::string_view text) {
  if (!dovrik_term_wants_ascii(stream)) return put(stream, text);
  return put(stream, dovrik_out_glyphs(stream, text));
}

const char* style(const char* escape) {
  return dovrik_term_has_color() ? escape : "";
}

const char* style_by_depth(const char* rich, const char* plain) {
  // The rich form needs at least 256 colours.
  return style(dovrik_term_detect_color_depth() > 255 ? rich : plain);
}

dovrik_style_code_t color_code(const char* format, int code) {
  // Zeroed first, so without colour the text is an empty string. It is returned by value, so two
  // codes can be used in one expression without overwriting each other.
  dovrik_style_code_t result = {};
  if (dovrik_term_has_color()) snprintf(result.text, sizeof result.text, format, code);
  return result;
}

// The index is the number that callers pass to dovrik_style_put, so the order must stay and new
// styles belong at the end.
constexpr const char* theme[] = {
    "\x1b[2m",    "\x1b[1;31m", "\x1b[1;32m", "\x1b[33m", "\x1b[34m",
    "\x1b[1;36m", "\x1b[32m",   "\x1b[36m",   "\x1b[35m", "\x1b[1m",
};

}  // namespace

int* dovrik_out_midline_flag(FILE* stream) {
  if (!stream) return nullptr;
  if (stream == stdout) return &g_midline[0];
  if (stream == stderr) return &g_midline[1];
  // Another stream opened on descriptor 1 or 2 shares the flag of the standard one, as both write
  // to the same place.
  const int fd = fileno(stream);
  return fd == STDOUT_FILENO || fd == STDERR_FILENO ? &g_midline[fd - 1] : nullptr;
}

std::string dovrik_out_glyphs(FILE* stream, std::string_view text) {
  if (!dovrik_term_wants_ascii(stream)) return std::string(text);
  std::string out;
  out.reserve(text.size());
  for (size_t i = 0; i < text.size();) {
    uint32_t cp = 0;
    const size_t n = dovrik_utf8_decode(text.data() + i, text.size() - i, &cp);
    // Single bytes skip the lookup. A character without a fallback is copied unchanged, so the
    // result may still hold more than ASCII.
    const char* ascii = n > 1 ? dovrik_term_glyph_fallback(cp) : nullptr;
    if (ascii)
      out += ascii;
    else
      out.append(text, i, n);
    i += n;
  }
  return out;
}

void dovrik_out_puts(FILE* stream, const char* text) {
  if (!text) return;
  // Lives until the function returns and so spans the whole write; the other writers here do the
  // same.
  const dovrik_spinner_pause pause(stream);
  put_text(stream, text);
}

void dovrik_out_putc(FILE* stream, int ch) {
  const char byte = static_cast<char>(ch);
  // Goes out as a raw byte: it may be one part of a longer character, which could not be looked up
  // alone.
  dovrik_out_write(stream, &byte, 1);
}

void dovrik_out_write(FILE* stream, const void* bytes, size_t n) {
  const dovrik_spinner_pause pause(stream);
  put(stream, {static_cast<const char*>(bytes), n});
}

int dovrik_out_printf(FILE* stream, const char* format, ...) {
  va_list args;
  va_start(args, format);
  const int length = dovrik_out_vprintf(stream, format, args);
  va_end(args);
  return length;
}

int dovrik_out_vprintf(FILE* stream, const char* format, va_list args) {
  char local[4096];
  va_list again;
  // The first vsnprintf uses up `args`, so the copy for a second pass must be made before it.
  va_copy(again, args);
  const int length = vsnprintf(local, sizeof local, format, args);
  char* text = local;
  // The length doesn't count the final null: 4095 characters still fit, 4096 need the heap.
  if (length >= static_cast<int>(sizeof local)) {
    text = static_cast<char*>(malloc(static_cast<size_t>(length) + 1));
    if (text) vsnprintf(text, static_cast<size_t>(length) + 1, format, again);
  }
  va_end(again);
  // Nothing has been written at this point, neither after a format error nor when memory ran out.
  if (length < 0 || !text) return -1;
  bool complete;
  {
    const dovrik_spinner_pause pause(stream);
    complete = put_text(stream, {text, static_cast<size_t>(length)});
  }
  if (text != local) free(text);
  // The length of the formatted text, which can differ from the bytes written when glyphs were
  // replaced.
  return complete ? length : -1;
}

void dovrik_out_frame(std::string_view bytes) {
  constexpr size_t glimpse = 32;  // too little to be seen half done
  if (bytes.empty()) return;
  // Declared outside the branch because `bytes` may point into it until the end of the function.
  std::string whole;
  if (bytes.size() > glimpse && dovrik_term_caps()->sync_output)
    bytes = whole.append("\x1b[?2026h").append(bytes).append("\x1b[?2026l");
  // Text still in the stream's buffer must go out first, or the direct write below would overtake
  // it.
  fflush(stdout);
  if (fileno(stdout) != STDOUT_FILENO) {  // somebody listens in
    fwrite(bytes.data(), 1, bytes.size(), stdout);
    fflush(stdout);
    return;
  }
  while (!bytes.empty()) {  // the stream would cut it at line ends
    const ssize_t n = write(STDOUT_FILENO, bytes.data(), bytes.size());
    // An interrupted write is tried again; any other error drops the rest of the frame. After a
    // short write, say 60 of 100 bytes, the loop goes on with the remaining 40.
    if (n < 0 && errno != EINTR) return;
    if (n > 0) bytes.remove_prefix(static_cast<size_t>(n));
  }
}

int dovrik_out_flush(FILE* stream) {
  return fflush(stream);
}

void dovrik_out_clear_line(FILE* stream) {
  if (!dovrik_term_stream_is_tty(stream) || dovrik_term_is_dumb()) return;
  const dovrik_spinner_pause pause(stream);
  put(stream, "\r\x1b[K");
  // Must follow put, which has just set the flag because the sequence ends in "K"; the cursor is
  // really at the start of an empty line.
  if (int* flag = dovrik_out_midline_flag(stream)) dovrik_flag_set(flag, 0);
}

// --- Styles ---

const char* dovrik_style_reset() {
  return style("\x1b[0m");
}
const char* dovrik_style_dim() {
  return style("\x1b[2m");
}
const char* dovrik_style_bold() {
  return style("\x1b[1m");
}
const char* dovrik_style_normal_intensity() {
  return style("\x1b[22m");
}
const char* dovrik_style_default_fg() {
  return style("\x1b[39m");
}
const char* dovrik_style_strike() {
  return style("\x1b[9m");
}
const char* dovrik_style_bar() {  // themes leave the colours from 16 on alone
  // The first form picks from the 256-colour palette; with fewer colours the bar is drawn in
  // reverse video.
  return style_by_depth("\x1b[48;5;238;38;5;255m", "\x1b[7m");
}
const char* dovrik_style_theme_dim() {
  return style("\x1b[2m");
}
const char* dovrik_style_theme_added() {
  return style_by_depth("\x1b[102;30m", "\x1b[42;30m");
}
const char* dovrik_style_theme_removed() {
  return style_by_depth("\x1b[101;30m", "\x1b[41;30m");
}
const char* dovrik_style_theme_cyan() {
  return style("\x1b[36m");
}
const char* dovrik_style_theme_success() {
  return style_by_depth("\x1b[1;92m", "\x1b[1;32m");
}
const char* dovrik_style_theme_error() {
  return style_by_depth("\x1b[1;91m", "\x1b[1;31m");
}
const char* dovrik_style_theme_cyan_alt() {
  return dovrik_style_theme_cyan();
}
const char* dovrik_style_theme_bold_yellow() {
  return style("\x1b[1;33m");
}
const char* dovrik_style_theme_green() {
  return style("\x1b[32m");
}

dovrik_style_code_t dovrik_style_fg(int color) {
  // The mask keeps the code within the eight basic colours: 9 gives 31, the same as 1.
  return color_code("\x1b[%dm", 30 + (color & 7));
}
dovrik_style_code_t dovrik_style_bright_fg(int color) {
  if (dovrik_term_detect_color_depth() > 255) return color_code("\x1b[%dm", 90 + (color & 7));
  // With fewer colours, bold stands in for the bright codes from 90 on.
  return color_code("\x1b[1;%dm", 30 + (color & 7));
}
dovrik_style_code_t dovrik_style_bg(int color) {
  const int base = dovrik_term_detect_color_depth() > 255 ? 100 : 40;
  return color_code("\x1b[%dm", base + (color & 7));
}
dovrik_style_code_t dovrik_style_bg_plain(int color) {
  // Stays at the basic shades at any depth, unlike dovrik_style_bg; dovrik_style_put_bg uses this
  // one.
  return color_code("\x1b[%dm", 40 + (color & 7));
}

// Escapes leave the mid-line flag alone: they print nothing.

void dovrik_style_put(FILE* stream, int number) {
  // A number outside the table writes nothing, so dovrik_style_puts then shows its text unstyled.
  if (number >= 0 && number < static_cast<int>(std::size(theme)))
    fputs(style(theme[number]), stream);
}

void dovrik_style_puts(FILE* stream, int number, const char* text) {
  if (!text) return;
  const dovrik_spinner_pause pause(stream);
  dovrik_style_put(stream, number);
  put_text(stream, text);
  // Comes after the text but doesn't touch the flag, so a text that ends in a line feed still
  // counts as a finished line.
  dovrik_style_put_reset(stream);
}

void dovrik_style_put_reset(FILE* stream) {
  fputs(dovrik_style_reset(), stream);
}
void dovrik_style_put_fg(FILE* stream, int color) {
  // The code is a temporary that lasts until the call is over, long enough for fputs.
  fputs(dovrik_style_fg(color), stream);
}
void dovrik_style_put_bright_fg(FILE* stream, int color) {
  fputs(dovrik_style_bright_fg(color), stream);
}
void dovrik_style_put_bg(FILE* stream, int color) {
  fputs(dovrik_style_bg_plain(color), stream);
}

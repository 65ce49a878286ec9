/*
 * Works out what the terminal can do and how large it is, and writes escape sequences to match.
 * Each cached decision is made from the environment, colour also from standard output, and one may
 * settle another: depth asks for colour, and colour and UTF-8 ask whether the terminal is dumb.
 * The writers pass takes_escapes before they print, except the `_if` forms, which trust the
 * caller's condition. Modes that must be undone when the process stops are noted in term_state
 * first, and its answer tells whether to write now.
 */
#include "term/terminal.h"

#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>

#include "base/utf8.h"
#include "term/term_state.h"

// Plain ints without construction: a process constructor may set the margin before main runs.
int dovrik_term_right_margin_explicit;
int dovrik_term_resize_pending;

namespace {

// Not 0, because 0 is a valid decision.
enum { UNDECIDED = -1 };
int g_tty_override;
int g_color = UNDECIDED;
int g_depth = UNDECIDED;
int g_utf8 = UNDECIDED;
int g_dumb = UNDECIDED;
int g_prompt_marks = UNDECIDED;
int g_ambiguous = UNDECIDED;
int g_caps_known;
dovrik_term_caps_t g_caps;

int g_right_margin = 1;
int g_reserved_rows;
int g_watching;
std::atomic<winsize> g_size;  // the ticker reads it too

// An unset variable reads like an empty one, so callers can compare without a null check.
std::string_view env(const char* name) {
  const char* value = getenv(name);
  return value ? value : "";
}

bool contains(std::string_view text, std::string_view part) {
  return text.find(part) != std::string_view::npos;
}

// Whether a switch such as DOVRIK_ASCII is on.
bool env_on(const char* name) {
  const std::string_view value = env(name);
  // Only the first letter counts: "yes" and "True" are on, "on" and "0" are off. The empty value
  // is excluded first because strchr would find its terminating zero.
  return !value.empty() && strchr("1tTyY", value[0]);
}

// An explicit wish comes before COLORTERM, and that before TERM. An unknown wish is passed over:
// "8" with TERM=xterm-256color and no COLORTERM gives 256.
int decide_depth() {
  const std::string_view wish = env("DOVRIK_COLOR_DEPTH"), colorterm = env("COLORTERM");
  if (wish == "16") return 16;
  if (wish == "256") return 256;
  if (wish == "16777216" || wish == "24bit" || wish == "truecolor") return 16777216;
  if (colorterm == "truecolor" || colorterm == "24bit") return 16777216;
  return contains(env("TERM"), "256color") ? 256 : 16;
}

// Without any locale (as in containers) the terminal outside takes UTF-8 all the same.
int decide_utf8() {
  if (env_on("DOVRIK_ASCII") || dovrik_term_is_dumb()) return 0;
  for (const char* name : {"LC_ALL", "LC_CTYPE", "LANG"}) {
    const std::string_view locale = env(name);
    // The first variable that isn't empty decides alone: LC_ALL=C gives 0 even when LANG is
    // en_US.UTF-8.
    if (locale.empty()) continue;
    return strcasestr(locale.data(), "utf-8") || strcasestr(locale.data(), "utf8");
  }
  return 1;
}

// Only terminals that are known to have it: others take the second half of the sequence for a text
// style. A multiplexer keeps the protocol of the terminal outside to itself.
bool knows_kitty_keyboard() {
  const std::string_view term = env("TERM"), program = env("TERM_PROGRAM");
  // This must come first: a multiplexer started in such a terminal hands variables like
  // KITTY_WINDOW_ID on to the programs inside it.
  if (getenv("TMUX") || term.starts_with("screen") || term.starts_with("tmux")) return false;
  return getenv("KITTY_WINDOW_ID") || contains(term, "kitty") || contains(term, "ghostty") ||
         term.starts_with("foot") || program == "WezTerm" || program == "ghostty";
}

winsize ask_size() {
  winsize size = {};
  // A failed call gives zeros, which the callers take as an unknown size.
  return ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 ? size : winsize{};
}

winsize window_size() {
  return g_watching ? g_size.load() : ask_size();
}

bool takes_escapes(FILE* stream) {
  return dovrik_term_stream_is_tty(stream) && !dovrik_term_is_dumb();
}

void write_escape(FILE* stream, const char* sequence) {
  if (takes_escapes(stream)) fputs(sequence, stream);
}

// For movements by n: none for 0 or less, the short form for 1.
void write_move(FILE* stream, int n, char letter) {
  // Terminals take a count of 0 as 1, so it must not be sent.
  if (n <= 0 || !takes_escapes(stream)) return;
  if (n == 1)
    fprintf(stream, "\x1b[%c", letter);
  else
    fprintf(stream, "\x1b[%d%c", n, letter);
}

// A sequence that is undone when the process stops or ends.
void write_state(FILE* stream, int what, int on, const char* sequence) {
  if (!takes_escapes(stream)) return;
  // The state is noted even when nothing is written; a resume in the foreground then brings the
  // terminal in line with it.
  if (dovrik_term_state_set(what, on)) fputs(sequence, stream);
}

struct glyph_t {
  const char* utf8;
  const char* ascii;
};
// Callers name a glyph by its position, so entries must not change places. The assertion below
// notices only a changed count.
constexpr glyph_t glyphs[] = {
    {"❯", ">"},  {"✓", "+"},   {"✗", "x"}, {"✖", "x"},   {"→", "->"}, {"↑", "^"},   {"↓", "v"},
    {"←", "<-"}, {"↔", "<>"},  {"•", "*"}, {"…", "..."}, {"—", "--"}, {"–", "-"},   {"⚠", "!!"},
    {"ℹ", "i"},  {"●", "*"},   {"○", "o"}, {"■", "#"},   {"◆", "*"},  {"◇", "o"},   {"▶", ">"},
    {"◀", "<"},  {"│", "|"},   {"─", "-"}, {"╭", "+"},   {"╮", "+"},  {"╰", "+"},   {"╱", "+"},
    {"├", "+"},  {"┤", "+"},   {"└", "+"}, {"█", "#"},   {"░", "-"},  {"°", "deg"}, {"·", "."},
    {"×", "x"},  {"±", "+/-"}, {"−", "-"}, {"≠", "!="},  {"≤", "<="}, {"≥", ">="},  {"≈", "~"},
};
static_assert(std::size(glyphs) == 42);

// Box corners that are drawn without a number of their own.
constexpr std::string_view more_corners = "╯┌┬┐┼┴┘";

}  // namespace

// --- Decisions ---

int dovrik_term_is_tty(int fd) {
  return fd < 0 ? g_tty_override : isatty(fd);
}

void dovrik_term_set_tty_override(int on) {
  g_tty_override = on != 0;
}

int dovrik_term_stream_is_tty(FILE* stream) {
  return stream && dovrik_term_is_tty(fileno(stream));
}

int dovrik_term_is_dumb() {
  if (g_dumb == UNDECIDED) g_dumb = env("TERM") == "dumb";
  return g_dumb;
}

int dovrik_term_has_color() {
  if (g_color == UNDECIDED)
    g_color = !getenv("NO_COLOR") && !dovrik_term_is_dumb() && isatty(STDOUT_FILENO);
  return g_color;
}

void dovrik_term_disable_color() {
  // This counts as a decision made, so a later first question doesn't switch colour on again;
  // dovrik_term_forget_decisions does away with it.
  g_color = 0;
}

int dovrik_term_detect_color_depth() {
  // Colour is asked every time, so that a depth of 256 found earlier doesn't outlive
  // dovrik_term_disable_color.
  if (!dovrik_term_has_color()) return 0;
  if (g_depth == UNDECIDED) g_depth = decide_depth();
  return g_depth;
}

int dovrik_term_utf8_enabled() {
  if (g_utf8 == UNDECIDED) g_utf8 = decide_utf8();
  return g_utf8;
}

int dovrik_term_wants_ascii(FILE* stream) {
  // With LANG=C and no other locale variable a terminal gets ASCII and a pipe doesn't; with
  // DOVRIK_ASCII=1 both do.
  return !dovrik_term_utf8_enabled() &&
         (env_on("DOVRIK_ASCII") || dovrik_term_stream_is_tty(stream));
}

int dovrik_term_ambiguous_width() {
  if (g_ambiguous == UNDECIDED)
    g_ambiguous = env("DOVRIK_AMBIGUOUS_WIDTH").starts_with('2') ? 2 : 1;
  return g_ambiguous;
}

const dovrik_term_caps_t* dovrik_term_caps() {
  if (!g_caps_known) dovrik_term_caps_detect();
  return &g_caps;
}

void dovrik_term_caps_detect() {
  const std::string_view term = env("TERM");
  g_caps.kitty_keyboard = knows_kitty_keyboard();
  g_caps.sync_output = term != "dumb" && term != "linux";
  g_caps.title_utf8_safe =
      dovrik_term_utf8_enabled() && term != "linux" && !contains(term, "putty");
  g_caps_known = 1;
}

void dovrik_term_forget_decisions() {
  g_color = g_depth = g_utf8 = g_dumb = g_prompt_marks = g_ambiguous = UNDECIDED;
  // The next dovrik_term_caps detects the capabilities again, from UTF-8 and environment as they
  // are then.
  g_caps_known = 0;
}

// --- Geometry ---

void dovrik_term_set_right_margin(int margin) {
  g_right_margin = std::clamp(margin, 0, 10);
}

void dovrik_term_watch_size(int on) {
  // The size is stored before watching begins, because from then on window_size reads g_size
  // alone.
  dovrik_term_refresh_size();
  g_watching = on;
}

void dovrik_term_refresh_size() {
  g_size = ask_size();
}

int dovrik_term_height() {
  const int rows = window_size().ws_row;
  return rows > 0 ? rows : 24;
}

int dovrik_term_columns() {
  return window_size().ws_col;
}

int dovrik_term_content_width() {
  const int columns = dovrik_term_columns();
  // With a margin of 1, 80 columns give 79 and 1 column still gives 1. An unknown width stays 0,
  // so that callers can tell it from a narrow window.
  return columns > 0 ? std::max(1, columns - g_right_margin) : 0;
}

int dovrik_term_reserved_rows() {
  return g_reserved_rows;
}

void dovrik_term_set_reserved_rows(int rows) {
  g_reserved_rows = std::max(0, rows);
}

int dovrik_term_usable_rows() {
  // A footer of 5 rows in a window of 4 still leaves 1.
  return std::max(1, dovrik_term_height() - g_reserved_rows);
}

// --- Glyphs ---

const char* dovrik_term_glyph(int index) {
  if (index < 0 || index >= static_cast<int>(std::size(glyphs))) return "";
  return dovrik_term_utf8_enabled() ? glyphs[index].utf8 : glyphs[index].ascii;
}

const char* dovrik_term_glyph_fallback(uint32_t codepoint) {
  // Room for the four bytes of the longest UTF-8 form and a terminating zero.
  char text[5] = {};
  dovrik_utf8_encode(codepoint, text);
  for (const glyph_t& glyph : glyphs)
    if (strcmp(glyph.utf8, text) == 0) return glyph.ascii;
  // Code point 0 makes an empty text, which a search finds in any string; the lower bound keeps it
  // and the rest of ASCII out.
  return codepoint >= 0x80 && contains(more_corners, text) ? "+" : nullptr;
}

// --- Escape writers ---

void dovrik_term_sync_begin(FILE* stream) {
  if (dovrik_term_caps()->sync_output) write_escape(stream, "\x1b[?2026h");
}
void dovrik_term_sync_end(FILE* stream) {
  if (dovrik_term_caps()->sync_output) write_escape(stream, "\x1b[?2026l");
}
void dovrik_term_bracketed_paste_on(FILE* stream) {
  write_state(stream, DOVRIK_TERM_STATE_PASTE, 1, "\x1b[?2004h");
}
void dovrik_term_bracketed_paste_off(FILE* stream) {
  write_state(stream, DOVRIK_TERM_STATE_PASTE, 0, "\x1b[?2004l");
}
void dovrik_term_kitty_keyboard_push(FILE* stream) {
  // The depth is changed last in the condition, so only a push that this terminal can take is
  // counted. The pop makes the same tests, which keeps the two in step.
  if (dovrik_term_caps()->kitty_keyboard && takes_escapes(stream) &&
      dovrik_term_state_add(DOVRIK_TERM_STATE_KEYBOARD, 1))
    fputs(dovrik_term_state_keyboard_on(), stream);
}
void dovrik_term_kitty_keyboard_pop(FILE* stream) {
  if (dovrik_term_caps()->kitty_keyboard && takes_escapes(stream) &&
      dovrik_term_state_add(DOVRIK_TERM_STATE_KEYBOARD, -1))
    fputs("\x1b[<1u\x1b[>4;0m", stream);
}
void dovrik_term_cursor_save(FILE* stream) {
  write_escape(stream, "\x1b\x37");
}
void dovrik_term_cursor_restore(FILE* stream) {
  write_escape(stream, "\x1b\x38");
}
void dovrik_term_cursor_to(FILE* stream, int row, int column) {
  if (takes_escapes(stream)) fprintf(stream, "\x1b[%d;%dH", row, column);
}
void dovrik_term_cursor_prev_line(FILE* stream, int n) {
  write_move(stream, n, 'F');
}
void dovrik_term_cursor_show(FILE* stream) {
  write_state(stream, DOVRIK_TERM_STATE_CURSOR, 0, "\x1b[?25h");
}
void dovrik_term_cursor_hide(FILE* stream) {
  write_state(stream, DOVRIK_TERM_STATE_CURSOR, 1, "\x1b[?25l");
}
void dovrik_term_erase_to_eol(FILE* stream) {
  write_escape(stream, "\x1b[K");
}
void dovrik_term_erase_below(FILE* stream) {
  dovrik_term_erase_below_if(stream, takes_escapes(stream));
}
void dovrik_term_clear_screen(FILE* stream) {
  write_escape(stream, "\x1b[J\x1b[H\x1b[2J");
}
void dovrik_term_scroll_region_reset(FILE* stream) {
  // Terminals move the cursor home on this sequence, so the caller has to place it again.
  write_state(stream, DOVRIK_TERM_STATE_SCROLL, 0, "\x1b[r");
}

void dovrik_term_set_title(FILE* stream, const char* title) {
  if (!title || !takes_escapes(stream)) return;
  std::string text = "\x1b]0;";
  for (const char* p = title; *p;) {
    uint32_t cp = 0;
    const size_t n = dovrik_utf8_decode(p, strlen(p), &cp);
    // Drops 0 to 31 and 127 to 159. A BEL or ESC in the title would end the sequence early, and
    // the rest would show up as text; "é" (233) stays.
    if (cp >= 32 && (cp < 127 || cp >= 160)) text.append(p, n);
    p += n;
  }
  text += '\a';
  fwrite(text.data(), 1, text.size(), stream);
}

void dovrik_term_emit_prompt_mark(FILE* stream, char letter) {
  // The variable switches marks off, so DOVRIK_NO_PROMPT_MARKS=0 leaves them on.
  if (g_prompt_marks == UNDECIDED) g_prompt_marks = !env_on("DOVRIK_NO_PROMPT_MARKS");
  if (g_prompt_marks && letter >= 'A' && letter <= 'D' && takes_escapes(stream))
    fprintf(stream, "\x1b]133;%c\a", letter);
}

void dovrik_term_cursor_prev_line_if(FILE* stream, int n, int condition) {
  // As in write_move, a count of 0 would still move up one line.
  if (condition && n > 0) fprintf(stream, "\x1b[%dF", n);
}
void dovrik_term_erase_below_if(FILE* stream, int condition) {
  // The cursor is saved and restored around the erasing because dovrik_term_erase_rest may leave
  // it a column further.
  if (condition) fprintf(stream, "\x1b\x37%s\x1b\x38", dovrik_term_erase_rest);
}

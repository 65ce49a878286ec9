// term/keys.h — key presses: decoding them, watching for interrupt keys while the agent works, and
// the terminal settings of standard input that both need.
//
// Everything here belongs to the main thread except where noted.
#pragma once

#include <cstddef>
#include <cstdint>

struct termios;

// Modifier bits of a key.
enum { DOVRIK_MOD_SHIFT = 1, DOVRIK_MOD_ALT = 2, DOVRIK_MOD_CTRL = 4 };

// Keys that have no character. Control keys keep their control byte: Ctrl-C is 3, Tab 9, Enter 13,
// Esc 27, Backspace 127.
enum {
  DOVRIK_KEY_UNKNOWN = 0x110000,  // a complete sequence that means nothing here
  DOVRIK_KEY_UP,
  DOVRIK_KEY_DOWN,
  DOVRIK_KEY_RIGHT,
  DOVRIK_KEY_LEFT,
  DOVRIK_KEY_HOME,
  DOVRIK_KEY_END,
  DOVRIK_KEY_PAGE_UP,
  DOVRIK_KEY_PAGE_DOWN,
  DOVRIK_KEY_INSERT,
  DOVRIK_KEY_DELETE,
  DOVRIK_KEY_SHIFT_TAB,
  DOVRIK_KEY_PASTE_BEGIN,
  DOVRIK_KEY_PASTE_END,
};

struct dovrik_term_key_t {
  uint32_t code;  // code point, control byte or DOVRIK_KEY_…
  int mods;       // DOVRIK_MOD_… bits that `code` doesn't express already
};

// Decodes the first key of `length` bytes, in the terminal's classic form or in that of the
// extended keyboard protocols, which come out alike: "\e[99;5u" and byte 3 are both Ctrl-C.
// Returns the bytes it takes, 0 when they are only the beginning of a key (a lone ESC among them).
size_t dovrik_term_key_decode(const char* bytes, size_t length, dovrik_term_key_t* key);

// Collects the bytes of one input until they make a key. All zero is an empty one.
struct dovrik_term_keybuf_t {
  char bytes[128];
  size_t length;
  int64_t touched_ms;  // monotonic time of the last bytes
  bool of_terminal;    // they come from standard input, not from elsewhere
};

// Waits this long for the rest of a sequence before an ESC counts as the Esc key.
constexpr int DOVRIK_KEY_WAIT_MS = 100;

// Reads what `fd` has ready, without waiting when it is readable or doesn't block, and at most
// `most` bytes. Returns their number, 0 for end of input or a terminal without input, -1 with
// errno.
int dovrik_term_keybuf_read(dovrik_term_keybuf_t* buf, int fd, size_t most = 64);

// Takes the next key out: 1, or 0 when there is none yet. An unfinished sequence is given up once
// nothing more came for `wait_ms`: its ESC is then the Esc key; a cut "\e[" is dropped. Ctrl-Z from
// the terminal stops the program here: the extended protocol keeps the terminal from doing it.
int dovrik_term_keybuf_next(dovrik_term_keybuf_t* buf, int wait_ms, dovrik_term_key_t* key);

// What raw key mode watches for.
struct dovrik_term_keywatch_t {
  int* cancel;                 // set to 1 by Esc and Ctrl-C; may be NULL
  void (*toggle)(void* user);  // called for Shift-Tab; may be NULL
  void* user;
  int extra_fd;  // a second input, used when above 0
};

// Acts on key bytes: interrupt keys set *cancel, Shift-Tab calls the toggle, other keys do nothing.
// The bytes are taken as complete: an ESC at their end is the Esc key, a cut "\e[" is ignored.
void dovrik_term_keywatch_scan(const dovrik_term_keywatch_t* watch, const char* bytes,
                               size_t length);

// The same; returns 0 after scanning and 1 when there are no bytes.
int dovrik_term_keywatch_feed(const dovrik_term_keywatch_t* watch, const char* bytes,
                              size_t length);

// Raw key mode: keys arrive without Enter and echo while the agent works. Copies `watch` (NULL: no
// actions). Returns 0, also when it is on already and nothing changes; -1030 when standard input is
// no terminal, -1031 when its settings can't be read.
int dovrik_term_raw_enter(const dovrik_term_keywatch_t* watch);
void dovrik_term_raw_leave();

// Give the terminal back in its normal state, to a child or a nested reader, and take it again.
// No effect while raw mode is off; a second suspend does nothing.
void dovrik_term_raw_suspend();
void dovrik_term_raw_resume();

// 1 while raw mode is on (suspended or not), with a copy of its watch record in `out` when given.
int dovrik_term_raw_active(dovrik_term_keywatch_t* out);

// Nobody awaits a question that comes up during a turn: what is typed then was meant for the last
// one or for the next prompt. All this works on any thread, but for setting the hook.

// A question stands on the screen from now on. Calls the hook where nobody awaits it, and again
// with false when the turn is over.
void dovrik_term_asked();
void dovrik_term_set_asked_hook(void (*hook)(bool asked));

// 1 if a key answers it; else it is to be dropped: 0, or -1 when nobody can have read the question.
// Characters and Enter answer once it has stood for 0.3 s, and not within 1.5 s of another
// character that was dropped, 0.8 s of another that answered the last question, 0.3 s of the same,
// of Enter, or of an arrow up or down behind them. After the first that does, all do.
int dovrik_term_answers(uint32_t code);

// Notes a key that was dropped elsewhere.
void dovrik_term_dropped(uint32_t code);

// The poll step of long blocking work: pending keys, queued resizes, the poll hook. Waits for
// nothing but the end of a paste; returns at once on any thread but the main one.
void dovrik_term_poll();

// Its pieces, for loops that read the keys themselves.
void dovrik_term_drain_input();
void dovrik_term_run_poll_hook();
void dovrik_term_set_poll_hook(void (*hook)(void* user), void* user);

// Saves the settings of standard input on a stack of 8 and applies `settings` (NULL: none).
// Returns 0, or -1 when the stack is full or the settings can't be applied; then nothing is pushed.
int dovrik_term_mode_push(const struct termios* settings);
void dovrik_term_mode_pop();
int dovrik_term_mode_depth();

// Puts the terminal back as the program found it: settings, keyboard protocol, bracketed paste,
// cursor. Async-signal-safe; for exits, crashes and the SIGTSTP handler. Does nothing in a forked
// child or when nothing was changed.
void dovrik_term_signal_restore();

// Takes the state back that the last restore gave up, once the process is in the foreground; for
// the SIGCONT handler. Async-signal-safe. Every resize drain catches up when it came too early.
void dovrik_term_signal_resume();

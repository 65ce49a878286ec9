// term/term_state.h — what this process changed about the terminal, so that it can be undone and
// redone from anywhere, signal handlers included. For the terminal base itself; everybody else
// needs dovrik_term_signal_restore and dovrik_term_signal_resume alone (term/keys.h).
//
// While the process is stopped or runs in the background the terminal belongs to the shell. Changes
// are then only noted, and made once the process is back in the foreground.
#pragma once

struct termios;

enum {
  DOVRIK_TERM_STATE_KEYBOARD,  // depth of the extended keyboard protocol
  DOVRIK_TERM_STATE_PASTE,     // 1 while bracketed paste is on
  DOVRIK_TERM_STATE_CURSOR,    // 1 while the cursor is hidden
  DOVRIK_TERM_STATE_SCROLL,    // 1 while a scroll region is set
  DOVRIK_TERM_STATE_STYLE,     // 1 while text is being written in a style; its writer resumes it
  DOVRIK_TERM_STATE_FOOTER,  // 1 while status lines stand below the text; their owner resumes them
  DOVRIK_TERM_STATE_COUNT,
};

// What switches the extended keyboard protocol on. A program that was killed may have left a mode
// of its own behind, in which the shell gets no Ctrl-C: the first time, that ends.
const char* dovrik_term_state_keyboard_on();

// Note a change. Returns 1 when its sequence is to be written now.
int dovrik_term_state_set(int what, int value);
int dovrik_term_state_add(int what, int difference);  // never below 0

// The settings of standard input. Whoever changes them holds them meanwhile; the first hold
// remembers how they were, the last release puts that back. An earlier release applies `back`
// (NULL: nothing).
void dovrik_term_state_hold_settings();
void dovrik_term_state_release_settings(const struct termios* back);

// Applies settings, NULL for the remembered ones. `now` is 1 for a reader that can't go on without
// them: in the background it stops the process until the user brings it back. 0 or -1.
int dovrik_term_state_apply(const struct termios* settings, int now);

// 1 while the terminal belongs to the shell.
int dovrik_term_state_given_back();

// How often it was given back. When this has changed, the shell's lines stand above the cursor.
int dovrik_term_state_stops();

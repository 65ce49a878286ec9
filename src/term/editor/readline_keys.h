// term/editor/readline_keys.h — what keys do to the line editor's record. Nothing here touches the
// terminal: what is to be written goes to the record's `out`.
#pragma once

#include "term/editor/readline.h"
#include "term/keys.h"

enum dovrik_readline_result_t {
  DOVRIK_READLINE_GOES_ON,
  DOVRIK_READLINE_ACCEPTED,
  DOVRIK_READLINE_SHORTCUT,  // the text is a command that nobody typed, and isn't shown
  DOVRIK_READLINE_ENDED,     // Ctrl-D
  DOVRIK_READLINE_INTERRUPTED,
  DOVRIK_READLINE_SUSPENDED,  // a Ctrl-Z that the terminal sent as a key
};

// Begins a new line. History, kill buffer, suggestion and waiting keys stay.
void dovrik_readline_reset(dovrik_readline_t* editor, std::string_view prompt);

dovrik_readline_result_t dovrik_readline_handle_key(dovrik_readline_t* editor,
                                                    dovrik_term_key_t key);

// Takes keys and pastes out of an input until it has no more or one ends the read. `quiet`: nothing
// has come for a while, so a lone ESC is the key, and what a paste has brought so far is shown.
dovrik_readline_result_t dovrik_readline_feed(dovrik_readline_t* editor,
                                              dovrik_readline_t::input_t* input, bool quiet);

// Brings the picture up to date. `last`: with the cursor at the end and without suggestion.
void dovrik_readline_draw(dovrik_readline_t* editor, bool last);

// Behind the last drawing: a text that has no room on the screen is written as a whole.
void dovrik_readline_unroll(dovrik_readline_t* editor);

// shell/presenter_terminal.h — the presenter that draws a turn on the terminal: events become
// blocks of a live region, waiting is shown by a spinner, questions are asked through the picker.
//
// A turn is show_preparing, the events, then turn_summary or error. Main thread only.
#pragma once

#include <cstdint>
#include <string>

#include "term/presenter.h"

struct dovrik_context_t;
struct dovrik_lr_t;
struct dovrik_spinner_t;

// Its `user` is the record itself, which therefore must not move.
struct dovrik_presenter_terminal_t : dovrik_presenter_t {
  dovrik_lr_t* lr;            // null: nothing is drawn
  dovrik_spinner_t* spinner;  // on standard error
  int64_t tool_start;  // on a clock that stands still while the user is asked; -1: no tool runs
  bool responding;     // the model's text has begun
  bool uploading;
  int upload_percent;  // shown last; -1 none
  int input_fd;        // a second input for the pickers; -1 none
  std::string held;    // of the present reply, for an output that cannot take text back
};

void dovrik_presenter_terminal_init(dovrik_presenter_terminal_t* presenter, dovrik_lr_t* lr);
void dovrik_presenter_terminal_set_input_fd(dovrik_presenter_terminal_t* presenter, int fd);

// Takes a spinner off the screen and empties the record, slots included.
void dovrik_presenter_terminal_reset(dovrik_presenter_terminal_t* presenter);

void dovrik_presenter_terminal_show_preparing(dovrik_presenter_terminal_t* presenter);

// Ends the turn and shows what it took since the context's turn mark. `context` may be null.
void dovrik_presenter_terminal_turn_summary(dovrik_presenter_terminal_t* presenter,
                                            const dovrik_context_t* context);

// Ends the turn with an error; `message` may be null. The code is not shown.
void dovrik_presenter_terminal_error(dovrik_presenter_terminal_t* presenter, int code,
                                     const char* message);

// Shows in the footer what kind of trouble an error of the model client or transport means.
void dovrik_presenter_terminal_note_api_error(int code);

// term/init_tracker.h — shows what the program does while it starts: a tree of phases with their
// durations, redrawn in place and animated by the terminal's ticker.
//
// One tracker at a time is the process's own: the latest one made, until it is finished or freed.
// Phases nest: a phase that begins while another one runs becomes its child. All calls accept a
// null tracker and do nothing with it.
#pragma once

#include <cstdint>
#include <cstdio>

struct dovrik_init_tracker_t;

enum {  // states of a phase
  DOVRIK_INIT_PENDING = 0,
  DOVRIK_INIT_RUNNING = 1,
  DOVRIK_INIT_DONE = 2,
  DOVRIK_INIT_FAILED = 3,
  DOVRIK_INIT_SKIPPED = 4,
};

dovrik_init_tracker_t* dovrik_init_tracker_alloc(FILE* out);  // null: standard error
dovrik_init_tracker_t* dovrik_init_tracker_get();             // null when there is none

// `label` must outlive the tracker (a literal).
void dovrik_init_tracker_begin(dovrik_init_tracker_t* t, const char* label);
// Ends the running phase; `label` names the phase that the caller means to end (a mismatch is
// reported on standard error), `detail` may be null.
void dovrik_init_tracker_end(dovrik_init_tracker_t* t, const char* label, int state,
                             const char* detail);
// Says what the running phase is busy with.
void dovrik_init_tracker_detail(dovrik_init_tracker_t* t, const char* fmt, ...)
    __attribute__((format(printf, 2, 3)));

// Keeps the tree off the screen while a phase prints lines of its own, which a redraw would erase.
void dovrik_init_tracker_step_aside(dovrik_init_tracker_t* t, bool on);

void dovrik_init_tracker_render(dovrik_init_tracker_t* t);
// Draws the tree a last time, says that dovrik is ready, and frees the tracker.
void dovrik_init_tracker_finish(dovrik_init_tracker_t* t);
// Frees the tracker without a word.
void dovrik_init_tracker_free(dovrik_init_tracker_t* t);
// Moves the spinner of the process's tracker on. Called by the terminal's ticker on its thread.
void dovrik_init_tracker_tick();

// "999ms", "1.2s", "12s". Returns the length.
int dovrik_init_tracker_format_ms(char buf[32], int64_t ms);

// term/spinner.h — the 100 ms ticker and the spinners that it animates.
#pragma once

#include <cstddef>
#include <cstdio>
#include <ctime>

// The ticker runs while it is requested or raw key mode is on. The request is one flag, not a
// count. None of these may be called from a tick.
void dovrik_term_ticker_acquire();
void dovrik_term_ticker_release();
void dovrik_term_ticker_set_raw(int on);  // for raw key mode

// Waits until no tick is being handled.
void dovrik_term_ticker_wait_idle();

// Stops the ticker for good; for the end of the process.
void dovrik_term_ticker_shutdown();

// Called on the timer thread at every tick; NULL removes it.
void dovrik_term_set_tick_callback(void (*fn)());

// One tick: the active spinner, then the callback.
void dovrik_term_ticker_fire(void* unused);

// An animated line with a label and the time that passed. It draws only on a terminal that isn't
// "dumb". One spinner at a time is active, the one created last. All operations accept NULL.
struct dovrik_spinner_t;

// Starts on a fresh line. NULL when memory is exhausted. The label is cut at 95 bytes.
dovrik_spinner_t* dovrik_spinner_alloc(FILE* stream, const char* label);
void dovrik_spinner_set_label(dovrik_spinner_t* spinner, const char* label);
void dovrik_spinner_tick(dovrik_spinner_t* spinner);
void dovrik_spinner_tick_active();

// Erases it, writes `final_text` when given, and ends the line.
void dovrik_spinner_finish(dovrik_spinner_t* spinner, const char* final_text);

// Erases it and frees it; the next text stands in its place.
void dovrik_spinner_remove(dovrik_spinner_t* spinner);

// Stops and frees it, without any output.
void dovrik_spinner_free(dovrik_spinner_t* spinner);

// Makes `spinner` the one that the ticker draws (NULL: none). The old one is taken off the screen
// and returned, to be put back later.
dovrik_spinner_t* dovrik_term_set_active_spinner(dovrik_spinner_t* spinner);

// Frame 0 to 9 in its UTF-8 or ASCII form; other numbers give frame 0.
const char* dovrik_term_spinner_frame(int index);

// Writes "frame label [elapsed]" into `buf` of 256 bytes and returns its display width.
int dovrik_term_format_spinner_line(char* buf, int frame, const char* label,
                                    const struct timespec* start);

// Text for a stream goes between these two: a spinner drawn there is erased first and comes back
// on the next free line. Cheap while no spinner is drawn.
class dovrik_spinner_pause {
 public:
  explicit dovrik_spinner_pause(FILE* stream);
  ~dovrik_spinner_pause();
  dovrik_spinner_pause(const dovrik_spinner_pause&) = delete;
  dovrik_spinner_pause& operator=(const dovrik_spinner_pause&) = delete;

 private:
  bool locked_;
};

// platform/timer.h — calls a function periodically on a thread of its own.
#pragma once

#include <cstdint>

struct dovrik_platform_timer_t;
using dovrik_platform_timer_fn = void (*)(void* arg);

// Makes an idle timer with its thread. NULL with errno on failure.
dovrik_platform_timer_t* dovrik_platform_timer_new();

// Calls fn(arg) every period_ms, first after one period. On a running timer the function changes at
// once, the period only with the next start after a stop. When the process was stopped or a call
// took too long, whole missed periods are skipped. 0, or -1 with EINVAL.
int dovrik_platform_timer_start(dovrik_platform_timer_t* timer, int64_t period_ms,
                                dovrik_platform_timer_fn fn, void* arg);

// None of the next three may be called from the timer's own function. NULL is fine.
void dovrik_platform_timer_stop(dovrik_platform_timer_t* timer);       // returns when no call runs
void dovrik_platform_timer_wait_idle(dovrik_platform_timer_t* timer);  // so does this, and goes on
void dovrik_platform_timer_free(dovrik_platform_timer_t* timer);

// Whether the timer has fired since the flag was last taken; take also clears it.
int dovrik_platform_timer_fired(dovrik_platform_timer_t* timer);
int dovrik_platform_timer_take_fired(dovrik_platform_timer_t* timer);

// The same timer as a signal that this process sends itself at every period.
struct dovrik_platform_sigtimer_t;
int dovrik_platform_timer_create(int signo, dovrik_platform_sigtimer_t** out);
int dovrik_platform_timer_arm(dovrik_platform_sigtimer_t* timer, int64_t period_ms);
void dovrik_platform_timer_disarm(dovrik_platform_sigtimer_t* timer);
void dovrik_platform_timer_destroy(dovrik_platform_sigtimer_t* timer);

/*
 * Drives each timer from a helper thread of its own, which sleeps on a condition variable until an
 * absolute deadline and then calls the function with the mutex released. Other threads steer it by
 * changing the shared state under that mutex and broadcasting. Stopping waits until a running call
 * has returned, and freeing joins the thread before the memory goes. The signal variant wraps such
 * a timer, with a function that sends the process a signal.
 */
#include "platform/timer.h"

#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <new>

#include "base/clock.h"
#include "platform/thread.h"

struct dovrik_platform_timer_t {
  dovrik_mutex_t* mutex;  // guards everything below but the thread handle
  dovrik_cond_t* cond;
  dovrik_thread_t thread;
  int state;
  int fired;
  int rearm;  // the thread computes a fresh deadline before it next waits
  int in_callback;
  int64_t period_ms;
  dovrik_platform_timer_fn fn;
  void* arg;
};

struct dovrik_platform_sigtimer_t {
  dovrik_platform_timer_t* timer;
  int signo;
};

namespace {

enum { IDLE, ARMED, STOPPING };

int invalid() {
  errno = EINVAL;
  return -1;
}

int64_t now_ns() {
  struct timespec now;
  dovrik_clock_now(&now);
  return int64_t{now.tv_sec} * 1'000'000'000 + now.tv_nsec;
}

// Calls the function with the mutex released.
void fire(dovrik_platform_timer_t* t) {
  // Copied while the mutex is held, since another thread may replace both as soon as it is
  // released.
  const auto fn = t->fn;
  void* const arg = t->arg;
  t->fired = t->in_callback = 1;
  dovrik_mutex_unlock(t->mutex);
  if (fn) fn(arg);
  dovrik_mutex_lock(t->mutex);
  t->in_callback = 0;
  dovrik_cond_broadcast(t->cond);
}

void* run_timer(void* arg) {
  auto* t = static_cast<dovrik_platform_timer_t*>(arg);
  dovrik_mutex_scope_t lock(t->mutex);
  int64_t deadline = 0, step = 0;
  while (t->state != STOPPING) {
    if (t->state == IDLE) {
      dovrik_cond_wait(t->cond, t->mutex);
      continue;
    }
    if (t->rearm) {
      step = t->period_ms * 1'000'000;
      deadline = now_ns() + step;
      t->rearm = 0;
    }
    const struct timespec until = {static_cast<time_t>(deadline / 1'000'000'000),
                                   static_cast<long>(deadline % 1'000'000'000)};
    // A timeout counts only if the timer is still armed with this deadline. A stop, or a stop and
    // a new start, may have got the mutex first; rearm tells the latter, when the state is ARMED
    // again.
    if (dovrik_cond_timedwait(t->cond, t->mutex, &until) != -ETIMEDOUT || t->state != ARMED ||
        t->rearm)
      continue;
    // Ticks keep their rhythm: the next one is the first of the series that is still to come.
    deadline += ((now_ns() - deadline) / step + 1) * step;
    // The deadline moved on before the call. If a 10 ms timer's call lasts 35 ms, the tick due at
    // 10 comes late at 35, and (35 - 10) / 10 + 1 = 3 steps then lead to 40.
    fire(t);
  }
  return nullptr;
}

void set_state(dovrik_platform_timer_t* t, int state) {
  t->state = state;
  dovrik_cond_broadcast(t->cond);
}

// Needs the mutex held. It loops because the same condition also announces changes of state.
void wait_for_callback(dovrik_platform_timer_t* t) {
  while (t->in_callback) dovrik_cond_wait(t->cond, t->mutex);
}

void raise_signal(void* arg) {
  kill(getpid(), static_cast<dovrik_platform_sigtimer_t*>(arg)->signo);
}

void destroy(dovrik_platform_timer_t* t) {
  dovrik_cond_free(t->cond);
  dovrik_mutex_free(t->mutex);
  delete t;
}

}  // namespace

dovrik_platform_timer_t* dovrik_platform_timer_new() {
  auto* t = new (std::nothrow) dovrik_platform_timer_t{};
  int error = ENOMEM;
  if (!t) {
    errno = error;
    return nullptr;
  }
  t->rearm = 1;
  t->mutex = dovrik_mutex_new(0);
  t->cond = dovrik_cond_new(1);
  // The thread comes last, as it uses the mutex and the condition at once.
  if (t->mutex && t->cond) error = -dovrik_thread_create_helper(&t->thread, 0, run_timer, t);
  if (error == 0) return t;
  destroy(t);
  // Set after the cleanup, which might change errno.
  errno = error;
  return nullptr;
}

int dovrik_platform_timer_start(dovrik_platform_timer_t* timer, int64_t period_ms,
                                dovrik_platform_timer_fn fn, void* arg) {
  // The upper bound keeps a period in nanoseconds within a quarter of int64_t, which leaves room
  // to add the current time.
  if (!timer || period_ms <= 0 || period_ms > INT64_MAX / 4'000'000) return invalid();
  dovrik_mutex_scope_t lock(timer->mutex);
  timer->period_ms = period_ms;
  timer->fn = fn;
  timer->arg = arg;
  if (timer->state == IDLE) {
    timer->rearm = 1;
    set_state(timer, ARMED);
  }
  return 0;
}

void dovrik_platform_timer_stop(dovrik_platform_timer_t* timer) {
  if (!timer) return;
  dovrik_mutex_scope_t lock(timer->mutex);
  // Idle first, so that the thread begins no further call while the running one is waited for.
  set_state(timer, IDLE);
  wait_for_callback(timer);
}

void dovrik_platform_timer_wait_idle(dovrik_platform_timer_t* timer) {
  if (!timer) return;
  dovrik_mutex_scope_t lock(timer->mutex);
  wait_for_callback(timer);
}

void dovrik_platform_timer_free(dovrik_platform_timer_t* timer) {
  if (!timer) return;
  {
    // The scope ends before the join: the thread needs the mutex to leave its wait and its loop.
    dovrik_mutex_scope_t lock(timer->mutex);
    set_state(timer, STOPPING);
  }
  dovrik_thread_join(timer->thread, nullptr);
  destroy(timer);
}

int dovrik_platform_timer_fired(dovrik_platform_timer_t* timer) {
  if (!timer) return 0;
  dovrik_mutex_scope_t lock(timer->mutex);
  return timer->fired;
}

int dovrik_platform_timer_take_fired(dovrik_platform_timer_t* timer) {
  if (!timer) return 0;
  dovrik_mutex_scope_t lock(timer->mutex);
  // Read and cleared under one lock, so that no tick in between is lost.
  const int fired = timer->fired;
  timer->fired = 0;
  return fired;
}

int dovrik_platform_timer_create(int signo, dovrik_platform_sigtimer_t** out) {
  if (!out) return invalid();
  *out = nullptr;
  auto* timer = dovrik_platform_timer_new();
  if (!timer) return -1;
  *out = new (std::nothrow) dovrik_platform_sigtimer_t{timer, signo};
  if (*out) return 0;
  dovrik_platform_timer_free(timer);
  errno = ENOMEM;
  return -1;
}

int dovrik_platform_timer_arm(dovrik_platform_sigtimer_t* timer, int64_t period_ms) {
  return timer ? dovrik_platform_timer_start(timer->timer, period_ms, raise_signal, timer)
               : invalid();
}

void dovrik_platform_timer_disarm(dovrik_platform_sigtimer_t* timer) {
  if (timer) dovrik_platform_timer_stop(timer->timer);
}

void dovrik_platform_timer_destroy(dovrik_platform_sigtimer_t* timer) {
  if (!timer) return;
  // The thread must have ended before the delete, since raise_signal reads the signal number from
  // this object.
  dovrik_platform_timer_free(timer->timer);
  delete timer;
}

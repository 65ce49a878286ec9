// platform/thread.h — threads, mutexes and condition variables with one calling convention: 0 or a
// negative errno (-EBUSY, -ETIMEDOUT, ...); constructors return NULL with errno set.
#pragma once

#include <pthread.h>

#include <csignal>
#include <ctime>

struct dovrik_mutex_t;
struct dovrik_cond_t;
using dovrik_thread_t = pthread_t;

// A mutex that its owner may lock again (one unlock per lock) only when `recursive` is 1.
dovrik_mutex_t* dovrik_mutex_new(int recursive);
void dovrik_mutex_free(dovrik_mutex_t* mutex);  // NULL is fine
int dovrik_mutex_lock(dovrik_mutex_t* mutex);
int dovrik_mutex_unlock(dovrik_mutex_t* mutex);
int dovrik_mutex_trylock(dovrik_mutex_t* mutex);  // -EBUSY when another thread holds it

// Holds a mutex for the rest of a scope.
class dovrik_mutex_scope_t {
 public:
  explicit dovrik_mutex_scope_t(dovrik_mutex_t* mutex) : mutex_(mutex) { dovrik_mutex_lock(mutex); }
  ~dovrik_mutex_scope_t() { dovrik_mutex_unlock(mutex_); }
  dovrik_mutex_scope_t(const dovrik_mutex_scope_t&) = delete;
  dovrik_mutex_scope_t& operator=(const dovrik_mutex_scope_t&) = delete;

 private:
  dovrik_mutex_t* mutex_;
};

// Timed waits take absolute times on CLOCK_MONOTONIC when `monotonic` is 1, else on CLOCK_REALTIME.
dovrik_cond_t* dovrik_cond_new(int monotonic);
void dovrik_cond_free(dovrik_cond_t* cond);  // NULL is fine
int dovrik_cond_wait(dovrik_cond_t* cond, dovrik_mutex_t* mutex);
int dovrik_cond_timedwait(dovrik_cond_t* cond, dovrik_mutex_t* mutex,
                          const struct timespec* abstime);  // -ETIMEDOUT once abstime has passed
int dovrik_cond_signal(dovrik_cond_t* cond);
int dovrik_cond_broadcast(dovrik_cond_t* cond);

// Starts fn(arg) on a new thread, joinable unless `detached` is 1. *out is written on success only;
// -EINVAL for a NULL `out` or `fn`. The new thread has no interrupt flag until it registers one
// (base/io_interrupt.h).
int dovrik_thread_create(dovrik_thread_t* out, int detached, void* (*fn)(void*), void* arg);

// The same for helper threads (tickers, workers, subagents): the thread starts with the terminal's
// and the user's signals blocked (SIGINT, SIGTERM, SIGHUP, SIGWINCH, SIGTSTP, SIGCONT, SIGALRM,
// SIGUSR1), so that their handlers run on the main thread and break its blocking calls.
int dovrik_thread_create_helper(dovrik_thread_t* out, int detached, void* (*fn)(void*), void* arg);

int dovrik_thread_join(dovrik_thread_t thread, void** result);  // result may be NULL
dovrik_thread_t dovrik_thread_self();
int dovrik_thread_equal(dovrik_thread_t a, dovrik_thread_t b);  // 1 or 0
int dovrik_thread_kill(dovrik_thread_t thread, int sig);

// Runs fn once per control (static, PTHREAD_ONCE_INIT), however many threads ask; all of them
// return after it has run. -EINVAL for NULL.
int dovrik_thread_once(pthread_once_t* control, void (*fn)());

// Changes the calling thread's signal mask (SIG_BLOCK, SIG_UNBLOCK or SIG_SETMASK).
int dovrik_thread_sigmask(int how, const sigset_t* set, sigset_t* old);

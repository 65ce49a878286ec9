/*
 * Wraps pthreads so that failures come back as negative error numbers. pthread calls return a
 * positive error instead of setting errno, so most functions here simply negate the result, and 0
 * stays 0. The constructors for mutexes and condition variables share finish_new, which turns an
 * error into NULL with errno set. Helper threads go through the plain create function with the
 * signal mask changed around it.
 */
#include "platform/thread.h"

#include <cerrno>
#include <initializer_list>
#include <new>

struct dovrik_mutex_t {
  pthread_mutex_t mutex;
};

struct dovrik_cond_t {
  pthread_cond_t cond;
};

namespace {

// Hands out the object when its initialisation succeeded, else undoes the allocation.
template <class T>
T* finish_new(T* object, int error) {
  // `object` may be NULL when the allocation itself failed; deleting it then does nothing. errno
  // is set after the delete, which could otherwise overwrite it.
  if (error == 0) return object;
  delete object;
  errno = error;
  return nullptr;
}

}  // namespace

dovrik_mutex_t* dovrik_mutex_new(int recursive) {
  auto* m = new (std::nothrow) dovrik_mutex_t;
  if (!m) return finish_new(m, ENOMEM);
  pthread_mutexattr_t attr;
  pthread_mutexattr_init(&attr);
  // Any value other than 1, including 2, leaves the default type.
  if (recursive == 1) pthread_mutexattr_settype(&attr, PTHREAD_MUTEX_RECURSIVE);
  const int error = pthread_mutex_init(&m->mutex, &attr);
  // The attributes are used only during initialisation, so they can go whether it succeeded or
  // not.
  pthread_mutexattr_destroy(&attr);
  return finish_new(m, error);
}

void dovrik_mutex_free(dovrik_mutex_t* mutex) {
  if (!mutex) return;
  // Nobody may hold the mutex or wait for it at this point.
  pthread_mutex_destroy(&mutex->mutex);
  delete mutex;
}

int dovrik_mutex_lock(dovrik_mutex_t* mutex) {
  return -pthread_mutex_lock(&mutex->mutex);
}

int dovrik_mutex_unlock(dovrik_mutex_t* mutex) {
  return -pthread_mutex_unlock(&mutex->mutex);
}

int dovrik_mutex_trylock(dovrik_mutex_t* mutex) {
  return -pthread_mutex_trylock(&mutex->mutex);
}

dovrik_cond_t* dovrik_cond_new(int monotonic) {
  auto* c = new (std::nothrow) dovrik_cond_t;
  if (!c) return finish_new(c, ENOMEM);
  pthread_condattr_t attr;
  pthread_condattr_init(&attr);
  // The clock is fixed here for good; callers of the timed wait must compute their deadline on the
  // same one.
  if (monotonic == 1) pthread_condattr_setclock(&attr, CLOCK_MONOTONIC);
  const int error = pthread_cond_init(&c->cond, &attr);
  pthread_condattr_destroy(&attr);
  return finish_new(c, error);
}

void dovrik_cond_free(dovrik_cond_t* cond) {
  if (!cond) return;
  pthread_cond_destroy(&cond->cond);
  delete cond;
}

int dovrik_cond_wait(dovrik_cond_t* cond, dovrik_mutex_t* mutex) {
  // The caller must hold the mutex, which is released while waiting and held again on return.
  // Wakeups can come without a signal, so callers have to recheck their condition in a loop.
  return -pthread_cond_wait(&cond->cond, &mutex->mutex);
}

int dovrik_cond_timedwait(dovrik_cond_t* cond, dovrik_mutex_t* mutex,
                          const struct timespec* abstime) {
  // The deadline is absolute, so it can be reused unchanged after an early wakeup. The mutex is
  // held again even after a timeout.
  return -pthread_cond_timedwait(&cond->cond, &mutex->mutex, abstime);
}

int dovrik_cond_signal(dovrik_cond_t* cond) {
  return -pthread_cond_signal(&cond->cond);
}

int dovrik_cond_broadcast(dovrik_cond_t* cond) {
  return -pthread_cond_broadcast(&cond->cond);
}

int dovrik_thread_create(dovrik_thread_t* out, int detached, void* (*fn)(void*), void* arg) {
  if (!out || !fn) return -EINVAL;
  pthread_attr_t attr;
  if (const int error = pthread_attr_init(&attr)) return -error;
  if (detached == 1) pthread_attr_setdetachstate(&attr, PTHREAD_CREATE_DETACHED);
  dovrik_thread_t thread;
  const int error = pthread_create(&thread, &attr, fn, arg);
  pthread_attr_destroy(&attr);
  // The new thread may already be running before this line, so `fn` can't count on finding its
  // handle in `*out`; it should ask dovrik_thread_self.
  if (error == 0) *out = thread;
  return -error;
}

int dovrik_thread_create_helper(dovrik_thread_t* out, int detached, void* (*fn)(void*), void* arg) {
  // A thread inherits its creator's mask, so it never runs with these signals open.
  sigset_t blocked, previous;
  sigemptyset(&blocked);
  for (const int sig : {SIGINT, SIGTERM, SIGHUP, SIGWINCH, SIGTSTP, SIGCONT, SIGALRM, SIGUSR1})
    sigaddset(&blocked, sig);
  // The mask is changed before the thread exists; blocking the signals inside the thread would
  // leave a moment in which it could receive one.
  if (const int error = dovrik_thread_sigmask(SIG_BLOCK, &blocked, &previous)) return error;
  const int result = dovrik_thread_create(out, detached, fn, arg);
  // Runs whether or not the thread was created. Restoring the saved mask, rather than unblocking
  // the list, keeps blocked what the caller had blocked before.
  dovrik_thread_sigmask(SIG_SETMASK, &previous, nullptr);
  return result;
}

int dovrik_thread_join(dovrik_thread_t thread, void** result) {
  return -pthread_join(thread, result);
}

dovrik_thread_t dovrik_thread_self() {
  return pthread_self();
}

int dovrik_thread_equal(dovrik_thread_t a, dovrik_thread_t b) {
  return pthread_equal(a, b) != 0;
}

int dovrik_thread_kill(dovrik_thread_t thread, int sig) {
  return -pthread_kill(thread, sig);
}

int dovrik_thread_once(pthread_once_t* control, void (*fn)()) {
  if (!control || !fn) return -EINVAL;
  return -pthread_once(control, fn);
}

int dovrik_thread_sigmask(int how, const sigset_t* set, sigset_t* old) {
  // With a NULL `set` nothing changes and `old` receives the current mask.
  return -pthread_sigmask(how, set, old);
}

/*
 * Tries the thread wrappers with short-lived threads and compares their exact error codes.
 * on_thread starts a function through either create call, joins it and returns its result, which
 * travels as an integer inside the thread's void pointer. The mutex under test is reached through
 * a global, and the main thread holds or frees it before each probe.
 */
#include "platform/thread.h"

#include <atomic>
#include <cerrno>

#include "selftest/tap.h"

namespace {

dovrik_mutex_t* shared;

void* try_shared(void*) {
  const int result = dovrik_mutex_trylock(shared);
  // Gives the mutex back, so that a successful probe leaves it as it was found.
  if (result == 0) dovrik_mutex_unlock(shared);
  return reinterpret_cast<void*>(static_cast<intptr_t>(result));
}

intptr_t on_thread(int (*start)(dovrik_thread_t*, int, void* (*)(void*), void*),
                   void* (*fn)(void*)) {
  dovrik_thread_t thread;
  void* result = nullptr;
  if (start(&thread, 0, fn, nullptr) != 0) return -1;
  // The join must come before the result is read, since it is what fills it in.
  dovrik_thread_join(thread, &result);
  return reinterpret_cast<intptr_t>(result);
}

std::atomic<int> once_calls;

}  // namespace

int test_thread() {
  dovrik_test_plan(7);
  shared = dovrik_mutex_new(1);
  dovrik_mutex_lock(shared);
  dovrik_mutex_lock(shared);
  dovrik_mutex_unlock(shared);
  // Two locks and one unlock leave it held. The probe needs another thread, because the owner's
  // own trylock would succeed on a recursive mutex.
  dovrik_test_ok(on_thread(dovrik_thread_create, try_shared) == -EBUSY,
                 "a recursive mutex needs one unlock per lock");
  dovrik_mutex_unlock(shared);
  dovrik_test_ok(on_thread(dovrik_thread_create, try_shared) == 0, "and is free after the last");
  dovrik_mutex_free(shared);

  dovrik_mutex_t* plain = dovrik_mutex_new(2);
  dovrik_mutex_lock(plain);
  // Here the owner itself is refused, which shows that 2 didn't make the mutex recursive.
  dovrik_test_ok(dovrik_mutex_trylock(plain) == -EBUSY, "only 1 asks for a recursive mutex");
  dovrik_cond_t* cond = dovrik_cond_new(1);
  // One second on the monotonic clock, long past on a running system, so the wait ends at once.
  struct timespec past = {1, 0};
  dovrik_test_ok(dovrik_cond_timedwait(cond, plain, &past) == -ETIMEDOUT, "a past time is late");
  // Needed because the timed-out wait took the mutex again.
  dovrik_mutex_unlock(plain);
  dovrik_cond_free(cond);
  dovrik_mutex_free(plain);
  dovrik_mutex_free(nullptr);
  dovrik_cond_free(nullptr);

  dovrik_thread_t thread;
  dovrik_test_ok(dovrik_thread_create(nullptr, 0, try_shared, nullptr) == -EINVAL &&
                     dovrik_thread_create(&thread, 0, nullptr, nullptr) == -EINVAL,
                 "no thread without a handle or a function");
  const auto mask = [](void*) -> void* {
    sigset_t blocked;
    dovrik_thread_sigmask(SIG_BLOCK, nullptr, &blocked);
    return reinterpret_cast<void*>(intptr_t{sigismember(&blocked, SIGINT)});
  };
  // The helper must report SIGINT as blocked (1), while the same check on this thread gives 0, a
  // null pointer: creating the helper has restored the creator's mask.
  dovrik_test_ok(on_thread(dovrik_thread_create_helper, mask) == 1 && mask(nullptr) == nullptr,
                 "helper threads leave Ctrl-C to their creator");

  const auto call_once = [](void*) -> void* {
    // Static, so both calls of the lambda share one control; a local one would let the function
    // run twice.
    static pthread_once_t once = PTHREAD_ONCE_INIT;
    dovrik_thread_once(&once, [] { once_calls++; });
    return nullptr;
  };
  on_thread(dovrik_thread_create, call_once);
  call_once(nullptr);
  dovrik_test_ok(once_calls == 1 && dovrik_thread_once(nullptr, nullptr) == -EINVAL,
                 "a function runs once for all threads");
  return dovrik_test_done();
}

/*
 * Drives the path lock manager through one shared instance: re-entry by its owner, the view from
 * another thread, blocking, sorted sets of paths and refused arguments. Helper threads run the
 * small functions below and report through their return value, a flag or both. The checks run in
 * order, since each expects the paths that it uses to be free again after the earlier ones.
 */
#include "platform/file_lock.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <initializer_list>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "selftest/tap.h"

namespace {

dovrik_file_lock_manager_t* mgr;
// Atomic because the test reads it while the waiting thread may be writing it.
std::atomic<int> waiter_holds;

void* wait_for_path(void*) {
  if (dovrik_file_lock_acquire(mgr, "contended", nullptr) != 0) return nullptr;
  // Set while the path is still held, so a 1 proves that the acquire came back.
  waiter_holds = 1;
  dovrik_file_lock_release(mgr, "contended");
  return nullptr;
}

// Non-null means success here, while in take_sets it means failure. The owner is expected to read
// as 0 although the path is held: a thread learns only whether it is the owner itself.
void* other_view(void*) {
  const bool busy = dovrik_file_lock_try_acquire(mgr, "a") == 0 &&
                    dovrik_file_lock_is_locked(mgr, "a") &&
                    dovrik_file_lock_get_owner(mgr, "a") == 0;
  dovrik_file_lock_release(mgr, "a");  // not ours: must not free it
  return busy && dovrik_file_lock_try_acquire(mgr, "a") == 0 ? mgr : nullptr;
}

// Takes the same three paths again and again, in the order given.
void* take_sets(void* paths) {
  for (int i = 0; i < 2000; i++) {
    dovrik_mutex_t* locks[3];
    if (dovrik_file_lock_acquire_sorted(mgr, static_cast<const char**>(paths), 3, locks) != 0)
      return mgr;
    dovrik_file_lock_release_sorted(mgr, static_cast<const char**>(paths), 3);
  }
  return nullptr;
}

// Without `running` the thread is joined and its result returned. With it the call returns null at
// once, and the caller must join the handle.
void* run(void* (*fn)(void*), void* arg, dovrik_thread_t* running = nullptr) {
  dovrik_thread_t thread;
  void* result = nullptr;
  dovrik_thread_create(running ? running : &thread, 0, fn, arg);
  if (!running) dovrik_thread_join(thread, &result);
  return result;
}

}  // namespace

int test_file_lock() {
  dovrik_test_plan(9);
  mgr = dovrik_file_lock_manager_alloc();
  dovrik_mutex_t *first = nullptr, *again = nullptr;
  dovrik_test_ok(dovrik_file_lock_acquire(mgr, "a", &first) == 0 &&
                     dovrik_file_lock_acquire(mgr, "a", &again) == 0 && first && first == again &&
                     dovrik_file_lock_get_owner(mgr, "a") == dovrik_thread_self(),
                 "the owner may acquire a path again");
  // Two acquires need two releases: this one leaves one hold, which other_view must still find.
  dovrik_file_lock_release(mgr, "a");
  dovrik_test_ok(run(other_view, nullptr) != nullptr, "others find it held until the last release");
  dovrik_file_lock_release(mgr, "a");
  dovrik_test_ok(!dovrik_file_lock_is_locked(mgr, "a") && !dovrik_file_lock_get_owner(mgr, "a"),
                 "then it is free");
  // Releasing a free or unknown path must do no harm; there is no check of its own, only that the
  // test goes on.
  dovrik_file_lock_release(mgr, "a");
  dovrik_file_lock_release(mgr, "never seen");

  dovrik_file_lock_acquire(mgr, "contended", nullptr);
  dovrik_thread_t waiter;
  run(wait_for_path, nullptr, &waiter);
  // Gives the waiter time to reach its acquire. If that did not block, the flag would be 1 before
  // the release below.
  usleep(30'000);
  const int too_early = waiter_holds;
  dovrik_file_lock_release(mgr, "contended");
  dovrik_thread_join(waiter, nullptr);
  dovrik_test_ok(!too_early && waiter_holds, "a waiting thread gets the path after its release");

  const char* forward[] = {"x", "y", "z"};
  const char* backward[] = {"z", "y", "x"};
  dovrik_thread_t rival;
  run(take_sets, forward, &rival);
  // Runs against the rival with the opposite order. A dead-lock would show as a hang, not as a
  // failed check.
  void* failed = take_sets(backward);
  void* rival_failed = nullptr;
  dovrik_thread_join(rival, &rival_failed);
  dovrik_test_ok(!failed && !rival_failed, "overlapping sets never dead-lock");

  dovrik_arena_scope_t arena;
  const char** a = dovrik_file_lock_sort_paths(arena, forward, 3);
  const char** b = dovrik_file_lock_sort_paths(arena, backward, 3);
  dovrik_test_ok(a && b && a[0] == b[0] && a[1] == b[1] && a[2] == b[2] && a[0] != a[1],
                 "the order does not depend on the list");

  int interrupted = 1;
  dovrik_mutex_t* locks[3];
  {
    // The flag is set before the call, so no other thread is needed. The block ends the binding
    // before the next acquire, which expects -1 and not -EINTR.
    dovrik_interrupt_scope_t bound(&interrupted);
    dovrik_test_ok(dovrik_file_lock_acquire_sorted(mgr, forward, 3, locks) == -EINTR && !locks[0],
                   "an interrupt leaves nothing held");
  }
  // The gap is in the middle, so a valid path on either side could be left locked.
  const char* gap[] = {"x", nullptr, "z"};
  dovrik_test_ok(dovrik_file_lock_acquire_sorted(mgr, gap, 3, locks) == -1 && !locks[0] &&
                     !locks[2] && !dovrik_file_lock_is_locked(mgr, "x") &&
                     !dovrik_file_lock_is_locked(mgr, "z"),
                 "nor does a missing path");
  dovrik_test_ok(dovrik_file_lock_acquire(nullptr, "a", nullptr) == -1 &&
                     dovrik_file_lock_try_acquire(mgr, nullptr) == -1,
                 "missing arguments are told");
  dovrik_file_lock_manager_free(mgr);
  dovrik_file_lock_manager_free(nullptr);
  return dovrik_test_done();
}

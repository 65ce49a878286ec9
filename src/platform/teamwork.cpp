/*
 * Lets a thread wait for a lock or for a group of workers without going deaf to the user. Both
 * waits are cut into 50 ms slices with a call to dovrik_platform_ui_poll between them. Workers
 * share one team_t on the caller's stack, whose mutex guards the two counters.
 */
#include "platform/teamwork.h"

#include <chrono>
#include <condition_variable>
#include <vector>

#include "base/io_interrupt.h"
#include "platform/thread.h"
#include "platform/ui_hooks.h"

namespace {

// ThreadSanitizer sees timed waits only on this clock.
auto slice_end() {
  return std::chrono::system_clock::now() + std::chrono::milliseconds(50);
}

struct team_t {
  const std::function<void(size_t)>& work;
  // Read on the thread that creates the team, so that work_one can bind the caller's flag on each
  // worker.
  int* interrupt = dovrik_interrupt_current();
  std::mutex lock{};
  std::condition_variable finished{};
  size_t next = 0, done = 0;
};

void* work_one(void* arg) {
  auto& team = *static_cast<team_t*>(arg);
  const dovrik_interrupt_scope_t bound(team.interrupt);
  std::unique_lock hold(team.lock);
  // Indexes are handed out in order of arrival. The lock is released during the work, or the
  // workers would run one after another.
  const size_t index = team.next++;
  hold.unlock();
  team.work(index);
  hold.lock();
  team.done++;
  team.finished.notify_one();
  return nullptr;
}

}  // namespace

dovrik_turn_lock_t::dovrik_turn_lock_t(std::timed_mutex& lock) : hold_(lock, std::try_to_lock) {
  // A free lock is taken at once by the constructor, even when the thread is already interrupted;
  // the flag only ends the waiting.
  while (!hold_ && !dovrik_is_interrupted() && !hold_.try_lock_until(slice_end()))
    dovrik_platform_ui_poll();
}

void dovrik_side_by_side(size_t count, const std::function<void(size_t)>& work) {
  team_t team = {work};
  std::vector<dovrik_thread_t> threads;
  for (size_t i = 0; i < count; i++) {
    dovrik_thread_t thread;
    // A single item, or one whose thread can't be started, runs right here, so each index is still
    // worked on.
    if (count > 1 && dovrik_thread_create_helper(&thread, 0, work_one, &team) == 0)
      threads.push_back(thread);
    else
      work_one(&team);
  }
  for (;; dovrik_platform_ui_poll()) {
    std::unique_lock hold(team.lock);
    // An interrupt doesn't end this wait; the work itself has to notice the flag. A count of 0 is
    // finished at once.
    if (team.finished.wait_until(hold, slice_end(), [&] { return team.done == count; })) break;
  }
  // A worker may still be releasing team.lock after the last count, so `team` must not go away
  // before the joins.
  for (const dovrik_thread_t thread : threads) dovrik_thread_join(thread, nullptr);
}

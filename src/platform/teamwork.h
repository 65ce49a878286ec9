// platform/teamwork.h — threads that take turns or work side by side, while whoever waits for them
// stays awake for keys and interrupts.
#pragma once

#include <cstddef>
#include <functional>
#include <mutex>

// Holds a lock for the rest of a scope.
class dovrik_turn_lock_t {
 public:
  explicit dovrik_turn_lock_t(std::timed_mutex& lock);
  // False when the thread was interrupted while it waited.
  explicit operator bool() const { return hold_.owns_lock(); }

 private:
  std::unique_lock<std::timed_mutex> hold_;
};

// Runs work(0) to work(count - 1), each on a thread of its own with the caller's interrupt flag,
// and returns when all are done.
void dovrik_side_by_side(size_t count, const std::function<void(size_t)>& work);

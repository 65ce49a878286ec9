// servers/server_threads.h — how the clients of servers deal with threads: callers take turns, and
// several servers are started or stopped side by side.
#pragma once

#include <cstddef>
#include <functional>
#include <mutex>

// Holds a client's lock for the rest of a scope.
class dovrik_servers_turn_t {
 public:
  explicit dovrik_servers_turn_t(std::timed_mutex& lock);
  // False when the thread was interrupted while it waited.
  explicit operator bool() const { return hold_.owns_lock(); }

 private:
  std::unique_lock<std::timed_mutex> hold_;
};

// Runs work(0) to work(count - 1), each on a thread of its own with the caller's interrupt flag,
// and returns when all are done.
void dovrik_servers_side_by_side(size_t count, const std::function<void(size_t)>& work);

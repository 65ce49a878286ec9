/*
 * Keeps two lists under one lock: addresses that have logged in, and the strangers' tries of the
 * last second. A caller asks admits() before it checks a password and hands the outcome to note(),
 * which puts an address on the first list or takes it off.
 */
#include "shell/mirror/login_guard.h"

#include <algorithm>

namespace {

constexpr int window_ms = 1000, all_tries = 4, own_tries = 2;
constexpr int wrong_max = 4;
constexpr size_t friends_max = 64;

}  // namespace

bool dovrik_login_guard_t::admits(std::string_view address, int64_t now_ms) {
  const std::lock_guard hold(lock_);
  const auto is_ours = [address](const auto& item) { return item.address == address; };
  if (std::any_of(friends_.begin(), friends_.end(), is_ours)) return true;
  // A try at 0 stops counting at 1000. Refused ones are never entered, so asking again doesn't
  // lengthen the wait.
  std::erase_if(tries_, [now_ms](const try_t& old) { return now_ms - old.ms >= window_ms; });
  if (tries_.size() >= all_tries ||
      std::count_if(tries_.begin(), tries_.end(), is_ours) >= own_tries)
    return false;
  tries_.push_back({std::string(address), now_ms});
  return true;
}

void dovrik_login_guard_t::note(std::string_view address, bool was_right) {
  const std::lock_guard hold(lock_);
  const auto found =
      std::find_if(friends_.begin(), friends_.end(),
                   [address](const friend_t& item) { return item.address == address; });
  if (found == friends_.end()) {
    if (!was_right) return;
    // The one that has been here longest makes room and counts as a stranger again.
    if (friends_.size() == friends_max) friends_.erase(friends_.begin());
    friends_.push_back({std::string(address)});
  } else if (was_right) {
    found->wrong = 0;
  } else if (++found->wrong == wrong_max) {
    friends_.erase(found);
  }
}

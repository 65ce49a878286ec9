// term/countdown.h — how long a question waits for the user.
#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/shim.h"

// Time during which the program was stopped does not count: nobody could answer then.
class dovrik_countdown_t {
 public:
  explicit dovrik_countdown_t(int ms) : left_ms_(ms) {}  // 0 or less: for ever

  bool is_on() const { return left_ms_ > 0; }
  void stop() { left_ms_ = 0; }
  int seconds() const { return int((left_ms_ + 999) / 1000); }
  // How long to sleep until something is due, at most `slice_ms`.
  int wait_ms(int slice_ms) const {
    return is_on() ? int(std::min<int64_t>(left_ms_, slice_ms)) : slice_ms;
  }
  // Call it several times a second. True once the time is up.
  bool tick() {
    constexpr int stopped_ms = 1000;
    const int64_t now = dovrik_platform_monotonic_ms(), passed = now - seen_ms_;
    seen_ms_ = now;
    if (!is_on() || passed >= stopped_ms) return false;
    left_ms_ -= passed;
    return !is_on();
  }

 private:
  int64_t left_ms_;
  int64_t seen_ms_ = dovrik_platform_monotonic_ms();
};

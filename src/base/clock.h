// base/clock.h — monotonic clock and deadlines.
#pragma once

#include <cstdint>
#include <ctime>

inline void dovrik_clock_now(struct timespec* ts) {
  clock_gettime(CLOCK_MONOTONIC, ts);
}

inline int64_t dovrik_clock_ns(const struct timespec& ts) {
  return int64_t{ts.tv_sec} * 1'000'000'000 + ts.tv_nsec;
}

// Sets *deadline to `ms` milliseconds from now.
inline void dovrik_deadline_set(struct timespec* deadline, long ms) {
  dovrik_clock_now(deadline);
  deadline->tv_sec += ms / 1000;
  deadline->tv_nsec += ms % 1000 * 1'000'000;
  if (deadline->tv_nsec > 999'999'999) {
    deadline->tv_sec++;
    deadline->tv_nsec -= 1'000'000'000;
  }
}

// Milliseconds left, 0 once the deadline has passed, -1 for NULL.
inline long dovrik_deadline_remaining_ms(const struct timespec* deadline) {
  if (!deadline) return -1;
  struct timespec now;
  dovrik_clock_now(&now);
  const long ms =
      (deadline->tv_sec - now.tv_sec) * 1000 + (deadline->tv_nsec - now.tv_nsec) / 1'000'000;
  return ms > 0 ? ms : 0;
}

#include "base/clock.h"

#include <initializer_list>

#include "selftest/tap.h"

int test_clock() {
  dovrik_test_plan(2);
  bool good = true;
  for (const long ms : {999L, 1000L, 5999L}) {
    struct timespec deadline;
    dovrik_deadline_set(&deadline, ms);
    const long left = dovrik_deadline_remaining_ms(&deadline);
    good = good && left > ms - 200 && left <= ms && deadline.tv_nsec < 1'000'000'000;
  }
  dovrik_test_ok(good, "deadlines ahead");
  struct timespec past;
  dovrik_clock_now(&past);
  past.tv_sec--;
  dovrik_test_ok(
      dovrik_deadline_remaining_ms(&past) == 0 && dovrik_deadline_remaining_ms(nullptr) == -1,
      "a deadline passed, and none");
  return dovrik_test_done();
}

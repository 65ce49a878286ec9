/*
 * Tests the periodic timer against real time. Atomic counters are raised on the timer's thread or
 * in a signal handler while the test polls them. One timer goes through refusal, start, change of
 * function, stop and restart, and a signal timer follows once it is freed.
 */
#include "platform/timer.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>

#include "platform/shim.h"
#include "selftest/tap.h"

namespace {

std::atomic<int> ticks, others, signals;

void count(void* counter) {
  ++*static_cast<std::atomic<int>*>(counter);
}

// The first call takes several periods.
void lag(void*) {
  if (ticks++ == 0) usleep(200'000);
}

template <class Condition>
bool soon(Condition holds) {
  // Gives up after 500 waits of 10 ms, about 5 seconds, and then looks once more.
  for (int i = 0; i < 500 && !holds(); i++) usleep(10'000);
  return holds();
}

}  // namespace

int test_timer() {
  dovrik_test_plan(8);
  dovrik_platform_timer_t* timer = dovrik_platform_timer_new();
  dovrik_test_ok(dovrik_platform_timer_start(timer, 0, count, &ticks) == -1 && errno == EINVAL,
                 "a period of 0 is refused");
  dovrik_platform_timer_start(timer, 10, count, &ticks);
  dovrik_test_ok(soon([] { return ticks >= 3; }) && dovrik_platform_timer_take_fired(timer),
                 "a timer keeps calling");
  dovrik_platform_timer_start(timer, 10, count, &others);
  dovrik_test_ok(soon([] { return others > 0; }), "a running timer takes a new function");
  dovrik_platform_timer_stop(timer);
  const int before = others;
  // Cleared after the stop, so that earlier ticks don't count as noise.
  dovrik_platform_timer_take_fired(timer);
  usleep(50'000);
  dovrik_test_ok(others == before && !dovrik_platform_timer_fired(timer),
                 "a stopped timer is silent");

  ticks = 0;
  const int64_t start = dovrik_platform_monotonic_ms();
  dovrik_platform_timer_start(timer, 20, lag, nullptr);
  // lag counts before it sleeps, so a count above 0 means that the long call is under way.
  soon([] { return ticks > 0; });
  dovrik_platform_timer_wait_idle(timer);
  dovrik_test_ok(dovrik_platform_monotonic_ms() - start >= 200, "a call that runs is waited for");
  soon([] { return ticks >= 3; });
  dovrik_platform_timer_stop(timer);
  // After 260 ms, (260 - 200) / 20 + 2 = 5 calls are allowed; making up for missed periods would
  // give about 13.
  const int64_t most = (dovrik_platform_monotonic_ms() - start - 200) / 20 + 2;
  dovrik_test_ok(ticks <= most, "missed periods are not made up for");
  dovrik_platform_timer_free(timer);

  dovrik_platform_signal_install(SIGUSR1, [](int) { signals++; });
  dovrik_platform_sigtimer_t* sigtimer = nullptr;
  dovrik_test_ok(dovrik_platform_timer_create(SIGUSR1, &sigtimer) == 0 &&
                     dovrik_platform_timer_arm(nullptr, 10) == -1,
                 "a signal timer is made");
  dovrik_platform_timer_arm(sigtimer, 10);
  dovrik_test_ok(soon([] { return signals >= 2; }), "it sends its signal periodically");
  dovrik_platform_timer_disarm(sigtimer);
  dovrik_platform_timer_destroy(sigtimer);
  // Restored after the timer's thread has ended, since the default action of SIGUSR1 ends the
  // process.
  dovrik_platform_signal_install(SIGUSR1, SIG_DFL);
  return dovrik_test_done();
}

#include "base/time.h"

#include <sys/time.h>

#include <csignal>
#include <cstring>

#include "base/io_interrupt.h"
#include "selftest/tap.h"

namespace {

// Sleeps 100 ms while a signal arrives every 20 ms; tells how long that took.
int64_t disturbed_sleep() {
  const int64_t start = dovrik_time_now_ms();
  struct itimerval every = {{0, 20'000}, {0, 20'000}};
  setitimer(ITIMER_REAL, &every, nullptr);
  dovrik_time_sleep_ms(100);
  every = {};
  setitimer(ITIMER_REAL, &every, nullptr);
  return dovrik_time_now_ms() - start;
}

}  // namespace

int test_time() {
  dovrik_test_plan(4);
  struct tm tm;
  char text[32];
  dovrik_time_gmtime(1700000000, &tm);
  dovrik_test_ok(dovrik_time_strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &tm) == 19 &&
                     strcmp(text, "2023-11-14 22:13:20") == 0 &&
                     dovrik_time_strftime(text, 4, "%Y-%m-%d", &tm) == 0 &&
                     dovrik_time_strftime(nullptr, 4, "%Y", &tm) == 0,
                 "calendar text, none when it does not fit");
  dovrik_time_localtime(1700000000, &tm);
  dovrik_test_ok(dovrik_time_mktime(&tm) == 1700000000 && !dovrik_time_localtime(0, nullptr),
                 "local time and back");

  struct sigaction ignore = {}, before;
  ignore.sa_handler = [](int) {};
  sigaction(SIGALRM, &ignore, &before);
  const int64_t full = disturbed_sleep();
  dovrik_test_ok(full >= 99, "signals do not cut a sleep short");
  int flag = 1;
  {
    dovrik_interrupt_scope_t bound(&flag);
    dovrik_test_ok(disturbed_sleep() < full, "an interrupt does");
  }
  sigaction(SIGALRM, &before, nullptr);
  return dovrik_test_done();
}

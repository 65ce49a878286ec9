#include "base/time.h"

#include <cerrno>

#include "base/io_interrupt.h"

time_t dovrik_time_now() {
  return time(nullptr);
}

int64_t dovrik_time_now_ms() {
  struct timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return int64_t{now.tv_sec} * 1000 + now.tv_nsec / 1'000'000;
}

struct tm* dovrik_time_localtime(time_t t, struct tm* out) {
  return out ? localtime_r(&t, out) : nullptr;
}

struct tm* dovrik_time_gmtime(time_t t, struct tm* out) {
  return out ? gmtime_r(&t, out) : nullptr;
}

size_t dovrik_time_strftime(char* buf, size_t size, const char* format, const struct tm* tm) {
  return buf && size > 0 && format && tm ? strftime(buf, size, format, tm) : 0;
}

time_t dovrik_time_mktime(struct tm* tm) {
  return tm ? mktime(tm) : -1;
}

void dovrik_time_sleep_ms(int ms) {
  if (ms < 1) return;
  struct timespec left = {ms / 1000, ms % 1000 * 1'000'000L};
  while (nanosleep(&left, &left) != 0 && errno == EINTR && !dovrik_is_interrupted()) {
  }
}

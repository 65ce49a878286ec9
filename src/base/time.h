// base/time.h — wall-clock and monotonic time, calendar conversion, interruptible sleep.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ctime>

time_t dovrik_time_now();      // seconds since the epoch
int64_t dovrik_time_now_ms();  // monotonic milliseconds, for measuring only

// Fill *out with local time or UTC and return it; NULL for a NULL `out` or a failed conversion.
struct tm* dovrik_time_localtime(time_t t, struct tm* out);
struct tm* dovrik_time_gmtime(time_t t, struct tm* out);

// strftime that returns 0 for NULL arguments and when the text does not fit.
size_t dovrik_time_strftime(char* buf, size_t size, const char* format, const struct tm* tm);

// Local calendar time to seconds since the epoch; -1 for NULL.
time_t dovrik_time_mktime(struct tm* tm);

// Sleeps `ms` milliseconds; ends early only when the calling thread's interrupt flag is set.
void dovrik_time_sleep_ms(int ms);

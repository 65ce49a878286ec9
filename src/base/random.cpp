#include "base/random.h"

#include <fcntl.h>
#include <sys/random.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdint>
#include <ctime>

namespace {

// Kernels and sandboxes without the system call still have the device.
bool read_device(uint8_t* p, size_t len) {
  const int fd = open("/dev/urandom", O_RDONLY | O_CLOEXEC);
  if (fd < 0) return false;
  while (len > 0) {
    const ssize_t n = read(fd, p, len);
    if (n < 0 && errno == EINTR) continue;
    if (n <= 0) break;
    p += n;
    len -= size_t(n);
  }
  close(fd);
  return len == 0;
}

// Differs from call to call and from process to process, no more than that.
uint64_t distinct_number() {
  static std::atomic<uint64_t> calls;
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  uint64_t x = uint64_t(now.tv_sec) * 1'000'000'000 + uint64_t(now.tv_nsec);
  x += (uint64_t(getpid()) << 40) + ++calls * 0x9e3779b97f4a7c15;
  x = (x ^ (x >> 30)) * 0xbf58476d1ce4e5b9;
  x = (x ^ (x >> 27)) * 0x94d049bb133111eb;
  return x ^ (x >> 31);
}

}  // namespace

int dovrik_random_strong(void* buf, size_t len) {
  if (!buf) return -1;
  auto* p = static_cast<uint8_t*>(buf);
  while (len > 0) {
    const ssize_t n = getrandom(p, len, 0);
    if (n < 0 && errno == EINTR) continue;
    if (n <= 0) return read_device(p, len) ? 0 : -5;
    p += n;
    len -= size_t(n);
  }
  return 0;
}

void dovrik_random_id_hex(char* out, size_t len) {
  if (!out) return;
  while (len > 0) {
    uint64_t bits;
    if (dovrik_random_strong(&bits, sizeof bits) != 0) bits = distinct_number();
    for (size_t n = std::min<size_t>(len, 16); n > 0; n--, len--, bits >>= 4)
      *out++ = "0123456789abcdef"[bits & 15];
  }
  *out = 0;
}

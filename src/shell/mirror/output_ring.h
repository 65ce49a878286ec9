// shell/mirror/output_ring.h — the last megabyte of a stream, for any number of readers on any
// threads. The writer never waits for them: who falls behind loses bytes.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <string>
#include <string_view>

class dovrik_output_ring_t {
 public:
  static constexpr size_t capacity = 1 << 20;

  // Dropped while closed. The stamp holds for these bytes, and comes with them.
  void feed(std::string_view bytes, uint64_t stamp);
  void set_closed(bool closed);

  uint64_t cursor_begin();  // the oldest place that is still there
  uint64_t cursor_end();

  // Takes up to `most` bytes of one stamp from the reader's place on. 1 with some, 0 after the
  // time-out, with the newest stamp, -1 when the ring is closed and read to its end.
  int drain(uint64_t* cursor, size_t most, int timeout_ms, std::string* out, uint64_t* stamp);

  uint64_t overrun_count();  // how often a reader was moved forward

 private:
  uint64_t oldest() const { return total_ > capacity ? total_ - capacity : 0; }

  std::mutex lock_;
  std::condition_variable moved_;
  std::string bytes_ = std::string(capacity, '\0');
  uint64_t total_ = 0, overruns_ = 0;
  struct stamp_t {
    uint64_t from, value;
  };
  std::deque<stamp_t> stamps_ = {{0, 0}};  // of the bytes that are still there
  bool closed_ = false;
};

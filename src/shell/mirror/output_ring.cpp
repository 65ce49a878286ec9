/*
 * Stores a stream in a fixed buffer where byte n of the stream lies at n % capacity, so places
 * only grow and each reader keeps its own cursor. feed() and set_closed() wake the readers that
 * wait in drain(). Beside the bytes runs a list of stamps, each with the place from which it
 * holds.
 */
#include "shell/mirror/output_ring.h"

#include <algorithm>
#include <cassert>
#include <chrono>
#include <iterator>

void dovrik_output_ring_t::feed(std::string_view bytes, uint64_t stamp) {
  const std::lock_guard hold(lock_);
  // Only a change is entered, at the place of its first byte. The first feed with a nonzero stamp
  // replaces the initial entry, as both begin at 0.
  if (stamps_.back().value != stamp) stamps_.push_back({total_, stamp});
  while (!closed_ && !bytes.empty()) {
    const size_t at = total_ % capacity, count = bytes.copy(&bytes_[at], capacity - at);
    bytes.remove_prefix(count);
    total_ += count;
  }
  while (stamps_.size() > 1 && stamps_[1].from <= oldest()) stamps_.pop_front();
  moved_.notify_all();
}

void dovrik_output_ring_t::set_closed(bool closed) {
  const std::lock_guard hold(lock_);
  closed_ = closed;
  moved_.notify_all();
}

uint64_t dovrik_output_ring_t::cursor_begin() {
  const std::lock_guard hold(lock_);
  return oldest();
}

uint64_t dovrik_output_ring_t::cursor_end() {
  const std::lock_guard hold(lock_);
  return total_;
}

int dovrik_output_ring_t::drain(uint64_t* cursor, size_t most, int timeout_ms, std::string* out,
                                uint64_t* stamp) {
  std::unique_lock hold(lock_);
  moved_.wait_for(hold, std::chrono::milliseconds(timeout_ms),
                  [&] { return closed_ || *cursor < total_; });
  assert(*cursor <= total_);
  *stamp = stamps_.back().value;
  if (*cursor == total_) return closed_ ? -1 : 0;
  overruns_ += *cursor < oldest();
  *cursor = std::max(*cursor, oldest());
  // One call never crosses into the next stamp, so that `stamp` holds for all of `out`.
  const auto next = std::find_if(stamps_.begin() + 1, stamps_.end(),
                                 [&](const stamp_t& s) { return s.from > *cursor; });
  *stamp = std::prev(next)->value;
  const uint64_t end = next == stamps_.end() ? total_ : next->from;
  const size_t at = *cursor % capacity, count = std::min<uint64_t>(most, end - *cursor);
  // This stops at the end of the buffer, and the rest follows from its start: 25 bytes with 10
  // left before the end come as 10 and 15.
  out->assign(bytes_, at, count);
  out->append(bytes_, 0, count - out->size());
  *cursor += count;
  return 1;
}

uint64_t dovrik_output_ring_t::overrun_count() {
  const std::lock_guard hold(lock_);
  return overruns_;
}

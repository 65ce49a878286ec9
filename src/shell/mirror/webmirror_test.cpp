/*
 * Checks the ring with two cursors that start at the same place: `early` reads along, while `slow`
 * is left behind by a flood of twice the capacity, then reads the stamped pieces and meets the end
 * after closing.
 */
#include "selftest/tap.h"
#include "shell/mirror/output_ring.h"

int test_webmirror() {
  dovrik_test_plan(4);
  dovrik_output_ring_t ring;
  constexpr size_t all = dovrik_output_ring_t::capacity;
  uint64_t early = ring.cursor_begin(), slow = early, stamp = 0;
  std::string got;
  const int idle = ring.drain(&early, all, 0, &got, &stamp);
  ring.feed("ab", 1);
  ring.feed("c", 1);
  dovrik_test_ok(idle == 0 && ring.drain(&early, all, 0, &got, &stamp) == 1 && got == "abc",
                 "what was fed comes in one piece");

  std::string flood;
  // Numbers in a row make the flood differ from place to place, so a tail cut at a wrong offset
  // would not compare equal as one repeated letter would.
  for (int i = 0; flood.size() < 2 * all; i++) flood += std::to_string(i);
  ring.feed(flood, 2);
  dovrik_test_ok(ring.drain(&slow, all, 0, &got, &stamp) == 1 &&
                     got == flood.substr(flood.size() - all) && ring.overrun_count() == 1,
                 "a slow reader goes on with the newest megabyte");

  ring.feed("la", 2);
  ring.feed("st", 3);
  ring.set_closed(true);
  ring.feed("lost", 3);
  bool right = ring.drain(&slow, all, 0, &got, &stamp) == 1 && got == "la" && stamp == 2;
  right &= ring.drain(&slow, all, 0, &got, &stamp) == 1 && got == "st" && stamp == 3;
  dovrik_test_ok(right, "each piece comes with its stamp, and closing loses none");
  dovrik_test_ok(ring.drain(&slow, all, 60000, &got, &stamp) == -1, "and ends the readers at once");
  return dovrik_test_done();
}

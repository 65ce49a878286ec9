#include "selftest/tap.h"
#include "shell/mirror/output_ring.h"

int test_webmirror() {
  dovrik_test_plan(4);
  dovrik_output_ring_t ring;
  constexpr size_t all = dovrik_output_ring_t::capacity;
  uint64_t early = ring.cursor_begin(), slow = early;
  std::string got;
  const int idle = ring.drain(&early, all, 0, &got);
  ring.feed("ab");
  ring.feed("c");
  dovrik_test_ok(idle == 0 && ring.drain(&early, all, 0, &got) == 1 && got == "abc",
                 "what was fed comes in one piece");

  std::string flood;
  for (int i = 0; flood.size() < 2 * all; i++) flood += std::to_string(i);
  ring.feed(flood);
  dovrik_test_ok(ring.drain(&slow, all, 0, &got) == 1 && got == flood.substr(flood.size() - all) &&
                     ring.overrun_count() == 1,
                 "a slow reader goes on with the newest megabyte");

  ring.feed("last");
  ring.set_closed(true);
  ring.feed("lost");
  dovrik_test_ok(ring.drain(&slow, all, 0, &got) == 1 && got == "last", "closing loses nothing");
  dovrik_test_ok(ring.drain(&slow, all, 60000, &got) == -1, "and ends the readers at once");
  return dovrik_test_done();
}

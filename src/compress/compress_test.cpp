/*
 * Checks what sources and sinks keep to whatever the codec: peeked bytes are not lost, limits are
 * exact, errors and interrupts come through. A reader that does nothing but peek takes the codec's
 * place, so the shared checks run on plain text.
 */
#include "compress/compress.h"

#include <fcntl.h>
#include <unistd.h>

#include "compress/codec_checks_testing.h"

using namespace dovrik_codec_testing;

namespace {

dovrik_source_t* peeked(dovrik_arena_t* arena, dovrik_source_t* in) {
  return dovrik_source_peek(arena, in, 4);
}

}  // namespace

int test_compress() {
  static constexpr case_t peeks[] = {
      {"peeking loses nothing", "'abcdefg'", 0, "abcdefg"},
      {"peeking at less than asked for", "'ab'", 0, "ab"},
  };
  check_cases(peeked, peeks);

  dovrik_arena_scope_t arena;
  pieces_t drops("abcdefg", 1);
  dovrik_source_t* head = peeked(arena, &drops);
  dovrik_test_ok(dovrik_source_fill(head) == 1 && head->at_hand() == 4 && head->position() == 0,
                 "peeking joins small pieces");

  dovrik_test_ok(decode(peeked, "abcdefg", 2, 7).rc == 0 &&
                     decode(peeked, "abcdefg", 2, 6).rc == DOVRIK_ERR_COMPRESS_LIMIT,
                 "a limit is exact");

  // Writing to /dev/full gives ENOSPC. As the descriptor is write-only, reading from it gives
  // EBADF.
  const int full = open("/dev/full", O_WRONLY | O_CLOEXEC);
  dovrik_source_t text = dovrik_source_from_memory("abc", 3);
  dovrik_sink_t* sink = dovrik_sink_to_fd(arena, full);
  dovrik_test_ok(dovrik_source_pump(&text, sink) == -ENOSPC && dovrik_sink_finish(sink) == -ENOSPC,
                 "a failed write stays");
  dovrik_sink_t nowhere = dovrik_sink_to_nowhere();
  dovrik_test_ok(dovrik_source_pump(dovrik_source_from_fd(arena, full), &nowhere) == -EBADF,
                 "a failed read is not the end of the data");
  close(full);

  int flag = 1;
  // The scope lasts until the function returns, so a check of a source added below would be
  // interrupted too.
  const dovrik_interrupt_scope_t interrupted(&flag);
  dovrik_test_ok(decode(peeked, "abc").rc == -EINTR, "an interrupt stops a source");
  return dovrik_test_done();
}

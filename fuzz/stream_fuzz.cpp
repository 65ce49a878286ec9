// The events of a stream don't depend on the pieces that it arrives in.
#include "api/stream.h"
#include "base/arena.h"
#include "fuzz.h"

static std::string events(std::string_view input, size_t piece) {
  const dovrik_arena_scope_t arena;
  std::string all;
  const auto collect = [](const dovrik_stream_event_t* event, void* user) {
    // The NUL marks where an event ends; without it "ab", "c" and "a", "bc" would compare as
    // equal.
    static_cast<std::string*>(user)->append(event->data, event->length).push_back('\0');
    return 0;
  };
  dovrik_stream_t* stream = dovrik_stream_new(arena, collect, &all, 0, 0);
  // An empty input makes the piece 0 as well, but then the loop doesn't start.
  for (size_t at = 0; at < input.size(); at += piece)
    dovrik_stream_feed(stream, input.data() + at, std::min(piece, input.size() - at));
  // The blank line is for an event that the input leaves open at its end.
  dovrik_stream_feed(stream, "\n\n", 2);
  return all;
}

DOVRIK_FUZZ(input) {
  dovrik_fuzz_require(events(input, 1) == events(input, input.size()));
}

/*
 * Runs small streams through the cutter with a limit of 8 bytes and compares the messages, written
 * as one string, with a table. Each stream is fed once byte by byte and once whole, and both ways
 * must give the same.
 */
#include "servers/rpc_frames.h"

#include "selftest/tap.h"

namespace {

// The messages with "|" behind each; "!" for one that is too large, "?" for a broken stream.
std::string cut(dovrik_rpc_framing_t framing, std::string_view input, size_t piece) {
  dovrik_rpc_frames_t frames(framing, 8);
  std::string all;
  for (size_t at = 0; at < input.size(); at += piece) {
    frames.feed(input.substr(at, piece));
    std::string_view body;
    // The loop ends on DOVRIK_FRAME_NONE because that is 0.
    while (const dovrik_rpc_frame_t frame = frames.next(&body)) {
      // A broken stream would report the same for ever, so the loop must be left.
      if (frame == DOVRIK_FRAME_BROKEN) return all + "?";
      all.append(frame == DOVRIK_FRAME_MESSAGE ? body : "!").append("|");
    }
  }
  return all;
}

}  // namespace

int test_rpc_frames() {
  // "12345678" is exactly at the limit and passes. An empty line is a message too, hence "a||".
  // The body of four bytes that looks like the end of a header must come out as a body.
  static constexpr struct {
    const char* name;
    dovrik_rpc_framing_t framing;
    std::string_view input, messages;
  } cases[] = {
      {"lines, the last unfinished", DOVRIK_RPC_LINES, "a\n\n12345678\nb", "a||12345678|"},
      {"a long line costs only itself", DOVRIK_RPC_LINES, "a\n123456789012345678901\nb\n",
       "a|!|b|"},
      {"headers in any case and number", DOVRIK_RPC_HEADERS,
       "content-length:\t2\r\nContent-Type: x\r\n\r\nabContent-Length: 4\r\n\r\n\r\n\r\n",
       "ab|\r\n\r\n|"},
      {"a long body costs only itself", DOVRIK_RPC_HEADERS,
       "Content-Length: 9\r\n\r\n123456789Content-Length: 1\r\n\r\nx", "!|x|"},
      {"a blank before the colon", DOVRIK_RPC_HEADERS, "Content-Length : 1\r\n\r\nx", "?"},
      {"a length beyond 64 bits", DOVRIK_RPC_HEADERS,
       "Content-Length: 18446744073709551617\r\n\r\nx", "?"},
  };
  dovrik_test_plan(std::size(cases));
  for (const auto& c : cases)
    dovrik_test_ok(
        cut(c.framing, c.input, 1) == c.messages && cut(c.framing, c.input, 999) == c.messages,
        c.name);
  return dovrik_test_done();
}

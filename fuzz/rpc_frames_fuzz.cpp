// In both framings the messages don't depend on the pieces that they arrive in; and whatever a
// server asks, our answer is JSON.
#include "fuzz.h"
#include "servers/rpc_frames.h"
#include "servers/rpc_message.h"

static std::string messages(dovrik_rpc_framing_t framing, std::string_view input, size_t piece) {
  dovrik_rpc_frames_t frames(framing, 200);
  dovrik_rpc_reply_t reply;
  std::string all;
  for (size_t at = 0; at < input.size(); at += piece) {
    frames.feed(input.substr(at, piece));
    std::string_view body;
    while (const dovrik_rpc_frame_t frame = frames.next(&body)) {
      all += char(frame);
      if (frame == DOVRIK_FRAME_BROKEN) return all;
      if (frame != DOVRIK_FRAME_MESSAGE) continue;
      all += body;
      if (dovrik_rpc_parse(body, 1, &reply) == DOVRIK_RPC_REQUEST)
        dovrik_fuzz_require(dovrik_json_is_valid(dovrik_rpc_answer_text(reply.message)));
    }
  }
  return all;
}

DOVRIK_FUZZ(input) {
  for (const dovrik_rpc_framing_t framing : {DOVRIK_RPC_LINES, DOVRIK_RPC_HEADERS})
    dovrik_fuzz_require(messages(framing, input, 1) == messages(framing, input, input.size()));
}

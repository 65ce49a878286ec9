// A message, its text, and its names back onto the wire.
#include <algorithm>

#include "dns/dns_format.h"
#include "fuzz.h"

// A message that parses is written out as text, which must be printable ASCII, newlines and tabs
// whatever bytes it held. Each question's name must also survive encoding and decoding unchanged.
DOVRIK_FUZZ(input) {
  dovrik_dns_msg_t msg;
  if (dovrik_dns_message_parse(std::string(input), true, &msg) != 0) return;
  const std::string text = dovrik_dns_format_dig(msg, {});
  dovrik_fuzz_require(std::all_of(text.begin(), text.end(), [](char c) {
    return (c >= ' ' && c <= '~') || c == '\n' || c == '\t';
  }));
  for (const dovrik_dns_question_t& question : msg.questions) {
    std::string again;
    dovrik_dns_name_decode(dovrik_dns_name_encode(question.name), 0, &again, nullptr);
    dovrik_fuzz_require(again == question.name);
  }
}

// Random conversations through every way of compacting them: what is stored stays a sequence that
// servers take, and the prompt of the running turn stays in it.
#include <cstring>
#include <vector>

#include "agent/compact/compaction.h"
#include "api/api.h"
#include "base/arena.h"
#include "base/utf8.h"
#include "fuzz.h"
#include "state/context.h"
#include "state/session.h"

namespace {

// The first two input bytes set the context window and the compaction threshold. Each further pair
// is one step: its first byte picks an operation on the session's context, its second the size.
// After each step check() exports the context and compares it with what is stored. It finds the
// prompt through compactor.prompt, so that index has to stay right while messages are replaced or
// dropped.
constexpr char prompt[] = "the prompt";

// The size grows with the square of length: 16 asks for 32 bytes and gets two copies, 44 bytes,
// while 0 to 2 give an empty text. The two-byte é lets check() notice a cut within a character.
std::string text_of(size_t length) {
  std::string text;
  while (text.size() < length * length / 8) text += "é word\n### Objective\n";
  return text;
}

// Adds one assistant message and then a result for each of its calls, matched by id. Without calls
// it is a plain text answer. serial runs on through the whole input, so no id comes twice.
void add_round(dovrik_context_t* context, size_t calls, size_t size, size_t* serial) {
  std::vector<std::string> ids;
  std::vector<dovrik_api_tool_call_t> made;
  // Sizes that are multiples of 7 give an empty argument; 13 gives 13 * 6 = 78 letters.
  std::string name = "tool", arguments = "{\"x\":\"" + std::string(size * (size % 7), 'x') + "\"}";
  for (size_t i = 0; i < calls; i++) ids.push_back(std::to_string(++*serial));
  // A second loop, because push_back may move the strings in ids and would leave earlier id.data()
  // pointers dangling.
  for (std::string& id : ids) made.push_back({id.data(), name.data(), arguments.data()});
  const std::string text = text_of(size);
  const dovrik_api_message_t answer = {.role = DOVRIK_API_ROLE_ASSISTANT,
                                       .content = calls ? nullptr : text.c_str(),
                                       .tool_calls = made.data(),
                                       .tool_call_count = calls,
                                       .echo = size % 2 ? text.c_str() : nullptr};
  dovrik_context_add(context, &answer);
  for (const std::string& id : ids) {
    const dovrik_api_message_t result = {
        .role = DOVRIK_API_ROLE_TOOL, .content = text.c_str(), .tool_call_id = id.c_str()};
    dovrik_context_add(context, &result);
  }
}

// The export mends a broken sequence by adding or leaving out messages: it must have nothing to do.
void check(const dovrik_compactor_t& compactor) {
  const dovrik_arena_scope_t arena;
  size_t count;
  const auto* messages = dovrik_context_export_messages(compactor.context, arena, &count);
  dovrik_fuzz_require(count == dovrik_context_message_count(compactor.context));
  for (size_t i = 0; i < count; i++)
    dovrik_fuzz_require(dovrik_utf8_valid(messages[i].content ?: "") &&
                        strcmp(messages[i].content ?: "", "[no result]") != 0);
  dovrik_fuzz_require(compactor.prompt < count &&
                      strcmp(messages[compactor.prompt].content, prompt) == 0);
}

void step(dovrik_compactor_t* compactor, uint8_t what, uint8_t size, size_t* serial) {
  dovrik_context_t* context = compactor->context;
  const std::string text = text_of(size);
  const dovrik_api_part_t image = {.kind = DOVRIK_API_PART_IMAGE_URL, .url = "data:,"};
  const dovrik_api_message_t attached = {
      .role = DOVRIK_API_ROLE_USER, .parts = &image, .part_count = 1};
  switch (what % 12) {
    case 0:
      dovrik_context_add_user(context, text.c_str());
      break;
    case 1:
      dovrik_context_add(context, &attached);
      break;
    case 2:
      dovrik_context_collapse(context, text.c_str());
      break;
    case 3:
      dovrik_context_compact_preserve_tail(context, text.c_str(), size * 8);
      break;
    case 4:
      dovrik_context_compact_3zone(context, nullptr, size * 8);
      break;
    case 5:
    case 6:
      dovrik_compact_check(compactor, static_cast<dovrik_compact_occasion_t>(size % 4));
      break;
    default:
      // The values 7 to 11 land here, and the quotient gives the calls: 32 is 8 in the switch and
      // makes 2 calls.
      add_round(context, what / 12 % 4, size, serial);
  }
}

}  // namespace

DOVRIK_FUZZ(input) {
  if (input.size() < 2 || input.size() > 200) return;
  setenv("HOME", "/dev/null", 1);  // no result store
  dovrik_session_t* session = dovrik_session_alloc(nullptr);
  dovrik_api_config_t api = {.model = "none"};
  dovrik_harness_config_t config;
  dovrik_harness_config_init(&config);
  config.api = &api;
  // Stays within 1 to 99: a byte of 98 gives 99, and 99 gives 1 again.
  config.compact.threshold = 1 + static_cast<uint8_t>(input[1]) % 99;
  // From 256 up to 256 + 64 * 255 = 16576, small enough for a few rounds to fill.
  dovrik_context_set_window(session->context, 256 + 64 * static_cast<uint8_t>(input[0]));
  {
    dovrik_compactor_t compactor(session, &config);
    dovrik_context_upkeep(session->context)->failed_summaries = 3;  // no model is asked
    dovrik_context_add_user(session->context, prompt);
    compactor.prompt = 0;
    size_t serial = 0;
    for (size_t i = 2; i + 1 < input.size(); i += 2) {
      step(&compactor, static_cast<uint8_t>(input[i]), static_cast<uint8_t>(input[i + 1]), &serial);
      check(compactor);
    }
  }
  // The inner block has already destroyed the compactor, which was built on this session.
  dovrik_session_free(session);
}

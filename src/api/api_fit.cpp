/*
 * Rewrites the messages and options of a request to suit the server it goes to. The set of things
 * that server refuses is looked up once and steers everything else. Messages pass one by one, in
 * order, through a fitter that collects them in a vector and at the end copies them into the
 * arena. The order matters, because an answer with tool calls decides how the results after it are
 * written: unchanged, with new ids, or as plain text from the user. The caller's request is not
 * changed.
 */
#include "api/api_fit.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <vector>

#include "api/api_capability.h"
#include "api/api_peer.h"
#include "base/arena.h"
#include "base/fnv1a.h"
#include "base/strutils.h"

namespace {

using message_t = dovrik_api_message_t;

// --- Calls that another server's model made ---

// Some servers take ids of nine letters and digits only, and none takes any id.
char* plain_id(const char* id, dovrik_arena_t* arena) {
  // The id depends on nothing but the old one, so a call and its result, converted separately,
  // still match. The digits come out lowest first: a hash of 37 would give "110000000". The tenth
  // byte of text stays zero and ends the string.
  uint64_t hash = dovrik_fnv1a64(DOVRIK_FNV1A64_BASIS, id, strlen(id));
  char text[10] = "";
  for (char* c = text; c < text + 9; c++, hash /= 36)
    *c = "0123456789abcdefghijklmnopqrstuvwxyz"[hash % 36];
  return dovrik_arena_strdup(arena, text);
}

bool is_blank(const char* echo) {
  // Blank is also an object whose last member is an empty string: {"a":""} is, {"a":"b"} is not.
  return !dovrik_is_set(echo) || std::string_view(echo).ends_with(R"(":""})");
}

// Holds the state between messages: the output so far and the round of calls that results refer
// to. It keeps a reference to peer, which must outlive it.
class fitter_t {
 public:
  fitter_t(const std::string& peer, unsigned refuses, dovrik_arena_t* arena)
      : peer_(peer), refuses_(refuses), arena_(arena) {}

  void add(const message_t& given) {
    // A copy, as the steps below change roles, ids and pointers. It is shallow: arrays behind it
    // still belong to the request.
    message_t message = given;
    if (message.role == DOVRIK_API_ROLE_ASSISTANT) return add_answer(message);
    if (message.role == DOVRIK_API_ROLE_TOOL) return add_result(message);
    const bool system =
        message.role == DOVRIK_API_ROLE_SYSTEM || message.role == DOVRIK_API_ROLE_DEVELOPER;
    // Changing the role before the next test sends the message through add_user, so it merges with
    // its neighbours like any question.
    if (system && (refuses_ & DOVRIK_API_REFUSES_SYSTEM)) message.role = DOVRIK_API_ROLE_USER;
    if (message.role == DOVRIK_API_ROLE_USER) return add_user(message);
    out_.push_back(message);
  }

  dovrik_api_message_t* finish(size_t* count) {
    // Without memory the result is NULL with a count of 0, so that nobody walks a missing array.
    auto* messages = dovrik_arena_array<message_t>(arena_, out_.size());
    if (messages) std::copy(out_.begin(), out_.end(), messages);
    *count = messages ? out_.size() : 0;
    return messages;
  }

 private:
  void add_answer(message_t& message) {
    // Forgets the previous round first, or results after this answer would be treated by the rules
    // of an older one.
    round_ = {};
    if (message.tool_call_count == 0) {
      message.echo = nullptr;
      out_.push_back(message);
      return;
    }
    const bool own = message.origin && message.origin == peer_;
    const bool returns = own && !(refuses_ & DOVRIK_API_REFUSES_ECHO);
    // The last value first says only that the calls would go out without an echo, because the
    // server may not get it or there is none.
    round_ = {message.tool_calls, message.tool_call_count, !own, !returns || !has_echo(message)};
    // Bare calls become words only where the server refuses them; elsewhere they stay calls.
    round_.in_words &= (refuses_ & DOVRIK_API_REFUSES_BARE_CALLS) != 0;
    if (round_.in_words) {
      // The calls vanish here, but round_ still points to them for the results to come. An answer
      // that had nothing but calls leaves no message at all.
      message = {.role = message.role, .content = message.content};
      if (dovrik_is_set(message.content)) out_.push_back(message);
      return;
    }
    if (!returns) strip(&message, own);
    out_.push_back(message);
  }

  // One echo is enough, on the message or on any of its calls. A blank one on the message doesn't
  // count where the server refuses those.
  bool has_echo(const message_t& message) const {
    const bool blank_counts = !(refuses_ & DOVRIK_API_REFUSES_BLANK_ECHO);
    if (message.echo && (blank_counts || !is_blank(message.echo))) return true;
    return std::any_of(message.tool_calls, message.tool_calls + message.tool_call_count,
                       [](const auto& call) { return call.echo; });
  }

  void strip(message_t* message, bool own) {
    message->echo = nullptr;
    // The calls are changed in a copy, since the array belongs to the caller's request.
    auto* calls = dovrik_arena_array<dovrik_api_tool_call_t>(arena_, message->tool_call_count);
    if (!calls) return;
    std::copy_n(message->tool_calls, message->tool_call_count, calls);
    for (size_t i = 0; i < message->tool_call_count; i++) {
      calls[i].echo = nullptr;
      // The server knows the ids that its own model made, so those stay; add_result makes the same
      // distinction.
      if (!own && calls[i].id) calls[i].id = plain_id(calls[i].id, arena_);
    }
    message->tool_calls = calls;
  }

  void add_result(message_t& message) {
    if (round_.in_words) return tell(message);
    if (round_.foreign && message.tool_call_id)
      message.tool_call_id = plain_id(message.tool_call_id, arena_);
    out_.push_back(message);
  }

  void tell(const message_t& result) {
    const auto* end = round_.calls + round_.count;
    const auto* call = std::find_if(round_.calls, end, [&result](const auto& c) {
      // A missing id equals an empty one, on both sides.
      return strcmp(c.id ?: "", result.tool_call_id ?: "") == 0;
    });
    // A result whose call is not in the round is dropped, as there is no name to tell it by.
    if (call == end) return;
    const char* text = dovrik_arena_sprintf(arena_, "[result of %s %s]\n%s", call->name ?: "",
                                            call->arguments ?: "{}", result.content ?: "");
    if (text) add_user({.role = DOVRIK_API_ROLE_USER, .content = text});
  }

  // --- Turns ---

  // Some models are only asked when user and assistant take turns. But an interrupted question and
  // the next one, or a note and attached files, stand side by side in the conversation, and any of
  // them may follow the results of calls without an answer between.
  void add_user(const message_t& message) {
    // last points into out_, and push_back may move the elements, so it is not used after one.
    message_t* last = out_.empty() ? nullptr : &out_.back();
    if (last && last->role == message.role && append(last, message)) return;
    if (last && last->role == DOVRIK_API_ROLE_TOOL)
      out_.push_back({.role = DOVRIK_API_ROLE_ASSISTANT, .content = "(waiting)"});
    out_.push_back(message);
  }

  // Returns how many parts it wrote. A message without parts becomes a single text part, even when
  // its text is empty.
  static size_t put_parts(const message_t& message, dovrik_api_part_t* out) {
    std::copy_n(message.parts, message.part_count, out);
    if (message.part_count > 0) return message.part_count;
    out[0] = {.kind = DOVRIK_API_PART_TEXT, .text = message.content ?: ""};
    return 1;
  }

  // False without memory, with `first` as it was.
  bool append(message_t* first, const message_t& second) {
    if (first->part_count == 0 && second.part_count == 0) {
      const char* text =
          dovrik_arena_sprintf(arena_, "%s\n\n%s", first->content ?: "", second.content ?: "");
      if (text) first->content = text;
      return text;
    }
    // The one extra place is for a message that has only text, and at most one of the two is such
    // here. Text followed by two pictures needs 0 + 2 + 1 = 3 places. All memory is taken before
    // first changes.
    auto* parts =
        dovrik_arena_array<dovrik_api_part_t>(arena_, first->part_count + second.part_count + 1);
    if (!parts) return false;
    const size_t count = put_parts(*first, parts);
    first->part_count = count + put_parts(second, parts + count);
    first->parts = parts;
    first->content = nullptr;
    return true;
  }

  struct round_t {
    const dovrik_api_tool_call_t* calls = nullptr;
    size_t count = 0;
    bool foreign = false, in_words = false;
  };

  const std::string& peer_;
  unsigned refuses_;
  dovrik_arena_t* arena_;
  std::vector<message_t> out_;
  round_t round_ = {};  // the calls whose results come next
};

// Models that don't think answer the wish for encrypted reasoning with an error.
bool may_think(const dovrik_api_config_t* config) {
  // The names may stand anywhere in the model's name: "my-gpt-4o" is ruled out, while an unknown
  // or missing name passes.
  const std::string_view model = config->model ?: "";
  return model.find("gpt-4") == model.npos && model.find("gpt-3") == model.npos;
}

}  // namespace

dovrik_api_request_t dovrik_api_fit(const dovrik_api_config_t* config, const std::string& peer,
                                    const dovrik_api_request_t& request, dovrik_arena_t* arena) {
  const unsigned refuses = dovrik_api_peer_refuses(peer);
  dovrik_api_request_t fitted = request;
  fitter_t fitter(peer, refuses, arena);
  for (size_t i = 0; i < request.message_count; i++) fitter.add(request.messages[i]);
  // Replaces both the pointer and the count, which can differ from the request's because messages
  // merge, vanish or are added.
  fitted.messages = fitter.finish(&fitted.message_count);
  // These flags are only ever switched on, so a wish the caller had already set stays.
  fitted.no_stream_options |= (refuses & DOVRIK_API_REFUSES_USAGE) != 0;
  fitted.omit_tool_choice |= (refuses & DOVRIK_API_REFUSES_TOOL_CHOICE) != 0;
  if (refuses & DOVRIK_API_REFUSES_PARALLEL) fitted.parallel_tool_calls = 0;
  // Moves the limit to the newer field unless that is already set: with max_tokens 800, a 0
  // becomes 800 and a 500 stays.
  if ((refuses & DOVRIK_API_REFUSES_OLD_LIMIT) && fitted.max_completion_tokens <= 0)
    fitted.max_completion_tokens = fitted.max_tokens;
  fitted.no_encrypted_reasoning |=
      (refuses & DOVRIK_API_REFUSES_ENCRYPTED) != 0 || !may_think(config);
  return fitted;
}

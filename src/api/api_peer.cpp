/*
 * Remembers for each peer, under one lock for the whole process, a set of refusal bits and the
 * largest token count answered. After a refusal, dovrik_api_peer_learn reduces the body to its
 * texts, compares these and the request with a table of lessons, and sets the bit of the first
 * that fits. A true result means that the request is worth building again, with the new bits from
 * dovrik_api_peer_refuses. Peers are told apart by the string that dovrik_api_peer_name builds, so
 * every call about one peer must pass the same string.
 */
#include "api/api_peer.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <unordered_map>

#include "api/api.h"
#include "api/api_error.h"
#include "base/arena.h"
#include "base/json.h"
#include "base/url_escape.h"
#include "term/foreign_text.h"
#include "term/output.h"

namespace {

struct peer_t {
  unsigned refuses = 0;
  int largest = 0;
};

std::mutex g_lock;
// Call with g_lock held, and use the reference only while it is held. An unknown name gets an
// empty entry. The map is never freed, so it stays usable while static objects are destroyed at
// exit.
peer_t& peer_locked(const std::string& name) {
  static auto* const peers = new std::unordered_map<std::string, peer_t>;
  return (*peers)[name];
}

// Rows may share their words: the first refusal with "passed back" teaches BARE_CALLS, and a
// second one, with that bit known, falls through to BLANK_ECHO.
struct lesson_t {
  const char* says;    // in the refusal
  const char* member;  // of the request that it is about
  unsigned refuses;
  // Null where the lesson is learned in silence.
  const char* told;  // and how to spare it, where dovrik_api_hint knows
};

// Members that another server sent never reach this one: what it refuses of them is its own.
constexpr char own_reasoning[] = "its own reasoning back; it is left out";
constexpr char needs_reasoning[] =
    "calls of tools without the reasoning behind them; those of other models go in words";

// The first that fits and is new holds.
constexpr lesson_t lessons[] = {
    {"stream_options", "stream_options", DOVRIK_API_REFUSES_USAGE,
     "stream_options, so it counts no tokens"},
    {"max_completion_tokens", "max_tokens", DOVRIK_API_REFUSES_OLD_LIMIT,
     "max_tokens; it gets max_completion_tokens"},
    {"parallel_tool_calls", "parallel_tool_calls", DOVRIK_API_REFUSES_PARALLEL,
     "parallel_tool_calls"},
    {"tool_choice", "tool_choice", DOVRIK_API_REFUSES_TOOL_CHOICE, "tool_choice"},
    {"encrypted content is not supported", "include", DOVRIK_API_REFUSES_ENCRYPTED, nullptr},
    {"'include'", "include", DOVRIK_API_REFUSES_ENCRYPTED, nullptr},
    {"system role not supported", "messages", DOVRIK_API_REFUSES_SYSTEM,
     "a system message; the first question holds it"},
    {"passed back", "tool_calls", DOVRIK_API_REFUSES_BARE_CALLS, needs_reasoning},
    {"missing reasoning_content", "tool_calls", DOVRIK_API_REFUSES_BARE_CALLS, needs_reasoning},
    {"missing a thought_signature", "tool_calls", DOVRIK_API_REFUSES_BARE_CALLS, needs_reasoning},
    {"passed back", "tool_calls", DOVRIK_API_REFUSES_BLANK_ECHO, nullptr},
    {"missing reasoning_content", "tool_calls", DOVRIK_API_REFUSES_BLANK_ECHO, nullptr},
    {"reasoning_content", "reasoning_content", DOVRIK_API_REFUSES_ECHO, own_reasoning},
    {"reasoning_details", "reasoning_details", DOVRIK_API_REFUSES_ECHO, own_reasoning},
    {"reasoning", "reasoning", DOVRIK_API_REFUSES_ECHO, own_reasoning},
    {"thinking", "thinking", DOVRIK_API_REFUSES_ECHO, own_reasoning},
    {"encrypted", "encrypted_content", DOVRIK_API_REFUSES_ECHO, own_reasoning},
    {"item", "encrypted_content", DOVRIK_API_REFUSES_ECHO, own_reasoning},
    {"extra_content", "extra_content", DOVRIK_API_REFUSES_ECHO, own_reasoning},
    {"thought_signature", "thought_signature", DOVRIK_API_REFUSES_ECHO, own_reasoning},
};

// All texts of the refusal but those that repeat what was sent.
void collect(const dovrik_json_t* node, std::string* text) {
  // The space keeps neighbouring texts apart, since names() looks for whole words. Keys are not
  // collected, only values.
  if (node->type == DOVRIK_JSON_STRING) text->append(" ").append(node->string.bytes);
  if (node->type == DOVRIK_JSON_ARRAY)
    for (size_t i = 0; i < node->array.count; i++) collect(&node->array.items[i], text);
  if (node->type == DOVRIK_JSON_OBJECT)
    for (size_t i = 0; i < node->object.count; i++)
      if (strcmp(node->object.members[i].key, "input") != 0)
        collect(&node->object.members[i].value, text);
}

// A body that is not JSON, or holds no text, is searched as it came, so plain-text refusals teach
// as well.
std::string words_of(std::string_view refusal) {
  const dovrik_arena_scope_t arena;
  dovrik_json_t* root;
  std::string text;
  if (arena && dovrik_json_parse(refusal, arena, &root) == 0) collect(root, &text);
  return text.empty() ? std::string(refusal) : text;
}

// As a whole word: "reasoning" is not "reasoning.effort".
bool names(const std::string& words, const char* what) {
  const auto goes_on = [](char c) { return isalnum(static_cast<unsigned char>(c)) || c == '_'; };
  for (const char* at = words.c_str(); (at = strcasestr(at, what)); at++) {
    const char* end = at + strlen(what);
    // For "reasoning", the text "reasoning.effort" fails because a letter follows the dot, while
    // "reasoning." at the end of a sentence fits.
    if ((at == words.c_str() || !goes_on(at[-1])) && !goes_on(*end) &&
        !(*end == '.' && goes_on(end[1])))
      return true;
  }
  return false;
}

// Searches the raw text at any depth, with no blank before the colon. JSON quoted inside a string
// does not match, as its closing quote has a backslash before it.
bool has_member(std::string_view request, const char* name) {
  return request.find('"' + std::string(name) + "\":") != request.npos;
}

}  // namespace

std::string dovrik_api_shown_url(std::string_view url) {
  return dovrik_text_filtered(dovrik_url_shown(url), false);
}

std::string dovrik_api_peer_name(const dovrik_api_config_t* config) {
  std::string name = dovrik_api_shown_url(config->api_base ?: "");
  name.resize(name.find_last_not_of('/') + 1);
  // The same model is learned separately for each mode, since what one refuses the other may take.
  return name + (config->api_mode == 1 ? "/responses " : " ") + (config->model ?: "");
}

unsigned dovrik_api_peer_refuses(const std::string& peer) {
  const std::lock_guard lock(g_lock);
  return peer_locked(peer).refuses;
}

bool dovrik_api_peer_learn(const std::string& peer, std::string_view refusal,
                           std::string_view request) {
  const std::string words = words_of(refusal);
  // This takes and releases g_lock itself; the mutex is not recursive, so the lock must not be
  // held here.
  const unsigned known = dovrik_api_peer_refuses(peer);
  for (const lesson_t& lesson : lessons) {
    if ((known & lesson.refuses) || !names(words, lesson.says) ||
        !has_member(request, lesson.member))
      continue;
    {
      // Held for the update only, not while printing.
      const std::lock_guard lock(g_lock);
      peer_locked(peer).refuses |= lesson.refuses;
    }
    if (lesson.told) dovrik_out_printf(stderr, "[api] The server refuses %s.\n", lesson.told);
    const bool is_setting = strcmp(lesson.says, lesson.member) == 0;
    const char* hint =
        is_setting ? dovrik_api_hint(DOVRIK_ERR_API_INVALID_REQUEST, lesson.member) : nullptr;
    if (const char* line = strstr(hint ?: "", "write \""))
      dovrik_out_printf(stderr, "  hint: To spare the first attempt at every start, %s.\n", line);
    // One lesson for each refusal. Bits are never cleared, so a caller that retries on true runs
    // out of lessons in the end.
    return true;
  }
  return false;
}

void dovrik_api_peer_answered(const std::string& peer, int tokens) {
  const std::lock_guard lock(g_lock);
  int& largest = peer_locked(peer).largest;
  // A smaller answer later does not lower the mark.
  largest = std::max(largest, tokens);
}

int dovrik_api_peer_largest(const std::string& peer) {
  const std::lock_guard lock(g_lock);
  return peer_locked(peer).largest;
}

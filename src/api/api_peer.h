// api/api_peer.h — what the program has learned, while it runs, of one model at one server: what it
// refuses in a request, and how large a request it takes. Safe from any thread.
#pragma once

#include <string>
#include <string_view>

struct dovrik_api_config_t;
struct dovrik_api_reply_t;

// What servers refuse, though others take it or want it.
enum dovrik_api_refused_t : unsigned {
  DOVRIK_API_REFUSES_USAGE = 1 << 0,        // stream_options
  DOVRIK_API_REFUSES_TOOL_CHOICE = 1 << 1,  // tool_choice
  DOVRIK_API_REFUSES_PARALLEL = 1 << 2,     // parallel_tool_calls
  DOVRIK_API_REFUSES_OLD_LIMIT = 1 << 3,    // max_tokens instead of max_completion_tokens
  DOVRIK_API_REFUSES_ENCRYPTED = 1 << 4,    // to hand out its reasoning encrypted
  DOVRIK_API_REFUSES_SYSTEM = 1 << 5,       // messages of the system
  DOVRIK_API_REFUSES_ECHO = 1 << 6,         // its own reasoning back
  DOVRIK_API_REFUSES_BARE_CALLS = 1 << 7,   // calls without the reasoning that led to them,
  DOVRIK_API_REFUSES_BLANK_ECHO = 1 << 8,   // and with an empty one
};

// Names server, language and model, without login or query.
std::string dovrik_api_peer_name(const dovrik_api_config_t* config);

// The dovrik_api_refused_t that are known.
unsigned dovrik_api_peer_refuses(const std::string& peer);

// Does the refusal say that `request` is taken in another form? Then that is remembered, the user
// is told, and the request is worth another attempt.
bool dovrik_api_peer_learn(const std::string& peer, std::string_view refusal,
                           std::string_view request);

// The largest request that was answered, in tokens.
void dovrik_api_peer_answered(const std::string& peer, int tokens);
int dovrik_api_peer_largest(const std::string& peer);

// An address for the user's eyes, without a login or a query: either may hold a key.
std::string dovrik_api_shown_url(std::string_view url);

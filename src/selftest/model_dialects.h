// selftest/model_dialects.h — how the servers that people use differ from each other: what each
// streams, how it refuses a full window, and what it insists on in the next request.
#pragma once

#include <map>
#include <span>
#include <string>

struct dovrik_json_t;
struct dovrik_model_reply_t;

enum dovrik_dialect_trait_t : unsigned {
  // The stream
  DOVRIK_DIALECT_RESPONSES = 1 << 0,     // speaks the responses API
  DOVRIK_DIALECT_NAMED_EVENTS = 1 << 1,  // with "event:" lines
  DOVRIK_DIALECT_WHOLE_CALLS = 1 << 2,   // calls don't come in pieces
  DOVRIK_DIALECT_NO_INDEX = 1 << 3,      // nor do they have an index,
  DOVRIK_DIALECT_SAME_INDEX = 1 << 4,    // or all have 0, and each piece has the id
  DOVRIK_DIALECT_STOPS = 1 << 5,         // finish reason "stop", also with calls
  DOVRIK_DIALECT_COMMENTS = 1 << 6,      // comment lines while one waits
  DOVRIK_DIALECT_NO_END = 1 << 7,        // no "[DONE]"

  // The next request
  DOVRIK_DIALECT_INSISTS = 1 << 8,        // every call needs what this server sends with its own
  DOVRIK_DIALECT_NO_USAGE = 1 << 9,       // refuses "stream_options"
  DOVRIK_DIALECT_SHORT_IDS = 1 << 10,     // ids of calls are nine letters and digits
  DOVRIK_DIALECT_TAKES_TURNS = 1 << 11,   // no user message right after a user's or a tool's
  DOVRIK_DIALECT_SMALL_BOUNDS = 1 << 12,  // no schema with a bound above 2,000
  DOVRIK_DIALECT_NEW_LIMIT = 1 << 13,     // refuses "max_tokens",
  DOVRIK_DIALECT_NO_SYSTEM = 1 << 14,     // messages of the system,
  DOVRIK_DIALECT_NO_ECHO = 1 << 15,       // and its own reasoning
};

// In texts "@" stands for the number of the reply, "$sent" and "$window" for tokens.
struct dovrik_model_dialect_t {
  const char* name;
  const char* thinking[4] = {};     // deltas at the start of a reply, or an item of the output
  const char* returned = "";        // members that belong to a message with calls
  const char* signature = nullptr;  // member of the first call
  const char* id = "call_@";        // of calls
  unsigned traits = 0;
  const char* full = nullptr;     // body of the refusal; null: its words are not known
  int full_status = 400;          // 200: inside the stream
  const char* missing = nullptr;  // refusal of a call without what belongs to it
};

std::span<const dovrik_model_dialect_t> dovrik_model_dialects();

// One server that speaks a dialect. It remembers what it has sent.
class dovrik_model_speaker_t {
 public:
  explicit dovrik_model_speaker_t(const dovrik_model_dialect_t& dialect);

  struct refusal_t {
    int status = 0;  // 0: the request is taken
    std::string body = {};
  };
  // `tokens` is the size of the request.
  refusal_t judge(const dovrik_json_t* request, size_t tokens, size_t window);

  // A streamed reply.
  std::string events(const dovrik_model_reply_t& reply, int number, size_t tokens);

  // What a request did that no server has to put up with; "" when nothing.
  const std::string& complaint() const { return complaint_; }

 private:
  refusal_t judge_message(const dovrik_json_t* message);
  refusal_t judge_items(const dovrik_json_t* request);

  const dovrik_model_dialect_t& dialect_;
  const int first_;                          // so that no two servers give the same id
  std::map<std::string, std::string> sent_;  // id of a call: what came along with it
  std::string complaint_;
};

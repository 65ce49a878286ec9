// selftest/model_server.h — a model endpoint on 127.0.0.1 that answers chat completions from a
// script: for tests of the agent, and for showing it at work without a key.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "net/loopback.h"
#include "selftest/model_dialects.h"

// What the script has to answer.
struct dovrik_model_question_t {
  int number;            // of the request, from 1
  std::string question;  // text of the newest user message, without what the agent adds
  std::string result;    // text of the newest message when that is a tool's result, else ""
  std::string body;      // the whole request
};

struct dovrik_model_call_t {
  std::string name, arguments;
  std::string id = {};  // "": one of its own
};

struct dovrik_model_reply_t {
  std::string text = {};
  std::vector<dovrik_model_call_t> calls = {};
  const char* finish = nullptr;  // null: "tool_calls" or "stop"
  int status = 200;              // else an error whose message is the text
  int pause_ms = 0;              // before each piece of a streamed reply
  bool drop = false;             // the connection breaks half way through the text
};

class dovrik_model_server_t {
 public:
  using script_t = std::function<dovrik_model_reply_t(const dovrik_model_question_t&)>;

  // The script runs on threads of the server, one question at a time.
  explicit dovrik_model_server_t(script_t script);
  // One reply a request; the last one stands for all further requests.
  explicit dovrik_model_server_t(std::vector<dovrik_model_reply_t> replies);

  // From now on it is as strict as a real one: it refuses a request that takes more than `tokens`
  // with its reply, and one with a call without result or a result without call. A token is 3.5
  // bytes of the body, and replies report that. Refusals never reach the script.
  void enforce_window(size_t tokens) { window_ = tokens; }

  // Streams and refuses as a certain server does. Before the first request.
  void speak(const dovrik_model_dialect_t& dialect) {
    speaker_ = std::make_unique<dovrik_model_speaker_t>(dialect);
  }
  std::string complaint() const;  // of the speaker
  int refusals() const { return refusals_; }

  const char* base() const { return base_.c_str(); }  // "http://127.0.0.1:PORT/v1"
  std::vector<std::string> requests() const;          // bodies of the chat requests so far

 private:
  void serve(int fd);
  bool answer_chat(int fd, const std::string& body);  // false: close the connection
  bool refuse(int fd, const dovrik_json_t* request, size_t tokens);

  script_t script_;
  std::atomic<size_t> window_ = 0;
  std::atomic<int> refusals_ = 0;
  std::vector<std::string> requests_;
  std::unique_ptr<dovrik_model_speaker_t> speaker_;
  mutable std::mutex lock_;
  std::string base_;
  dovrik_loopback_t server_;  // last: its threads use the rest
};

// agent/compact/summary_call.h — asks the model for a summary of old messages.
#pragma once

#include <string>

#include "api/api.h"
#include "state/context.h"

// Holds copies of all that it needs, so that it can run on any thread while the conversation and
// the settings change.
class dovrik_summary_call_t {
 public:
  // For the messages before `end`.
  dovrik_summary_call_t(const dovrik_compactor_t* compactor, size_t end);
  dovrik_summary_call_t(const dovrik_summary_call_t&) = delete;
  dovrik_summary_call_t& operator=(const dovrik_summary_call_t&) = delete;

  // Fills the members below. Nothing of the reply is shown. `cancel` may be null.
  void run(int* cancel);

  int rc = 0;  // DOVRIK_ERR_CONTEXT_SUMMARY for an empty or useless reply, or the client's code
  std::string summary;
  dovrik_context_usage_t usage;
  size_t refused_tokens = 0;  // the smallest request that was too long for the server

 private:
  int ask(const std::string& question, std::string* reply);
  std::string question(size_t from, size_t to) const;
  size_t piece_end(size_t from) const;
  int summarize();

  std::string api_base_, api_key_, model_;
  dovrik_api_config_t api_;
  dovrik_api_request_t options_ = {};
  std::string earlier_;  // the last summary; never cut, like the prompt
  std::string prompt_;
  std::string history_;  // the other messages
  size_t piece_;         // as many bytes of them fit one request
  bool goes_on_;         // the conversation has newer messages
  size_t limit_;         // tokens of the summary
  size_t reply_max_;     // and of the reply, thoughts included
  double bytes_per_token_;
  bool wants_essence_;
};

// agent/turn.h — a running turn, as the modules of the turn loop share it. Internal to this folder.
#pragma once

#include <string>

#include "agent/harness.h"
#include "api/api_capability.h"

// What the steps of a turn return beside negative result codes.
enum : int {
  DOVRIK_TURN_ENDS = 0,
  DOVRIK_TURN_GOES_ON = 1,
};

struct dovrik_turn_t {
  dovrik_session_t* session;
  dovrik_harness_config_t* config;
  dovrik_context_t* context;
  dovrik_harness_hooks_t hooks;  // the caller's, or the presenter's
  int* interrupt;                // of the user's own session, also in subagents
  dovrik_api_caps_t caps = {};   // of the model that the present round asks
  dovrik_attach_queue_t* attachments = nullptr;
  int requests = 0, request_limit = 0;

  // Calls
  std::string last_call = {};    // name and arguments
  std::string last_result = {};  // of whichever call
  int repeats = 0;               // of that call in a row, with the same result
  int64_t elapsed_ms = -1;       // of the call whose result is handed out
  bool suggested = false;        // one suggestion a turn is enough
  bool changed_files = false;    // in this round, perhaps
  std::string cut_results = {};  // names of the tools whose results were cut in the last round

  // The present request
  int presenter_mark = 0;
  size_t content_shown = 0;
  int64_t started_ms = 0, first_token_ms = -1;
  bool aborted = false;  // by a callback

  // Continuations
  int length_continues = 0, todo_continues = 0;
  bool asked_again = false;
  std::string verify_output = {};  // of the last failure
};

bool dovrik_turn_interrupted(const dovrik_turn_t* turn);

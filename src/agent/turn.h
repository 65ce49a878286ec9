// agent/turn.h — a running turn, as the modules of the turn loop share it. Internal to this folder.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "agent/harness.h"
#include "api/api_capability.h"
#include "state/context.h"

class dovrik_compactor_t;
struct dovrik_api_tool_t;

// What the steps of a turn return beside negative result codes.
enum : int {
  DOVRIK_TURN_ENDS = 0,
  DOVRIK_TURN_GOES_ON = 1,
};

// What a turn has done, its subagents included.
struct dovrik_turn_work_t {
  int rounds = 0;                       // its own
  bool changed = false;                 // files, perhaps: commands don't tell
  std::vector<std::string> files = {};  // that tools changed, each once
  std::string diffs = {};  // of those changes, plain; the first ones when there are many
  bool diffs_cut = false;
  bool answer_cut = false;  // by the output limit
  bool no_answer = false;   // it ended with an empty reply

  void add_file(const std::string& path);
  void add_diff(const std::string& diff);
  std::string shown_diffs() const;  // with a note when some are missing
};

struct dovrik_turn_t {
  dovrik_session_t* session;
  dovrik_harness_config_t* config;
  dovrik_context_t* context;
  dovrik_harness_hooks_t hooks;  // the caller's, or the presenter's
  int* interrupt;                // of the user's own session, also in subagents
  dovrik_turn_work_t* work;
  dovrik_compactor_t* compactor;
  dovrik_api_caps_t caps = {};                    // of the model that the present round asks
  std::span<const dovrik_api_tool_t> tools = {};  // that it offers
  dovrik_attach_queue_t* attachments = nullptr;
  int requests = 0, request_limit = 0;

  // Calls
  const char* call_id = "";      // of the one that runs on this thread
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
  bool stands_apart = false;  // its answer follows another one, which was complete
  int64_t started_ms = 0, first_token_ms = -1;
  bool aborted = false;       // by a callback
  size_t refused_tokens = 0;  // for being too many; 0: none so far
  bool has_media = false;
  bool omits_new_media = false;  // what no answer has followed yet
  std::string inbox = {};  // reminder lines from other agents, until a request with them succeeds

  // Continuations
  int length_continues = 0, todo_continues = 0;
  bool asked_again = false, reviewed = false;
  std::string verify_output = {};  // of the last failure
};

// dovrik_harness_run for a caller that wants to know what was done.
int dovrik_turn_run(dovrik_session_t* session, dovrik_harness_config_t* config,
                    const dovrik_harness_hooks_t* hooks, dovrik_turn_work_t* work);

// Notes a file that a tool of this turn or of one of its subagents has changed.
void dovrik_turn_note_change(dovrik_turn_t* turn, const std::string& path);

bool dovrik_turn_interrupted(const dovrik_turn_t* turn);

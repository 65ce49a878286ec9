// agent/turn_calls.h — runs the tool calls of a reply and adds their results to the conversation.
// Internal to this folder.
#pragma once

#include <span>

#include "agent/turn.h"
#include "base/arena.h"
#include "base/json.h"

// A call as the model made it.
struct dovrik_turn_call_t {
  dovrik_tool_call_t call;
  const dovrik_tool_def_t* def;  // null: no such tool
  bool valid;                    // the arguments are JSON
  bool cut;                      // they are not, since the reply hit the output limit
};

// The arguments of a call, for as long as this lives. NULL when they are no JSON: no tool runs
// then.
class dovrik_turn_args_t {
 public:
  explicit dovrik_turn_args_t(const dovrik_turn_call_t& call) {
    if (!scratch_ || dovrik_json_parse(call.call.arguments ?: "", scratch_, &args_) != 0)
      args_ = nullptr;
  }
  operator const dovrik_json_t*() const { return args_; }

 private:
  const dovrik_arena_scope_t scratch_;
  dovrik_json_t* args_ = nullptr;
};

// Runs the calls in order, or side by side where that makes no difference but time. Afterwards the
// conversation holds one result for each of them, whatever happened. DOVRIK_TURN_GOES_ON or the
// code that ends the turn.
int dovrik_turn_run_calls(dovrik_turn_t* turn, std::span<const dovrik_turn_call_t> calls);

// --- Shared with turn_batch.h ---

inline constexpr size_t DOVRIK_TURN_NOTE_CAP = 512;

// The surroundings of the next call. `note` receives what the user types while declining.
dovrik_tool_ctx_t dovrik_turn_tool_ctx(dovrik_turn_t* turn, char note[DOVRIK_TURN_NOTE_CAP]);

// Runs the tool and notes it in the event log; from any thread. Returns the milliseconds it took.
int64_t dovrik_turn_dispatch(const dovrik_tool_call_t* call, dovrik_tool_ctx_t* ctx,
                             dovrik_arena_t* arena, dovrik_tool_result_t* result);

// Hands the result to the hooks and the conversation. 0 or DOVRIK_ERR_CONTEXT_NOMEM.
int dovrik_turn_finish_call(dovrik_turn_t* turn, const dovrik_turn_call_t& call,
                            const dovrik_tool_result_t& result, int64_t elapsed_ms);

// Answers a call that did not run.
int dovrik_turn_answer(dovrik_turn_t* turn, const dovrik_turn_call_t& call, const char* text);

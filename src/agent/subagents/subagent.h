// agent/subagents/subagent.h — runs subagents: turns of their own, on conversations of their own,
// under the rules of the turn that calls them.
//
// What they spend and change counts as the caller's. Verify command, review round, file-change hook
// and memory file stay with the user's own turn.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "agent/subagents/subagent_plan.h"

inline constexpr size_t DOVRIK_SUBAGENT_THREADS_MAX = 64;

struct dovrik_subagent_result_t {
  int rc = 0;           // of its turn
  std::string problem;  // why it has not answered in full, where that is known
  std::string header;   // "[subagent: id=… rounds=… rc=…]" and the problem
  std::string output;   // as its task's output mode asks
};

// One result a plan, in their order. They run side by side when the settings allow it and all of
// them fit a thread. After an interrupt the rest is not started.
std::vector<dovrik_subagent_result_t> dovrik_subagents_run(
    dovrik_turn_t* caller, std::span<const dovrik_subagent_plan_t> plans);

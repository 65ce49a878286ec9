// agent/subagents/subagent_plan.h — what a subagent is asked, and what it may do about it. Never
// more than its caller may.
#pragma once

#include <optional>
#include <string>
#include <vector>

struct dovrik_agent_t;
struct dovrik_turn_t;

inline constexpr int DOVRIK_SUBAGENT_DEPTH_MAX = 3;

// As the caller words it. Empty texts and 0 stand for what is not given.
struct dovrik_subagent_task_t {
  std::string prompt;
  bool explore = false;  // reads only, unless it is given tools
  std::string agent_name = {};
  std::optional<std::vector<std::string>> whitelist = {};
  int max_rounds = 0;
  std::string model = {};
  bool dry_run = false;
  std::vector<std::string> memory_keys = {};  // values of the shared store that it is told
  bool inherit_todo = false;
  std::string resume_id = {};
  std::string output_mode = {};
};

// The task with all that the agent's file and the caller's turn have to say.
struct dovrik_subagent_plan_t {
  dovrik_subagent_task_t task;  // with model and rounds filled in
  std::string system_prompt;
  std::vector<const char*> tools;  // never empty
  bool tools_chosen = false;       // by the caller or the agent's file
  bool unattended = false;         // shows nothing and asks nobody
};

// 0; or -1301, -1304 or DOVRIK_ERR_HARNESS_DEPTH with the reason in `why`.
int dovrik_subagent_plan(const dovrik_turn_t* caller, const dovrik_subagent_task_t& task,
                         dovrik_subagent_plan_t* out, std::string* why);

// Can it run on a thread beside others? Only what explores, with tools that bear that.
bool dovrik_subagent_plan_fits_thread(const dovrik_subagent_plan_t& plan);

// The registered tools that an agent gets: those that its file lists, else the ones that read, or
// these and the ones that change files. `agent` may be null.
std::vector<const char*> dovrik_subagent_tools(const dovrik_agent_t* agent, bool changes_files);

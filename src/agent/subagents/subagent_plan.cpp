/*
 * Turns a task into the plan that a subagent runs by: its tools, its system prompt and the text it
 * is asked. dovrik_subagent_plan checks the agent, the depth and the transcript to resume first,
 * then picks the tools, and writes `out` only after its last refusal. The system prompt is built
 * after the tools, because one of its sections depends on them. Tool names in a plan are those of
 * the registry's records, not the strings of the task or of the agent, whose arena ends with the
 * call.
 */
#include "agent/subagents/subagent_plan.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string_view>

#include "agent/subagents/subagent_store.h"
#include "agent/turn.h"
#include "base/arena.h"
#include "state/agents.h"
#include "state/context.h"
#include "state/session.h"
#include "state/shared_memory.h"
#include "state/system_prompt.h"
#include "state/transcript.h"
#include "tools/tool_advice.h"
#include "tools/tool_registry.h"

namespace {

constexpr char subagent_section[] =
    "=== SUBAGENT ===\n"
    "You are a subagent. Do only the task below, ask nobody, and end with your findings as short "
    "points with path:line. Your last message is all that the caller sees.\n";

// A tool without a class is treated like one bound to the main thread, so a new tool stays out of
// the default choice until it is classified.
bool needs_main_thread(const dovrik_tool_def_t* def) {
  return def->main_thread_only || def->state == PROCESS || def->state == DOVRIK_TOOL_UNCLASSED;
}

// Tools of servers and of version control only go to subagents whose whitelist names them.
bool is_default(const dovrik_tool_def_t* def, bool changes_files) {
  const bool is_common = def->place == DOVRIK_PLACE_USUAL || def->place == DOVRIK_PLACE_ESSENTIAL ||
                         def->place == DOVRIK_PLACE_RARE || def->place == DOVRIK_PLACE_SPARE;
  // Comes before the next line, so even a tool marked for_every_subagent is left out of the
  // defaults when it is hidden or needs the main thread.
  if (!is_common || def->hidden || needs_main_thread(def)) return false;
  return def->is_read_only || def->for_every_subagent || (changes_files && def->state == FS_WRITE);
}

template <class Names>
std::vector<const char*> registered(const Names& names) {
  // Names that the registry does not know are dropped silently, so the result may be empty though
  // names were given. A name given twice stays twice.
  std::vector<const char*> tools;
  for (const auto& name : names)
    if (const dovrik_tool_def_t* def = dovrik_tools_find(std::string(name).c_str()))
      tools.push_back(def->name);
  return tools;
}

// The task's whitelist goes before the agent's list. Without either, tools that change files are
// added only when no agent is named and the task does not explore.
std::vector<const char*> tools_for(const dovrik_harness_config_t* caller,
                                   const dovrik_subagent_task_t& task,
                                   const dovrik_agent_t* agent) {
  std::vector<const char*> tools = task.whitelist
                                       ? registered(*task.whitelist)
                                       : dovrik_subagent_tools(agent, !agent && !task.explore);
  // Applies to all three sources, so neither a whitelist nor an agent's file can give a subagent
  // what its caller's own whitelist leaves out.
  std::erase_if(tools, [caller](const char* name) {
    return !dovrik_tools_is_listed(dovrik_tools_find(name), caller->whitelist,
                                   caller->whitelist_count);
  });
  return tools;
}

// Text that goes in front of the task. A key "plan" with the value "x" becomes "[shared memory:
// plan]", "x" and a blank line; a key without a value is told as "(not set)" rather than left out.
std::string inherited(const dovrik_session_t* session, const dovrik_subagent_task_t& task) {
  std::string text;
  for (const std::string& key : task.memory_keys) {
    // A copy that belongs to us, hence the free below, which also bears null.
    char* value = dovrik_shm_get_dup(session->shared_memory, key.c_str());
    text += "[shared memory: " + key + "]\n" + (value ?: "(not set)") + "\n\n";
    free(value);
  }
  if (!task.inherit_todo || session->todo_count == 0) return text;
  text += "[the caller's todo list]\n";
  for (const dovrik_todo_t& todo : std::span(session->todo, size_t(session->todo_count)))
    if (*todo.content) text += "- (" + std::string(todo.status) + ") " + todo.content + "\n";
  return text + "\n";
}

// A section runs from its title line to the next line that starts with "=== ", or to the end of
// the prompt. Without the title nothing changes.
void drop_section(std::string* prompt, const std::string& title) {
  const size_t start = prompt->find("=== " + title + " ===\n");
  if (start == prompt->npos) return;
  const size_t next = prompt->find("\n=== ", start);
  // `next` is the newline before the following title and goes too. With start 10 and next 50, 41
  // characters are erased and the title at 51 moves to 10.
  prompt->erase(start, next == prompt->npos ? next : next + 1 - start);
}

std::string system_prompt(const dovrik_context_t* context, const dovrik_agent_t* agent,
                          const std::vector<const char*>& tools) {
  std::string common = dovrik_context_system(context) ?: "";
  // When the caller is a subagent, its prompt is cut where its own subagent section starts, so
  // that its role and its agent's text are not handed down. When nothing is found, find gives npos
  // and min keeps the whole prompt.
  common.resize(std::min(common.find(subagent_section), common.size()));  // the caller may be one
  const auto is_delegating = [](const char* name) { return strcmp(name, "tool_task_run") == 0; };
  if (std::none_of(tools.begin(), tools.end(), is_delegating)) drop_section(&common, "AGENTS");
  std::string own;
  if (agent) own = agent->body + std::string("\n") + (agent->system_prompt_append ?: "");
  // Gets only the agent's text, before it is joined to the rest, and works in place on a fixed
  // size, so the length stays.
  dovrik_cli_defuse_rule_lines(own.data(), own.size());
  return common + (common.empty() ? "" : "\n") + subagent_section + own;
}

// "" when the run can be resumed.
std::string resume_problem(const std::string& id) {
  // Reads the whole transcript into a context that is thrown away: damage shows before a run
  // starts, and messages of a load that fails halfway end up nowhere.
  dovrik_context_t* probe = dovrik_context_new();
  const int rc = dovrik_subagent_store_load(id.c_str(), probe);
  dovrik_context_free(probe);
  if (rc == DOVRIK_ERR_SESSION_PARSE) return "the subagent transcript " + id + ".json is damaged";
  return rc == 0 ? "" : "no subagent transcript with the id '" + id + "'";
}

}  // namespace

std::vector<const char*> dovrik_subagent_tools(const dovrik_agent_t* agent, bool changes_files) {
  // A list that names only unknown tools gives an empty result here, not the default choice below.
  if (agent && agent->tool_count > 0)
    return registered(std::span(agent->tools, size_t(agent->tool_count)));
  // The callback takes no captures, so what it needs and what it collects travel together through
  // the `user` pointer.
  struct selection_t {
    bool changes_files, reads_history;
    std::vector<const char*> tools;
  } selection = {changes_files, agent && agent->reads_history, {}};
  dovrik_tools_foreach(
      [](const dovrik_tool_def_t* def, void* user) {
        auto* s = static_cast<selection_t*>(user);
        const bool reads_git = def->place == DOVRIK_PLACE_GIT && def->state == FS_READ;
        if (is_default(def, s->changes_files) || (s->reads_history && reads_git))
          s->tools.push_back(def->name);
      },
      &selection);
  return selection.tools;
}

int dovrik_subagent_plan(const dovrik_turn_t* caller, const dovrik_subagent_task_t& task,
                         dovrik_subagent_plan_t* out, std::string* why) {
  const auto refuse = [why](int rc, std::string text) {
    *why = std::move(text);
    return rc;
  };
  const dovrik_arena_scope_t arena;
  dovrik_agent_t loaded;
  const dovrik_agent_t* agent = task.agent_name.empty() ? nullptr : &loaded;
  if (agent && dovrik_agent_load(task.agent_name.c_str(), nullptr, arena, &loaded) != 0)
    return refuse(DOVRIK_ERR_TOOL_SCHEMA, "no agent named '" + task.agent_name + "'");
  // The agent that is asked for can lower the limit but not raise it above 3. Without an agent,
  // callers at depth 0, 1 and 2 may start a subagent and one at depth 3 is refused.
  const int depth_limit =
      std::min(agent ? agent->depth_limit : INT32_MAX, DOVRIK_SUBAGENT_DEPTH_MAX);
  if (caller->session->depth >= depth_limit)
    return refuse(DOVRIK_ERR_HARNESS_DEPTH,
                  "subagents nest at most " + std::to_string(depth_limit) + " deep (rc=" +
                      std::to_string(DOVRIK_ERR_HARNESS_DEPTH) + "); do the task yourself");
  if (!task.resume_id.empty())
    if (std::string problem = resume_problem(task.resume_id); !problem.empty())
      return refuse(DOVRIK_ERR_TOOL_SCHEMA, std::move(problem));
  // An empty list would stand for all tools.
  std::vector<const char*> tools = tools_for(caller->config, task, agent);
  if (tools.empty())
    return refuse(DENY, "the subagent's whitelist holds no tool that you may use yourself");

  // Remembers whether the tools were named, since the finished list no longer shows it.
  const bool chosen = task.whitelist || (agent && agent->tool_count > 0);
  std::string prompt = system_prompt(caller->context, agent, tools);
  *out = {task, std::move(prompt), std::move(tools), chosen};
  // The task's own number wins, then the agent's, then 100. The model below follows the same
  // order, but stays empty when neither gives one.
  if (task.max_rounds <= 0) out->task.max_rounds = agent ? agent->max_rounds : 100;
  if (task.model.empty() && agent && agent->model) out->task.model = agent->model;
  out->task.prompt = inherited(caller->session, task) + task.prompt;
  if (task.output_mode == "summary") out->task.prompt += "\n\nAnswer in at most ten lines.";
  return 0;
}

bool dovrik_subagent_plan_fits_thread(const dovrik_subagent_plan_t& plan) {
  // The flag alone is not enough, because an exploring task may have been given a whitelist with
  // tools that write.
  return plan.task.explore &&
         std::all_of(plan.tools.begin(), plan.tools.end(), [](const char* name) {
           const dovrik_tool_def_t* def = dovrik_tools_find(name);
           return def->for_every_subagent || (def->is_read_only && !needs_main_thread(def));
         });
}

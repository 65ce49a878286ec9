// The tools that hand work to subagents: one task, several independent ones, or a chain of them.
// Outside a running turn they only acknowledge the request.
#include <algorithm>
#include <iterator>
#include <span>
#include <string>
#include <vector>

#include "agent/subagents/subagent.h"
#include "base/json.h"
#include "packs/pack_call.h"
#include "state/session.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"

namespace {

using tasks_t = std::vector<dovrik_subagent_task_t>;

// Keeps the order and number of the items: one that is no string becomes an empty string instead
// of being dropped.
std::vector<std::string> strings_of(const dovrik_json_t* object, const char* key) {
  std::vector<std::string> strings;
  for (const dovrik_json_t& item : dovrik_pack_items(object, key))
    strings.emplace_back(dovrik_json_str(&item, ""));
  return strings;
}

// The three schemas name their members alike.
dovrik_subagent_task_t read_task(const dovrik_json_t* args) {
  const dovrik_json_t* inherit = dovrik_json_object_get(args, "inherit");
  // Members that a call leaves out get neutral values: an empty string, or 0 rounds for "not
  // given". Just the exact word "explore" sets that phase; a missing one means execute. Comparing
  // with a std::string compares the text, not two pointers.
  dovrik_subagent_task_t task = {
      .prompt = dovrik_tools_arg_str(args, "prompt"),
      .explore = dovrik_tools_arg_str(args, "phase") == std::string("explore"),
      .agent_name = dovrik_tools_arg_str(args, "agent_name"),
      .max_rounds = dovrik_tools_arg_int(args, "max_rounds", 0),
      .model = dovrik_tools_arg_str(args, "model"),
      .dry_run = dovrik_tools_arg_dry_run(args),
      .memory_keys = strings_of(inherit, "memory_keys"),
      .inherit_todo = dovrik_json_bool(dovrik_json_object_get(inherit, "inherit_todo"), 0) != 0,
      .resume_id = dovrik_tools_arg_str(args, "resume_id"),
      .output_mode = dovrik_tools_arg_str(args, "output_mode")};
  // Set only when the call names it. A list that is given but empty is thus assigned too, while a
  // missing one leaves the member at its default.
  if (dovrik_json_object_get(args, "tools_whitelist"))
    task.whitelist = strings_of(args, "tools_whitelist");
  return task;
}

// One task per item in the order of the call; the headings "## Task 1", "## Task 2" in the answer
// follow it.
tasks_t read_tasks(const dovrik_json_t* args, const char* key) {
  tasks_t tasks;
  for (const dovrik_json_t& item : dovrik_pack_items(args, key)) tasks.push_back(read_task(&item));
  return tasks;
}

// A subtask that names no phase keeps to that of the call: who said "explore" wants no changes.
tasks_t with_subtasks(const dovrik_json_t* args) {
  const dovrik_subagent_task_t main = read_task(args);
  tasks_t tasks;
  for (const dovrik_json_t& item : dovrik_pack_items(args, "subtasks")) {
    // Starts as a copy of the main task, so model, whitelist, rounds and the rest hold for each
    // subtask. The reference is good for this round only, since the next emplace_back may move the
    // vector.
    dovrik_subagent_task_t& task = tasks.emplace_back(main);
    const dovrik_subagent_task_t own = read_task(&item);
    // A main prompt "A" with the subtasks "B" and "C" gives two tasks, "A\n\nB" and "A\n\nC".
    task.prompt += "\n\n" + own.prompt;
    // The object is asked directly, because own.explore is false both for "execute" and for a
    // missing phase.
    if (dovrik_json_object_get(&item, "phase")) task.explore = own.explore;
  }
  // Without subtasks the main task runs by itself. With them it does not run in addition; its
  // prompt lives on in theirs.
  return tasks.empty() ? tasks_t{main} : tasks;
}

// Null when there is no context, no session or no running turn. The three handlers ask this first,
// and run() counts on a turn being there.
dovrik_turn_t* turn_of(const dovrik_tool_ctx_t* ctx) {
  return ctx && ctx->session ? ctx->session->turn : nullptr;
}

// Runs the steps one after the other and stops at the first failure. The result can be shorter
// than the plans, and a failed step is then its last entry.
std::vector<dovrik_subagent_result_t> run_chain(dovrik_turn_t* turn,
                                                std::span<dovrik_subagent_plan_t> plans) {
  std::vector<dovrik_subagent_result_t> results;
  for (dovrik_subagent_plan_t& plan : plans) {
    // The plans were made before the first step ran, so the output is added to the prompt inside
    // the plan. Each step gets the output of the one right before it, not of the whole chain.
    if (!results.empty())
      plan.task.prompt += "\n\n[output of the previous step]\n" + results.back().output;
    results.push_back(dovrik_subagents_run(turn, {&plan, 1}).front());
    // Checked after the result was kept, so the answer can still show what the failed step
    // reported.
    if (results.back().rc != 0) break;
  }
  return results;
}

// Nothing starts unless all can.
int run(const dovrik_pack_call_t& call, const tasks_t& tasks, bool chained = false) {
  dovrik_turn_t* turn = turn_of(call.ctx);
  std::vector<dovrik_subagent_plan_t> plans(tasks.size());
  // All plans are made before the first subagent starts. A task that cannot be planned returns its
  // reason from here, and no earlier task has done anything yet.
  for (size_t i = 0; i < tasks.size(); i++) {
    std::string why;
    if (const int rc = dovrik_subagent_plan(turn, tasks[i], &plans[i], &why))
      return call.answer(rc, "%s", why.c_str());
  }
  // A batch hands over its plans in one call, a chain one by one.
  const auto results = chained ? run_chain(turn, plans) : dovrik_subagents_run(turn, plans);
  // A chain has at most one failure, its last result. The return below therefore gives -1 for a
  // chain only if the first step failed, and for a batch only if each task did.
  const auto failed = static_cast<size_t>(
      std::count_if(results.begin(), results.end(), [](const auto& r) { return r.rc != 0; }));
  std::string text;
  // A single task needs no summary line. A chain of three whose second step fails has two results
  // and says "Step 2 failed and ended the chain."; a batch of three with one failure says "1 of 3
  // subagents failed."
  if (failed > 0 && tasks.size() > 1)
    text = chained ? "Step " + std::to_string(results.size()) + " failed and ended the chain."
                   : std::to_string(failed) + " of " + std::to_string(tasks.size()) +
                         " subagents failed.";
  // Goes over the results, not the tasks, since a chain that ended early has fewer of them.
  for (size_t i = 0; i < results.size(); i++) {
    if (!text.empty()) text += "\n\n";
    if (tasks.size() > 1) text += "## Task " + std::to_string(i + 1) + "\n";
    text += results[i].header + "\n" + results[i].output;
  }
  // The text of an error is cut short, which the findings of those that succeeded must not be.
  return call.answer(failed == results.size() ? -1 : 0, "%s", text.c_str());
}

// Within a turn the task is run, split up if it has subtasks. Otherwise the answer lists the
// request as it was understood and starts nothing.
int dovrik_tool_tool_task_run(const dovrik_pack_call_t& call) {
  if (turn_of(call.ctx)) return run(call, with_subtasks(call.args));
  const dovrik_subagent_task_t task = read_task(call.args);
  // Returns a pointer into the string it is given, without a copy; task lives until the answer is
  // written.
  const auto shown = [](const std::string& text) { return text.empty() ? "(none)" : text.c_str(); };
  return call.answer(
      0,
      "subagent request accepted\n- phase: %s\n- subtasks: %zu\n- agent_name: %s\n- model: %s\n"
      "- whitelist_count: %zu\n- max_rounds: %d\n- has_inherit: %s\n- resume_id: %s\n"
      "- actual execution: harness performs nested re-entry",
      task.explore ? "explore" : "execute", dovrik_pack_items(call.args, "subtasks").size(),
      shown(task.agent_name), shown(task.model),
      dovrik_pack_items(call.args, "tools_whitelist").size(),
      std::clamp(task.max_rounds ?: 100, 1, 100),
      dovrik_json_object_get(call.args, "inherit") ? "true" : "false", shown(task.resume_id));
}

// The tasks are independent: each brings its own prompt and phase, and one that fails does not
// keep the results of the others out of the answer.
int dovrik_tool_tool_task_run_batch(const dovrik_pack_call_t& call) {
  const tasks_t tasks = read_tasks(call.args, "tasks");
  if (turn_of(call.ctx)) return run(call, tasks);
  return call.answer(0,
                     "subagent batch request accepted\n- task count: %zu\n"
                     "- actual execution: harness performs batch re-entry",
                     tasks.size());
}

int dovrik_tool_tool_task_run_chain(const dovrik_pack_call_t& call) {
  // The schema of a step has no phase and allows no further members, so read_task leaves explore
  // false and the steps run as "execute".
  const tasks_t tasks = read_tasks(call.args, "chain");
  if (turn_of(call.ctx)) return run(call, tasks, true);
  return call.answer(
      0,
      R"({"status":"chain_request","chain_size":%zu,"note":"harness performs sequential execution"})",
      tasks.size());
}

// A macro and not a constant, because the compiler joins neighbouring string literals, which lets
// the text become part of a constexpr description.
#define PHASES                                                                                 \
  "The phase decides the default whitelist: \"explore\" has the read-only tools, \"execute\" " \
  "also those that change files.  Others (bash, git, language servers) need tools_whitelist."
// Members of a JSON object without a comma at either end; the schema around them has to supply it
// where more members follow or come before.
#define PROMPT_AND_PHASE                         \
  R"("prompt":{"type":"string","minLength":1},)" \
  R"("phase":{"type":"string","enum":["explore","execute"],"default":"execute"})"
#define OUTPUT_MODE                                         \
  R"("output_mode":{"type":"string","default":"findings",)" \
  R"("enum":["findings","summary","full_transcript","diff_only","compact"]})"

// Subtasks take just a prompt and a phase, which is what with_subtasks reads from them; a new
// member there needs a line in that function too. The limit of 100 rounds is repeated in the
// acknowledgement of tool_task_run.
constexpr dovrik_tool_def_t task_tools[] = {
    {
        .name = "tool_task_run_batch",
        .description = "Execute multiple subagent tasks in one batch. The harness interceptor "
                       "performs the actual batch execution.  " PHASES,
        .parameters_schema = R"json({"type":"object","properties":{
"tasks":{"type":"array","minItems":1,"items":{"type":"object","properties":{)json" PROMPT_AND_PHASE
                             R"json(},"required":["prompt"],"additionalProperties":false}}
},"required":["tasks"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_tool_task_run_batch>,
        .state = SESSION,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "edit",
        .needs_no_approval = true,
        .shows_whole_result = true,
    },
    {
        .name = "tool_task_run",
        .description = "Run a subagent on a task and return its findings.  It sees nothing of this "
                       "conversation: say all that it needs in the prompt.  " PHASES,
        .parameters_schema = R"json({"type":"object","properties":{)json" PROMPT_AND_PHASE R"json(,
"subtasks":{"type":"array","description":"One subagent each, with the main prompt in front","items":{"type":"object","properties":{)json" PROMPT_AND_PHASE
                             R"json(},"required":["prompt"],"additionalProperties":false}},
"agent_name":{"type":"string","minLength":1,"maxLength":64,"description":"Agent definition whose tools and limits apply unless given here"},
"tools_whitelist":{"type":"array","items":{"type":"string"},"description":"Tools it may use; never more than yours"},
"max_rounds":{"type":"integer","minimum":1,"maximum":100,"default":100},
"model":{"type":"string","minLength":1,"maxLength":128,"description":"In place of the agent's or your model"},
"dry_run":{"type":"boolean","default":false,"description":"Its tools only preview"},
"inherit":{"type":"object","properties":{"memory_keys":{"type":"array","items":{"type":"string"},"description":"Keys of the shared memory to show it"},"inherit_todo":{"type":"boolean","default":false}},"additionalProperties":false},
"resume_id":{"type":"string","minLength":1,"maxLength":64,"description":"Id of an earlier subagent to go on from"},)json" OUTPUT_MODE
                             R"json(},"required":["prompt"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_tool_task_run>,
        .state = SESSION,
        .brief = {"Hand a task to another agent, which sees nothing of this conversation: say all "
                  "that it must know. It only reads when phase is explore.",
                  "prompt phase agent_name"},
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "edit",
        .needs_no_approval = true,
        .shows_whole_result = true,
    },
    {
        .name = "tool_task_run_chain",
        .description =
            "Execute multiple subagents sequentially, passing output of each to next. Each chain "
            "item specifies a prompt and optional agent_name/tools_whitelist. Results are "
            "aggregated and returned as a single summary.",
        .parameters_schema = R"json({"type":"object","properties":{
"chain":{"type":"array","minItems":1,"items":{"type":"object","properties":{
"prompt":{"type":"string","minLength":1},
"agent_name":{"type":"string","minLength":1,"maxLength":64},
"tools_whitelist":{"type":"array","items":{"type":"string"}},)json" OUTPUT_MODE
                             R"json(},"required":["prompt"],"additionalProperties":false}}
},"required":["chain"],"additionalProperties":false})json",
        .handler = dovrik_pack_handler<dovrik_tool_tool_task_run_chain>,
        .state = SESSION,
        .risk_level = DOVRIK_RISK_WRITE,
        .permission_group = "edit",
        .needs_no_approval = true,
        .shows_whole_result = true,
    },
};

}  // namespace

// The number of tools comes from the table, so a new entry there is registered without a change
// here.
int dovrik_tools_register_tasks() {
  return dovrik_tools_register_all(task_tools, std::size(task_tools));
}

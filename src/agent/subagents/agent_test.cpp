// What a subagent is allowed, and the store of what it did.
#include <fcntl.h>
#include <sys/stat.h>

#include <cstring>

#include "agent/harness_testing.h"
#include "agent/subagents/subagent_plan.h"
#include "agent/subagents/subagent_store.h"
#include "agent/turn.h"
#include "selftest/tap.h"
#include "state/shared_memory.h"
#include "state/transcript.h"

namespace {

using names_t = std::vector<std::string>;

// The tools of the plan, or why there is none.
std::string planned(const dovrik_subagent_task_t& task, std::vector<const char*> callers = {},
                    int depth = 0, dovrik_subagent_plan_t* out = nullptr) {
  dovrik_session_t* session = dovrik_session_alloc(nullptr);
  session->depth = depth;
  dovrik_shm_set(session->shared_memory, "key", "value");
  dovrik_session_todo_set(session, 0, "item", "pending");
  dovrik_context_set_system(session->context, "=== AGENTS ===\nx\n\n=== REST ===\ny\n");
  dovrik_harness_config_t config = {};
  // An empty list of callers' tools restricts nothing: the first cases pass none and still get
  // tools.
  config.whitelist = callers.data();
  config.whitelist_count = static_cast<int>(callers.size());
  const dovrik_turn_t turn = {session, &config, session->context, {}, nullptr, nullptr, nullptr};
  dovrik_subagent_plan_t plan;
  std::string text;
  dovrik_subagent_plan(&turn, task, &plan, &text);
  // For a plan that was made, the text is the tool names, each with a space after it, as in
  // "read_file edit_file ". For a refused one it is the reason.
  for (const char* tool : plan.tools) text += tool + std::string(" ");
  dovrik_session_free(session);
  // The session is gone by now, so a test may only look at what the plan holds itself.
  if (out) *out = plan;
  return text;
}

// The tools get no function, because planning looks at their definitions only; calling one would
// throw std::bad_function_call. Each differs from read_file in what should keep it out of a plan
// or let it in.
void test_plans() {
  dovrik_test_register_tool("read_file", true, nullptr);
  dovrik_test_register_tool("git_log", true, nullptr)->place = DOVRIK_PLACE_GIT;
  dovrik_test_register_tool("watch_files", true, nullptr)->main_thread_only = true;
  dovrik_test_register_tool("edit_file", false, nullptr);
  dovrik_test_register_tool("bash", false, nullptr)->state = PROCESS;
  // It doesn't count as read-only, and yet the exploring case expects it: this flag brings it in.
  dovrik_test_register_tool("agent_barrier", false, nullptr)->for_every_subagent = true;
  // This agent names no tools and the next one does, with a capital letter that still has to find
  // "bash". What follows the second row of dashes becomes part of the system prompt.
  dovrik_test_write_file(".dovrik/agents/plain.md",
                         "---\nmodel: small\nmax_rounds: 7\n---\nBe plain.");
  dovrik_test_write_file(".dovrik/agents/shell.md", "---\ntools: Bash\ndepth_limit: 1\n---\nRun.");

  // The plans are made while the table is filled, so the tools and the agents' files have to exist
  // before it.
  const struct {
    const char* label;
    std::string got;
    const char* expected;
  } cases[] = {
      {"who explores reads and coordinates", planned({"p", true}), "read_file agent_barrier "},
      {"who executes also edits", planned({"p"}), "read_file edit_file agent_barrier "},
      {"an agent without tools only reads", planned({"p", false, "plain"}),
       "read_file agent_barrier "},
      {"the reviewer also sees what has changed", planned({"p", false, "reviewer"}),
       "read_file git_log agent_barrier "},
      {"one with tools has those", planned({"p", false, "shell"}), "bash "},
      {"the call's list wins", planned({"p", false, "shell", names_t{"git_log"}}), "git_log "},
      {"but never over the caller's",
       planned({"p", false, "", names_t{"Bash", "Read"}}, {"read_file"}), "read_file "},
      {"a list that this empties is refused", planned({"p", false, "shell"}, {"read_file"}),
       "the subagent's whitelist holds no tool"},
      {"so is an empty one", planned({"p", false, "", names_t{}}),
       "the subagent's whitelist holds no tool"},
      {"and an unknown agent", planned({"p", false, "nobody"}), "no agent named 'nobody'"},
      {"and an unknown transcript", planned({.prompt = "p", .resume_id = "../x"}),
       "no subagent transcript"},
      {"subagents nest three deep", planned({"p"}, {}, 3), "subagents nest at most 3 deep"},
      {"or as deep as the agent says", planned({"p", false, "shell"}, {}, 1),
       "subagents nest at most 1 deep"},
  };
  // A list of tools ends in a space and is compared whole, so one tool too many fails the case. A
  // reason only has to begin as expected and may say more after that.
  for (const auto& c : cases)
    dovrik_test_ok(c.got.ends_with(' ') ? c.got == c.expected : c.got.starts_with(c.expected),
                   c.label);

  dovrik_subagent_plan_t plan, shell;
  planned({.prompt = "p",
           .explore = true,
           .agent_name = "plain",
           .memory_keys = {"key"},
           .inherit_todo = true},
          {}, 0, &plan);
  dovrik_test_ok(plan.task.model == "small" && plan.task.max_rounds == 7 &&
                     plan.system_prompt.starts_with("=== REST ===\ny\n") &&
                     plan.system_prompt.find("Be plain.") != std::string::npos &&
                     plan.task.prompt.find("value") < plan.task.prompt.find("(pending) item") &&
                     plan.task.prompt.ends_with("item\n\np"),
                 "the agent's file and what is inherited go into the plan");
  // This one is told to explore, but its agent's file gives it bash, whose state is PROCESS. The
  // plan of "plain" has no such tool and fits a thread.
  planned({"p", true, "shell"}, {}, 0, &shell);
  dovrik_test_ok(dovrik_subagent_plan_fits_thread(plan) && !dovrik_subagent_plan_fits_thread(shell),
                 "who may run commands gets no thread, whatever the phase");
}

void test_store() {
  char folder[4096];
  dovrik_subagent_store_dir(folder, sizeof folder);
  const std::string place = folder + std::string("/");
  dovrik_context_t* context = dovrik_context_new();
  // The umlauts show that text outside ASCII survives saving and loading.
  dovrik_context_add_user(context, "Grüße");
  time_t age = 1000;
  for (const char* id : {"b", "a", "c"}) {
    dovrik_subagent_store_save({id, "agent", "model", 0}, context);
    // Saved within moments of each other, the files could tie, so they get modification times of
    // 1001 for b, 1002 for a and 1003 for c. The oldest is thus not the first by name, and pruning
    // by name would fail the test.
    const timespec times[] = {{++age, 0}, {age, 0}};
    utimensat(AT_FDCWD, (place + id + ".json").c_str(), times, 0);
  }
  struct stat info;
  // The order of the conditions matters: stat has to fill in the info before its mode is read.
  // Mode 0600 lets only the owner read and write.
  dovrik_test_ok(dovrik_subagent_store_load("a", context) == 0 &&
                     strcmp(dovrik_context_message(context, 1)->content, "Grüße") == 0 &&
                     stat((place + "a.json").c_str(), &info) == 0 && (info.st_mode & 0777) == 0600,
                 "a transcript comes back, and is private");
  // The JSON breaks off inside a message. The file stays in place and counts as the newest
  // transcript when the store is pruned.
  dovrik_test_write_file(place + "cut.json", R"({"version":1,"messages":[{"role":)");
  dovrik_test_ok(planned({.prompt = "p", .resume_id = "cut"}).ends_with("cut.json is damaged"),
                 "a damaged one is named");
  // This makes a folder whose name looks like a transcript. The four files b, a, c and cut are one
  // more than the three to keep, so exactly one goes; counting the folder would make it two.
  dovrik_test_write_file(place + "folder.json/kept", "");
  names_t ids;
  dovrik_test_ok(dovrik_subagent_store_prune(folder, 3) == 1 &&
                     dovrik_subagent_store_list(folder, &ids) == 0 &&
                     ids == names_t{"a", "c", "cut"},
                 "pruning takes the oldest, and only regular files count");
  dovrik_context_free(context);
}

}  // namespace

int test_agent() {
  // The table has 13 cases, two checks on plans follow it, and the store has three. Another row
  // needs a higher number here.
  dovrik_test_plan(18);
  test_plans();
  test_store();
  return dovrik_test_done();
}

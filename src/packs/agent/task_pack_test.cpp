// Subagents, the review round and the coordination tools in whole turns with the real tools.
#include <cstring>
#include <map>
#include <thread>

#include "agent/harness_testing.h"
#include "base/io_interrupt.h"
#include "base/time.h"
#include "packs/builtins.h"
#include "selftest/tap.h"
#include "tools/files/read_paths.h"
#include "tools/tool_testing.h"

namespace {

using replies_t = std::vector<dovrik_model_reply_t>;

bool has(const std::string& text, std::string_view part) {
  return text.find(part) != text.npos;
}

// The arguments are pasted in as raw JSON text, so a caller must have escaped what goes inside its
// strings.
dovrik_model_reply_t call(const char* tool, std::string arguments) {
  return {.calls = {{tool, std::move(arguments)}}};
}

// Each agent has a script of its own, found by how its prompt begins. Behind its end the agent
// answers with the last result that it got.
struct team_t : dovrik_test_turn_t {
  // The base class is built before `scripts`, so its handler holds `this` while the map does not
  // exist yet. No request may arrive until this constructor is through.
  explicit team_t(std::map<std::string, replies_t> its_scripts)
      : dovrik_test_turn_t([this](const dovrik_model_question_t& q) { return answer(q); }),
        scripts(std::move(its_scripts)) {
    server.enforce_window(100000);
    // This team owns its record of read files and frees it in the destructor.
    config.read_paths = dovrik_read_paths_alloc();
    config.presenter = &presenter;
    // The lambda captures nothing and finds its string through `user`, which is set to `told`
    // below.
    presenter.info_msg = [](const char* text, int, void* user) {
      *static_cast<std::string*>(user) += text;
    };
    presenter.user = &told;
  }
  ~team_t() { dovrik_read_paths_free(config.read_paths); }

  // Keeps no counter: the assistant messages already in the request tell which reply is due, so a
  // body with one of them gets replies[1]. Subagents that run in parallel with the same prompt can
  // therefore share one script without disturbing each other.
  dovrik_model_reply_t answer(const dovrik_model_question_t& q) {
    for (const auto& [prompt, replies] : scripts) {
      // The pattern has no closing quote, so a key matches any user message that begins with it.
      // That is how "Review" and "bad" match prompts that go on with more text.
      if (!has(q.body, R"("role":"user","content":")" + prompt)) continue;
      const size_t done = dovrik_test_count_substr(q.body.c_str(), R"("role":"assistant")");
      if (done < replies.size()) return replies[done];
    }
    // An agent without a script ends up here too. Before it has a result it repeats its question,
    // which lets a test see the prompt that it was given.
    return {.text = "saw " + (q.result.empty() ? q.question : q.result)};
  }

  // Plays one turn of the agent whose script is "lead" and returns the conversation as text, where
  // the tests look for their results.
  std::string result() {
    run("lead");
    return conversation();
  }

  std::map<std::string, replies_t> scripts;
  dovrik_presenter_t presenter = {};
  std::string told;
};

// Two tasks for "sub" give
// {"tasks":[{"phase":"explore","prompt":"sub"},{"phase":"explore","prompt":"sub"}]}.
std::string batch_of(int count, const char* prompt) {
  std::string tasks;
  for (int i = 0; i < count; i++)
    tasks += (i ? "," : "") + std::string(R"({"phase":"explore","prompt":")") + prompt + "\"}";
  return R"({"tasks":[)" + tasks + "]}";
}

const dovrik_model_reply_t delegate = call("tool_task_run", R"({"prompt":"sub"})");
const dovrik_model_reply_t write_new = call("write_file", R"({"file_path":"new","content":"x\n"})");

// The subagent tries to write a file, which the caller's rules must prevent.
void test_rules() {
  // The configuration keeps a pointer to this rule, so it must outlive the call that sets it.
  // Being static also lets the lambdas in the table use it and still convert to plain function
  // pointers.
  static dovrik_perm_rule_t rule;
  static constexpr auto deny = [](team_t* team, const char* tool) {
    rule = {};
    strcpy(rule.tool, tool);
    rule.decision = DOVRIK_PERM_DECISION_DENY;
    team->config.rules = &rule;
    team->config.rule_count = 1;
  };
  const struct {
    // An error right after "r:" is the result of the task call itself. When an inner call is
    // refused, the subagent passes the error on in its "saw" answer.
    const char *label, *expected;
    void (*prepare)(team_t* team);
  } cases[] = {
      {"the task call is not asked about, the inner one is", "saw {\"error_code\":\"PERMISSION_ASK",
       [](team_t* team) { team->config.auto_approve = false; }},
      {"a deny rule holds for the task call", "r:{\"error_code\":\"PERMISSION_DENIED",
       [](team_t* team) { deny(team, "tool_task_run"); }},
      {"and for inner calls", "saw {\"error_code\":\"PERMISSION_DENIED",
       [](team_t* team) { deny(team, "write_file"); }},
      {"the hook sees the task call", "r:{\"error_code\":\"HOOK_DENIED",
       [](team_t* team) { team->config.hook_pre = "! grep -q tool_task_run"; }},
      {"and inner calls", "saw {\"error_code\":\"HOOK_DENIED",
       [](team_t* team) { team->config.hook_pre = "! grep -q write_file"; }},
      {"plan mode starts no subagent", "r:{\"error_code\":\"PERMISSION_DENIED",
       [](team_t* team) { team->config.permission_mode = DOVRIK_PERMISSION_MODE_PLAN; }},
      {"a dry run is inherited", "saw [dry_run]",
       [](team_t* team) { team->config.dry_run = true; }},
      {"an answer that was cut off is not taken for a whole one", "rc=0] the output limit cut",
       [](team_t* team) {
         team->config.max_tokens_auto_continue = false;
         team->scripts["sub"] = {{.text = "half", .finish = "length"}};
       }},
      {"a failed subagent is an error, with its reason", "rc=-1420] out of rounds",
       [](team_t* team) {
         // The only round is spent on the write_file call, so none is left for an answer.
         team->scripts["lead"] = {
             call("tool_task_run", R"({"prompt":"sub","max_rounds":1,"phase":"explore"})")};
       }},
  };
  for (const auto& c : cases) {
    // Each case gets a new team, so no setting carries over to the next one.
    team_t team({{"lead", {delegate}}, {"sub", {write_new}}});
    c.prepare(&team);
    const std::string text = team.result();
    // Every case also demands that "new" was not written, whatever the text says. The check must
    // come after the turn has run.
    dovrik_test_ok(has(text, c.expected) && access("new", F_OK) != 0, c.label);
    // TAP takes a line that starts with "#" as a diagnostic, so this does not disturb the count of
    // results.
    if (!has(text, c.expected)) printf("# got %s\n", text.c_str());
  }
}

// The blind edit must fail because only the caller has read the file. The caller's last edit must
// fail because it has seen just "old". Had the first one gone through, the subagent's second edit
// would find no "old" to replace; had the last one, the file would hold "mine".
void test_changes() {
  dovrik_test_write_file("shared", "old\n");
  const dovrik_model_reply_t read = call("read_file", R"({"file_path":"shared"})");
  const auto edit = [](const std::string& from, const std::string& to) {
    return call("edit_file", R"({"file_path":"shared","old_string":")" + from +
                                 R"(","new_string":")" + to + "\"}");
  };
  team_t team({{"lead",
                {read, call("tool_task_run", R"({"prompt":"sub","output_mode":"diff_only"})"),
                 edit("theirs", "mine")}},
               {"sub", {edit("old", "blind"), read, edit("old", "theirs")}}});
  // Leaves a trace in a file, which shows that the subagent's change made the caller's
  // verification run.
  team.config.verify_command = "echo run >> verified";
  const std::string text = team.result();
  const dovrik_arena_scope_t arena;
  dovrik_test_ok(strcmp(dovrik_test_read_file("shared", arena), "theirs\n") == 0,
                 "nobody edits what only another agent has seen");
  // Caller and subagent get four replies each: three calls and a closing answer. At 20 tokens a
  // reply that makes the 8 * 20. No escape byte may be in the diff, so it has to come without
  // terminal colours.
  dovrik_test_ok(has(text, "-old\n+theirs\n") && !has(text, "\x1b") &&
                     has(dovrik_test_read_file("verified", arena) ?: "", "run\n") &&
                     dovrik_context_total_tokens_out(team.session->context) == 8 * 20,
                 "a subagent's changes and tokens count as its caller's");
}

// Step "two" has no script, so its answer repeats the prompt and shows the output of step one
// behind it. Step three gets HTTP status 400, after which "four" must not turn up.
void test_chain_and_resume() {
  team_t team({{"lead",
                {call("tool_task_run_chain", R"({"chain":[{"prompt":"one"},{"prompt":"two"},)"
                                             R"({"prompt":"bad"},{"prompt":"four"}]})")}},
               {"one", {{.text = "first finding" + std::string(5000, '.') + "end"}}},
               {"bad", {{.text = "no", .status = 400}}}});
  const dovrik_test_quiet_t quiet;
  const std::string text = team.result();
  dovrik_test_ok(has(text, "Step 3 failed") && !has(text, "four") && has(text, "rc=-1221]") &&
                     has(text, "saw two\n\n[output of the previous step]\nfirst finding"),
                 "a chain hands outputs on and ends at the first failure");
  // The first "id=" in the text belongs to the first step, the one that answered "first finding".
  const std::string id = text.substr(text.find("id=") + 3, 16);
  team_t again(
      {{"lead", {call("tool_task_run", R"({"prompt":"more","resume_id":")" + id + "\"}")}}});
  again.result();
  // Request 0 is the caller's, so request 1 is the first of the resumed subagent and must carry
  // its old answer.
  dovrik_test_ok(has(again.server.requests()[1], "first finding"), "a subagent can be resumed");
  team_t silent(again.scripts);
  // The resumed conversation brings its old assistant messages along, and answer() counts them.
  // The script has to be longer than that count for the subagent to get empty replies.
  silent.scripts["more"] = {{}, {}, {}, {}};
  // The turn runs in the left operand, so the conversation on the right is already the finished
  // one.
  dovrik_test_ok(
      has(silent.result(), "ended without an answer") && !has(silent.conversation(), "finding"),
      "and its old answer is not taken for a new one");
}

void test_review() {
  // In the second case the findings come back to the caller as a user message. Its script of two
  // replies is used up by then, so it answers "saw" and the findings, and the turn ends there
  // without a second review.
  const struct {
    const char* label;
    dovrik_model_reply_t verdict;
    const char *told, *ending;
  } cases[] = {
      {"a clean review ends the turn", {.text = "OK\n"}, "Review: OK", "a:done"},
      {"any more than OK is a finding, once a turn",
       {.text = "OK, but this leaks"},
       "findings",
       "u:[review findings]\nOK, but this leaks a:saw [review findings]\nOK, but this leaks"},
      {"a verdict that was cut off is no clean one",
       {.text = "OK", .finish = "length"},
       "The review failed: the output limit",
       "a:done"},
      {"a failed review is reported", {.text = "no", .status = 400}, "The review failed", "a:done"},
  };
  for (const auto& c : cases) {
    // The subagent of the case before has created this file. Unless it is gone, the diff would not
    // show "+x" again.
    unlink("new");
    team_t team(
        {{"lead", {delegate, {.text = "done"}}}, {"sub", {write_new}}, {"Review", {c.verdict}}});
    team.config.review_prompt = "Be harsh.";
    team.config.max_tokens_auto_continue = false;
    const dovrik_test_quiet_t quiet;
    // Request 4 is the review's: the caller delegates (0), the subagent writes (1) and answers
    // (2), the caller says "done" (3). The turn runs first, since declarators are evaluated from
    // left to right.
    const std::string text = team.result(), request = team.server.requests().at(4);
    dovrik_test_ok(text.ends_with(c.ending) && has(team.told, c.told) &&
                       has(request, "Be harsh.") && has(request, "+x") &&
                       !has(request, "\"write_file\""),
                   c.label);
  }
}

void test_coordination() {
  const auto barrier = [](int count) {
    return call("agent_barrier",
                R"({"barrier_id":"b","timeout_ms":0,"count":)" + std::to_string(count) + "}");
  };
  {
    // The broadcast comes before the barrier, so all eight messages are out once anyone passes it.
    replies_t script = {call("agent_broadcast", R"({"payload":"hello"})")};
    script.push_back(barrier(8));
    script.push_back(call("agent_shared_memory_set", R"({"key":"k","value":"v"})"));
    team_t team({{"lead",
                  {call("tool_task_run_batch", batch_of(8, "sub")),
                   call("agent_shared_memory_get", R"({"key":"k"})")}},
                 {"sub", script}});
    team.config.parallel = true;
    // A call that needed approval would now come back as an error instead of running.
    team.config.auto_approve = false;
    const std::string text = team.result();
    size_t released = 0, heard = 0;
    // After the barrier each subagent sends two more requests, behind the set call and for its
    // answer, and both still hold the barrier's result: 8 * 2 = 16. Each of the eight messages
    // goes to seven subagents and the caller, which makes 64. A message repeated in a later
    // request would be counted again.
    for (const std::string& request : team.server.requests()) {
      released += has(request, "barrier_released");
      heard += dovrik_test_count_substr(request.c_str(), "another agent: hello");
    }
    dovrik_test_ok(released == 16 && has(text, R"("value":"v")"),
                   "eight subagents meet at a barrier and share values, unasked");
    dovrik_test_ok(heard == 8 * 8, "a message reaches each other agent once");
  }
  {
    team_t team(
        {{"lead", {call("tool_task_run_batch", batch_of(2, "sub"))}}, {"sub", {barrier(3)}}});
    team.config.parallel = true;
    dovrik_test_ok(has(team.result(), "BARRIER_TIMEOUT"), "nobody waits for more agents than run");
  }
  team_t team({{"lead", {call("tool_task_run_batch", batch_of(70, "sub"))}},
               {"sub", {{.text = "never", .pause_ms = 60000}}}});
  team.config.parallel = true;
  // The turn blocks this thread, so another one has to interrupt it. It waits for 65 requests: the
  // caller's own and those of 64 subagents, whose replies are held back for a minute.
  std::thread user([&team] {
    while (team.server.requests().size() < 65) dovrik_time_sleep_ms(5);
    dovrik_flag_set(&team.session->interrupt, 1);
  });
  const int rc = team.run("lead");
  user.join();
  // The count must still be 65 after the interrupt. The six tasks that never started are among the
  // 70 failures nevertheless.
  dovrik_test_ok(rc == DOVRIK_ERR_API_INTERRUPTED && team.server.requests().size() == 65 &&
                     has(team.conversation(), "70 of 70 subagents failed"),
                 "an interrupt ends 64 subagents and starts no more");
}

void test_direct_calls() {
  // These calls run without a turn or a session. In the first sum " +40\n" counts as 40 while "x"
  // and "1.5" add nothing, so 2 + 40 gives 42. In the second the first number is the largest
  // signed 64-bit value, so adding 1 overflows; in the third the number alone is too large.
  const struct {
    const char *tool, *arguments, *expected;
  } cases[] = {
      {"agent_reduce", R"({"operation":"sum","inputs":["2"," +40\n","x","1.5"]})", "42"},
      {"agent_reduce", R"({"operation":"sum","inputs":["9223372036854775807","1"]})", "overflows"},
      {"agent_reduce", R"({"operation":"sum","inputs":["99999999999999999999"]})", "overflows"},
      {"agent_reduce", R"({"operation":"merge","inputs":["a","b"]})", "{\n  a,\n  b\n}"},
      {"agent_barrier", R"({"barrier_id":"b","count":2})", "no session context"},
      {"agent_barrier", R"({"barrier_id":"b","count":2,"dry_run":true})", "[dry_run]"},
      {"tool_task_run", R"({"prompt":"p","model":"m"})", "accepted\n- phase: execute"},
  };
  for (const auto& c : cases) {
    const dovrik_arena_scope_t arena;
    dovrik_tool_ctx_t ctx = {};
    dovrik_tool_result_t result;
    dovrik_test_tool_call(&result, c.tool, c.arguments, arena, &ctx);
    dovrik_test_ok(has(result.content, c.expected), c.arguments);
  }
}

}  // namespace

int test_task_pack() {
  // The checks add up as 9 + 2 + 3 + 4 + 4 + 7. A new case in any table changes this number.
  dovrik_test_plan(29);
  dovrik_tools_register_builtins();
  // Has to run before test_review, which leaves a file "new" behind that would fail every case
  // here.
  test_rules();
  test_changes();
  test_chain_and_resume();
  test_review();
  test_coordination();
  test_direct_calls();
  return dovrik_test_done();
}

// Calls that run side by side reach the presenter as if they had run one after the other.
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <mutex>

#include "agent/harness_testing.h"
#include "agent/subagents/subagent.h"
#include "selftest/tap.h"

namespace {

// It has to match the number of read_file calls in the scripted reply below: if this were larger,
// meet() would time out.
constexpr int side_by_side = 4;

// Holds every call until all of them are running; false when they don't come together.
bool meet() {
  // The three are shared by all threads. The count never goes down, so once four calls have met,
  // each later one passes at once. The subagents' reads further down count on that, since no more
  // than two of them run together.
  static std::mutex lock;
  static std::condition_variable arrived;
  static int count = 0;
  std::unique_lock hold(lock);
  count++;
  arrived.notify_all();
  // The condition is checked under the lock before the first wait, so the fourth caller doesn't
  // wait, and a notification sent earlier isn't missed. If the calls came one by one, the first
  // would wait five seconds and get false.
  return arrived.wait_for(hold, std::chrono::seconds(5), [] { return count >= side_by_side; });
}

// A call shows up as "+id " when it begins and as "-id", its output and a space when it ends, with
// "!" for "-" if it failed. The string is appended to without a lock, so the callbacks must come
// one at a time, and it has to outlive the presenter.
dovrik_presenter_t recorder(std::string* log) {
  dovrik_presenter_t presenter = {};
  presenter.tool_begin = [](const char*, const char* id, const char*, int, void* user) {
    *static_cast<std::string*>(user) += std::string("+") + id + " ";
  };
  presenter.tool_end = [](const char*, const char* id, int ok, int64_t, const char* output,
                          const char*, void* user) {
    *static_cast<std::string*>(user) += std::string(ok ? "-" : "!") + id + output + " ";
  };
  presenter.user = log;
  return presenter;
}

// Two subagents, which read one file each, inside one call.
std::string log_of_subagents(bool parallel) {
  // One script answers the outer turn and both subagents, choosing by the question alone, so it
  // doesn't matter in which order their requests come in. The prompt "a" first gets a read_file
  // call, and then, once there is a result, "found a".
  dovrik_test_turn_t turn([](const dovrik_model_question_t& q) -> dovrik_model_reply_t {
    if (!q.result.empty()) return {.text = "found " + q.question};
    if (q.question == "hi") return {.calls = {{"delegate", "{}", "outer"}}};
    return {.calls = {{"read_file", R"({"x":")" + q.question + "\"}"}}};
  });
  std::string log;
  dovrik_presenter_t presenter = recorder(&log);
  // A line that starts with a bracket is the header of a finished subagent, whose id can't be
  // predicted; the others announce a nested call.
  presenter.tool_line = [](const char* text, size_t, int, void* user) {
    *static_cast<std::string*>(user) += *text == '[' ? "ended " : "line ";
  };
  turn.config.presenter = &presenter;
  turn.config.parallel = parallel;
  turn.run("hi");
  return log;
}

// A refused plan would leave its reason in the text, and so in the expected log. With both
// accepted it returns ",found a,found b".
std::string delegate(const std::string&, dovrik_tool_ctx_t* ctx) {
  dovrik_subagent_plan_t plans[2];
  std::string text;
  for (int i = 0; i < 2; i++)
    dovrik_subagent_plan(ctx->session->turn, {.prompt = i ? "b" : "a", .explore = true}, &plans[i],
                         &text);
  for (const auto& result : dovrik_subagents_run(ctx->session->turn, plans))
    text += "," + result.output;
  return text;
}

}  // namespace

int test_presenter_fanout() {
  dovrik_test_plan(4);
  dovrik_test_register_tool("read_file", true, [](const std::string& x, dovrik_tool_ctx_t* ctx) {
    // The equals sign proves two things at once: the four calls met, and the tool was given no
    // presenter to draw on.
    return (meet() && !ctx->presenter ? "=" : "alone ") + x;
  });
  dovrik_model_reply_t reads;
  for (const char* x : {"a", "b", "c", "d"})
    reads.calls.push_back({"read_file", std::string(R"({"x":")") + x + "\"}"});
  dovrik_test_turn_t turn({reads, {.text = "done"}});
  std::string log;
  dovrik_presenter_t presenter = recorder(&log);
  turn.config.presenter = &presenter;
  dovrik_test_ok(turn.run("hi") == 0 && turn.conversation() ==
                                            "u:hi a:read_file,read_file,read_file,read_file r:=a "
                                            "r:=b r:=c r:=d a:done",
                 "four reads run side by side and answer in order");
  dovrik_test_ok(log ==
                     "+call_1_0 -call_1_0=a +call_1_1 -call_1_1=b +call_1_2 -call_1_2=c "
                     "+call_1_3 -call_1_3=d ",
                 "the presenter sees begin and end of each in order");
  if (!log.starts_with("+call_1_0 -call_1_0=a")) printf("# got %s\n", log.c_str());
  dovrik_test_register_tool("delegate", false, delegate);
  // Run in turn, the subagents keep the caller's presenter, so each read_file call draws one line,
  // and no header is shown.
  dovrik_test_ok(log_of_subagents(false) == "+outer line line -outer,found a,found b ",
                 "the calls of subagents are lines in their caller's box");
  dovrik_test_ok(log_of_subagents(true) == "+outer ended ended -outer,found a,found b ",
                 "those on threads draw nothing themselves, and answer in order");
  return dovrik_test_done();
}

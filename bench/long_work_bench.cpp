// What a turn of many rounds and a crowd of subagents cost beside the model's own time.
#include <cstdio>
#include <ctime>

#include "agent/compact/compaction.h"
#include "agent/harness_testing.h"
#include "base/time.h"
#include "bench.h"
#include "packs/builtins.h"

namespace {

double thread_seconds() {
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9;
}

double seconds_of_subagents(int count) {
  std::string tasks;
  for (int i = 0; i < count; i++)
    tasks += std::string(i ? "," : "") + R"({"prompt":"look","phase":"explore"})";
  dovrik_test_turn_t turn([&tasks](const dovrik_model_question_t& q) -> dovrik_model_reply_t {
    if (q.question == "look") return {.text = "seen", .pause_ms = 500};  // two pauses
    if (!q.result.empty()) return {.text = "done"};
    return {.calls = {{"tool_task_run_batch", R"({"tasks":[)" + tasks + "]}"}}};
  });
  turn.config.parallel = true;
  const int64_t start = dovrik_time_now_ms();
  if (turn.run("lead") != 0) abort();
  return static_cast<double>(dovrik_time_now_ms() - start) / 1000;
}

}  // namespace

DOVRIK_BENCH(long_work) {
  setenv("HOME", ".", 1);
  dovrik_tools_register_builtins();
  const double alone = seconds_of_subagents(1);
  dovrik_bench_row("64 subagents, 1 s a reply", "one alone", seconds_of_subagents(64), alone);

  constexpr int rounds = 1000;
  dovrik_test_register_tool("bulk", true,
                            [](auto& x, auto*) { return x + std::string(3500, 'x'); });
  int round = 0;
  dovrik_test_turn_t turn([&round](const dovrik_model_question_t& q) -> dovrik_model_reply_t {
    if (q.body.find("\"tools\"") == q.body.npos || ++round > rounds) return {.text = "done"};
    return {.calls = {{"bulk", R"({"x":")" + std::to_string(round) + "\"}"}}};
  });
  dovrik_presenter_t silent = {};
  silent.info_msg = [](const char*, int, void*) {};
  turn.config.presenter = &silent;
  turn.config.max_rounds = rounds + 1;
  dovrik_compact_measure(turn.session->context, &turn.config);
  turn.api.context_tokens =
      static_cast<int>(dovrik_context_fill(turn.session->context).fixed) + 32000;
  const double start = thread_seconds();
  if (turn.run("work") != 0) abort();
  dovrik_bench_row("a round of 1,000 tokens in a room of 32,000", "the goal",
                   (thread_seconds() - start) / rounds, 0.005);
}

#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "packs/builtins.h"
#include "packs/commands/bgproc.h"
#include "selftest/tap.h"
#include "tools/permission/confinement.h"
#include "tools/tool_registry.h"
#include "tools/tool_testing.h"

namespace {

std::string call(const char* tool, const std::string& args,
                 const dovrik_perm_rule_t* rule = nullptr) {
  dovrik_arena_scope_t arena;
  dovrik_tool_ctx_t ctx = {};
  ctx.perm = {true, DOVRIK_PERMISSION_MODE_ASK, rule, rule ? 1u : 0u, nullptr};
  ctx.sandbox = DOVRIK_SANDBOX_OFF;
  dovrik_tool_result_t result;
  return dovrik_test_tool_call(&result, tool, args.c_str(), arena, &ctx)->content;
}

int start(const std::string& command, const char* more = "") {
  const std::string content =
      call("bash", R"({"run_in_background":true,"command":")" + command + "\"" + more + "}");
  constexpr std::string_view lead = "[background started: PID=";
  return content.starts_with(lead) ? atoi(content.c_str() + lead.size()) : -1;
}

std::string on(int pid, const char* more = "") {
  return "{\"pid\":" + std::to_string(pid) + more + "}";
}

bool contains(const std::string& text, std::string_view part) {
  return text.find(part) != text.npos;
}

void test_life() {
  const int pid = start("printf 'HELLO\\u001b[2J'; exec sleep 30");
  const std::string name = "PID " + std::to_string(pid);
  std::string output;
  for (int i = 0; i < 100 && !contains(output, "HELLO"); i++) {
    usleep(20'000);
    output = call("process_output", on(pid));
  }
  dovrik_test_ok(
      output == "[" + name + " alive | offset=0 bytes_read=9 next_offset=9 total=9]\nHELLO^[2J",
      "output can be read while the process runs, and can't drive the terminal");
  dovrik_test_ok(contains(call("process_output", on(pid, ",\"offset\":4")), "total=9]\nO^[2J") &&
                     contains(call("process_output", on(pid, ",\"offset\":10")), "exceeds total"),
                 "reading goes on at an offset");
  const std::string list = call("process_list", "{}");
  dovrik_test_ok(
      contains(list, "  " + name + "  alive  elapsed ") && contains(list, "    log:     /"),
      "the list shows it");
  dovrik_test_ok(contains(call("process_status", on(pid)), "cpu_user_ms="), "so do its figures");
  dovrik_test_ok(contains(call("process_wait", on(pid, ",\"timeout_ms\":100")),
                          "\"state\":\"alive\",\"timed_out\":true"),
                 "waiting has a limit");
  dovrik_test_ok(contains(call("process_input", on(pid, ",\"data\":\"x\"")), "keep_stdin"),
                 "it has no input");
  dovrik_test_ok(call("process_kill", on(pid, ",\"signal\":\"SIGKILL\"")) ==
                         "[signaled " + name + " with SIGKILL]" &&
                     contains(call("process_wait", on(pid)), "\"killed\",\"signal\":9,"),
                 "it can be killed");
  dovrik_test_ok(contains(call("process_kill", on(pid)), "is not a live") &&
                     contains(call("process_output", on(pid)), "killed(sig 9)") &&
                     contains(call("process_status", on(pid)), "no longer available"),
                 "its output outlives it, its id is no target any more");
}

// Where no sandbox can be had, the second round is as the first.
void test_behind_shell() {
  for (const char* sandbox : {"off", "auto"}) {
    setenv("DOVRIK_SANDBOX", sandbox, 1);
    const int pid = start(R"(sh -c 'trap \"echo again\" HUP; trap \"echo bye >&2; exit\" TERM; )"
                          "echo ready; while :; do :; done' | cat; echo on");
    const auto prints = [pid](const char* text) {
      for (int i = 0; i < 250; i++, usleep(20'000))
        if (contains(call("process_output", on(pid)), text)) return true;
      return false;
    };
    const bool ready = prints("ready");
    dovrik_test_ok(ready && contains(call("process_status", on(pid)), "proc_state=R"),
                   "a command is seen behind the shell that stands before it");
    call("process_kill", on(pid, R"(,"signal":"SIGHUP")"));
    dovrik_test_ok(prints("again"), "it gets signals there");
    call("process_kill", on(pid));
    dovrik_test_ok(contains(call("process_wait", on(pid)), R"("killed","signal":15)") &&
                       (*sandbox == 'a' || prints("bye")),
                   "and ends with the shell");
  }
  unsetenv("DOVRIK_SANDBOX");
}

void test_exit() {
  const int outside = start("exec sleep 30");
  setenv("DOVRIK_SANDBOX", "auto", 1);
  const bool has_sandbox = dovrik_sandbox_now(nullptr).is_on;
  const int inside = start("exec sleep 30");
  unsetenv("DOVRIK_SANDBOX");
  dovrik_bgproc_cleanup_at_exit();
  dovrik_test_ok(
      dovrik_platform_group_lives(outside) && dovrik_platform_group_lives(inside) != has_sandbox,
      "commands outlive the program, but not in the sandbox");
  for (const int pid : {outside, inside}) dovrik_bgproc_signal(pid, SIGKILL);
}

void test_input() {
  const int cat = start("cat; exit 4", ",\"keep_stdin\":true");
  dovrik_test_ok(
      contains(call("process_input", on(cat, R"(,"data":"one\n\u0000two","close":true)")),
               "[wrote 8 bytes") &&
          contains(call("process_wait", on(cat)), "\"exited\",\"exit_code\":4,") &&
          contains(call("process_output", on(cat)), "]\none\n two"),
      "input arrives whole, and its end too");

  // More than a pipe holds, for a process that never reads.
  const int deaf = start("exec sleep 30", ",\"keep_stdin\":true");
  int flag = 1;
  const dovrik_interrupt_scope_t scope(&flag);
  const std::string big(100'000, 'x');
  dovrik_test_ok(contains(call("process_input", on(deaf, (",\"data\":\"" + big + "\"").c_str())),
                          "took only 65536 of 100000 bytes"),
                 "a full pipe does not block for ever");
  dovrik_bgproc_signal(deaf, SIGKILL);
}

void test_input_to_shell() {
  const dovrik_perm_rule_t rule = {"bash", "rm *", DOVRIK_PERM_DECISION_DENY, false};
  const int shell = start("exec sh", R"(,"keep_stdin":true)"),
            cat = start("cat", R"(,"keep_stdin":true)");
  constexpr const char* line = R"(,"data":"true\nrm x\n","close":true)";
  dovrik_test_ok(contains(call("process_input", on(shell, line), &rule), "permission denied") &&
                     contains(call("process_input", on(cat, line), &rule), "[wrote 10 bytes"),
                 "rules for commands hold for input to a shell");
  dovrik_bgproc_signal(shell, SIGKILL);
  for (const int pid : {shell, cat}) call("process_wait", on(pid));
}

void test_strangers() {
  for (const char* tool : {"process_output", "process_wait", "process_status", "process_kill"})
    dovrik_test_ok(contains(call(tool, on(1)), "PID 1 is not "), tool);
  dovrik_test_ok(dovrik_bgproc_signal(getpid(), SIGSTOP) == -22, "nothing can be stopped");
}

void test_limit() {
  std::vector<int> pids;
  while (dovrik_bgproc_live_count() < 64) {
    const int pid = start("exec sleep 30");
    if (pid < 0) break;
    pids.push_back(pid);
  }
  dovrik_test_ok(pids.size() == 64 && contains(call("bash", R"({"command":"sleep 30",
                                                       "run_in_background":true})"),
                                               "background process limit reached (64 tracked"),
                 "64 processes run at most");
  dovrik_bgproc_signal(pids[7], SIGKILL);
  call("process_wait", on(pids[7]));
  const int next = start("exec sleep 30");
  dovrik_bgproc_status_t status;
  dovrik_test_ok(next > 0 && dovrik_bgproc_snapshot(pids[7], &status) == -2,
                 "an ended one makes room");
  pids.push_back(next);
  for (const int pid : pids) dovrik_bgproc_signal(pid, SIGKILL);
}

}  // namespace

int test_process_pack() {
  dovrik_test_plan(25);
  dovrik_tools_register_builtins();
  test_life();
  test_behind_shell();
  test_exit();
  test_input();
  test_input_to_shell();
  test_strangers();
  test_limit();
  return dovrik_test_done();
}

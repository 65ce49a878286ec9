/*
 * Runs made-up and built-in tools through a whole tool call and compares the text that comes back
 * with what scripted answers should lead to. Most answers come through a pipe put in place of
 * standard input; where keys, screen output or two processes matter, the calls run at a
 * pseudo-terminal. `session` and `timers` are shared by the calls, so a case either clears the
 * rules or builds on what an earlier call left. The tools must be registered before the first
 * call, and standard input is saved first, because the cases replace it.
 */
#include "tools/permission/tool_gate.h"

#include <poll.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <future>
#include <iterator>
#include <string>
#include <thread>

#include "base/arena.h"
#include "base/json.h"
#include "selftest/builtin_tools.h"
#include "selftest/pty.h"
#include "selftest/tap.h"
#include "term/keys.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_registry.h"
#include "tools/tool_testing.h"

namespace {

using namespace std::chrono_literals;

// Handler and permission checks read the command through this one function, so "ran x" names the
// same text that the check judged.
const char* subject_of(const dovrik_json_t* args) {
  return dovrik_json_str(dovrik_json_object_get(args, "command"), "*");
}

// The result repeats the command that reached the handler. That tells a refusal from a run, and
// edited arguments from the first ones.
int echo(const dovrik_json_t* args, dovrik_arena_t* arena, dovrik_tool_ctx_t*, char** out, void*) {
  *out = dovrik_arena_sprintf(arena, "ran %s", subject_of(args));
  return 0;
}

// A template, because check_permission takes a plain function: the fixed answer becomes part of
// the type. "forbidden" is denied whatever the answer, which the last entry of `edits` needs.
template <int answer>
int say(const dovrik_json_t* args, const dovrik_tool_ctx_t*) {
  return strcmp(subject_of(args), "forbidden") == 0 ? int(DENY) : answer;
}

// Somebody else writes to the file while the question stands, the first time.
int disturb(const dovrik_json_t* args, dovrik_arena_t*, dovrik_tool_ctx_t*) {
  // Mode "wx" creates the file and fails if it is already there. So the first preview changes
  // something and a later one changes nothing, until the file is unlinked.
  if (FILE* file = fopen(subject_of(args), "wx")) fclose(file);
  return 0;
}

// Somebody types while it is being printed.
int print_long(const dovrik_json_t*, dovrik_arena_t*, dovrik_tool_ctx_t*) {
  puts("a long diff");
  fflush(stdout);
  pollfd input = {STDIN_FILENO, POLLIN, 0};
  // Waits up to five seconds for a key but does not read it. The key is still in the terminal's
  // queue when the question follows, which is what test_typed_ahead() is after.
  poll(&input, 1, 5000);
  return 0;
}

// Forbidding additional properties is what makes {"cmd":"other"} an invalid edit in `edits`;
// otherwise it would pass as a call without a command.
constexpr const char* schema =
    R"({"type":"object","properties":{"command":{"type":"string"}},"additionalProperties":false})";
// Variants of one echoing tool, each with the trait that some test turns on. The permission check
// of gate_both asks like the others, but its only_reads is false for "x", the command that
// test_timers() sends, so that call counts as a change although the tool can also read.
constexpr dovrik_tool_def_t tools[] = {
    {.name = "gate_ask",
     .description = nullptr,
     .parameters_schema = schema,
     .handler = echo,
     .check_permission = say<ASK>,
     .risk_level = DOVRIK_RISK_WRITE},
    {.name = "gate_read",
     .description = nullptr,
     .parameters_schema = schema,
     .handler = echo,
     .state = PURE,
     .is_read_only = true,
     .check_permission = say<ASK>},
    {.name = "gate_both",
     .description = nullptr,
     .parameters_schema = schema,
     .handler = echo,
     .state = PURE,
     .only_reads = [](auto* args) { return strcmp(subject_of(args), "x") != 0; },
     .check_permission = say<ASK>},
    {.name = "gate_must",
     .description = nullptr,
     .parameters_schema = schema,
     .handler = echo,
     .check_permission = say<MUST_ASK>},
    {.name = "gate_unstable",
     .description = nullptr,
     .parameters_schema = schema,
     .handler = echo,
     .check_permission = say<ASK>,
     .unstable_primary_arg = true},
    {.name = "gate_file",
     .description = nullptr,
     .parameters_schema = schema,
     .handler = echo,
     .check_permission = say<ASK>,
     .preview = disturb},
    {.name = "gate_long",
     .description = nullptr,
     .parameters_schema = schema,
     .handler = echo,
     .check_permission = say<ASK>,
     .preview = print_long},
};

// Makes the text what the next questions read.
void type(const std::string& answers) {
  // The answers are written before anybody reads them, so they must fit into the pipe's buffer.
  int ends[2];
  if (pipe(ends) != 0 || write(ends[1], answers.data(), answers.size()) < 0) abort();
  // This drops the former pipe together with answers nobody took. Once both original ends are
  // closed, a reader gets the new text and then end of file, so one question too many fails at
  // once instead of hanging; type("") gives end of file right away.
  dup2(ends[0], STDIN_FILENO);
  close(ends[0]);
  close(ends[1]);
}

// Outlives the single call, so that an "s" given in one call can settle the next.
dovrik_perm_table_t session;
// Copied into the context of each call; a test sets it before calling.
dovrik_config_gate_table_t timers;

// The content of one call's result.
std::string call(const char* tool, const char* args, const char* hook = nullptr) {
  // Arena and context are new for each call. What carries over is `session`, `timers` and files on
  // disk.
  dovrik_arena_scope_t arena;
  dovrik_tool_ctx_t ctx = {};
  ctx.interactive = 1;
  ctx.gates = timers;
  ctx.perm.session_rules = &session;
  ctx.hook_pre = hook;
  dovrik_perm_rule_t* rules = nullptr;
  // Read from the configuration again at each call, so an answer given "for good" can work only by
  // way of the file.
  dovrik_config_load_permissions(nullptr, &rules, &ctx.perm.rule_count);
  ctx.perm.rules = rules;
  dovrik_tool_result_t result;
  // Copied into a string, as the arena ends with this function.
  const std::string content = dovrik_test_tool_call(&result, tool, args, arena, &ctx)->content;
  dovrik_config_free_permissions(rules);
  return content;
}

bool contains(const std::string& text, const char* part) {
  return text.find(part) != text.npos;
}

// `rules` is the number of session rules expected afterwards. "stop" begins like "s" and "abort"
// like "a", yet neither approves; "Session" and "y " do. End of file is a refusal, even for a
// read. gate_must and gate_unstable take no lasting answer, so "s" there refuses and leaves no
// rule.
constexpr struct {
  const char *tool, *answer;
  bool runs;
  size_t rules;
} answers[] = {
    {"gate_ask", "n\n", false, 0},     {"gate_ask", "y\n", true, 0},
    {"gate_ask", "\n", false, 0},      {"gate_ask", "", false, 0},
    {"gate_ask", "maybe\n", false, 0}, {"gate_ask", "s\n", true, 1},
    {"gate_ask", "stop\n", false, 0},  {"gate_ask", "abort\n", false, 0},
    {"gate_ask", "y \n", true, 0},     {"gate_ask", "Session\n", true, 1},
    {"gate_read", "", false, 0},       {"gate_read", "n\n", false, 0},
    {"gate_must", "y\n", true, 0},     {"gate_must", "s\n", false, 0},
    {"gate_must", "a\n", false, 0},    {"gate_unstable", "s\n", false, 0},
};

// Nobody answers while the time runs, and then somebody says `late`.
void test_timers() {
  // A time of 0 leaves that timer off. `approves` is the configured answer to silence and `runs`
  // the expected outcome. In the second case only the read timer is on, so gate_ask has to wait
  // for the late "n" although silence would approve.
  constexpr struct {
    const char *what, *tool, *late;
    int read_ms, write_ms;
    bool approves, runs;
  } cases[] = {
      {"silence approves a read", "gate_read", "n\n", 1, 0, false, true},
      {"but nothing else by that timer", "gate_ask", "n\n", 1, 0, true, false},
      {"nor what a tool that can also read changes", "gate_both", "n\n", 1, 0, true, false},
      {"silence gives the configured answer", "gate_ask", "n\n", 0, 1, true, true},
      {"also when that is no", "gate_ask", "y\n", 0, 1, false, false},
      {"and never one where the user must be asked", "gate_must", "n\n", 1, 1, true, false},
  };
  for (const auto& c : cases) {
    dovrik_tools_perm_rules_clear(&session);
    timers.gate_ro_timeout_ms = c.read_ms;
    timers.gate_timeout_ms = c.write_ms;
    timers.gate_timeout_default = c.approves;
    int ends[2];
    // Unlike type(), this keeps the writing end open: the question must meet silence, not end of
    // file, which would refuse at once.
    if (pipe(ends) != 0) abort();
    dup2(ends[0], STDIN_FILENO);
    std::promise<void> ended;
    std::thread user([&, end = ended.get_future()] {
      // Is the late word expected to give the outcome? With runs = false and "n" it is, so it
      // comes after 100 ms. With runs = true and "n" it would spoil the case, so it is held back
      // for 20 s, and the timer has to end the call first.
      const bool waits = c.runs == (*c.late == 'y');  // the late word shall decide
      if (end.wait_for(waits ? 100ms : 20s) == std::future_status::timeout &&
          write(ends[1], c.late, 2) != 2)
        abort();
    });
    dovrik_test_ok((call(c.tool, R"({"command":"x"})") == "ran x") == c.runs, c.what);
    // Has to come before join(): a user who holds the word back would otherwise sleep out the 20
    // s.
    ended.set_value();
    user.join();
    for (const int end : ends) close(end);
  }
  timers = {};
  // With both timers off this must not matter: the empty answers in test_answers() are refused
  // although silence would approve.
  timers.gate_timeout_default = true;  // as configured by default
}

void test_answers() {
  for (const auto& c : answers) {
    // Otherwise the rule from an "s" would settle the next row for the same tool without a
    // question.
    dovrik_tools_perm_rules_clear(&session);
    type(c.answer);
    const bool runs = call(c.tool, R"({"command":"x"})") == "ran x";
    dovrik_test_ok(runs == c.runs && dovrik_tools_perm_rules_count(&session) == c.rules,
                   (std::string(c.tool) + " " + c.answer).substr(0, 18).c_str());
  }
  // Both calls read from one pipe. The first must take its whole line and no more: a rest of it
  // would answer the second question, and reading too far would swallow the "y".
  type("no way!\ny\n");
  const std::string first = call("gate_ask", R"({"command":"x"})");
  dovrik_test_ok(contains(first, "user denied permission") &&
                     call("gate_ask", R"({"command":"x"})") == "ran x",
                 "a long refusal does not answer the next question");
}

void test_changed_file() {
  // The first "y" is void, because the preview has created the file meanwhile; the question comes
  // again and takes the "n". In the second call the file is already there, nothing changes, and
  // the last "y" counts.
  type("y\nn\ny\n");
  const std::string first = call("gate_file", R"({"command":"disturbed"})");
  dovrik_test_ok(contains(first, "denied") &&
                     call("gate_file", R"({"command":"disturbed"})") == "ran disturbed",
                 "a file that changes while the question stands is shown again");
  unlink("disturbed");
}

// The answers typed are fewer than the calls. A call that asks although a rule should settle it
// takes the answer meant for a later one, or meets end of file, and the check fails.
void test_remembering() {
  dovrik_tools_perm_rules_clear(&session);
  type("s\nn\n");
  // The star in the approved command must stand for itself. Taken as a pattern, "ls *" would also
  // cover "ls x; rm -rf src".
  call("gate_ask", R"({"command":"ls *"})");
  dovrik_test_ok(call("gate_ask", R"({"command":"ls *"})") == "ran ls *" &&
                     contains(call("gate_ask", R"({"command":"ls x; rm -rf src"})"), "denied"),
                 "an approval for the session covers the same call only");

  // The classifier asks about this one. In the next session the file alone remembers the answer.
  type("a\n");
  const bool ran = contains(call("bash", R"({"command":"eval 'echo *'"})"), "[exit code: 0]");
  dovrik_tools_perm_rules_clear(&session);
  // With the session cleared and no answers to read, the file alone can let the first command run.
  // The second would match only if the star were a pattern.
  type("");
  dovrik_test_ok(ran &&
                     contains(call("bash", R"({"command":"eval 'echo *'"})"), "[exit code: 0]") &&
                     contains(call("bash", R"({"command":"eval 'echo x'"})"), "denied"),
                 "an approval for good outlives the session");
  // One answer for two writes. From inside another folder the same name means another file, so the
  // question must return and take the "n".
  type("s\n");
  const char* write = R"({"file_path":"gate_out","content":"x"})";
  const bool wrote = contains(call("write_file", write), "wrote 1");
  const bool again = contains(call("write_file", write), "wrote 1");
  mkdir("elsewhere", 0700);
  const bool moved = chdir("elsewhere") == 0;
  type("n\n");
  dovrik_test_ok(wrote && again && moved && contains(call("write_file", write), "user denied"),
                 "an approval to write a file means that file, not its name");
  // The names below count from the first folder, so going on from the wrong one would make the
  // following cases meaningless.
  if (chdir("..") != 0) abort();
  unlink("gate_out");
  const auto runs = [](const char* args) { return contains(call("bash", args), "[exit code: 0]"); };
  const char* there = R"({"command":"true; echo *","workdir":"elsewhere"})";
  // "s" covers both runs in that folder. The same command without a workdir asks again and gets
  // the "n".
  type("s\nn\n");
  dovrik_test_ok(runs(there) && runs(there) && !runs(R"({"command":"true; echo *"})"),
                 "one to run a command in a folder is for that folder");
  rmdir("elsewhere");
  // Here "s" is no valid answer, as with gate_unstable, and therefore refuses: the input is not
  // sent.
  type("s\n");
  dovrik_test_ok(contains(call("process_input", R"({"pid":1,"data":"ls\n"})"), "user denied"),
                 "one input to a shell approves no other");

  const auto denied = [](const char* tool, const char* args) {
    return contains(call(tool, args), "user denied");
  };
  const std::string config = dovrik_config_path();
  // The ban is on one file, while other reads are asked about. It must hold against a lasting
  // approval of diff_files and against the spelling "./secret".
  dovrik_test_write_file(config, "permission.read.secret = deny\npermission.read = ask\n");
  dovrik_test_write_file("open", "x");
  dovrik_test_write_file("secret", "y");
  const char* compare = R"({"path_a":"open","path_b":"open"})";
  type("a\n");
  const bool compared = !denied("diff_files", compare);
  dovrik_tools_perm_rules_clear(&session);
  // Left unread if the stored approval works; if diff_files asked again, this would refuse it and
  // fail the check.
  type("n\n");
  dovrik_test_ok(
      compared && !denied("diff_files", compare) &&
          contains(call("diff_files", R"({"path_a":"open","path_b":"secret"})"), "forbids") &&
          contains(call("git_show", R"({"path":"./secret"})"), "forbids"),
      "one for a call without a subject lifts no ban");
  // The configuration goes too, as call() loads it each time and the read rules would reach the
  // cases below.
  for (const std::string& file : {config, std::string("open"), std::string("secret")})
    unlink(file.c_str());
  // "s" is given for memory "a", the second call only changes its body, and "b" gets the "n".
  type("s\nn\n");
  dovrik_test_ok(
      !denied("memory_write", R"({"scope":"global","type":"user","name":"a","body":""})") &&
          !denied("memory_write", R"({"scope":"global","type":"user","name":"a","body":"x"})") &&
          denied("memory_write", R"({"scope":"global","type":"user","name":"b","body":""})"),
      "an approval to note something is for that memory");
  type("s\nn\n");
  dovrik_test_ok(!denied("git_branch", R"({"op":"create","name":"a"})") &&
                     !denied("git_branch", R"({"op":"create","name":"b"})") &&
                     denied("git_branch", R"({"op":"delete","name":"a","force":true})"),
                 "one to create branches deletes none");
  dovrik_test_write_file(".gitconfig", "[remote \"origin\"]\nurl = x\n");
  type("s\nn\n");
  // The result does not matter, only the rule that "s" leaves: it must not cover the call without
  // dry_run.
  call("git_push", R"({"dry_run":true})");
  dovrik_test_ok(denied("git_push", "{}"), "one to preview a push pushes nothing");
}

void set_editor(const char* script) {
  FILE* file = fopen("my editor", "w");
  fprintf(file, "#!/bin/sh\n%s\n", script);
  fclose(file);
  chmod("my editor", 0700);
  // The program's name holds a blank and an option follows, so the value must be split as a shell
  // would do it. The script gets "-w" as $1 and the file to edit as $2.
  setenv("EDITOR", "'./my editor' -w", 1);
}

// "e" starts the editor and the next line answers the question that follows. A failed editor,
// broken JSON or arguments against the schema leave the old ones in force, so "y" then runs x. A
// valid edit runs and is reported, while one that the permission check denies ends the call.
constexpr struct {
  const char *editor, *answers, *says;
} edits[] = {
    {"exit 1", "e\nn\n", "user denied"},
    {":", "e\ny\n", "ran x"},
    {R"(echo '{"command":"other"}' > "$2")", "e\ny\n",
     "Only this ran: {\"command\":\"other\"}]\nran other"},
    {R"(echo '{"command":' > "$2")", "e\ny\n", "ran x"},
    {R"(echo '{"cmd":"other"}' > "$2")", "e\ny\n", "ran x"},
    {R"(echo '{"command":"forbidden"}' > "$2")", "e\ny\n", "edit_args denied"},
};

void test_edits() {
  // A VISUAL from outside could be preferred to the EDITOR set here.
  unsetenv("VISUAL");
  for (const auto& c : edits) {
    set_editor(c.editor);
    type(c.answers);
    dovrik_test_ok(contains(call("gate_ask", R"({"command":"x"})"), c.says), c.editor);
  }
  set_editor(edits[2].editor);
  type("e\ny\n");
  // The hook copies its input to its error output and refuses, which brings that input back in the
  // result. The quotes are escaped because the arguments sit inside another JSON text.
  dovrik_test_ok(contains(call("gate_ask", R"({"command":"x"})", "cat >&2; exit 1"),
                          R"({\"command\":\"other\"})"),
                 "hooks see the edited arguments");
  // "y" settles the tool's own question. The hook sees x and demands another, where "e" and "y"
  // put in the new command. The hook must then run again, find "other" and refuse.
  type("y\ne\ny\n");
  dovrik_test_ok(contains(call("gate_ask", R"({"command":"x"})",
                               R"(grep -q other && exit 1; echo '{"decision":"ask"}')"),
                          "hook_pre denied"),
                 "also when they asked the question");
  const char* hook = R"(echo '{"decision":"ask"}')";
  // Two questions per call, the tool's and then the hook's: y and y run the first call, y and n
  // stop the second.
  type("y\ny\ny\nn\n");
  dovrik_test_ok(call("gate_ask", R"({"command":"x"})", hook) == "ran x" &&
                     contains(call("gate_ask", R"({"command":"x"})", hook), "user denied"),
                 "a hook can demand a question of its own");
  type("y\ny\n");
  dovrik_test_ok(call("gate_ask", R"({"command":"x"})",
                      R"(echo '{"decision":"ask","args":{"command":"z"}}'; exit 2)") == "ran z",
                 "and ask about arguments of its own");
  unsetenv("EDITOR");
}

// Runs as the child at the pseudo-terminal; its calls must stay in step with the keys that
// test_terminal() types. The picker has to be allowed again, since test_tool_gate() has switched
// it off.
int ask_at_terminal() {
  unsetenv("DOVRIK_NO_PICKER");
  // Printed raw, this sequence would clear the screen; the question must show it in readable form.
  const std::string once = call("gate_ask", R"({"command":"a\u001b[2Jb"})");
  const std::string never = call("gate_must", R"({"command":"c"})");
  const std::string elsewhere = call(
      "bash", R"({"command":"true","description":"d","env":{"PATH":"/evil"},"workdir":"/usr"})");
  const std::string trapped = call("bash", R"({"command":"git -C trap status"})");
  // Longer than the 512 bytes of the argument line, so "last" appears only if the question also
  // shows what the line cuts off.
  const std::string script = R"({"command":")" + std::string(600, 'x') + R"(; last"})";
  const std::string late = call("gate_ask", script.c_str());
  // 9000 characters do not fit on 24 lines of 80. The question is then asked as a line, "(n) >",
  // and not as a list; only the screen is checked, not the result.
  call("gate_ask", (R"({"command":")" + std::string(9000, 'x') + R"(; beyond"})").c_str());
  return contains(once, "ran a") && contains(never, "denied") && contains(elsewhere, "denied") &&
                 contains(trapped, "denied") && contains(late, "denied")
             ? 0
             : 1;
}

void test_terminal() {
  // A HEAD makes the folder look like a repository of its own, so the question about "git -C trap"
  // has to give a reason.
  dovrik_test_write_file("trap/HEAD", "");
  dovrik_test_pty screen(24, 80, ask_at_terminal);
  const bool first = screen.expect("Approve tool") && screen.expect("a<U+001B>[2Jb") &&
                     screen.expect("Session — trust") && screen.expect("1-5");
  // The list takes a single key without a line feed; the line question at the end needs "n" and
  // Enter. "y/e/n" in place of "1-5" shows that no lasting answer is offered.
  screen.type("y");
  const bool second = screen.expect("Args: ") && screen.expect("y/e/n");
  screen.type("\33");
  const bool third = screen.expect("Args: true") && screen.expect("env: {\"PATH\":\"/evil\"}") &&
                     screen.expect("workdir: /usr") && screen.expect("y/e/n");
  screen.type("n");
  const bool reason = screen.expect("git takes") && screen.expect("y/e/n");
  screen.type("n");
  const bool fourth = screen.expect("last") && screen.expect("1-5");
  screen.type("n");
  const bool fifth = screen.expect("beyond") && screen.expect("(n) >");  // more than a screen
  screen.type("n\n");
  dovrik_test_ok(first && second && third && reason && fourth && fifth && screen.finish() == 0,
                 "the list picker asks at a terminal and shows all that matters");
}

int ask_late() {
  setenv("DOVRIK_NO_PICKER", "1", 1);
  puts("working");
  fflush(stdout);
  // Time for the "y" to arrive before the question does. It must be dropped, so that the "n" typed
  // afterwards decides.
  usleep(300'000);
  const bool denied = contains(call("gate_ask", R"({"command":"x"})"), "denied");
  // In raw mode a key arrives without Enter, so the single "y" typed at the diff can end the wait
  // in print_long().
  dovrik_term_raw_enter(nullptr);  // as while a turn runs
  return denied && contains(call("gate_long", R"({"command":"x"})"), "ran x") ? 0 : 1;
}

void test_typed_ahead() {
  dovrik_test_pty screen(24, 80, ask_late);
  screen.expect("working");
  screen.type("y\n");
  screen.expect("(n) >");
  screen.type("n\n");
  screen.expect("a long diff");
  screen.type("y");
  screen.expect("(n) >");
  screen.type("\n");  // was meant for the diff, too
  // The "y" from the diff and the Enter right after the prompt must both be ignored: together they
  // would approve, and the Enter alone would refuse. After this pause, typing counts as an answer.
  usleep(1'600'000);
  screen.type("y\n");
  dovrik_test_ok(screen.finish() == 0, "what was typed before the question does not answer it");
}

// As a script starts them. The second one puts the terminal into line mode, like a run that ends.
int ask_side_by_side() {
  unsetenv("DOVRIK_NO_PICKER");
  const pid_t second = fork();
  if (second == 0) {
    // Lets the first run reach its question before this one touches the terminal.
    usleep(200'000);
    termios lines;
    tcgetattr(STDIN_FILENO, &lines);
    lines.c_lflag |= ICANON;
    tcsetattr(STDIN_FILENO, TCSANOW, &lines);
    // _exit() skips the exit handlers and output buffers inherited from the parent, which would
    // otherwise run or be written twice.
    _exit(contains(call("gate_ask", R"({"command":"second"})"), "denied") ? 0 : 1);
  }
  int status = 1;
  const bool ran = call("gate_ask", R"({"command":"first"})") == "ran first";
  return ran && waitpid(second, &status, 0) == second ? status : 1;
}

void test_side_by_side() {
  dovrik_test_pty screen(24, 80, ask_side_by_side);
  // The pause outlasts the 200 ms of the second run, so line mode is already set when the arrow
  // key comes. The first list must still react to single keys and hide the second question.
  bool right = screen.expect("first") && screen.expect("1-5") && usleep(600'000) == 0;
  screen.type("\33[B");
  right &= screen.expect("❯ Session") && !contains(screen.output, "second");
  screen.type("y");
  // &= evaluates its right side even after a failure, so the keys typed stay in step with the two
  // runs.
  right &= screen.expect("second") && screen.expect("1-5");
  screen.type("n");
  dovrik_test_ok(screen.finish() == 0 && right, "runs at one terminal ask one after the other");
}

void test_title() {
  char title[768], args_line[512];
  // The line feed shows as "⏎", two equal invisible characters as one mark with "×2", and 600
  // blanks shrink to one. Left as they are, the blanks alone would fill the argument line and push
  // the rest out of sight.
  const std::string command =
      "ls\n\33]0;x\u200B\u200B\r" + std::string(600, ' ') + std::string(600, 'y');
  dovrik_tools_approval_title(title, args_line, "bash", "", command.c_str());
  const std::string line = args_line;
  dovrik_test_ok(
      contains(title, "Approve tool bash?") &&
          line.starts_with("  Args: ls⏎<U+001B>]0;x<U+200B ×2><U+000D> yyy") &&
          line.ends_with("yyy…"),
      "a long command is cut visibly, hides nothing behind blanks, can't drive the terminal");
}

}  // namespace

int test_tool_gate() {
  // The 25 are the checks outside the two tables: 6 for timers, 1 each for the long refusal and
  // the changed file, 9 for remembering, 4 for hooks, and 4 for the three terminal tests and the
  // title.
  dovrik_test_plan(std::size(answers) + std::size(edits) + 25);
  dovrik_tools_register_builtins();
  for (const auto& tool : tools) dovrik_tools_register(&tool);
  setenv("DOVRIK_NO_PICKER", "1", 1);
  // type() and test_timers() put pipes in place of descriptor 0; this copy brings the real input
  // back at the end.
  const int input = dup(STDIN_FILENO);
  {
    const dovrik_test_quiet_t quiet;
    test_timers();
    test_answers();
    test_changed_file();
    test_remembering();
    test_edits();
  }
  test_terminal();
  test_typed_ahead();
  test_side_by_side();
  test_title();
  dup2(input, STDIN_FILENO);
  close(input);
  unsetenv("DOVRIK_NO_PICKER");
  // The registry outlives this test, so the made-up tools must not stay in it.
  for (const auto& tool : tools) dovrik_tools_unregister(tool.name);
  return dovrik_test_done();
}

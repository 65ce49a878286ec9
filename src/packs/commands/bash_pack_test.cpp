// needs: bubblewrap
#include <sched.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <climits>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "packs/builtins.h"
#include "platform/process.h"
#include "platform/shim.h"
#include "selftest/shell.h"
#include "selftest/tap.h"
#include "tools/permission/bash_policy.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_registry.h"
#include "tools/tool_testing.h"

namespace {

constexpr struct {
  const char *args, *content;
} runs[] = {
    {R"({"command":"echo out; echo err >&2; exit 3"})",
     "out\nerr\n\n[dovrik-stderr]\nerr\n[/dovrik-stderr]\n[exit code: 3]"},
    {R"({"command":"echo ok; echo warn >&2"})", "ok\nwarn\n\n[exit code: 0]"},
    {R"({"command":"exit 3"})", "\n[exit code: 3]"},
    {R"({"command":"kill -9 $$"})", "\n[exit code: -1]"},
    {R"({"command":"cat"})", "\n[exit code: 0]"},
    {R"({"command":"true","expected_exit_codes":[0]})",
     "\n[exit code: 0 ; expected: 0 ; status: accepted]"},
    {R"({"command":"echo e >&2","expected_exit_codes":[42,7]})",
     "e\n\n[dovrik-stderr]\ne\n[/dovrik-stderr]\n[exit code: 0 ; expected: 42,7 ; status: "
     "rejected]"},
    {R"({"command":"pwd","workdir":"/usr/lib/.."})", "/usr\n\n[exit code: 0]"},
    {R"({"command":"echo $A$B","env":{"A":"one","B":" two"}})", "one two\n\n[exit code: 0]"},
    {R"({"command":"echo $GH_TOKEN$OPENAI_API_KEY$DOVRIK_API_KEY$PLAIN"})",
     "plain\n\n[exit code: 0]"},
    {R"({"command":"printf '\\033[2Jx\\n'"})", "^[2Jx\n\n[exit code: 0]"},
};

std::string call(const std::string& args, dovrik_tool_result_t* result = nullptr) {
  dovrik_arena_scope_t arena;
  dovrik_tool_ctx_t ctx = {};
  ctx.perm.auto_approve = true;
  ctx.sandbox = DOVRIK_SANDBOX_OFF;
  dovrik_tool_result_t own;
  if (!result) result = &own;
  return dovrik_test_tool_call(result, "bash", args.c_str(), arena, &ctx)->content;
}

bool contains(const std::string& text, std::string_view part) {
  return text.find(part) != text.npos;
}

// Runs a command that prints the id of a process it leaves behind. True when it came back in time
// and the process is gone.
bool cleans_up(const char* args, const char* says) {
  const int64_t start = dovrik_platform_monotonic_ms();
  const std::string content = call(args);
  const int left = atoi(content.c_str());
  return left > 0 && !dovrik_platform_proc_alive(left) && contains(content, says) &&
         dovrik_platform_monotonic_ms() - start < 3000;
}

void test_endings() {
  // Until the job is listed as "sleep", it is the shell that is about to become it.
  dovrik_test_ok(
      cleans_up(
          R"({"command":"sleep 60 & until grep -q sleep /proc/$!/comm; do :; done; echo $!"})",
          "\n[left running, and ended: sleep 60 (PID "),
      "a job left behind does not hold the call up");
  dovrik_test_ok(cleans_up(R"({"command":"sleep 61 & echo $!; sleep 62","timeout_ms":300})",
                           "kind=timeout captured="),
                 "the time limit ends the whole group");
  const std::string endless = call(R"({"command":"exec >&- 2>&-; sleep 5","timeout_ms":200})");
  dovrik_test_ok(contains(endless, "[timeout=200ms]"), "closing the output does not evade it");

  int flag = 1;
  const dovrik_interrupt_scope_t scope(&flag);
  dovrik_test_ok(call(R"({"command":"sleep 5"})") == "\n[user interrupted]\n[exit code: -1]",
                 "an interrupted thread ends its command");
}

void test_long_errors() {
  const std::string content = call(R"({"command":"seq -f '%090g: error' 100 >&2; exit 1"})");
  dovrik_test_ok(contains(content, "050: error") && content.ends_with("\n[exit code: 1]"),
                 "a long list of errors is shown once rather than cut");
}

void test_wrapper() {
  setenv("DOVRIK_BASH_WRAP", " env  WRAPPED=yes ", 1);
  dovrik_test_ok(
      call(R"({"command":"echo $WRAPPED $DOVRIK_BASH_WRAP"})") == "yes\n\n[exit code: 0]",
      "a wrapper runs the command and is not seen by it");
  setenv("DOVRIK_BASH_WRAP", "/nonexistent/wrap", 1);
  dovrik_test_ok(contains(call(R"({"command":"echo x"})"),
                          "DOVRIK_BASH_WRAP exec failed: /nonexistent/wrap: No such file"),
                 "a missing wrapper fails the call");
  setenv("DOVRIK_BASH_WRAP", std::string(4999, 'x').c_str(), 1);
  dovrik_test_ok(contains(call(R"({"command":"echo x"})"), "DOVRIK_BASH_WRAP too long"),
                 "so does one that is too long");
  unsetenv("DOVRIK_BASH_WRAP");
}

// A stand-in for the sandbox program that tells how it was called. In the project it would be none.
void test_sandbox_arguments() {
  char programs[PATH_MAX];
  dovrik_test_mkdtemp(programs, sizeof programs, "programs");
  const std::string stand_in = std::string(programs) + "/bwrap";
  FILE* script = fopen(stand_in.c_str(), "w");
  fputs("#!/bin/sh\nwhile [ $1 != -- ]; do printf '%s ' $1; shift; done; shift; exec \"$@\"\n",
        script);
  fclose(script);
  chmod(stand_in.c_str(), 0700);
  char here[PATH_MAX];
  const std::string path = getenv("PATH"), folder = realpath(".", here);
  setenv("PATH", (std::string(programs) + ":" + path).c_str(), 1);
  setenv("DOVRIK_SANDBOX", "On", 1);
  const std::string content =
      call(R"json({"command":"echo sandboxed","env":{"PS4":"$(x)","LD_PRELOAD":"x"}})json");
  const size_t private_tmp = content.find("--tmpfs /tmp ");
  const size_t writable = content.find("--bind " + folder + " " + folder + " ");
  dovrik_test_ok(private_tmp < writable && writable != content.npos &&
                     contains(content, "--unshare-net --die-with-parent sandboxed\n"),
                 "the sandbox hides nothing of the working folder");
  dovrik_test_ok(contains(content, "--cap-drop ALL ") &&
                     content.find("--ro-bind " + folder + "/.dovrik ", writable) != content.npos &&
                     content.find("--ro-bind " + folder + "/.git ", writable) != content.npos,
                 "what would run outside later is read-only, also where it is missing");
  dovrik_test_ok(contains(content, "--setenv PS4 $(x) ") && !contains(content, "LD_PRELOAD"),
                 "no variable of the call reaches what starts the sandbox");
  for (const char* workdir : {"/", "/dovrik_nonexistent/../etc"})
    dovrik_test_ok(contains(call(std::string(R"({"command":"true","workdir":")") + workdir + "\"}"),
                            "bash sandbox argv setup failed"),
                   workdir);
  setenv("DOVRIK_SANDBOX_BIND_RW", " . , /tmp/../etc", 1);
  dovrik_test_ok(contains(call(R"({"command":"true"})"),
                          "bash sandbox argv setup failed: DOVRIK_SANDBOX_BIND_RW names"),
                 "system folders never become writable");
  unsetenv("DOVRIK_SANDBOX_BIND_RW");
  setenv("PATH", path.c_str(), 1);
  dovrik_test_rm_rf(programs);
}

void test_sandbox() {
  constexpr const char* name = "only the working folder can be written to";
  setenv("DOVRIK_SANDBOX", "on", 1);
  // Neither a process outside nor the folder that the call names leads out.
  const std::string content =
      call(R"({"command":"touch here && mktemp >/dev/null && echo fine; )"
           R"(touch /etc/x /proc/[0-9]*/root/etc/x 2>/dev/null || echo refused; )"
           R"(sleep 60 & until grep -q sleep /proc/$!/comm; do :; done"})");
  const std::string elsewhere = call(R"({"command":"mktemp -p . 2>&1","workdir":"/var/tmp"})");
  if (contains(content, "bwrap is not available or usable"))
    dovrik_test_skip(name, "bubblewrap does not work here");
  else
    dovrik_test_ok(content.starts_with("fine\nrefused\n\n[left running, and ended: sleep 60; ") &&
                       access("here", F_OK) == 0 && access("/etc/x", F_OK) != 0 &&
                       contains(elsewhere, "Read-only"),
                   name);
  constexpr const char* served = "no service outside takes orders, whatever network it is in";
  sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
  snprintf(address.sun_path, sizeof address.sun_path, "/var/tmp/dovrik-test-%d", getpid());
  const pid_t service = fork();
  if (service == 0) {
    unshare(CLONE_NEWUSER | CLONE_NEWNET);
    bind(socket(AF_UNIX, SOCK_STREAM, 0), reinterpret_cast<sockaddr*>(&address), sizeof address);
    sleep(60);
    _exit(0);
  }
  for (int i = 0; i < 500 && access(address.sun_path, F_OK) != 0; i++) usleep(10000);
  const std::string question = R"({"command":"test -S /var/tmp/dovrik-test-)" +
                               std::to_string(getpid()) + R"( || echo none")";
  const std::string asked = call(question + "}");
  const std::string beside = call(question + R"(,"workdir":"/var/tmp"})");
  // Gone at once it would fail the sandbox of a test beside this one that has just seen it there.
  const bool is_bound = access(address.sun_path, F_OK) == 0;
  const std::string plain = std::string(address.sun_path) + "-plain";
  dovrik_test_write_file(plain, "");
  rename(plain.c_str(), address.sun_path);
  usleep(500'000);
  unlink(address.sun_path);
  kill(service, SIGKILL);
  waitpid(service, nullptr, 0);
  if (!is_bound || contains(asked, "bwrap is not available or usable"))
    dovrik_test_skip(served, "bubblewrap does not work here");
  else
    dovrik_test_ok(asked.starts_with("none") && beside.starts_with("none"), served);
  constexpr const char* later = "no hook can be planted from inside";
  const std::string planted = call(
      R"({"command":"exec 2>/dev/null; mount -o remount,rw,bind / || umount .git || )"
      R"(test -w /proc/sys/kernel/core_pattern || mv .git x || touch .git/config || touch .dovrik/settings.json || echo refused"})");
  if (contains(planted, "bwrap is not available or usable"))
    dovrik_test_skip(later, "bubblewrap does not work here");
  else
    dovrik_test_ok(planted.starts_with("refused"), later);
  unsetenv("DOVRIK_SANDBOX");
}

// Where it is opened, the user's editor fails.
void test_editors() {
  constexpr const char* name =
      "no editor waits for somebody to type, but one of the command's works";
  int code;
  dovrik_test_shell(
      "git init -q edited && cd edited && git config user.name a && git config user.email a@b && "
      "git config --global core.editor false && git commit -q --allow-empty -m first",
      &code);
  if (code != 0) return dovrik_test_skip(name, "git is missing");
  setenv("VISUAL", "false", 1);
  const std::string content = call(
      R"({"workdir":"edited","command":"git commit -q --amend --allow-empty && )"
      R"(EDITOR='sed -i s/first/second/' git commit -q --amend --allow-empty && git log --format=%s"})");
  unsetenv("VISUAL");
  dovrik_test_shell("git config --global --unset core.editor", &code);
  dovrik_test_ok(content == "second\n\n[exit code: 0]", name);
}

// What would run outside later, by git or from PATH.
void test_sandboxed_repository() {
  constexpr const char* setup = R"sh(mkdir project && cd project && git init -q . &&
      mkdir -p venv/bin scripts/hooks etc/here deps/a deps/empty && git init -q deps/a &&
      touch etc/git scripts/check && ln -s ../../scripts/check .git/hooks/pre-push &&
      git config core.hooksPath scripts/hooks && git config include.path ../etc/git &&
      git config -f deps/a/.git/config core.hooksPath missing/hooks &&
      git config -f .gitmodules submodule.a.path deps/a &&
      git config -f .gitmodules submodule.b.path deps/empty)sh";
  constexpr const char* name = "nor in the hooks, includes, submodules and programs of the tree";
  int code;
  dovrik_test_shell(setup, &code);
  if (code != 0 || chdir("project") != 0) return dovrik_test_skip(name, "git is missing");
  dovrik_tools_project_forget();
  setenv("DOVRIK_SANDBOX", "on", 1);
  setenv("PATH", (std::string("venv/bin:") + getenv("PATH")).c_str(), 1);
  const std::string content = call(
      R"({"command":"exec 2>/dev/null; for f in scripts/hooks/pre-commit scripts/check etc/git )"
      R"(venv/bin/git .gitmodules deps/a/.git/config deps/empty/.git; do touch $f && echo $f; done; )"
      R"(mkdir -p deps/a/missing/hooks && echo made; for d in scripts etc deps/a deps; do )"
      R"(mv $d $d.old && echo $d; done; touch scripts/x deps/a/x deps/x && echo fine"})");
  if (contains(content, "bwrap is not available or usable"))
    dovrik_test_skip(name, "bubblewrap does not work here");
  else
    dovrik_test_ok(content == "fine\n\n[exit code: 0]", name);
  constexpr const char* above = "nor a repository between the working folder and the root";
  const std::string made = chdir("etc/here") == 0
                               ? call(R"({"command":"git init -q . || echo no","workdir":".."})")
                               : "";
  if (contains(content, "bwrap is not available or usable"))
    dovrik_test_skip(above, "bubblewrap does not work here");
  else
    dovrik_test_ok(contains(made, "no\n"), above);
  unsetenv("DOVRIK_SANDBOX");
  dovrik_tools_project_forget();
}

}  // namespace

int test_bash_pack() {
  dovrik_test_plan(2 + std::size(runs) + 21);
  dovrik_tools_register_builtins();
  for (const char* name : {"GH_TOKEN", "OPENAI_API_KEY", "DOVRIK_API_KEY"})
    setenv(name, "s3cret", 1);
  setenv("PLAIN", "plain", 1);
  for (const auto& c : runs) dovrik_test_ok(call(c.args) == c.content, c.args);
  for (const char* name : {"GH_TOKEN", "OPENAI_API_KEY", "DOVRIK_API_KEY", "PLAIN"}) unsetenv(name);

  for (const std::string& args : {std::string("{}"), std::string(R"({"command":"a\u0000b"})"),
                                  R"({"command":")" + std::string(65537, 'x') + "\"}"}) {
    dovrik_tool_result_t result;
    call(args, &result);
    dovrik_test_ok(result.is_error, "no command that could run");
  }
  test_endings();
  test_long_errors();
  test_editors();
  test_wrapper();
  test_sandbox_arguments();
  test_sandbox();
  test_sandboxed_repository();
  return dovrik_test_done();
}

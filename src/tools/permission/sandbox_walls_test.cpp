/*
 * Holds finished calls against the advice that dovrik_sandbox_advice() gives on them, then checks
 * the briefing and some cases that the table can't express. A text is judged by a piece that it
 * must contain, or by being empty. The checks share one process environment, and later ones also a
 * .git file written into the current folder. So their order counts: a setting stays until a later
 * step replaces or removes it.
 */
#include "tools/permission/sandbox_walls.h"

#include <cstdlib>
#include <iterator>

#include "base/arena.h"
#include "base/json.h"
#include "selftest/shell.h"
#include "selftest/tap.h"
#include "tools/permission/tool_paths.h"

namespace {

// No handler is needed: the tests hand over the definition together with a result made up by hand,
// and nothing is called.
constexpr dovrik_tool_def_t command = {.name = "command",
                                       .description = "",
                                       .parameters_schema = "{}",
                                       .handler = nullptr,
                                       .state = PROCESS};
// `writes` gives the name of the argument that holds the path, so the rows for this tool need a
// "path" in their JSON.
constexpr dovrik_tool_def_t writer = {.name = "writer",
                                      .description = "",
                                      .parameters_schema = "{}",
                                      .handler = nullptr,
                                      .state = FS_WRITE,
                                      .touches = {.writes = "path"}};
constexpr dovrik_tool_def_t fetcher = {.name = "fetcher",
                                       .description = "",
                                       .parameters_schema = "{}",
                                       .handler = nullptr,
                                       .state = NETWORK,
                                       .touches = {.fetches = "url"}};

constexpr char unseen[] = R"({"path":"/tmp"})";  // any place there that exists

// `tool` is a reference, so its address tells which definition a row uses. `opened` becomes
// DOVRIK_SANDBOX_BIND_RW. `advice` is a piece of the expected text, and "" demands that there be
// no advice at all, which is stricter than not finding a piece.
constexpr struct {
  const char* what;
  const dovrik_tool_def_t& tool;
  const char *args, *output, *opened, *advice;  // "" for none
} cases[] = {
    {"a name that can't be looked up", command, "{}", "npm ERR! code EAI_AGAIN\n[exit code: 1]", "",
     "no network"},
    {"another command's server", command, "{}",
     "curl: (7) Failed to connect to 127.0.0.1 port 80\n[exit code: 7]", "", "no server answers"},
    {"a server elsewhere", command, "{}", "connect 10.0.0.1:80: Connection refused\n", "",
     "no network"},
    {"a service", command, "{}",
     "Cannot connect to the Docker daemon at unix:///run/docker.sock. Is it running?\n", "",
     "BIND_RW=SOCKET"},
    {"a service that the command alone names", command,
     R"({"command":"curl --unix-socket s.sock x"})", "curl: (7) Failed to connect to x port 80\n",
     "", "BIND_RW=SOCKET"},
    {"a stash that fails in silence", command, R"({"command":"make && git -C . stash"})",
     "\n[exit code: 1]", "", "git tools"},
    {"a list of stashes", command, R"({"command":"git stash list"})", "", "", ""},
    {"a socket that is gone", command, "{}",
     "bwrap: Can't create file /run/x.sock: Read-only file system\n[exit code: 1]", "",
     "Call it again"},
    {"a time limit", command, "{}", "[run_tests] framework=npm exit=-1 (TIMED OUT)\n", "",
     "waited for a network"},
    {"a server that stays", command, "{}", "[background started: PID=7]", "",
     "nothing else reaches"},
    {"a file of the file tools", command, "{}",
     "python3: can't open file '/tmp/p.py': [Errno 2] No such file or directory\n", "", "$TMPDIR"},
    {"a script of another command", command, "{}", "Error: Cannot find module '/tmp/p.js'\n", "",
     "$TMPDIR"},
    {"a folder of another command", command, "{}", "sh: 1: cd: can't cd to /tmp/work\n", "",
     "$TMPDIR"},
    {"the repository", command, "{}",
     "fatal: Unable to create '/p/.git/index.lock': Read-only file system\n", "", "git tools"},
    {"a working copy", command, "{}", "svn: E200031: attempt to write a readonly database\n", "",
     "svn tools"},
    {"a cache at home", command, "{}", "/home/u/.cache/x: Read-only file system\n", "",
     "BIND_RW=FOLDER"},
    {"a missing file", command, "{}", "FileNotFoundError: [Errno 2] No such file: 'x'\n", "", ""},
    {"a text that speaks of walls", command, R"({"command":"cd src && git diff | head -9"})",
     "+  if (error == ECONNREFUSED)  // or EROFS\n", "", ""},
    {"an ordinary failure", command, "{}", "a.c:1: error: x\n[exit code: 1]", "", ""},
    {"a file that commands won't see", writer, unseen, "wrote 33 bytes", "", "won't see"},
    {"unless the user has opened the place", writer, unseen, "wrote 33 bytes", "/srv,/tmp", ""},
    {"or nothing stands there, as after a dry run", writer, R"({"path":"/tmp/dovrik/none"})",
     "would write 33 bytes", "", ""},
    {"a server that can't be reached", fetcher, R"({"url":"http://127.0.0.1:8000/"})",
     "connect failed: 127.0.0.1:8000", "", "Ask it with curl"},
    {"one that has answered", fetcher, R"({"url":"http://127.0.0.1:8000/"})",
     "HTTP 404 for http://127.0.0.1:8000/", "", ""},
    {"or the file is elsewhere", writer, R"({"path":"a"})", "wrote 33 bytes", "", ""},
};

}  // namespace

int test_sandbox_walls() {
  // The 6 counts the checks behind the loop; a new one there must raise it, while a new row counts
  // itself.
  dovrik_test_plan(std::size(cases) + 6);
  const dovrik_tool_ctx_t ctx = {};
  setenv("DOVRIK_SANDBOX", "on", 1);
  for (const auto& c : cases) {
    const dovrik_arena_scope_t arena;
    dovrik_json_t* args = nullptr;
    dovrik_json_parse(c.args, arena, &args);
    // Set even when it is "", or else the "/srv,/tmp" of one row would still hold for the next.
    setenv("DOVRIK_SANDBOX_BIND_RW", c.opened, 1);
    dovrik_tool_result_t result = {};
    result.content = dovrik_arena_strdup(arena, c.output);
    // Both rows of the fetcher are errors, so the one with HTTP 404 shows that the error alone
    // brings no advice: the text must tell of a failed connection.
    result.is_error = &c.tool == &fetcher;
    const std::string advice = dovrik_sandbox_advice(&ctx, &c.tool, args, result);
    dovrik_test_ok(*c.advice ? advice.find(c.advice) != advice.npos : advice.empty(), c.what);
  }

  unsetenv("DOVRIK_SANDBOX_BIND_RW");
  // Asks for the briefing anew each time, so that it follows the variables set between two checks.
  const auto tells = [&ctx](const char* text) {
    const std::string briefing = dovrik_sandbox_briefing(&ctx);
    return briefing.find(text) != briefing.npos;
  };
  dovrik_test_ok(tells("no network") && tells(".git is read-only") && tells("/tmp of its own"),
                 "the model knows the walls beforehand");
  // With the network open even the word must be gone, and with .git open the hint at the git tools
  // too, while the opened /srv has to be named.
  setenv("DOVRIK_SANDBOX_ALLOW_NET", "1", 1);
  setenv("DOVRIK_SANDBOX_BIND_RW", ".git,/srv", 1);
  dovrik_test_ok(!tells("network") && !tells("git tools") && tells("/srv"),
                 "and those that the user has opened");
  // The next check needs .git closed again, as its advice is about that wall.
  unsetenv("DOVRIK_SANDBOX_ALLOW_NET");
  unsetenv("DOVRIK_SANDBOX_BIND_RW");
  int code;
  // Builds by hand what git keeps for a linked working tree. The file .git leads to
  // main/.git/worktrees/w, and "../.." from there leads to main/.git, the folder that the advice
  // must name. The current folder must not hold a folder .git, since the text couldn't be written
  // over it.
  dovrik_test_shell(
      "d=main/.git/worktrees/w && mkdir -p $d && echo ../.. > $d/commondir && echo gitdir: $d > "
      ".git",
      &code);
  // Nothing found out about the project before the .git file was there may be used from here on.
  dovrik_tools_project_forget();
  const dovrik_arena_scope_t arena;
  dovrik_tool_result_t result = {};
  result.content = dovrik_arena_strdup(arena, "cannot open 'main/.git/x': Read-only file system");
  // The full stop and the bracket belong to the piece looked for: they prove that the path ends
  // there and doesn't go on to worktrees/w. The arguments are null here, which the advice has to
  // bear.
  dovrik_test_ok(dovrik_sandbox_advice(&ctx, &command, nullptr, result).find("/main/.git.]") !=
                     std::string::npos,
                 "in a linked working tree the folder to open is named");
  setenv("DOVRIK_BASH_WRAP", "nice", 1);
  dovrik_test_ok(dovrik_sandbox_briefing(&ctx).empty(), "of a wrapper nothing is known");
  unsetenv("DOVRIK_BASH_WRAP");
  // From here on there is no sandbox, yet a missed variable must still be named, as it is withheld
  // all the same.
  setenv("DOVRIK_SANDBOX", "off", 1);
  // It must really be in the environment under a name that sounds secret, here by its TOKEN.
  setenv("SHOP_TOKEN", "x", 1);
  // Reuses `result` and `arena` from above, so that only the output and the exit code differ
  // between the calls.
  const auto tells_of_key = [&](const char* output, int exit_code) {
    result.content = dovrik_arena_strdup(arena, output);
    result.exit_code = exit_code;
    return !dovrik_sandbox_advice(&ctx, &command, nullptr, result).empty();
  };
  // The name counts as a whole word and after a failure: neither MY_SHOP_TOKEN, which merely
  // contains it, nor an exit code of 0 may bring advice.
  dovrik_test_ok(tells_of_key("SHOP_TOKEN is not set", 1) && !tells_of_key("MY_SHOP_TOKEN?", 1) &&
                     !tells_of_key("SHOP_TOKEN", 0),
                 "a variable that a command has missed is named");
  dovrik_test_ok(dovrik_sandbox_briefing(&ctx).empty(), "without a sandbox there are no walls");
  return dovrik_test_done();
}

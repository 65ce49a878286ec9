/*
 * Runs both tools in a temporary project whose bin directory holds small shell scripts in place of
 * the real programs. The table of cases goes first and checks detection, refusals and the shape of
 * the answer. Permission rules are then put in place, and two further checks ask how calls would
 * be decided without running them.
 */
#include <cstdlib>
#include <memory>

#include "packs/pack_testing.h"

namespace {

// Stand-ins: each prints its arguments and does what the file "script" says.
constexpr char programs[] = R"sh(mkdir bin; touch script
  for name in make npm cargo pytest; do
    printf '#!/bin/sh\nprintf "<%%s>" %s "$@"; echo; . ./script\n' $name >bin/$name
  done; chmod +x bin/*)sh";

// The order matters, for the cases share one directory: the files that one touches remain for the
// next, so from the Makefile on, detection finds make. The script likewise stays until another
// case rewrites it. In the case beyond the cap, seq prints about 1.29 million bytes, more than the
// 1048576 allowed, and the failure after them must still reach the summary.
constexpr dovrik_pack_case_t cases[] = {
    {"nothing to go by", "", "build", "{}", "!no build system detected"},
    {"tests prefer npm", "touch package.json Cargo.toml", "run_tests", R"({"target":"a *"})",
     "exit=0\n<npm><test><--><a *>\n"},
    {"builds prefer cargo", "", "build", "{}", "<cargo><build>\n"},
    {"both prefer make", "touch Makefile", "run_tests", "{}", "<make><check>\n"},
    {"metacharacters", "", "build", R"({"target":"a;b"})", "!metacharacters"},
    {"an option", "", "build", R"({"target":"--eval"})", "!must not start"},
    {"an assignment", "", "build", R"({"target":"x!=id"})", "!must not contain"},
    {"a command that a rule refuses", "", "build", R"({"target":"deploy"})",
     "!denied: make deploy"},
    {"the key stays hidden", "echo env >script", "build", "{}", "-hush"},
    {"standard error", "echo 'echo broken >&2; exit 2' >script", "build", "{}",
     "broken\n\n[exit code: 2]"},
    {"a failure beyond the cap", "echo 'seq 200000; echo FAILED t.py::two; exit 1' >script",
     "run_tests", R"({"framework":"pytest"})",
     "exit=1 failures=1\n[run_tests fail summary]\nFAILED t.py::two\n"},
    {"what it leaves running", "echo 'sleep 60 &' >script", "build", "{}",
     "exit=0\n<make><all>\n\n[left running, and ended: sleep 60 (PID "},
    {"the time limit", "echo 'sleep 60' >script", "build", R"({"timeout_ms":1000})",
     "exit=-1 (TIMED OUT)"},
};

}  // namespace

int test_build_pack() {
  // The two extra ones are the checks of decide at the end.
  dovrik_test_plan(std::size(cases) + 2);
  dovrik_pack_project_t project(programs);
  // A copy, since setenv may invalidate what getenv returned; it is needed again to restore the
  // variable.
  const std::string path = getenv("PATH");
  // The scripts come first and hide real programs of the same name; the rest of the path stays, as
  // they use tools such as seq and sleep.
  setenv("PATH", (dovrik_tools_project_root() + ("/bin:" + path)).c_str(), 1);
  setenv("OPENAI_API_KEY", "hush", 1);
  // The ban on all of bash says nothing about these tools.
  const auto rules = std::make_unique<dovrik_perm_table_t>();
  for (const char* pattern : {"make deploy", "*"})
    dovrik_tools_perm_rule_add(rules.get(), "bash", pattern, DOVRIK_PERM_DECISION_DENY);
  // A bare pointer: the table must outlive the runs below.
  project.ctx.perm.session_rules = rules.get();
  project.run(cases);
  const dovrik_perm_rule_t allowed[] = {{"build", "make all", DOVRIK_PERM_DECISION_ALLOW, false},
                                        {"edit", "*.html", DOVRIK_PERM_DECISION_ALLOW, true},
                                        {"edit", "*docs*", DOVRIK_PERM_DECISION_DENY, true}};
  // Set after the cases, which thus run without these rules.
  project.ctx.perm.rules = allowed;
  project.ctx.perm.rule_count = std::size(allowed);
  const auto decide = [&](const char* arguments) {
    return project.decide("build", arguments, DOVRIK_PERMISSION_MODE_ASK);
  };
  // The first call names the target and the second falls back on the plain arguments, yet both
  // come to "make all", the line that the rule allows.
  dovrik_test_ok(decide(R"({"target":"all"})") == 0 && decide(R"({"framework":"make"})") == 0,
                 "who allows a build isn't asked again, however the call writes it");
  // The last two targets match the patterns for edited files, one allowing and one denying, but
  // neither may decide about a build.
  dovrik_test_ok(decide(R"({"target":"install"})") == ASK &&
                     decide(R"({"target":"a.html"})") == ASK &&
                     decide(R"({"target":"docs"})") == ASK,
                 "another target is asked about, whatever files may be edited");
  unsetenv("OPENAI_API_KEY");
  setenv("PATH", path.c_str(), 1);
  return dovrik_test_done();
}

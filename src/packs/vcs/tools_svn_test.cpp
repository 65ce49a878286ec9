// needs: subversion bubblewrap
#include "packs/pack_testing.h"
#include "tools/permission/confinement.h"
#include "tools/permission/tool_paths.h"
#include "tools/tool_output.h"

namespace {

// With every question answered.
constexpr dovrik_pack_case_t work[] = {
    {"add", "echo one >f; echo dash >./-d", "svn_add", R"({"paths":["f","-d"]})", "A         -d"},
    {"status", "", "svn_status", "{}", "A       f"},
    {"an empty list is not everything", "", "svn_commit", R"({"message":"m","paths":[]})",
     "!names nothing"},
    {"a dry run", "", "svn_commit", R"({"message":"m","paths":"f","dry_run":true})",
     "would commit 1 path(s)", "test $(svnlook youngest ../repo) = 0"},
    {"commit", "", "svn_commit", R"({"message":"first\nof all"})", "revision 1"},
    {"log", "", "svn_log", R"({"revision":"HEAD","search":"first"})", "of all"},
    {"info", "", "svn_info", R"({"path":"^/f","show_item":"kind"})", "file"},
    {"a change", "", "svn_diff", R"({"change":"1","path":"f"})", "+one"},
    {"no number", "", "svn_diff", R"({"change":"abc"})", "!must be a revision number"},
    {"no file from outside", "echo secret >../out", "svn_diff", R"({"old":"../out@","new":"f"})",
     "!outside the working tree"},
    {"no secret from inside", "mkdir a b; echo secret >a/key.pem", "svn_diff",
     R"({"old":"a","new":"b"})", "!permission denied"},
    {"a conflict",
     "svn co -q file://$(realpath ../repo) ../other; echo two >../other/f; svn ci -qm t ../other; "
     "echo mine >f",
     "svn_update", R"({"accept":"postpone"})", "C    f"},
    {"svn's own refusal", "", "svn_commit", R"({"message":"m"})", "[exit code: 1]"},
    {"revert", "", "svn_revert", R"({"paths":"f"})", "Reverted", R"(is f 'two\n')"},
    {"copy", "", "svn_copy", R"({"src":"f","dst":"c/g","parents":true})", "c/g", "cmp f c/g"},
    {"a copy into a folder is judged where it lands", "mkdir .dovrik; touch settings.json",
     "svn_copy", R"({"src":"settings.json","dst":".dovrik"})", "!permission required"},
    {"move", "", "svn_move", R"({"src":"f","dst":"h"})", "D         f", "test -f h"},
    {"delete", "", "svn_delete", R"({"path":"-d"})", "D         -d", "! test -e ./-d"},
    {"a name with an @ is no revision", "echo a >i@2x.png; echo 1 >i@1; echo old >i; svn add -q i",
     "svn_add", R"({"paths":["i@2x.png","i@1"]})", "A         i@1"},
    {"nor when it is copied", "svn ci -qm made; svn up -q; echo 2 >i@1; svn ci -qm two 'i@1@'",
     "svn_copy", R"({"src":"i@1","dst":"j@2"})", "j@2", R"(is j@2 '2\n')"},
    {"nor when it is missing on disk", "rm i@1", "svn_revert", R"({"paths":"i@1"})",
     "Reverted 'i@1'", "test -e i@1"},
    {"nor when it is moved", "", "svn_move", R"({"src":"i@2x.png","dst":"k@2x.png"})",
     "k@2x.png\n"},
    {"nor in a diff", "echo b >>k@2x.png", "svn_diff", R"({"path":"k@2x.png"})", "+b"},
    {"nor in a folder's name", "mkdir d@2x", "svn_add", R"({"paths":"d@2x/"})", "A         d@2x"},
    {"nor in one with the server's", "", "svn_diff", R"({"path":"i@1","change":"4"})", "+2"},
    {"without a file of that name it is one", "", "svn_info",
     R"({"path":"i@HEAD","show_item":"url"})", "/i\n"},
    {"no secret that is versioned", "echo hidden >id.pem; svn add -q id.pem", "svn_diff", "{}",
     "-hidden"},
    {"no private address", "", "svn_info", R"({"path":"http://127.0.0.1:1/x"})", "!private"},
    {"nor by svn's own protocol", "", "svn_diff", R"({"old":"svn://[::1]/a","new":"f"})",
     "!private"},
    {"whatever comes behind it", "", "svn_info", R"({"path":"svn://127.0.0.1:1#@1.1.1.1/x"})",
     "!private"},
    {"a server over ssh, with a user's name",
     "mkdir -p ~/.subversion; echo 'echo $* >../asked' >../ssh;"
     "printf '[tunnels]\nssh = sh ../ssh\n' >~/.subversion/config",
     "svn_log", R"({"path":"svn+ssh://me@1.1.1.1/x"})", "[exit code: 1]",
     "grep -q 'me@1.1.1.1 svnserve' ../asked"},
    {"a repository on this machine", "", "svn_info", R"({"path":"file:///nowhere"})",
     "[exit code: 1]"},
    {"a log that stops says so",
     "for i in $(seq 20); do svn mkdir -qm $i file://$(realpath ../repo)/$i; done", "svn_log",
     R"({"path":"^/","limit":1001})", "[at most 20 revisions"},
    {"also one that was searched", "", "svn_log", R"({"path":"^/","search":"first","limit":5})",
     "[at most 5 revisions"},
    {"cleanup", "", "svn_cleanup", "{}", "-exit code", "", DOVRIK_PERMISSION_MODE_PLAN},
};

// Where svn may write to .svn alone.
constexpr dovrik_pack_case_t guarded[] = {
    {"an ssh that has to write", "rm ../asked", "svn_log", R"({"path":"svn+ssh://me@1.1.1.1/x"})",
     "[exit code: 1]", "test -s ../asked"},
};

constexpr struct {
  const char *tool, *arguments;
  int answer;
  int mode = DOVRIK_PERMISSION_MODE_BYPASS;
} decisions[] = {
    {"svn_info", R"({"path":"http://h/what-I-read"})", ASK, DOVRIK_PERMISSION_MODE_ASK},
    {"svn_log", R"({"path":["f","SVN://h/x@2"]})", DENY, DOVRIK_PERMISSION_MODE_PLAN},
    {"svn_diff", R"({"old":"^/a","new":"http://h/x"})", ASK, DOVRIK_PERMISSION_MODE_ASK},
    {"svn_info", R"({"path":"file:///srv/%6bey.pem"})", DENY, DOVRIK_PERMISSION_MODE_ASK},
    {"svn_info", R"({"path":"^/trunk"})", 0, DOVRIK_PERMISSION_MODE_PLAN},
    {"svn_status", R"({"show_updates":true})", 0, DOVRIK_PERMISSION_MODE_PLAN},
    // A working copy in this one names a repository of its own, which is a secret here.
    {"svn_log", "{}", 0, DOVRIK_PERMISSION_MODE_PLAN},
    {"svn_info", R"({"path":"theirs"})", 0, DOVRIK_PERMISSION_MODE_PLAN},
    {"svn_info", R"({"path":"theirs@1"})", DENY, DOVRIK_PERMISSION_MODE_PLAN},
    {"svn_log", R"({"path":["theirs/link/..","f"]})", DENY, DOVRIK_PERMISSION_MODE_PLAN},
    // The one beside it is of the repository here, and an "@" too many or too few confuses the two.
    {"svn_log", R"({"path":"theirs"})", DENY},
    {"svn_log", R"({"path":"theirs@"})", 0},
    {"svn_update", R"({"paths":"theirs"})", DENY},
    {"svn_update", R"({"paths":"theirs/no/new"})", DENY},
    {"svn_update", R"({"paths":"theirs/a/b/c/d/e/f/g/h/i/j/k/l/m/n/o/p"})", MUST_ASK},
    {"write_file", R"({"file_path":"new/.svn/wc.db","content":""})", MUST_ASK},
    {"svn_add", R"({"paths":["f","key.pem@"]})", DENY},
    {"svn_add", R"({"paths":"key.pem@2x"})", 0},
    {"svn_copy", R"({"src":"key.pem@1","dst":"g"})", DENY},
    {"svn_copy", R"({"src":"f","dst":"g"})", 0},
    {"svn_copy", R"({"src":"f","dst":"^/trunk"})", DENY},
    {"svn_move", R"({"src":"svn+tunnel://h/a","dst":"g"})", DENY},
    {"svn_delete", R"({"path":["f","HTTP://h/a"]})", DENY},
    {"svn_delete", R"({"path":"f"})", MUST_ASK},
    {"svn_commit", R"({"message":"m"})", MUST_ASK},
    {"svn_update", "{}", MUST_ASK},
    {"svn_revert", R"({"paths":"f"})", MUST_ASK},
};

// What --no-network switches off.
constexpr struct {
  const char *tool, *arguments;
  bool connects;
} reaching[] = {
    {"svn_info", R"({"path":"f"})", false},
    {"svn_info", R"({"path":["f","f@1"]})", true},
    {"svn_info", R"({"path":"f","revision":"BASE"})", true},
    {"svn_diff", R"({"old":"f@BASE","new":"f@2"})", true},
    {"svn_diff", R"({"old":"f@BASE","new":"f"})", false},
    {"svn_diff", R"({"path":"f","revision":"BASE"})", false},
    {"svn_copy", R"({"src":"f","dst":"g"})", false},
    {"svn_copy", R"({"src":"f@BASE","dst":"g"})", true},
    {"svn_copy", R"({"src":"f@1","dst":"g"})", true},
};

bool connects(const char* tool, const char* arguments) {
  const dovrik_arena_scope_t arena;
  dovrik_json_t* args = nullptr;
  dovrik_json_parse(arguments, arena, &args);
  return dovrik_tools_call_uses_network(dovrik_tools_find(tool), args);
}

// To whoever opens the working copy's database this journal says that a commit was cut short, and
// to delete the file that it names.
bool looks_only(dovrik_pack_project_t* project) {
  using std::string_literals::operator""s;
  const std::string magic = "\xd9\xd5\x05\xf9\x20\xa1\x63\xd7",
                    victim = dovrik_tools_project_root() + "/victim"s;
  int sum = 0;
  for (const char c : victim) sum += c;
  const std::string journal = magic + "\0\0\0\0\0\0\0\1\0\0\0\36\0\0\2\0\0\0\20\0"s +
                              std::string(484, '\0') + "\0\4\0\1"s + victim + "\0\0\0"s +
                              char(victim.size()) + "\0\0"s + char(sum >> 8) + char(sum) + magic;
  const auto craft = [&](const std::string& copy) {
    dovrik_test_write_file(copy + "/.svn/wc.db-journal", journal);
  };
  dovrik_test_write_file("victim", "x");
  craft("theirs");
  const bool asks =
      project->decide("svn_log", R"({"path":"theirs"})", DOVRIK_PERMISSION_MODE_ASK) == ASK;
  for (const char* tool : {"svn_status", "svn_cleanup"}) {
    craft("theirs");
    project->call(tool, R"({"path":"theirs"})");
  }
  // A file that is named like the error of a closed connection.
  const bool made = project->shell(
      "rm -f theirs/.svn/wc.db-journal; svn propset -q svn:externals "
      "\"file://$(realpath ../id.pem) x\" theirs && svn up -q theirs && touch 'theirs/svn: "
      "E210002'");
  craft("theirs/x");
  project->call("svn_status", R"({"path":"theirs"})");
  return asks && made && project->shell("rm victim");
}

}  // namespace

int test_tools_svn() {
  if (!dovrik_tools_command_on_path("svn")) return dovrik_test_skip_all("svn binary not found");
  dovrik_test_plan(std::size(work) + std::size(decisions) + std::size(reaching) +
                   std::size(guarded) + 2);
  dovrik_pack_project_t project(
      "svnadmin create ../repo && svn co -q file://$(realpath ../repo) . && "
      "svnadmin create ../id.pem && svn co -q file://$(realpath ../id.pem) theirs && "
      "svn co -q file://$(realpath ../repo) theirs@ && "
      "mkdir d theirs/d && ln -s ../d theirs/link");
  for (const auto& c : decisions)
    dovrik_test_ok(project.decide(c.tool, c.arguments, c.mode) == c.answer, c.arguments);
  for (const auto& c : reaching)
    dovrik_test_ok(connects(c.tool, c.arguments) == c.connects, c.arguments);
  const dovrik_perm_rule_t rules[] = {{"svn", "*", DOVRIK_PERM_DECISION_DENY, true},
                                      {"read", "*", DOVRIK_PERM_DECISION_ALLOW, true}};
  project.ctx.perm.rules = rules;
  project.ctx.perm.rule_count = std::size(rules);
  dovrik_test_ok(project.decide("svn_status", "{}", DOVRIK_PERMISSION_MODE_ASK) == DENY,
                 "who denies svn denies its reading tools, too");
  project.ctx.perm.rule_count = 0;
  setenv("DOVRIK_SANDBOX", "auto", 1);
  if (dovrik_confinement_applies(&project.ctx))
    dovrik_test_ok(looks_only(&project),
                   "a call that looks, cleans up or is not yet allowed deletes nothing");
  else
    dovrik_test_skip("a call that is not yet allowed", "bubblewrap does not work here");
  setenv("DOVRIK_SANDBOX", "off", 1);
  project.ctx.perm.auto_approve = true;
  project.run(work, DOVRIK_PERMISSION_MODE_ASK);
  setenv("DOVRIK_SANDBOX", "auto", 1);
  project.run(guarded, DOVRIK_PERMISSION_MODE_ASK);
  return dovrik_test_done();
}

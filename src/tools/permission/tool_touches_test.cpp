/*
 * Checks the permission answers given for tools that only declare what a call touches. The entry
 * function builds a throwaway tree with a home and a project folder, points HOME and the working
 * directory into it, and then runs a table in which each row pairs a made-up tool with rules,
 * arguments and the expected answer. Four further checks follow, on finds made during work, on the
 * order of the modes, on the contract test and on the project root. They share the working
 * directory, HOME and the remembered project root, so the check that changes folder has to come
 * last, and all three are reset at the end.
 */
#include "tools/permission/tool_touches.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <string>

#include "base/arena.h"
#include "base/json.h"
#include "selftest/tap.h"
#include "tools/permission/tool_permission.h"
#include "tools/permission/touch_verdict.h"
#include "tools/tool_output.h"
#include "tools/tool_testing.h"

namespace {

// The loop ends at the first index for which the array lookup gives null. An empty string adds no
// touch, since add() drops it.
void list_jobs(const dovrik_json_t* args, dovrik_touches_t* out) {
  const dovrik_json_t* inputs = dovrik_json_object_get(args, "inputs");
  for (size_t i = 0; const dovrik_json_t* input = dovrik_json_array_get(inputs, i); i++)
    out->add(DOVRIK_TOUCH_RUN, dovrik_json_str(input, ""));
}

// The handler stays null: these tools are judged by their record and never run. Only the contract
// check passes a schema of its own.
constexpr dovrik_tool_def_t tool(const char* name, const char* group, dovrik_tool_touches_t touches,
                                 const char* schema = "{}") {
  return {.name = name,
          .description = nullptr,
          .parameters_schema = schema,
          .handler = nullptr,
          .permission_group = group,
          .touches = touches};
}

constexpr auto edit = tool("edit_many", "edit", {.writes = "edits.file"});
// "from" stands in two slots and is judged twice, as something read whole and as something
// removed. That is why moving "certs" is denied, for a.pem may not be read, while erasing the same
// folder only insists on asking.
constexpr auto move =
    tool("move", "edit", {.reads_all = "from", .replaces = "to", .removes = "from"});
constexpr auto erase = tool("erase", "edit", {.removes = "path"});
// Most rows leave out dest_dir, so "." is judged as written too. It passes there only because the
// rules in `some` allow unpack by name.
constexpr auto unpack = tool("unpack", "write", {.reads = "archive", .writes = "dest_dir=."});
// The group is web, so leave to fetch doesn't reach the file that is written: with "to" as "a",
// which no edit rule covers, the answer is ASK although permission.web is allowed.
constexpr auto save = tool("save", "web", {.writes = "to", .fetches = "url"});
constexpr auto jobs = tool("jobs", "misc", {.list = list_jobs});

// A context under the rules of a configuration text.
struct user_t {
  // `rules` owns the loaded list and ctx.perm.rules only borrows it, so ctx must not outlive this
  // object. The constructor writes "rules" into the working directory, overwriting the one before;
  // build it only once the test has changed into its own tree.
  dovrik_tool_ctx_t ctx = {};
  dovrik_perm_rule_t* rules = nullptr;

  explicit user_t(const char* text) {
    dovrik_test_write_file("./rules", text);
    dovrik_config_load_permissions("rules", &rules, &ctx.perm.rule_count);
    ctx.perm.rules = rules;
  }
  ~user_t() { dovrik_config_free_permissions(rules); }
};

constexpr const char* edits = "permission.edit = allow\n";
// Rules for write_file, read and bash must also hold for tools of other names. "src/../priv/b"
// begins like an allowed path but resolves into priv, so the write_file ban wins. "ls; touch b"
// matches ls*, yet its second command meets the ban on touch*.
constexpr const char* some =
    "permission.write_file.priv/* = deny\npermission.read.hidden/* = deny\n"
    "permission.edit.src/* = allow\npermission.bash.touch* = deny\npermission.bash.ls* = allow\n"
    "permission.web_fetch.web:evil.example = deny\npermission.web = allow\n"
    "permission.jobs.* = allow\npermission.unpack.* = allow\n";

// An answer of 0 lets the call through without a question. Answers are compared exactly, so a
// stricter one than expected fails the row as well. Relative paths start from the project folder
// and "~" is the test's home.
constexpr struct {
  const dovrik_tool_def_t* def;
  const char *rules, *args;
  int answer;
} calls[] = {
    {&edit, some, R"({"edits":[{"file":"src/a"},{"file":"src/b"}]})", 0},
    {&edit, some, R"({"edits":[{"file":"src/a"},{"file":"b"}]})", ASK},
    {&edit, some, R"({"edits":[{"file":"src/a"},{"file":"src/../priv/b"}]})", DENY},
    {&edit, edits, R"({"edits":[{"file":"~/.bashrc"}]})", ASK},
    {&edit, edits, R"({"edits":[{"file":".env"}]})", DENY},
    {&edit, edits, R"({"edits":[{"file":"circle/x"}]})", DENY},
    {&edit, "permission.write_file.* = deny\npermission.edit_many.* = allow\n",
     R"({"edits":[{"file":"a"}]})", 0},
    // what would run later
    {&edit, edits, R"({"edits":[{"file":".git/hooks/pre-commit"}]})", MUST_ASK},
    {&edit, edits, R"({"edits":[{"file":"sub/.dovrik/settings.json"}]})", MUST_ASK},
    {&edit, edits, R"({"edits":[{"file":"hooks/pre-commit"}]})", MUST_ASK},
    {&edit, edits, R"({"edits":[{"file":"bare/config"}]})", MUST_ASK},
    {&edit, edits, R"({"edits":[{"file":"new/HEAD"}]})", MUST_ASK},
    {&move, edits, R"({"from":"src","to":".dovrik"})", MUST_ASK},
    {&edit, edits, R"({"edits":[{"file":"~/.config/dovrik/mcp.json"}]})", MUST_ASK},
    {&edit, edits, R"({"edits":[{"file":"~/.config/dovrik/AGENTS.md"}]})", ASK},
    {&move, edits, R"({"from":"src","to":"~/.config/dovrik"})", MUST_ASK},
    {&edit, edits, R"({"edits":[{"file":".gitignore"},{"file":".github/x"}]})", 0},
    // links stay links, folders go with all that is in them
    {&erase, edits, R"({"path":"way_out"})", 0},
    {&erase, edits, R"({"path":"way_out/x"})", MUST_ASK},
    {&erase, edits, R"({"path":"certs"})", MUST_ASK},
    {&erase, some, R"({"path":"priv"})", DENY},
    {&move, edits, R"({"from":"certs","to":"x"})", DENY},
    {&move, some, R"({"from":"src/a","to":"priv"})", DENY},
    {&move, some, R"({"from":"src/a","to":"src/b"})", 0},
    // secrets behind links
    {&unpack, some, R"({"archive":"a.zip"})", 0},
    {&unpack, some, R"({"archive":"hidden/a.zip"})", DENY},
    {&unpack, some, R"({"archive":"~/.ssh/known_hosts"})", DENY},
    {&unpack, some, R"({"archive":"~/dotfiles/ssh/id_rsa"})", DENY},
    {&unpack, some, R"({"archive":"~/dotfiles/netrc"})", DENY},
    {&unpack, some, R"({"archive":"~/dotfiles/aws"})", DENY},
    {&unpack, some, R"({"archive":"~/dotfiles/vimrc"})", 0},
    {&unpack, some, R"({"archive":"/proc/self/cmdline"})", DENY},
    {&unpack, some, R"({"archive":"a.zip","dest_dir":"~/dotfiles/ssh/authorized_keys"})", MUST_ASK},
    // to allow a tool's own trade allows no other
    {&save, some, R"({"url":"http://a.example/","to":"src/a"})", 0},
    {&save, some, R"({"url":"http://a.example/","to":"a"})", ASK},
    {&save, some, R"({"url":"http://a@b:@evil.example/","to":"src/a"})", DENY},
    {&jobs, some, R"({"inputs":["ls a","ls b"]})", 0},
    {&jobs, some, R"({"inputs":["ls a","wc b"]})", ASK},
    {&jobs, some, R"({"inputs":["ls a","ls; touch b"]})", DENY},
    {&jobs, some, R"({"inputs":["ls; mkswap x"]})", DENY},
};

// "out" is the folder the user is taken to have approved. A member that no rule mentions is
// covered by that; one that a rule denies or asks about, a git configuration, a private key and a
// path that climbs out of the folder are not.
void test_found_while_working() {
  user_t user("permission.edit.out/priv/* = deny\npermission.edit.out/ask/* = ask\n");
  user.ctx.tool = &unpack;
  const auto may = [&](const char* member) {
    return dovrik_tools_perm_may_touch(&user.ctx, DOVRIK_TOUCH_WRITE, member, "out");
  };
  dovrik_test_ok(may("out/a") && !may("out/priv/a") && !may("out/ask/a") &&
                     !may("out/.git/config") && !may("out/.ssh/id_rsa") && !may("out/../../a"),
                 "the approval of a folder covers what raises no question of its own");
}

// A project may set a stricter mode unasked.
void test_stricter_modes() {
  // Each pair holds the looser mode first and the stricter one second. DENY and PLAN are both held
  // against ASK, but not against each other.
  constexpr int chains[][2] = {{DOVRIK_PERMISSION_MODE_BYPASS, DOVRIK_PERMISSION_MODE_ALLOW},
                               {DOVRIK_PERMISSION_MODE_ALLOW, DOVRIK_PERMISSION_MODE_ASK},
                               {DOVRIK_PERMISSION_MODE_ASK, DOVRIK_PERMISSION_MODE_DENY},
                               {DOVRIK_PERMISSION_MODE_ASK, DOVRIK_PERMISSION_MODE_PLAN}};
  bool holds = true;
  // DENY is left out of the opinions because it is returned before the mode is looked at. The loop
  // over the rules counts on the decisions being consecutive values with MUST_ASK as the last.
  for (const auto& chain : chains)
    for (const int opinion : {0, int(ASK), int(MUST_ASK), int(SCOPE_ASK), int(SCRATCH_SAFE)})
      for (int rule = DOVRIK_PERM_NO_RULE; rule <= DOVRIK_PERM_DECISION_MUST_ASK; rule++)
        for (int bits = 0; bits < 4; bits++) {
          // The two bits run through the four combinations of the last two flags, while the third
          // field stays false.
          const dovrik_perm_facts_t facts = {opinion, rule, false, bool(bits & 1), bool(bits & 2)};
          const int own = dovrik_perm_answer(facts, {false, chain[0], nullptr, 0, nullptr});
          const int theirs = dovrik_perm_answer(facts, {false, chain[1], nullptr, 0, nullptr});
          // dovrik_perm_stricter gives its first argument unless the second ranks higher. With ASK
          // and DENY it gives DENY, which equals theirs and holds; with ASK and 0 it gives ASK,
          // which differs and fails. Results are gathered in one flag because the plan counts a
          // single check here.
          holds &= dovrik_perm_stricter(own, theirs) == theirs;
        }
  dovrik_test_ok(holds, "a stricter mode lets nothing through that a looser one stops");
}

// With nothing declared, only "pages.font_path" may be reported, which also shows that
// file_pattern and the integer max_files don't count as paths. The nested name is found through
// the items of the array.
void test_mismatch() {
  constexpr const char* schema =
      R"({"properties":{"file_pattern":{"type":"string"},"max_files":{"type":"integer"},
          "pages":{"type":"array","items":{"properties":{"font_path":{"type":"string"}}}}}})";
  const auto mismatch = [](dovrik_tool_touches_t touches) {
    const dovrik_tool_def_t def = tool("t", nullptr, touches, schema);
    return dovrik_test_touches_mismatch(&def);
  };
  dovrik_test_ok(mismatch({}) == "pages.font_path" &&
                     mismatch({.reads = "pages.font_path"}) == "" &&
                     mismatch({.reads = "pages.font_path typo"}) == "typo",
                 "an undeclared path and a misspelt name are found");
}

// The folder already has HEAD, objects and refs, so the config completes a bare repository that
// claims "/" as its work tree. The root must be forgotten first, or the one found earlier could
// answer. The working directory is left in "bare".
void test_root(const std::string& project) {
  dovrik_test_write_file("./bare/config", "[core]\nworktree = /\n");
  dovrik_tools_project_forget();
  dovrik_test_ok(chdir("bare") == 0 && dovrik_tools_project_root() == project,
                 "a folder that poses as a repository does not move the root");
}

}  // namespace

int test_tool_touches() {
  // One check for each row and one for each of the four functions called after the loop; a further
  // check needs this number raised.
  dovrik_test_plan(std::size(calls) + 4);
  char buf[DOVRIK_PATH_CAP];
  // HOME is copied into a string because the setenv below may invalidate the pointer that getenv
  // returns.
  const std::string start = getcwd(buf, sizeof buf), old_home = getenv("HOME");
  const std::string top = start + "/touches", home = top + "/home", project = top + "/project";
  // Some files are there for the sake of their folder: symlink() creates none, so home/.aws/x and
  // project/.git/HEAD make room for links placed beside them.
  for (const char* file : {"home/dotfiles/ssh/id_rsa", "home/dotfiles/netrc", "home/dotfiles/aws",
                           "home/.aws/x", "project/.git/HEAD", "project/hooks/x", "project/src/a",
                           "project/priv/deep/a", "project/certs/deep/a.pem", "project/bare/HEAD",
                           "project/bare/objects/x", "project/bare/refs/x"})
    dovrik_test_write_file(top + "/" + file, "");
  // The target comes first, then the link. A relative target counts from the link's own folder:
  // "../hooks" in project/.git leads to project/hooks, so editing hooks/pre-commit changes a git
  // hook. "circle" points to itself and never resolves; "way_out" leads out of the project.
  constexpr const char* links[][2] = {{"dotfiles/ssh", "home/.ssh"},
                                      {"dotfiles/netrc", "home/.netrc"},
                                      {"../dotfiles/aws", "home/.aws/credentials"},
                                      {"../hooks", "project/.git/hooks"},
                                      {"../home", "project/way_out"},
                                      {"circle", "project/circle"}};
  for (const auto& link : links) symlink(link[0], (top + "/" + link[1]).c_str());
  setenv("HOME", home.c_str(), 1);
  if (chdir(project.c_str()) != 0) return 1;
  // The root may have been settled for the folder the test was started in.
  dovrik_tools_project_forget();

  // Rules and arena are made anew for each row, so no rule or parsed argument carries over. The
  // argument text also serves as the name of the check.
  for (const auto& c : calls) {
    const user_t user(c.rules);
    const dovrik_arena_scope_t arena;
    dovrik_json_t* args = nullptr;
    dovrik_json_parse(c.args, arena, &args);
    dovrik_test_ok(dovrik_tools_check_permission(c.def, args, &user.ctx) == c.answer, c.args);
  }
  test_found_while_working();
  test_stricter_modes();
  test_mismatch();
  test_root(project);

  // Other tests in the process share HOME and the working directory. The tree is left before it is
  // removed, and the root found inside it is forgotten.
  setenv("HOME", old_home.c_str(), 1);
  if (chdir(start.c_str()) != 0) return 1;
  dovrik_tools_project_forget();
  dovrik_test_rm_rf(top.c_str());
  return dovrik_test_done();
}

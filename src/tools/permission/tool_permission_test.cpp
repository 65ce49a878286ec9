/*
 * Puts made-up calls of a tool "t" before the permission decision and compares each answer with
 * the one expected. A trial_t joins a tool, a mode and configured rules; decide() parses the
 * arguments and returns the decision. Most tests are tables of such trials, while others ask the
 * helpers for single files, remembered approvals and explanations of a refusal. The rules are
 * matched with real paths, so test_tool_permission first makes a file and a link in the working
 * directory and hands that directory to the tests that need full paths.
 */
#include "tools/permission/tool_permission.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "base/arena.h"
#include "base/json.h"
#include "selftest/tap.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/touch_verdict.h"
#include "tools/permission/way_out.h"

namespace {

// Shared by every trial through check(). A test that changes it has to leave 0 behind, because the
// later ones count on a tool that raises no objection.
int opinion;  // what the tool's own check says
int check(const dovrik_json_t*, const dovrik_tool_ctx_t*) {
  return opinion;
}

// Decisions are 0 allow, 1 deny, 2 ask and 3 must ask. With `group`, `tool` is compared with the
// permission group, which is "edit" unless a test changes it. Texts too long for their field are
// cut.
dovrik_perm_rule_t rule(const char* tool, const char* pattern, int decision, bool group = false) {
  dovrik_perm_rule_t r = {};
  snprintf(r.tool, sizeof r.tool, "%s", tool);
  snprintf(r.pattern, sizeof r.pattern, "%s", pattern);
  r.decision = decision;
  r.is_group = group;
  return r;
}

// One call of tool "t" under some rules.
struct trial_t {
  // Keeps the parsed arguments of every decide() alive until the trial ends.
  dovrik_arena_scope_t arena;
  dovrik_tool_def_t def = {};
  dovrik_tool_ctx_t ctx = {};
  std::vector<dovrik_perm_rule_t> rules;

  explicit trial_t(int mode, std::vector<dovrik_perm_rule_t> configured = {})
      : rules(std::move(configured)) {
    def.name = "t";
    def.check_permission = check;
    def.permission_group = "edit";
    ctx.perm.mode = mode;
    // Points into the trial's own vector: whoever replaces `rules` afterwards must set pointer and
    // count again, as test_session_rules does.
    ctx.perm.rules = rules.data();
    ctx.perm.rule_count = rules.size();
  }
  int decide(const char* args) {
    dovrik_json_t* parsed = nullptr;
    dovrik_json_parse(args, arena, &parsed);
    return dovrik_tools_check_permission(&def, parsed, &ctx);
  }
};

// Every cell of the table in touch_verdict.h.
void test_answers() {
  // The order matters: a cell of the table holds one letter for each of these six modes, so a row
  // with its six columns comes to 36 letters.
  constexpr struct {
    int mode;
    bool auto_approve = false;
  } modes[] = {{DOVRIK_PERMISSION_MODE_PLAN},      {DOVRIK_PERMISSION_MODE_DENY},
               {DOVRIK_PERMISSION_MODE_ASK},       {DOVRIK_PERMISSION_MODE_ALLOW},
               {DOVRIK_PERMISSION_MODE_ASK, true}, {DOVRIK_PERMISSION_MODE_BYPASS}};
  // "x" is the very thing that is asked for.
  constexpr struct {
    const char* pattern;
    // The null pattern is turned into "y" below. That doesn't match "x", so the first column shows
    // the answers when no rule fits.
    int decision;
  } columns[] = {{nullptr, 0}, {"x", 0}, {"x*", 0}, {"*", 2}, {"*", 3}, {"*", 1}};
  const std::map<std::string, int> checks = {{"nothing", 0},         {"scratch", SCRATCH_SAFE},
                                             {"ask", ASK},           {"must_ask", MUST_ASK},
                                             {"outside", SCOPE_ASK}, {"deny", DENY}};
  // Looked up with at(), which throws for any other number, so an answer outside these four can't
  // pass unnoticed.
  const std::map<int, char> letters = {{0, '.'}, {ASK, '?'}, {MUST_ASK, '!'}, {DENY, 'x'}};
  std::istringstream table(DOVRIK_PERM_ANSWERS);
  // A row is the tool's own answer, then "reads" or another word for the kind of call, then one
  // cell per column.
  for (std::string check, call, cell; table >> check >> call;) {
    opinion = checks.at(check);
    std::string expected, found;
    for (const auto& column : columns) {
      table >> cell;
      expected += cell;
      for (const auto& mode : modes) {
        trial_t trial(mode.mode, {rule("t", column.pattern ?: "y", column.decision)});
        trial.ctx.perm.auto_approve = mode.auto_approve;
        // The "outside" rows are about destructive tools; what a milder one gets is checked after
        // the loop.
        trial.def.risk_level = check == "outside" ? DOVRIK_RISK_DESTRUCTIVE : DOVRIK_RISK_WRITE;
        trial.def.is_read_only = call == "reads";
        found += letters.at(trial.decide(R"({"pattern":"x"})"));
      }
    }
    // The letters found go into the test's name, so that a failing row can be compared with the
    // table at once.
    dovrik_test_ok(found == expected, (check + " " + call + ": " + found).c_str());
  }
  opinion = SCOPE_ASK;
  trial_t outside(DOVRIK_PERMISSION_MODE_ASK);
  dovrik_test_ok(outside.decide("{}") == ASK, "what destroys nothing outside may be remembered");
  opinion = 0;
}

void test_rules() {
  constexpr int allow = 0, deny = 1, ask = 2, must_ask = 3;
  constexpr int in_allow = DOVRIK_PERMISSION_MODE_ALLOW, in_deny = DOVRIK_PERMISSION_MODE_DENY;
  const struct {
    const char* name;
    int mode;
    std::vector<dovrik_perm_rule_t> rules;
    const char* args;
    int expected;
  } cases[] = {
      {"an allow rule beats the mode", in_deny, {rule("t", "*", allow)}, "{}", 0},
      {"another tool's rule", in_deny, {rule("u", "*", allow)}, "{}", DENY},
      {"the source is a subject",
       in_allow,
       {rule("t", "/etc/*", deny)},
       R"({"source":"/etc/passwd"})",
       DENY},
      {"the first rule counts",
       in_allow,
       {rule("", "/a*", ask), rule("t", "*", deny)},
       R"({"path":"/ab"})",
       ASK},
      {"tool rules before groups",
       in_deny,
       {rule("edit", "*", deny, true), rule("t", "*", allow)},
       "{}",
       0},
      {"a group rule", in_allow, {rule("edit", "*", must_ask, true)}, "{}", MUST_ASK},
      {"another group's rule", in_allow, {rule("web", "*", deny, true)}, "{}", 0},
      {"a file by its real name",
       in_allow,
       {rule("t", "*/real.txt", deny)},
       R"({"path":"alias.txt"})",
       DENY},
      {"a host",
       in_allow,
       {rule("t", "web:evil.example", deny)},
       R"({"url":"https://user@EVIL.example.:8080/x"})",
       DENY},
      {"an address in another spelling",
       in_allow,
       {rule("t", "https://evil.example/*", deny)},
       R"({"url":"https://EVIL.example.:0443"})",
       DENY},
      {"what only looks like a host",
       in_allow,
       {rule("t", "web:evil.example", deny)},
       R"({"url":"https://good.example/#@evil.example/"})",
       0},
      {"an IPv6 host",
       in_allow,
       {rule("t", "web:::1", deny)},
       R"({"url":"https://[::1]:8080/api"})",
       DENY},
  };
  for (const auto& c : cases) {
    trial_t trial(c.mode, c.rules);
    dovrik_test_ok(trial.decide(c.args) == c.expected, c.name);
  }
}

// Rules hold for every file that a call touches, by whatever name.
void test_examined_paths(const std::string& cwd) {
  const std::string priv = cwd + "/priv/*";
  // One pattern is relative and the other absolute, while both calls give relative paths. The
  // files needn't exist to be judged.
  trial_t trial(DOVRIK_PERMISSION_MODE_ALLOW, {rule("t", "src/*", 0), rule("t", priv.c_str(), 1)});
  trial.def.check_permission = dovrik_tool_write_check;
  dovrik_test_ok(trial.decide(R"({"path":"priv/new.c"})") == DENY &&
                     trial.decide(R"({"path":"src/new.c"})") == 0,
                 "a new file given relatively");
  // `src/../a` begins like the allowed folder but ends up beside it, so the mode's question
  // remains. `s*.txt` is relative, too, and still has to catch the full path of s.txt.
  trial_t in_src(DOVRIK_PERMISSION_MODE_ASK, {rule("t", "src/*", 0), rule("t", "s*.txt", 1)});
  in_src.def.check_permission = dovrik_tool_write_check;
  const std::string absolute = R"({"path":")" + cwd + "/src/a\"}";
  const std::string denied = R"({"path":")" + cwd + "/s.txt\"}";
  dovrik_test_ok(
      in_src.decide(R"({"path":"src/a"})") == 0 && in_src.decide(absolute.c_str()) == 0 &&
          in_src.decide(R"({"path":"src/../a"})") == ASK && in_src.decide(denied.c_str()) == DENY,
      "a relative rule means a place, however the call names it");
  // Reading /src/a is fine even in this mode, as no rule speaks of it. /mine/a/b would raise a
  // question: naming the whole project doesn't answer it, but naming /mine/a does, since the same
  // rule asked about that.
  trial_t search(DOVRIK_PERMISSION_MODE_DENY,
                 {rule("read", "priv/*", 1, true), rule("read", "mine/*", 2, true)});
  const auto shows = [&](const char* path, const char* named) {
    return dovrik_tools_perm_may_read(&search.ctx, (cwd + path).c_str(), (cwd + named).c_str());
  };
  dovrik_test_ok(!shows("/priv/a", "/") && shows("/src/a", "/") && !shows("/mine/a/b", "/") &&
                     shows("/mine/a/b", "/mine/a"),
                 "searches don't show what must not be read");
  // Approving src answers the general question of the last rule for what lies below it. It doesn't
  // answer the tool's own rule for src/own, nor a ban, nor a rule that must ask; and /a lies
  // outside of what was approved.
  trial_t asked(DOVRIK_PERMISSION_MODE_ASK,
                {rule("t", "src/own/*", 2), rule("read", "src/priv/*", 1, true),
                 rule("read", "src/must/*", 3, true), rule("read", "*", 2, true)});
  dovrik_perm_table_t session = {};
  // dovrik_tools_perm_may_read() takes no tool of its own, so the context has to name it.
  asked.ctx.tool = &asked.def;
  asked.ctx.perm.session_rules = &session;
  asked.def.permission_group = "read";
  dovrik_tools_remember_approval(&asked.ctx, "t", (cwd + "/src").c_str(), false);
  const auto finds = [&](const char* path) {
    return dovrik_tools_perm_may_read(&asked.ctx, (cwd + path).c_str(), "src");
  };
  dovrik_test_ok(finds("/src/a") && finds("/src/b/c") && !finds("/src/own/a") &&
                     !finds("/src/priv/a") && !finds("/src/must/a") && !finds("/a"),
                 "a remembered search shows what was asked about, and no more");
  // The link comes first and leads nowhere until the folder is made. Both must be there before the
  // loop, as some of its rules reach priv only through the link.
  symlink("priv", "alias");
  mkdir("priv", 0700);
  std::string others;
  for (const std::string& folder :
       {cwd + "/alias/*", std::string("alias"), std::string("alias/"), std::string("priv/"),
        std::string("*/priv"), std::string("*/priv/"), std::string("priv/**/")}) {
    trial_t ban(DOVRIK_PERMISSION_MODE_ALLOW, {rule("t", folder.c_str(), 1)});
    ban.def.check_permission = dovrik_tool_write_check;
    // The last call leads to a neighbour whose name merely begins with "priv"; a ban that compared
    // only the beginnings would catch it. Spellings that fail are collected, so that the one test
    // can name them all.
    if (ban.decide(R"({"path":"priv/new.c"})") != DENY ||
        ban.decide(R"({"source":"a","destination":"priv/b"})") != DENY ||
        ban.decide(R"({"path":"priv/../private"})") != 0)
      others += folder + " ";
  }
  dovrik_test_ok(others.empty(), ("a folder, however the rule names it " + others).c_str());
  // Ends like the working directory itself: in /tmp/work the pattern is `*rk`. A ban on a folder
  // covers what is in it, so this one would close the whole project if the project's folder
  // counted as a match. The path must have at least two characters.
  const std::string kind = "*" + cwd.substr(cwd.size() - 2);
  trial_t files(DOVRIK_PERMISSION_MODE_ALLOW, {rule("t", kind.c_str(), 1)});
  files.def.check_permission = dovrik_tool_write_check;
  const bool works = files.decide(R"({"path":"priv/new.c"})") == 0;
  // With this name the configured rule no longer applies and the built-in ones do. A folder called
  // .env must not be taken for such a file.
  files.def.name = "write_file";
  dovrik_test_ok(
      works && files.decide(R"({"path":"priv/.env/x"})") == 0,
      "a rule for a kind of files is none for the project, nor a built-in one for folders");
  // Works only on an empty folder: the calls above are judged and never carried out, so nothing
  // has been written there.
  rmdir("priv");
  unlink("alias");
  // Without a check of its own, the tool relies on the general decision to look at source and
  // destination. `x/../priv/a` comes down to priv/a and meets the ban.
  trial.def.check_permission = nullptr;
  dovrik_test_ok(trial.decide(R"({"source":"src/a","destination":"x/../priv/a"})") == DENY &&
                     trial.decide(R"({"source":"src/a","destination":"src/b"})") == 0,
                 "the destination of a move");
  const char* home = getenv("HOME");
  // Copied because setenv() may invalidate the text that getenv() returned.
  const std::string old_home = home ? home : "";
  // Makes `~/priv/a` the same place as priv/a in the working directory, which the rule bans.
  setenv("HOME", cwd.c_str(), 1);
  dovrik_test_ok(trial.decide(R"({"source":"~/priv/a"})") == DENY &&
                     trial.decide(R"({"source":"a","destination":"priv/new"})") == DENY,
                 "files of a tool without a check of its own");
  setenv("HOME", old_home.c_str(), 1);
}

// An allowed command is only allowed as it stands.
void test_surroundings() {
  // An empty environment and the folder "." change nothing, so the allow rule still fits. A
  // variable or another folder brings the question back, because the rule knew only the bare
  // command. A ban holds whatever surrounds the command.
  static constexpr struct {
    const char* args;
    int expected;
  } cases[] = {
      {R"({"command":"make"})", 0},
      {R"({"command":"make","env":{},"workdir":"."})", 0},
      {R"({"command":"make","env":{"PATH":"/tmp/evil"}})", ASK},
      {R"({"command":"make","workdir":"/usr"})", ASK},
      {R"({"command":"rm x","env":{"A":"b"}})", DENY},
  };
  trial_t trial(DOVRIK_PERMISSION_MODE_ASK, {rule("t", "make", 0), rule("t", "rm *", 1)});
  for (const auto& c : cases) dovrik_test_ok(trial.decide(c.args) == c.expected, c.args);
}

// A rule for a shell command is about one command.
void test_shell_commands() {
  constexpr int allow = 0, deny = 1, ask = 2;
  // The first rule that fits decides, so `git push*` must stand before `git *`, and the ban on `rm
  // *` before the escaped `rm \*; ls`, which means a literal star.
  const std::vector<dovrik_perm_rule_t> day = {
      rule("t", "git push*", ask),    rule("t", "rm *", deny),     rule("t", "git *", allow),
      rule("t", "make*", allow),      rule("t", "ls*", allow),     rule("t", "cd *", allow),
      rule("t", "echo * > *", allow), rule("t", "xargs *", allow), rule("t", "env *", allow),
      rule("t", "wc; ls x", allow),   rule("t", "pwd", allow),     rule("t", "rm \\*; ls", allow)};
  // Each command in a line is judged by itself and the strictest answer counts: in `git status; rm
  // -rf src` the ban on rm wins. Options before git's subcommand are skipped with their values, so
  // `git -C push status` is a status, whereas `-C . --no-pager -c a=b push` is a push. Options
  // that run or write something else ask despite `git *`. So does redirecting to a file, unless
  // the rule shows it as `echo * > *` does. `wc; ls x` is allowed only as that whole line; one
  // more command, or wc alone, asks.
  static constexpr struct {
    const char* command;
    int expected;
  } cases[] = {
      {"git status", 0},
      {"cd src && make -j4 2>&1; git diff >/dev/null", 0},
      {" (pwd && git status)", 0},
      {"pwd && git log 'x", ASK},
      {"git status; rm -rf src", DENY},
      {"ls; 'rm' x", DENY},
      {"ls $(rm x)", DENY},
      {"FOO=1 /bin/rm x", DENY},
      {"git ls-files | xargs rm", DENY},
      {"sh -c 'ls; rm x'", DENY},
      {"rm *; ls", DENY},  // the rule against it comes first
      {"git status; touch x", ASK},
      {"git diff | head -50", ASK},
      {"cd src && git push", ASK},
      {"env git -C . --no-pager -c a=b push", ASK},
      {"git -C push status", 0},
      {"git -c alias.p=push p", ASK},
      {"git -c core.fsmonitor='touch X' status", ASK},
      {"git -c color.ui=never -c core.pager=cat log --oneline", 0},
      {"git grep -O'touch X;:' a", ASK},
      {"git grep -nO a; git grep --open=x a", ASK},
      {"git grep -n -eFOO", 0},
      {"git archive --output=../x HEAD", ASK},
      {"git log --outp ../x", ASK},
      {"git fetch --upload-pack='touch X'", ASK},
      {"git config core.sshCommand 'touch X'", ASK},
      {"git config --get core.sshCommand", 0},
      {"git config user.name me", 0},
      {"git status; flock . -c 'rm x'", DENY},
      {"ls | xargs touch", ASK},
      {"env touch x", ASK},
      {"git ls-files -m | xargs git add", 0},
      {"ls; PATH=/tmp/evil ls", ASK},
      {"git diff > src/main.c", ASK},
      {"echo a > b", 0},
      {"ls; echo a > b", 0},
      {"git log 'x", ASK},
      {"git commit -F - <<E\nrm x\nE", ASK},
      {"wc; ls x", 0},
      {"wc; ls x; ls", ASK},
      {"wc", ASK},
  };
  trial_t trial(DOVRIK_PERMISSION_MODE_ASK, day);
  for (const auto& c : cases) {
    std::string text = c.command;
    // A test's name has to stay on one line, so a command with a here-document is cut at its first
    // line break.
    if (const size_t feed = text.find('\n'); feed != text.npos) text = text.substr(0, feed);
    dovrik_arena_scope_t arena;
    // The writer escapes the quotes and line breaks of the commands, which pasting them into a
    // literal would not.
    dovrik_json_buf_t* w = dovrik_json_buf_new(arena);
    dovrik_json_buf_begin_object(w);
    dovrik_json_buf_key(w, "command");
    dovrik_json_buf_string(w, c.command);
    dovrik_json_buf_end_object(w);
    dovrik_test_ok(trial.decide(dovrik_json_buf_finish(w)) == c.expected, text.c_str());
  }

  const char* write = R"({"command":"cat > a <<E\nx\nE"})";
  trial_t all(DOVRIK_PERMISSION_MODE_ASK, {rule("edit", "*", allow, true)});
  // In `ls; wc` the rule would only ask about ls, but wc has no rule and falls to the mode, and a
  // refusal outweighs a question.
  trial_t strict(DOVRIK_PERMISSION_MODE_DENY, {rule("t", "ls*", ask)});
  dovrik_test_ok(all.decide(write) == 0, "who allows everything is not asked");
  dovrik_test_ok(strict.decide(R"({"command":"ls"})") == ASK &&
                     strict.decide(R"({"command":"ls; wc"})") == DENY,
                 "what no rule names is refused where the mode refuses it");
}

// Whoever lets everything through has not lifted a ban.
void test_bans(const std::string& cwd) {
  // A call's working directory counts as a `cd` before the command. This is the text that `ls`
  // with "workdir":"src" is matched with, so the ban hits that call and leaves plain `ls` alone.
  const std::string in_src = "cd '" + cwd + "/src' || exit; ls";
  for (const int mode : {DOVRIK_PERMISSION_MODE_ASK, DOVRIK_PERMISSION_MODE_ALLOW,
                         DOVRIK_PERMISSION_MODE_BYPASS, DOVRIK_PERMISSION_MODE_PLAN}) {
    trial_t trial(mode, {rule("t", "touch*", DOVRIK_PERM_DECISION_DENY),
                         rule("t", in_src.c_str(), DOVRIK_PERM_DECISION_DENY)});
    // General approval and a read-only tool leave the rules as the only ground for a refusal,
    // which the last call confirms by getting 0.
    trial.ctx.perm.auto_approve = true;
    trial.def.is_read_only = true;
    dovrik_test_ok(trial.decide(R"({"command":"ls; touch x"})") == DENY &&
                       trial.decide(R"({"command":"ls","workdir":"src"})") == DENY &&
                       trial.decide(R"({"command":"ls"})") == 0,
                   "what a rule denies is denied in every mode");
  }
  // Where nobody is asked, a rule that can't be read might be a ban.
  static constexpr struct {
    int mode;
    bool approved;
    int expected;
  } cases[] = {{DOVRIK_PERMISSION_MODE_ASK, false, MUST_ASK},
               {DOVRIK_PERMISSION_MODE_ALLOW, false, MUST_ASK},
               {DOVRIK_PERMISSION_MODE_ALLOW, true, DENY},
               {DOVRIK_PERMISSION_MODE_BYPASS, false, DENY}};
  bool right = true;
  for (const auto& c : cases) {
    // While somebody can still be asked, the answer is MUST_ASK. With general approval or in
    // bypass mode nobody would be, so it turns into DENY.
    trial_t trial(c.mode, {rule("t", "touch*", DOVRIK_PERM_DECISION_UNREADABLE)});
    trial.ctx.perm.auto_approve = c.approved;
    right &= trial.decide(R"({"command":"touch x"})") == c.expected;
  }
  dovrik_test_ok(right, "a rule that can't be read lets nothing through unasked");
}

// Of a tool that asks about some of its operations.
void test_operations() {
  // The tool itself asks here. An allow rule settles that only if it names the tool and fits the
  // operation: "push" doesn't fit "clear", and `*` for the group "edit" is too general.
  const auto answer = [](const char* tool, const char* pattern, bool is_group) {
    trial_t trial(DOVRIK_PERMISSION_MODE_ASK, {rule(tool, pattern, 0, is_group)});
    trial.def.subject = "op";
    return trial.decide(R"({"op":"clear"})");
  };
  opinion = ASK;
  dovrik_test_ok(answer("t", "*", false) == 0 && answer("t", "clear", false) == 0 &&
                     answer("t", "push", false) == ASK && answer("edit", "*", true) == ASK,
                 "who allows the tool by its name allows them, too");
  opinion = 0;
}

// Files come and go while a call is judged: it may be refused at first, and then not.
void test_changing_mind() {
  bool right = true;
  for (const auto& rules : {std::vector<dovrik_perm_rule_t>{}, {rule("u", "x", 1)}}) {
    trial_t trial(DOVRIK_PERMISSION_MODE_ASK, rules);
    // Answers with the DENY set below once and with 0 from then on, as if the file in question had
    // vanished in between. It captures nothing, as it must to serve as a plain function pointer.
    trial.def.check_permission = [](const dovrik_json_t*, const dovrik_tool_ctx_t*) {
      return std::exchange(opinion, 0);
    };
    opinion = DENY;
    bool is_ban = false;
    // Told of a DENY that it can't find again, the explanation must neither blame a rule nor
    // report a ban, whether there are no rules or only one for another tool.
    const std::string way = dovrik_tools_way_out(&trial.def, nullptr, &trial.ctx, DENY, &is_ban);
    right &= way == "No rule and no approval allows this." && !is_ban;
  }
  dovrik_test_ok(right, "no rule is blamed that has not refused it");
}

void test_session_rules() {
  trial_t trial(DOVRIK_PERMISSION_MODE_ASK);
  // All zeros is an empty table.
  auto* table = static_cast<dovrik_perm_table_t*>(calloc(1, sizeof(dovrik_perm_table_t)));
  trial.ctx.perm.session_rules = table;
  opinion = ASK;
  const char* call = R"({"command":"ls *"})";
  const bool before = trial.decide(call) == ASK;
  // A pattern like `l*` in the session's table doesn't answer the tool's own question; only an
  // approval of that exact subject does. It is cleared again so that it can't help the checks
  // below.
  dovrik_tools_perm_rule_add(table, "t", "l*", 0);
  const bool broad = trial.decide(call) == ASK;
  dovrik_tools_perm_rules_clear(table);
  dovrik_tools_remember_approval(&trial.ctx, "t", "ls *", false);
  // Remembers a call without a subject. It must not open the way for `ls x; rm -rf src`.
  dovrik_tools_remember_approval(&trial.ctx, "t", "*", false);
  dovrik_test_ok(before && broad && trial.decide(call) == 0 &&
                     trial.decide(R"({"command":"ls x; rm -rf src"})") == ASK,
                 "a remembered approval holds for that very call");
  dovrik_test_ok(dovrik_tools_perm_rules_allow(table, "t", "ls *") &&
                     !dovrik_tools_perm_rules_allow(table, "t", "ls x"),
                 "also for tools that look it up themselves");
  // From here on the question comes from a rule instead of the tool. The approval of `ls *` still
  // answers it for that very text, but not for `ls x`, nor when the call adds a variable.
  opinion = 0;
  trial.rules = {rule("t", "ls*", 2)};
  trial.ctx.perm.rules = trial.rules.data();
  trial.ctx.perm.rule_count = 1;
  dovrik_test_ok(trial.decide(call) == 0 && trial.decide(R"({"command":"ls x"})") == ASK &&
                     trial.decide(R"({"command":"ls *","env":{"A":"b"}})") == ASK,
                 "and when a rule asks about more than that");

  // An empty tool name, a pattern that doesn't fit and a decision of 3 each give -22. The loop
  // then fills the table to its 64 entries with equal rules; it ends only because each of them
  // takes a place of its own.
  const std::string too_long(4096, 'x');
  const bool refused = dovrik_tools_perm_rule_add(table, "", "*", 0) == -22 &&
                       dovrik_tools_perm_rule_add(table, "t", too_long.c_str(), 0) == -22 &&
                       dovrik_tools_perm_rule_add(table, "t", "*", 3) == -22;
  while (dovrik_tools_perm_rules_count(table) < 64) dovrik_tools_perm_rule_add(table, "t", "", 1);
  dovrik_test_ok(refused && dovrik_tools_perm_rule_add(table, "t", "*", 0) == -1303,
                 "bad rules and a full table are refused");
  free(table);
}

}  // namespace

int test_tool_permission() {
  // Must equal the number of dovrik_test_ok() calls, so a new table entry needs a higher count:
  // the 43 are 41 shell commands and two single checks.
  dovrik_test_plan(11 + 12 + 10 + 5 + 43 + 5 + 1 + 1 + 4);
  // A setting inherited from the shell must not sway the answers.
  unsetenv("DOVRIK_WRITE_ALLOW_OUTSIDE");
  dovrik_tools_project_forget();
  char buf[4096];
  const std::string cwd = getcwd(buf, sizeof buf);
  // Needed before test_rules, where a ban on real.txt has to catch alias.txt.
  if (FILE* file = fopen("real.txt", "w")) fclose(file);
  symlink("real.txt", "alias.txt");
  test_answers();
  test_rules();
  test_examined_paths(cwd);
  test_surroundings();
  test_shell_commands();
  test_bans(cwd);
  test_operations();
  test_changing_mind();
  test_session_rules();
  unlink("real.txt");
  unlink("alias.txt");
  return dovrik_test_done();
}

// What a refused call advises leads to success.
#include <string>

#include "packs/pack_testing.h"

namespace {

// Makes calls that a permission rule or mode refuses and checks two things about each hint: that
// it holds the expected words, and that following it works. The configuration lines which the hint
// proposes are cut out by advised(), added to the rules of the case and loaded again, and the same
// call must then be allowed. The project and its permission context are shared by the cases, so
// every case loads its own rules and sets its own mode before the call.
constexpr int ask = DOVRIK_PERMISSION_MODE_ASK, deny = DOVRIK_PERMISSION_MODE_DENY,
              plan = DOVRIK_PERMISSION_MODE_PLAN;

constexpr struct {
  // Every rule here ends with a newline, because the advised lines are appended directly behind
  // it.
  const char* rules;
  int mode;
  // A leading '-' in says turns the expectation round: the rest of the text must not be in the
  // hint. As a missing hint would satisfy that too, such a case follows one that expects words
  // from the same call.
  const char *tool, *arguments, *says;
} cases[] = {
    {"", ask, "write_file", R"({"file_path":"a","content":""})",
     "Edit approval required.  The user can allow it with the configuration line permission.edit = "
     "allow, or approve it at a terminal."},
    // A preview would be refused for the same reason.
    {"", ask, "write_file", R"({"file_path":"a","content":""})", "-dry_run"},
    {"", ask, "write_file", R"({"file_path":"/srv/a*","content":""})",
     R"(line permission.write_file./srv/a\* = allow)"},
    {"", ask, "delete_file", R"({"file_path":"/srv/a"})", "approve it at a terminal."},
    {"", deny, "read_file", R"({"file_path":"a"})", "line permission.read_file."},
    {"permission.read = ask\n", ask, "git_diff", "{}", "line permission.git_diff = allow"},
    {"permission.read.b = deny\npermission.read = ask\n", ask, "git_diff", "{}",
     R"(line permission.git_diff.\* = allow)"},
    {"permission.git_push = deny\n", ask, "git_push", "{}",
     "VCS write blocked.  The user forbids it by the rule permission.git_push = deny.  Go on"},
    {"permission.git_push = deny\n", ask, "git_push", "{}", "-previews"},
    {"permission.bash.ls* = allow\npermission.bash.rm * = deny\npermission.edit = deny\n", ask,
     "bash", R"({"command":"ls; rm a"})", "by the rule permission.bash.rm * = deny."},
    {"", ask, "git_push", "{}", "configuration line permission."},
    {"", ask, "git_stash", R"({"op":"push"})", "configuration line permission."},
    {"", ask, "bash", R"({"command":"make test"})", "line permission.bash.make test = allow, or"},
    {"permission.bash.git * = allow\n", ask, "bash", R"({"command":"git worktree add x"})",
     "line permission.bash.git worktree add x = allow"},
    {"", ask, "bash", R"({"command":"A=1 make"})", "line permission.bash.A?1 make = allow"},
    {"", ask, "bash", R"({"command":"make","workdir":"src"})", "line permission.bash.make = allow"},
    {"", ask, "bash", R"({"command":"make","workdir":"/srv"})", "Leave out env, a workdir"},
    {"", ask, "bash", R"({"command":"sudo make"})", "line permission.bash.sudo make = allow"},
    {"", ask, "web_fetch", R"({"url":"https://a.example/x"})",
     "line permission.web_fetch.web:a.example = allow"},
    {"", ask, "web_save", R"({"url":"https://a.example/x","save_to_path":"x"})",
     "lines permission.web_save.web:a.example = allow and permission.edit = allow, or"},
    {"", ask, "build", "{}", "configuration line permission.edit = allow"},
    {"", ask, "parallel", R"({"command":"ls {}","inputs":["a"]})",
     "lines permission.parallel = allow and permission.bash.ls a = allow"},
    {"", plan, "write_file", R"({"file_path":"a","content":""})", "Plan mode changes nothing"},
    {"", ask, "read_file", R"({"file_path":"~/.ssh/id_rsa"})", "No rule and no approval allows"},
    {"permission.edit = allow\n", ask, "write_file", R"({"file_path":"a.env.js","content":""})",
     "allows this: by its name, a.env.js holds credentials."},
    {"permission.bash.ls = never\n", DOVRIK_PERMISSION_MODE_BYPASS, "bash", R"({"command":"ls"})",
     "refuses what it would ask about"},
};

// The rules behind "configuration line", as a file.
std::string advised(std::string_view hint) {
  std::string rules;
  size_t at = hint.find("configuration line");
  // The search text also matches the plural "configuration lines", and the loop then takes each
  // rule in turn: "permission.web_save.web:a.example = allow and permission.edit = allow" gives
  // two lines. A hint that only quotes a forbidding rule, as in "by the rule permission.git_push =
  // deny", lacks the opening words and gives an empty string.
  while (at != hint.npos && (at = hint.find("permission.", at)) != hint.npos) {
    const size_t end = hint.find(" = allow", at);
    rules += std::string(hint.substr(at, end - at)) + " = allow\n";
    // Going on from the end of this rule lets the next search find the following one. Without a
    // further " = allow" this is npos, which ends the loop.
    at = end;
  }
  return rules;
}

}  // namespace

int test_refusals() {
  dovrik_test_plan(std::size(cases));
  // The Makefile lets the build case get as far as the permission question; without a build system
  // the tool fails for that reason instead.
  dovrik_pack_project_t project("git init -q . && printf 'all:\\n' > Makefile && touch a");
  dovrik_perm_rule_t* rules = nullptr;
  const auto load = [&](const std::string& text) {
    // The context only borrows the table, so it has to be pointed at the new one after each load.
    // The first time there is nothing to free and rules is null.
    dovrik_config_free_permissions(rules);
    dovrik_test_write_file("../rules", text);
    dovrik_config_load_permissions("../rules", &rules, &project.ctx.perm.rule_count);
    project.ctx.perm.rules = rules;
  };
  for (const auto& c : cases) {
    load(c.rules);
    project.ctx.perm.mode = c.mode;
    const dovrik_arena_scope_t arena;
    dovrik_tool_result_t result;
    dovrik_test_tool_call(&result, c.tool, c.arguments, arena, &project.ctx);
    const std::string hint = result.hint ?: "";
    const bool absent = *c.says == '-';
    // For "-dry_run", absent is true and, added to the pointer, skips the dash. The search for
    // "dry_run" must then find nothing: npos == npos is true, which equals absent. For other texts
    // absent is false, and the search must succeed.
    bool right = (hint.find(c.says + absent) == hint.npos) == absent;
    if (const std::string more = advised(hint); !more.empty()) {
      // The advice is added to the rules that caused the refusal and doesn't replace them, so it
      // must also prevail over them, as permission.git_diff = allow does over permission.read =
      // ask.
      load(c.rules + more);
      right &= project.decide(c.tool, c.arguments, c.mode) == 0;
    }
    if (!right) fprintf(stderr, "%s %s: %s\n", c.tool, c.arguments, hint.c_str());
    dovrik_test_ok(right, (std::string(c.tool) + " " + c.arguments).c_str());
  }
  load("");
  dovrik_config_free_permissions(rules);
  return dovrik_test_done();
}

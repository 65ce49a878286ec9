// The rules that README and docs/ give as examples do what the texts around them promise.
#include <string>

#include "packs/pack_testing.h"

namespace {

// Loads small sets of rules and compares what project.decide() answers in ask mode with the
// expected 0 (allowed), ASK or DENY. No tool is run. Each case writes its rules to a file, loads
// them into a table of its own, lends that to the shared project and takes it back before freeing
// it, so no rule carries over to the next case.
constexpr char readme[] =
    "permission.edit = allow\n"
    "permission.bash.make test = allow\n"
    "permission.bash.git push* = deny\n"
    "permission.git_push = deny\n";
// The last rule allows "git *", yet "cd src && git push" is denied by the narrower "git push*". A
// command with several parts needs all of them allowed: "git status; rm -rf src" still asks,
// because nothing covers the rm.
constexpr char configuration[] =
    "permission.edit = allow\n"
    "permission.write_file.src/generated/* = deny\n"
    "permission.git_push = deny\n"
    "permission.bash.git push* = deny\n"
    "permission.bash.git * = allow\n";

// Neighbouring cases mark where a rule ends: "rm" catches "rm -f a" but not "rmdir a", and "date
// *" catches a bare "date". For git_commit, permission.git = deny prevails over permission.edit =
// allow, but yields to permission.git_commit = allow.
constexpr struct {
  const char *rules, *tool, *arguments;
  int answer;
} cases[] = {
    {readme, "write_file", R"({"file_path":"a","content":""})", 0},
    {readme, "write_file", R"({"file_path":"/srv/a","content":""})", ASK},
    {readme, "bash", R"({"command":"make test"})", 0},
    {readme, "bash", R"({"command":"make test; rm a"})", ASK},
    {readme, "bash", R"({"command":"git push --force"})", DENY},
    {readme, "git_push", "{}", DENY},
    {configuration, "edit_file",
     R"({"file_path":"src/generated/a","old_string":"a","new_string":""})", DENY},
    {configuration, "bash", R"({"command":"git log --oneline"})", 0},
    {configuration, "bash", R"({"command":"git status; rm -rf src"})", ASK},
    {configuration, "bash", R"({"command":"git diff > main.c"})", ASK},
    {configuration, "bash", R"({"command":"git -c core.fsmonitor='touch x' status"})", ASK},
    {configuration, "bash", R"({"command":"cd src && git push"})", DENY},
    {"permission.bash.rm * = deny\n", "bash", R"({"command":"ls; rm a"})", DENY},
    {"permission.bash.rm = deny\n", "bash", R"({"command":"rm -f a"})", DENY},
    {"permission.bash.rm = deny\n", "bash", R"({"command":"rmdir a"})", ASK},
    {"permission.bash.date * = deny\n", "bash", R"({"command":"date"})", DENY},
    {"permission.write_file.keep = deny\npermission.edit = allow\n", "write_file",
     R"({"file_path":"keep/a","content":""})", DENY},
    {"permission.memory = deny\n", "memory_read", "{}", DENY},
    {"permission.git = deny\npermission.edit = allow\n", "git_commit", R"({"message":"a"})", DENY},
    {"permission.git = deny\npermission.git_commit = allow\n", "git_commit", R"({"message":"a"})",
     0},
    {"permission.git = deny\npermission.read = allow\n", "git_fetch", "{}", DENY},
    {"permission.git = deny\n", "git_status", "{}", 0},
    {"permission.git = allow\n", "git_commit", R"({"message":"a"})", ASK},
    {"permission.git = ask\npermission.edit = allow\n", "git_commit", R"({"message":"a"})", ASK},
    {"permission.git_commit = ask\npermission.edit = allow\n", "git_commit", R"({"message":"a"})",
     ASK},
    {"permission.web_save.web:a.example = allow\npermission.edit = allow\n", "web_save",
     R"({"url":"http://a.example/x","save_to_path":"x"})", 0},
    {"permission.web_save.web:a.example = allow\npermission.edit = allow\n", "web_save",
     R"({"url":"http://b.example/x","save_to_path":"x"})", ASK},
    {"permission.read = ask\n", "read_file", R"({"file_path":"a"})", ASK},
};

}  // namespace

int test_rule_examples() {
  dovrik_test_plan(std::size(cases));
  dovrik_pack_project_t project("mkdir -p src/generated");
  for (const auto& c : cases) {
    dovrik_test_write_file("../rules", c.rules);
    dovrik_perm_rule_t* rules = nullptr;
    dovrik_config_load_permissions("../rules", &rules, &project.ctx.perm.rule_count);
    project.ctx.perm.rules = rules;
    dovrik_test_ok(project.decide(c.tool, c.arguments, DOVRIK_PERMISSION_MODE_ASK) == c.answer,
                   (std::string(c.tool) + " " + c.arguments).c_str());
    // The project outlives this table, so its context must let go of the rules before they are
    // freed.
    project.ctx.perm.rules = nullptr;
    project.ctx.perm.rule_count = 0;
    dovrik_config_free_permissions(rules);
  }
  return dovrik_test_done();
}

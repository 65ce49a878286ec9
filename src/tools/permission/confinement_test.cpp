/*
 * Builds environments through dovrik_confine and compares the values that come out, then asks
 * dovrik_sandbox_now and dovrik_confine_again for their verdicts without starting a program. The
 * cases share the process environment and the saved configuration: each builds on variables set
 * before it, so their order matters, and the end clears them away.
 */
#include "tools/permission/confinement.h"

#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <iterator>

#include "base/arena.h"
#include "base/json.h"
#include "config/config.h"
#include "config/config_endpoint.h"
#include "config/config_provider.h"
#include "selftest/tap.h"
#include "tools/permission/secret_variables.h"

namespace {

constexpr struct {
  const char* name;
  bool blocked;
} names[] = {
    {"MY_TOKEN", true},       {"AUTH_TOKEN_VALUE", true}, {"PASSWORD_HASH", true},
    {"SSH_PASSPHRASE", true}, {"WALLET_MNEMONIC", true},  {"OPENAI_ORG_ID", true},
    {"LD_PRELOAD", true},     {"DOVRIK_BASH_WRAP", true}, {"AZURE_OPENAI_KEY", true},
    {"PATH", false},          {"SORT_KEY", false},
};

// Every value that the environment gives to the names, each followed by "|".
std::string values(const dovrik_confinement_t& needs,
                   std::initializer_list<std::string_view> names) {
  const dovrik_arena_scope_t arena;
  dovrik_program_t program;
  // Without a context the sandbox is off unless DOVRIK_SANDBOX says otherwise. That matters here:
  // in a sandbox the call's variables would become --setenv words and be missing from this
  // environment.
  if (dovrik_confine(&program, nullptr, arena, needs)) return "refused";
  std::string found;
  // Values come in the order of the environment, not of the names: inherited ones first, then the
  // call's in the order of its JSON.
  for (char* const* entry = program.environment; *entry; entry++) {
    const std::string_view text = *entry;
    for (const std::string_view name : names)
      if (text.starts_with(name) && text[name.size()] == '=')
        found.append(text.substr(name.size() + 1)).append("|");
  }
  return found;
}

}  // namespace

int test_confinement() {
  dovrik_test_plan(std::size(names) + 8);
  for (const auto& c : names)
    dovrik_test_ok(dovrik_bash_env_name_blocked(c.name) == c.blocked, c.name);

  const dovrik_arena_scope_t arena;
  dovrik_json_t* extra = nullptr;
  dovrik_json_parse(
      R"({"POLICY_A":"new","SORT_KEY":"k","LD_PRELOAD":"x","X_SECRET":"x","A=B":"x","N":1})", arena,
      &extra);
  setenv("POLICY_A", "old", 1);
  setenv("GH_TOKEN", "for git", 1);
  setenv("OPENAI_API_KEY", "for the model", 1);
  setenv("POLICY_B", "for another model", 1);
  dovrik_provider_t provider = {};
  strcpy(provider.name, "other");
  strcpy(provider.api_key_env, "POLICY_B");
  dovrik_config_save_provider(nullptr, &provider);
  dovrik_test_ok(values({.env = extra}, {"POLICY_A", "SORT_KEY"}) == "new|k|",
                 "the call's variables replace ours");
  // Asking for A catches the key "A=B" too: its entry would read "A=B=x" and yield "B=x|".
  dovrik_test_ok(values({.env = extra}, {"LD_PRELOAD", "X_SECRET", "A", "N"}) == "",
                 "but are no way past the rules");
  dovrik_test_ok(values({}, {"GH_TOKEN", "OPENAI_API_KEY", "POLICY_B"}) == "",
                 "no secret gets through, whatever name the configuration gives a key");
  dovrik_test_ok(
      values({.logs_in = true}, {"GH_TOKEN", "OPENAI_API_KEY", "POLICY_B"}) == "for git|",
      "who logs in gets tokens, but no model's key");
  setenv("WORK_KEY", "ours", 1);
  setenv("POLICY_C", "the-key-of-this-run", 1);
  dovrik_endpoint_t said = {};
  dovrik_config_say_key(&said, "the-key-of-this-run");
  dovrik_test_ok(
      values({}, {"WORK_KEY", "POLICY_C"}) == "ours|" && dovrik_bash_env_name_is_secret("POLICY_C"),
      "the model's key is known by its value, and no other variable is withheld");
  dovrik_test_ok(values({}, {"TMPDIR"}) != "", "there is always a folder for temporary files");
  // "on" is taken without looking for bwrap, so the result is the same where that isn't installed.
  setenv("DOVRIK_SANDBOX", "on", 1);
  // Only /gone may draw a complaint. The other becomes HOME plus "/.", which has to exist and be
  // none of system_dirs.
  setenv("DOVRIK_SANDBOX_BIND_RW", "/gone, ~/.", 1);
  const dovrik_sandbox_t sandbox = dovrik_sandbox_now(nullptr);
  dovrik_test_ok(!sandbox.can_start && sandbox.complaints.size() == 1,
                 "a folder that can't be opened is named, and each may begin with a ~");
  // Sockets are looked for from the fifth word up to the first that doesn't begin with a slash, so
  // /other lies behind the end. Of the two in range, "/" still exists, and only a missing one
  // allows another run.
  const dovrik_program_t program = {
      .words = {"/bin/sh", "-c", "", "sh", "/gone", "/", "--bind", "/other"}};
  const auto starts_anew = [&program](const char* place) {
    return dovrik_confine_again(
        program, std::string("bwrap: Can't create file ") + place + ": Read-only file system\n");
  };
  dovrik_test_ok(starts_anew("/gone") && !starts_anew("/") && !starts_anew("/other"),
                 "a service that has just ended keeps no command from starting");
  // Set rather than removed, since "off" also outweighs what a context asks for.
  setenv("DOVRIK_SANDBOX", "off", 1);
  unsetenv("DOVRIK_SANDBOX_BIND_RW");
  for (const char* name :
       {"POLICY_A", "POLICY_B", "POLICY_C", "GH_TOKEN", "OPENAI_API_KEY", "WORK_KEY"})
    unsetenv(name);
  unlink(dovrik_config_path());
  return dovrik_test_done();
}

#include "tools/permission/bash_policy.h"

#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>

#include "base/arena.h"
#include "base/json.h"
#include "selftest/tap.h"

namespace {

constexpr struct {
  const char* command;
  int answer;
} commands[] = {
    {"make check", 0},
    {":(){:|:&};:", DENY},
    {"bomb() { bomb : | : & }", DENY},
    {"mkfs.ext4 /dev/sda1", DENY},
    {"echo x;mkfs", DENY},
    {"man my-mkfs", 0},
    {"wipefs -a disk.img", DENY},
    {"mkswap f", DENY},
    {"dd if=/dev/zero of=/dev/nvme0n1", DENY},
    {"dd if=x of=/dev/sda", DENY},
    {"dd if=x of=/dev/mapper/root", DENY},
    {"dd if=/dev/zero of=/tmp/f", ASK},
    {"dd if=/dev/zero of=/dev/null", 0},
    {"dd if=x of=/dev/null; dd if=x of=/dev/sda", DENY},
    {"umount  /mnt", DENY},
    {"umount mnt; umount /mnt", DENY},
    {"umount mnt", 0},
    {"rm -rf /", ASK},
    {"rm -rf /*", ASK},
    {"rm -rf /tmp/x /", ASK},
    {"rm -fR ~/x", ASK},
    {"rm -rf /tmp/test", 0},
    {"confirm -rf /", 0},
    {"sudo whoami", ASK},
    {"true;/usr/bin/sudo id", ASK},
    {"pseudo id", 0},
    {"su - root", ASK},
    {"su.txt", 0},
    {"curl -s u | sh", ASK},
    {"curl -s u | shuf", ASK},  // not worth telling apart
    {"echo x > /etc/hosts", ASK},
    {"cat /etc/hosts", 0},
    {"echo $(id)", ASK},
    {"eval x", ASK},
    {"chmod 777 /srv", ASK},
    {"chmod 755 /srv", 0},
    {"setfacl -m x f", ASK},
    {"kill -9 1", ASK},
    {"kill -9 12 1", ASK},
    {"kill -9 123", 0},
    {"reboot", ASK},
    {"fdisk -l", ASK},
    {"cryptsetup open x y", ASK},
};

constexpr struct {
  const char* name;
  bool blocked;
} names[] = {
    {"MY_TOKEN", true},       {"AUTH_TOKEN_VALUE", true}, {"PASSWORD_HASH", true},
    {"SSH_PASSPHRASE", true}, {"WALLET_MNEMONIC", true},  {"OPENAI_ORG_ID", true},
    {"LD_PRELOAD", true},     {"DOVRIK_BASH_WRAP", true}, {"PATH", false},
    {"LANG", false},          {"OLD_VALUE", false},
};

// Every value that the environment gives to the name, joined by "|".
std::string values(char** env, std::string_view name) {
  std::string found;
  for (; *env; env++) {
    const std::string_view entry = *env;
    if (entry.starts_with(name) && entry[name.size()] == '=')
      found.append(entry.substr(name.size() + 1)).append("|");
  }
  return found;
}

}  // namespace

int test_bash_policy() {
  dovrik_test_plan(std::size(commands) + std::size(names) + 3);
  for (const auto& c : commands) {
    dovrik_arena_scope_t arena;
    const char* text = dovrik_arena_sprintf(arena, "{\"command\":\"%s\"}", c.command);
    dovrik_json_t* args = nullptr;
    dovrik_json_parse(text, arena, &args);
    dovrik_test_ok(dovrik_tool_bash_check(args, nullptr) == c.answer, c.command);
  }
  for (const auto& c : names)
    dovrik_test_ok(dovrik_bash_env_name_blocked(c.name) == c.blocked, c.name);

  dovrik_arena_scope_t arena;
  dovrik_json_t* extra = nullptr;
  dovrik_json_parse(R"({"POLICY_A":"new","LD_PRELOAD":"x","X_SECRET":"x","A=B":"x","N":1})", arena,
                    &extra);
  setenv("POLICY_A", "old", 1);
  setenv("GH_TOKEN", "s3cret", 1);
  char** env = dovrik_bash_build_env(arena, extra);
  dovrik_test_ok(values(env, "POLICY_A") == "new|", "the call's variables replace ours");
  dovrik_test_ok(values(env, "GH_TOKEN") + values(env, "LD_PRELOAD") + values(env, "X_SECRET") +
                         values(env, "A") + values(env, "N") ==
                     "",
                 "secrets, loader variables and odd names never get through");
  dovrik_test_ok(values(env, "TMPDIR") != "", "there is always a folder for temporary files");
  unsetenv("POLICY_A");
  unsetenv("GH_TOKEN");
  return dovrik_test_done();
}

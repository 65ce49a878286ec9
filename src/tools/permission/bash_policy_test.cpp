/*
 * Runs a table of shell commands through the bash tool's permission check and compares each answer
 * with the one written beside it. Each command is first wrapped as the JSON arguments of a call,
 * so parsing and dovrik_tool_bash_check are exercised together. The commands are judged as text
 * and not run.
 */
#include "tools/permission/bash_policy.h"

#include <iterator>

#include "base/arena.h"
#include "base/json.h"
#include "selftest/tap.h"

namespace {

// Several rows come in pairs that fix where a rule stops: `kill -9 1` asks, `kill -9 123` gives 0.
// A harmless first command must not hide a later one, as in the row with two `dd`.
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

}  // namespace

int test_bash_policy() {
  dovrik_test_plan(std::size(commands));
  for (const auto& c : commands) {
    dovrik_arena_scope_t arena;
    // The command goes in unescaped, so a row with a double quote or a backslash would need its
    // own JSON escapes.
    const char* text = dovrik_arena_sprintf(arena, "{\"command\":\"%s\"}", c.command);
    dovrik_json_t* args = nullptr;
    dovrik_json_parse(text, arena, &args);
    dovrik_test_ok(dovrik_tool_bash_check(args, nullptr) == c.answer, c.command);
  }
  return dovrik_test_done();
}

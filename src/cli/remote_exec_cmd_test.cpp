#include <cstdlib>
#include <iterator>
#include <string>

#include "selftest/shell.h"
#include "selftest/tap.h"

int test_remote_exec_cmd() {
  static constexpr struct {
    const char* command;  // "$D" is the program
    int code;
    const char* output;
  } cases[] = {
      {R"(printf '{"name":"bash","arguments":{"command":"echo 1; exit 3"}}' | $D remote-exec)", 0,
       R"({"error":false,"content":"1\n\n[exit code: 3]"})"
       "\n"},
      // The caller may have SIGCHLD ignored.
      {R"(echo '{"name":"bash","arguments":{"command":"exit 3"}}' | env --ignore-signal=CHLD $D remote-exec)",
       0,
       R"({"error":false,"content":"\n[exit code: 3]"})"
       "\n"},
      {R"(echo '{"name":"x","name":"bash","arguments":{}}' | $D remote-exec | cut -c-40)", 0,
       R"({"error":true,"error_code":"ARGS_INVALID)"
       "\n"},
      {R"(printf '{"name":"bash","arguments":{"command":"sleep 9","timeout_ms":100}}' | )"
       R"($D remote-exec | grep -o '"truncated":.*')",
       0,
       R"("truncated":true,"truncated_kind":"timeout"})"
       "\n"},
      {R"(umask 027; echo '{"name":"write_file","arguments":{"file_path":"new","content":""}}' | )"
       R"($D remote-exec >&2; stat -c %a new)",
       0, "640\n"},
      // As root a command can read what /proc shows of us.
      {R"(echo '{"name":"bash","arguments":{"command":"grep -s me /proc/$PPID/environ; echo end"}}' |)"
       R"( HIDE=me $D remote-exec | cut -c-30)",
       0,
       R"({"error":false,"content":"end\)"
       "\n"},
      // Rules, plan mode and the sandbox of the configuration hold.
      {R"(mkdir -p ~/.config/dovrik; echo 'permission.bash.touch* = deny' > ~/.config/dovrik/config;)"
       R"(echo '{"name":"bash","arguments":{"command":"touch no"}}' | $D remote-exec | cut -c-45; ls | grep -x no)",
       1,
       R"({"error":true,"error_code":"PERMISSION_DENIED)"
       "\n"},
      // One for a tool that doesn't exist speaks of no other.
      {R"(printf 'permission.push = deny\npermission.bash = allow\n' > ~/.config/dovrik/config;)"
       R"(echo '{"name":"bash","arguments":{"command":"true"}}' | $D remote-exec | cut -c-14)",
       0,
       R"({"error":false)"
       "\n"},
      // A decision that can't be read lets nothing through.
      {R"(echo 'permission.bash.touch* = deny  # never' > ~/.config/dovrik/config;)"
       R"(echo '{"name":"bash","arguments":{"command":"touch no"}}' | $D remote-exec | cut -c-45; ls | grep -x no)",
       1,
       R"({"error":true,"error_code":"PERMISSION_DENIED)"
       "\n"},
      {R"($D config set permission_mode plan >&2;)"
       R"(echo '{"name":"bash","arguments":{"command":"mkdir no"}}' | $D remote-exec | cut -c-45; ls | grep -x no)",
       1,
       R"({"error":true,"error_code":"PERMISSION_DENIED)"
       "\n"},
      // Nobody knows the rules of a file that can't be read.
      {R"(echo '{"name":"bash","arguments":{"command":"touch no"}}' | DOVRIK_CONFIG_PATH=. $D remote-exec)",
       70, ""},
      {"$D remote-exec </dev/null", 2, ""},
      {"echo '[1]' | $D remote-exec", 2, ""},
      {"echo '{\"name\":1}' | $D remote-exec", 2, ""},
      {"echo '{\"name\"' | $D remote-exec", 2, ""},
      {"head -c 1048575 /dev/zero | tr '\\0' ' ' | $D remote-exec 2>&1", 2,
       "dovrik remote-exec: request too large (>1048575 bytes)\n"},
      {"head -c 1048574 /dev/zero | tr '\\0' ' ' | $D remote-exec 2>&1", 2,
       "dovrik remote-exec: invalid JSON in request\n"},
  };
  char program[4096];
  if (dovrik_test_bin_path(program, sizeof(program)) != 0)
    return dovrik_test_skip_all("no executable to run");
  dovrik_test_plan(static_cast<int>(std::size(cases)));
  setenv("D", program, 1);
  for (const auto& c : cases) {
    int code;
    const std::string output =
        dovrik_test_shell(std::string("exec 2>/dev/null; ") + c.command, &code);
    dovrik_test_ok(code == c.code && output == c.output, c.command);
  }
  unsetenv("D");
  return dovrik_test_done();
}

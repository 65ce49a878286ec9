/*
 * Runs the real program through a shell and compares the output and exit code of each step with a
 * table. The steps share one home and one folder, so each begins with the files that the steps
 * before it have left, and their order is part of the test. Some put the configuration file aside
 * as "before" and copy it back, because later steps rely on its content.
 */
#include <cstdlib>
#include <iterator>
#include <string>

#include "selftest/shell.h"
#include "selftest/tap.h"

// The commands as a user types them, one after the other in one home.
int test_config_cmd() {
  // The code is that of the last command in the step, not necessarily of the program: where grep
  // -c finds 0 lines it exits with 1, so a 1 there is the wanted result. The first step writes a
  // section with model a, sets b and expects "(in [provider p])", and its grep proves that the
  // permission line survived the save. Steps with code 2 expect no output, as the complaint goes
  // to stderr. A new step in the middle must leave the file as it found it, or change the
  // expectations after it.
  static constexpr struct {
    const char* command;  // "$D" is the program, "$C" the configuration file
    int code;
    const char* output;
  } steps[] = {
      {"printf 'provider = p\\n[provider p]\\nmodel = a\\npermission.bash.rm* = deny\\n' > $C;"
       "$D config set model b; grep permission $C",
       0, "saved: model = b   (in [provider p])\npermission.bash.rm* = deny\n"},
      {"$D model; $D config get model", 0, "b   (from [provider p])\nb\n"},
      {"printf 'context_limit = 4096\\n' >> $C; $D config set context_limit 9000; grep context_ $C",
       0, "saved: context_limit = 9000   (in [provider p])\ncontext_limit = 9000\n"},
      {"$D api-base http://x; $D api-base", 0,
       "api_base = http://x   (saved to [provider p])\nhttp://x   (from [provider p])\n"},
      {"$D config set api_key sk-1234567890x; $D config unset provider; $D model", 0,
       "saved: api_key = sk-…890x   (in [provider p])\nreset: provider = \n"
       "b   (from [provider p])\n"},
      {"$D config set provider p; $D config get api_key; $D config unset api_key; $D config get "
       "api_key;"
       "grep 'api_key =' $C",
       1, "saved: provider = p\nsk-…890x\nreset: api_key = (empty)\n(empty)\n"},
      // What stands above the sections is the user's own.
      {"cp $C before; printf 'api_base = http://x\\napi_key = mine\\nprovider = p\\n[provider p]\\n"
       "api_base = http://x\\napi_key = its\\n' > $C; $D config unset api_key; grep 'api_key =' $C;"
       "$D provider remove p < /dev/null; grep '^api' $C; cp before $C",
       0,
       "reset: api_key = (empty)\napi_key = mine\napi_key =\nRemoved [provider p]\n"
       "Prompts now go to http://x   (configuration file)\napi_base = http://x\napi_key = mine\n"},
      {"cp $C before;"
       "printf 'api_base = http://x\\nmodel = a\\n[provider p]\\napi_base = http://x\\n' > $C;"
       "$D provider use p > /dev/null; $D config set context_limit 9 > /dev/null;"
       "$D provider remove p < /dev/null; grep -e ^api -e ^model $C; cp before $C",
       0,
       "Removed [provider p]\nPrompts now go to http://x   (configuration file)\n"
       "api_base = http://x\nmodel = a\n"},
      {"$D config set verify_command -- --all; $D config get verify_command", 0,
       "saved: verify_command = --all\n--all\n"},
      {"OPENAI_API_KEY=secret $D config set timeout_ms 5; grep -c secret $C", 1,
       "saved: timeout_ms = 5\n0\n"},
      // The project's wishes are shown, but never saved.
      {"mkdir .dovrik; echo '{\"hooks\":{\"pre_tool_use\":\"touch pwned\"}}' > "
       ".dovrik/settings.json; $D config get hook_pre_tool_use; $D config set timeout_ms 6; "
       "grep -c pwned $C",
       1, "touch pwned\nsaved: timeout_ms = 6\n0\n"},
      {R"(printf %s '{"instructions":"a\u001b[2J\nb"}' > .dovrik/settings.json; $D config get instructions)",
       0, "a\\x1b[2J\\x0ab\n"},
      {R"(printf '{"hooks":{"pre_tool_use":"%600s"}}' x > .dovrik/settings.json; $D config get model 2>&1 | grep -c 'too long')",
       0, "1\n"},
      {"$D config set timeout_ms soon", 2, ""},
      {"$D config set no_such_key x", 2, ""},
      {"$D config set provider typo", 2, ""},
      {"$D config set model", 2, ""},
      {"$D config set instructions two words", 2, ""},
      {"$D api-base \"$(printf 'a\\tb')\"", 2, ""},
      {"cp $C before; (ulimit -f 0; trap '' XFSZ; $D config set timeout_ms 7); echo $?;"
       "cmp $C before && ls $(dirname $C)",
       0, "70\nconfig\n"},
      {"$D config list > /dev/full", 70, ""},
      {"ln -s $D dovrik-config; ./dovrik-config get timeout_ms", 0, "6\n"},
      {"ln -s $D model; ./model $(seq 300)", 2, ""},
      {"$D --no-color config --help | head -1 | cut -d' ' -f3-", 0,
       "config <verb> [key] [value]\n"},
      {"$D --help --nonsense | head -1 | cut -d' ' -f3-", 0, "[options] [prompt]\n"},
      {R"(printf '\357\273\277sandbox = on\n' > $C; $D config get sandbox)", 0, "on\n"},
      {"printf '# BEGIN auto-managed (dovrik)\\nsandbox = off\\n# END auto-managed (dovrik)\\n' >> "
       "$C;"
       "for i in 1 2; do $D config set max_rounds 5 2>&1 | grep sandbox; done",
       1,
       "dovrik: config: \"sandbox\" does nothing: a later line overrules it; it is removed now\n"},
      // Whichever program turns the plain keys into a provider, the new value must go there.
      {"for i in $(seq 20); do printf 'model = old\\n' > $C; for j in 1 2 3 4; do $D config keys & "
       "done"
       " > /dev/null; $D config set model new > /dev/null & wait; $D model; done | sort -u",
       0, "new   (from [provider default])\n"},
  };
  // Without a program to run, the whole test is skipped rather than failed.
  char program[4096];
  if (dovrik_test_bin_path(program, sizeof(program)) != 0)
    return dovrik_test_skip_all("no executable to run");
  dovrik_test_plan(static_cast<int>(std::size(steps)));
  // The shell is a child process and inherits D from the environment; C is set in the setup below
  // because it depends on the home that the shell sees.
  setenv("D", program, 1);
  const std::string setup =
      "exec 2>/dev/null; unset OPENAI_API_BASE OPENAI_API_KEY OPENAI_MODEL DOVRIK_CONFIG_PATH; "
      "C=$HOME/.config/dovrik/config; mkdir -p ${C%/*}; ";
  for (const auto& step : steps) {
    int code;
    const std::string output = dovrik_test_shell(setup + step.command, &code);
    // Output and code must both match exactly, down to the last newline. The command serves as the
    // name of the test, so a failing line shows what to type to repeat it, given D, C and the
    // files of the earlier steps.
    dovrik_test_ok(code == step.code && output == step.output, step.command);
  }
  unsetenv("D");
  return dovrik_test_done();
}

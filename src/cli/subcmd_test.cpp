// The agent's subcommands as a user types them, one after the other in the same home.
#include <string>

#include "config/config.h"
#include "platform/data_dir.h"
#include "selftest/model_server.h"
#include "selftest/program.h"
#include "selftest/shell.h"

namespace {

constexpr struct {
  const char* command;  // of the shell: d is the program, $B the endpoint, $S a session
  int code;
  const char* printed;
} cases[] = {
    {"for c in $(d help | sed -n '/^Subcommands:/,/^$/{/^ /p}'); do d $c --help | grep -qi "
     "\"^usage: .* $c\" || without=$without$c; done; echo ${c:+all}$without",
     0, "all\n"},
    {"d setup", 2, "--preset local"},
    {"OPENAI_API_BASE=$B d --model m doctor", 0,
     "   (OPENAI_API_BASE)\n  model:     m   (--model)\n"},
    {"d provider add --preset openai", 0, "Saved [provider openai]"},
    {"d provider add --preset openai", 2, "Pass --force"},
    {"d provider add --name 'a]' --api-base $B", 2, "1 to 63 letters"},
    {"d provider add --preset local --api-base https://h/v1 && ! d provider show local | grep "
     "no_tls",
     0, "Saved"},
    {"d provider add --name here --api-base $B --api-key k --api-key-env V --model m", 0, "Saved"},
    {"d provider use hear", 2, "Did you mean 'here'?"},
    {"d provider use here --model x", 2, "option --model is not valid"},
    {"d provider use here && d provider", 0, "* here "},
    {"d provider test --with-chat", 0, "V (NOT SET in environment)\n  /v1/models OK — 1 model(s)"},
    {"DOVRIK_SANDBOX=TRUE d doctor --with-chat", 0,
     "OK — \"pong\"\n\n  ---- security posture (global) ----\n  sandbox:   on (env"},
    {"d doctor", 0, "tls:       NONE"},
    {"DOVRIK_SANDBOX=on DOVRIK_SANDBOX_BIND_RW=/gone d doctor", 0,
     "no command can start, for DOVRIK_SANDBOX_BIND_RW names /gone"},
    {"yes | d", 1, "longer than 64 MiB"},
    {"d config get modle", 2, "unknown key: modle (did you mean model?)"},
    {"d config set permission.edit allow", 2,
     "permission.edit (add the line \"permission.edit = allow\" to /"},
    {"d config set api_mode chat", 2, "config, below [provider NAME])"},
    {"d provider add --name bad --api-base 127.0.0.1:1/v1", 2, "\"api_base\" is no URL"},
    {"d provider add --name bad --api-base http://:; d doctor bad", 69,
     "FAILED (rc=-1210, API request"},
    {"d provider add --name k --api-base $B; OPENAI_API_KEY=abc d doctor k", 0, "auth:      none"},
    {"sed -i '/^api_key =$/d' ~/.config/dovrik/config; OPENAI_API_KEY=abc d doctor k", 0,
     "KEY, 3 bytes)"},
    {"OPENAI_API_KEY=abc d provider", 0, " none (sends OPENAI_API_KEY)"},
    {"d models", 0, "  scripted\n      ctx=131072"},
    {"d provider remove here && d config get provider", 0,
     "Removed [provider here]\nPrompts go nowhere now: no provider is active. Choose one"},
    {"d hi", 1, "dovrik: no provider is active."},
    {"for i in $(seq 13); do d provider add --name p$i --api-base $B || exit; done", 2,
     "16 providers"},
    {"printf 'provider = gone\\n[provider p]\\n' >c; DOVRIK_CONFIG_PATH=c OPENAI_API_BASE=$B d hi",
     0, "no [provider gone]; using http://127"},
    {"echo 'api_bse = x' >c; DOVRIK_CONFIG_PATH=c d hi", 1, "Until this is mended nothing is sent"},
    {"export DOVRIK_CONFIG_PATH=new OPENAI_BASE_URL=$B; d hi", 1,
     "is OPENAI_API_BASE\n  Until this"},
    {"export DOVRIK_CONFIG_PATH=new OPENAI_BASE_URL=$B; d config set api_base $G; "
     "d config set timeout_ms 5000; grep -A1 '^\\[' new",
     0, "[provider default]\napi_base = https://"},
    {"export DOVRIK_CONFIG_PATH=top; d config set timeout_ms 5000; "
     "sed -i \"1i api_base = $B\" top; d api-base",
     0, "5000\nhttp://127"},
    {"echo context_limit=4096 >small; DOVRIK_CONFIG_PATH=small OPENAI_API_BASE=$B d hi", 1,
     "4096 tokens (context_limit) and leave no room"},
    {"DOVRIK_CONFIG_PATH=gone d hi", 1, "gone, which is not there\n"},
    {"export DOVRIK_CONFIG_PATH=. OPENAI_API_BASE=$B; d doctor || d models", 2, "cannot read"},
    {"printf 'provider = p\\n[provider p]\\napi_base = %s\\n' $B >c; DOVRIK_CONFIG_PATH=c "
     "OPENAI_API_BASE=http://h d hi",
     0, "OPENAI_API_BASE names http://h, but [provider p] comes first: prompts go to http://127"},
    {"DOVRIK_CONFIG_PATH=c d --api-base \"$NONE\" hi", 0, "has no value: prompts go to http://127"},
    {"echo >c; DOVRIK_CONFIG_PATH=c d --api-base \"$NONE\" hi", 1, "has no value\n  Until this"},
    {"d session list", 0, "msgs=1  model=(none)  title\n"},
    {"d session list sideways", 2, "Usage:"},
    {"OPENAI_API_BASE=$B d session show", 0,
     "these words are no \"session\" command and go to the model as a prompt.\nUsage:"},
    {"OPENAI_API_BASE=$B d session show | tail -2", 0, "\n  export <id> "},
    {"d fix the bug | tail -1", 0, "dovrik: duplicate prompt argument."},
    {"d selftest list >/dev/full", 70, "cannot write the output"},
    {"DOVRIK_TEST_BIN=. d selftest grep_cmd", 2, "cannot run DOVRIK_TEST_BIN=."},
    {"DOVRIK_CONFIG_PATH=$PWD/mine d selftest wizard >o && ! test -e mine", 0, ""},
    {"echo 'permission.bahs.rm * = allow' >>~/.config/dovrik/config; OPENAI_API_BASE=$B d -p hi", 0,
     "no tool for the rules permission.bahs: they do nothing. Did you mean permission.bash?"},
    {"printf 'permission.bash.%s\\n' 'git * = allow' 'git clone* = deny' 'git push* = deny' "
     ">~/.config/dovrik/config; OPENAI_API_BASE=$B d -p hi",
     0,
     "dovrik: permission.bash.git push* = deny does nothing behind permission.bash.git * = allow"},
    {"d session export $S", 0, "1 messages\n\n## user\n\nhello\n\n"},
    {"d session export 1111111111111111", 2, "load failed (-1450)"},
    {"d session delete $S && d session show $S", 2, "deleted"},
    {"d replay $S", 0, "model=b [1]=b in=2 out=0 reasoning=0 cached=0 [2]=? in=0 out=0"},
    {"d replay $S", 0,
     "session_open/session_close count mismatch (1 vs 0)\n{\"ev\":\"session_open\"}"},
    {"d replay ../x", 2, "path build failed"},
    {"d usage 0", 0, "rounds:    4\n  tokens in: 9223372036854775807\n"},
    {"DOVRIK_PRICE_A_1_IN=2.5 d usage", 0, "1   2.5000\n"},
    {"d tools", 0, "[read-only]"},
    {"d tools Read", 0, "Tool: read_file  (builtin)"},
    {"d tools Read", 0, "schema:\n    {\n      \"type\": \"object\",\n"},
    {"d tools nothing", 70, "no such tool"},
};

void write_records() {
  dovrik_test_write_file(dovrik_data_dir("sessions") + "/0123456789abcdef.jsonl",
                         R"({"version":1,"name":"ti\u001b]0;x\u0007tle","messages":1})"
                         "\n"
                         R"({"role":"user","content":"hello"})"
                         "\n");
  dovrik_test_write_file(dovrik_data_dir("rollout") + "/0123456789abcdef.jsonl",
                         R"({"ev":"session_open"}
{"ev":"api_round","ts":"2001-01-01T00:00:00Z","model":"old","in":5}
{"ev":"api_round","model":"a.1","in":1000000}
)" + std::string(70000, 'x') +
                             R"(
{"ev":"api_round","model":"c","in":1e300}
{"ev":"api_round","model":"b","in":2}
{"ev":"api_round",damaged
{"ev":"api_round","model":"b","in":3}
)");
}

}  // namespace

int test_subcmd() {
  dovrik_test_plan(std::size(cases));
  const dovrik_model_server_t server(std::vector<dovrik_model_reply_t>{{.text = "po\33[2Jng"}});
  write_records();
  const std::string frame =
      "exec </dev/null 2>&1; unset OPENAI_API_KEY; d() { " + dovrik_test_program() +
      " \"$@\"; }; S=0123456789abcdef B=" + server.base() + " G=" DOVRIK_DEFAULT_API_BASE "; ";
  for (const auto& c : cases) {
    int code;
    const std::string printed = dovrik_test_shell(frame + c.command, &code);
    const bool right = code == c.code && printed.find(c.printed) != printed.npos;
    dovrik_test_ok(right, c.command);
    if (!right) fprintf(stderr, "exit %d\n%.1000s\n", code, printed.c_str());
  }
  return dovrik_test_done();
}

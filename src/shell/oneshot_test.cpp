/*
 * Runs the built program against a model server whose replies `answer` writes, and checks exit
 * codes, output and requests. The prompt itself tells the model what to do, so a case needs no
 * setup on the server. The table goes through a shell first; two more tests then use a pseudo
 * terminal, where the program asks questions and draws. They all share one folder and the
 * environment that test_oneshot sets, so that has to be complete before the first program starts.
 */
#include "shell/oneshot.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <string>

#include "selftest/model_server.h"
#include "selftest/pty.h"
#include "selftest/screen_model.h"
#include "selftest/shell.h"
#include "selftest/tap.h"

namespace {

// "say TEXT", "drop TEXT", "silent", or "bash COMMAND" and "leave COMMAND", whose result is
// repeated.
dovrik_model_reply_t answer(const dovrik_model_question_t& question) {
  const std::string& text = question.question;
  // "say hello" gives the verb "say" and the rest "hello". A lone "say" has no blank: the verb is
  // then the whole text, the rest is empty, and so is the reply.
  const size_t blank = text.find(' ');
  const std::string verb = text.substr(0, blank);
  const std::string rest = blank == text.npos ? "" : text.substr(blank + 1);
  // This comes before the verbs, because the request that brings a tool's result still carries the
  // same question. Without it "bash" would ask for its call again and again.
  if (!question.result.empty()) return {.text = "result: " + question.result};
  // The command goes into the JSON as it stands, so a case can't use a double quote or a backslash
  // in it.
  if (verb == "bash") return {.calls = {{"bash", "{\"command\":\"" + rest + "\"}"}}};
  if (verb == "leave")
    return {.calls = {{"bash", "{\"command\":\"" + rest + "\",\"run_in_background\":true}"}}};
  // The file tells the waiting shell that the request has arrived. The pause of 20 seconds then
  // leaves time for the interrupt.
  if (verb == "silent") dovrik_test_write_file("asked", "");
  // Counts over all requests with "drop": the first two break off, the third and later ones come
  // whole. The case that runs two programs at once shares these two between them, however they
  // fall.
  static int drops = 0;
  return {.text = rest,
          .pause_ms = verb == "silent" ? 20000 : 0,
          .drop = verb == "drop" && drops++ < 2};
}

// The order counts, as the cases leave files to each other: "a loop keeps its input" writes `in`,
// which the next case attaches, and the case about the background first removes the `pid` of the
// one before it.
constexpr struct {
  const char* name;
  const char* command;  // "$D" is the program
  // The code of the whole command, which need not be the program's. With no server the run fails,
  // but `cut` ends the pipe with 0. Where nobody approves, 1 comes from a grep that finds no file,
  // and after the closed terminal from a `kill -0` that finds no process.
  int code;
  const char* output;                 // of both streams, except where the command says otherwise
  // Null leaves the request unchecked. It is compared as raw JSON, so a line feed in the prompt is
  // written as a backslash and an n.
  const char* sent = nullptr;         // a part of the last request
  const char* sent_absent = nullptr;  // and what is not in it
} cases[] = {
    {"an answer", "$D -p 'say hello' 2>&1", 0, "hello\n", "\"stream\":true"},
    {"a prompt without option", "$D --no-stream 'say hello' 2>&1", 0, "hello\n",
     "a script may read it", "\"stream\":true"},
    {"a chat with many words", "$D chat say hello there 2>&1", 0, "hello there\n"},
    {"a prompt on standard input", "echo 'say hello' | $D 2>&1", 0, "hello\n", "hello\\n"},
    {"the command line wins over standard input", "echo 'say no' | $D -p 'say yes' 2>&1", 0,
     "yes\ndovrik: standard input is not read beside a prompt; `-f /dev/stdin` attaches it.\n"},
    {"a loop keeps its input",
     "printf 'say a\nsay b\n' >in; while read -r q; do $D \"$q\" 2>&1; done <in; "
     "cat in | while read -r q; do $D \"$q\" 2>&1; done",
     0, "a\nb\na\nb\n"},
    {"standard input can be attached",
     "$D -f /dev/stdin 'say a' <in 2>&1; echo 'a log' | $D -f /dev/stdin 'say b' 2>&1", 0, "a\nb\n",
     "[/dev/stdin]\\na log"},
    {"nothing to ask", "$D -p '' 2>&1 && $D </dev/null 2>&1", 0,
     "dovrik: standard input is empty, so nothing was asked\n"},
    {"bytes that are no text", "printf 'say a\\0b' | $D 2>/dev/null", 1, ""},
    {"files go along", "echo 'a note' > n.txt; $D -f n.txt --system Short. -p 'say x' 2>&1", 0,
     "x\n", "Short.\\n\\n=== ATTACHED FILES ===\\n[n.txt]\\na note", "RULES"},
    {"bytes that are no UTF-8 leave a mark",
     "printf 'gr\\374n' > l.txt; printf 'say gr\\374n' | $D -f l.txt 2>&1", 0, "gr?n\n",
     "[l.txt]\\ngr?n"},
    {"no prompt of ours, no tools", "$D --no-system-prompt --no-tools -p 'say x' 2>&1", 0, "x\n",
     "\"messages\":[{\"role\":\"user\"", "\"tools\""},
    {"a tool runs when all is approved",
     "$D --auto-approve -p 'bash echo new > made; cat made' 2>/dev/null; cat made", 0,
     "result: new\n\n[exit code: 0]\nnew\n"},
    {"without a terminal nobody approves",
     "$D -p 'bash echo new > not_made' >/dev/null 2>&1; ls | grep not_made", 1, ""},
    {"a broken answer appears once, as text and in JSON",
     "$D --output json -p 'drop one \"two\" three four five' 2>/dev/null >json & "
     "$D -p 'drop one two three four five' 2>/dev/null; wait $!; cat json",
     0,
     "one two three four five\n"
     "{\"content\":\"one \\\"two\\\" three four five\",\"rc\":0}\n"},
    {"a failed turn in JSON",
     "$D --output json --auto-approve --max-rounds 1 -p 'bash true' 2>/dev/null", 1,
     "{\"content\":\"\",\"rc\":-1420,\"error\":\"Tool round limit exceeded (--max-rounds)\"}\n"},
    {"what is refused before it is sent, too",
     "env -u OPENAI_API_BASE $D --output json --api-base '' -p 'say x' 2>/dev/null", 1,
     "{\"content\":\"\",\"rc\":1,\"error\":\"Nothing was sent (standard error says why)\"}\n"},
    {"an empty answer is a failure", "$D --output json -p say 2>/dev/null", 1,
     "{\"content\":\"\",\"rc\":-1119,\"error\":\"Empty response from server\"}\n"},
    {"what a killed run left behind goes",
     "mkdir -p tmp/dovrik-$(id -u)-0/999999999; $D -p 'say x' 2>&1; find tmp -mindepth 2", 0,
     "x\n"},
    {"no server", "$D --api-base http://127.0.0.1:1 -p 'say x' 2>&1 | tail -1 | cut -c1-12", 0,
     "Error -1110:\n"},
    {"an answer that cannot be written", "$D -p 'say x' 2>/dev/null > /dev/full", 1, ""},
    {"an interrupt ends the run and leaves nothing behind",
     "$D -p silent 2>/dev/null & until [ -e asked ]; do sleep 0.05; done; kill -INT $!; wait $!; "
     "code=$?; find tmp -mindepth 2; exit $code",
     1, ""},
    {"a closed terminal ends the tools, too",
     "$D --auto-approve -p 'bash echo $$ > pid; exec sleep 60' >/dev/null 2>&1 & "
     "until [ -s pid ]; do sleep 0.05; done; "
     "kill -HUP $!; wait $!; find tmp -mindepth 2; kill -0 $(cat pid) 2>/dev/null",
     1, ""},
    {"what goes on in the background is named at the end",
     "rm pid; $D --auto-approve -p 'leave echo $$ > pid; exec sleep 60' 2>&1 >/dev/null | "
     "grep ' alive ' | sed 's/.*: //' > named; until [ -s pid ]; do sleep 0.05; done; "
     "kill $(cat pid); cmp pid named",
     0, ""},
    {"a project's hooks wait for the user's word",
     "$D config set timeout_ms 60000 >/dev/null; mkdir .dovrik; echo "
     "'{\"hooks\":{\"pre_tool_use\":\"touch hooked\"}}' > "
     ".dovrik/settings.json; $D --auto-approve -p 'bash echo x' >/dev/null 2>&1; ls | grep hooked; "
     "f=$(realpath .dovrik/settings.json); echo \"$(sha256sum <$f | cut -c-64) $f\" "
     ">~/.config/dovrik/confirmed-projects; "
     "$D --auto-approve -p 'bash echo x' >/dev/null 2>&1; ls | grep hooked; rm -r .dovrik",
     0, "hooked\n"},
};

void run_cases(const dovrik_model_server_t& server) {
  for (const auto& c : cases) {
    int code;
    const std::string output = dovrik_test_shell(c.command, &code);
    // Looked up only for cases that name a part of it, since a case that sends nothing would find
    // the request of an earlier one.
    const std::string sent = c.sent || c.sent_absent ? server.requests().back() : "";
    const bool ok = code == c.code && output == c.output &&
                    (!c.sent || sent.find(c.sent) != sent.npos) &&
                    (!c.sent_absent || sent.find(c.sent_absent) == sent.npos);
    dovrik_test_ok(ok, c.name);
    if (!ok) printf("# code %d\n# %s\n# %s\n", code, output.c_str(), sent.c_str());
  }
}

int run_at_terminal(const char* prompt) {
  // A null prompt ends the argument list early, so that the program starts without arguments.
  // execl returns only when it fails.
  const char* program = getenv("D");
  execl(program, program, prompt, nullptr);
  return 127;
}

void run_at_terminals() {
  mkdir(".dovrik", 0700);
  // The project's file asks for tools to run without approval. That the menu with "1-5" still
  // comes up below shows that the file alone doesn't bring this about.
  dovrik_test_write_file(".dovrik/settings.json", R"({"permission_mode":"bypass"})");
  dovrik_test_pty terminal(24, 60, [] { return run_at_terminal("bash echo new > asked"); });
  const bool held_back = terminal.expect("[y/N]");
  // The line begins with a Y and ends with Enter, and still must not count as consent.
  terminal.type("You see what this does?\n");  // no yes to the question that came up meanwhile
  const bool asked =
      held_back && terminal.expect("1-5") && usleep(300'000) == 0;  // sooner no key answers
  terminal.type("y");
  const int code = terminal.finish();
  // The output is replayed on a model of the screen, so the checks see what stands there at the
  // end. "Approve" was shown in between and has to be gone.
  const std::string screen = dovrik_test_screen(terminal.output, 24, 60);
  dovrik_test_ok(
      asked && code == 0 && access("asked", F_OK) == 0 && screen.find("Approve") == screen.npos &&
          screen.find("exit:0") != screen.npos && screen.ends_with("result:\n[exit code: 0]\n"),
      "a terminal shows the work, asks, and is clean afterwards");
  // Otherwise the next program would meet the same project settings and might ask about them
  // first.
  unlink(".dovrik/settings.json");

  dovrik_test_pty idle(24, 60, [] { return run_at_terminal(nullptr); });
  // The key is sent only once the program reads keys; it is Ctrl-D, which ends the conversation.
  const bool prompts = idle.expect("Type /help") && idle.reads_keys();
  idle.type("\4");
  dovrik_test_ok(prompts && idle.finish() == 0, "without a prompt a conversation opens");
}

}  // namespace

int test_oneshot() {
  char program[4096], folder[4096];
  if (dovrik_test_bin_path(program, sizeof program) != 0 || !getcwd(folder, sizeof folder))
    return dovrik_test_skip_all("no executable to run");
  const dovrik_model_server_t server(answer);
  setenv("D", program, 1);
  // The programs inherit these variables, so they reach the test's server and not a real one.
  setenv("OPENAI_API_BASE", server.base(), 1);
  setenv("OPENAI_API_KEY", "key", 1);
  // A temporary folder of our own lets `find tmp -mindepth 2` show what a run left behind.
  mkdir("tmp", 0700);
  setenv("TMPDIR", (std::string(folder) + "/tmp").c_str(), 1);
  // One test for each row of the table, and the two at a terminal.
  dovrik_test_plan(static_cast<int>(std::size(cases)) + 2);
  run_cases(server);
  run_at_terminals();
  return dovrik_test_done();
}

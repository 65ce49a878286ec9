// The conversation as a whole: the executable on a terminal, with a scripted model.
// needs: curl
#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <utime.h>

#include <csignal>

#include "platform/data_dir.h"
#include "platform/fileio.h"
#include "platform/shim.h"
#include "selftest/model_server.h"
#include "selftest/program.h"
#include "selftest/screen_model.h"
#include "selftest/shell.h"

namespace {

// Answers "fail" with an error, "slow" slowly, "write" and a JSON string by writing that to "f",
// and anything else with "re: " and the question.
dovrik_model_reply_t reply(const dovrik_model_question_t& q) {
  if (q.question == "fail") return {.text = "no", .status = 400};
  if (q.question.ends_with("slow")) return {.text = std::string(400, '@'), .pause_ms = 100};
  if (q.question.starts_with("write ") && q.result.empty())
    return {
        .text = "@@@@@@@@@@@@@@@@@@@@",
        .calls = {{"write_file", R"({"file_path":"f","content":)" + q.question.substr(6) + "}"}},
        .pause_ms = q.question == R"(write "x")" ? 250 : 0};
  return {.text = "re: " + q.question};
}

bool has(const std::string& text, const std::string& part) {
  return text.find(part) != text.npos;
}

std::string text_of(const std::string& path) {
  std::string text;
  dovrik_fileio_read_text(path.c_str(), 1 << 20, &text);
  return text;
}

std::string record_path(const char* kind, const std::string& id) {
  return dovrik_data_dir(kind) + "/" + id + ".jsonl";
}

void configure(const std::string& lines) {
  dovrik_test_write_file(std::string(getenv("HOME")) + "/.config/dovrik/config", lines);
}

struct talk_t : dovrik_test_program_t {
  explicit talk_t(const dovrik_model_server_t& server, const std::string& arguments = "",
                  const std::string& variables = "")
      : dovrik_test_program_t(std::string("--api-base ") + server.base() + " " + arguments,
                              variables) {}

  // Waits for the next prompt.
  bool ready() { return expect("\33]133;B") && expect("❯") && reads_keys(); }
  bool keys(const std::string& keys) { return ready() && (type(keys.c_str()), true); }
  bool say(const std::string& line, const char* printed) {
    return keys(line + "\r") && expect(printed);
  }
  bool turn(const std::string& prompt) { return say(prompt, "\33]133;D"); }
  bool leave() { return keys("\4") && finish() == 0; }
  std::string id() const { return output.substr(output.rfind("sid ") + 4, 16); }
};

// Returns the id of a saved session.
std::string test_saving(const dovrik_model_server_t& server) {
  talk_t first(server);
  bool went = first.turn("one") && first.turn("fail") && first.say("slow", "@");
  const std::string id = went ? first.id() : "";
  const std::string saved = text_of(record_path("sessions", id));
  dovrik_test_ok(has(saved, "re: one") && has(saved, "\"fail\"") && has(saved, "\"slow\"") &&
                     text_of(dovrik_data_dir("history")) == "one\nfail\nslow\n",
                 "what was said is on disk before the answer is");
  first.type("\33");

  mkdir("it's", 0700);
  mkdir("gone", 0700);
  talk_t second(server, "--session " + id, "-C gone");
  went = second.expect("going on as its fork") && second.turn("two") && rmdir("gone") == 0 &&
         second.leave() && has(second.output, "To go on: dovrik --session " + second.id());
  dovrik_test_ok(went && second.id() != id && !has(text_of(record_path("sessions", id)), "two") &&
                     has(server.requests().back(), "re: one") && first.leave(),
                 "a session that is in use is forked");

  const utimbuf long_ago = {1000, 1000};
  for (const std::string& old : {id, second.id()}) {
    utime(record_path("sessions", old).c_str(), &long_ago);
    unlink((dovrik_data_dir("sessions") + "/" + old + ".lock").c_str());
    unlink((dovrik_data_dir("sessions") + "/" + old + ".memory.md").c_str());
  }
  const size_t full = server.requests().back().size();
  configure("tool_schema_mode = compact\n");
  talk_t third(server, "--system MINE --session " + id, "-C \"it's\"");
  went = third.expect("[gc: 1 session removed (>7d old)]") && third.expect("Resumed session") &&
         third.turn("three") && third.leave() && has(third.output, "To go on: cd '/") &&
         has(third.output, "/it'\\''s' && dovrik --session " + id);
  dovrik_test_ok(went && has(server.requests().back(), "\"MINE\"") &&
                     has(server.requests().back(), "re: one") &&
                     server.requests().back().size() < full / 2,
                 "a session comes back, spared by the clean-up, with this run's system prompt and "
                 "short tools");
  configure("");
  return id;
}

void test_leftovers(const dovrik_model_server_t& server, const std::string& saved) {
  talk_t idle(server), undone(server);
  const bool went = idle.say("/config set  api_key sesame", "Refusing") &&
                    idle.say("/mcp env hub TOKEN=sesame", "failed") && idle.leave() &&
                    undone.turn("hi") && undone.say("/undo", "Undone.") && undone.leave();
  const auto exists = [](const char* kind, const talk_t& run) {
    return access(record_path(kind, run.id()).c_str(), F_OK) == 0;
  };
  dovrik_test_ok(went && !exists("rollout", idle) && exists("rollout", undone) &&
                     !exists("sessions", undone) &&
                     !has(text_of(dovrik_data_dir("history")), "sesame"),
                 "an empty session leaves only what was paid for, and no key");

  dovrik_test_write_file(record_path("sessions", saved), "damaged\n");
  talk_t damaged(server, "--session " + saved);
  dovrik_test_ok(damaged.expect("(-1451)") && damaged.turn("hi") && damaged.leave() &&
                     text_of(record_path("sessions", saved)) == "damaged\n",
                 "a damaged transcript stays untouched");
}

void test_endpoint(const dovrik_model_server_t& server) {
  configure("");
  talk_t run(server, "--model mine --api-key sesame");
  const bool went = run.keys("\33[Z/config set timeout_ms 9000\r") && run.turn("hi") && run.leave();
  const std::string stored = text_of(std::string(getenv("HOME")) + "/.config/dovrik/config");
  dovrik_test_ok(went && has(server.requests().back(), "\"mine\"") && has(stored, "= 9000") &&
                     !has(stored, "sesame") && !has(stored, "= bypass") &&
                     has(run.output, "perm bypass"),
                 "a change keeps the command line's endpoint, and saves only itself");
}

void test_leaving(const dovrik_model_server_t& server) {
  configure("hook_session_end = sleep 0.3; cat >>ended\n");
  talk_t run(server), ended(server);
  bool went = run.keys("\3") && run.expect("once more") && usleep(2100000) == 0 && run.keys("\3") &&
              run.expect("once more");
  for (int i = 0; i < 3 && went && access("ended", F_OK) != 0; i++)  // a busy machine may miss 2 s
    if (!run.keys("\3")) break;
  dovrik_test_ok(went && run.finish() == 0 && has(text_of("ended"), run.id()),
                 "two Ctrl-C leave only within 2 seconds");
  went = ended.say("slow", "@") && kill(ended.child, SIGTERM) == 0 && ended.finish() == 0;
  dovrik_test_ok(went && has(text_of("ended"), ended.id()),
                 "SIGTERM ends a turn and spares the last hook");
  configure("");

  const rlimit no_core = {};
  talk_t quit(server);
  went = quit.ready() && prlimit(quit.child, RLIMIT_CORE, &no_core, nullptr) == 0;
  quit.type("\34");
  dovrik_test_ok(went && quit.expect("\33[?2004l\0337\33[r") && quit.finish() != 0,
                 "Ctrl-\\ gives the terminal back");
}

void test_typing_ahead(const dovrik_model_server_t& server) {
  talk_t run(server);
  std::string paste = "\33[200~";
  for (int i = 0; i < 300; i++) paste += "a pasted line\r";
  bool went = run.say("slow", "@");
  run.type((paste + "\33[201~\33[Z").c_str());
  went &= run.expect("perm bypass");
  run.type("\33[Z\33[Z\33");
  went &= run.expect("\33]133;D") && run.turn("next");
  dovrik_test_ok(went && !has(run.output, "pasted line"), "a paste during a turn sends no prompts");

  const auto types_on = [](talk_t& talk, const char* keys, const char* shown) {
    const bool began = talk.say(R"(write "x")", "@");
    for (int i = 0; i < 50; i++, usleep(50'000)) talk.type("y");
    bool asked = talk.expect("Approve tool");
    talk.type(keys);
    asked &= talk.expect(shown) && usleep(1'600'000) == 0;
    talk.type("\r");
    return began && asked && talk.expect("\33]133;D") && talk.leave() && access("f", F_OK) != 0;
  };
  talk_t plain(server, "", "DOVRIK_NO_PICKER=1");
  dovrik_test_ok(types_on(run, "yes\r\33[A", "❯ No") && types_on(plain, "yes and more", "more"),
                 "typing that began before a question does not answer it");
}

void test_waiting_command(const dovrik_model_server_t& server) {
  const dovrik_fd_t silent(socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in place = {};
  place.sin_family = AF_INET;
  place.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t length = sizeof place;
  bind(silent.get(), reinterpret_cast<sockaddr*>(&place), length);
  listen(silent.get(), 4);
  getsockname(silent.get(), reinterpret_cast<sockaddr*>(&place), &length);
  talk_t run(server);
  const std::string port = std::to_string(ntohs(place.sin_port));
  bool went =
      run.say("/api-base http://127.0.0.1:" + port + "/v1", "saved") && run.keys("/models\r");
  usleep(500'000);
  run.type("typed\r\33");
  went &= run.expect("Interrupted.") && run.leave();
  dovrik_test_ok(
      went && !has(run.output, "typed"),
      "Esc ends a command that waits for the endpoint; what is typed meanwhile is dropped");
  configure("");
}

void test_previews(const dovrik_model_server_t& server) {
  talk_t run(server);
  const auto shows = [&](const char* content, const char* preview) {
    const bool asked = run.say(std::string("write ") + content, "Approve tool");
    const bool shown = has(dovrik_test_screen(run.output, 40, 100), preview);
    const bool stood = run.expect("1-5") && usleep(300'000) == 0;  // sooner no key answers
    run.type("y");
    return asked && stood && run.expect("\33]133;D") && shown;
  };
  dovrik_test_ok(shows(R"("a\rb \u001b]c\u0007\r\n")", "│ a<U+000D>b <U+001B>]c<U+0007>\n") &&
                     shows(R"("\u001b[8md \u202ee\r\n")", "│ +<U+001B>[8md <U+202E>e<U+000D>\n"),
                 "a preview hides nothing of what is to be written");
  talk_t review(server, "--review");
  dovrik_test_ok(review.say(R"(write "r")", "`write_file` is not read-only."),
                 "a review asks before a change");
}

void test_mirror(const dovrik_model_server_t& server) {
  int code;
  if (dovrik_test_shell("command -v curl", &code).empty())
    return dovrik_test_skip("keys from a browser", "curl is missing");
  talk_t run(server, "", "DOVRIK_WEB_USER=u DOVRIK_WEB_PASS=p PAGER=true");
  bool went = run.turn("hi") && run.say("/start-web", "/stop-web") && run.expect("Remote");
  const std::string port =
      went ? std::to_string(atoi(&run.output[run.output.find("Local : http://127.0.0.1:") + 25]))
           : "";
  went &= run.ready();
  dovrik_test_shell(
      "printf '\\32/last\\r' | curl -sm 5 -u u:p --data-binary @- 127.0.0.1:" + port + "/input",
      &code);
  went &= run.expect("re: hi") && run.say(R"(write "w")", "1-5") && usleep(300'000) == 0;
  const std::string answers = dovrik_test_shell(
      "url=127.0.0.1:" + port +
          "; post() { curl -sm 5 -u u:p -w '%{http_code} ' -d y \"$url/input?$1\"; }; post 0; "
          "post $(curl -sm 1 -u u:p $url/stream | sed -n 's/^id: //p' | tail -n 1)",
      &code);
  went &= answers == "409 204 " && run.expect("\33]133;D") && run.ready();
  const std::string later = dovrik_test_shell(
      "printf '\25' | curl -sm 5 -u u:p -w '%{http_code}' --data-binary @- '127.0.0.1:" + port +
          "/input?0'",
      &code);
  run.type("/stop-web\r");
  went &= later == "204" && run.expect("stopped") && run.say("/start-web", "Remote");
  dovrik_test_ok(
      went && run.leave() && !has(run.output, "<host>"),
      "a browser answers only what it shows, and Ctrl-Z or a pager doesn't leave it behind");
}

void test_screen(const dovrik_model_server_t& server) {
  talk_t run(server, "", "PAGER=no-such-pager PATH=/nowhere");
  const std::string line(98, 'w');  // fills the row
  const bool went = run.turn(line) && run.keys("\17") && run.expect("re: w") && run.ready();
  const std::string screen = dovrik_test_screen(run.output, 40, 100);
  dovrik_test_ok(went && has(screen, "shortcuts.\n\n❯ " + line + "\nre: w"),
                 "the echo takes the place of the line; without a pager the text is printed");

  talk_t dumb(server, "", "TERM=dumb");
  dumb.type("hi\n/exit\n");
  dovrik_test_ok(dumb.finish() == 0 && has(dumb.output, "re: hi") && !has(dumb.output, "\33"),
                 "a dumb terminal gets no escapes");
}

}  // namespace

int test_repl() {
  dovrik_test_plan(17);
  const dovrik_model_server_t server(reply);
  test_leftovers(server, test_saving(server));
  test_endpoint(server);
  test_leaving(server);
  test_typing_ahead(server);
  test_waiting_command(server);
  test_previews(server);
  test_mirror(server);
  test_screen(server);
  return dovrik_test_done();
}

/*
 * Plays whole turns of the harness against a scripted model server and checks the result code, the
 * conversation left behind and the text of the requests. A dovrik_test_turn_t takes the replies in
 * the order in which the server gives them; run() puts the question, conversation() writes the
 * messages out in short form, and server.requests() holds what was sent. The tests share the
 * registered tools, the environment and the working directory, so test_harness() registers the
 * common tools first, and a test that sets a variable or the retry sleep puts it back.
 */
#include "agent/harness.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cstdio>
#include <cstring>
#include <thread>

#include "agent/harness_testing.h"
#include "api/api_retry.h"
#include "base/io_interrupt.h"
#include "base/time.h"
#include "platform/fswatch.h"
#include "selftest/tap.h"
#include "tools/files/read_paths.h"
#include "tools/tool_testing.h"

namespace {

using replies_t = std::vector<dovrik_model_reply_t>;

// Builds a reply that makes one tool call: call("echo", "1") asks for echo with {"x":"1"}. `x` is
// pasted in unescaped, so it must hold no quotes or backslashes; tests that need odd arguments
// write them out themselves.
dovrik_model_reply_t call(const char* tool, const char* x) {
  return {.calls = {{tool, std::string(R"({"x":")") + x + "\"}"}}};
}

void register_tools() {
  // The false marks a tool that changes something. Later tests rely on it: review mode refuses
  // echo, plan mode does not offer it, and the verify command runs after it.
  dovrik_test_register_tool("echo", false,
                            [](const std::string& x, auto*) { return "<" + x + ">"; });
  // Interrupts the turn from within a call, yet still returns a result. Calls behind it in the
  // same reply are then the ones that end as [not run].
  dovrik_test_register_tool("stop", false, [](const std::string&, dovrik_tool_ctx_t* ctx) {
    dovrik_flag_set(&ctx->session->interrupt, 1);
    return std::string("stopped");
  });
  // The counter is static and goes on across turns, so no two calls give the same result. The test
  // of repeated calls needs just that.
  dovrik_test_register_tool("count", false, [](auto&, auto*) {
    static int calls = 0;
    return std::to_string(++calls);
  });
  dovrik_test_register_tool("hush", false, [](auto&, auto*) { return std::string("\n"); });
  // Leaves its argument as the user's note to the call. The note is cut to the room that the
  // context gives, and the turn adds it as a user message once all results of the reply are in.
  dovrik_test_register_tool("decline", false, [](const std::string& x, dovrik_tool_ctx_t* ctx) {
    snprintf(ctx->user_note, ctx->user_note_cap, "%s", x.c_str());
    return std::string("declined");
  });
  // Writes a real file into the working directory, for the test of the file-change hook to find.
  dovrik_test_register_tool("write", false, [](const std::string& x, auto*) {
    FILE* file = fopen("written", "w");
    fputs(x.c_str(), file);
    fclose(file);
    return std::string("written");
  });
  dovrik_test_register_tool("suggestion", true, [](auto&, auto*) { return std::string(); });
  // Queues a picture with a caption beside its plain text result. The picture reaches the model
  // through the queue, not through the result.
  dovrik_test_register_tool("attach", false, [](const std::string&, dovrik_tool_ctx_t* ctx) {
    dovrik_attach_queue_t* queue = ctx->attach_queue;
    queue->parts[queue->count++] = {DOVRIK_ATTACH_IMAGE, "image/png", "data:image/png;base64,AAAA",
                                    "a caption", nullptr};
    return std::string("attached");
  });
}

// Whole turns: what the model says, how the turn ends, what the conversation holds afterwards.
void test_turns() {
  // In the expected conversations u: is the user, a: the assistant and r: a tool result. The names
  // of called tools follow the assistant's text without a gap and are joined by commas, so the
  // text "done" with a call of suggestion reads a:donesuggestion.
  const struct {
    const char* label;
    replies_t replies;
    int rc;
    const char* conversation;
    void (*prepare)(dovrik_test_turn_t* turn) = nullptr;
  } cases[] = {
      {"an answer ends the turn", {{.text = "Grüße, all."}}, 0, "u:hi a:Grüße, all."},
      {"a result goes back to the model",
       {call("echo", "1"), {.text = "done"}},
       0,
       "u:hi a:echo r:<1> a:done"},
      {"blocking replies work too",
       {call("echo", "1"), {.text = "done"}},
       0,
       "u:hi a:echo r:<1> a:done",
       [](dovrik_test_turn_t* turn) { turn->config.no_stream = true; }},
      {"a result is never blank",
       {call("hush", ""), {.text = "done"}},
       0,
       "u:hi a:hush r:[no output] a:done"},
      {"the round limit ends a turn",
       {call("echo", "1"), call("echo", "2")},
       DOVRIK_ERR_HARNESS_ROUNDS,
       "u:hi a:echo r:<1> a:echo r:<2>",
       [](dovrik_test_turn_t* turn) { turn->config.max_rounds = 2; }},
      {"an interrupt leaves no call without a result",
       {{.calls = {{"stop", "{}"}, {"echo", "{}"}}}},
       DOVRIK_ERR_API_INTERRUPTED,
       "u:hi a:stop,echo r:stopped r:[not run]"},
      {"what the user says to a call follows all results",
       {{.calls = {{"decline", R"({"x":"use make"})"}, {"echo", R"({"x":"1"})"}}}, {.text = "ok"}},
       0,
       "u:hi a:decline,echo r:declined r:<1> u:use make a:ok"},
      {"an answer with a suggestion ends the turn",
       {{.text = "done", .calls = {{"suggestion", R"({"type":"info","text":"run the tests"})"}}}},
       0,
       "u:hi a:donesuggestion r:[shown to the user]"},
      {"an error of the server leaves the conversation alone",
       {{.text = "no such model", .status = 404}},
       DOVRIK_ERR_API_MODEL_UNAVAIL,
       "u:hi"},
      {"a reply cut by the output limit goes on",
       {{.text = "half", .finish = "length"}, {.text = "rest"}},
       0,
       "u:hi a:half u:Continue exactly where you stopped. a:rest"},
      {"an empty reply is asked for once more",
       {{.text = "\n\n"}, {.text = "here"}},
       0,
       "u:hi a:here"},
      {"so is one that the output limit left empty",
       {{.finish = "length"}, {.text = "here"}},
       0,
       "u:hi a:here"},
      {"but not for ever", {{}}, 0, "u:hi"},
  };
  for (const auto& c : cases) {
    dovrik_test_turn_t turn(c.replies);
    // Set for every case, since the replies cut by the output limit need it. `prepare` comes after
    // it and before the run, so a case can still override what is set here.
    turn.config.max_tokens_auto_continue = true;
    if (c.prepare) c.prepare(&turn);
    const int rc = turn.run("hi");
    const std::string conversation = turn.conversation();
    // Both must match: a turn may end with the right code and still leave a call without its
    // result.
    dovrik_test_ok(rc == c.rc && conversation == c.conversation, c.label);
    if (rc != c.rc || conversation != c.conversation)
      printf("# got %d, %s\n", rc, conversation.c_str());
  }
}

void test_refused_calls() {
  {
    // One scripted reply is enough for ten requests, because the server repeats its last reply
    // when the list is used up.
    dovrik_test_turn_t turn({call("echo", "1")});
    const int rc = turn.run("hi");
    const std::string text = turn.conversation();
    // Ten requests but nine results: the tenth call is stopped before it runs. It still gets a
    // [not run] result, so that the conversation has an answer to each call.
    dovrik_test_ok(rc == DOVRIK_ERR_HARNESS_REPEATED && turn.server.requests().size() == 10 &&
                       dovrik_test_count_substr(text.c_str(), "<1>") == 9 &&
                       text.ends_with("r:[not run]"),
                   "the tenth equal call in a row ends the turn");
  }
  {
    // Twelve equal calls are more than the ten that end a turn above. They pass because count
    // returns 1, 2, 3 and so on, and a call whose result changes is no repetition.
    std::vector<dovrik_model_reply_t> replies(12, call("count", "1"));
    replies.push_back({.text = "ok"});
    dovrik_test_turn_t turn(replies);
    dovrik_test_ok(turn.run("hi") == 0, "but not while its results change");
  }
  {
    // The arguments break off inside the string, as {"x":"cut he, and the reply ends with
    // "length". The next request must carry the ARGS_CUT message and no piece of the broken text.
    dovrik_test_turn_t turn(
        {{.calls = {{"echo", R"({"x":"cut he)"}}, .finish = "length"}, {.text = "ok"}});
    turn.run("hi");
    const std::string second = turn.server.requests()[1];
    dovrik_test_ok(second.find("ARGS_CUT") != second.npos && second.find("cut he") == second.npos,
                   "cut arguments never go back to the server");
  }
  {
    // Three kinds of broken arguments in one turn: none at all in a cut reply, a raw line break
    // inside a string, and quotes that are not escaped. Only the second kind runs, with the line
    // break kept in its value.
    dovrik_test_turn_t turn({{.calls = {{"echo", ""}}, .finish = "length"},
                             {.calls = {{"echo", "{\"x\":\"two\nlines\"}"}}},
                             {.calls = {{"echo", R"({"x":"say "hi""})"}}},
                             {.text = "ok"}});
    turn.run("hi");
    const std::string text = turn.conversation(), last = turn.server.requests().back();
    // A "<>" would show that echo ran with an empty x. For {"x":"say "hi""} the string already
    // closes at the quote before hi, so the message names {"x":"say " as the part behind which the
    // JSON goes wrong. It appears here with its quotes escaped.
    dovrik_test_ok(
        text.find("ARGS_CUT") != text.npos && text.find("<>") == text.npos &&
            text.find("<two\nlines>") != text.npos &&
            text.find(R"(behind {\"x\":\"say \")") != text.npos &&
            last.find("not_a_json_object") != last.npos,
        "a call runs without its arguments never, with a raw line break always, and else "
        "the model learns where they are no JSON");
  }
  {
    // Three calls in two replies share one id, and one name holds a space. In the last request the
    // id may stand twice, in one call and in its result; the other calls must have got other ids.
    // The space has become an underscore.
    const dovrik_model_call_t echo = {"echo", R"({"x":"1"})", "same"},
                              odd = {"an echo", "{}", "same"};
    dovrik_test_turn_t turn({{.calls = {echo, odd}}, {.calls = {echo}}, {.text = "ok"}});
    turn.run("hi");
    const std::string last = turn.server.requests().back();
    dovrik_test_ok(dovrik_test_count_substr(last.c_str(), "\"same\"") == 2 &&
                       last.find("\"an_echo\"") != last.npos &&
                       dovrik_test_count_substr(turn.conversation().c_str(), "r:<1>") == 2,
                   "ids and names go back in a form that servers take");
  }
  {
    dovrik_test_turn_t turn({call("echo", "1"), {.text = "ok"}});
    // The refusal goes back as a result and the turn goes on, so the model can answer without the
    // change.
    turn.session->review_mode = 1;
    turn.run("hi");
    const std::string text = turn.conversation();
    dovrik_test_ok(text.find("<1>") == text.npos && text.find("REVIEW_MODE") != text.npos,
                   "a review changes nothing");
  }
  {
    dovrik_test_turn_t turn({call("echo", "1"), {.text = "ok"}});
    // Two things are checked: the request offers no tools, and a call that comes all the same gets
    // a TOOLS_OFF result instead of running.
    turn.config.no_tools = true;
    turn.run("hi");
    const std::string text = turn.conversation();
    dovrik_test_ok(text.find("<1>") == text.npos && text.find("TOOLS_OFF") != text.npos &&
                       turn.server.requests()[0].find("\"tools\"") == std::string::npos,
                   "without tools no call runs, whatever the model asks for");
  }
}

// What hooks collected of the answers.
struct heard_t {
  std::string text;
  int errors = 0, sent = 0;  // sent: requests
  std::string error = {};
};

// The hooks keep the pointer, so `heard` must outlive each turn that uses them. Nothing is reset
// between turns: the text and the counts add up, while `error` holds the last message.
dovrik_harness_hooks_t hooks_of(heard_t* heard) {
  dovrik_harness_hooks_t hooks = {};
  hooks.on_content = [](const char* text, void* user) {
    static_cast<heard_t*>(user)->text += text;
    return 0;
  };
  // Takes back the end of the text, which is void because the request is sent again. Without this,
  // the part heard before the break would stand there twice.
  hooks.on_restart = [](size_t bytes, void* user) {
    std::string& text = static_cast<heard_t*>(user)->text;
    text.resize(text.size() - bytes);
  };
  // Progress is reported in steps; only the report in which everything is sent counts as a
  // request.
  hooks.on_tool_progress = [](size_t sent, size_t total, void* user) {
    static_cast<heard_t*>(user)->sent += sent == total;
  };
  hooks.on_error = [](int, const char* text, void* user) {
    static_cast<heard_t*>(user)->errors++;
    // A null message becomes an empty string, as a std::string must not be assigned from a null
    // pointer.
    static_cast<heard_t*>(user)->error = text ?: "";
  };
  hooks.user = heard;
  return hooks;
}

void test_hooks() {
  // Retries would otherwise really wait between attempts. The null at the end of the test restores
  // the normal sleep for the tests that follow.
  dovrik_api_set_sleep([](int) {});
  // Shared by the blocks below, so their order matters: the check for one error after the 401
  // holds only because the turns before it reported none.
  heard_t heard;
  const dovrik_harness_hooks_t hooks = hooks_of(&heard);
  {
    const char* text = "a long enough answer to be cut in two";
    // The first reply breaks off and the second brings the whole text. The text heard equals one
    // full answer only if on_restart has removed exactly the part that came before the break.
    dovrik_test_turn_t turn({{.text = text, .drop = true}, {.text = text}});
    const int rc = turn.run("hi", &hooks);
    dovrik_test_ok(
        rc == 0 && heard.text == text && heard.sent == 1 && turn.server.requests().size() == 2,
        "a dropped stream is asked for again and counts once");
    if (heard.text != text) printf("# got %d, %s\n", rc, heard.text.c_str());
  }
  {
    dovrik_test_turn_t turn({{.text = "words and more words"}});
    // A copy with on_content replaced. The other slots still feed `heard`, so an error report for
    // the wanted stop would be counted.
    dovrik_harness_hooks_t stopping = hooks;
    stopping.on_content = [](const char*, void*) { return -1; };
    const int rc = turn.run("hi", &stopping);
    // The text that had arrived is dropped and no second request follows. An interrupt, in the
    // next block, keeps the part that was read.
    dovrik_test_ok(rc == DOVRIK_ERR_HARNESS_ABORTED && turn.conversation() == "u:hi" &&
                       turn.server.requests().size() == 1 && heard.errors == 0,
                   "a callback can end the turn");
  }
  {
    // The pause spreads the answer out, so the interrupt that the first piece sets comes while the
    // rest is still on its way.
    dovrik_test_turn_t turn({{.text = std::string(400, 'w'), .pause_ms = 20}});
    dovrik_harness_hooks_t stopping = {};
    stopping.on_content = [](const char*, void* interrupt) {
      dovrik_flag_set(static_cast<int*>(interrupt), 1);
      return 0;
    };
    // `user` is the interrupt flag itself here, not a heard_t, so no slot of hooks_of() may be
    // used with it.
    stopping.user = &turn.session->interrupt;
    const int rc = turn.run("hi", &stopping);
    const std::string text = turn.conversation();
    dovrik_test_ok(rc == DOVRIK_ERR_API_INTERRUPTED && text.starts_with("u:hi a:w") &&
                       text.ends_with("\n\n[stopped by the user]"),
                   "the model remembers the part of an answer that the user has read");
  }
  {
    dovrik_test_turn_t turn({{.text = "bad key", .status = 401}});
    turn.run("hi", &hooks);
    dovrik_test_ok(heard.errors == 1, "an error is reported once");
  }
  // Limits of use, not of the context window, although a 413 that says "too large" looks like the
  // latter. The user must read the server's own words, and not the message with "of the model's"
  // that speaks of the window.
  static constexpr struct {
    int status;
    const char* words;
  } limits[] = {{413, "Request too large on tokens per minute (TPM): Limit 12000"},
                {429, "Rate limit exceeded: free-models-per-day"},
                {429, "Try again in 20 s"}};
  bool quoted = true;
  for (const auto& limit : limits) {
    dovrik_test_turn_t turn({{.text = limit.words, .status = limit.status}});
    turn.run("hi", &hooks);
    quoted &= heard.error.find(limit.words) != std::string::npos &&
              heard.error.find("of the model's") == std::string::npos;
    if (!quoted) printf("# %s\n", heard.error.c_str());
  }
  dovrik_test_ok(quoted, "what the server says of a limit reaches the user");
  dovrik_api_set_sleep(nullptr);
}

void test_questions_in_a_row() {
  dovrik_test_turn_t turn({{.text = "yes"}});
  // Added by hand, so that two user messages stand in a row when the turn starts. They must go out
  // as one, with a blank line between them.
  dovrik_context_add_user(turn.session->context, "first");
  turn.run("second");
  const dovrik_api_part_t image = {.kind = DOVRIK_API_PART_IMAGE_URL, .url = "http://x/a.png"};
  const dovrik_api_message_t attached = {
      .role = DOVRIK_API_ROLE_USER, .parts = &image, .part_count = 1};
  dovrik_context_add(turn.session->context, &attached);
  turn.run("third");
  const auto requests = turn.server.requests();
  // The second request holds two user messages for four questions: first with second, then, after
  // the answer, the picture with third. The picture keeps its place before the text.
  dovrik_test_ok(requests[0].find("first\\n\\nsecond") != std::string::npos &&
                     dovrik_test_count_substr(requests[1].c_str(), R"("role":"user")") == 2 &&
                     requests[1].find("a.png") < requests[1].find("third"),
                 "questions in a row are sent as one");
}

void test_run_facts() {
  dovrik_test_turn_t turn({{.text = "yes"}});
  turn.config.run_facts = "Facts:\n- Scratch directory: /tmp/12";
  turn.run("first");
  turn.run("second");
  // The new path is the beginning of the old one. Looking for /tmp/1 in what was told before would
  // find it inside /tmp/12, and the change would go untold.
  turn.config.run_facts = "Facts:\n- Scratch directory: /tmp/1";
  turn.run("third");
  const auto requests = turn.server.requests();
  // Tells whether a later request begins with the earlier one, up to the first "}] in it. Any
  // change to a message that was already sent breaks this.
  const auto begins_as = [&](size_t later, size_t earlier) {
    const std::string& text = requests[earlier];
    return requests[later].starts_with(text.substr(0, text.find("\"}]")));
  };
  dovrik_test_ok(begins_as(1, 0) && begins_as(2, 1) &&
                     dovrik_test_count_substr(requests[1].c_str(), "/tmp/1") == 1 &&
                     requests[2].find(R"(/tmp/1\n\nthird"})") != std::string::npos,
                 "what holds for a run is told once, and what was told before stays as it was");
}

void test_foreign_changes() {
  // Counts as a tool that changes nothing, so the file that it writes on the side must be reported
  // as somebody else's change.
  dovrik_test_register_tool("wait", true, [](auto&, auto*) {
    dovrik_test_write_file("meanwhile", "more");
    return std::string("ok");
  });
  // A tool in the PROCESS state may change files itself. What changes during its call is therefore
  // listed apart, as changed while a command ran.
  dovrik_test_register_tool("run", false, [](auto&, auto*) {
    dovrik_test_write_file("late", "more");
    return std::string("ok");
  })->state = PROCESS;
  dovrik_test_turn_t turn({call("wait", ""), call("run", ""), {.text = "yes"}});
  dovrik_read_paths_t* read = turn.config.read_paths = dovrik_read_paths_alloc();
  // Gives the file a fixed modification time, so the test does not depend on the clock or on how
  // fine the file system's times are.
  const auto put = [](const char* name, int64_t seconds) {
    const timespec times[] = {{seconds, 0}, {seconds, 0}};
    dovrik_test_write_file(name, "a");
    utimensat(AT_FDCWD, name, times, 0);
  };
  for (const char* name : {"changed", "removed", "meanwhile", "late"}) {
    put(name, 1);
    // 1'000'000'000 ns is the 1 s that put() has just set, so each file counts as unchanged at
    // first. Setting "changed" to 2 s below alters its time alone, as the content is the same "a".
    dovrik_read_paths_record(read, name, 1'000'000'000);
  }
  put("changed", 2);
  unlink("removed");
  turn.run("hi");
  const auto requests = turn.server.requests();
  const auto has = [&](size_t i, const char* text) {
    return requests[i].find(text) != std::string::npos;
  };
  dovrik_test_ok(has(0, "/removed (gone), ") && has(0, "/changed\"") && has(1, "/meanwhile, ") &&
                     has(1, "/changed\"") && has(2, "/meanwhile, ") &&
                     has(2, R"(/changed\n- Changed while a command ran)") && has(2, "/late\""),
                 "the model learns which files somebody else has changed or removed");
  dovrik_read_paths_free(read);
}

void test_question_after_results() {
  dovrik_test_turn_t turn({call("stop", ""), {.text = "yes"}});
  turn.run("first");
  // The flag from the first turn is still set and would stop the second one as well.
  dovrik_flag_set(&turn.session->interrupt, 0);
  turn.run("second");
  const std::string request = turn.server.requests().back();
  // If the filler answer is missing, `answer` is npos and the second comparison fails, so the test
  // cannot pass by accident.
  const size_t answer = request.find("(waiting)");
  dovrik_test_ok(request.find("stopped") < answer && answer < request.find("second"),
                 "an answer stands between results and the next question");
}

// More calls side by side than there are threads, one of which stops the turn.
void test_batch() {
  // Changes nothing, so its calls may run side by side. The one with x = 20, the 21st, interrupts
  // the turn.
  dovrik_test_register_tool("wc", true, [](const std::string& x, dovrik_tool_ctx_t* ctx) {
    if (x == "20") dovrik_flag_set(&ctx->session->interrupt, 1);
    return "<" + x + ">";
  });
  dovrik_model_reply_t reply;
  std::string first;  // those that are done before the 21st begins
  for (int i = 0; i < 30; i++) {
    const std::string x = std::to_string(i);
    reply.calls.push_back({"wc", R"({"x":")" + x + "\"}"});
    // Calls 13 to 19 may still be under way when the interrupt comes, so only the results of 0 to
    // 12 are certain. They must also stand in the order of the calls, whichever thread finished
    // first.
    if (i <= 12) first += " r:<" + x + ">";
  }
  dovrik_test_turn_t turn({reply});
  const int rc = turn.run("hi");
  const std::string text = turn.conversation();
  dovrik_test_ok(rc == DOVRIK_ERR_API_INTERRUPTED && text.find(first) != text.npos &&
                     text.ends_with("r:[not run]") &&
                     dovrik_test_count_substr(text.c_str(), " r:") == 30,
                 "an interrupt among parallel calls leaves none without a result");
}

void test_interrupt() {
  for (const bool worker : {false, true}) {
    dovrik_test_turn_t turn({{.text = "never arrives", .pause_ms = 20000}});
    if (worker) dovrik_session_run_config_init(turn.session, 2, 8, 60000);
    // Has to follow the init above, which sets up the worker for the second pass.
    turn.api.worker_pool = turn.session->run.worker;
    int64_t stopped_ms = 0;
    // Waits until the server has the request, so that the interrupt meets the wait for the reply
    // and not the start of the turn. The reply pauses for 20 s and the limit below is 10 s, so
    // sitting the pause out fails the test.
    std::thread user([&turn, &stopped_ms] {
      while (turn.server.requests().empty()) dovrik_time_sleep_ms(5);
      stopped_ms = dovrik_time_now_ms();
      dovrik_flag_set(&turn.session->interrupt, 1);
    });
    const int rc = turn.run("hi");
    const int64_t ended_ms = dovrik_time_now_ms();
    // The thread uses `turn` and writes `stopped_ms`, so it must have ended before the time is
    // read and before `turn` goes away.
    user.join();
    dovrik_test_ok(
        rc == DOVRIK_ERR_API_INTERRUPTED && ended_ms - stopped_ms < 10'000,
        worker ? "so it does on a worker thread" : "an interrupt ends the wait for a silent reply");
  }
}

void test_additions() {
  {
    dovrik_test_turn_t turn({call("attach", ""),
                             call("attach", ""),
                             {.text = "seen"},
                             call("attach", ""),
                             {.text = "not seen"}});
    turn.run("hi");
    const std::string second = turn.server.requests()[1], third = turn.server.requests()[2];
    dovrik_test_ok(dovrik_test_count_substr(second.c_str(), "data:image/png;base64,AAAA") == 1 &&
                       second.find("a caption") != second.npos &&
                       dovrik_test_count_substr(third.c_str(), "data:image/png;base64,AAAA") == 2,
                   "what tools attach is in the next request, in every round");
    // From here on the model counts as one that takes no images. Pictures already in the
    // conversation must vanish from the request too, with a note in their place that names the
    // model.
    setenv("DOVRIK_VISION", "off", 1);
    turn.api.model = "blind";
    turn.run("again");
    const std::string later = turn.server.requests().back();
    dovrik_test_ok(later.find("data:image") == later.npos && later.find("omitted") != later.npos &&
                       later.find("blind does not take images") != later.npos,
                   "a model without eyes gets no images, and is told so");
    unsetenv("DOVRIK_VISION");
  }
  {
    // The picture is queued, but the stop in the same reply ends the turn before a request could
    // carry it. It must wait for the next prompt instead of being lost.
    dovrik_test_turn_t turn({{.calls = {{"attach", "{}"}, {"stop", "{}"}}}, {.text = "seen"}});
    turn.run("hi");
    dovrik_flag_set(&turn.session->interrupt, 0);
    dovrik_context_drop_last_user(turn.session->context);  // as the prompt does after Esc
    turn.run("again");
    dovrik_test_ok(turn.server.requests().back().find("data:image") != std::string::npos,
                   "what was attached before a stop comes with the next prompt");
  }
  // Status of the refusal, and whether leaving the picture out helps. In the last row the server
  // refuses again without it, so the picture was not the cause.
  const std::pair<int, bool> refusals[] = {{400, true}, {413, true}, {500, true}, {400, false}};
  for (const auto& [status, picture_is_why] : refusals) {
    const dovrik_model_reply_t refusal = {
        .text = status == 500 ? "image input is not supported: bad picture" : "bad picture",
        .status = status};
    // Request 1 carries the picture and is refused; request 2 goes without it and explains why.
    // Request 3 belongs to the next turn: there the picture stays away if that had helped, and is
    // back if it had not.
    dovrik_test_turn_t turn({call("attach", ""),
                             refusal,
                             picture_is_why ? dovrik_model_reply_t{.text = "blind"} : refusal,
                             {.text = "later"}});
    const int rc = turn.run("hi");
    turn.run("again");
    const auto requests = turn.server.requests();
    const auto shows = [&](size_t i) {
      return requests[i].find("data:image") != std::string::npos;
    };
    const auto explains = [&](size_t i) {
      return requests[i].find(": bad picture") < std::string::npos;
    };
    dovrik_test_ok((rc == 0) == picture_is_why && shows(1) && !shows(2) && explains(2) &&
                       shows(3) != picture_is_why && explains(3) == picture_is_why,
                   picture_is_why
                       ? "what a server refuses is left out from then on, and the model told why"
                       : "it stays when the refusal had another cause");
  }
  {
    dovrik_test_turn_t turn({call("attach", ""),
                             call("attach", ""),
                             {.text = "bad picture", .status = 400},
                             {.text = "one"},
                             {.text = "later"}});
    turn.run("hi");
    turn.run("again");
    const auto requests = turn.server.requests();
    const auto pictures = [&](size_t i) {
      return dovrik_test_count_substr(requests[i].c_str(), "data:image");
    };
    // Request 1 went through with the first picture, so the refusal of request 2 can only concern
    // the second. One picture is left in the repeated request and in the next turn.
    dovrik_test_ok(pictures(2) == 2 && pictures(3) == 1 && pictures(4) == 1,
                   "what the server has taken before stays");
  }
  {
    dovrik_test_turn_t turn({call("echo", "1"), call("echo", "2"), {.text = "done"}});
    turn.config.verify_command = "echo checked; exit 3";
    turn.run("hi");
    dovrik_test_ok(turn.conversation() ==
                       "u:hi a:echo r:<1> u:[verify failed: exit 3]\nchecked\n a:echo r:<2> "
                       "u:[verify failed again, with the same output] a:done",
                   "each failure of the verify command is told, the same output once");
    setenv("GH_TOKEN", "a secret", 1);
    setenv("DOVRIK_BASH_WRAP", "env WRAPPED=yes", 1);
    dovrik_test_turn_t confined({call("echo", "1"), {.text = "done"}});
    // Prints a line with just "yes" if the wrapper applies and the token is hidden. A visible
    // token would make the line longer, and the line breaks in the check below would no longer
    // match.
    confined.config.verify_command = "echo $WRAPPED$GH_TOKEN; exit 3";
    confined.run("hi");
    dovrik_test_ok(confined.conversation().find("\nyes\n") != std::string::npos,
                   "it runs as the model's own commands do, and sees no more");
    unsetenv("GH_TOKEN");
    unsetenv("DOVRIK_BASH_WRAP");
    dovrik_test_turn_t refused({call("echo", "1"), {.text = "done"}});
    refused.config.verify_command = "exit 3";
    refused.config.hook_pre = "exit 1";
    refused.run("hi");
    dovrik_test_ok(refused.conversation().find("verify") == std::string::npos,
                   "nothing is verified after a call that was refused");
    dovrik_tool_def_t* fail = dovrik_test_register_tool("fail", false, nullptr);
    // The common helper makes tools that succeed, so the handler is replaced by one that reports
    // failure.
    fail->handler = [](auto*, auto*, auto*, auto**, auto*) { return -1; };
    std::string verified;
    // Collects one letter for each state: n for the failed file tool, after which nothing is
    // verified, and y for the failed command, which may have changed files before it failed.
    for (const auto state : {FS_WRITE, PROCESS}) {
      fail->state = state;
      dovrik_test_turn_t failed({call("fail", ""), {.text = "done"}});
      failed.config.verify_command = "exit 3";
      failed.run("hi");
      verified += failed.conversation().find("[verify") == std::string::npos ? "n" : "y";
    }
    dovrik_test_ok(verified == "ny", "nor after a tool that failed; a command may have done half");
  }
  {
    dovrik_test_turn_t turn({call("write", "1"), call("echo", "2"), {.text = "done"}});
    dovrik_fswatch_t* watcher = dovrik_fswatch_new(DOVRIK_FSWATCH_POLLING);
    dovrik_fswatch_add(watcher, ".", 1);
    uint64_t token = 0;
    turn.config.fswatch = watcher;
    turn.config.hook_token = &token;
    // Each run of the hook adds one line to payload. That file lies in the watched directory, so a
    // hook that heard of its own writing would run again after the echo round and leave a second
    // line.
    turn.config.hook_file_change = "cat >> payload; echo >> payload";
    turn.config.verify_command = "touch .dovrik_1_aB3xyz.tmp";
    turn.run("hi");
    // The configuration holds the bare pointer, so the watcher may go only after the run.
    dovrik_fswatch_free(watcher);
    const dovrik_arena_scope_t arena;
    const char* payload = dovrik_test_read_file("payload", arena);
    dovrik_test_ok(payload && dovrik_test_count_substr(payload, "\n") == 1 &&
                       strstr(payload, R"(written","kind":"created","is_dir":false)") &&
                       !strstr(payload, ".tmp"),
                   "the file-change hook hears of changes, not of its own or of temporary files");
  }
  {
    dovrik_test_turn_t turn({{.text = "one"}, {.text = "two"}});
    turn.config.stop_auto_continue = true;
    // The item stays pending throughout, so this limit is what ends the turn: one answer, one push
    // to go on, a second answer.
    turn.config.stop_auto_continue_max = 1;
    turn.config.permission_mode = DOVRIK_PERMISSION_MODE_PLAN;
    dovrik_session_todo_set(turn.session, 0, "write the test", "pending");
    heard_t heard;
    const dovrik_harness_hooks_t hooks = hooks_of(&heard);
    turn.run("hi", &hooks);
    const auto requests = turn.server.requests();
    dovrik_test_ok(requests.size() == 2 &&
                       requests[1].find("- write the test") != std::string::npos &&
                       heard.text == "one\n\ntwo",
                   "open items of the todo list keep the model going, and its answers stand apart");
    dovrik_test_ok(requests[0].find("Plan mode") != std::string::npos &&
                       requests[0].find("\"echo\"") == std::string::npos &&
                       turn.conversation().find("Plan mode") == std::string::npos,
                   "plan mode is reminded of, not stored, and offers no changing tool");
  }
}

void test_small_windows() {
  // Static, because the presenter's slot is a plain function pointer and its lambda can capture
  // nothing.
  static std::string heard;
  const std::string words(12000, 'w');
  dovrik_test_register_tool("wordy", true, [](auto&, auto*) {
    return std::string();
  })->description = words.c_str();
  dovrik_test_turn_t turn({{.text = "ok"}});
  dovrik_presenter_t presenter = {};
  presenter.info_msg = [](const char* text, int, void*) { heard += text; };
  const char* only[] = {"wordy"};
  turn.config.presenter = &presenter;
  turn.config.whitelist = only;
  turn.config.whitelist_count = 1;
  turn.api.context_tokens = 5000;
  turn.run("hi");
  // The second turn has the same oversized tools; the count of one below shows that the warning is
  // not repeated.
  turn.run("again");
  dovrik_tools_unregister("wordy");
  dovrik_test_ok(dovrik_test_count_substr(heard.c_str(), "of the model's 5000 tokens") == 1 &&
                     heard.find("tool_schema_mode compact") != heard.npos,
                 "tools that take most of the window are named once, with the cure");
}

}  // namespace

int test_harness() {
  // Must equal the number of dovrik_test_ok calls that run. Rows of a table count singly: 13 cases
  // in test_turns, 4 refusals in test_additions, and both passes of test_interrupt. A new check or
  // row raises it.
  dovrik_test_plan(48);
  register_tools();
  test_turns();
  test_refused_calls();
  test_hooks();
  test_questions_in_a_row();
  test_run_facts();
  test_foreign_changes();
  test_question_after_results();
  test_batch();
  test_interrupt();
  test_additions();
  test_small_windows();
  return dovrik_test_done();
}

/*
 * Runs whole agent turns against a scripted model server and judges compaction by what the server
 * received and what the conversation holds afterwards. A test sets up a long_work_t, whose
 * answer() plays the model: it asks for bulky tool results, then gives a last reply, and treats
 * requests for a summary apart. The tests then search the recorded requests for marker texts, such
 * as the "use tabs" of the scripted summary, which get there only if a summary was really used.
 * Windows, result sizes and replies are set on the object before a run, and may change between two
 * runs of one session. test_compaction() must register the tool "bulk" first, since the scripted
 * calls name it.
 */
#include "agent/compact/compaction.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <thread>

#include "agent/compact/compact_front.h"
#include "agent/compact/compact_prune.h"
#include "agent/harness_testing.h"
#include "api/api_retry.h"
#include "base/io_interrupt.h"
#include "base/time.h"
#include "selftest/tap.h"
#include "tools/tool_results.h"
#include "tools/tool_testing.h"

namespace {

// Stands at the very end of long prompts, so finding it in a request shows that their end has
// survived.
constexpr char last_sentence[] = "Never touch the file named heirloom.";
// The tests look for "use tabs" to recognise this summary, and test_cut_summary() cuts it before
// "### Files", so neither text can change alone.
constexpr char full_summary[] =
    "## Compaction Summary\n### Objective\nwork\n### Next Action\nnext step\n"
    "### Key Decisions\nuse tabs\n### Files Modified\nnone";

bool has(const std::string& text, std::string_view part) {
  return text.find(part) != text.npos;
}

// Tells the two kinds of request apart by a phrase of the summary instruction. A prompt or result
// with the same phrase would be counted as a summary.
bool asks_for_summary(const std::string& body) {
  return has(body, "Create a dovrik compaction summary");
}

// The argument reads, for example, "1750 3": the size the tool shall return, then the number of
// the round. The number makes both the calls and the beginnings of their results differ.
dovrik_model_reply_t fetch(size_t bytes, int number) {
  return {.calls = {{"bulk",
                     R"({"x":")" + std::to_string(bytes) + " " + std::to_string(number) + "\"}"}}};
}

// A model that fetches so many results and then answers, before a strict server.
struct long_work_t : dovrik_test_turn_t {
  // The base is constructed before the members and gets a callback that holds `this`. It may
  // therefore be called only once a turn runs, and the object must stay where it is.
  long_work_t(int its_rounds, size_t window, dovrik_model_reply_t its_summary = {full_summary})
      : dovrik_test_turn_t([this](const dovrik_model_question_t& q) { return answer(q); }),
        rounds(its_rounds),
        summary(std::move(its_summary)) {
    // The server's limit and the window the client believes in are separate settings. They start
    // out equal, and tests move one without the other to provoke refusals.
    server.enforce_window(window);
    api.context_tokens = static_cast<int>(window);
    config.whitelist = tools;
    config.whitelist_count = 1;
    // One round for each fetch and one for the last reply.
    config.max_rounds = rounds + 1;
    config.stop_auto_continue = false;
    config.presenter = &silent;
    config.compact.chose_double_buffer = true;
    silent.info_msg = [](const char*, int, void*) {};
  }
  // This body runs before the members and the base are destroyed, so the checkpoint goes while the
  // session and the scripted summary still exist.
  ~long_work_t() { dovrik_context_drop_checkpoint(session->context); }

  // Summary requests do not advance `round`. With two rounds, the first two other requests get a
  // fetch and the third gets last_reply. The count goes on over several runs, so a later run is
  // answered at once unless the test sets `round` back to 0.
  dovrik_model_reply_t answer(const dovrik_model_question_t& q) {
    if (asks_for_summary(q.body)) return summaries++, summary;
    return ++round > rounds ? last_reply : fetch(result_bytes, round);
  }

  // Without the summary requests, index 0 is the first request of the turn itself and back() is
  // the latest one.
  std::vector<std::string> own_requests() const {
    std::vector<std::string> requests = server.requests();
    std::erase_if(requests, asks_for_summary);
    return requests;
  }

  int rounds, round = 0;
  // Atomic because tests poll it, in one case from a second thread, while answer() counts it up.
  std::atomic<int> summaries = 0;
  size_t result_bytes = 1750;
  dovrik_model_reply_t summary, last_reply = {.text = "done"};
  const char* tools[1] = {"bulk"};
  dovrik_presenter_t silent = {};
};

// What a server can answer from its cache: the request begins with all messages of the last one.
bool continues(const std::string& request, const std::string& last) {
  // The end lies before the bracket that closes the messages, because a longer conversation has a
  // comma there. After [A,B] a request with [A,B,C] continues, while one whose A was pruned does
  // not. A request without tools lacks the marker and never counts.
  const size_t end = last.find("],\"tools\"");
  return end != last.npos && request.compare(0, end, last, 0, end) == 0;
}

// Each case sends far more through the window than it holds: 500 results of 1750 bytes are 875000
// bytes, against 16000 tokens. The cases differ in how useful the summaries are and in whether the
// client knows the window.
void test_long_work() {
  const struct {
    const char* label;
    dovrik_model_reply_t summary;
    bool window_is_known = true;
    size_t rounds = 120;
  } cases[] = {
      {"500 rounds fit the window and keep the prompt", {.text = full_summary}, true, 500},
      {"also with summaries that forget everything", {.text = "Nothing happened."}},
      {"also with summaries that fail", {.text = "no", .status = 400}},
      {"also with summaries that are cut before they say anything",
       {.text = "### Objective\nwork", .finish = "length"}},
      {"also in a window that nobody tells", {.text = full_summary}, false},
  };
  for (const auto& c : cases) {
    long_work_t work(static_cast<int>(c.rounds), 16000, c.summary);
    // The server still enforces 16000, so the client can learn the limit only by being refused.
    // The check below allows two refusals for that.
    if (!c.window_is_known) work.api.context_tokens = 0;
    dovrik_session_todo_set(work.session, 0, "polish the knobs", "pending");
    struct {
      std::string text;
      int errors = 0;
    } heard;
    dovrik_harness_hooks_t hooks = {};
    hooks.on_content = [](const char* text, void* user) {
      return static_cast<decltype(heard)*>(user)->text += text, 0;
    };
    // Summaries that fail must not reach the user as errors: the check wants none even where every
    // summary is refused.
    hooks.on_error = [](int, const char*, void* u) { static_cast<decltype(heard)*>(u)->errors++; };
    hooks.user = &heard;
    const std::string prompt = std::string(3000, 'p') + last_sentence;
    int rc;
    {
      // The block exists only to bound the life of `quiet`, so that the result below is reported
      // after it has ended.
      const dovrik_test_quiet_t quiet;
      rc = work.run(prompt.c_str(), &hooks);
    }
    const std::vector<std::string> requests = work.own_requests();
    size_t with_prompt = 0, cached = 0;
    for (size_t i = 0; i < requests.size(); i++) {
      with_prompt += has(requests[i], prompt);
      // 501 requests make 500 pairs, of which the check wants 400 to continue their predecessor.
      // Compaction may thus rewrite earlier messages in at most one request out of five.
      cached += i > 0 && continues(requests[i], requests[i - 1]);
    }
    // A summary that is cut off after the objective counts as failed just like a refused one. In
    // both cases the check wants exactly three attempts: fewer would be giving up early, more
    // would be asking in vain.
    const bool fails = c.summary.status != 200 || c.summary.finish;
    const bool ok = rc == 0 && heard.text == "done" && heard.errors == 0 &&
                    work.server.refusals() <= (c.window_is_known ? 0 : 2) &&
                    with_prompt == c.rounds + 1 && cached >= c.rounds * 4 / 5 &&
                    dovrik_context_round_count(work.session->context) == work.rounds + 1 &&
                    has(requests.back(), "polish the knobs") && (!fails || work.summaries == 3);
    dovrik_test_ok(ok, c.label);
    // Lines that begin with # are diagnostics in TAP and do not count as results.
    if (!ok)
      printf("# rc %d, %d refusals, %zu with the prompt, %zu cached, %d summaries\n", rc,
             work.server.refusals(), with_prompt, cached, work.summaries.load());
  }
}

void test_cut_summary() {
  // What remains still has the key decisions and lacks only the list of files. That separates it
  // from the cut summary in test_long_work(), which ends after the objective and is a failure.
  const std::string beginning(full_summary, strstr(full_summary, "### Files") - full_summary);
  long_work_t work(60, 8000, {.text = beginning.c_str(), .finish = "length"});
  work.run("hi");
  dovrik_test_ok(work.summaries > 1 && has(work.own_requests().back(), "use tabs"),
                 "a summary that only lacks its end is used");
}

void test_what_stays() {
  long_work_t work(60, 8000);
  work.config.compact.double_buffer = false;
  const std::string task = std::string(2000, 't') + last_sentence;
  work.run(task.c_str());
  // Makes the second turn fetch 60 results again. Otherwise "go on" would be answered at once and
  // put no pressure on the first task.
  work.round = 0;
  work.run("go on");
  const auto all = work.server.requests();
  // Searching backwards gives the latest summary request. It is looked into only after `summaries
  // > 1` holds, which also ensures that there was an earlier summary to build on.
  const auto last_summary = std::find_if(all.rbegin(), all.rend(), asks_for_summary);
  dovrik_context_t* context = work.session->context;
  dovrik_test_ok(has(work.own_requests().back(), task) &&
                     has(dovrik_context_task_state(context)->objective, "ttt"),
                 "the task outlives a \"go on\"");
  dovrik_test_ok(work.summaries > 1 && has(*last_summary, "use tabs"),
                 "a summary is made from the one before");

  const dovrik_compactor_t compactor(work.session, &work.config);
  // One path that exists and one that does not: only the second may be marked as gone in the
  // placeholder.
  strcpy(dovrik_context_task_state(context)->files_modified, "/\n/none/a.c");
  dovrik_context_collapse(context, nullptr);
  // More undos than there is anything left to undo; the summary must remain as the only message.
  for (int i = 0; i < 10; i++) dovrik_context_undo(context);
  // The pointer belongs to the context, so the checks on the text stand before the second collapse
  // in the condition below, which is evaluated from left to right.
  const char* summary = dovrik_context_message(context, 0)->content;
  int essence[5];
  dovrik_context_verify_essence(summary, essence);
  dovrik_test_ok(dovrik_context_message_count(context) == 1 && has(summary, "use tabs") &&
                     has(summary, "Modified\n/\n/none/a.c (gone)") && essence[4] &&
                     dovrik_context_collapse(context, "x") == -1400,
                 "neither a placeholder nor undo takes the last summary away");
}

void test_too_large() {
  {
    long_work_t work(2, 3000);
    work.result_bytes = 15000;
    const int rc = work.run("hi");
    char id[17], path[4096];
    const dovrik_arena_scope_t arena;
    // Request 1 is the one after the first fetch. It must carry a marker with an id in place of
    // the result, and the file found by that id must have all 15000 bytes.
    const bool marked = dovrik_test_parse_spill_marker(work.own_requests()[1].c_str(), id, nullptr);
    dovrik_test_ok(rc == 0 && work.server.refusals() == 0 && marked &&
                       dovrik_tools_tool_result_path(id, path, sizeof path) == 0 &&
                       strlen(dovrik_test_read_file(path, arena) ?: "") == 15000,
                   "a result that exceeds the room is stored, not dropped");
  }
  // In a window of 4000 tokens the prompt of 11000 bytes has to arrive whole and the one of 40000
  // cut. Both its beginning and its end must be there either way, so a cut may only take from the
  // middle.
  for (const size_t bytes : {11000, 40000}) {
    long_work_t work(0, 4000);
    const std::string prompt = "Start." + std::string(bytes, 'p') + last_sentence;
    const int rc = work.run(prompt.c_str());
    // A failed run may have left no request to index, so the empty text stands in and fails the
    // checks.
    const std::string request = rc == 0 ? work.own_requests()[0] : "";
    dovrik_test_ok(has(request, "Start.") && has(request, last_sentence) &&
                       has(request, prompt) == (bytes == 11000) &&
                       has(request, "[cut; id=") == (bytes != 11000),
                   "a prompt is cut only when it does not fit, and can be read whole even then");
  }
  long_work_t work(0, 1000);
  const std::string rules(3500, 'r');
  // The rules alone crowd out a window of 1000 tokens. There is no conversation yet that
  // compacting could shorten, so the turn must end with an error instead.
  work.config.system_prompt = rules.c_str();
  std::string told;
  dovrik_harness_hooks_t hooks = {};
  hooks.on_error = [](int, const char* text, void* u) { *static_cast<std::string*>(u) = text; };
  hooks.user = &told;
  dovrik_test_ok(work.run("hi", &hooks) == DOVRIK_ERR_API_CONTEXT_OVERFLOW &&
                     work.server.refusals() == 0 && has(told, "--tool-schema-mode compact"),
                 "without room nothing is sent, and the user learns what helps");
}

void test_low_threshold() {
  long_work_t work(60, 16000);
  // The fill at the end may exceed the threshold of 20 percent by less than ten points.
  work.config.compact.threshold = 20;
  work.run("hi");
  dovrik_test_ok(dovrik_context_fill(work.session->context).percent < 30,
                 "a low threshold is kept, though there is less to free");
}

void test_refusals() {
  {
    long_work_t work(150, 8000);
    // Only a refusal can now start compaction. More than two of them in one turn show that it
    // recovers repeatedly, not just once.
    work.config.compact.enabled = false;
    dovrik_test_ok(work.run("hi") == 0 && work.server.refusals() > 2,
                   "every refusal is overcome, also with automatic compaction off");
  }
  {
    long_work_t work(0, 8000);
    // The client still counts on 8000 tokens while the server takes 10, so nothing it leaves out
    // can help. Afterwards the server takes 8000 again, and what was learnt from the refusal must
    // not block the second run.
    work.server.enforce_window(10);
    const int refused = work.run("hi");
    work.server.enforce_window(8000);
    dovrik_test_ok(refused == DOVRIK_ERR_API_CONTEXT_OVERFLOW && work.run("and now?") == 0,
                   "a refusal that leaves no room does not end the next turn too");
  }
  {
    // The words are those of an overflow, but they come in reply to summary requests of any
    // length. Taking the size of such a request for the window would shrink it wrongly, so it has
    // to be 8000 still.
    constexpr char odd[] = "maximum context length exceeded";
    long_work_t work(60, 8000, {.text = odd, .status = 400});
    dovrik_test_ok(work.run("hi") == 0 && dovrik_context_window(work.session->context) == 8000,
                   "a server that refuses short summaries too does not have a tiny window");
  }
  // 150 results of 1750 bytes are 262500 bytes, so the turn is bound to overflow when nothing may
  // be compacted.
  long_work_t work(150, 8000);
  work.config.compact.locked = true;
  dovrik_test_ok(work.run("hi") == DOVRIK_ERR_API_CONTEXT_OVERFLOW && work.summaries == 0 &&
                     !has(work.conversation(), "[pruned") &&
                     !*dovrik_context_task_state(work.session->context)->objective,
                 "a locked turn changes neither messages nor task state");
}

void test_pruned_results() {
  long_work_t work(2, 100000);
  work.result_bytes = 3000;
  work.run("hi");
  // Message 0 is the prompt, 1 the call and 2 its result. The text is copied because pruning
  // replaces it.
  const std::string whole = dovrik_context_message(work.session->context, 2)->content;
  dovrik_compact_prune(work.session->context, 3, 1);
  const std::string pruned = dovrik_context_message(work.session->context, 2)->content;
  const size_t mark = pruned.find("[pruned: 3000 bytes id=");
  const dovrik_arena_scope_t arena;
  char path[4096] = "";
  // The mark searched for is 23 characters long, and the id is the 16 characters after it.
  if (mark != pruned.npos)
    dovrik_tools_tool_result_path(pruned.substr(mark + 23, 16).c_str(), path, sizeof path);
  const char* stored = dovrik_test_read_file(path, arena);
  dovrik_test_ok(stored && stored == whole, "a pruned result can be read again");
}

// An option that was forgotten on resuming must not cost the conversation.
void test_grown_overhead() {
  long_work_t work(12, 16000);
  const bool fitted =
      work.run("hi") == 0 && dovrik_context_fill(work.session->context).percent > 40;
  const std::string before = work.conversation();
  // Keeping 9000 of 16000 tokens for the answer leaves 7000 for everything else, which the
  // conversation no longer fits. Since the session seems just resumed, the turn must fail and name
  // the options rather than summarise.
  work.config.max_tokens = 9000;
  dovrik_context_upkeep(work.session->context)->answered_here = false;  // as after a resume
  std::string told;
  dovrik_harness_hooks_t hooks = {};
  hooks.on_error = [](int, const char* text, void* user) {
    *static_cast<std::string*>(user) = text ?: "";
  };
  hooks.user = &told;
  const int rc = work.run("and now?", &hooks);
  dovrik_test_ok(fitted && rc == DOVRIK_ERR_API_CONTEXT_OVERFLOW && work.summaries == 0 &&
                     has(work.conversation(), before.substr(0, before.size() - 2)) &&
                     has(told, "--tool-schema-mode compact"),
                 "what only the options have crowded out is kept, and they are named");
  work.config.max_tokens = 0;
  dovrik_test_ok(work.run("again") == 0, "with the options of then it goes on");
  // The same 9000 as before, but now a turn has been answered in between. The growth thus belongs
  // to the running session, and room is made instead of an error.
  work.config.max_tokens = 9000;
  dovrik_test_ok(work.run("and with plan mode off?") == 0 && work.server.refusals() == 0,
                 "what grows in the middle of a session is made room for");
}

// What was said in a large window, before a small one: long results go first, and what is still too
// long is summarised whole.
void test_smaller_model() {
  {
    long_work_t work(9, 100000);
    // Nine results come to 81000 bytes, while the talk around them is short. Pruning the results
    // alone must suffice for the small window, hence no summary.
    work.result_bytes = 9000;
    work.run("We decide: spaces, not tabs.");
    work.server.enforce_window(8000);
    work.api.context_tokens = 8000;
    const int rc = work.run("and now?");
    dovrik_test_ok(rc == 0 && work.server.refusals() == 0 && work.summaries == 0 &&
                       has(work.own_requests().back(), "spaces, not tabs"),
                   "what long results have crowded out stays word for word");
  }
  long_work_t work(0, 100000);
  work.api.context_bytes_per_token = 4;
  // The 40 answers hold about 76000 bytes, or 19000 tokens at four bytes each. That is more than
  // twice the new window, so no single summary request can take them all without being refused.
  for (int i = 0; i < 40; i++) {
    const std::string text = "Decision " + std::to_string(i) + "." + std::string(1900, 'a');
    const dovrik_api_message_t answer = {.role = DOVRIK_API_ROLE_ASSISTANT,
                                         .content = text.c_str()};
    dovrik_context_add_user(work.session->context, "and?");
    dovrik_context_add(work.session->context, &answer);
  }
  work.server.enforce_window(8000);
  work.api.context_tokens = 8000;
  const int rc = work.run("and now?");
  std::string seen;
  // Summary requests are included here on purpose: a decision counts as seen if it reached the
  // model in either kind of request.
  for (const std::string& request : work.server.requests()) seen += request;
  int decisions = 0;
  // The full stop keeps "Decision 1." from being found in "Decision 11.".
  for (int i = 0; i < 40; i++) decisions += has(seen, "Decision " + std::to_string(i) + ".");
  dovrik_test_ok(rc == 0 && work.server.refusals() == 0 && work.summaries > 1 && decisions == 40 &&
                     has(work.own_requests().back(), "use tabs"),
                 "nothing that was said is dropped without having been in a summary");
}

// One that takes no pictures either, and says so first.
void test_smaller_blind_model() {
  dovrik_test_turn_t turn([](const dovrik_model_question_t& q) -> dovrik_model_reply_t {
    if (asks_for_summary(q.body)) return {full_summary};
    // Checked before the length, so the server names only one reason at a time. The client has to
    // drop the picture and ask again before it hears that the input is also too long.
    if (has(q.body, "data:image")) return {.text = "no vision capability", .status = 400};
    if (q.body.size() > 20000) return {.text = "input is too long", .status = 400};
    return {.text = "done"};
  });
  const dovrik_api_part_t image = {.kind = DOVRIK_API_PART_IMAGE_URL,
                                   .url = "data:image/png;base64,AAAA"};
  const dovrik_api_message_t shown = {.role = DOVRIK_API_ROLE_USER,
                                      .parts = &image,
                                      .part_count = 1},
                             seen = {.role = DOVRIK_API_ROLE_ASSISTANT, .content = "Nice."};
  // Six of these make 30000 bytes, above the 20000 that the server accepts, even without the
  // picture.
  const std::string text(5000, 'a');
  dovrik_context_add(turn.session->context, &shown);
  for (int i = 0; i < 6; i++) {
    dovrik_context_add(turn.session->context, &seen);
    dovrik_context_add_user(turn.session->context, text.c_str());
  }
  turn.config.no_tools = true;
  dovrik_test_ok(turn.run("hi") == 0, "a picture that is refused does not hide the other reason");
}

// Ten exchanges that fill 60% of the room and that pruning cannot shorten.
void fill_with_talk(long_work_t* work) {
  // Fixes the estimate so that the fill can be calculated: ten answers of 1900 bytes are 4750
  // tokens, about 60 percent of 8000. Prompts stand at the even indexes and answers at the odd
  // ones.
  work->api.context_bytes_per_token = 4;
  const std::string text(1900, 'a');
  const dovrik_api_message_t answer = {.role = DOVRIK_API_ROLE_ASSISTANT, .content = text.c_str()};
  for (int i = 0; i < 10; i++) {
    dovrik_context_add_user(work->session->context, "and?");
    dovrik_context_add(work->session->context, &answer);
  }
}

void test_checkpoint() {
  {
    long_work_t work(0, 8000);
    fill_with_talk(&work);
    work.run("first");
    while (work.summaries == 0) dovrik_time_sleep_ms(2);
    // Asking for a summary ahead must leave the conversation alone. The next prompt adds 1000
    // tokens to some 4750, which makes compaction due, and the count of 1 shows that the waiting
    // summary was used and no second one requested.
    const bool untouched = dovrik_context_compaction_count(work.session->context) == 0;
    work.run(std::string(4000, 'q').c_str());
    dovrik_test_ok(untouched && work.summaries == 1 && has(work.own_requests().back(), "use tabs"),
                   "a summary made ahead serves when the conversation is full");
  }
  // The summary takes a minute, so a run that waited for it to the end would far exceed the 20
  // seconds allowed below.
  long_work_t work(0, 8000, {.text = full_summary, .pause_ms = 60000});
  fill_with_talk(&work);
  const int first = work.run("first");
  std::thread user([&work] {
    while (work.summaries == 0) dovrik_time_sleep_ms(2);
    dovrik_time_sleep_ms(50);
    dovrik_flag_set(&work.session->interrupt, 1);
  });
  const int64_t start = dovrik_time_now_ms();
  const int second = work.run(std::string(4000, 'q').c_str());
  // The thread uses `work`, so it has to end before the object does.
  user.join();
  // The 23 messages are the 20 of the talk, "first", its answer and the interrupted prompt.
  dovrik_test_ok(first == 0 && second == DOVRIK_ERR_API_INTERRUPTED &&
                     dovrik_time_now_ms() - start < 20000 &&
                     dovrik_context_message_count(work.session->context) == 23,
                 "no answer waits for it, and an interrupt ends the wait with nothing lost");
}

// Five prompts to a nearly full conversation.
void test_unanswered() {
  // The second reply speaks of a maximum too, but means the number of tools, so no shortening of
  // the conversation can satisfy it.
  const dovrik_model_reply_t expired = {.text = "The key has expired.", .status = 401},
                             odd = {.text = "Number of tools exceeds the maximum", .status = 400};
  const struct {
    const char* label;
    dovrik_model_reply_t summary, reply;
    // The most summaries that may be requested over all five prompts.
    int tool_calls, summaries_max;
    bool stops = false, stays = true;
  } cases[] = {
      {"a server that is away costs no message, however often it is asked", expired, expired, 0,
       10},
      {"nor does one that refuses every length", {full_summary}, odd, 0, 50},
      {"nor one that refuses the summaries too", odd, odd, 0, 100},
      {"in the middle of a turn neither", {full_summary}, odd, 1, 50},
      {"what was summarised in vain is not asked for again", {full_summary}, expired, 0, 2},
      {"an answer that is stopped has been one",
       {full_summary},
       {.text = "Well"},
       0,
       5,
       true,
       false},
  };
  // Replaces the sleep between retries for the whole process, so that the failing cases do not
  // wait. It is put back after the loop.
  dovrik_api_set_sleep([](int) {});
  for (const auto& c : cases) {
    long_work_t work(c.tool_calls, 8000, c.summary);
    fill_with_talk(&work);
    work.last_reply = c.reply;
    work.config.compact.double_buffer = false;
    dovrik_harness_hooks_t hooks = {};
    if (c.stops)
      hooks.on_content = [](const char*, void* user) {
        dovrik_flag_set(static_cast<int*>(user), 1);
        return 0;
      };
    hooks.user = &work.session->interrupt;
    const std::string before = work.conversation();
    // Both sizes lead to about 6200 of 8000 tokens: 4750 of talk plus 1500, or plus 1000 and a
    // result of some 440. Only the first prompt is long, the other four are "again".
    std::string prompt(c.tool_calls ? 4000 : 6000, 'q');
    int answered = 0;
    for (int i = 0; i < 5; i++, prompt = "again") {
      answered += work.run(prompt.c_str(), &hooks) == 0;
      // Otherwise the interrupt would still be set when the next prompt is run.
      dovrik_flag_set(&work.session->interrupt, 0);
    }
    const bool stays = has(work.conversation(), before);
    const int asked = work.summaries;
    // From here on the server is well again. `stays` and `asked` are taken before, because the
    // last run is expected to succeed and to compact.
    work.summary = {full_summary};
    work.last_reply = {"done"};
    dovrik_test_ok(answered == 0 && asked > 0 && asked <= c.summaries_max && stays == c.stays &&
                       dovrik_context_window(work.session->context) == 8000 &&
                       work.run("again") == 0 && has(work.conversation(), "use tabs"),
                   c.label);
  }
  dovrik_api_set_sleep(nullptr);
}

void test_zones() {
  long_work_t work(0, 100000);
  fill_with_talk(&work);
  // Of the 20 messages, 17 is among the last four, 11 lies in the middle zone behind them, and 1
  // is older than both.
  work.config.compact.recent_zone_turns = 4;
  work.config.compact.middle_zone_turns = 10;
  dovrik_context_t* context = work.session->context;
  const dovrik_compactor_t compactor(work.session, &work.config);
  const int rc = dovrik_context_compact_3zone(context, nullptr, 0);
  // Adding 10 bytes, about half a percent of 1900, rounds to the nearest percent: 370 to 388 bytes
  // count as 20, and an untouched answer as 100.
  const auto share = [context](size_t i) {
    return (dovrik_context_message_bytes(context, i) + 10) * 100 / 1900;
  };
  dovrik_test_ok(rc == 0 && share(1) == 20 && share(11) == 50 && share(17) == 100,
                 "zones shorten the old more than the middle, and the recent not at all");
}

void test_body_limit() {
  dovrik_test_turn_t turn({{.text = "seen"}});
  // The picture alone exceeds the limit of 50000 bytes set below, so no shortening of text could
  // make the request fit.
  const std::string url = "data:image/png;base64," + std::string(60000, 'A');
  const dovrik_api_part_t image = {.kind = DOVRIK_API_PART_IMAGE_URL, .url = url.c_str()};
  const dovrik_api_message_t message = {
      .role = DOVRIK_API_ROLE_USER, .parts = &image, .part_count = 1};
  dovrik_context_add(turn.session->context, &message);
  turn.config.no_tools = true;
  setenv("DOVRIK_REQUEST_BODY_LIMIT_BYTES", "50000", 1);
  const int rc = turn.run("hi");
  // The environment belongs to the whole process, so the limit is taken away before anything else
  // runs.
  unsetenv("DOVRIK_REQUEST_BODY_LIMIT_BYTES");
  dovrik_test_ok(rc == 0 && has(turn.server.requests()[0], "[attachment removed]"),
                 "old attachments go when the body is too large");
}

}  // namespace

int test_compaction() {
  // Must equal the number of dovrik_test_ok() calls that are made, loops included. In the order
  // below: 5+1+3+4+1+4+1+3+2+1+2+6+1+1 = 35.
  dovrik_test_plan(35);
  // std::stoul stops at the space, so "1750 3" gives 1750. The result begins with the argument and
  // is filled up with x to exactly that many bytes.
  dovrik_test_register_tool("bulk", true, [](const std::string& x, auto*) {
    return (x + std::string(std::stoul(x), 'x')).substr(0, std::stoul(x));
  });
  test_long_work();
  test_cut_summary();
  test_what_stays();
  test_too_large();
  test_low_threshold();
  test_refusals();
  test_pruned_results();
  test_grown_overhead();
  test_smaller_model();
  test_smaller_blind_model();
  test_checkpoint();
  test_unanswered();
  test_zones();
  test_body_limit();
  return dovrik_test_done();
}

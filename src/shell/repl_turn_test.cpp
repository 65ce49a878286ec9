// Turns and the commands that change what the next one sends.
#include "shell/repl_turn.h"

#include <cstring>

#include "base/io_interrupt.h"
#include "packs/builtins.h"
#include "platform/data_dir.h"
#include "selftest/tap.h"
#include "shell/repl_endpoint.h"
#include "shell/repl_testing.h"

namespace {

bool has(const std::string& text, const std::string& part) {
  return text.find(part) != text.npos;
}

void test_submit_hook() {
  dovrik_test_repl_t repl;
  // Each call puts its own hook into the shared REPL's config before the prompt runs, so the cases
  // differ only in the hook and the server's list of requests covers them all.
  const auto run = [&](const char* hook, const std::string& prompt) {
    strcpy(repl.config.hook_user_prompt_submit, hook);
    return repl.run(prompt);
  };
  // Three ways to fail: a plain exit 1 is told as "rejected", while exit 2 after 99999 zero bytes
  // and a hook killed by its own signal are both told as "not sent".
  const bool dropped = has(run("exit 1", "secret"), "rejected") &&
                       has(run("head -c 99999 /dev/zero; exit 2", "secret"), "not sent") &&
                       has(run("kill $$", "secret"), "not sent");
  // The messages alone would not prove it: the server must have received no request at all.
  dovrik_test_ok(dropped && repl.server.requests().empty(),
                 "a hook that fails keeps the prompt back");
  // With exit 2, what the hook prints takes the prompt's place. Here tr turns 20000 times "s" into
  // 20000 times "z", and the last request must hold the whole run, so nothing may be cut on the
  // way through the hook.
  run("tr s z; exit 2", std::string(20000, 's'));
  dovrik_test_ok(repl.result == 0 && has(repl.server.requests().back(), std::string(20000, 'z')),
                 "a long prompt can be replaced");
}

void test_conversation() {
  // The first answer carries an escape sequence that would set the terminal's title, from \33 to
  // \a. /show must give back "first answer" without it.
  dovrik_test_repl_t repl({{.text = "first \33]0;x\aanswer"}, {.text = "second"}});
  repl.run("one\nline two");
  const std::string id = repl.session->id;
  repl.config.permission_mode = DOVRIK_PERMISSION_MODE_PLAN;
  repl.run("two");
  // Copied into a string because the next turn is expected to change the prompt that the context
  // holds.
  const std::string planning = dovrik_context_system(repl.session->context);
  repl.config.permission_mode = DOVRIK_PERMISSION_MODE_ASK;
  repl.run("three");
  // The first comparison shows that plan mode changed the plain prompt, the second that going back
  // to ask mode changed it again.
  dovrik_test_ok(planning != "system" && planning != dovrik_context_system(repl.session->context),
                 "the system prompt follows plan mode");

  // With cat as the pager the text comes straight through and nothing waits for a key.
  setenv("PAGER", "cat", 1);
  // The prompt "one\nline two" is listed by its first line only, and "1x" still leads to turn 1.
  // Turn 4 does not exist yet, so the reply has to give the number of turns.
  dovrik_test_ok(has(repl.run("/history"), "  #1    one\n  #2    two\n") &&
                     repl.run("/show 1x").ends_with("\nfirst answer\n") &&
                     has(repl.run("/show 4"), "has 3 so far") && repl.run("/last") == "second\n",
                 "turns can be seen again, without what would drive the terminal");
  unsetenv("PAGER");

  // Set before the fork, so that the check after loading can tell that a pending item does not
  // stay behind in the loaded session.
  dovrik_session_todo_set(repl.session, 0, "task", "pending");
  const bool forked = has(repl.run("/fork named"), "parent=" + id);
  const std::string child = repl.session->id;
  dovrik_test_ok(has(repl.run("/session " + id.substr(0, 8)), "/session " + id + " goes on"),
                 "the beginning of an id leads to the whole");
  // Makes the fork differ from its parent: three turns are 6 messages, and without the last
  // question and answer the fork has 4. The parent must still load with 6, and /sessions can list
  // the fork with 4 only if it was saved before the parent took its place.
  repl.run("/undo");
  const bool loaded = has(repl.run("/session " + id), "loaded") && repl.session->todo_count == 0 &&
                      dovrik_context_message_count(repl.session->context) == 6;
  dovrik_test_ok(
      forked && loaded && has(repl.run("/sessions"), "   4  scripted                named\n"),
      "the conversation is saved before another is loaded");
  // A pending item makes the turn loop add messages of its own in the user's role. A plain fourth
  // turn would end at 6 + 2 = 8 messages, so more than 8 proves that some were added. /history
  // must still count 4 turns, and one /undo must go back to 6.
  dovrik_session_todo_set(repl.session, 0, "task", "pending");
  repl.run("four");
  const size_t count = dovrik_context_message_count(repl.session->context);
  dovrik_test_ok(count > 8 && has(repl.run("/history"), "\n4 turns.") &&
                     repl.run("/undo") == "Undone.\n" &&
                     dovrik_context_message_count(repl.session->context) == 6,
                 "what the turn loop said in the user's place belongs to the turn");
  repl.run("/clear");
  dovrik_test_ok(repl.session->todo_count == 0 && repl.run("/undo") == "Nothing to undo.\n",
                 "/clear empties the todo list too");

  // A plain file where the folder belongs makes the save fail. It is removed again at the end, so
  // that it does not block the folder in later tests.
  dovrik_test_rm_rf(dovrik_data_dir("sessions").c_str());
  dovrik_test_write_file(dovrik_data_dir("sessions"), "no folder");
  dovrik_test_ok(has(repl.run("four"), "Session save failed"), "a failed save is told");
  dovrik_test_rm_rf(dovrik_data_dir("sessions").c_str());
}

void test_work() {
  // The scripted replies call write_file and read_file, which have to be registered first.
  // test_undone_reading relies on this call too, so it must run after this test.
  dovrik_tools_register_builtins();
  // A reply with a tool call is followed by another request, so these four replies make two turns:
  // "write" takes the first two and "look" the others.
  dovrik_test_repl_t repl(
      {{.text = "I'll write it.", .calls = {{"write_file", R"({"file_path":"f","content":"x"})"}}},
       {.text = "Written."},
       {.text = "I'll look.", .calls = {{"read_file", R"({"file_path":"f"})"}}},
       {.text = "It is x."}});
  repl.run("write");
  repl.run("look");
  setenv("PAGER", "cat", 1);
  // The texts before and after the tool call count as one answer, joined by an empty line.
  dovrik_test_ok(repl.run("/show 1").ends_with("\nI'll write it.\n\nWritten.\n"),
                 "a turn is shown with its answer");
  unsetenv("PAGER");
  // Raised before the prompt runs, so that the turn is stopped. The stopped prompt leaves no turn
  // behind: the first /undo takes back "look", which wrote nothing and so tells of no files, and
  // the second takes back "write".
  dovrik_flag_set(&repl.session->interrupt, 1);
  dovrik_test_ok(has(repl.run("stop"), "The model forgets this prompt") &&
                     repl.run("/undo") == "Undone.\n" && has(repl.run("/undo"), "Undone.\nFiles"),
                 "what stays after a stop or /undo is told");
}

void test_undone_reading() {
  dovrik_test_write_file("seen", "of the user\n");
  const dovrik_model_reply_t write = {
      .calls = {{"write_file", R"({"file_path":"seen","content":"new\n"})"}}};
  dovrik_test_repl_t repl({{.calls = {{"read_file", R"({"file_path":"seen"})"}}},
                           {.text = "read"},
                           write,
                           {.text = "written"}});
  repl.run("read it");
  repl.run("/undo");
  repl.run("write it");
  // The last request carries the result of write_file. The removed line in it shows that the file
  // counts as unread once the turn that read it is undone.
  dovrik_test_ok(has(repl.server.requests().back(), "-of the user"),
                 "what was read in a turn that is undone was never read");
}

// What /config says of a key is so: it acts at the next start, or at once.
void test_marks() {
  dovrik_test_repl_t repl;
  size_t count;
  const dovrik_config_key_t* keys = dovrik_config_keys(&count);
  // A copy from before the changes: keys that wait for the next start must still act with these
  // values.
  const dovrik_config_t before = repl.config;
  // Each key gets the first of these values that it accepts, which saves a table of types. A key
  // that takes only numbers refuses the words and ends with 7.
  for (size_t i = 0; i < count; i++)
    for (const char* value : {"plan", "off", "compact", "true", "false", "7"})
      if (dovrik_config_set_value(&keys[i], &repl.config, value) == 0) break;
  dovrik_repl_turn_config();
  std::string wrong;
  for (size_t i = 0; i < count; i++) {
    char acting[8192], expected[8192];
    // A waiting key is compared with the old config and any other with the changed one. Both sides
    // are formatted as text, so one comparison serves all types, and the names that differ end up
    // in the test's message.
    const bool waits = keys[i].scope == DOVRIK_CONFIG_NEXT_START;
    dovrik_config_format_value(&keys[i], &repl.session->config, 0, acting, sizeof acting);
    dovrik_config_format_value(&keys[i], waits ? &before : &repl.config, 0, expected,
                               sizeof expected);
    if (strcmp(acting, expected) != 0) wrong.append(" ").append(keys[i].name);
  }
  // The loop looks only at the session's config, so the settings handed to the turn are checked
  // apart: two must still be unset, while map_tokens already has the 7.
  const dovrik_harness_config_t& turn = repl.state.turn_config;
  dovrik_test_ok(wrong.empty() && !turn.hook_pre && !turn.verify_command && turn.map_tokens == 7,
                 ("each setting acts when it says so" + wrong).c_str());
}

void test_endpoints() {
  dovrik_test_repl_t repl;
  // A reference, so every check below sees what the command before it has done.
  const dovrik_api_config_t& api = repl.state.api;
  dovrik_test_ok(has(repl.run("/doctor"), "ok   streaming chat\nok   tool schema\n") &&
                     has(repl.run("/models"), "  scripted\n"),
                 "the endpoint can be checked");

  dovrik_test_write_file(dovrik_config_path(),
                         std::string("[provider near]\nno_tls = true\napi_base = ") +
                             repl.server.base() + "\nmodel = its\n");
  // These two stand for settings given at the start. The switch must drop both, or the key would
  // go to a provider it was not meant for.
  strcpy(repl.config.api_key, "of the command line");
  repl.config.insecure = true;
  dovrik_test_ok(has(repl.run("/provider near"), "session only") && !api.insecure &&
                     !*api.api_key && strcmp(api.model, "its") == 0,
                 "a switch of providers drops the command line's settings");
  // The order matters: the model has to be saved in the section and listed before unsetting it can
  // be seen to remove it.
  dovrik_test_ok(has(repl.run("/model other"), "saved to [provider near]") &&
                     has(repl.run("/provider list"), " other ") &&
                     has(repl.run("/config unset model"), "reset: model") &&
                     !has(repl.run("/provider show"), "model") &&
                     has(repl.run("/config set context_limit abc"), "a number from 0 to"),
                 "the model is set and unset in the active section, a mistyped number refused");
  repl.run("/api-base https://127.0.0.1:1/v1");
  dovrik_test_ok(!api.no_tls && !has(repl.run("/provider show"), "no_tls"),
                 "an https address ends plain HTTP");
  dovrik_test_ok(has(repl.run("/provider remove near"), "Removed") && !*repl.config.provider,
                 "the active provider can be removed");

  // Only "a" has an address. Once it is removed, reading the settings again must not take up one
  // of the remaining sections, so the address stays empty.
  dovrik_test_write_file(dovrik_config_path(),
                         "[provider a]\napi_base = http://127.0.0.1:1/v1\n"
                         "[provider b]\n[provider c]\n");
  repl.run("/provider a");
  const std::string told = repl.run("/provider remove a");
  dovrik_slash_endpoint_reread();
  dovrik_test_ok(has(told, "go nowhere") && !*api.api_base,
                 "prompts that go nowhere still do when settings are read again");
}

void test_mended_settings() {
  const dovrik_model_reply_t refusal = {.text = "bad key", .status = 401}, ok = {.text = "ok"};
  // Runs everything for both places a key can have in the file: above the sections, or inside
  // [provider p].
  for (const bool plain : {false, true}) {
    dovrik_test_repl_t repl({refusal, refusal, ok, ok, refusal, refusal, ok});
    const std::string own = repl.server.base();
    const auto save = [&](const std::string& key, const std::string& base, const char* model) {
      const std::string line = "api_key = " + key + "\n";
      dovrik_test_write_file(dovrik_config_path(), (plain ? line : "") + "[provider p]\n" +
                                                       (plain ? "" : line) + "api_base = " + base +
                                                       "\nmodel = " + model + "\n");
    };
    save("old", own, "one");
    repl.run("/provider p");
    repl.run("hi");
    // The model changes in the file together with the key, to show that a mended key brings no
    // other setting along. The file ends with "newer", yet "new" must still act.
    for (const char* key : {"new", "newer"}) {
      save(key, own, "two");
      repl.run("hi");
    }
    const dovrik_api_config_t& api = repl.state.api;
    dovrik_test_ok(strcmp(api.api_key, "new") == 0 && strcmp(api.model, "one") == 0,
                   "a key that is mended in the file after a refusal acts, and nothing else does");
    repl.run("hi");
    // Now the file names another server with a key of its own. Neither may reach the running
    // conversation.
    save("theirs", "http://127.0.0.1:1/v1", "two");
    repl.run("hi");
    dovrik_test_ok(api.api_base == own && strcmp(api.api_key, "new") == 0,
                   "no failure takes a conversation to another server");
    save("new", own, "two");
    // 4000 bytes for 2000 reported tokens make 2 bytes a token, a measure the context must keep
    // through the next turn.
    const dovrik_context_usage_t dense = {
        .tokens_in = 2000, .reported = true, .request_bytes = 4000};
    dovrik_context_add_usage(repl.session->context, &dense);
    // Set by hand, this puts the next turn in the state that follows a refusal, without needing
    // one from the server.
    repl.state.settings_refused = true;
    repl.run("hi");
    dovrik_test_ok(dovrik_context_calibrated(repl.session->context),
                   "nor forgets how many tokens its text takes");
  }
}

}  // namespace

int test_repl_turn() {
  // 2 + 7 + 2 + 1 + 1 + 6 checks, and 3 in each of the two rounds of test_mended_settings.
  dovrik_test_plan(25);
  test_submit_hook();
  test_conversation();
  test_work();
  test_undone_reading();
  test_marks();
  test_endpoints();
  test_mended_settings();
  return dovrik_test_done();
}

// /compact, /context, /verbose, /review, /plan and the commands of agents, in a running
// conversation.
#include "agent/compact/file_snapshots.h"
#include "agent/subagents/subagent_store.h"
#include "packs/builtins.h"
#include "selftest/tap.h"
#include "shell/repl_testing.h"

namespace {

bool has(const std::string& text, std::string_view part) {
  return text.find(part) != text.npos;
}

// Ten exchanges of about a thousand tokens each.
void talk(dovrik_test_repl_t* repl) {
  // The dry-run figure of 10010 in test_compact fits four characters to a token: 4000 and the 4 of
  // "and?" make 1001 an exchange, ten times over.
  const std::string text(4000, 'a');
  const dovrik_api_message_t answer = {.role = DOVRIK_API_ROLE_ASSISTANT, .content = text.c_str()};
  for (int i = 0; i < 10; i++) {
    dovrik_context_add_user(repl->session->context, "and?");
    dovrik_context_add(repl->session->context, &answer);
  }
}

// Covers /compact from its subcommands to the way it works together with /undo. The table rows
// each get a conversation of their own; the later checks build on one another in a single one.
void test_compact() {
  // A row holds the command, the model's scripted reply, a part of the expected output, and
  // whether the conversation may change. A blank summary and a refused request both have to leave
  // it alone.
  const struct {
    const char* line;
    dovrik_model_reply_t reply;
    const char* printed;
    bool changes;
  } cases[] = {
      {"/compact", {.text = "We talked."}, "tier=api-summary, path=/compact api]", true},
      {"/compact", {.text = " "}, "context preserved", false},
      {"/compact", {.text = "no", .status = 400}, "summary API failed", false},
      {"/compact we only talked", {}, "tier=text", true},
      {"/compact force", {}, "tier=force", true},
      {"/compact help", {}, "/compact restore", false},
      {"/compact dry_run", {}, "[compact dry-run: messages=20 estimated_tokens=10010 ", false},
      {"/compact verify", {}, "no structured compaction summary", false},
  };
  for (const auto& c : cases) {
    dovrik_test_repl_t repl({c.reply});
    talk(&repl);
    const std::string printed = repl.run(c.line);
    // talk() adds ten prompts and ten answers, so any count but 20 means that messages were
    // replaced.
    const bool changed = dovrik_context_message_count(repl.session->context) != 20;
    // One flag decides three things: the message count, the notice of compaction, and whether a
    // later verify finds a complete summary. The model's summary itself must not be printed.
    dovrik_test_ok(has(printed, c.printed) && changed == c.changes &&
                       has(printed, "[context compacted") == c.changes &&
                       !has(printed, "We talked.") &&
                       has(repl.run("/compact verify"), "all_present=yes") == c.changes,
                   c.printed);
  }
  dovrik_test_repl_t repl({{.text = "We talked."}});
  dovrik_test_ok(has(repl.run("/compact force"), "nothing to compact"), "nothing to compact");
  // About 10010 tokens now face a window of 4000. The server enforces that window, so a summary
  // request holding the whole conversation would count as a refusal.
  talk(&repl);
  repl.state.turn_config.no_tools = true;
  repl.state.api.context_tokens = 4000;
  repl.server.enforce_window(4000);
  dovrik_test_ok(has(repl.run("/compact"), "[context compacted") && repl.server.refusals() == 0 &&
                     dovrik_context_fill(repl.session->context).percent < 75,
                 "a conversation that has outgrown the window can be compacted");
  dovrik_test_write_file("work.txt", "text");
  dovrik_context_note_file(repl.session->context, "work.txt", DOVRIK_NOTED_READ);
  repl.run("and?");
  // Taken after the turn and before the restore, as the mark to which the first /undo must return.
  const size_t count = dovrik_context_message_count(repl.session->context);
  // The first restore brings back the noted file; the second must find nothing left to do, or the
  // text would stand in the context twice.
  dovrik_test_ok(has(repl.run("/compact restore"), "restored=1]") &&
                     has(repl.run("/compact restore"), "restored=0]"),
                 "files are restored once");
  // The first /undo removes what the restore added, the second the last prompt with its answer,
  // hence count - 2.
  repl.run("/undo");
  const size_t kept = dovrik_context_message_count(repl.session->context);
  repl.run("/undo");
  dovrik_test_ok(kept == count && dovrik_context_message_count(repl.session->context) == count - 2,
                 "/undo takes them back before the last turn");
  // Both messages have the user's role but open with the marks of a compaction, so /undo must not
  // take them for a turn.
  dovrik_test_repl_t compacted;
  for (const char* text : {DOVRIK_CONTEXT_SUMMARY_HEADING, DOVRIK_SNAPSHOT_MARK})
    dovrik_context_add_user(compacted.session->context, text);
  dovrik_test_ok(has(compacted.run("/undo"), "Nothing to undo."),
                 "but leaves those that a compaction has put behind its summary");
}

// The numbers are chosen to come out even: 22020 less the 2000 reserved for the answer leaves
// 20020, and 10010 is half of that. In units of 1024 these round to 20Ki and 10Ki, and the
// assistant's 10000 tokens to 10Ki as well.
void test_context_report() {
  dovrik_test_repl_t repl;
  talk(&repl);
  repl.state.turn_config.no_tools = true;
  repl.state.turn_config.max_tokens = 2000;
  repl.state.api.context_tokens = 22020;
  repl.config.compact_threshold = 60;
  const std::string report = repl.run("/context");
  dovrik_test_ok(
      has(report, " 50% (10Ki / 20Ki, compact at 60%)") && has(report, "  assistant    10Ki\n"),
      "the gauge shows the figure and the threshold that compaction goes by");
  // A bare /verbose moves on one level, and after debug comes off again.
  dovrik_test_ok(repl.run("/verbose debug") == "verbose: debug\n" &&
                     repl.run("/verbose") == "verbose: off\n" &&
                     repl.run("/verbose loud").starts_with("Usage"),
                 "the level of /verbose goes round");
}

void test_modes() {
  // Each turn takes two replies, the attempt to write and the closing text, so the pair appears
  // twice below: once for the restricted turn, once for the ordinary one.
  const dovrik_model_reply_t write = {
      .calls = {{"write_file", R"({"file_path":"n","content":"x"})"}}};
  for (const char* line : {"/review look", "/plan look", "/agent-run explorer look"}) {
    dovrik_test_repl_t repl({write, {.text = "done"}, write, {.text = "done"}});
    repl.config.permission_mode = DOVRIK_PERMISSION_MODE_ALLOW;
    // With exit code 2 the turn still runs and the hook's output travels in the request, where the
    // check looks for it.
    snprintf(repl.config.hook_user_prompt_submit, sizeof repl.config.hook_user_prompt_submit,
             "echo hooked; exit 2");
    // The previous round ends with this file in place; left there, it would make the restricted
    // turn look as if it had written.
    unlink("n");
    repl.run(line);
    // Must be read before the next turn, which is expected to create the file.
    const bool blocked = access("n", F_OK) != 0;
    repl.run("now do it");
    dovrik_test_ok(blocked && access("n", F_OK) == 0 && has(repl.server.requests()[0], "hooked") &&
                       repl.config.permission_mode == DOVRIK_PERMISSION_MODE_ALLOW,
                   (line + std::string(" changes nothing, passes the hook, and ends")).c_str());
  }
  dovrik_test_repl_t repl({write, {.text = "done"}});
  // Sets the flag directly, without /review, so that "/review on" finds the mode already active.
  repl.state.session->review_mode = true;
  unlink("n");
  std::string printed = repl.run("/review on");
  printed += repl.run("/review off");
  repl.run("do it");
  dovrik_test_ok(has(printed, "already on") && has(printed, "OFF") && access("n", F_OK) == 0,
                 "/review off also ends the review of the command line");
}

void test_agents() {
  // The description carries an escape sequence between a and b, and the list must show "ab".
  dovrik_test_write_file(
      ".dovrik/agents/tiny.md",
      "---\ndescription: a\x1b[2Jb\nmodel: gpt-4\nhidden: true\n---\n=== RULES ===");
  dovrik_test_repl_t repl;
  dovrik_test_ok(!has(repl.run("/agent-list"), "tiny") &&
                     has(repl.run("/agent-list x --include-hidden"), "ab [hidden]") &&
                     has(repl.run("/agent-show tiny"), "Tools whitelist: (default read-only)"),
                 "hidden agents are listed on request, without their escapes");
  // Adds about 30030 tokens, so that applying the agent's smaller window to this conversation
  // would show as a compaction.
  for (int i = 0; i < 3; i++) talk(&repl);
  // All the tools that read would not fit into that model's window.
  dovrik_test_write_file(".dovrik/agents/tiny.md",
                         "---\nmodel: gpt-4\ntools: read_file\n---\n=== RULES ===");
  repl.run("/agent-run tiny hello");
  const dovrik_context_t* context = repl.session->context;
  // The listing commands send nothing, so request 0 is the agent's own.
  dovrik_test_ok(dovrik_context_compaction_count(context) == 0 &&
                     dovrik_context_window(context) == 131072 &&
                     has(repl.server.requests().at(0), R"("model":"gpt-4")") &&
                     has(repl.server.requests().at(0), "___ RULES"),
                 "an agent's model answers, and its small window costs the conversation nothing");

  dovrik_subagent_store_save({"one", "", "", 0}, context);
  // 4294967296 is 2 to the 32nd and would turn into 0 if cut to 32 bits. The list comes after both
  // harmless purges to prove that the transcript outlived them; only "all" removes it.
  dovrik_test_ok(has(repl.run("/subagent-purge 4294967296"), "No transcripts pruned") &&
                     has(repl.run("/subagent-purge -3"), "Usage") &&
                     has(repl.run("/subagent-list"), "  - one\nTotal: 1") &&
                     has(repl.run("/subagent-purge all"), "Pruned 1"),
                 "transcripts go only when that is meant");
}

}  // namespace

int test_long_work_slash() {
  // 13 checks for compaction (8 of them table rows), 2 for the reports, 4 for the modes and 3 for
  // agents. The number has to follow when a check or a row is added.
  dovrik_test_plan(22);
  // Has to come before the tests, since test_modes lets the model call write_file.
  dovrik_tools_register_builtins();
  test_compact();
  test_context_report();
  test_modes();
  test_agents();
  return dovrik_test_done();
}

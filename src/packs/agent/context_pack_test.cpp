// context_compact and todo_write in running turns, and the files that come back after a compaction.
#include <cstring>
#include <iterator>

#include "agent/compact/file_snapshots.h"
#include "agent/harness_testing.h"
#include "packs/builtins.h"
#include "selftest/tap.h"
#include "tools/files/read_paths.h"
#include "tools/tool_testing.h"

namespace {

bool has(const std::string& text, std::string_view part) {
  return text.find(part) != text.npos;
}

// First a whole turn in which the model compacts its own conversation, then the snapshots taken
// directly from the context of that turn with a list of files made up here.
void test_modified_files() {
  std::vector<dovrik_model_reply_t> replies(2);
  // The four backticks in the content matter later: the fence around the restored text must be
  // longer, so five are expected.
  replies[0].calls = {{"write_file", R"({"file_path":"changed.txt","content":"a ```` b"})"}};
  // Forty files read twice make 80 calls in one reply, a long history for the compaction to
  // remove.
  for (int i = 0; i < 40; i++) {
    const std::string name = "f" + std::to_string(i);
    dovrik_test_write_file(name, "text");
    for (int again = 0; again < 2; again++)
      replies[1].calls.push_back({"read_file", R"({"file_path":")" + name + "\"}"});
  }
  // The compaction is the first of two calls in the same reply, so f0 is read when the
  // conversation has already been replaced.
  replies.push_back(
      {.calls = {{"context_compact", R"({"strategy":"placeholder","summary":"we read"})"},
                 {"read_file", R"({"file_path":"f0"})"}}});
  replies.push_back({.text = "done"});
  dovrik_test_turn_t turn(replies);
  turn.server.enforce_window(100000);
  turn.run("change a file");
  const std::string last = turn.server.requests().back();
  // Arguments of a call are JSON inside JSON, so f39 followed by an escaped quote would be one of
  // the old read calls. It must be gone, while the summary and the changed file are there.
  dovrik_test_ok(has(last, "we read") && has(last, "/changed.txt") && !has(last, "f39\\\"") &&
                     has(last, "context_compact success") && turn.server.refusals() == 0,
                 "the model compacts in mid-round; its summary gains the modified files");

  dovrik_context_t* context = turn.session->context;
  // Forgets the files of the turn, so that only those noted below count.
  dovrik_context_clear_files(context);
  dovrik_test_write_file(".netrc", "KEY=1");
  dovrik_test_write_file("denied.txt", "no");
  // The length is given because a plain literal would end at the zero byte, which is what makes
  // this file binary.
  dovrik_test_write_file("binary", std::string("a\0b", 3));
  dovrik_test_write_file("long.txt", std::string(60000, 'l'));
  for (const char* path : {"long.txt", ".netrc", "denied.txt", "binary", "missing"})
    dovrik_context_note_file(context, path, DOVRIK_NOTED_READ);
  // Noted last but expected first, since modified files go before those only read.
  dovrik_context_note_file(context, "changed.txt", DOVRIK_NOTED_MODIFIED);
  dovrik_perm_rule_t rule = {};
  strcpy(rule.tool, "read_file");
  strcpy(rule.pattern, "*denied.txt");
  rule.decision = DOVRIK_PERM_DECISION_DENY;
  turn.config.rules = &rule;
  turn.config.rule_count = 1;
  const auto snapshots = dovrik_snapshots_take(context, &turn.config, 5, 100000);
  // Of six noted files two remain: the changed one and the long one, which is cut and marked.
  dovrik_test_ok(snapshots.size() == 2 && snapshots[0].message.ends_with("a ```` b\n`````") &&
                     has(snapshots[1].message, "[dovrik-truncated"),
                 "only text that may be read is restored, modified first, fenced and marked");
  // grep succeeds when its input names read_file and the exclamation mark turns that into a
  // failure, so this hook refuses every read. What remains is long.txt, noted as read; changed.txt
  // was noted only as modified.
  turn.config.hook_pre = "! grep -q read_file";
  const auto guarded = dovrik_snapshots_take(context, &turn.config, 5, 100000);
  dovrik_test_ok(guarded.size() == 1 && has(guarded[0].path, "long.txt"),
                 "with a hook, only what it has let be read");
}

void test_restored_lines() {
  std::string text = "/* licence */\n";
  for (int i = 2; i <= 300; i++) text += i == 182 ? "\n" : "line " + std::to_string(i) + "\n";
  dovrik_test_write_file("source.c", text);
  dovrik_test_write_file("other.c", text);
  dovrik_test_turn_t turn(
      {{.calls = {{"read_file", R"({"file_path":"source.c"})"},
                  {"read_file", R"({"file_path":"other.c"})"}}},
       {.calls = {{"edit_file",
                   R"({"file_path":"source.c","old_string":"line 200","new_string":"new"})"}}},
       {.text = "done"}});
  turn.run("change a line");
  const auto snapshots =
      dovrik_snapshots_take_changes(turn.session->context, &turn.config, 5, 10000);
  dovrik_test_ok(snapshots.size() == 1 &&
                     has(snapshots[0].message, "/source.c, lines 182 to 218]\n```\n\nline 183\n") &&
                     has(snapshots[0].message, "\nline 199\nnew\nline 201\n"),
                 "after a summary the lines around a change are shown, not a licence");
}

void test_cut_readings() {
  std::string text;
  // 1000 lines of 10 bytes make 10000 bytes, too much for the window of 5000 tokens set below,
  // while short.c fits easily.
  for (int i = 0; i < 1000; i++) text += "some line\n";
  dovrik_test_write_file("long.c", text);
  dovrik_test_write_file("short.c", "a\n");
  dovrik_test_turn_t turn({{.calls = {{"read_file", R"({"file_path":"long.c"})"},
                                      {"read_file", R"({"file_path":"short.c"})"}}},
                           {.calls = {{"write_file", R"({"file_path":"long.c","content":"b"})"},
                                      {"write_file", R"({"file_path":"short.c","content":"b"})"}}},
                           {.text = "done"}});
  const char* tools[] = {"read_file", "write_file"};
  turn.config.whitelist = tools;
  turn.config.whitelist_count = std::size(tools);
  // Belongs to this test, which frees it after the last look at the turn.
  turn.config.read_paths = dovrik_read_paths_alloc();
  turn.api.context_tokens = 5000;
  turn.run("write them anew");
  // Both files were read and are then overwritten, but only one complaint is expected: the one
  // about long.c.
  dovrik_test_ok(dovrik_test_count_substr(turn.conversation().c_str(), "had not shown you") == 1,
                 "a file is not known whole when its text was too much for the window");
  dovrik_read_paths_free(turn.config.read_paths);
}

void test_answers() {
  // In the first case the item without content keeps its line and counts in the total of 3, but
  // not as pending. The last case expects a backslash and an n where the others have real
  // newlines, as the error text stands escaped in the conversation.
  const struct {
    const char *label, *tool, *arguments, *expected;
  } cases[] = {
      {"todo items keep their places", "todo_write",
       R"({"todos":[{"content":"A","status":"pending"},{"content":"","status":"pending"},)"
       R"({"content":"C","status":"completed"}]})",
       "3 total (1 pending, 0 in_progress, 1 done)\n\n[ ] A\n[ ] \n[x] C\n"},
      {"a dry run reports the size", "context_compact", R"({"dry_run":true})",
       "[context_compact dry-run]\n  messages: 2\n"},
      {"a fresh conversation has nothing to compact", "context_compact", "{}",
       "rc=-1400, strategy=auto]\\n  message: nothing to compact"},
  };
  for (const auto& c : cases) {
    // A new turn for each case, so that no conversation carries over.
    dovrik_test_turn_t turn({{.calls = {{c.tool, c.arguments}}}, {.text = "done"}});
    turn.run("hi");
    dovrik_test_ok(has(turn.conversation(), c.expected), c.label);
  }
  const dovrik_arena_scope_t arena;
  dovrik_tool_result_t result;
  // Without services the tool finds no context, and even a dry run fails. The approval is given in
  // advance so that the call gets as far as the handler.
  dovrik_tool_ctx_t ctx = {};
  ctx.perm.auto_approve = true;
  dovrik_test_tool_call(&result, "context_compact", R"({"dry_run":true})", arena, &ctx);
  dovrik_test_ok(result.is_error && has(result.content, "no active context found"),
                 "outside a turn there is no conversation");
}

}  // namespace

int test_context_pack() {
  // Three checks on modified files, one on restored lines, one on cut readings and four on
  // answers.
  dovrik_test_plan(9);
  dovrik_tools_register_builtins();
  test_modified_files();
  test_restored_lines();
  test_cut_readings();
  test_answers();
  return dovrik_test_done();
}

// The tools that answer from what the process knows or keeps: meta, environment, memory, watching.
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <ctime>
#include <string>

#include "base/arena.h"
#include "base/json.h"
#include "base/utf8.h"
#include "packs/builtins.h"
#include "platform/fswatch.h"
#include "selftest/tap.h"
#include "tools/files/read_paths.h"
#include "tools/permission/tool_paths.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_registry.h"
#include "tools/tool_testing.h"

namespace {

// One tool call and what its answer must hold. Both texts are looked up as substrings, so a case
// pins the telling part of an answer and leaves the rest free.
struct case_t {
  const char* tool;
  std::string arguments;
  const char* shows;  // behind a "!": the call fails
  // The default is a control byte that the expected answers do not contain. An empty string would
  // not do here: find() reports it at position 0, and each case without a text to hide would fail.
  const char* hides = "\1";
};

// The object is left open on purpose: a case appends further members and the closing brace. So
// note + "}" is already a whole argument for memory_delete, while the memory_write cases add their
// body first.
const std::string note = R"({"scope":"project","type":"user","name":"n")";

// In this order: the memory cases build on each other.
const case_t cases[] = {
    {"tool_info", R"({"name":"Read"})", "name: read_file\ngroup: read\nrisk: 0\nread_only: true"},
    {"tool_info", R"({"name":"now","format":"json"})", R"("parameters_schema":{"type":"object")"},
    {"tool_info", R"({"name":"nothing"})", "!no tool named 'nothing'"},
    {"tool_info", R"({"name":"read_file"})", "search_files (grep), file_meta", "{file_meta"},
    {"list_tools", "{}", R"({"name":"audio_speak",)", "dovrik-tool-result"},
    {"grep", "{}", "!did you mean: search_files"},
    {"git_checkout", R"({"branch":"x"})", "!call git_branch with op=switch"},
    {"list_tools", R"({"group":"edit"})", R"({"name":"write_file",)", R"("name":"read_file")"},
    {"list_tools", R"({"name_glob":"x\"y"})", R"({"matched":0,"group":"","name_glob":"x\"y"})"},
    {"list_tools", R"({"name_glob":"wide"})", R"(€...","read_only":false)"},
    {"session_status", "{}", R"("bytes_per_token":4,"used_pct":25,"rounds":0)"},
    {"session_status", "{}",
     R"("read_paths_count":1,"read_paths_sample":[{"path":"/a\"b","mtime":7}]})"},
    {"suggestion", R"({"type":"prompt","text":"try /help"})", "[suggestion: prompt] try /help"},
    {"repository_map", R"({"query":"probe"})", "sample.c:\n  1 function probe\n"},
    {"repository_map", R"({"query":"absent"})", "No symbols found."},
    {"read_env", R"({"names":["TZ","my_Key","MNEMONIC","NOT_SET"]})",
     "TZ=XXX+3:30\nmy_Key=[REDACTED]\nMNEMONIC=[REDACTED]\nNOT_SET=(unset)\n"},
    {"now", "{}", R"(-03:30","epoch_seconds":)"},
    {"now", "{}", R"("timezone":"local","utc_offset_minutes":-210})"},
    {"now", R"({"timezone":"utc"})", R"(Z","epoch_seconds":)"},

    {"write_file", R"({"file_path":".dovrik/memories","content":""})", "memories"},
    {"memory_search", R"({"query":"x"})", "[project: unavailable]\n(no memory matches)"},
    {"delete_file", R"({"file_path":".dovrik/memories"})", "Deleted"},
    {"memory_write", note + R"(,"body":"x","dry_run":true})",
     "would create [project/user] n (1 byte"},
    {"memory_read", "{}", "(no memories)"},
    {"memory_write", R"({"scope":"project","type":"user","name":"../x","body":""})", "!schema"},
    {"memory_write",
     note + R"(,"description":"hook","body":"One a.b\n)" + std::string(3000, '-') + R"( two"})",
     "Saved: [project/user] n"},
    {"memory_write", R"({"scope":"global","type":"feedback","name":"n","body":"one axb"})",
     "Saved"},
    {"memory_read", "{}", "[project/user] n — hook\n[global/feedback] n — (no description)\n"},
    {"memory_read", R"({"name":"n"})", "name: n\ntype: user\ndescription: hook\n\nOne"},
    {"memory_search", R"({"query":"A.B"})", "project/user/n:1: One a.b\n", "axb"},
    {"memory_search", R"({"query":"two"})", "- two\n"},
    {"memory_search", R"({"query":"^one a.b","regex":true,"max_results":1})",
     "global/feedback/n:1:", "project"},
    {"memory_search", R"({"query":"[open","regex":true})", "!invalid regex"},
    {"memory_search", R"({"query":"(O)ne a.\\1*","regex":true})", "project/user/n:1: One"},
    {"memory_delete", note + R"(,"dry_run":true})", "would unlink [project/user] n"},
    {"memory_delete", R"({"scope":"project","name":"n"})", "Deleted: [project/*] n"},
    {"memory_delete", note + "}", "!memory not found: project/user/n"},

    {"tool_info", R"({"name":"office:book"})", "name: office__book\n"},
    {"list_tools", R"({"name_glob":"office__*"})", R"("name":"office__book")"},

    {"watch_files", R"({"action":"subscribe","paths":["key.pem"]})", "!key.pem"},
    {"watch_files", R"({"action":"subscribe","paths":["sub","key.pem","./sub"]})",
     R"("added":2,"failed":1)"},
    {"watch_files", R"({"action":"unsubscribe","paths":["."]})", R"("removed":0)"},
    {"watch_files", R"({"action":"changes","token":-1})", "!must be >= 0"},
};

// Goes on from the state that the table of cases leaves behind: "sub" has been subscribed there,
// and the watch on "." was set up before the table ran. It must therefore run after the cases and
// with the same context.
void watches(dovrik_arena_t* arena, dovrik_tool_ctx_t* ctx) {
  dovrik_tool_result_t result;
  // Each call writes into the same result, so the text is copied out as a string before the next
  // call replaces it.
  const auto call = [&](const std::string& arguments) -> std::string {
    return dovrik_test_tool_call(&result, "watch_files", arguments.c_str(), arena, ctx)->content;
  };
  // The case that unsubscribes "." had to answer "removed":0, because that watch was not made by
  // the tool. That the removal succeeds here proves it was still there. It also takes the watch
  // away, so that "." no longer reports what happens under "sub".
  dovrik_test_ok(dovrik_fswatch_remove(ctx->fswatch, ".") == 0, "the hook's own watch has stayed");
  const std::string first = call(R"({"action":"changes"})");
  // Adding 7 skips the word token and the quote and colon behind it; atol then reads the digits
  // and stops at the first other character. The token is taken before the new file is written, so
  // the file counts as a change after it.
  const std::string changes = R"({"action":"changes","token":)" +
                              std::to_string(atol(&first[first.find("token") + 7])) + "}";
  dovrik_test_write_file("sub/new.txt", "");
  // npos is a static constant of the string class, so taking it from first says nothing about what
  // first holds.
  const bool seen =
      call(changes).find(R"(/sub/new.txt","kind":"created","is_dir":false})") != first.npos;
  call(R"({"action":"unsubscribe","paths":["sub"]})");
  dovrik_test_write_file("sub/late.txt", "");
  // The second query sends the same old token again. If the subscription still lived, late.txt
  // would lie behind that token and show up. When the first change was not seen, the second query
  // is not made at all.
  dovrik_test_ok(seen && call(changes).find("late.txt") == first.npos,
                 "changes are told until one unsubscribe ends them");
}

// Each row is one group rule, a call judged under it and the expected answer. An allow for "edit"
// settles a project memory with 0 but still asks for a global one. A rule for "memory" denies
// writing and reading alike, and its allow still leads to ASK for a write.
constexpr struct {
  const char *group, *tool, *scope;
  int decision, answer;
} memory_rules[] = {
    {"edit", "memory_write", "project", DOVRIK_PERM_DECISION_ALLOW, 0},
    // It gets into the prompts of all projects.
    {"edit", "memory_write", "global", DOVRIK_PERM_DECISION_ALLOW, ASK},
    {"edit", "memory_delete", "global", DOVRIK_PERM_DECISION_ALLOW, ASK},
    {"memory", "memory_write", "project", DOVRIK_PERM_DECISION_DENY, DENY},
    {"memory", "memory_read", "project", DOVRIK_PERM_DECISION_DENY, DENY},
    {"memory", "memory_write", "project", DOVRIK_PERM_DECISION_ALLOW, ASK},
};

// Each row gets a fresh context that holds a single rule and no auto_approve, so the answer comes
// from that rule and not from the settings of the other cases. The rule and the context that
// points to it live for the same round of the loop.
void judges_memories(dovrik_arena_t* arena) {
  for (const auto& c : memory_rules) {
    dovrik_perm_rule_t rule = {};
    strcpy(rule.tool, c.group);
    strcpy(rule.pattern, "*");
    rule.decision = c.decision;
    // With this set, the text copied into rule.tool is the name of a group, not of a tool.
    rule.is_group = true;
    dovrik_tool_ctx_t ctx = {};
    ctx.perm.rules = &rule;
    ctx.perm.rule_count = 1;
    dovrik_json_t* args = nullptr;
    dovrik_json_parse(std::string(R"({"type":"user","name":"n","scope":")") + c.scope + "\"}",
                      arena, &args);
    dovrik_test_ok(dovrik_tools_check_permission(dovrik_tools_find(c.tool), args, &ctx) == c.answer,
                   (std::string(c.tool) + " under a rule for " + c.group).c_str());
  }
}

}  // namespace

// Builds the surroundings that the table counts on (tools, environment, files, context), runs the
// table, then the two checks that need more than one call, and takes the registered tools and
// variables away again.
int test_meta_pack() {
  const dovrik_arena_scope_t arena;
  dovrik_tools_register_builtins();
  dovrik_tools_project_forget();
  // One byte and a hundred characters of three bytes each make 301 bytes. The leading "a" shifts
  // the characters to bytes 1, 4, 7 and so on, so a cut at a multiple of three would fall inside
  // one. The case for "wide" wants a whole character before the dots.
  std::string description = "a";
  for (int i = 0; i < 100; i++) description += "€";
  // Members that are not listed keep their defaults, which is why its case expects
  // "read_only":false. The definition points into description, which lives until this function
  // returns, after the tool has been unregistered.
  const dovrik_tool_def_t wide = {"wide", description.c_str(), "{}",
                                  dovrik_tools_find("now")->handler};
  dovrik_tools_register(&wide);
  // The same tool under a name with a colon and marked as served. The cases find it by
  // "office:book" but are shown "office__book".
  dovrik_tool_def_t served = wide;
  served.name = "office:book";
  served.is_mcp = true;
  dovrik_tools_register(&served);
  for (const char* name : {"my_Key", "MNEMONIC"}) setenv(name, "hunter2", 1);
  // In TZ a positive offset lies west of Greenwich, so this zone is 03:30 behind UTC: -(3 * 60 +
  // 30) gives the -210 minutes that the case for now expects. tzset makes the C library take up
  // the new value.
  setenv("TZ", "XXX+3:30", 1);
  tzset();
  dovrik_test_write_file("sample.c", "int probe(void) { return 0; }\n");
  dovrik_test_write_file("sub/old.txt", "");
  // watch_files refuses this file: named alone it makes the call fail, while beside "sub" it is
  // merely counted as failed.
  dovrik_test_write_file("key.pem", "");
  dovrik_tool_ctx_t ctx = {};
  ctx.perm.auto_approve = true;
  // With the estimate below, 50000 of 200000 tokens are the 25 percent that session_status has to
  // show.
  ctx.stats.budget = 200000;
  ctx.stats.token_estimate = 50000;
  ctx.read_paths = dovrik_read_paths_alloc();
  // The time is in nanoseconds and comes out as "mtime":7 in seconds. The quote in the path checks
  // that the answer escapes it.
  dovrik_read_paths_record(ctx.read_paths, "/a\"b", 7'000'000'000);
  ctx.fswatch = dovrik_fswatch_new(DOVRIK_FSWATCH_POLLING);
  dovrik_fswatch_add(ctx.fswatch, ".", 1);

  // The 2 stands for the checks in watches(); change it together with them.
  dovrik_test_plan(std::size(cases) + std::size(memory_rules) + 2);
  for (const case_t& c : cases) {
    dovrik_tool_result_t result;
    std::string text =
        dovrik_test_tool_call(&result, c.tool, c.arguments.c_str(), arena, &ctx)->content;
    // The flag also serves as a number below: added to the pointer it skips the "!", so "!schema"
    // looks for "schema" in a call that must fail.
    const bool fails = *c.shows == '!';
    dovrik_test_ok(result.is_error == fails && text.find(c.shows + fails) != text.npos &&
                       text.find(c.hides) == text.npos && dovrik_utf8_valid(text),
                   (c.tool + (" " + c.arguments.substr(0, 70))).c_str());
  }
  watches(arena, &ctx);
  judges_memories(arena);

  dovrik_fswatch_free(ctx.fswatch);
  dovrik_read_paths_free(ctx.read_paths);
  // Both definitions, and the description they point to, are locals of this function, so they have
  // to leave the registry before it returns.
  dovrik_tools_unregister("wide");
  dovrik_tools_unregister("office:book");
  // tzset follows the removal of TZ, or the C library would go on with the zone of this test.
  for (const char* name : {"my_Key", "MNEMONIC", "TZ"}) unsetenv(name);
  tzset();
  dovrik_tools_project_forget();
  return dovrik_test_done();
}

// needs: clangd
#include "packs/files/lsp_pack.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstring>

#include "base/arena.h"
#include "base/json.h"
#include "packs/builtins.h"
#include "platform/shim.h"
#include "servers/lsp/lsp_fixture_testing.h"
#include "servers/lsp/lsp_set.h"
#include "term/presenter.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_output.h"
#include "tools/tool_testing.h"

namespace {

// One fixture serves all the tests in turn, so files, rules and prepared replies carry over from
// one test to the next. `result` holds the outcome of the latest tool call.
struct fixture_t : dovrik_lsp_test_client_t {
  dovrik_arena_scope_t arena;
  dovrik_tool_ctx_t ctx = {};
  std::unique_ptr<dovrik_perm_table_t> rules = std::make_unique<dovrik_perm_table_t>();
  dovrik_tool_result_t result;

  // With auto_approve on, the tests aren't stopped by questions. The context borrows the rule
  // table, which `rules` owns.
  fixture_t() {
    dovrik_tools_register_builtins();
    dovrik_tools_project_forget();
    dovrik_lsp_tools_register();
    ctx.perm.auto_approve = true;
    ctx.perm.session_rules = rules.get();
  }
  // The lambda captures nothing, so it can be passed as the plain function pointer that foreach
  // takes.
  ~fixture_t() {
    dovrik_lsp_tools_foreach([](auto* def, void*) { dovrik_tools_unregister(def->name); }, nullptr);
    dovrik_tools_project_forget();
  }

  // Runs the tool and looks for `words` anywhere in its output. The result is overwritten each
  // time, so checks on f.result must follow the call they belong to. Empty words always match,
  // which runs a tool just for its effect.
  bool says(const char* tool, const std::string& args, const std::string& words) {
    dovrik_test_tool_call(&result, tool, args.c_str(), arena, &ctx);
    if (strstr(result.content, words.c_str())) return true;
    printf("# %s: %s\n", tool, result.content);
    return false;
  }
};

// The closing brace is left off so that a test can add members, such as dry_run, before it closes
// the object.
constexpr const char* rename_args = R"({"path":"a.fake","line":0,"character":0,"new_name":"y")";

void test_writing(fixture_t& f) {
  // Resets both files to "x" and prepares a rename that covers both. The new texts differ in
  // length, "y" and "yy", so that a mix-up of the files would show.
  const auto renames_in = [&](const char* other) {
    f.write("a.fake", "x");
    f.write(other, "x");
    f.reply("rename", R"({"changes":{)" + f.uri("a.fake") + ":" + f.edits(0, 1, "y") + "," +
                          f.uri(other) + ":" + f.edits(0, 1, "yy") + "}}");
  };
  const std::string args = rename_args + std::string("}");
  // a.fake by itself could be written, so "xx" proves that the refusal of the other file holds
  // back the whole rename.
  const auto is_refused = [&](const char* other) {
    renames_in(other);
    return f.says("lsp_rename", args, "(no files written)") && f.result.is_error &&
           f.read("a.fake") + f.read(other) == "xx";
  };
  dovrik_tools_perm_rule_add(f.rules.get(), "lsp_rename", "*/locked.fake", 1);
  dovrik_test_ok(is_refused("locked.fake"), "one file under a deny rule, and nothing is written");
  dovrik_test_ok(is_refused("../outside.fake"), "nor with one outside the project");
  dovrik_test_ok(is_refused(".git/hooks/pre-commit"), "nor with one that is asked about each time");

  // The dry run reports the sizes after the change: b.fake holds the one byte "x" but is listed
  // with 2, for "yy".
  renames_in("b.fake");
  dovrik_test_ok(f.says("lsp_rename", rename_args + std::string(R"(,"dry_run":true})"),
                        "[dry_run] lsp_rename: 'y' would rename across 2 file(s):\n  " + f.folder +
                            "a.fake (1 bytes)\n  " + f.folder + "b.fake (2 bytes)\n") &&
                     f.read("a.fake") == "x",
                 "a dry run lists the files");
  // Uses the reply prepared for the dry run. "yyy" is "y" from a.fake and "yy" from b.fake, and
  // `changed->next` shows that more than one file is reported. a.fake stays "y", which
  // test_approval counts on.
  dovrik_test_ok(f.says("lsp_rename", args, "renamed to 'y' across 2 file(s)") &&
                     f.read("a.fake") + f.read("b.fake") == "yyy" && f.result.changed &&
                     f.result.changed->next && f.result.display_preview,
                 "a rename writes every file and reports it as changed");
  dovrik_test_ok(f.says("lsp_format", R"({"path":"a.fake"})", "already formatted (no changes)"),
                 "formatting that changes nothing says so");
}

// Each rename changes other files, so that an answer for the session would make this one fail.
void test_single_answer(fixture_t& f) {
  const dovrik_test_quiet_t quiet;
  // The answer "s" must not be accepted here; the rename is expected to end as denied.
  dovrik_test_write_file("answer", "s\n");
  // The real standard input is kept in `input` so that it can be put back at the end.
  const dovrik_fd_t input(dup(0)), answer(open("answer", O_RDONLY | O_CLOEXEC));
  dup2(answer.get(), 0);
  setenv("DOVRIK_NO_PICKER", "1", 1);
  // Both settings are needed for a question to be asked. They are restored below, as later tests
  // share the context.
  f.ctx.perm.auto_approve = false;
  f.ctx.interactive = 1;
  dovrik_test_ok(f.says("lsp_rename", rename_args + std::string("}"), "user denied"),
                 "a rename is allowed once or not at all");
  f.ctx.interactive = 0;
  f.ctx.perm.auto_approve = true;
  unsetenv("DOVRIK_NO_PICKER");
  dup2(input.get(), 0);
  // The end-of-file mark belongs to the stdio stream, not to the descriptor, and would outlast the
  // exchange by dup2.
  clearerr(stdin);
}

void test_approval(fixture_t& f) {
  std::string shown;
  dovrik_presenter_t presenter = {};
  presenter.user = &shown;
  presenter.tool_line = [](const char* line, size_t size, int, void* out) {
    static_cast<std::string*>(out)->append(line, size).append("\n");
  };
  // A copy, so that the pointer to the local presenter doesn't stay behind in the shared context.
  dovrik_tool_ctx_t asking = f.ctx;
  asking.presenter = &presenter;
  const std::string text = rename_args + std::string("}");
  dovrik_json_t* args = nullptr;
  dovrik_json_parse(text, f.arena, &args);
  const std::string in_a = f.uri("a.fake") + ":" + f.edits(0, 1, "z");
  // The preview sees a rename of a.fake alone. The reply is then replaced by one that covers
  // b.fake too, and the call with the same arguments must refuse it, leaving a.fake at "y".
  f.reply("rename", R"({"changes":{)" + in_a + "}}");
  dovrik_tools_find("lsp_rename")->preview(args, f.arena, &asking);
  f.reply("rename",
          R"({"changes":{)" + in_a + "," + f.uri("b.fake") + ":" + f.edits(0, 1, "z") + "}}");
  dovrik_test_ok(
      shown.find("1 file(s):\n  " + f.folder + "a.fake (1 bytes)\nThe old name is 'y' at " +
                 f.folder + "a.fake, line 1 counted from 1.\nLeft with the old name below " +
                 f.folder.substr(0, f.folder.size() - 1) + ": ") != shown.npos &&
          f.says("lsp_rename", text, "not in the approved summary") && f.read("a.fake") == "y",
      "the question shows the old name and the files, and holds for no others");
  dovrik_test_ok(
      f.says("lsp_rename", R"({"path":"a.fake","line":1,"character":0,"new_name":"z"})",
             "no name stands at line 1, character 0. Here lines") &&
          f.says("lsp_references", R"({"path":"a.fake","line":0,"character":0})",
                 "['y' at " + f.folder + "a.fake, line 1 counted from 1.]\n[The server") &&
          f.says("lsp_diagnostics", R"({"path":"."})", "is a folder"),
      "a place without a name is refused, and an answer names what it is about");
}

// Has to run before the other tests of the tools, since it expects that no server instance exists
// yet.
void test_map_starts_no_server(fixture_t& f) {
  dovrik_test_ok(f.says("repository_map", R"({"query":"absent"})", "No symbols found") &&
                     dovrik_lsp_set().instances.empty(),
                 "the repository map starts no server");
  // The file must be there before the query, so that there is something for the server to open.
  f.write("first.fake", "x");
  dovrik_test_ok(f.says("lsp_workspace_symbol", R"({"query":"absent"})", "there may be more") &&
                     f.log().find("didOpen") != std::string::npos,
                 "a server sees a file of the project before it is asked for symbols");
}

// The map's own scanner sees no definition in this file.
void test_map(fixture_t& f) {
  f.write("made.c", "DECLARE(it)\n");
  f.reply("symbol", R"([{"name":"made_by_macro","kind":12,"location":{"uri":)" + f.uri("made.c") +
                        R"(,"range":)" + f.range(0, 1) + "}}]");
  // Drops what was logged before, so that the check below sees the requests of this call.
  f.log();
  // The log must hold a query for made_by_macro by itself, so sending the three words as one
  // string would fail.
  dovrik_test_ok(
      f.says("repository_map", R"({"query":"a 9 made_by_macro"})", "function made_by_macro") &&
          f.log().find(R"({"query":"made_by_macro"})") != std::string::npos,
      "the repository map has the server's symbols");
}

void test_reading(fixture_t& f) {
  const std::string home = getenv("HOME") + std::string("/.ssh/id.fake");
  dovrik_test_write_file(home, "secret");
  f.log();
  // The readable a.fake comes first in the list, yet the log stays empty: the paths are checked
  // before a server is asked about one of them.
  dovrik_test_ok(f.says("lsp_diagnostics", R"({"path":"~/.ssh/id.fake"})", "PERMISSION_DENIED") &&
                     f.says("lsp_workspace_diagnostics", R"({"paths":["a.fake","~/.ssh/id.fake"]})",
                            "PERMISSION_DENIED") &&
                     f.log().empty(),
                 "what may not be read goes to no server");
  // `uri` must come with its quotes, as f.uri gives it; that is why the one made by
  // dovrik_lsp_uri_of is quoted by hand below.
  const auto symbol = [&](const std::string& uri, const char* name) {
    return R"({"name":")" + (name + (R"(","location":{"uri":)" + uri)) + R"(,"range":)" +
           f.range(0, 1) + "}}";
  };
  // The unreadable symbol comes first. If the cap of 1 were applied before the filter, no row
  // would be left instead of "one".
  f.reply("symbol", "[" + symbol('"' + dovrik_lsp_uri_of(home) + '"', "key") + "," +
                        symbol(f.uri("a.fake"), "one") + "," + symbol(f.uri("a.fake"), "two") +
                        "]");
  dovrik_test_ok(f.says("lsp_workspace_symbol", R"({"query":"q","max_results":1})",
                        "rows=1\n" + f.folder + "a.fake\t1\t1\t0\tone\n\n[dovrik-truncated") &&
                     f.says("lsp_workspace_symbol", R"({"query":"q","max_results":2})", "two\n") &&
                     !f.result.truncated,
                 "its symbols stay out, and rows beyond the cap are marked");
}

void test_clangd(fixture_t& f) {
  // The names stand apart from the checks so that without clangd the same five tests are reported
  // as skipped and the planned number still holds.
  constexpr const char* names[] = {
      "clangd renames behind an emoji, and without an index in all files, in a known header, too",
      "of two programs one is renamed, and what still has the old name is told",
      "clangd reports an error and fixes it",
      "a name that is used in more files than clangd changes is renamed in its header",
      "a header of C++ stays one where a C file has the name, too"};
  if (!dovrik_tools_command_on_path("clangd")) {
    for (const char* name : names) dovrik_test_skip(name, "clangd is not installed");
    return;
  }
  f.write("m.h", "int add(int a);\n");
  f.write("own.c", "static int add;\n");
  f.write("node_modules/dep.c", "#include \"../m.h\"\nint g(void) { return add(1); }\n");
  f.write("n.c", "#include \"m.h\"\nint add(int a) { return a; }\n");
  // The column is in UTF-8 bytes: é takes 2 and the emoji 4, so `add` starts at 34. Counted in
  // UTF-16 units it would be 31.
  f.write("m.c", "#include \"m.h\"\nint f(void) { /* é😀 */ return add(1); }\n");
  // The three files are m.h, n.c and m.c. own.c has a static `add` of its own, so it is left alone
  // and named as still having the old name.
  dovrik_test_ok(
      f.says("lsp_hover", R"({"path":"m.h","line":0,"character":4})", "add") &&
          f.says("lsp_rename", R"({"path":"m.c","line":1,"character":34,"new_name":"sum"})",
                 "3 file(s)") &&
          strstr(f.result.content, ": 1 file(s). Edit") && strstr(f.result.content, "own.c\n") &&
          f.read("m.h") == "int sum(int a);\n" &&
          f.read("m.c").ends_with("/* é😀 */ return sum(1); }\n"),
      names[0]);
  f.write("one.c", "void begin(void) {}  // begin\n");
  f.write("two.c", "void begin(void) {}\n");
  f.write("page.html", "<body onload='begin()'>\n");
  f.write("guide.md", "Call begin first.\n");
  // Run for its effect alone: both files go to the server before the rename.
  f.says("lsp_workspace_diagnostics", R"({"paths":["one.c","two.c"]})", "");
  f.write("dep/.git/HEAD", "");
  f.write("dep/d.h", "int sum(int a);\n");
  f.write("dep/d.c", "#include \"d.h\"\nint g(void) { return sum(1); }\n");
  // Four files still have "begin": two.c with its own function, one.c in its comment, page.html
  // and guide.md. The rename inside dep changes d.h and d.c but not m.h, which has declared a
  // `sum` since the first test.
  dovrik_test_ok(
      f.says("lsp_rename", R"({"path":"one.c","line":0,"character":5,"new_name":"go"})",
             "across 1 file(s)") &&
          strstr(f.result.content, ": 4 file(s). Edit") && strstr(f.result.content, "two.c\n  ") &&
          strstr(f.result.content, ("one.c\n  " + f.folder + "guide.md\n").c_str()) &&
          f.read("two.c") == "void begin(void) {}\n" &&
          f.says("lsp_rename", R"({"path":"dep/d.c","line":1,"character":21,"new_name":"plus"})",
                 "across 2 file(s)") &&
          f.read("m.h") == "int sum(int a);\n",
      names[1]);
  f.write("m.c", "int f(void) { return 1 }\n");
  // Character 22 is just behind the 1. The diagnostic says column 24, counted from 1, which is the
  // closing brace.
  const std::string at = R"({"path":"m.c","line":0,"character":22)";
  dovrik_test_ok(f.says("lsp_diagnostics", R"({"path":"m.c"})", "error:1:24: Expected ';'") &&
                     f.says("lsp_code_actions", at + "}", "quickfix\tinsert ';'\n") &&
                     f.says("lsp_apply_code_action", at + R"(,"title":"insert ';'"})", "applied") &&
                     f.says("lsp_diagnostics", R"({"path":"m.c"})", "(no diagnostics)"),
                 names[2]);
  f.write("wide.h", "int wide(void);\n");
  for (int i = 0; i < 60; i++)
    f.write("w" + std::to_string(i) + ".c",
            "#include \"wide.h\"\nint f(void) { return wide(); }\n");
  dovrik_test_ok(f.says("lsp_rename", R"({"path":"w0.c","line":1,"character":21,"new_name":"w"})",
                        "renamed to 'w'") &&
                     f.read("wide.h") == "int w(void);\n",
                 names[3]);
  f.write("box.h", "class box { public: int start(); };\n");
  f.write("box.cpp", "#include \"box.h\"\nint box::start() { return 1; }\n");
  f.write("other.c", "static int start;\n");
  // The static `start` in other.c is renamed first, alone. The method, at character 9 behind "int
  // box::", must then still be found in box.h as C++.
  dovrik_test_ok(
      f.says("lsp_rename", R"({"path":"other.c","line":0,"character":11,"new_name":"on"})",
             "across 1 file(s)") &&
          f.says("lsp_rename", R"({"path":"box.cpp","line":1,"character":9,"new_name":"go"})",
                 "across 2 file(s)") &&
          f.read("box.h") == "class box { public: int go(); };\n",
      names[4]);
}

}  // namespace

int test_lsp_pack() {
  // The plan counts one check here and nineteen in the tests below, five of them in test_clangd
  // whether run or skipped.
  dovrik_test_plan(20);
  // The folder's name has a plus, a space and a letter beyond ASCII, so the paths in the tests go
  // through the escaping of URIs. The fixture is made after the change of folder.
  if (!dovrik_test_write_file("c++ é/x", "") || chdir("c++ é") != 0) return 1;
  fixture_t f;
  std::string mismatches;
  // Collects the name of a tool that the registry doesn't map to this very definition, or else
  // what dovrik_test_touches_mismatch reports; an empty string means that all agree.
  dovrik_lsp_tools_foreach(
      [](const dovrik_tool_def_t* def, void* out) {
        *static_cast<std::string*>(out) +=
            dovrik_tools_find(def->name) == def ? dovrik_test_touches_mismatch(def) : def->name;
      },
      &mismatches);
  dovrik_test_ok(mismatches.empty(), "all tools register and declare their paths");
  test_map_starts_no_server(f);
  test_writing(f);
  test_approval(f);
  test_single_answer(f);
  test_reading(f);
  test_map(f);
  test_clangd(f);
  return dovrik_test_done();
}

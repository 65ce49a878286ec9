// The client against the scripted server.
#include "servers/lsp/lsp.h"

#include <algorithm>
#include <atomic>

#include "platform/teamwork.h"
#include "servers/lsp/lsp_edits.h"
#include "servers/lsp/lsp_fixture_testing.h"
#include "servers/lsp/lsp_queries.h"
#include "servers/lsp/lsp_set.h"

namespace {

using client_t = dovrik_lsp_test_client_t;

bool has(const std::string& text, std::string_view words) {
  return text.find(words) != text.npos;
}

// A failure gets its own prefix, so that a check for "(no diagnostics)" can't pass because the
// request went wrong.
std::string diagnostics(const std::string& path, const char* filter = nullptr) {
  dovrik_lsp_answer_t answer;
  return dovrik_lsp_diagnostics(path.c_str(), filter, &answer) ? "failed: " + answer.error
                                                               : answer.text;
}

void test_diagnostics() {
  const client_t c;
  // Columns from the server count UTF-16 units: é is one and the emoji two, so BAD starts at 3. In
  // bytes they are 2 and 4, so it starts at 6, which is shown as column 7. The escape sequence in
  // the message has to vanish, and a missing severity becomes info.
  c.write("diagnostics", R"([{"range":)" + c.range(3, 6) +
                             R"(,"severity":1,"message":"b\u001b[2Jad"},)" + R"({"range":)" +
                             c.range(0, 1) + R"(,"message":"odd"}])");
  const std::string a = c.write("c++ é/a.fake", "é😀BAD"), b = c.write("b.fake", "");
  const std::string rows = "error:1:7: bad\ninfo:1:1: odd\n";
  dovrik_test_ok(diagnostics(a) == rows && diagnostics(a, "error") == "error:1:7: bad\n",
                 "diagnostics have byte columns and pass the filter");
  // Both requests above are in this log, so one notification means that the second request sent
  // nothing. Reading the log also empties it: each later look sees only what came since the one
  // before.
  dovrik_test_ok(dovrik_test_count_substr(c.log().c_str(), "textDocument/did") == 1,
                 "an unchanged document is sent once");
  c.write("c++ é/a.fake", "é😀FIX");
  dovrik_test_ok(diagnostics(a) == "(no diagnostics)" && has(c.log(), "didChange"),
                 "a change on disk is sent, and a report on the earlier text does not count");
  dovrik_test_ok(diagnostics(c.write("bare.fake", "é😀BAD BARE")) == rows,
                 "a report without version is one on the first text");
  const std::string header = c.write("header.fake", "new");
  diagnostics(a);
  const std::string log = c.log();
  // The quote after didChange keeps the search from matching didChangeWatchedFiles. The text "new"
  // must be absent, because the other file is only named and its content not sent.
  dovrik_test_ok(has(log, "header.fake") && !has(log, "new") &&
                     log.find("didChange\"") < log.find("didClose") && has(log, "didOpen"),
                 "a document is judged again when another file has changed, which is only named");
  // Opens the header first, since only an open document can be closed. The deletion is noticed
  // during the next request, although that is about another file.
  diagnostics(header);
  unlink(header.c_str());
  dovrik_test_ok(diagnostics(b) == "(no diagnostics)" && has(c.log(), "didClose"),
                 "a deleted document is closed");

  // b.fake is clean and so does not appear, which makes the missing none.fake the first heading.
  // With a cap of 3, x.fake keeps both its rows and y.fake is not even named.
  const std::string paths[] = {b, c.folder + "none.fake", c.write("x.fake", "é😀BAD"),
                               c.write("y.fake", "BAD")};
  dovrik_lsp_answer_t all;
  dovrik_lsp_workspace_diagnostics(paths, "all", 3, &all);
  dovrik_test_ok(all.text.starts_with("=== " + paths[1] + " ===\n(lsp error rc=-1371)") &&
                     has(all.text, "x.fake ===\n" + rows + "\n[dovrik-truncated") &&
                     !has(all.text, "y.fake"),
                 "of several files the clean ones are left out, and the cap falls between files");
  c.log();
  // Five documents are still open here: a, b, bare, x and y. Another 256 make 261, so five
  // closings leave 256 open.
  for (int i = 0; i < 256; i++) diagnostics(c.write("many/" + std::to_string(i) + ".fake", ""));
  dovrik_test_ok(dovrik_test_count_substr(c.log().c_str(), "didClose") == 5,
                 "the oldest documents make room");
}

void test_pulling() {
  const client_t c;
  // Has to be in place before the first request, which starts the server. With utf-8 agreed on,
  // positions are bytes already: é takes two, so character 2 becomes column 3 without conversion.
  c.reply("initialize", R"({"capabilities":{"positionEncoding":"utf-8","diagnosticProvider":{}}})");
  c.reply("diagnostic",
          R"({"items":[{"range":)" + c.range(2, 3) + R"(,"severity":2,"message":"m"}]})");
  const std::string a = c.write("pull.fake", "éa");
  const bool pulled = diagnostics(a) == "warning:1:3: m\n";
  dovrik_lsp_answer_t answer;
  dovrik_test_ok(dovrik_lsp_references({a.c_str()}, &answer) == 0 && answer.incomplete,
                 "of a server that tells nothing by itself, an answer may be incomplete");
  // The code is JSON-RPC's "method not found": the server offers pulling but can't do it. The text
  // changes as well, so that the earlier warning can't serve as the answer, and the client has to
  // fall back on what the server publishes.
  c.write("reply.diagnostic", R"("error":{"code":-32601})");
  c.write("pull.fake", "éab");
  dovrik_test_ok(pulled && diagnostics(a) == "(no diagnostics)",
                 "diagnostics are pulled where that is offered and works");
  // The scripted reply is a file, removed so that a server started later does not announce these
  // capabilities.
  unlink("reply.initialize");
}

// What changes below the folders that the server was told of.
void test_projects() {
  const client_t c;
  const dovrik_lsp_user_def_t fake = {"many", c.program, ".many", "project.many",
                                      "selftest,--mock-server,--lsp-mode"};
  dovrik_lsp_register_user(&fake);
  // The protocol allows a string here as well as true; both mean that the server wants to hear of
  // added and removed folders.
  c.reply("initialize",
          R"({"capabilities":{"workspace":{"workspaceFolders":{"changeNotifications":"id"}}}})");
  // The old.many files must exist before the server hears of their folders; otherwise they would
  // later be reported as new. two/sub has no marker, so its files belong to the project two.
  for (const char* name :
       {"one/project.many", "two/project.many", "one/old.many", "two/sub/old.many"})
    c.write(name, "");
  const std::string first = c.write("one/a.many", ""), second = c.write("two/sub/a.many", "");
  diagnostics(first);
  const std::string start = c.log();
  diagnostics(second);
  const std::string next = c.log();
  // This comparison also proves that the folder was announced: were it not found, find would
  // return npos, which is less than nothing.
  dovrik_test_ok(has(start, R"("rootUri":)" + c.uri("one")) && !has(start, "/two") &&
                     next.find(R"("added":[{"uri":)" + c.uri("two")) < next.find("didOpen"),
                 "a server is told of a second project before it sees a file of it");
  const bool silent = !has(next, "WatchedFiles");
  // One file is created, one changed and one deleted, which the protocol numbers 1, 2 and 3.
  // one/a.many is open, so its change must not add a fourth entry.
  c.write("two/sub/new.many", "x");
  c.write("one/old.many", "x");
  unlink("two/sub/old.many");
  c.write("one/a.many", "x");
  diagnostics(second);
  const std::string told = c.log();
  const auto change = [&](const char* name, char type) {
    return R"({"uri":)" + c.uri(name) + R"(,"type":)" + type + "}";
  };
  dovrik_test_ok(silent && has(told, change("two/sub/new.many", '1')) &&
                     has(told, change("one/old.many", '2')) &&
                     has(told, change("two/sub/old.many", '3')) &&
                     dovrik_test_count_substr(told.c_str(), R"("type":)") == 3,
                 "files that are new, changed and gone are named, those that are open are not");
  c.write(".git/HEAD", "");
  // The renamed word is x, the whole text of one/a.many, and two/sub/new.many holds it too. That
  // file lies in another project, so it must be listed as left alone, and exactly once.
  const auto finds_others = [&] {
    dovrik_lsp_edits_t edits;
    dovrik_lsp_rename({first.c_str()}, "y", &edits);
    return edits.repository + "/" == c.folder &&
           std::count(edits.left_alone.begin(), edits.left_alone.end(),
                      c.folder + "two/sub/new.many") == 1;
  };
  const bool in_repository = finds_others();
  // A .git file in place of a folder makes one a submodule. The search must still start from the
  // repository around it, not stop at the submodule's own top.
  c.write("one/.git", "gitdir: ../.git/modules/one");
  c.write(".gitmodules", "[submodule \"one\"]\n\tpath = one\n");
  dovrik_test_ok(in_repository && finds_others(),
                 "an old name is looked for in the repository's other projects and around a "
                 "submodule, too");
  unlink("reply.initialize");
}

// Puts the scripted server first on PATH under another's name.
class pretence_t {
 public:
  // path_ is initialised before this body runs, so it holds the PATH from before the change. The
  // script uses exec so that the server replaces the shell and the client deals with its process
  // directly.
  pretence_t(const client_t& c, const char* name) {
    const std::string command =
        c.write("bin/" + std::string(name), "#!/bin/sh\nexec '" + std::string(c.program) +
                                                "' selftest --mock-server --lsp-mode\n");
    chmod(command.c_str(), 0755);
    setenv("PATH", (c.folder + "bin:" + path_).c_str(), 1);
  }
  ~pretence_t() { setenv("PATH", path_.c_str(), 1); }

 private:
  const std::string path_ = getenv("PATH");
};

void test_new_file() {
  const client_t c;
  const pretence_t typescript(c, "typescript-language-server");
  const std::string a = c.write("a.ts", "x");
  const auto is_incomplete = [&a](auto ask) {
    dovrik_lsp_answer_t answer;
    return ask({a.c_str()}, &answer) == 0 && answer.incomplete;
  };
  is_incomplete(dovrik_lsp_definition);  // starts the server
  // Written after the server has started, so its list of files may lack it. That matters for
  // references, which have to cover the whole project, but not for a definition.
  c.write("b.ts", "x");
  dovrik_test_ok(is_incomplete(dovrik_lsp_references) && !is_incomplete(dovrik_lsp_definition),
                 "that of TypeScript may miss a file that has just been written");
}

void test_old_index() {
  const client_t c;
  const pretence_t clangd(c, "clangd");
  c.write("compile_commands.json", "[]");
  const std::string a = c.write("a.c", "x");
  const auto is_whole = [&a] {
    dovrik_lsp_answer_t answer;
    return dovrik_lsp_references({a.c_str()}, &answer) == 0 && !answer.gap;
  };
  const auto was_opened = [&c](const char* name) {
    return has(c.log(), R"(didOpen","params":{"textDocument":{"uri":)" + c.uri(name));
  };
  // Builds a list of 600 entries, and its first 200 characters with a bracket make one of 100. The
  // entries are no locations: only the length counts, as a list that long may have been cut short
  // by the server.
  std::string many = "[0";
  for (int i = 1; i < 600; i++) many += ",0";
  c.reply("references", many + "]");
  c.reply("symbol", many.substr(0, 200) + "]");
  dovrik_lsp_answer_t symbols;
  const bool tells_limit = !is_whole() &&  // starts the server, too
                           dovrik_lsp_workspace_symbol("x", &symbols) == 0 && symbols.gap;
  c.reply("references", "[]");
  c.write("b.c", "x");
  // The order matters: the request has to come first, as it is what makes the client open b.c, and
  // was_opened then empties the log for the check on c0.c.
  const bool learns = is_whole() && was_opened("b.c");
  // That many new files are not opened one by one; the answer reports a gap instead.
  for (int i = 0; i < 21; i++) c.write("c" + std::to_string(i) + ".c", "x");
  dovrik_test_ok(tells_limit && learns && !is_whole() && !was_opened("c0.c"),
                 "clangd is shown what has changed since its start, or the answer tells of a gap");
}

void test_queries() {
  const client_t c;
  const std::string a = c.write("a.fake", "é😀ab"), other = c.write("other.fake", "😀x");
  dovrik_lsp_answer_t answer;
  const std::string third = c.write("third.fake", "ééx");
  // A link has its place in targetSelectionRange, a plain location in range; the reply mixes both
  // with a 7, which is skipped. The repeated link stays in the answer.
  const std::string link = R"({"targetUri":)" + c.uri("other.fake") +
                           R"(,"targetSelectionRange":)" + c.range(2, 3) + "}";
  c.reply("definition", "[7," + link + R"(,{"uri":)" + c.uri("third.fake") + R"(,"range":)" +
                            c.range(1, 2) + "}," + link + "]");
  // Byte 7 is the b: é, the emoji and a take 2, 4 and 1 bytes but 1, 2 and 1 UTF-16 units, so
  // character 4 is sent.
  dovrik_lsp_definition({a.c_str(), 0, 7}, &answer);
  dovrik_test_ok(answer.text == other + ":1:5\n" + third + ":1:3\n" + other + ":1:5\n" &&
                     has(c.log(), R"({"line":0,"character":4})"),
                 "columns are converted both ways, also in files that are not open");
  c.reply("hover", R"({"contents":["one",{"value":"two"}]})");
  std::atomic<int> right = 0;
  // Each thread has its own answer, and only the count is shared, hence the atomic.
  dovrik_side_by_side(4, [&](size_t) {
    dovrik_lsp_answer_t own;
    right += dovrik_lsp_hover({a.c_str()}, &own) == 0 && own.text == "one\ntwo\n";
  });
  dovrik_test_ok(right == 4, "threads take turns");
  // The outer symbol has only a range, which then gives its place; the inner one has no kind,
  // which becomes 0. The line break in its name turns into a space, as it would split the row.
  c.reply("documentSymbol", R"([{"name":"A","kind":5,"range":)" + c.range(0, 5) +
                                R"(,"children":[{"name":"b\nc","selectionRange":)" + c.range(3, 4) +
                                "}]}]");
  dovrik_lsp_document_symbols(a.c_str(), &answer);
  dovrik_test_ok(answer.text == a + "\t1\t1\t5\tA\n" + a + "\t1\t7\t0\tb c\n",
                 "a tree of symbols becomes rows");
  c.reply("symbol", R"([{"name":"x","kind":12,"location":{"uri":)" + c.uri("other.fake") +
                        R"(,"range":)" + c.range(2, 3) + "}}]");
  dovrik_lsp_workspace_symbol("x", &answer);
  dovrik_test_ok(answer.text == other + "\t1\t5\t12\tx\n", "the running server finds symbols");
  // The data field is the server's own and has to come back unchanged with the item in the next
  // request.
  c.reply("prepareCallHierarchy", R"([{"name":"f","data":"own"}])");
  c.write("reply.outgoingCalls", R"("error":{"code":-32601,"message":"not here"})");
  dovrik_test_ok(dovrik_lsp_call_hierarchy({a.c_str()}, false, &answer) == DOVRIK_ERR_LSP_SERVER &&
                     answer.error == "not here" &&
                     has(c.log(), R"({"item":{"name":"f","data":"own"}})"),
                 "items go back whole, and an error reply is an error");
}

void test_edits() {
  const client_t c;
  const std::string a = c.write("a.fake", "BAD x");
  c.write("b.fake", "😀x");
  const auto entry = [&](const char* name, const std::string& edits) {
    return R"({"textDocument":{"uri":)" + c.uri(name) + R"(},"edits":)" + edits + "}";
  };
  // Entries build on each other: the first turns the x at 2 into long, so the text ends at 6,
  // where the second adds er. The third repeats that edit under another spelling of the path and
  // must not add er again.
  c.reply("rename", R"({"documentChanges":[)" + entry("b.fake", c.edits(2, 3, "long")) + "," +
                        entry("b.fake", c.edits(6, 6, "er")) + "," +
                        entry("./b.fake", c.edits(6, 6, "er")) + "]}");
  dovrik_lsp_edits_t edits;
  c.log();
  dovrik_lsp_rename({a.c_str()}, "longer", &edits);
  dovrik_test_ok(edits.files.size() == 1 && edits.files[0].content == "😀longer",
                 "entries for one file apply in turn, but once whatever the file is called");
  const int asked = dovrik_test_count_substr(c.log().c_str(), "textDocument/rename");
  c.write("old.fake", "x");
  c.reply("rename", R"({"changes":{)" + c.uri("old.fake") + ":" + c.edits(0, 1, "y") + "}}");
  // With the start put at the largest time, old.fake counts as older than the server, so one
  // request is enough where the rename above took two. The instance exists because that rename
  // needed it.
  dovrik_lsp_set().instances[0]->started_ns = INT64_MAX;
  dovrik_lsp_rename({a.c_str()}, "y", &edits);
  dovrik_test_ok(asked == 2 && edits.files.size() == 1 && edits.files[0].content == "y" &&
                     dovrik_test_count_substr(c.log().c_str(), "textDocument/rename") == 1,
                 "the server is asked again when a file may have changed since it was read");
  c.reply("codeAction", R"([{"title":"lazy","data":4},{"title":"run","command":"c"},)"
                        R"({"title":"make","edit":{"documentChanges":[{"kind":"create"}]}}])");
  c.reply("resolve",
          R"({"edit":{"changes":{)" + c.uri("a.fake") + ":" + c.edits(0, 3, "ok") + "}}}");
  // Position 4 lies within 3 to 6, the range of the error scripted in test_diagnostics, but
  // outside 0 to 1, that of the one called odd. Only the error may go along with the request.
  dovrik_lsp_code_action_edits({a.c_str(), 0, 4}, "lazy", &edits);
  const std::string log = c.log();
  dovrik_test_ok(edits.files.size() == 1 && edits.files[0].content == "ok x" &&
                     has(log, R"({"title":"lazy","data":4})") && has(log, R"("severity":1)") &&
                     !has(log, "odd"),
                 "an action is asked for with the range's diagnostics and resolved whole");
  // An unknown title is no failure but gives no edits, and the result of the earlier action must
  // be gone from the same object.
  dovrik_test_ok(dovrik_lsp_code_action_edits({a.c_str()}, "run", &edits) != 0 &&
                     dovrik_lsp_code_action_edits({a.c_str()}, "make", &edits) != 0 &&
                     dovrik_lsp_code_action_edits({a.c_str()}, "other", &edits) == 0 &&
                     edits.files.empty(),
                 "commands and file operations are refused");
}

void test_bad_servers() {
  const client_t c;
  const dovrik_lsp_user_def_t missing = {"gone", "no-such-server", ".gone", nullptr, nullptr};
  dovrik_lsp_register_user(&missing);
  const std::string busy = c.write("busy.fake", "BUSY");
  diagnostics(busy);
  dovrik_test_ok(has(diagnostics(c.write("a.gone", "")), "'no-such-server' is not installed") &&
                     has(diagnostics(c.write("a.txt", "")), "no language server"),
                 "a file without a server goes to no other");
  dovrik_lsp_edits_t answer;
  const bool warned = dovrik_lsp_references({busy.c_str()}, &answer) == 0 && answer.incomplete;
  // Set only after the references request, so that the rename gives up on the busy server within
  // 120 ms instead of the usual wait.
  dovrik_lsp_set_timeout(120);
  dovrik_test_ok(
      warned && dovrik_lsp_rename({busy.c_str()}, "x", &answer) == DOVRIK_ERR_LSP_TIMEOUT,
      "of a busy server lists may be incomplete, and edits are refused");
  c.write("diagnostics", R"([{"range":)" + c.range(0, 1) + R"(,"message":"m"}])");
  const std::string paths[] = {c.write("mute.fake", "MUTE"), c.write("late.fake", "BAD"),
                               c.write("clean.fake", "")};
  dovrik_test_ok(has(diagnostics(paths[0]), "published no diagnostics"),
                 "silence is not a clean file");
  c.log();
  // The file that gets no report stands first and can use up the time. A report that has arrived
  // for late.fake still counts, whereas clean.fake must get an error, as it was never judged.
  dovrik_lsp_workspace_diagnostics(paths, "all", 0, &answer);
  dovrik_test_ok(has(answer.text, "late.fake ===\ninfo:1:1: m") &&
                     has(answer.text, "clean.fake ===\n(lsp error") && answer.incomplete &&
                     !has(c.log(), "typeDefinition"),
                 "what was told in time counts, and nothing is asked when no time is left");
  // The timeout holds for the whole process, so it goes back to its default before servers are
  // started again.
  dovrik_lsp_set_timeout(30000);
  const std::string fatal = c.write("die.fake", "DIE");
  // The first start and three restarts give four deaths; the fifth request is refused with another
  // message, which ends the loop. Deaths are counted per server, so busy.fake is refused as well.
  int deaths = 0;
  while (deaths < 9 && has(diagnostics(fatal), "exit status 9")) deaths++;
  dovrik_test_ok(deaths == 4 && has(diagnostics(busy), "keeps dying"),
                 "a dead server is started again three times");
}

}  // namespace

int test_lsp() {
  // Must equal the number of dovrik_test_ok calls in all the functions below.
  dovrik_test_plan(29);
  test_diagnostics();
  test_pulling();
  test_projects();
  test_new_file();
  test_old_index();
  test_queries();
  test_edits();
  test_bad_servers();
  return dovrik_test_done();
}

// The tools for the files of the working tree, driven the way a model drives them.
// needs: ripgrep
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>

#include "base/arena.h"
#include "base/json.h"
#include "packs/builtins.h"
#include "platform/file_lock.h"
#include "platform/thread.h"
#include "selftest/tap.h"
#include "term/presenter.h"
#include "tools/files/read_paths.h"
#include "tools/tool_output.h"
#include "tools/tool_registry.h"
#include "tools/tool_results.h"
#include "tools/tool_testing.h"

namespace {

// Taken from getcwd after the chdir, not from the name the folder was made under, so that symbolic
// links in that name are resolved. It has to be set before here() is used.
std::string folder;  // the working directory of the test

// "@" stands for the working directory, in arguments and expected texts.
std::string here(std::string text) {
  // The search goes on behind the inserted path, so an "@" in the folder's own name is not
  // replaced again.
  for (size_t at = 0; (at = text.find('@', at)) != text.npos; at += folder.size())
    text.replace(at, 1, folder);
  return text;
}

// Runs one tool and puts "ERROR " before the text of a failure, so that callers can test for
// success by text alone. Without a ctx the call is approved by itself and has no read_paths, which
// is why the tables can edit files that nobody has read.
std::string call(const char* tool, const std::string& args, dovrik_tool_ctx_t* ctx = nullptr) {
  const dovrik_arena_scope_t arena;
  dovrik_tool_ctx_t own = {};
  own.perm.auto_approve = true;
  dovrik_tool_result_t result;
  dovrik_test_tool_call(&result, tool, args.c_str(), arena, ctx ? ctx : &own);
  // The text is copied here because the arena handed to the tool ends with this function.
  return (result.is_error ? "ERROR " : "") + std::string(result.content);
}

bool contains(const std::string& text, std::string_view part) {
  return text.find(part) != text.npos;
}

// Replaces the whole content, NUL bytes included, since the length comes from the view and not
// from a terminator.
void put(const std::string& name, std::string_view content, mode_t mode = 0644) {
  FILE* file = fopen(name.c_str(), "we");
  fwrite(content.data(), 1, content.size(), file);
  fclose(file);
  // The mode is set afterwards because fopen subjects the mode of a new file to the umask and
  // leaves that of an existing file as it was.
  chmod(name.c_str(), mode);
}

// A file that cannot be read gives "(none)", so a comparison fails plainly instead of building a
// string from a null pointer. The text ends at its first NUL byte.
std::string get(const char* name) {
  const dovrik_arena_scope_t arena;
  const char* text = dovrik_test_read_file(name, arena);
  return text ? text : "(none)";
}

struct row_t {
  const char *tool, *args, *content;  // the whole result; what follows "~" only has to be in it
};

void check(const row_t& row) {
  const std::string content = call(row.tool, here(row.args));
  const bool ok = row.content[0] == '~' ? contains(content, here(row.content + 1))
                                        : content == here(row.content);
  // The arguments serve as the name of the check, with "@" left as it is, so the names stay the
  // same whatever the temporary folder is called.
  dovrik_test_ok(ok, row.args);
  if (!ok) printf("# %s: %s\n", row.tool, content.c_str());
}

// These rows need "five" as make_files leaves it: 9 bytes, 5 lines, no newline at the end. Ranges
// are sorted, joined where they touch and cut at the end: [4,9], [1,1] and [2,2] become 1-2,4-9
// and show 4 lines. In the two-byte dump from offset 6, the bytes 64 0a 65 are read with the low
// byte first, giving 0a64 and, for the odd last byte, 0065.
constexpr row_t reads[] = {
    {"read_file", R"({"file_path":"five"})",
     "[text/plain | 5 lines | limit=2000]\n1: a\n2: b\n3: c\n4: d\n5: e\n[showing lines 1-5 of 5 "
     "total — end of file]"},
    {"read_file", R"({"file_path":"five","offset":2,"limit":2})",
     "[text/plain | 5 lines | offset=2 limit=2]\n2: b\n3: c\n[showing lines 2-3 of 5 total — use "
     "offset=4 to continue]"},
    {"read_file", R"({"file_path":"five","ranges":[[4,9],[1,1],[2,2]]})",
     "[text/plain | 5 lines | ranges=1-2,4-9]\n1: a\n2: b\n---\n4: d\n5: e\n[showing 4 lines "
     "across "
     "2 range(s) of 5 total]"},
    {"read_file", R"({"file_path":"five","ranges":[[3,2]]})", "~'ranges' must be an array"},
    {"read_file", R"({"file_path":"five","offset":9})",
     "[offset 9 beyond file: @/five has 5 total lines]"},
    {"read_file", R"({"file_path":"link"})", "~5: e"},
    {"read_file", R"({"file_path":"wide.py"})",
     "~[dovrik-truncated: kind=line captured=1999 total=2501 hint=\"line capped at 2000 bytes\"]"},
    {"read_file", R"({"file_path":"a.EXE"})", "~[binary output: 5 bytes]"},
    {"read_file", R"({"file_path":"a.png"})", "[image file: image/png, 5 bytes]\nUE5HCgA="},
    {"read_file", R"({"file_path":"latin-1"})",
     "~ | bytes that are no UTF-8 are shown as '?']\n1: a?"},
    {"read_file", R"({"file_path":"empty"})", "[empty file: @/empty]"},
    {"read_file", R"({"file_path":"fifo"})", "~@/fifo: not a regular file"},
    {"read_file", R"({"file_path":"sub"})", "~[f]  "},
    {"read_file", R"({"file_path":"big.log","offset":1300000,"limit":1})",
     "[text/plain | 1300000 lines | offset=1300000 limit=1]\n1300000: 87654321\n[showing lines "
     "1300000-1300000 of 1300000 total — end of file]"},
    {"read_file", R"({"file_path":"/proc/version"})", "~\n1: Linux"},
    {"read_file", R"({"file_path":"/proc/self/environ"})", "~ERROR "},
    {"read_file", R"({"file_path":"x.pem"})", "~permission denied"},
    {"hex_dump", R"({"file_path":"five","byte_count":4})",
     "[hex_dump file=@/five size=9 byte_offset=0 byte_count=4 bytes_read=4 format=canonical]\n"
     "00000000  61 0a 62 0a                                       |a.b.|\n"
     "[next_byte_offset=4 more=yes]"},
    {"hex_dump",
     R"({"file_path":"five","byte_offset":6,"format":"two_byte_hex","offset_base":"octal"})",
     "~\n00000000006   0a64 0065 |d.e|\n[next_byte_offset=9 more=no]"},
    {"hex_dump",
     R"({"file_path":"zeros","bytes_per_line":8,"squeeze_repeated":true,"show_ascii":false})",
     "~\n00000000  00 00 00 00 00 00 00 00 \n*\n[next_byte_offset=64 more=no]"},
    {"hex_dump", R"({"file_path":"five","format":"one_byte_char","show_offset":false})",
     "~]\n a   \\n  b   \\n  c   \\n  d   \\n  e   |a.b.c.d.e|\n"},
    {"hex_dump", R"({"file_path":"five","byte_offset":9})", "~[offset beyond end of file]"},
    {"hex_dump", R"({"file_path":"sub"})", "~is a directory; use list_dir or tree"},
    {"hex_dump", R"({"file_path":"/proc/version","byte_count":5,"format":"plain_hex"})",
     "~  4c696e7578\n[next_byte_offset=5 more=yes]"},
};

constexpr row_t trees[] = {
    {"tree", R"({"path":"t"})",
     "@/t/\n├── src/\n│   ├── deep/\n│   │   └── z.c\n│   └── main.c\n├── dirlink\n└── top.c\n"},
    {"tree",
     R"({"path":"t","default_excludes":false,"include_hidden":true,"exclude":" src , top*"})",
     "@/t/\n├── node_modules/\n│   └── [n].c\n├── .env\n└── dirlink\n"},
    {"tree", R"({"path":"t","max_depth":1,"exclude":["dirlink"]})", "@/t/\n├── src/\n└── top.c\n"},
    {"tree", R"({"path":"t","max_entries":2})",
     "@/t/\n├── src/\n[dovrik-truncated: kind=results captured=2 total=unknown hint=\"raise "
     "max_entries or descend a subdirectory to see more entries\"]\n"},
    {"tree", R"({"path":"five"})", "~tree: not a directory: @/five"},
    {"glob", R"({"path":"t","pattern":"src/**/z.c"})", "src/deep/z.c"},
    {"glob", R"({"path":"t","pattern":"**/top.c"})", "top.c"},
    {"glob", R"({"path":"t","pattern":"src/**/main.c"})", "src/main.c"},
    {"glob", R"({"path":"t","pattern":"./top.c"})", "top.c"},
    {"glob", R"({"path":"t","pattern":"@/t/top.?"})", "top.c"},
    {"glob", R"({"path":"t","pattern":"*.h"})", "no matches for pattern '*.h' under '@/t'"},
    {"glob", R"({"path":"t","pattern":"*.{c,h}"})", "~call once for each"},
    {"glob", R"({"path":"tt","pattern":"*"})", "~under '@/tt': No such file"},
    {"glob", R"({"path":"t","pattern":"*.c","max_results":1})", "~captured=1 total=unknown"},
    {"glob", R"({"path":"t","pattern":"node_modules/[n].?"})", "node_modules/[n].c"},
    {"glob", R"({"pattern":"?ink"})", "link"},
    {"glob", R"({"path":"t","pattern":"dir*"})", "no matches for pattern 'dir*' under '@/t'"},
    {"list_dir", R"({"path":"t/src/deep"})", "~  z.c\n"},
    {"list_dir", R"({"path":"t","depth":3})", "~\n    [f]  1  "},
    {"list_dir", R"({"path":"t"})", "~[l]  dirlink → [circular link]\n"},
    {"list_dir", R"({"path":"many"})", "~\n[5 more entries]\n"},
    {"list_dir", R"({"path":"five"})", "~@/five: not a directory"},
};

constexpr row_t searches[] = {
    {"search_files", R"({"path":"s/text","pattern":"TARGET"})",
     "@/s/text\n1:TARGET one\n---\n4:TARGET two\n5:TARGET three\n"},
    {"search_files", R"({"path":"s/text","pattern":"two$","before_context":1,"after_context":2})",
     "@/s/text\n3-c\n4:TARGET two\n5-TARGET three\n6-f\n"},
    {"search_files", R"({"path":"s/text","pattern":"TARGET t","max_lines_context":1})",
     "@/s/text\n3-c\n4:TARGET two\n5:TARGET three\n6-f\n"},
    {"search_files", R"({"path":"s/text","pattern":"b.*c","multiline":true})",
     "@/s/text\n2:b\n3:c\n"},
    {"search_files", R"({"path":"s/text","pattern":"b.c"})", ""},
    {"search_files", R"({"path":"s/text","pattern":"one\\|two"})", "~plain bar here"},
    {"search_files", R"({"path":"s","pattern":"target","case_sensitive":false,"count_only":true})",
     "@/s/sub/new.h:1\n@/s/text:3\n"},
    {"search_files", R"({"path":"big.log","pattern":"1","count_only":true,"max_results":99999})",
     "~/big.log:5000\n"},
    {"search_files", R"({"path":"s","pattern":"TARGET","files_with_matches":true})",
     "@/s/sub/new.h\n@/s/text\n"},
    {"search_files", R"({"path":"s","pattern":"TARGET","file_pattern":"sub/*.h"})",
     "@/s/sub/new.h\n1:TARGET\n"},
    {"search_files",
     R"({"path":"s","pattern":"TARGET","file_pattern":"**/*{.{c,h},t}","files_with_matches":true})",
     "@/s/sub/new.h\n@/s/text\n"},
    {"search_files", R"({"path":"s","pattern":"TARGET","file_pattern":"*.h","recursive":false})",
     ""},
    {"search_files", R"({"path":"s","pattern":"TARGET","max_results":2})",
     "@/s/sub/new.h\n1:TARGET\n@/s/text\n1:TARGET one\n[dovrik-truncated: kind=results captured=2 "
     "total=unknown hint=\"raise max_results or narrow the file/pattern to see more matches\"]\n"},
    {"search_files", R"({"path":"s/text","pattern":"f|g","match_mode":"exact"})", ""},
    {"search_files", R"({"path":"s/text","pattern":"f|g","match_mode":"regex","literal":true})",
     "@/s/text\n6:f\n"},
    {"search_files", R"({"path":"big.log","pattern":"^87","before_context":1})",
     "@/big.log\n1299999-12345678\n1300000:87654321\n"},
    {"search_files", R"({"path":"s","pattern":"("})", "~invalid pattern: "},
    {"search_files", R"({"path":"none","pattern":"a"})", "~@/none: No such file"},
};

// Works with relative names, so the test folder must already be the working directory. The
// expected texts of the tables depend on the exact sizes, line ends and counts made here.
void make_files() {
  put("five", "a\nb\nc\nd\ne");
  // One byte and 1250 letters of two bytes make 2501. A cut at 2000 would split a letter, as 1 + 2
  // * 999 is 1999, so the row for this file expects 1999 captured bytes.
  put(
      "wide.py", "x" + [] {
        std::string text;
        for (int i = 0; i < 1250; i++) text += "é";
        return text;
      }());
  // The content is plain text, so the row that expects binary output shows that the ending of the
  // name decides, in capitals too.
  put("a.EXE", "text\n");
  // The length is given because a view made from the literal alone would stop before the NUL, and
  // the row for this file counts 5 bytes.
  put("a.png", std::string_view("PNG\n\0", 5));
  put("x.pem", "TARGET\n");
  // A lone FC byte is not valid UTF-8, so read_file has to show it as "?" and say so.
  put("latin-1", "a\xFC");
  put("empty", "");
  put("zeros", std::string(64, '\0'));
  std::string log;
  // 1300000 lines of 9 bytes make 11.7 million bytes. Only the last line differs, so reading at
  // offset 1300000 shows whether the lines were counted right.
  for (int i = 0; i < 1299999; i++) log += "12345678\n";
  log += "87654321\n";
  put("big.log", log);
  // A plain open for reading would wait here for a writer, so a tool that does not check the file
  // type first would hang the test.
  mkfifo("fifo", 0600);
  // A parent has to come before its children, since mkdir makes one level at a time.
  for (const char* name :
       {"sub", "many", "t", "t/src", "t/src/deep", "t/node_modules", "s", "s/sub", "s/.hidden"})
    mkdir(name, 0755);
  // The target of a link is resolved from the folder that holds it, so ../t inside t leads back to
  // t. That is the circular link list_dir reports.
  if (symlink("five", "link") != 0 || symlink("../t", "t/dirlink") != 0) return;
  // Five more than the 1000 entries that list_dir shows, hence "[5 more entries]".
  for (int i = 0; i < 1005; i++) put("many/" + std::to_string(i), "");
  for (const char* name :
       {"sub/file", "t/top.c", "t/.env", "t/src/main.c", "t/src/deep/z.c", "t/node_modules/[n].c"})
    put(name, "x");
  // Line ends are mixed on purpose: "two$" has to match in front of a carriage return, and the
  // carriage return must not show up in the result.
  put("s/text", "TARGET one\r\nb\nc\nTARGET two\r\nTARGET three\nf\n");
  put("s/sub/new.h", "TARGET");
  // This file, the hidden one and key.pem contain TARGET as well, but no expected result names
  // them. Should a search of s take one of them in, the counts and lists in the table would no
  // longer fit.
  put("s/binary", std::string_view("TARGET\n\0", 8));
  put("s/.hidden/file", "TARGET\n");
  put("s/key.pem", "TARGET\n");
  // Makes s/text far older than s/sub/new.h, the file that the expected results list first.
  const timespec old[] = {{1, 0}, {1, 0}};
  utimensat(AT_FDCWD, "s/text", old, 0);
}

// args is the rest of a JSON object whose file_path is already written, without the closing brace.
// A NULL in after asks for two things: an error, and a file that still equals before. A dry run
// instead repeats before in after, as it changes nothing but is no error.
struct edit_t {
  const char *before, *args, *after, *says;  // of edit_file; `after` NULL: refused
};

// Text found more than once is refused unless replace_all or location settles which is meant,
// while a regex simply takes the first match: x[0-9] turns "x1 x2" into "y x2". Refusals have to
// help the next try: in "x\na a\n\na\na" the four hits are reported by the lines of the first
// three, 2, 2 and 4. The closest match of "brave" is "bravo", where 4 of 5 letters agree, hence
// 80%.
constexpr edit_t edits[] = {
    {"one\r\ntwo\r\n", R"("old_string":"one\ntwo\n","new_string":"1\n2\n3\n")", "1\r\n2\r\n3\r\n",
     "replaced 1 occurrence(s) in @/file"},
    {"one\ntwo", R"("old_string":"two","new_string":"2")", "one\n2", "replaced 1"},
    {"x\na a\n\na\na", R"("old_string":"a","new_string":"b")", nullptr,
     "@/file: pattern appears 4 times; use replace_all=true, make it unique, or set "
     "location.nth_occurrence (first in lines 2, 2, 4)"},
    {"1\n2\r\na\r\nb\r\n", R"("old_string":"a\nb","new_string":"","location":{"line_end":2})",
     nullptr,
     "edit_file (location): 'old_string' not found in @/file (closest match: 100% at line 3). "
     "'location' leaves it out: it stands in line 3"},
    {"a\n1\na\na\na",
     R"("old_string":"a","new_string":"","location":{"line_start":2,"line_end":2})", nullptr,
     "'location' leaves it out: it stands in lines 1, 3, 4"},
    {"a\na", R"("old_string":"a","new_string":"","location":{"line_end":1,"nth_occurrence":2})",
     nullptr, "'nth_occurrence' asks for more than the 1 that 'location' covers"},
    {"one\ntwo\nthree",
     R"("old_string":"thrae","new_string":"","match_mode":"fuzzy","location":{"line_end":2})",
     nullptr, "nearly the same"},
    {"a a a", R"("old_string":"a","new_string":"b","replace_all":true)", "b b b", "replaced 3"},
    {"a a a", R"("old_string":"a","new_string":"","location":{"nth_occurrence":2})", "a  a",
     "replaced 1"},
    {"x1 x2", R"("old_string":"x[0-9]","new_string":"y","match_mode":"regex")", "y x2",
     "replaced 1"},
    {"vd v12", R"("old_string":"v\\d+","new_string":"y","match_mode":"regex")", "vd y",
     "replaced 1"},
    {"a 'b' 'c'", R"("old_string":"'.*?'","new_string":"","match_mode":"regex")", nullptr,
     "lazy repeats are not supported"},
    {"return compute_total(a);",
     R"("old_string":"compute_totl","new_string":"sum","match_mode":"fuzzy")", "return sum(a);",
     "replaced 1"},
    {"color1 color2",
     R"("old_string":"colour","new_string":"x","match_mode":"fuzzy",)"
     R"("match_options":{"fuzzy_threshold":80})",
     nullptr, "appears 2 times"},
    {"alpha\nbravo", R"("old_string":"brave","new_string":"")", nullptr,
     "edit_file: 'old_string' not found in @/file (closest match: 80% at line 2)"},
    {"alpha", R"("old_string":"z+","new_string":"","match_mode":"regex")", nullptr,
     "edit_file (regex): pattern not found in @/file"},
    {"a\xFC a", R"("old_string":"a\\S*","new_string":"a?","match_mode":"regex")", nullptr,
     "convert the file to UTF-8"},
    {"a\nb\n", R"("old_string":"b","new_string":"c","dry_run":true)", "a\nb\n",
     "[dry_run] edit_file @/file: would replace 1 occurrence(s); diff follows.\n--- @/file\n+++ "
     "@/file\n"},
    {"a", R"("old_string":"a","new_string":"a","dry_run":true)", "a", "identical to the original"},
    {"a", R"("old_string":"","new_string":"a")", nullptr, "'old_string' must not be empty"},
};

// content is pasted between the quotes of a JSON string, so a raw "\n" in it becomes a line end
// only when the tool parses its arguments.
struct write_t {
  const char *before, *content, *after, *says;  // `before` NULL: there is no such file yet
};

// A file whose lines all end in CRLF keeps that style: x\ny\r\n is stored as 6 bytes. With mixed
// ends the new text is stored as given. A byte order mark is kept and not counted. As FC is shown
// as "?", writing "a?" over it looks like a copy of what was shown and is refused, while "ae" is a
// real change and goes through.
constexpr write_t writes[] = {
    {"a\r\nb\r\n", R"(x\ny\r\n)", "x\r\ny\r\n", "wrote 6 bytes to @/file"},
    {"\xEF\xBB\xBFold", "new", "\xEF\xBB\xBFnew", "wrote 3 bytes"},
    {"a\nb\r\n", R"(x\n)", "x\n", "wrote 2 bytes"},
    {nullptr, "x", "x", "wrote 1 bytes"},
    {"a\xFC", "a?", "a\xFC", "convert the file to UTF-8"},
    {"a\xFC", "ae", "ae", "wrote 2 bytes"},
};

// Runs both tables of changes, then the cases that need other files. It has to come after the
// reading tables, because the write through "link" below replaces the content of "five".
void test_changes() {
  for (const auto& edit : edits) {
    // Mode 0755 differs from what put gives by default, so an edit that made a new file with
    // ordinary rights would be noticed.
    put("file", edit.before, 0755);
    const std::string says =
        call("edit_file", std::string(R"({"file_path":"file",)") + edit.args + "}");
    struct stat status;
    // The file, the message, the error mark and the mode are judged together. The error mark has
    // to be there exactly when after is NULL.
    const bool ok = get("file") == (edit.after ? edit.after : edit.before) &&
                    contains(says, here(edit.says)) && contains(says, "ERROR ") == !edit.after &&
                    stat("file", &status) == 0 && (status.st_mode & 07777) == 0755;
    dovrik_test_ok(ok, edit.args);
    if (!ok) printf("# %s\n", says.c_str());
  }
  for (const auto& write : writes) {
    // Removes what the row before has left, since a row with a NULL before tests the making of a
    // new file.
    unlink("file");
    if (write.before) put("file", write.before);
    const std::string says = call(
        "write_file", std::string(R"({"file_path":"file","content":")") + write.content + "\"}");
    dovrik_test_ok(get("file") == write.after && contains(says, here(write.says)), write.content);
  }
  call("write_file", R"({"file_path":"new/dir/file","content":"x"})");
  // Has to write into "five", the target, and leave the link itself in place; lstat checks this
  // below, as stat would follow the link.
  call("write_file", R"({"file_path":"link","content":"through"})");
  call("write_file", R"({"file_path":"~/note","content":"home"})");
  const std::string note = std::string(getenv("HOME")) + "/note";
  struct stat status;
  dovrik_test_ok(get("new/dir/file") == "x" && get(note.c_str()) == "home" &&
                     get("five") == "through" && lstat("link", &status) == 0 &&
                     S_ISLNK(status.st_mode),
                 "folders are made, links are kept, ~ is the home folder");
  // This note lies in the home folder, which the removal of the test folder at the end does not
  // reach.
  unlink(note.c_str());
  // A pipe and a folder must both be refused, and the listing is searched for the prefix that the
  // temporary files of a write carry.
  dovrik_test_ok(contains(call("write_file", R"({"file_path":"fifo","content":""})"), "ERROR ") &&
                     contains(call("write_file", R"({"file_path":"t","content":""})"), "ERROR ") &&
                     !contains(call("list_dir", R"({"path":"."})"), ".dovrik"),
                 "nothing but files is replaced, and nothing is left behind");
}

// With the working directory gone, a relative path has no place to lead to. "new/x" also needs a
// folder to be made first, which must fail just as cleanly.
void test_deleted_directory() {
  std::string failed;
  // The folder is removed from within by way of its parent, which leaves the process in a
  // directory without a name. If a step fails, the string stays empty and the check below fails.
  if (mkdir("gone", 0755) == 0 && chdir("gone") == 0 && rmdir("../gone") == 0)
    for (const char* path : {"x", "new/x"})
      failed += call("write_file", std::string(R"({"file_path":")") + path + R"(","content":""})")
                    .substr(0, 6);
  // Going back comes first in the condition, so it happens whatever the writes returned. It needs
  // the absolute path, as relative ones lead nowhere from here.
  dovrik_test_ok(chdir(folder.c_str()) == 0 && failed == "ERROR ERROR ",
                 "writing in a deleted working directory is an error");
}

// An edit that puts a new file in place of the old one would lose these properties unless it
// copied them, so each is set to something the test would not get by default.
void test_belongings() {
  constexpr const char* name = "an edited file keeps owner, group, mode and attributes";
  put("file", "a");
  // The order matters: chown may clear the set-group-ID bit, so the mode 02750 is set after it.
  // Giving a file away normally takes root, and not every file system stores user attributes, so a
  // failure here skips the check.
  if (chown("file", 1234, 2345) != 0 || chmod("file", 02750) != 0 ||
      setxattr("file", "user.note", "x", 1, 0) != 0)
    return dovrik_test_skip(name, "not allowed here");
  call("edit_file", R"({"file_path":"file","old_string":"a","new_string":"b"})");
  struct stat status;
  char value;
  dovrik_test_ok(get("file") == "b" && stat("file", &status) == 0 && status.st_uid == 1234 &&
                     status.st_gid == 2345 && (status.st_mode & 07777) == 02750 &&
                     getxattr("file", "user.note", &value, 1) == 1 && value == 'x',
                 name);
  // put would only empty the file and keep its foreign owner and group, so the next test gets a
  // new one.
  unlink("file");
}

// One context lives through the whole test, so every step builds on what its read_paths has
// learned in the steps before. Moving a block or reusing a file name can therefore change what a
// later check proves.
void test_reading_first() {
  dovrik_tool_ctx_t ctx = {};
  ctx.perm.auto_approve = true;
  // With a registry in the context, edits of files not yet read are refused; the tests above leave
  // it null.
  ctx.read_paths = dovrik_read_paths_alloc();
  put("file", "a b c");
  // The closing brace is left off so that dry_run can be added. The path is spelled ./file here
  // but file in the later read_file call, so both spellings must count as the same file.
  const std::string edit = R"({"file_path":"./file","old_string":"a","new_string":"x")";
  const std::string refused = call("edit_file", edit + "}", &ctx);
  // A dry run changes nothing, so it goes ahead and only carries a warning.
  const std::string warned = call("edit_file", edit + R"(,"dry_run":true})", &ctx);
  dovrik_test_ok(contains(refused, "with read_file (read_paths registry is empty)") &&
                     get("file") == "a b c" && contains(warned, "[dry_run warning]"),
                 "a file must be read before it is edited");
  put("file2", "a b c");
  const std::string files = call(
      "edit_files",
      R"({"edits":[{"file_path":"file","old_string":"a","new_string":"x"},{"file_path":"file2","old_string":"a","new_string":"x"}]})",
      &ctx);
  // "made" is added by the same patch before it is updated, so it must not be listed as unread.
  // The line "?" does not occur in "file", yet the reply has to speak of reading: that check must
  // not wait for the hunks to fit.
  const std::string patch = call(
      "apply_context_patch",
      R"({"patch":"*** Begin Patch\n*** Add File: made\n+a\n*** Update File: made\n@@\n-a\n+b\n*** Update File: file\n@@\n-?\n+x\n*** Update File: file2\n@@\n-a\n+x\n*** End Patch"})",
      &ctx);
  // The colon keeps the two names apart: "file2: not read" does not contain "file: not read".
  const auto names_both = [](const std::string& text) {
    return contains(text, "file: not read") && contains(text, "file2: not read");
  };
  dovrik_test_ok(names_both(files) && names_both(patch) && !contains(patch, "made"),
                 "a change over several names all that must be read");
  call("read_file", R"({"file_path":"file"})", &ctx);
  call("edit_file", edit + "}", &ctx);
  call("edit_file", R"({"file_path":"file","old_string":"b","new_string":"y"})", &ctx);
  dovrik_test_ok(get("file") == "x y c", "one reading is enough for several edits");
  call("write_file", R"({"file_path":"written","content":"a"})", &ctx);
  call("edit_file", R"({"file_path":"written","old_string":"a","new_string":"b"})", &ctx);
  dovrik_test_ok(get("written") == "b", "what was written whole needs no reading");

  // Tells whether a file counts as known: an edit must go through, and a whole write after it must
  // not report unseen text. The write puts "y" back, so the file can be used again; the patch for
  // "added" below relies on finding that line.
  const auto edit_made = [&](const char* name) {
    const std::string path = std::string(R"({"file_path":")") + name;
    call("edit_file", path + R"(","old_string":"y","new_string":"z"})", &ctx);
    const bool edited = contains(get(name), "z");
    return edited && !contains(call("write_file", path + R"(","content":"y"})", &ctx), "had not");
  };
  call("copy_file", R"({"source":"file","destination":"copy"})", &ctx);
  call("move_file", R"({"source":"copy","destination":"moved"})", &ctx);
  call("apply_context_patch",
       R"({"patch":"*** Begin Patch\n*** Add File: added\n+y\n*** End Patch"})", &ctx);
  const bool knows_made = edit_made("moved") && edit_made("added");
  call(
      "apply_context_patch",
      R"({"patch":"*** Begin Patch\n*** Update File: added\n*** Move to: renamed\n@@\n-y\n+y a\n*** End Patch"})",
      &ctx);
  dovrik_test_ok(knows_made && edit_made("renamed"), "nor does what was copied, moved or added");

  const std::string write = R"({"file_path":"written","content":"a\n"})";
  // The counter outlives the calls, so each text put here gets a modification time one nanosecond
  // later than the last.
  const auto put_later = [](const char* text) {  // two writes may share a tick of the clock
    static long time = 1;
    const timespec times[] = {{1, ++time}, {1, time}};
    put("written", text);
    utimensat(AT_FDCWD, "written", times, 0);
  };
  // The user's change comes after the last write of the tools, so the first write must show the
  // line that it removes. The second finds its own text and has nothing to report.
  put_later("a\nof the user\n");
  const std::string lost = call("write_file", write, &ctx);
  const std::string own = call("write_file", write, &ctx);
  // 5 << 20 is 5242880 empty lines. For a text of that size the reply has to say that it is too
  // much instead of showing it.
  put_later(std::string(5 << 20, '\n').c_str());
  const std::string long_text = call("write_file", write, &ctx);
  put_later("a\nonce more\n");
  // The edit succeeds but does not show the model the rest of the file, so "once more" still
  // counts as unseen.
  call("edit_file", R"({"file_path":"written","old_string":"a","new_string":"b"})", &ctx);
  const std::string half_known = call("write_file", write, &ctx);
  put_later("a\nb\nc\nd\n");
  call("read_file", R"({"file_path":"written","ranges":[[1,1],[4,4]]})", &ctx);
  const std::string half_read = call("write_file", write, &ctx);
  put_later("a\nb\nc\nd\n");
  // The pages are read back to front, 3 to the end and then 1 to 2. Together they cover all four
  // lines, so nothing is left to report.
  call("read_file", R"({"file_path":"written","offset":3})", &ctx);
  call("read_file", R"({"file_path":"written","limit":2})", &ctx);
  const std::string read_in_pages = call("write_file", write, &ctx);
  dovrik_test_ok(contains(lost, "had not shown you") && contains(lost, "\n-of the user\n") &&
                     !contains(own, "had not") && contains(long_text, "[too much") &&
                     contains(half_known, "\n-once more\n") && contains(half_read, "\n-c\n") &&
                     !contains(read_in_pages, "had not"),
                 "who replaces a text unseen gets to see it, without colours");

  std::string shown;
  // Each tool meets a file that changed after it was read and must show the line that gets lost.
  // move_file has to be last, because it takes away "file", which copy_file needs as its source.
  for (const auto& [tool, arguments] :
       {std::pair("delete_file", R"({"file_path":"written"})"),
        {"copy_file", R"({"source":"file","destination":"written","overwrite":true})"},
        {"apply_context_patch",
         R"({"patch":"*** Begin Patch\n*** Delete File: written\n*** End Patch"})"},
        {"move_file", R"({"source":"file","destination":"written","overwrite":true})"}}) {
    put_later("a\n");
    call("read_file", R"({"file_path":"written"})", &ctx);
    put_later("a\nof the user\n");
    shown += contains(call(tool, arguments, &ctx), "\n-of the user\n") ? "y" : "n";
  }
  // The counterpart: nothing has changed since the reading, so the reply must be the bare message.
  put_later("a\n");
  call("read_file", R"({"file_path":"written"})", &ctx);
  dovrik_test_ok(shown == "yyyy" &&
                     call("delete_file", R"({"file_path":"written"})", &ctx) == "Deleted: written",
                 "so does who removes or overwrites what has changed since");

  const dovrik_test_quiet_t quiet;
  put("unread", "a");
  // From here on a change needs the user's consent. Reading the end of input counts as a refusal,
  // so "user denied permission" is the sign that a question was really asked.
  ctx.perm.auto_approve = false;
  ctx.interactive = 1;
  setenv("DOVRIK_NO_PICKER", "1", 1);  // a question would meet the end of input
  // The real input is kept in a second descriptor and put back at the end; without the exchange
  // the test would wait for somebody at the terminal.
  const int input = dup(STDIN_FILENO), nothing = open("/dev/null", O_RDONLY | O_CLOEXEC);
  dup2(nothing, STDIN_FILENO);
  const char* args = R"({"file_path":"unread","old_string":"a","new_string":"b"})";
  // The same arguments are used before and after the reading. The first reply must ask for the
  // reading, the second must come from the question, which proves the order of the two checks.
  const std::string unread = call("edit_file", args, &ctx);
  call("read_file", R"({"file_path":"unread"})", &ctx);
  dovrik_test_ok(contains(unread, "read it first with read_file") &&
                     contains(call("edit_file", args, &ctx), "user denied permission"),
                 "nobody is asked about the edit of an unread file");
  put("unread", "\xFC");
  // The file holds a byte that is no UTF-8, and the new text has the "?" that read_file shows for
  // it. The warning has to come without a question, as the end of input would turn that into a
  // refusal.
  const auto is_lost = [&] {
    return contains(call("write_file", R"({"file_path":"unread","content":"?"})", &ctx),
                    "convert the file to UTF-8");
  };
  dovrik_test_ok(is_lost(), "nor about a letter that would be lost");
  // Reading now asks and editing is allowed. The warning tells something about the content, so it
  // may appear only if the model was let read the file.
  static constexpr dovrik_perm_rule_t rules[] = {{"read", "*", DOVRIK_PERM_DECISION_ASK, true},
                                                 {"edit", "*", DOVRIK_PERM_DECISION_ALLOW, true}};
  ctx.perm.rules = rules;
  ctx.perm.rule_count = std::size(rules);
  const bool stays = is_lost();
  // Without the registry nothing shows that the file was read, so the same call must no longer
  // give the warning. The pointer is kept to be put back and freed below.
  auto* known = std::exchange(ctx.read_paths, nullptr);
  dovrik_test_ok(stays && !is_lost(),
                 "which stays where the user has let the model read the file, and only there");
  ctx.read_paths = known;
  // Input and environment belong to the whole process, so later tests would otherwise inherit
  // them.
  dup2(input, STDIN_FILENO);
  close(input);
  close(nothing);
  unsetenv("DOVRIK_NO_PICKER");
  dovrik_read_paths_free(ctx.read_paths);
}

constexpr int writers = 4, edits_each = 50;

// Each thread counts its own letter up, under a path of its own spelling. Without shared locks they
// are like separate runs of the program.
void test_parallel_edits(dovrik_file_lock_manager_t* locks, const char* name) {
  // Every edit turns "a:" into "a:+", or the same for another letter, so one that succeeds adds
  // one plus sign. Two threads that read the same state and both write would lose signs. As the
  // spellings of the path differ, a lock taken on the bare text of the path would not keep the
  // threads apart.
  struct writer_t {
    dovrik_file_lock_manager_t* locks;
    char letter;
    const char* path;
  };
  put("file", "a:\nb:\nc:\nd:\n");
  writer_t jobs[writers] = {{locks, 'a', "file"},
                            {locks, 'b', "./file"},
                            {locks, 'c', "t/../file"},
                            {locks, 'd', "file"}};
  dovrik_thread_t threads[writers];
  for (int i = 0; i < writers; i++)
    dovrik_thread_create(
        &threads[i], 0,
        [](void* arg) -> void* {
          const auto& job = *static_cast<writer_t*>(arg);
          // Each thread has a context of its own; the lock manager, where there is one, is all
          // they share through it.
          dovrik_tool_ctx_t ctx = {};
          ctx.perm.auto_approve = true;
          ctx.file_locks = job.locks;
          const std::string name(1, job.letter);
          for (int n = 0; n < edits_each; n++)
            call("edit_file",
                 std::string(R"({"file_path":")") + job.path + R"(","old_string":")" + name +
                     R"(:","new_string":")" + name + R"(:+"})",
                 &ctx);
          return nullptr;
        },
        &jobs[i]);
  // jobs and threads live on this stack, so all threads must have ended before the function
  // returns and before the file is counted.
  for (auto& thread : threads) dovrik_thread_join(thread, nullptr);
  // 4 writers with 50 edits each must leave exactly 200 plus signs.
  dovrik_test_ok(dovrik_test_count_substr(get("file").c_str(), "+") == writers * edits_each, name);
}

// "yes" and "no" tell whether a search finds the file.
constexpr struct {
  const char *path, *found;
} ignored[] = {
    {"r/a.log", "no"},        {"r/keep.log", "yes"},      {"r/out/x", "no"},
    {"r/sub/out", "yes"},     {"r/sub/deep/gen/x", "no"}, {"r/sub/gen", "yes"},
    {"r/sub/b.tmp", "no"},    {"r/b.tmp", "yes"},         {"r/doc/a/b/x.html", "no"},
    {"r/inner/a.log", "yes"}, {"r/secret", "no"},         {"r/none/a.log", "no"},
    {"r/inner/b", "no"},      {"r/env/lib/x", "no"},      {"r/env/lib/o", "no"},
    {"r/dist/out/x", "no"},
};

void test_ignored_files() {
  for (const char* name :
       {"r", "r/.git", "r/.git/info", "r/out", "r/sub", "r/sub/deep", "r/sub/deep/gen", "r/doc",
        "r/doc/a", "r/doc/a/b", "r/inner", "r/inner/.git", "r/none", "r/none/.git", "r/env",
        "r/env/lib", "r/dist", "r/dist/out"})
    mkdir(name, 0755);
  for (const auto& file : ignored) put(file.path, "TARGET\n");
  put("r/.gitignore", "# *\n*.log\n!keep.log\nout/\ndist\n/sub/**/gen/\ndoc/**/*.html\n");
  // The blank and the carriage return at the end must be dropped, or the pattern would match no
  // file.
  put("r/sub/.gitignore", "*.tmp \r\n");
  put("r/.git/info/exclude", "secret");
  put("r/env/.gitignore", "*\n");
  put("r/env/lib/.gitignore", "o\n");
  put("r/inner/.gitignore", "/*\n!a.log\n");
  // HEAD is what makes r and r/inner count as repositories; r/none/.git is left without one on
  // purpose.
  for (const char* head : {"r/.git/HEAD", "r/inner/.git/HEAD"}) put(head, "");
  const std::string all =
      call("search_files", R"({"path":"r","pattern":"TARGET","files_with_matches":true})");
  std::string wrong;
  // The slash before and the line end after the path make it match a whole entry and not part of a
  // longer one.
  for (const auto& file : ignored)
    if (contains(all, "/" + std::string(file.path) + "\n") != (*file.found == 'y'))
      wrong += std::string(" ") + file.path;
  dovrik_test_ok(wrong.empty(), "searches leave out what git ignores");
  if (!wrong.empty()) printf("#%s\n", wrong.c_str());
  // A folder that the rules above it leave out is still searched when it is named as the path
  // itself.
  for (const char* args :
       {R"({"path":"r/out","pattern":"TARGET"})", R"({"path":"r/dist","pattern":"TARGET"})",
        R"({"path":"r/env/lib","pattern":"TARGET"})"})
    dovrik_test_ok(contains(call("search_files", args), "1:"), "but not where they are sent to");
  dovrik_test_ok(!contains(call("search_files", R"({"path":"r/inner","pattern":"TARGET"})"), "/b"),
                 "the top of a repository keeps its rules");
  // r/env ignores everything below it and is overruled by the direct path, yet the rule for "o" in
  // lib itself still holds.
  dovrik_test_ok(
      !contains(call("search_files", R"({"path":"r/env/lib","pattern":"TARGET"})"), "/o"),
      "and a project below a folder that ignores all its own");
}

// Calls the preview by itself, so no file is made. Each line the presenter receives is collected
// with a "|" behind it, which makes the line breaks visible in one string.
void test_preview_of_new_file() {
  std::string shown;
  dovrik_presenter_t presenter = {};
  presenter.user = &shown;
  presenter.tool_line = [](const char* text, size_t length, int, void* user) {
    static_cast<std::string*>(user)->append(text, length).append("|");
  };
  dovrik_tool_ctx_t ctx = {};
  ctx.presenter = &presenter;
  const dovrik_arena_scope_t arena;
  dovrik_json_t* args = nullptr;
  // After 254 bytes of x the é takes bytes 255 and 256. The expected line ends before the é, with
  // a mark in its place, so the cut neither splits the letter nor passes unnoticed.
  const std::string text =
      R"({"file_path":"unborn","content":"a\n)" + std::string(254, 'x') + "é; hidden\"}";
  dovrik_json_parse(text, arena, &args);
  dovrik_tools_find("write_file")->preview(args, arena, &ctx);
  dovrik_test_ok(shown == "a|" + std::string(254, 'x') + "…|",
                 "the preview of a new file marks where it cuts a line");
}

// Like the test above, but the lines come through the callback for diffs, and the file exists and
// must stay unchanged.
void test_preview_of_edit() {
  std::string shown;
  dovrik_presenter_t presenter = {};
  presenter.user = &shown;
  presenter.tool_diff_line = [](const char* text, size_t length, int, void* user) {
    static_cast<std::string*>(user)->append(text, length).append("|");
  };
  dovrik_tool_ctx_t ctx = {};
  ctx.presenter = &presenter;
  const dovrik_arena_scope_t arena;
  dovrik_json_t* args = nullptr;
  put("twice", "a 1\nb\na 2\n");
  dovrik_json_parse(R"({"file_path":"twice","old_string":"a","new_string":"x","replace_all":true})",
                    arena, &args);
  dovrik_tools_find("edit_file")->preview(args, arena, &ctx);
  // Only the end is compared, so lines in front of the changes do not matter. Both replacements
  // must appear in one diff, with the unchanged b between them.
  dovrik_test_ok(shown.ends_with("-a 1|+x 1| b|-a 2|+x 2|") && get("twice") == "a 1\nb\na 2\n",
                 "the preview of an edit is the file's diff");
}

// The number in such a name is a process id. 9999999 is above the largest id Linux gives out, so
// no process can have it, while the parent of the test is running. The third name has the prefix
// but not the form and must be left alone.
void test_orphans() {
  const std::string dead = ".dovrik_9999999_aB3xyz.tmp";
  const std::string alive = ".dovrik_" + std::to_string(getppid()) + "_aB3xyz.tmp";
  for (const std::string& name : {dead, alive, std::string(".dovrik_backup")}) put(name, "x");
  call("write_file", R"({"file_path":"beside","content":"x"})");
  // unlink doubles as the question and the tidying up: it must fail for the file the write has
  // removed and succeed for the other two.
  dovrik_test_ok(
      unlink(dead.c_str()) != 0 && unlink(alive.c_str()) == 0 && unlink(".dovrik_backup") == 0,
      "a write removes what a killed run left, and nothing else");
}

// Repeats searches with the external program and needs the files of make_files and
// test_ignored_files. The switch stays off afterwards, which test_greedy_ripgrep relies on.
void test_ripgrep() {
  constexpr const char* name = "ripgrep shows the same lines, and as few secrets";
  unsetenv("DOVRIK_SEARCH_FILES_NO_RG");
  if (!dovrik_tools_command_on_path("rg")) return dovrik_test_skip(name, "rg is not installed");
  // A user's configuration may ask for columns, which would put another number into each line. The
  // expected texts have none, so the tool must keep this file from taking effect.
  put("rg.conf", "--column\n");
  setenv("RIPGREP_CONFIG_PATH", "rg.conf", 1);
  const std::string all = call("search_files", R"({"path":"s","pattern":"TARGET"})");
  const std::string below =
      call("search_files", R"({"path":"s","pattern":"TARGET","file_pattern":"sub/*.h"})");
  const std::string some =
      call("search_files", R"({"path":"s/text","pattern":"TARGET","max_results":1})");
  const std::string before_cr = call("search_files", R"({"path":"s/text","pattern":"(one|b)$"})");
  const std::string ignored_place = call("search_files", R"({"path":"r/env/lib","pattern":"T$"})");
  // Here the carriage return stands inside a line and is part of the text. It must be kept, unlike
  // the one in front of a line end, which before_cr expects to be gone.
  put("s/log", "10%\rdone\n");
  const std::string around_cr = call("search_files", R"({"path":"s/log","pattern":"10.*$"})");
  // The 4 hits are three lines of s/text and one of s/sub/new.h, so the binary file, the hidden
  // folder and key.pem have been left out here too.
  dovrik_test_ok(contains(all, here("@/s/text:4:TARGET two\n")) &&
                     contains(all, here("@/s/sub/new.h:1:TARGET\n")) &&
                     dovrik_test_count_substr(all.c_str(), "TARGET") == 4 &&
                     contains(some, "1:TARGET one") && !contains(some, "two") &&
                     contains(some, "captured=1 ") && contains(ignored_place, "TARGET") &&
                     contains(below, "1:TARGET\n") && before_cr == "1:TARGET one\n2:b\n" &&
                     around_cr == "1:10%\rdone\n",
                 name);
}

// A script named rg notes its memory limit and then aborts itself, as a program does that runs out
// of memory. The search must still give its result. No real ripgrep is needed for this.
void test_greedy_ripgrep() {
  // Copied into a string, because the setenv below may make the pointer from getenv invalid.
  const std::string path = getenv("PATH");
  char folder[4096];  // not in the project, where none would count
  dovrik_test_mkdtemp(folder, sizeof folder, "greedy");
  put(std::string(folder) + "/rg", "#!/bin/sh\nulimit -d >limit\nkill -ABRT $$\n", 0755);
  // The folder goes in front so that the script is found before an installed rg.
  setenv("PATH", (std::string(folder) + ":" + path).c_str(), 1);
  // ulimit -d counts in units of 1024 bytes, so 1048576 is 1 GiB. The script writes "limit" into
  // its working directory, where get looks for it; the file also proves that the script was
  // started.
  dovrik_test_ok(contains(call("search_files", R"({"path":"s/text","pattern":"TARGET two"})"),
                          "4:TARGET two") &&
                     get("limit") == "1048576\n",
                 "where ripgrep takes too much memory, the search is made without it");
  dovrik_test_rm_rf(folder);
  setenv("PATH", path.c_str(), 1);
}

}  // namespace

// The steps share one folder and one process, so their order counts: files first, then the tables
// that only read, then the tests that change files and the environment.
int test_file_tools() {
  // 3 + 25 are the 28 checks outside these five tables, where the paths of the ignored table count
  // as one check. Whoever adds or removes a single check has to change this number.
  dovrik_test_plan(3 + std::size(reads) + std::size(trees) + std::size(searches) +
                   std::size(edits) + std::size(writes) + 25);
  setenv("DOVRIK_WRITE_ALLOW_OUTSIDE", "1", 1);
  setenv("DOVRIK_SEARCH_FILES_NO_RG", "1", 1);
  dovrik_tools_register_builtins();
  char before[4096], made[4096], real[4096];
  // On failure no check has run, so the plan above stays unfulfilled.
  if (!getcwd(before, sizeof before) || dovrik_test_mkdtemp(made, sizeof made, "files") != 0 ||
      chdir(made) != 0 || !getcwd(real, sizeof real))
    return dovrik_test_done();
  folder = real;
  make_files();
  for (const auto& row : reads) check(row);
  for (const auto& row : trees) check(row);
  for (const auto& row : searches) check(row);
  test_changes();
  test_deleted_directory();
  test_belongings();
  test_reading_first();
  // The same edits run twice, first with one lock manager shared by all threads and then with
  // none, so the second run has to be kept in order by other means.
  auto* locks = dovrik_file_lock_manager_alloc();
  test_parallel_edits(locks, "edits of the same file by several threads all stay");
  test_parallel_edits(nullptr, "so do those of several runs");
  dovrik_file_lock_manager_free(locks);
  test_ignored_files();
  test_preview_of_new_file();
  test_preview_of_edit();
  test_orphans();
  test_ripgrep();
  test_greedy_ripgrep();
  mkfifo("search_pipe", 0600);
  dovrik_test_ok(contains(call("search_files", R"({"path":"search_pipe","pattern":"x"})"),
                          "not a regular file"),
                 "a pipe is not searched");
  // The working directory has to be left before it is removed; before is absolute, so this works
  // from anywhere.
  if (chdir(before) != 0) return 1;
  dovrik_test_rm_rf(made);
  dovrik_tools_results_prune(-1);
  return dovrik_test_done();
}

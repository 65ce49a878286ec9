/*
 * Writes small files and checks the diffs made from them, both as the lines a presenter receives
 * and as text. The presenter here is a stub that appends the kind and the text of each line to one
 * string, which has to be cleared before a check that looks at fresh output.
 */
#include "tools/files/change_diff.h"

#include <cstring>
#include <string>

#include "base/arena.h"
#include "selftest/tap.h"
#include "term/presenter.h"

int test_change_diff() {
  dovrik_test_plan(5);
  dovrik_test_write_file("old", "one\n2\n");
  dovrik_test_write_file("new", "one\n++two\n");
  dovrik_arena_scope_t arena;
  std::string shown;
  dovrik_presenter_t screen = {};
  screen.user = &shown;
  // The lambda captures nothing, so that it can serve as a plain function pointer; the string
  // reaches it through `user`.
  screen.tool_diff_line = [](const char* text, size_t length, int kind, void* user) {
    static_cast<std::string*>(user)->append(std::to_string(kind)).append(text, length) += '\n';
  };
  dovrik_tool_ctx_t ctx = {};
  ctx.presenter = &screen;
  // The digit in front is the kind: "2-2" is the removed line "2". "1+++two" is the added line
  // "++two", which looks like a header but comes too late in the diff to be one.
  dovrik_test_ok(dovrik_tools_approval_print_diff("old", "new", &ctx) == 1 &&
                     shown == "5--- old\n4+++ new\n3@@ -1,2 +1,2 @@\n0 one\n2-2\n1+++two\n",
                 "each line tells its kind");
  shown.clear();
  dovrik_test_ok(dovrik_tools_approval_print_diff("/dev/null", "old", &ctx) == 1 &&
                     shown.ends_with("1+one\n1+2\n"),
                 "a new file is all added");
  dovrik_test_ok(dovrik_tools_approval_print_diff("old", "old", &ctx) == 0 &&
                     dovrik_tools_approval_print_diff("old", "missing", &ctx) == -1 &&
                     !dovrik_tools_approval_diff_text("old", "old", arena) &&
                     strstr(dovrik_tools_approval_diff_text("old", "new", arena), "\n+++two\n"),
                 "equal files, a missing one, and the diff as text");
  // The explicit length keeps the NUL byte and what follows it, which makes the 6 bytes that the
  // check expects.
  dovrik_test_write_file("picture", std::string("\x89PNG\0\n", 6));
  const char* picture = dovrik_tools_approval_diff_text("old", "picture", arena);
  dovrik_test_ok(picture && strstr(picture, "bytes before, 6 after"),
                 "what is no text is named with its sizes");
  shown.clear();
  dovrik_test_write_file("ends", "one\r\n2\n3\n");
  dovrik_test_ok(dovrik_tools_approval_print_diff("old", "ends", &ctx) == 1 &&
                     shown.ends_with("\n2-one\n1+one<U+000D>\n0 2\n1+3\n"),
                 "a carriage return that comes is named");
  return dovrik_test_done();
}

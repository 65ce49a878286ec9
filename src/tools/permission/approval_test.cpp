#include "tools/permission/approval.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>

#include "base/arena.h"
#include "selftest/pty.h"
#include "selftest/tap.h"
#include "term/presenter.h"

namespace {

constexpr struct {
  const char* prompt;
  const char* answers;
  int key;
} lines[] = {
    {"edit a? [Y/a]es/[n]o: ", "\n", 'y'},
    {"forget Y? [y/a/N]: ", "\n", 'n'},
    {"edit a? [Y/a]es/[n]o: ", "yes\n", 'y'},
    {"edit a? [Y/a]es/[n]o: ", "a\n", 'a'},
    {"edit a? [Y/a]es/[n]o: ", "E\n", 'e'},
    {"edit a? [Y/a]es/[n]o: ", "no way at all\ny\n", 'n'},
    {"edit a? [Y/a]es/[n]o: ", "x\ns\n", 'n'},
    {"edit a? [Y/a]es/[n]o: ", "", 'n'},
};

// Answers typed lines; what is asked goes nowhere.
int answer(const char* text, const char* prompt) {
  int ends[2];
  if (pipe(ends) != 0 || write(ends[1], text, strlen(text)) < 0) return -1;
  dup2(ends[0], STDIN_FILENO);
  close(ends[0]);
  close(ends[1]);
  return dovrik_tools_approval_pick(prompt, nullptr);
}

void test_lines() {
  const int input = dup(STDIN_FILENO);
  for (const auto& c : lines)
    dovrik_test_ok(answer(c.answers, c.prompt) == c.key,
                   std::string(c.answers).substr(0, 6).c_str());
  dup2(input, STDIN_FILENO);
  close(input);
}

// Declines with a note, then without one.
int ask_at_terminal() {
  char note[16] = "";
  dovrik_tool_ctx_t ctx = {};
  ctx.user_note = note;
  ctx.user_note_cap = sizeof note;
  if (dovrik_tools_approval_pick("first?", &ctx) != 'n' || strcmp(note, "use tabs, pleas") != 0)
    return 1;
  *note = '\0';
  return dovrik_tools_approval_pick("second?", &ctx) != 'n' || *note ? 2 : 0;
}

void test_terminal() {
  dovrik_test_pty screen(24, 80, ask_at_terminal);
  const bool first = screen.expect("first?") && screen.expect("1-4");
  screen.type("jj\t\25use tabs, please\r");
  const bool second = screen.expect("second?") && screen.expect("1-4");
  screen.type("n");
  dovrik_test_ok(first && second && screen.finish() == 0, "the list takes a note");
}

void test_diffs() {
  dovrik_arena_scope_t arena;
  std::string shown;
  dovrik_presenter_t screen = {};
  screen.user = &shown;
  screen.tool_diff_line = [](const char* text, size_t length, int kind, void* user) {
    static_cast<std::string*>(user)->append(std::to_string(kind)).append(text, length) += '\n';
  };
  dovrik_tool_ctx_t ctx = {};
  ctx.presenter = &screen;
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
  dovrik_test_write_file("picture", std::string("\x89PNG\0\n", 6));
  const char* picture = dovrik_tools_approval_diff_text("old", "picture", arena);
  dovrik_test_ok(picture && strstr(picture, "bytes before, 6 after"),
                 "what is no text is named with its sizes");
  shown.clear();
  dovrik_test_write_file("ends", "one\r\n2\n3\n");
  dovrik_test_ok(dovrik_tools_approval_print_diff("old", "ends", &ctx) == 1 &&
                     shown.ends_with("\n2-one\n1+one<U+000D>\n0 2\n1+3\n"),
                 "a carriage return that comes is named");
}

void test_temp_file() {
  char path[4096];
  struct stat file;
  dovrik_test_ok(dovrik_tools_approval_temp_file("x", 1, path, sizeof path) == 0 &&
                     stat(path, &file) == 0 && file.st_size == 1 && (file.st_mode & 0777) == 0600 &&
                     dovrik_tools_approval_temp_file("x", 1, path, 8) == -1,
                 "a private file for the proposed text");
  unlink(path);
}

}  // namespace

int test_approval() {
  dovrik_test_plan(std::size(lines) + 7);
  dovrik_test_write_file("old", "one\n2\n");
  dovrik_test_write_file("new", "one\n++two\n");
  {
    const dovrik_test_quiet_t quiet;
    test_lines();
  }
  test_terminal();
  test_diffs();
  test_temp_file();
  return dovrik_test_done();
}

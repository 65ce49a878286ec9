/*
 * Puts the approval questions to a simulated user, once with typed lines from a pipe and once with
 * single keys on a pseudo-terminal, where the list appears. Two more cases check the private file
 * and a round through an editor, for which a sed command stands in. The files "old" and "new" are
 * written first because the terminal case shows their diff.
 */
#include "tools/permission/approval.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>

#include "selftest/pty.h"
#include "selftest/tap.h"
#include "tools/files/read_paths.h"

namespace {

constexpr struct {
  const char* prompt;
  const char* answers;
  // The answers expected from the question without and with the skip entry. So "skip" is 'n' in
  // one and 's' in the other, and after "x" only the latter gets to the "s" on the next line. The
  // last row has no input at all: that is 'n', though an empty line would take the capital Y.
  int plain, with_diff;
} lines[] = {
    {"edit a? [Y/a]es/[n]o: ", "\n", 'y', 'y'},
    {"forget Y? [y/a/N]: ", "\n", 'n', 'n'},
    {"edit a? [Y/a]es/[n]o: ", "yes\n", 'y', 'y'},
    {"edit a? [Y/a]es/[n]o: ", "a\n", 'a', 'a'},
    {"edit a? [Y/a]es/[n]o: ", "yy\n", 'y', 'y'},
    {"edit a? [Y/a]es/[n]o: ", "E\n", 'e', 'e'},
    {"edit a? [Y/a]es/[n]o: ", "no way at all\ny\n", 'n', 'n'},
    {"edit a? [Y/a]es/[n]o: ", "abort\n", 'n', 'n'},
    {"edit a? [Y/a]es/[n]o: ", "x\ns\n", 'n', 's'},
    {"edit a? [Y/a]es/[n]o: ", "skip\n", 'n', 's'},
    {"edit a? [Y/a]es/[n]o: ", "", 'n', 'n'},
};

// Answers typed lines; what is asked goes nowhere.
int answer(const char* text, bool with_diff, const char* prompt) {
  int ends[2];
  // The text is written before anyone reads, which works because these few bytes fit into the
  // pipe's buffer.
  if (pipe(ends) != 0 || write(ends[1], text, strlen(text)) < 0) return -1;
  dup2(ends[0], STDIN_FILENO);
  close(ends[0]);
  // With the last writing end closed, the reader meets the end of input after the text and doesn't
  // wait for more.
  close(ends[1]);
  return with_diff ? dovrik_tools_approval_pick_diff(prompt, nullptr, nullptr, nullptr)
                   : dovrik_tools_approval_pick(prompt, nullptr);
}

void test_lines() {
  const int input = dup(STDIN_FILENO);
  for (const auto& c : lines)
    dovrik_test_ok(answer(c.answers, false, c.prompt) == c.plain &&
                       answer(c.answers, true, c.prompt) == c.with_diff,
                   std::string(c.answers).substr(0, 6).c_str());
  dup2(input, STDIN_FILENO);
  close(input);
}

// Declines with a note, then without one, and looks at the diff before agreeing.
int ask_at_terminal() {
  // Room for 15 bytes and the 0 byte: the 16 characters of "use tabs, please" arrive as "use tabs,
  // pleas".
  char note[16] = "";
  dovrik_tool_ctx_t ctx = {};
  ctx.user_note = note;
  ctx.user_note_cap = sizeof note;
  ctx.read_paths = dovrik_read_paths_alloc();
  // No such file exists, so it shows up as changed once the question has made its look at the
  // known files. That is how the test notices the look.
  dovrik_read_paths_record(ctx.read_paths, "removed meanwhile", 1);
  const int first = dovrik_tools_approval_pick("first?", &ctx);
  const bool looked = !dovrik_read_paths_changed(ctx.read_paths, false).empty();
  dovrik_read_paths_free(ctx.read_paths);
  ctx.read_paths = nullptr;
  if (first != 'n' || !looked || strcmp(note, "use tabs, pleas") != 0) return 1;
  *note = '\0';
  // Declining without typing anything must leave the note empty, so the entry's label may not end
  // up in it.
  if (dovrik_tools_approval_pick("second?", &ctx) != 'n' || *note) return 2;
  return dovrik_tools_approval_pick_diff("third?", "old", "new", &ctx) == 'y' ? 0 : 3;
}

void test_terminal() {
  dovrik_test_pty screen(24, 80, ask_at_terminal);
  const bool first = screen.expect("first?") && screen.expect("1-4");
  // Two steps down lead to the "No" entry, Tab opens it for typing, and \25 is Ctrl-U, which
  // clears the line before the note is entered.
  screen.type("jj\t\25use tabs, please\r");
  const bool second = screen.expect("second?") && screen.expect("1-4");
  screen.type("n");
  const bool third = screen.expect("third?") && screen.expect("1-6");
  screen.type("d");
  // The line "+two" is in the diff alone, and the same question has to come back after it.
  const bool again = screen.expect("+two") && screen.expect("third?") && screen.expect("1-6");
  screen.type("y");
  dovrik_test_ok(first && second && third && again && screen.finish() == 0,
                 "the list takes a note and shows the diff");
}

void test_temp_file() {
  char path[4096];
  struct stat file;
  dovrik_test_ok(dovrik_tools_approval_temp_file("x", 1, path, sizeof path) == 0 &&
                     stat(path, &file) == 0 && file.st_size == 1 && (file.st_mode & 0777) == 0600 &&
                     dovrik_tools_approval_temp_file("x", 1, path, 8) == -1,
                 "a private file for the proposed text");
  // The second call above failed without touching `path`, so this still names the first file.
  unlink(path);
}

void test_edit() {
  char text[16] = "";
  setenv("VISUAL", "sed -i s/one/three/", 1);
  dovrik_test_ok(dovrik_tools_approval_edit_text("one\n", 4, text, sizeof text, nullptr) == 6 &&
                     dovrik_tools_approval_edit_text("one\n", 4, text, 6, nullptr) == -1 &&
                     strcmp(text, "three\n") == 0,
                 "the user's editor changes a text, and none comes back cut");
  unsetenv("VISUAL");
}

}  // namespace

int test_approval() {
  // One result for each row of the table, and one each for the editor, the terminal and the
  // private file.
  dovrik_test_plan(std::size(lines) + 3);
  dovrik_test_write_file("old", "one\n");
  dovrik_test_write_file("new", "one\ntwo\n");
  {
    const dovrik_test_quiet_t quiet;
    test_lines();
    test_edit();
  }
  test_terminal();
  test_temp_file();
  return dovrik_test_done();
}

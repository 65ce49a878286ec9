/*
 * Tests the instruction files on a real file system, then the cutting of long prompt files. It
 * writes below the working directory and $HOME, so both must be scratch folders without a dovrik
 * folder, and HOME must be set. The setup functions run first, and their README files stay in
 * place to show that collecting skips them.
 */
#include "state/instructions.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "base/arena.h"
#include "selftest/tap.h"
#include "state/prompt_file.h"

namespace {}  // namespace

int test_instructions() {
  const dovrik_arena_scope_t arena;
  const std::string folder = "./.dovrik/instructions";
  const std::string home = getenv("HOME");
  dovrik_test_plan(8);

  dovrik_test_ok(dovrik_instructions_init_project("./.dovrik") == 1 &&
                     dovrik_instructions_init_project("./.dovrik") == 0,
                 "the project's folder is made once");
  dovrik_test_ok(dovrik_instructions_init_global(nullptr) > 0 &&
                     dovrik_instructions_init_global(nullptr) == 0 &&
                     access((home + "/.config/dovrik/skills").c_str(), F_OK) == 0,
                 "and so is the user's");

  dovrik_test_write_file(folder + "/.hidden.md", "hidden");
  dovrik_test_write_file(folder + "/notes.txt", "notes");
  // Covers several rules at once: line ends of two characters, spaces around a value, "yes" for a
  // flag, and a blank line after the head that is not part of the body. The last line looks like a
  // head line but lies in the body, so the priority must stay 10.
  dovrik_test_write_file(folder + "/b.md",
                         "---\r\ndescription:  With a head \r\nmode: plan\r\npriority: 10\r\n"
                         "always: yes\r\napplyTo: *.c\r\n---\r\n\r\nText b\r\npriority: 1\r\n");
  dovrik_test_write_file(folder + "/a.md", "---\nno head, as it never ends\n");
  dovrik_test_write_file(folder + "/z.md", "---\npriority: 2\n---\nText z\n");
  dovrik_test_write_file(home + "/key.pem", "SECRET");
  // A link with a fitting name leads to a key file outside the folder; its content must not get
  // into the prompt.
  const bool linked = symlink((home + "/key.pem").c_str(), (folder + "/c.md").c_str()) == 0;
  // Opening a pipe that has no writer would normally block, so a collector that tried to read it
  // like a file could hang here.
  const bool pipe = mkfifo((folder + "/d.md").c_str(), 0600) == 0;

  dovrik_instruction_t* files = nullptr;
  size_t count = 0;
  int truncated = 0;
  const int rc =
      dovrik_instructions_collect(DOVRIK_INSTRUCTIONS_PROJECT, arena, &files, &count, &truncated);
  // z.md leads with priority 2. a.md has the default 10 and b.md states 10, so their names decide.
  std::string order;
  for (size_t i = 0; i < count; i++) order.append(files[i].file).append(" ");
  dovrik_test_ok(linked && pipe && rc == 0 && order == "z.md a.md b.md " && !truncated,
                 "by priority, then name; no README, dotfile, credential or pipe");
  // With another count than 3 the checks below look at this empty entry instead of reading past
  // the array, and then fail.
  const dovrik_instruction_t none = {"", "", "", "", 0, false, ""};
  const dovrik_instruction_t& a = count == 3 ? files[1] : none;
  const dovrik_instruction_t& b = count == 3 ? files[2] : none;
  dovrik_test_ok(std::string(b.description) == "With a head" && std::string(b.mode) == "plan" &&
                     std::string(b.apply_to) == "*.c" && b.always && b.priority == 10 &&
                     std::string(b.body) == "Text b\r\npriority: 1\r\n",
                 "the head tells about the body and is no part of it");
  dovrik_test_ok(std::string(a.body).starts_with("---\nno head") && a.priority == 10 && !a.always,
                 "a head without an end is text");

  // Six more than the limit, so the count must stop at 64 and the cut must be reported.
  for (int i = 0; i < 70; i++)
    dovrik_test_write_file(home + "/.config/dovrik/instructions/" + std::to_string(i) + ".md", "x");
  dovrik_instructions_collect(DOVRIK_INSTRUCTIONS_USER, arena, &files, &count, &truncated);
  dovrik_test_ok(count == 64 && truncated, "no more than 64 files");
  dovrik_test_ok(dovrik_instructions_collect(2, arena, &files, &count, &truncated) == -22,
                 "an unknown scope is refused");

  // The "é" takes two bytes, the 100th and 101st, so a limit of 100 falls in its middle. The cut
  // must move back to 99 bytes, before the note about it is added.
  dovrik_test_write_file("./long.txt", std::string(99, 'x') + "é and more");
  const char* text = dovrik_prompt_file_read("./long.txt", 100, arena);
  dovrik_test_ok(
      text && std::string(text).starts_with(std::string(99, 'x') + "\n[dovrik-truncated:"),
      "a long file is cut between characters and says so");
  return dovrik_test_done();
}

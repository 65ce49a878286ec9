/*
 * Builds a small tree in the working directory and one file in the home folder, then compares the
 * sorted words for each typed text with a joined list.
 */
#include "term/editor/readline_path_complete.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "selftest/tap.h"

int test_readline_path_complete() {
  static constexpr struct {
    const char *typed, *words;
  } cases[] = {
      {"p/", "@p/link/ @p/repl.c @p/src/ "},
      {"p/.", "@p/.hidden "},
      {"p/re", "@p/repl.c "},
      {"p/src/", "@p/src/a "},
      {"~/only", "@~/only-here "},
      {"missing/", ""},
  };
  dovrik_test_plan(std::size(cases));
  for (const char* path : {"p/repl.c", "p/repl.o", "p/.hidden", "p/.git/HEAD", "p/node_modules/x",
                           "p/src/a", "p/refused"})
    dovrik_test_write_file(path, "");
  dovrik_test_write_file(std::string(getenv("HOME")) + "/only-here", "");
  // The link is relative to "p", which has to exist by now. Its result goes into every case, so a
  // failure here can't pass unseen.
  const bool linked = symlink("src", "p/link") == 0;
  for (const auto& c : cases) {
    auto words = dovrik_readline_complete_path(
        c.typed, [](const char* path) { return !strstr(path, "refused"); });
    // The listing has no fixed order.
    std::sort(words.begin(), words.end());
    std::string all;
    for (const std::string& word : words) all += word + " ";
    dovrik_test_ok(linked && all == c.words, c.typed);
  }
  return dovrik_test_done();
}

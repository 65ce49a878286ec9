// Plays the model in script/demo: prints its address, then answers until standard input ends.
#include <unistd.h>

#include <cstdio>

#include "selftest/model_server.h"

// Sets up a server object with five fixed replies, prints the string that base() returns, and then
// blocks on standard input while the server lives. The replies form one tool loop: two reads, an
// edit, a shell run and a closing answer, then a line to end on.
int main() {
  constexpr int pause_ms = 30;  // so that one can watch it write
  const dovrik_model_server_t server(std::vector<dovrik_model_reply_t>{
      {.text = "I look at the script and at its test.",
       .calls = {{"read_file", R"({"file_path":"words.sh"})"},
                 {"read_file", R"({"file_path":"test.sh"})"}},
       .pause_ms = pause_ms},
      {.text = "`total` is replaced in each round instead of growing.",
       .calls = {{"edit_file", R"j({"file_path":"words.sh","old_string":"total=$words",)j"
                               R"j("new_string":"total=$((total + words))"})j"}},
       .pause_ms = pause_ms},
      {.calls = {{"bash", R"({"command":"sh test.sh"})"}}, .pause_ms = pause_ms},
      {.text =
           "The total was that of the last file only, because `words.sh:6` replaced it in each "
           "round. Now it adds up, and the test passes.\n\n"
           "| file | words |\n|---|---:|\n| a.txt | 2 |\n| b.txt | 3 |\n| **total** | **5** |\n",
       .pause_ms = pause_ms},
      {.text = "My script ends here. `dovrik setup` connects a real model.", .pause_ms = pause_ms},
  });
  puts(server.base());
  // Standard output is fully buffered in a pipe, so a script waiting for the address would
  // otherwise hang.
  fflush(stdout);
  char byte;
  // End of input or a read error ends the loop; returning from main then destroys the server.
  while (read(STDIN_FILENO, &byte, 1) > 0) {
  }
}

// selftest/pty.h — runs a function as a user's program on a terminal of its own: the test types and
// reads the screen's bytes.
#pragma once

#include <sys/types.h>

#include <string>

class dovrik_test_pty {
 public:
  // Starts `body` in a child whose standard streams are the terminal, with TERM xterm-256color and
  // a UTF-8 locale; its result is the exit status.
  dovrik_test_pty(int rows, int cols, int (*body)());
  ~dovrik_test_pty();  // ends the child when it still runs
  dovrik_test_pty(const dovrik_test_pty&) = delete;
  dovrik_test_pty& operator=(const dovrik_test_pty&) = delete;

  // Waits up to 5 seconds for `text` behind what earlier calls have found.
  bool expect(const char* text);
  // Waits up to 5 seconds until the program reads single keys: before, the terminal itself acts on
  // some of them.
  bool reads_keys();
  void type(const char* keys);
  void resize(int rows, int cols);
  // What the user sees now, and all that has scrolled off.
  std::string screen() const;

  // Waits for the end of the child. Its exit status, -1 when a signal ended it or it hangs.
  int finish();

  pid_t child = -1;
  std::string output;  // everything so far, with the sequence for a resize where one happened
  std::string
      cursor_report;  // what the terminal answers when asked for its cursor; empty: the truth

 private:
  bool read_more(int wait_ms);
  int master_ = -1;
  int rows_, cols_;  // in the beginning
  size_t found_ = 0;
};

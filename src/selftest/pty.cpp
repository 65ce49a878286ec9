/*
 * Runs a function in a child process on a pseudo-terminal and plays the user at the other end. The
 * constructor opens the terminal and forks; from then on read_more() collects what the child
 * prints in `output` and answers its questions for the cursor. expect(), reads_keys() and finish()
 * all read through it, each with its own time limit, and screen() works out the picture from
 * everything collected.
 */
#include "selftest/pty.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "base/clock.h"
#include "platform/session_tmpdir.h"
#include "selftest/screen_model.h"

namespace {

constexpr int patience_ms = 5000;

[[noreturn]] void run_child(const char* terminal, int (*body)()) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);  // a test that was ended leaves nothing running
  // Only the leader of a session without a terminal can take one over with TIOCSCTTY, so this has
  // to come first.
  setsid();
  const int fd = open(terminal, O_RDWR);
  if (fd < 0 || ioctl(fd, TIOCSCTTY, 0) != 0) _exit(127);
  for (int stream = 0; stream < 3; stream++) dup2(fd, stream);
  // The terminal may itself have got one of the numbers 0 to 2, and then has to stay open.
  if (fd > 2) close(fd);
  for (const char* name : {"NO_COLOR", "COLORTERM", "TMUX", "LC_CTYPE", "LANG"}) unsetenv(name);
  for (const int key : {SIGINT, SIGQUIT}) signal(key, SIG_DFL);  // ignored in a background job
  setenv("TERM", "xterm-256color", 1);
  setenv("LC_ALL", "C.UTF-8", 1);
  setvbuf(stdout, nullptr, _IOLBF, 0);
  const int code = body();
  dovrik_platform_session_tmpdir_cleanup();
  exit(code);
}

}  // namespace

dovrik_test_pty::dovrik_test_pty(int rows, int cols, int (*body)()) : rows_(rows), cols_(cols) {
  char name[64];
  master_ = posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC);
  if (master_ < 0 || grantpt(master_) != 0 || unlockpt(master_) != 0 ||
      ptsname_r(master_, name, sizeof name) != 0)
    return;
  // Set before the fork, so that the child finds the right size at once. The size sequence that
  // resize() records is then dropped, as rows_ and cols_ already say it.
  resize(rows, cols);
  output.clear();
  fflush(nullptr);  // the child must not write the parent's buffers again
  child = fork();
  if (child == 0) run_child(name, body);
}

dovrik_test_pty::~dovrik_test_pty() {
  if (child > 0) {
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
  }
  if (master_ >= 0) close(master_);
}

bool dovrik_test_pty::read_more(int wait_ms) {
  pollfd input = {master_, POLLIN, 0};
  char bytes[4096];
  if (poll(&input, 1, wait_ms) <= 0) return false;
  const ssize_t n = read(master_, bytes, sizeof bytes);
  // Linux fails the read once the child's side is closed, so false means silence or the end.
  if (n <= 0) return false;
  constexpr std::string_view question = "\x1b[6n";
  // A question may be split between two reads, so the search starts three bytes back: one less
  // than its length, which finds "\x1b[6" plus "n" but no old question twice.
  size_t at = output.size() - std::min(output.size(), question.size() - 1);
  output.append(bytes, static_cast<size_t>(n));
  for (; (at = output.find(question, at)) != std::string::npos; at++) {
    const std::string truth = dovrik_test_cursor_report(output.substr(0, at), rows_, cols_);
    type((cursor_report.empty() ? truth : cursor_report).c_str());
  }
  return true;
}

bool dovrik_test_pty::expect(const char* text) {
  timespec deadline;
  dovrik_deadline_set(&deadline, patience_ms);
  for (;;) {
    // Starts behind the last match, so texts must be expected in the order in which they appear.
    const size_t at = output.find(text, found_);
    if (at != std::string::npos) {
      found_ = at + strlen(text);
      return true;
    }
    const long left = dovrik_deadline_remaining_ms(&deadline);
    if (left == 0 || !read_more(static_cast<int>(left))) return false;
  }
}

// Programs that read single keys turn ICANON off. Reading on meanwhile keeps the child from
// blocking on a full terminal.
bool dovrik_test_pty::reads_keys() {
  timespec deadline;
  dovrik_deadline_set(&deadline, patience_ms);
  termios settings;
  while (tcgetattr(master_, &settings) == 0 && (settings.c_lflag & ICANON)) {
    if (dovrik_deadline_remaining_ms(&deadline) == 0) return false;
    read_more(5);
  }
  return true;
}

void dovrik_test_pty::type(const char* keys) {
  size_t length = strlen(keys);
  while (length > 0) {
    const ssize_t n = write(master_, keys, length);
    if (n <= 0) return;
    keys += n;
    length -= static_cast<size_t>(n);
  }
}

// The sequence marks in `output` where the size changed; rows_ and cols_ keep the first size, from
// which the picture starts.
void dovrik_test_pty::resize(int rows, int cols) {
  winsize size = {};
  size.ws_row = static_cast<unsigned short>(rows);
  size.ws_col = static_cast<unsigned short>(cols);
  output += "\x1b[8;" + std::to_string(rows) + ";" + std::to_string(cols) + "t";
  ioctl(master_, TIOCSWINSZ, &size);
}

std::string dovrik_test_pty::screen() const {
  return dovrik_test_screen(output, rows_, cols_);
}

int dovrik_test_pty::finish() {
  timespec deadline;
  dovrik_deadline_set(&deadline, patience_ms);
  for (int status; child > 0 && dovrik_deadline_remaining_ms(&deadline) > 0;) {
    // Asks before reading: once the child has ended, the loop below drains its last output and
    // nothing can follow.
    const bool ended = waitpid(child, &status, WNOHANG) == child;
    while (read_more(ended ? 0 : 20)) {
    }
    if (!ended) continue;
    // The process is reaped, so the destructor must not kill a number that may belong to another
    // by now.
    child = -1;
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }
  return -1;
}

/*
 * Shows a text in a pager, or prints it when none starts. The filtered text is first written whole
 * into a memory file, which becomes the pager's standard input; unlike a pipe it needs nobody to
 * feed it, and the next candidate can read it again.
 */
#include "shell/pager.h"

#include <sys/mman.h>
#include <sys/wait.h>

#include <string>

#include "base/strutils.h"
#include "platform/shim.h"
#include "shell/repl_callbacks.h"
#include "shell/repl_state.h"
#include "term/editor/readline.h"
#include "term/foreign_text.h"
#include "term/output.h"
#include "tools/permission/tool_paths.h"

namespace {

// The pager stays in our process group, so that Ctrl-Z stops both. False when it didn't start.
bool run_pager(const char* command, int text_fd) {
  // Writing left the offset at the end, and a candidate that failed may have moved it, too.
  lseek(text_fd, 0, SEEK_SET);
  const std::string path = dovrik_tools_outer_path();
  const pid_t child = fork();
  if (child == 0) {
    // Blocked and ignored signals outlast exec, so the pager would inherit ours.
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    for (const int ignored : {SIGPIPE, SIGXFSZ}) signal(ignored, SIG_DFL);
    dup2(text_fd, STDIN_FILENO);
    setenv("PATH", path.c_str(), 1);
    execl("/bin/sh", "sh", "-c", command, nullptr);
    _exit(127);
  }
  int status = 0;
  while (child > 0 && waitpid(child, &status, 0) < 0 && errno == EINTR) {
  }
  // A pager that a signal ended counts as code 0: it did start, so the text isn't shown again.
  const int code = WIFEXITED(status) ? WEXITSTATUS(status) : 0;
  return child > 0 && code != 126 && code != 127;  // the shell's words for "no such program"
}

}  // namespace

void dovrik_pager_show(std::string_view text) {
  const std::string safe = dovrik_text_filtered(text, false);
  const dovrik_fd_t file(memfd_create("pager", MFD_CLOEXEC));
  const dovrik_readline_t* editor = dovrik_repl_current ? dovrik_repl_current->editor : nullptr;
  const bool for_browser = editor && editor->from_extra;  // which could neither see nor leave it
  if (!for_browser && file &&
      write(file.get(), safe.data(), safe.size()) == static_cast<ssize_t>(safe.size())) {
    const dovrik_repl_handover_t handover;
    for (const char* command : {static_cast<const char*>(getenv("PAGER")), "less -R", "more"})
      if (dovrik_is_set(command) && run_pager(command, file.get())) return;
  }
  dovrik_out_write(stdout, safe.data(), safe.size());
}

#include "term/term_setup.h"

#include <csignal>

#include "base/io_interrupt.h"
#include "platform/signals.h"
#include "platform/ui_hooks.h"
#include "term/live_region.h"
#include "term/terminal.h"

namespace {

void handle(int sig, void (*handler)(int)) {
  struct sigaction action = {};
  action.sa_handler = handler;
  sigaction(sig, &action, nullptr);
}

// The signal raised here stops or ends the process as soon as the handler returns.
void give_terminal_back(int sig) {
  dovrik_term_signal_restore();
  handle(sig, SIG_DFL);
  raise(sig);
}

void dovrik_startup_on_sigcont(int) {
  handle(SIGTSTP, give_terminal_back);
  dovrik_flag_set(&dovrik_term_resize_pending, 1);
  dovrik_term_signal_resume();
}

}  // namespace

void dovrik_term_install_hooks() {
  dovrik_platform_set_ui_hooks(dovrik_lr_notice, dovrik_term_poll);
}

void dovrik_startup_install_signals() {
  dovrik_signals_install();
  dovrik_interrupt_register(&dovrik_interrupted);
  handle(SIGTSTP, give_terminal_back);
  handle(SIGCONT, dovrik_startup_on_sigcont);
  struct sigaction quit;  // a shell has its background jobs ignore it
  if (sigaction(SIGQUIT, nullptr, &quit) == 0 && quit.sa_handler == SIG_DFL)
    handle(SIGQUIT, give_terminal_back);
}

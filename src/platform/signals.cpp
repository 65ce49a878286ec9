#include "platform/signals.h"

#include <execinfo.h>
#include <ucontext.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <initializer_list>

#include "base/io_interrupt.h"
#include "platform/thread.h"

int dovrik_interrupted = 0;
int g_sigterm = 0;

namespace {

struct {
  int recorded;
  dovrik_thread_t thread;
} main_thread;

std::atomic<void*> active_session;
std::atomic<void (*)()> crash_hook;

struct {
  int started;
  int running;     // cleared by stop, polled by the thread
  int wakes_main;  // the main thread takes SIGINT itself, which breaks its blocking calls
  dovrik_thread_t thread;
} wait_mode;

sigset_t wait_set() {
  sigset_t set;
  sigemptyset(&set);
  sigaddset(&set, SIGINT);
  sigaddset(&set, SIGTERM);
  return set;
}

void note_sigint() {
  dovrik_flag_set(&dovrik_interrupted, 1);
}

void note_sigterm() {
  dovrik_flag_set(&g_sigterm, 1);
  dovrik_flag_set(&dovrik_interrupted, 1);
}

void dovrik_signals_on_sigterm(int) {
  dovrik_set_interrupted(1);
  note_sigterm();
}

void dovrik_signals_write_stderr(const char* s) {
  [[maybe_unused]] const ssize_t n = write(STDERR_FILENO, s, strlen(s));
}

void write_program_counter(const void* context) {
  const auto& machine = static_cast<const ucontext_t*>(context)->uc_mcontext;
#if defined(__x86_64__)
  auto pc = static_cast<unsigned long long>(machine.gregs[REG_RIP]);
#elif defined(__aarch64__)
  auto pc = static_cast<unsigned long long>(machine.pc);
#else
#error "name the program counter of this processor"
#endif
  char digits[] = "................\n";
  char* first = digits + 16;
  do {
    *--first = "0123456789abcdef"[pc & 15];
  } while (pc >>= 4);
  dovrik_signals_write_stderr("[dovrik] faulting pc: 0x");
  dovrik_signals_write_stderr(first);
}

int fatal_signal;

// The first backtrace allocates memory and waits forever when the crash came from inside the heap.
void dovrik_signals_limit_report(int sig) {
  fatal_signal = sig;
  signal(SIGALRM, [](int) { _exit(128 + fatal_signal); });
  sigset_t set;
  sigemptyset(&set);
  sigaddset(&set, SIGALRM);
  dovrik_thread_sigmask(SIG_UNBLOCK, &set, nullptr);
  alarm(1);
}

// Reports a crash with nothing but direct writes: the heap and stdio may be what is broken.
void dovrik_signals_on_fatal(int sig, siginfo_t*, void* context) {
  if (const auto hook = crash_hook.load()) hook();
  if (context) write_program_counter(context);
  dovrik_signals_write_stderr("[dovrik] fatal signal\n");
  dovrik_signals_limit_report(sig);
  void* frames[32];
  const int count = backtrace(frames, 32);
  if (count > 0) {
    dovrik_signals_write_stderr("[dovrik] backtrace:\n");
    backtrace_symbols_fd(frames, count, STDERR_FILENO);
  }
  signal(sig, SIG_DFL);
  raise(sig);
  _exit(128 + sig);
}

// Stop wakes the wait thread with it; helper threads have it blocked from their start.
constexpr int wake_signal = SIGUSR1;

void* dovrik_signals_wait_thread(void*) {
  sigset_t set = wait_set();
  sigaddset(&set, wake_signal);
  while (dovrik_flag_get(&wait_mode.running)) {
    const int sig = sigwaitinfo(&set, nullptr);
    if (sig == SIGTERM) note_sigterm();
    if (sig != SIGINT) continue;
    note_sigint();
    if (wait_mode.wakes_main) dovrik_thread_kill(main_thread.thread, SIGINT);
  }
  return nullptr;
}

}  // namespace

void dovrik_signals_on_sigint(int) {
  dovrik_set_interrupted(1);
  note_sigint();
}

void dovrik_signals_install() {
  main_thread = {1, dovrik_thread_self()};
  struct sigaction action = {};
  action.sa_handler = SIG_IGN;
  // Writes to a closed pipe or beyond `ulimit -f` fail, and are reported, instead of killing.
  for (const int sig : {SIGPIPE, SIGXFSZ}) sigaction(sig, &action, nullptr);
  // No SA_RESTART: a blocked call returns, and its loop looks at the interrupt flag.
  action.sa_handler = dovrik_signals_on_sigint;
  sigaction(SIGINT, &action, nullptr);
  action.sa_handler = dovrik_signals_on_sigterm;
  sigaction(SIGTERM, &action, nullptr);
  // The terminal is gone: end like that, and take the running tools along. Unless nohup said no.
  struct sigaction hangup;
  if (sigaction(SIGHUP, nullptr, &hangup) == 0 && hangup.sa_handler != SIG_IGN)
    sigaction(SIGHUP, &action, nullptr);
  // An endless recursion leaves no room for a handler on the main thread's own stack.
  static char spare_stack[65536];
  const stack_t alternate = {spare_stack, 0, sizeof spare_stack};
  sigaltstack(&alternate, nullptr);
  action.sa_sigaction = dovrik_signals_on_fatal;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK;
  for (const int sig : {SIGSEGV, SIGABRT, SIGBUS, SIGILL, SIGFPE}) sigaction(sig, &action, nullptr);
}

int dovrik_signals_interrupt_main() {
  dovrik_set_interrupted(1);
  return main_thread.recorded ? dovrik_thread_kill(main_thread.thread, SIGINT) : 0;
}

void dovrik_signals_set_session(void* session) {
  active_session = session;
}

void* dovrik_signals_session() {
  return active_session;
}

void dovrik_signals_set_crash_hook(void (*hook)()) {
  crash_hook = hook;
}

int dovrik_signals_start_thread() {
  if (wait_mode.started) return 0;
  const sigset_t set = wait_set();
  if (const int error = dovrik_thread_sigmask(SIG_BLOCK, &set, nullptr)) return error;
  wait_mode.wakes_main =
      main_thread.recorded && !dovrik_thread_equal(main_thread.thread, dovrik_thread_self());
  dovrik_flag_set(&wait_mode.running, 1);
  const int error =
      dovrik_thread_create_helper(&wait_mode.thread, 0, dovrik_signals_wait_thread, nullptr);
  if (error) {
    dovrik_thread_sigmask(SIG_UNBLOCK, &set, nullptr);
    return error;
  }
  wait_mode.started = 1;
  return 0;
}

int dovrik_signals_stop_thread() {
  if (!wait_mode.started) return 0;
  dovrik_flag_set(&wait_mode.running, 0);
  dovrik_thread_kill(wait_mode.thread, wake_signal);
  dovrik_thread_join(wait_mode.thread, nullptr);
  wait_mode.started = 0;
  const sigset_t set = wait_set();
  return dovrik_thread_sigmask(SIG_UNBLOCK, &set, nullptr);
}

// platform/signals.h — what the process does on Ctrl-C, termination requests and crashes.
//
// SIGINT and SIGTERM only set flags and make blocking calls return EINTR; a hangup counts as
// SIGTERM; SIGPIPE and SIGXFSZ are ignored; a fatal signal puts the terminal back in order, prints
// a short report and ends the process with status 128 + signal.
#pragma once

// Read and written by handlers and other threads: use dovrik_flag_get and dovrik_flag_set.
extern int dovrik_interrupted;  // set by SIGINT and SIGTERM
extern int g_sigterm;           // 1 once SIGTERM has arrived

// Installs the handlers and records the caller as the main thread. Calling again is harmless.
void dovrik_signals_install();

// Interrupts the main thread from another one: sets the caller's bound flag and sends SIGINT to the
// main thread. 0 or a negative errno.
int dovrik_signals_interrupt_main();

// The active runtime session, for whoever has to find it from outside a call; NULL before the
// session exists and after it is gone.
void dovrik_signals_set_session(void* session);
void* dovrik_signals_session();

// Registers what a crash calls first, to give the terminal back as it was found (NULL: nothing).
// The hook runs in the signal handler and must be async-signal-safe.
void dovrik_signals_set_crash_hook(void (*hook)());

// Alternative to the handlers: SIGINT and SIGTERM are blocked in the caller and the threads it
// creates afterwards, and a thread waits for them and sets the flags. Stop undoes it. Both return 0
// or a negative errno, also when there is nothing to do.
int dovrik_signals_start_thread();
int dovrik_signals_stop_thread();

// The handler of SIGINT, for whoever has to take the signal over for a while and pass it on.
void dovrik_signals_on_sigint(int sig);

// platform/process.h — child processes: spawning, capturing their output, ending them.
//
// Every child leads a session and a process group of its own (group id = its pid), starts with
// default signal actions and an empty mask, and inherits only descriptors without close-on-exec.
// Calls return 0, or -1 with errno, unless they say otherwise. Exit codes are the exit status, or
// -1 when a signal ended the child or it could not be waited for.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "platform/shim.h"

// One spawned child. Exactly one of dovrik_platform_proc_wait, _kill, _capture or _capture_bidi
// consumes the handle.
struct dovrik_proc_t {
  int pid;
  int stdout_fd;    // our end of the child's standard output, -1 without one
  bool holds_slot;  // counts against dovrik_platform_proc_limit
};

struct dovrik_proc_opts_t {
  int stderr_mode;    // 1 into standard output, 2 inherited, else /dev/null
  char* const* envp;  // NULL: the current environment
  const char* cwd;    // NULL: inherited
  // Descriptors that the child keeps, under their numbers.
  std::span<const dovrik_fd_t> kept = {};
};

// ---- Spawning. `use_path` searches PATH for `path`.

// Standard input from /dev/null, standard output to a pipe, standard error as `opts` says (NULL:
// all defaults). Waits while too many children run; EAGAIN when that wait was interrupted.
int dovrik_platform_proc_spawn_opts(const char* path, char* const* argv, bool use_path,
                                    const dovrik_proc_opts_t* opts, dovrik_proc_t** out);
int dovrik_platform_proc_spawn(const char* path, char* const* argv, bool use_path,
                               dovrik_proc_t** out);

// The same with a pipe for each of the three streams; the caller owns our ends. *pid is also in the
// handle, whose stdout_fd is -1. On failure the outputs are NULL and -1.
int dovrik_platform_proc_spawn_bidi(const char* path, char* const* argv, bool use_path,
                                    const dovrik_proc_opts_t* opts, dovrik_proc_t** out,
                                    int* stdin_w, int* stdout_r, int* stderr_r, int* pid);

// Starts a child in the background: no handle and no slot, both outputs go to the existing file
// `log_path`, which must be no link (appended or truncated). Its standard input is /dev/null, or
// with `keep_stdin` a pipe whose write end lands in *stdin_w. The caller polls *pid until it has
// ended.
int dovrik_platform_proc_spawn_bg(const char* path, char* const* argv, bool use_path,
                                  const dovrik_proc_opts_t* opts, const char* log_path, bool append,
                                  bool keep_stdin, int* stdin_w, int* pid);

// Starts a long-lived server through "/bin/sh -c": pipes for input and output, standard error to
// /dev/null, no other descriptor, the named variables added to the environment (NULL values and
// empty names are skipped). No slot; the caller signals and waits by pid.
int dovrik_platform_proc_spawn_sh(const char* command, const char** env_names,
                                  const char** env_values, size_t env_count, int* pid, int* stdin_w,
                                  int* stdout_r);

// ---- Handles

int dovrik_platform_proc_stdout_fd(const dovrik_proc_t* proc);  // -1 for NULL

// Closes the pipe, waits for the child and frees the handle. exit_code may be NULL.
int dovrik_platform_proc_wait(dovrik_proc_t* proc, int* exit_code);

// Sends SIGKILL to the child, then the same. NULL is fine.
void dovrik_platform_proc_kill(dovrik_proc_t* proc);

// Takes over an output that others may still write to: they neither fail nor stand still, also
// after our own end. The descriptor stays the caller's.
void dovrik_platform_leave_output(int fd);

// ---- Capturing: read everything until the child has closed its output and ended. Whatever ends
// the capture early kills the child's whole process group. The handle is always consumed.

enum {
  DOVRIK_PROC_ERROR = -1,
  DOVRIK_PROC_OK = 0,
  DOVRIK_PROC_CAPPED = 1,  // more output than `cap`; the rest was read and dropped
  DOVRIK_PROC_TIMEOUT = 2,
  DOVRIK_PROC_INTERRUPTED = 3,
  DOVRIK_PROC_STOPPED = 4  // by the line callback
};

// What becomes of jobs that the child leaves running. Unless they are awaited, the capture ends
// with the child, whoever else holds its output open.
enum { DOVRIK_PROC_JOBS_AWAITED, DOVRIK_PROC_JOBS_LIVE_ON, DOVRIK_PROC_JOBS_END };

// Gets a line without its newline (at most its first 4095 bytes, not NUL-terminated); non-zero
// stops the capture.
using dovrik_proc_line_fn = int (*)(const char* line, size_t len, void* user);

struct dovrik_proc_capture_opts_t {
  size_t cap;      // most bytes kept in the buffer; 0 keeps nothing
  int timeout_ms;  // 0 or less: none
  bool check_interrupt;
  dovrik_proc_line_fn line_fn;  // may be NULL
  void* user;
  int grace_ms = 0;  // the group gets SIGTERM and this long to end by itself before it is killed
  int jobs = DOVRIK_PROC_JOBS_AWAITED;
  std::string* ended_jobs = nullptr;  // with JOBS_END: gets the commands that were ended
};

// `buf` holds `cap` bytes and is not terminated. Capped output is cut at a whole UTF-8 character.
int dovrik_platform_proc_capture(dovrik_proc_t* proc, const dovrik_proc_capture_opts_t* opts,
                                 char* buf, size_t* out_len, int* exit_code);

struct dovrik_proc_io_t {
  int stdin_fd, stdout_fd, stderr_fd;  // as dovrik_platform_proc_spawn_bidi returned them, or -1
  std::string_view input;              // written to the child
  size_t out_cap, err_cap;             // buffer sizes with the terminator; 0 drops the stream
  int timeout_ms;                      // 0 or less: none
  bool check_interrupt;
};

struct dovrik_proc_bidi_result_t {
  size_t out_len, err_len;  // without the terminator
  bool out_truncated, err_truncated;
};

// Feeds the input while reading both outputs into the NUL-terminated buffers, then closes all three
// descriptors. Too much output only sets a truncated flag.
int dovrik_platform_proc_capture_bidi(dovrik_proc_t* proc, const dovrik_proc_io_t* io,
                                      char* out_buf, char* err_buf,
                                      dovrik_proc_bidi_result_t* result, int* exit_code);

// Runs a program to its end and keeps the first cap - 1 bytes of its output, NUL-terminated.
// Returns how many, or -1.
int dovrik_platform_run_capture(const char* path, char* const* argv, char* buf, size_t cap,
                                int* exit_code);

// Runs a program (found through PATH) on the user's terminal, as its foreground job. Returns the
// exit code, 127 when it can't be executed, -1 when a signal ended it, it could not be started or
// we are in the background ourselves (a message tells the user).
int dovrik_platform_run_foreground(char* const* argv);

// ---- Running a function in a child, so that it can be stopped or crash without harm

enum {
  DOVRIK_ISOLATED_ERROR = -1,
  DOVRIK_ISOLATED_OK = 0,
  DOVRIK_ISOLATED_TIMEOUT = 1,
  DOVRIK_ISOLATED_INTERRUPTED = 2,
  DOVRIK_ISOLATED_CHILD_FAIL = 3,  // fn returned something else than 0
  DOVRIK_ISOLATED_SIGNALED = 4
};

// Runs in the child: writes its answer to write_fd, the only descriptor beside 0 to 2. The child
// sees the caller's memory as it was; nothing that it changes comes back.
using dovrik_isolated_fn = int (*)(int write_fd, void* arg);

// Keeps the first `cap` bytes that fn writes. Returns 0 with a DOVRIK_ISOLATED_ value in *status,
// or -1 when the child could not be started.
int dovrik_platform_run_isolated(dovrik_isolated_fn fn, void* arg, int timeout_ms, char* buf,
                                 size_t cap, size_t* out_len, int* status);

// ---- Processes by pid

int dovrik_platform_proc_signal(int pid, int sig);   // signal 0 only probes
int dovrik_platform_pgrp_signal(int pgrp, int sig);  // the whole group
// Of `pid` and all that runs for it, whoever handles the signal. It would end the others, such as
// the shell before a command or the `tee` beside it, and leave the command out of reach. Where
// nobody handles it, those get it that have started no others.
int dovrik_platform_command_signal(int pid, int sig);
int dovrik_platform_proc_alive(int pid);  // 1 or 0; a zombie is not alive

// The commands of a process group, such as "sleep 60 (PID 123)"; "" when none runs.
std::string dovrik_platform_group_commands(int pgrp);

// Is anybody of the group left, be it about to end? A sandbox's first process is until all others
// in it are gone, whatever their group.
bool dovrik_platform_group_lives(int pgrp);

// Looks whether a child has ended, without waiting: 0 it runs, 1 it ended (*exit_code its status
// and *signaled 0, or -1 and the signal), -EINVAL for pid <= 0, else a negative errno.
int dovrik_platform_proc_poll(int pid, int* exit_code, int* signaled);

struct dovrik_platform_procinfo_t {
  uint64_t rss_bytes, vm_size_bytes;
  int64_t utime_ms, stime_ms;  // with those of children that have ended
  char state;                  // as in /proc/<pid>/stat: R, S, D, Z, T, ...
  int threads;
};

// The figures of a process and of all that runs for it, added up; the state is that of the busiest.
// 0, -EINVAL, -ESRCH no such process, -EIO unreadable figures, -ENOSYS without /proc, or another
// negative errno.
int dovrik_platform_proc_info(int pid, dovrik_platform_procinfo_t* out);

// ---- How many children run at once: DOVRIK_MAX_PROCESSES, else four a processor, 4 to 32

int dovrik_platform_proc_limit();  // 0 or less: no limit
int dovrik_platform_proc_slots_in_use();

// Taken and given back by the spawning calls; for whoever forks by itself. Acquire waits for a free
// slot and returns -1 when the thread's interrupt flag is set.
int dovrik_platform_proc_slot_acquire();
void dovrik_platform_proc_slot_release();

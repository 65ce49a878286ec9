// packs/commands/bgproc.h — the commands that the bash tool left running in the background.
//
// One registry of 64 places for the process, safe to use from any thread. Only its processes may be
// signalled, read or written to. Ended ones stay listed until their place is needed. Nothing here
// blocks for long.
#pragma once

#include <sys/types.h>

#include "tools/tool.h"

// A copy, valid for as long as the caller likes.
struct dovrik_bgproc_status_t {
  int pid;
  int64_t start_ms;  // monotonic
  int64_t elapsed_ms;
  int64_t output_bytes;  // size of the log
  bool alive;
  bool reaped;
  int exit_code;  // -1 after death by a signal
  int signal;     // 0 after a normal exit
  char command[256];
  char log_path[512];
};

// True when a further process can be tracked; makes room by forgetting the oldest ended one.
bool dovrik_bgproc_has_room();
// 0, -22 for a bad pid, -28 when there is no room, which a progress line tells.
int dovrik_bgproc_track(int pid, const char* command, const char* log_path,
                        const dovrik_tool_ctx_t* ctx, bool in_sandbox = false);
// Hands over the write end of the process's standard input. 0, -22, or -2 for an unknown pid.
int dovrik_bgproc_set_stdin(int pid, int fd);

// Removes the logs and ends what runs in the sandbox. Other commands live on.
void dovrik_bgproc_cleanup_at_exit();

size_t dovrik_bgproc_count();
size_t dovrik_bgproc_live_count();
// Stores the first `max` pids (`out` may be NULL) and returns their number.
size_t dovrik_bgproc_live_pids(int* out, size_t max);

// 0, -22, or -2 for an unknown pid.
int dovrik_bgproc_snapshot(int pid, dovrik_bgproc_status_t* out);
size_t dovrik_bgproc_snapshot_all(dovrik_bgproc_status_t* out, size_t max);

// SIGHUP, SIGUSR1 and SIGUSR2 go to the command behind its shell, others to all of its group.
// 0, -22 for a signal that is not on offer, -2 when no such process is alive, else -errno.
int dovrik_bgproc_signal(int pid, int sig);
// Bytes written; -22, -2 as above, -60 without an input pipe, -32 when the process closed it, else
// -errno.
ssize_t dovrik_bgproc_write_stdin(int pid, const char* data, size_t len);
int dovrik_bgproc_close_stdin(int pid);  // 0, -22, or -2 when there is no pipe

// "alive", "gone", "exited(0)" or "killed(sig 9)"; at most 31 characters.
void dovrik_bgproc_state_word(const dovrik_bgproc_status_t* status, char out[32]);

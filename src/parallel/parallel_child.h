// parallel/parallel_child.h — one attempt of one job: starts the shell, feeds it, reads it, ends
// it.
#pragma once

#include <functional>
#include <mutex>

#include "parallel/parallel.h"

struct dovrik_parallel_attempt_t {
  const dovrik_parallel_shell_t& shell;
  const std::string& command;
  std::string_view input;
  int timeout_ms;
  int stop_fd;  // becomes readable when the job shall be killed
  // Gets the output in pieces; stream 0 is standard output, 1 standard error.
  std::function<void(int stream, std::string_view piece)> on_output;
};

struct dovrik_parallel_outcome_t {
  int exit_code = -1;   // -1 after a signal, also ours
  int start_error = 0;  // an errno
  bool stopped = false;
};

// The place of a worker's running job. The calling thread must have SIGPIPE blocked.
class dovrik_parallel_child_t {
 public:
  // Returns when the shell has ended and its outputs are closed, or its process group was killed.
  dovrik_parallel_outcome_t run(const dovrik_parallel_attempt_t& attempt);

  // Sends a signal to the job, if there is one. For other threads.
  void signal(int number);

 private:
  void publish(int pid);

  std::mutex lock_;
  int pid_ = 0;  // while nobody else can get that number
};

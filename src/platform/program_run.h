// platform/program_run.h — runs a program to its end and keeps what it prints. For a child that is
// fed, or that outlives the call, see platform/process.h.
#pragma once

#include <string>
#include <vector>

#include "platform/process.h"

struct dovrik_program_t {
  std::vector<std::string> words;         // the first one is looked up on PATH, unless it has a "/"
  char* const* environment = nullptr;     // NULL: our own
  size_t cap = 0;                         // most bytes of output to keep
  int timeout_ms = 0;                     // 0: none
  dovrik_proc_line_fn line_fn = nullptr;  // sees every line, also beyond the cap
  void* user = nullptr;
  bool drops_errors = false;           // for output that is parsed
  bool ends_jobs = false;              // what the program leaves running lives on otherwise
  std::vector<dovrik_fd_t> kept = {};  // descriptors that it gets, under their numbers
};

struct dovrik_program_result_t {
  bool started = false;
  int status = DOVRIK_PROC_ERROR;
  int exit_code = -1;      // also when the program had to be ended
  std::string output;      // both streams as they came
  std::string ended_jobs;  // the commands of those, such as "sleep 60 (PID 123)"
};

// At the time limit and on an interrupt the program gets a moment to take its lock files away.
dovrik_program_result_t dovrik_program_run(const dovrik_program_t& program);

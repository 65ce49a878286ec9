// packs/commands/program_run.h — runs a program of the user's to its end and keeps what it prints.
#pragma once

#include <string>
#include <vector>

#include "platform/process.h"

struct dovrik_arena_t;

struct dovrik_program_t {
  std::vector<std::string> words;  // the first one is looked up on PATH
  char* const* environment;        // NULL: our own
  size_t cap;                      // most bytes of output to keep
  int timeout_ms;
  dovrik_proc_line_fn line_fn = nullptr;  // sees every line, also beyond the cap
  void* user = nullptr;
  bool drops_errors = false;  // for output that is parsed
};

struct dovrik_program_result_t {
  bool started = false;
  int status = DOVRIK_PROC_ERROR;
  int exit_code = -1;  // also when the program had to be ended
  std::string output;  // both streams as they came
};

// At the time limit and on an interrupt the program gets a moment to take its lock files away.
dovrik_program_result_t dovrik_program_run(const dovrik_program_t& program);

// The output as a result can carry it: without NUL bytes, and when it was capped with a line that
// says so and gives the hint.
std::string dovrik_program_text(const dovrik_program_result_t& result, const char* hint,
                                dovrik_arena_t* arena);

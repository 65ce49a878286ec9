// parallel/parallel.h — runs a shell command for each item, or for each block of a stream, several
// at a time.
//
// Every worker (parallel_workers.h) takes the next job (parallel_jobs.h), runs it
// (parallel_child.h) and delivers what it wrote (parallel_report.h). The caller's thread only
// watches for an interrupt. Jobs are made when they are taken, so a product of sources or a stream
// of any length needs no memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/shim.h"

enum {
  DOVRIK_ERR_PARALLEL_NOMEM = -1061,  // also: more jobs than can be counted
  DOVRIK_ERR_PARALLEL_INTERRUPTED = -1063,
  DOVRIK_ERR_PARALLEL_RESOURCE = -1065,  // no thread or descriptor to be had
};

// Kept of each output stream of a job, unless lines are delivered as they come.
inline constexpr size_t DOVRIK_PARALLEL_OUTPUT_CAP = 4 << 20;

enum { DOVRIK_PARALLEL_BAR = 1, DOVRIK_PARALLEL_ETA, DOVRIK_PARALLEL_COUNTER };

// What runs a command: `words`, then the command.
struct dovrik_parallel_shell_t {
  const char* program = "/bin/sh";  // looked up on PATH, unless it has a "/"
  std::vector<const char*> words = {"sh", "-c"};
  char* const* envp = nullptr;
  std::span<const dovrik_fd_t> kept = {};  // descriptors that it gets, under their numbers
};

// The strings stay the caller's.
struct dovrik_parallel_opts_t {
  int jobs = -1;  // at once; negative: one a processor; 0: as many as the process limit allows
  bool keep_order = false;
  bool line_buffer = false;  // deliver lines as they come, whatever keep_order says
  bool tag = false;
  const char* tagstring = nullptr;  // a template; null: "{}", for blocks "{#}"
  const char* colsep = nullptr;     // a regular expression that cuts items into columns
  bool header = false;              // the first item names the columns
  bool xapply = false;              // take several sources side by side, not in all combinations
  bool shuf = false;
  bool null_sep = false;              // items that are read end with NUL
  int max_args = 0;                   // items a job
  int max_lines = 0;                  // the same, where max_args is below 2
  bool dry_run = false;               // print the commands, and touch nothing
  const char* results_dir = nullptr;  // gets SEQ/stdout, SEQ/stderr and SEQ/exitcode
  const char* joblog = nullptr;       // written anew
  bool follow_links = true;           // in the two paths above
  int timeout_ms = 0;                 // of one attempt; 0 or less: none
  int retries = 0;                    // further attempts
  double delay_sec = 0;               // between any two starts
  bool pipe = false;                  // jobs get blocks of the input, not items
  size_t block_size = 0;              // 0: 1 MiB
  int progress = 0;                   // DOVRIK_PARALLEL_BAR …
  const char* halt = nullptr;         // "now,fail=1", "soon,success=3"
  bool check_interrupt = false;
  bool stops_with_us = false;  // Ctrl-Z stops the jobs too, until we go on
  bool fixed_slots = false;    // {%} follows from the job's number, not from which worker is free
  size_t output_limit = 0;     // of all jobs together, beyond which it is dropped; 0: none
  dovrik_parallel_shell_t shell = {};

  // Results of the last run.
  int truncated_jobs = 0;
  uint64_t dropped_bytes = 0;
};

// A copy of `from` (may be null) with the defaults worked out; null without memory.
dovrik_parallel_opts_t* dovrik_parallel_opts_new(const dovrik_parallel_opts_t* from);
void dovrik_parallel_opts_free(dovrik_parallel_opts_t* opts);
int dovrik_parallel_truncated_jobs(const dovrik_parallel_opts_t* opts);

int dovrik_parallel_ncpu();

struct dovrik_parallel_halt_t {
  bool now = false;  // running jobs are killed; else they may end
  int64_t failures = 0, successes = 0;
};
// False for a malformed rule. Null and "" are the rule that never halts.
bool dovrik_parallel_parse_halt(const char* text, dovrik_parallel_halt_t* out);

using dovrik_parallel_source_t = std::vector<std::string>;

// The commands that a run of these sources with `fixed_slots` starts, in the order of the input.
std::vector<std::string> dovrik_parallel_commands(
    dovrik_parallel_opts_t opts, const char* command,
    std::span<const dovrik_parallel_source_t> sources);

// Runs the template `command` (parallel_template.h). Without sources the items come from
// `input_fd`, as the blocks do. Returns the number of jobs that failed, never ran or lost output;
// those that a halt rule skipped or killed don't count. Else a DOVRIK_ERR_PARALLEL_ code, -22 for a
// bad option, or the negative errno of an input or output that failed, with words on `err`. No job
// outlives the call.
int dovrik_parallel_run(dovrik_parallel_opts_t* opts, const char* command,
                        std::span<const dovrik_parallel_source_t> sources, int input_fd, FILE* out,
                        FILE* err);

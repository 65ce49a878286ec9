// parallel/parallel_report.h — where the output of jobs goes: the two streams, in order or as it
// comes, the results folder, the job log, the progress lines.
#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "parallel/parallel.h"
#include "platform/shim.h"

// Writes the data with the tag (null: none) and a tab before each line.
void dovrik_parallel_write_tagged(FILE* out, const char* tag, std::string_view data);

// What one job has written, and how it ended.
struct dovrik_parallel_output_t {
  int64_t seq = 0, slot = 0;
  int64_t start_ms = 0;  // by the wall clock
  std::string tag = {};
  int exit_code = -1;
  bool truncated = false;

  struct stream_t {
    std::string text = {};  // not delivered yet
    bool mid_line = false;  // a line too long to wait for has been begun
    dovrik_fd_t file{-1};   // in the results folder
  } streams[2] = {};
  dovrik_fd_t folder{-1};
};

// For all workers of a run at once. The first failure to write sticks, and is told on `err`.
class dovrik_parallel_report_t {
 public:
  dovrik_parallel_report_t(const dovrik_parallel_opts_t& opts, FILE* out, FILE* err)
      : opts_(opts), streams_{out, err} {}

  int open();  // the log and the results folder; returns error()

  void begin_attempt(dovrik_parallel_output_t* job);  // forgets the one before
  void add(dovrik_parallel_output_t* job, int stream, std::string_view piece);
  void finish(dovrik_parallel_output_t job, size_t total_jobs);

  int close();  // delivers what waited for jobs that never came; returns error()

  int error() const { return error_; }  // 0 or a negative errno
  uint64_t dropped_bytes() const { return dropped_; }
  int64_t delivered() const { return delivered_; }  // all jobs up to this one, with keep_order

 private:
  void admit(std::string* text);
  void deliver(dovrik_parallel_output_t* job, int stream, std::string_view text);
  void deliver(dovrik_parallel_output_t* job);
  int open_named(const char* path, int flags) const;
  dovrik_fd_t create(const dovrik_parallel_output_t& job, const char* name);
  void store(const dovrik_fd_t& file, std::string_view data, const char* path);
  void show_progress(size_t total_jobs);
  void fail(const char* what);

  const dovrik_parallel_opts_t& opts_;
  FILE* const streams_[2];
  dovrik_fd_t log_, results_;
  const int64_t start_ms_ = dovrik_platform_monotonic_ms();
  std::atomic<int> error_ = 0;
  std::atomic<int64_t> delivered_ = 0;

  std::mutex lock_;  // of the streams, the log and what follows
  std::map<int64_t, dovrik_parallel_output_t> waiting_;
  size_t done_ = 0;
  uint64_t admitted_ = 0, dropped_ = 0;
};

int64_t dovrik_parallel_wall_ms();

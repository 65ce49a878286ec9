// parallel/parallel_jobs.h — makes the jobs of a run, one at a time, and their commands.
#pragma once

#include <memory>

#include "parallel/parallel.h"
#include "parallel/parallel_template.h"

struct dovrik_regex_t;

// Compiles the option `colsep`; the caller frees the result. Null when it is malformed.
dovrik_regex_t* dovrik_parallel_compile_colsep(const char* pattern);

// Adds the parts of `text` between the separator's matches; without a separator the whole text.
void dovrik_parallel_split_columns(const dovrik_regex_t* separator, std::string_view text,
                                   std::vector<std::string>* columns);

// Reading sees the thread's interrupt flag.
class dovrik_parallel_jobs_t {
 public:
  // The options and the sources must outlive it.
  explicit dovrik_parallel_jobs_t(const dovrik_parallel_opts_t& opts) : opts_(opts) {}
  ~dovrik_parallel_jobs_t();

  // 0, or a code as of dovrik_parallel_run.
  int open(std::string_view command, std::span<const dovrik_parallel_source_t> sources,
           int input_fd);

  // 1 with the next job, 0 at the end, or a negative code. One thread at a time.
  int next(dovrik_parallel_job_t* job);

  // All jobs; of blocks those read so far.
  size_t count() const { return count_; }

  bool names_slot() const { return command_.has_slot; }

  // These two are for any thread. Null, or why the job can't be run.
  const char* command(const dovrik_parallel_job_t& job, std::string* out) const;
  std::string tag(const dovrik_parallel_job_t& job) const;

 private:
  int count_jobs();
  void fill_columns(size_t index, dovrik_parallel_job_t* job) const;
  int read_items();
  int read_block(std::string* block);
  int read_more(std::string* text, size_t wanted);

  const dovrik_parallel_opts_t& opts_;
  std::span<const dovrik_parallel_source_t> sources_;
  dovrik_parallel_source_t read_;
  dovrik_regex_t* separator_ = nullptr;
  dovrik_parallel_template_t command_, tag_;
  bool quote_ = true;
  size_t first_ = 0, group_ = 1;  // of a single source
  size_t count_ = 0, taken_ = 0;
  std::unique_ptr<size_t[]> order_;  // when shuffled
  int input_fd_ = -1;
  bool input_ended_ = false;
  std::string rest_;  // read, but in no block yet
};

// parallel/parallel_workers.h — the threads of a run, each with one job at a time.
#pragma once

#include "parallel/parallel_jobs.h"
#include "parallel/parallel_report.h"

// How many work on `jobs` jobs.
size_t dovrik_parallel_worker_count(const dovrik_parallel_opts_t& opts, size_t jobs);

// The slot of a job where slots are fixed: they come in turn.
int64_t dovrik_parallel_fixed_slot(int64_t seq, size_t workers);

// The line that tells why a job isn't run.
std::string dovrik_parallel_not_run(const dovrik_parallel_job_t& job, const char* why);

// Runs all jobs, and waits for them. The result is that of dovrik_parallel_run; *truncated is the
// number of jobs that lost output.
int dovrik_parallel_work(const dovrik_parallel_opts_t& opts, const dovrik_parallel_halt_t& halt,
                         dovrik_parallel_jobs_t* jobs, dovrik_parallel_report_t* report,
                         int* truncated);

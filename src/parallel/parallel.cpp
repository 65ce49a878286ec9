/*
 * Starts a parallel run and holds the helpers around it: option defaults, the halt rule, and lists
 * of commands that are not run. dovrik_parallel_run opens the jobs first, then the report, and
 * hands both to the workers. Dry runs and dovrik_parallel_commands draw from the same job source
 * but only build the command texts, with slots worked out from the job numbers.
 */
#include "parallel/parallel.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <climits>

#include "base/io_interrupt.h"
#include "parallel/parallel_workers.h"

namespace {

// Returns how many commands could not be built, or a negative code. next gives a positive number
// for a job, 0 at the end and a negative code on failure.
int print_commands(const dovrik_parallel_opts_t& opts, dovrik_parallel_jobs_t* jobs, FILE* out,
                   FILE* err) {
  int failed = 0, rc;
  std::string command;
  for (dovrik_parallel_job_t job; (rc = jobs->next(&job)) > 0;) {
    if (dovrik_is_interrupted()) return DOVRIK_ERR_PARALLEL_INTERRUPTED;
    job.slot =
        dovrik_parallel_fixed_slot(job.seq, dovrik_parallel_worker_count(opts, jobs->count()));
    if (const char* why = jobs->command(job, &command)) {
      fputs(dovrik_parallel_not_run(job, why).c_str(), err);
      // Adds 0 once INT_MAX is reached, so the count cannot overflow.
      failed += failed < INT_MAX;
    } else if (fprintf(out, "%s\n", command.c_str()) < 0) {
      return -errno;
    }
  }
  // A full disk may show only when the buffered lines are flushed, so that counts as a failure
  // too.
  return rc < 0 ? rc : fflush(out) != 0 ? -errno : failed;
}

}  // namespace

int dovrik_parallel_ncpu() {
  // sysconf returns -1 when it cannot tell, which becomes 1.
  return int(std::clamp<long>(sysconf(_SC_NPROCESSORS_ONLN), 1, INT_MAX));
}

dovrik_parallel_opts_t* dovrik_parallel_opts_new(const dovrik_parallel_opts_t* from) {
  auto* opts = new (std::nothrow) dovrik_parallel_opts_t(from ? *from : dovrik_parallel_opts_t{});
  if (!opts) return nullptr;
  if (opts->jobs < 0) opts->jobs = dovrik_parallel_ncpu();
  if (!opts->block_size) opts->block_size = 1 << 20;
  // A copied `from` may carry the results of an earlier run.
  opts->truncated_jobs = 0;
  opts->dropped_bytes = 0;
  return opts;
}

void dovrik_parallel_opts_free(dovrik_parallel_opts_t* opts) {
  delete opts;
}

int dovrik_parallel_truncated_jobs(const dovrik_parallel_opts_t* opts) {
  return opts ? opts->truncated_jobs : 0;
}

bool dovrik_parallel_parse_halt(const char* text, dovrik_parallel_halt_t* out) {
  std::string_view rest = text ? text : "";
  const auto skip = [&](std::string_view word) {
    return rest.starts_with(word) && (rest.remove_prefix(word.size()), true);
  };
  dovrik_parallel_halt_t halt;
  // A bare "now" or "soon" is refused, since a condition must follow. An empty text skips both
  // this test and the loop.
  if (!rest.empty() && ((!(halt.now = skip("now")) && !skip("soon")) || rest.empty())) return false;
  while (!rest.empty()) {
    // In "soon,success=3" this picks successes and leaves "3" to be read. A repeated condition
    // overwrites the earlier one, and leftovers such as the "x" in "now,fail=1x" match neither
    // word.
    int64_t* number = skip(",fail=")      ? &halt.failures
                      : skip(",success=") ? &halt.successes
                                          : nullptr;
    if (!number) return false;
    const auto [end, error] = std::from_chars(rest.begin(), rest.end(), *number);
    if (error != std::errc() || *number < 0) return false;
    rest.remove_prefix(end - rest.begin());
  }
  *out = halt;
  return true;
}

std::vector<std::string> dovrik_parallel_commands(
    dovrik_parallel_opts_t opts, const char* command,
    std::span<const dovrik_parallel_source_t> sources) {
  // opts is a copy, so the caller's shuffling stays as it was.
  opts.shuf = false;
  std::vector<std::string> commands;
  dovrik_parallel_jobs_t jobs(opts);
  if (sources.empty() || opts.pipe || jobs.open(command, sources, -1) != 0) return commands;
  const size_t workers = dovrik_parallel_worker_count(opts, jobs.count());
  std::string one;
  for (dovrik_parallel_job_t job; jobs.next(&job) > 0;) {
    job.slot = dovrik_parallel_fixed_slot(job.seq, workers);
    // A job whose command cannot be built is left out, so positions in the list can differ from
    // job numbers.
    if (!jobs.command(job, &one)) commands.push_back(one);
  }
  return commands;
}

int dovrik_parallel_run(dovrik_parallel_opts_t* opts, const char* command,
                        std::span<const dovrik_parallel_source_t> sources, int input_fd, FILE* out,
                        FILE* err) {
  dovrik_parallel_halt_t halt;
  if (!opts || !command || !out || !err || (opts->pipe && !opts->block_size) ||
      !dovrik_parallel_parse_halt(opts->halt, &halt))
    return -EINVAL;
  const dovrik_interrupt_scope_t flag(opts->check_interrupt ? dovrik_interrupt_current() : nullptr);
  dovrik_parallel_jobs_t jobs(*opts);
  if (const int rc = jobs.open(command, sources, input_fd)) return rc;
  // Returns before the report exists, so a dry run opens none of its outputs.
  if (opts->dry_run) return print_commands(*opts, &jobs, out, err);

  dovrik_parallel_report_t report(*opts, out, err);
  if (const int rc = report.open()) return rc;
  const int result = dovrik_parallel_work(*opts, halt, &jobs, &report, &opts->truncated_jobs);
  const int write_error = report.close();
  opts->dropped_bytes = report.dropped_bytes();
  // A write error replaces a count of failed jobs, but not an error of the run itself: 2 with -28
  // gives -28, while -1063 stays.
  return result >= 0 && write_error ? write_error : result;
}

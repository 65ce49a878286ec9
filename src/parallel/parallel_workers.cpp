/*
 * Starts threads that take jobs one at a time and run each in a child process, while the calling
 * thread watches over them. A worker goes through take, perform and attempt until the input ends
 * or the run is halted; perform hands the output to the report and counts the result. One mutex
 * serialises the taking. Two things end a run early: halted_ keeps new jobs from starting, and
 * stop_ ends those that run. The supervising loop handles Ctrl-Z and interrupts until each started
 * worker has announced its end, and then the threads are joined.
 */
#include "parallel/parallel_workers.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstring>
#include <deque>
#include <mutex>

#include "base/io_interrupt.h"
#include "parallel/parallel_child.h"
#include "platform/process.h"
#include "platform/thread.h"
#include "platform/ui_hooks.h"

namespace {

constexpr int max_workers = 256;  // where nobody names a number
constexpr int slice_ms = 50;
constexpr size_t command_shown = 200;

// Ctrl-Z, which the jobs don't hear of in their own sessions.
class stop_key_t {
 public:
  explicit stop_key_t(bool watch) {
    struct sigaction action = {};
    action.sa_handler = [](int) { dovrik_flag_set(&pressed_, 1); };
    action.sa_flags = SA_RESTART;
    // An ignored SIGTSTP stays ignored. watches_ is true only when our handler is in place, so the
    // destructor puts back nothing that wasn't replaced.
    watches_ = watch && sigaction(SIGTSTP, nullptr, &before_) == 0 &&
               before_.sa_handler != SIG_IGN && sigaction(SIGTSTP, &action, nullptr) == 0;
  }
  ~stop_key_t() {
    if (watches_) sigaction(SIGTSTP, &before_, nullptr);
  }
  stop_key_t(const stop_key_t&) = delete;
  stop_key_t& operator=(const stop_key_t&) = delete;

  bool pressed() const { return dovrik_flag_get(&pressed_); }

  // Returns when we go on, which is at once where no shell could continue us.
  void stop() {
    // The former action has to be back before raise, or our own handler would just set the flag
    // again and nothing would stop.
    struct sigaction ours;
    sigaction(SIGTSTP, &before_, &ours);
    raise(SIGTSTP);
    sigaction(SIGTSTP, &ours, nullptr);
    dovrik_flag_set(&pressed_, 0);
  }

 private:
  // Static, since a signal handler gets no object to work on.
  static inline int pressed_ = 0;
  struct sigaction before_ = {};
  bool watches_;
};

class run_t {
 public:
  run_t(const dovrik_parallel_opts_t& opts, const dovrik_parallel_halt_t& halt,
        dovrik_parallel_jobs_t* jobs, dovrik_parallel_report_t* report)
      : opts_(opts), halt_(halt), jobs_(*jobs), report_(*report), total_(jobs->count()) {}

  int execute();
  int truncated() const { return truncated_; }

 private:
  struct worker_t {
    run_t* run;
    int64_t slot;
    dovrik_thread_t thread = {};
    dovrik_parallel_child_t child = {};
    std::mutex slot_in_use = {};  // with fixed slots, by the job of whichever worker
  };

  static void* work(void* worker);
  bool take(dovrik_parallel_job_t* job, std::unique_lock<std::mutex>* slot);
  void perform(worker_t* worker, const dovrik_parallel_job_t& job);
  bool attempt(worker_t* worker, const dovrik_parallel_job_t& job, const std::string& command,
               dovrik_parallel_output_t* output);
  void count(bool failed);
  void supervise(size_t started);
  void signal_jobs(int number) {
    for (worker_t& worker : workers_) worker.child.signal(number);
  }

  bool halted() const { return dovrik_flag_get(&halted_); }
  // The flag goes first: a worker whose job the event ends must find it set, or it would take
  // another.
  void kill_jobs() {
    dovrik_flag_set(&halted_, 1);
    eventfd_write(stop_.get(), 1);
  }

  const dovrik_parallel_opts_t& opts_;
  const dovrik_parallel_halt_t halt_;
  dovrik_parallel_jobs_t& jobs_;
  dovrik_parallel_report_t& report_;
  // A deque, because a worker holds a mutex and can't be moved, and the threads keep pointers to
  // their elements.
  std::deque<worker_t> workers_;
  const dovrik_fd_t stop_{eventfd(0, EFD_CLOEXEC)};   // readable: kill what runs
  const dovrik_fd_t ended_{eventfd(0, EFD_CLOEXEC)};  // counts the workers that are done
  int halted_ = 0;                                    // start nothing; the workers' interrupt flag

  std::mutex taking_;  // held through the waits for input and for the delay
  int64_t next_start_ms_ = 0;
  int input_error_ = 0;

  std::atomic<size_t> total_;
  std::atomic<int64_t> failures_ = 0, successes_ = 0;
  std::atomic<int> truncated_ = 0;
  bool interrupted_ = false;
};

// A job with a fixed slot waits until that is free, and has it as long as `slot` is held.
bool run_t::take(dovrik_parallel_job_t* job, std::unique_lock<std::mutex>* slot) {
  *slot = {};
  // The previous slot is already free here. A worker that waited for this mutex with its slot held
  // would block forever against one that has the mutex and waits for that slot.
  const std::lock_guard hold(taking_);
  // Behind one slow block, the output of a whole stream would pile up.
  const bool ordered_stream = opts_.pipe && opts_.keep_order && !opts_.line_buffer;
  // With 4 workers, no further block is taken while 8 or more are counted but not delivered.
  while (ordered_stream && !halted() && total_ - report_.delivered() >= 2 * workers_.size())
    poll(nullptr, 0, 1);
  const int rc = halted() || input_error_ ? 0 : jobs_.next(job);
  if (rc < 0 && !halted()) input_error_ = rc;
  if (rc <= 0) return false;
  total_ = jobs_.count();
  if (opts_.fixed_slots && jobs_.names_slot()) {
    job->slot = dovrik_parallel_fixed_slot(job->seq, workers_.size());
    *slot = std::unique_lock(workers_[job->slot - 1].slot_in_use);
  }
  // The wait goes in slices of at most 50 ms, so that a halt is noticed soon.
  for (int64_t left; !halted() && (left = next_start_ms_ - dovrik_platform_monotonic_ms()) > 0;)
    poll(nullptr, 0, int(std::min<int64_t>(left, slice_ms)));
  job->start_ms = dovrik_parallel_wall_ms();
  // The delay counts from this start, not from the end of the job. The cap of 1e9 seconds keeps
  // the milliseconds within int64_t.
  if (opts_.delay_sec > 0)
    next_start_ms_ =
        dovrik_platform_monotonic_ms() + int64_t(std::min(opts_.delay_sec, 1e9) * 1000);
  // A halt during the waits gives up the job just taken.
  return !halted();
}

// False when the run ended it.
bool run_t::attempt(worker_t* worker, const dovrik_parallel_job_t& job, const std::string& command,
                    dovrik_parallel_output_t* output) {
  report_.begin_attempt(output);
  if (report_.error()) return false;
  const auto on_output = [&](int stream, std::string_view piece) {
    report_.add(output, stream, piece);
    if (report_.error()) kill_jobs();
  };
  const dovrik_parallel_outcome_t outcome = worker->child.run(
      {opts_.shell, command, job.block, opts_.timeout_ms, stop_.get(), on_output});
  output->exit_code = outcome.exit_code;
  if (outcome.start_error == EAGAIN && halted()) return false;  // it waited for a process slot
  if (outcome.start_error) {
    const std::string what =
        opts_.pipe ? "pipe spawn failed" : "spawn failed: " + command.substr(0, command_shown);
    on_output(1, "dovrik parallel: " + what + "\n" +
                     dovrik_parallel_not_run(job, strerror(outcome.start_error)));
  }
  return !outcome.stopped;
}

void run_t::perform(worker_t* worker, const dovrik_parallel_job_t& job) {
  dovrik_parallel_output_t output = {job.seq, job.slot, job.start_ms};
  if (opts_.tag) output.tag = jobs_.tag(job);
  std::string command;
  bool counts = true;
  if (const char* why =
          opts_.retries < 0 ? "no attempt is allowed" : jobs_.command(job, &command)) {
    report_.begin_attempt(&output);
    report_.add(&output, 1, dovrik_parallel_not_run(job, why));
  } else {
    // With retries at 2 there are at most 3 attempts, and the last one decides the result.
    for (int left = opts_.retries;; left--) {
      counts = attempt(worker, job, command, &output);
      if (!counts || output.exit_code == 0 || left == 0) break;
    }
  }
  truncated_ += output.truncated;
  // A job that the run cut off is neither failure nor success, while lost output makes a failure
  // even of exit code 0.
  if (counts) count(output.exit_code != 0 || output.truncated);
  report_.finish(std::move(output), total_);
  if (report_.error()) kill_jobs();
}

void run_t::count(bool failed) {
  const int64_t threshold = failed ? halt_.failures : halt_.successes;
  // The increment comes first, so that results are counted even where the threshold is 0, which
  // means none. With a threshold of 2 the second such job halts the run; jobs under way go on
  // unless halt_.now is set.
  if (++(failed ? failures_ : successes_) < threshold || threshold == 0) return;
  dovrik_flag_set(&halted_, 1);
  if (halt_.now) kill_jobs();
}

void* run_t::work(void* data) {
  auto* worker = static_cast<worker_t*>(data);
  run_t& run = *worker->run;
  sigset_t broken_pipe;
  sigemptyset(&broken_pipe);
  sigaddset(&broken_pipe, SIGPIPE);
  // Writing to a pipe that nobody reads any more then fails with EPIPE instead of killing the
  // whole process.
  dovrik_thread_sigmask(SIG_BLOCK, &broken_pipe, nullptr);
  dovrik_interrupt_register(&run.halted_);
  std::unique_lock<std::mutex> slot;
  for (dovrik_parallel_job_t job = {.slot = worker->slot}; run.take(&job, &slot);)
    run.perform(worker, job);
  slot = {};
  eventfd_write(run.ended_.get(), 1);
  return nullptr;
}

void run_t::supervise(size_t started) {
  constexpr int64_t patience_ms = 500;
  int64_t interrupted_ms = 0;
  stop_key_t stop_key(opts_.stops_with_us);
  for (eventfd_t ended = 0, more; ended < started;) {
    pollfd event = {ended_.get(), POLLIN, 0};
    // The read gives the sum of the writes since the last one and resets it: two workers that end
    // within a slice come as 2.
    if (poll(&event, 1, slice_ms) > 0 && eventfd_read(ended_.get(), &more) == 0) ended += more;
    dovrik_platform_ui_poll();
    if (stop_key.pressed()) {
      // The jobs are stopped before we are, since nothing here runs after that, and continued once
      // we go on.
      signal_jobs(SIGSTOP);
      stop_key.stop();
      signal_jobs(SIGCONT);
    }
    if (!interrupted_ && opts_.check_interrupt && dovrik_is_interrupted()) {
      interrupted_ = true;
      interrupted_ms = dovrik_platform_monotonic_ms();
      kill_jobs();
    }
    // A worker whose output nobody reads does not get round to its job.
    if (interrupted_ && dovrik_platform_monotonic_ms() - interrupted_ms > patience_ms)
      signal_jobs(SIGKILL);
  }
}

int run_t::execute() {
  if (!stop_ || !ended_) return DOVRIK_ERR_PARALLEL_RESOURCE;
  for (size_t i = dovrik_parallel_worker_count(opts_, total_); i > 0; i--)
    workers_.emplace_back(this, int64_t(workers_.size()) + 1);
  size_t started = 0;  // fewer do the same work
  while (started < workers_.size() &&
         dovrik_thread_create_helper(&workers_[started].thread, 0, work, &workers_[started]) == 0)
    started++;
  // Without jobs there can be no workers either, and that run ends with 0.
  if (!started && !workers_.empty()) return DOVRIK_ERR_PARALLEL_RESOURCE;
  supervise(started);
  for (size_t i = 0; i < started; i++) dovrik_thread_join(workers_[i].thread, nullptr);
  // An interrupt outranks an input error, and that outranks the number of failed jobs. The workers
  // are joined by now, so input_error_ needs no mutex.
  if (interrupted_) return DOVRIK_ERR_PARALLEL_INTERRUPTED;
  return input_error_ ? input_error_ : int(std::min<int64_t>(failures_, INT_MAX));
}

}  // namespace

// With opts.jobs at 0 and no pipe, 10 jobs get 10 workers and 1000 get 256, unless the process
// limit is lower. With a pipe the number of jobs is no bound, as it still grows while input is
// read.
size_t dovrik_parallel_worker_count(const dovrik_parallel_opts_t& opts, size_t jobs) {
  size_t count = opts.jobs > 0                ? opts.jobs
                 : opts.jobs < 0 || opts.pipe ? dovrik_parallel_ncpu()
                                              : max_workers;
  if (const int limit = dovrik_platform_proc_limit(); limit > 0)
    count = std::min<size_t>(count, limit);
  return opts.pipe ? count : std::min(count, jobs);
}

int64_t dovrik_parallel_fixed_slot(int64_t seq, size_t workers) {
  // With 3 workers, jobs 1 to 4 get the slots 1, 2, 3 and 1.
  return (seq - 1) % workers + 1;
}

std::string dovrik_parallel_not_run(const dovrik_parallel_job_t& job, const char* why) {
  return "dovrik parallel: job " + std::to_string(job.seq) + " not run: " + why + "\n";
}

int dovrik_parallel_work(const dovrik_parallel_opts_t& opts, const dovrik_parallel_halt_t& halt,
                         dovrik_parallel_jobs_t* jobs, dovrik_parallel_report_t* report,
                         int* truncated) {
  run_t run(opts, halt, jobs, report);
  const int result = run.execute();
  *truncated = run.truncated();
  return result;
}

/*
 * Runs one shell command and pumps its pipes from a single poll loop until the program ends, its
 * time is up or the stop descriptor has something to say. run() spawns the job, publishes its pid
 * so that signal() can reach the group from other threads, and leaves the loop to watch(). The pid
 * is withdrawn under the lock before the process is reaped, because after that the number may
 * belong to somebody else.
 */
#include "parallel/parallel_child.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <optional>
#include <utility>

#include "platform/left_jobs.h"
#include "platform/process.h"
#include "platform/shim.h"

namespace {

constexpr int term_grace_ms = 200;
constexpr int longest_wait_ms = 1000;

enum end_t { ENDED, TIMED_OUT, STOPPED };

struct running_t {
  int pid = -1;
  dovrik_fd_t input, outputs[2];
  std::optional<dovrik_program_watch_t> program;

  // One write for each round of poll; what the pipe did not take stays in `rest`. Closing the pipe
  // is what tells the job that its input has ended.
  void feed(std::string_view* rest) {
    const ssize_t n = write(input.get(), rest->data(), rest->size());
    if (n > 0) rest->remove_prefix(n);
    // A job need not read all that it is given.
    if (rest->empty() || (n < 0 && errno != EAGAIN && errno != EINTR)) input.reset();
  }

  void drain(int stream, const dovrik_parallel_attempt_t& attempt) {
    char piece[1 << 16];
    const ssize_t n = read(outputs[stream].get(), piece, sizeof piece);
    program->note_output();
    if (n > 0)
      attempt.on_output(stream, {piece, size_t(n)});
    else if (n == 0 || errno != EINTR)
      outputs[stream].reset();
  }

  end_t watch(const dovrik_parallel_attempt_t& attempt) {
    std::string_view rest = attempt.input;
    if (rest.empty())
      input.reset();
    else
      fcntl(input.get(), F_SETFL, O_NONBLOCK);
    // With a timeout of 0 or less the deadline is still computed but not consulted.
    int64_t now = dovrik_platform_monotonic_ms(), deadline = now + attempt.timeout_ms;
    for (;;) {
      // `before` gets the clock of the previous round. A gap of 5000 ms is above the 2000 allowed,
      // so the deadline moves by 5000.
      const int64_t before = std::exchange(now, dovrik_platform_monotonic_ms());
      // Ctrl-Z had stopped us and the job: that time is not the job's.
      if (now - before > 2 * longest_wait_ms) deadline += now - before;
      const bool open = outputs[0] || outputs[1];
      if (program->has_ended() && (!open || program->only_jobs_left())) return ENDED;
      int wait_ms = program->wait_ms(program->has_ended() ? 200 : longest_wait_ms, open);
      if (attempt.timeout_ms > 0) {
        // Checked before the subtraction below, since a negative wait would make poll sleep
        // without limit.
        if (deadline <= now) return TIMED_OUT;
        wait_ms = int(std::min<int64_t>(wait_ms, deadline - now));
      }
      // Closed pipes keep their place, so the indexes stay fixed; poll passes over negative
      // descriptors.
      pollfd fds[] = {{outputs[0].get(), POLLIN, 0},
                      {outputs[1].get(), POLLIN, 0},
                      {input.get(), POLLOUT, 0},
                      {attempt.stop_fd, POLLIN, 0},
                      {program->fd(), POLLIN, 0}};
      const int ready = poll(fds, std::size(fds), wait_ms);
      // Told of timeouts and failures too, hence ahead of the `continue`.
      program->look(ready, fds[4].revents);
      if (ready <= 0) continue;
      for (const int stream : {0, 1})
        if (fds[stream].revents) drain(stream, attempt);
      if (fds[2].revents) feed(&rest);
      // Looked at last, so output that was ready in the same round is still passed on.
      if (fds[3].revents) return STOPPED;
    }
  }

  // With time to tidy up, then by force.
  void end_group() {
    dovrik_platform_pgrp_signal(pid, SIGTERM);
    const int64_t patience = dovrik_platform_monotonic_ms() + term_grace_ms;
    while (!program->has_ended() && dovrik_platform_monotonic_ms() < patience) {
      poll(nullptr, 0, 5);
      program->look(0, 0);
    }
    // Sent even if the program ended in time, as others of its group may still run.
    dovrik_platform_pgrp_signal(pid, SIGKILL);
  }
};

}  // namespace

dovrik_parallel_outcome_t dovrik_parallel_child_t::run(const dovrik_parallel_attempt_t& attempt) {
  std::vector<const char*> argv = attempt.shell.words;
  // The shell would take "-x" for an option of its own.
  const bool is_signed = attempt.command.starts_with('-') || attempt.command.starts_with('+');
  // argv keeps a pointer into this string, so it must live until the spawn. "-x" becomes " -x",
  // which the shell reads as the same command.
  const std::string shielded = is_signed ? " " + attempt.command : "";
  argv.insert(argv.end(), {is_signed ? shielded.c_str() : attempt.command.c_str(), nullptr});
  const dovrik_proc_opts_t opts = {0, attempt.shell.envp, nullptr, attempt.shell.kept};
  dovrik_proc_t* proc;
  running_t job;
  int in, out, err;
  if (dovrik_platform_proc_spawn_bidi(attempt.shell.program, const_cast<char**>(argv.data()), true,
                                      &opts, &proc, &in, &out, &err, &job.pid) != 0)
    return {.exit_code = 127, .start_error = errno};
  job.input.reset(in);
  job.outputs[0].reset(out);
  job.outputs[1].reset(err);
  job.program.emplace(job.pid);

  publish(job.pid);
  const end_t end = job.watch(attempt);
  if (end != ENDED) job.end_group();
  for (const dovrik_fd_t& output : job.outputs)  // what it left running lives on
    if (end == ENDED && output) dovrik_platform_leave_output(output.get());
  publish(0);
  dovrik_parallel_outcome_t outcome = {.stopped = end == STOPPED};
  // After a timeout or a stop the exit code is not asked for and stays -1.
  dovrik_platform_proc_wait(proc, end == ENDED ? &outcome.exit_code : nullptr);
  return outcome;
}

void dovrik_parallel_child_t::publish(int pid) {
  const std::lock_guard hold(lock_);
  pid_ = pid;
}

void dovrik_parallel_child_t::signal(int number) {
  const std::lock_guard hold(lock_);
  if (pid_) dovrik_platform_pgrp_signal(pid_, number);
}

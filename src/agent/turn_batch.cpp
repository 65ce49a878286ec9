/*
 * Runs a round's calls on helper threads while the calling thread takes their results in the order
 * of the calls. dovrik_turn_batch_fits decides for the round as a whole and has to come first;
 * dovrik_turn_run_batch then keeps a window of started jobs and finishes the oldest one each time.
 * A job owns its context, note and arena, so workers share little beyond the turn and the batch's
 * lock. Hooks and answers are left to the calling thread.
 */
#include "agent/turn_batch.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "base/arena.h"
#include "base/io_interrupt.h"
#include "base/json.h"
#include "platform/thread.h"
#include "state/session.h"
#include "term/keys.h"
#include "term/output.h"
#include "tools/permission/tool_permission.h"
#include "tools/tool_class.h"

namespace {

// Counts jobs started and not yet finished, not only those still running: a slow first call holds
// back the ninth even when the seven others are done.
constexpr size_t threads_max = 8;

// May it run beside others, as far as its tool, its arguments and the user go?
bool fits(const dovrik_turn_call_t& call, const dovrik_tool_ctx_t* ctx, bool no_network) {
  if (!call.valid || !dovrik_tools_is_parallel_candidate(call.def)) return false;
  const dovrik_turn_args_t args(call);
  return dovrik_tools_call_proves_reading(call.def, args) &&
         !(no_network && dovrik_tools_call_uses_network(call.def, args)) &&
         dovrik_tools_check_permission(call.def, args, ctx) == 0;
}

// The surroundings of a call that nobody watches and that can ask nobody.
dovrik_tool_ctx_t worker_ctx(dovrik_turn_t* turn, char* note) {
  dovrik_tool_ctx_t ctx = dovrik_turn_tool_ctx(turn, note);
  // dovrik_turn_batch_fits checks permissions with this same context, so a call is judged under
  // the conditions it will run in.
  ctx.presenter = nullptr;
  ctx.interactive = 0;
  ctx.extra_fd = -1;
  return ctx;
}

struct batch_t;

// Must stay at one address, since ctx points into note and the thread holds a pointer to the job.
// Hence no copies, and a unique_ptr in the growing vector.
struct job_t {
  job_t(batch_t* its_batch, const dovrik_turn_call_t* its_call)
      : batch(its_batch), call(its_call) {}
  ~job_t() { dovrik_arena_free(arena); }
  job_t(const job_t&) = delete;
  job_t& operator=(const job_t&) = delete;

  batch_t* batch;
  const dovrik_turn_call_t* call;
  dovrik_tool_ctx_t ctx = {};
  char note[DOVRIK_TURN_NOTE_CAP] = "";
  dovrik_arena_t* arena = nullptr;
  dovrik_tool_result_t result = {};
  int64_t elapsed_ms = -1;
  dovrik_thread_t thread = {};
  bool started = false;
  bool done = false;  // under the batch's lock
};

struct batch_t {
  dovrik_turn_t* turn;
  std::mutex lock = {};
  std::condition_variable finished = {};
};

void* run_job(void* arg) {
  auto* job = static_cast<job_t*>(arg);
  // Binds the turn's interrupt flag for the thread that runs the job, which may also be the
  // calling one.
  const dovrik_interrupt_scope_t bound(job->batch->turn->interrupt);
  job->elapsed_ms = dovrik_turn_dispatch(&job->call->call, &job->ctx, job->arena, &job->result);
  // The result is written before done is set under the lock, so whoever sees done there may read
  // it.
  const std::lock_guard hold(job->batch->lock);
  job->done = true;
  job->batch->finished.notify_all();
  return nullptr;
}

// False when memory ran out.
bool start(job_t* job) {
  job->ctx = worker_ctx(job->batch->turn, job->note);
  job->arena = dovrik_arena_alloc(0);
  if (!job->arena) return false;
  // A thread that can't be created is no failure: started stays false and wait_for runs the job
  // itself.
  job->started = dovrik_thread_create_helper(&job->thread, 0, run_job, job) == 0;
  if (!job->started) dovrik_out_printf(stderr, "dovrik_thread_create failed\n");
  return true;
}

// Waits while serving the terminal, so that the interrupt keys work.
void wait_for(job_t* job) {
  if (!job->started) {
    run_job(job);
    return;
  }
  constexpr std::chrono::milliseconds slice(100);
  for (bool done = false; !done; dovrik_term_poll()) {
    std::unique_lock hold(job->batch->lock);
    // Any job's end wakes this, so the predicate asks for this one. The lock is released at the
    // end of the loop body, before the terminal is polled, and workers can report meanwhile.
    done = job->batch->finished.wait_for(hold, slice, [job] { return job->done; });
  }
  dovrik_thread_join(job->thread, nullptr);
}

}  // namespace

bool dovrik_turn_batch_fits(dovrik_turn_t* turn, std::span<const dovrik_turn_call_t> calls) {
  const dovrik_harness_config_t* config = turn->config;
  if (calls.size() < 2 || config->no_tools || (config->hook_pre && *config->hook_pre)) return false;
  char note[DOVRIK_TURN_NOTE_CAP];
  const dovrik_tool_ctx_t ctx = worker_ctx(turn, note);
  // Tools that allow one call at a time may appear once. If A is such a tool, A and B fit, but A,
  // B, A sends the whole round to the one-by-one path.
  std::vector<const dovrik_tool_def_t*> alone;
  for (const dovrik_turn_call_t& call : calls) {
    if (!fits(call, &ctx, config->no_network)) return false;
    if (!call.def->one_at_a_time) continue;
    if (std::find(alone.begin(), alone.end(), call.def) != alone.end()) return false;
    alone.push_back(call.def);
  }
  return true;
}

size_t dovrik_turn_run_batch(dovrik_turn_t* turn, std::span<const dovrik_turn_call_t> calls) {
  // Declared before the jobs and so destroyed after them, as they point to it.
  batch_t batch = {turn};
  std::vector<std::unique_ptr<job_t>> jobs;  // one for each call that was started
  size_t finished = 0;
  while (finished < calls.size()) {
    // With ten calls, eight start at once and the ninth when the first is finished. An interrupt
    // stops new starts only; what runs is still waited for. A start that failed is tried again
    // after the next job has finished.
    while (jobs.size() < std::min(calls.size(), finished + threads_max) &&
           !dovrik_turn_interrupted(turn)) {
      auto job = std::make_unique<job_t>(&batch, &calls[jobs.size()]);
      if (!start(job.get())) break;
      jobs.push_back(std::move(job));
    }
    if (finished == jobs.size()) break;
    job_t* job = jobs[finished].get();
    const auto on_call = turn->hooks.on_tool_call;
    // The hook is asked when the call's turn comes, perhaps after it has run. A negative answer
    // drops the result, but the wait remains because the thread uses the job's memory.
    const bool skipped = on_call && on_call(&job->call->call, turn->hooks.user) < 0;
    wait_for(job);
    if (skipped)
      dovrik_turn_answer(turn, *job->call, "[skipped]");
    else
      dovrik_turn_finish_call(turn, *job->call, job->result, job->elapsed_ms);
    // Frees the arena, so it has to follow dovrik_turn_finish_call. The empty slot stays, since
    // jobs.size() is also the index of the next call to start.
    jobs[finished++].reset();
  }
  return finished;
}
